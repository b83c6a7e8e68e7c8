/*
 * Checks a ring buffer of bytes between one writer and one reader: order, time limits, end of
 * data, abort and reset. The helpers write a known sequence and return what was really moved, so
 * that a comparison covers both content and count. Tests of waiting start one side on its own,
 * change the buffer from the test's thread and then look at what the waiting side got.
 */
#include "Runtime/KMFifoRingBuffer.h"
#include "Support/Waiting.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <future>
#include <numeric>
#include <thread>
#include <unistd.h>

namespace
{
using Fifo = CKMFifoRingBuffer<BYTE>;
using namespace std::chrono_literals;

// Counts from 1 and wraps as a byte does: 255 is followed by 0 and then 1. Each call starts at 1
// again, which shows where a new write begins.
std::vector<BYTE> Numbers(size_t count)
{
    std::vector<BYTE> bytes(count);
    std::iota(bytes.begin(), bytes.end(), BYTE{1});
    return bytes;
}

ULONG Write(Fifo& fifo, size_t count, KMFifoResult expected = KMFifo_Done, DWORD timeout = 0)
{
    ULONG written = 0;
    EXPECT_EQ(fifo.Write(static_cast<ULONG>(count), Numbers(count).data(), &written, timeout), expected);
    return written;
}

std::vector<BYTE> Read(Fifo& fifo, ULONG count, KMFifoResult expected = KMFifo_Done, DWORD timeout = 0)
{
    // The spare byte gives a valid pointer even for a count of 0.
    std::vector<BYTE> bytes(count + 1);
    ULONG read = 0;
    EXPECT_EQ(fifo.Read(count, bytes.data(), &read, timeout), expected);
    bytes.resize(read);
    return bytes;
}
} // namespace

TEST(Fifo, BytesComeBackInOrderAcrossTheEndOfTheRing)
{
    Fifo fifo(8);
    Write(fifo, 6);
    EXPECT_EQ(Read(fifo, 5), Numbers(5));
    // One byte, the 6, is left, so these seven fill the ring and run across its end.
    Write(fifo, 7);
    EXPECT_EQ(Read(fifo, 1).front(), 6);
    EXPECT_EQ(Read(fifo, 7), Numbers(7));
}

TEST(Fifo, TimeLimitsGiveWhatWasMoved)
{
    Fifo fifo(4);
    // Only four of the six bytes fit, and they stay in the ring although the time ran out.
    EXPECT_EQ(Write(fifo, 6, KMFifo_TimedOut), 4u);
    EXPECT_EQ(Read(fifo, 6, KMFifo_TimedOut, 20), Numbers(4));
    EXPECT_EQ(Read(fifo, 0), Numbers(0));
    EXPECT_EQ(fifo.Read(1, Numbers(1).data(), nullptr, 0), KMFifo_Error); // nobody would know how many
}

TEST(Fifo, EndOfDataGivesTheRestAndRefusesWrites)
{
    Fifo fifo(16);
    Write(fifo, 10);
    fifo.SetEndOfData();
    // The end is reported only once the remaining bytes have been read.
    EXPECT_FALSE(fifo.IsEndOfData());
    EXPECT_EQ(Read(fifo, 100), Numbers(10));
    EXPECT_TRUE(fifo.IsEndOfData());
    Write(fifo, 1, KMFifo_Error);
    fifo.Reset();
    EXPECT_EQ(Write(fifo, 3), 3u);
}

TEST(Fifo, AWriteLargerThanTheRingGoesThroughWhileSomebodyReads)
{
    Fifo fifo(1000);
    const std::vector<BYTE> all = Numbers(1'000'003);
    std::thread writer([&] {
        EXPECT_EQ(fifo.Write(static_cast<ULONG>(all.size()), all.data(), nullptr, INFINITE), KMFifo_Done);
        fifo.SetEndOfData();
    });
    std::vector<BYTE> got;
    // 1287 reads of 777 bytes leave 4, so the last read is cut short by the end of data and must
    // still succeed.
    while (!fifo.IsEndOfData())
    {
        const std::vector<BYTE> part = Read(fifo, 777, KMFifo_Done, INFINITE);
        got.insert(got.end(), part.begin(), part.end());
    }
    writer.join();
    EXPECT_EQ(got, all);
}

// A reader asks for more than a signed count holds, and an abort comes just before its bytes.
TEST(Fifo, AnAbortHidesNoDataFromAWaitingReader)
{
    Fifo fifo(16);
    std::vector<BYTE> buffer(16);
    auto reader = StartWaiting([&] {
        ULONG read = 0;
        fifo.Read(0x90000000, buffer.data(), &read, INFINITE);
        return read;
    });
    // Whether the reader wakes between these three calls or after them all, it has to hand over
    // the five bytes.
    Write(fifo, 5);
    fifo.Abort();
    fifo.SetEndOfData();
    ASSERT_EQ(reader.wait_for(Patience * 1ms), std::future_status::ready);
    EXPECT_EQ(reader.get(), 5u);
}

TEST(Fifo, AStoppedProcessDoesNotUseUpTheTimeOfARead)
{
    Fifo fifo(4);
    auto reader = StartWaiting([&] { return Read(fifo, 1, KMFifo_Done, 5000); });
    // A stopped process can't wake itself, so a shell in the background does it after 6 seconds,
    // longer than the read's limit of 5. It must be started before the stop.
    ASSERT_EQ(std::system(("(sleep 6; kill -CONT " + std::to_string(getpid()) + ") &").c_str()), 0);
    kill(getpid(), SIGSTOP);
    // Lets the reader run before the byte comes. If it counted the stopped time, it would give up
    // here.
    Sleep(200);
    Write(fifo, 1);
    EXPECT_EQ(reader.get(), Numbers(1));
}

// Its buffer would begin with the end of another stream.
TEST(Fifo, AReadThatSeesANewRunForgetsWhatItHad)
{
    Fifo fifo(8);
    Write(fifo, 5);
    auto reader = StartWaiting([&] { return Read(fifo, 7, KMFifo_Done, INFINITE); });
    EXPECT_FALSE(fifo.HasRestarted());
    // The reader may already have taken the five old bytes. It must return the new seven, not 1 to
    // 5 followed by 1 and 2.
    fifo.Reset();
    Write(fifo, 7);
    ASSERT_EQ(reader.wait_for(Patience * 1ms), std::future_status::ready);
    EXPECT_EQ(reader.get(), Numbers(7));
    EXPECT_FALSE(fifo.HasRestarted());
    // No read has seen this reset yet, unlike the one before.
    fifo.Reset();
    EXPECT_TRUE(fifo.HasRestarted());
}

// The writer may get the lock again only after the buffer is open for the next run; its bytes don't belong there.
TEST(Fifo, AWaitingWriteEndsWithItsRun)
{
    Fifo fifo(4);
    Write(fifo, 4);
    auto writer = StartWaiting([&] { return Write(fifo, 9, KMFifo_Done, INFINITE); });
    fifo.Reset();
    ASSERT_EQ(writer.wait_for(Patience * 1ms), std::future_status::ready);
    // None of the nine bytes went in, and the read below finds the new run empty.
    EXPECT_EQ(writer.get(), 0u);
    EXPECT_EQ(Read(fifo, 1, KMFifo_TimedOut), Numbers(0));

    fifo.Abort();
    Write(fifo, 1, KMFifo_Aborted);
}
