/*
 * Drives the transport stream converter through its COM interface with hand-made packets and short
 * generated films, and compares the bytes that come back. Packets and Pcr build the 188-byte
 * input. Begin resets the converter and sets both types; Convert then feeds a stream, drains the
 * output after each accepted piece, ends the stream and drains once more. Prefixes reads the
 * four-byte times in front of 192-byte packets, which are held against Steps or against the clock
 * inside the film. The converter and the count in written are shared by the helpers of a test, so
 * Begin has to come before a new stream.
 */
#include "Interfaces/KMTTransportStream.h"
#include "Support/Tools.h"
#include "Support/RecordingLogger.h"

#include <algorithm>
#include <random>

namespace
{
constexpr auto Unknown = TransportStreamType_Unknown, Plain = TransportStreamType_Default_188,
               Timed = TransportStreamType_Default_192, Dlna = TransportStreamType_DLNA_TTS_192,
               Hdv = TransportStreamType_HDV_192, Bdav = TransportStreamType_BDAV_192;
// Both are counted in ticks of 27 MHz. The clock base has 33 bits and steps once in 300 ticks, so
// the clock starts again at zero after 300 * 2^33 ticks, about 95443.7 seconds.
constexpr LONGLONG Second = 27'000'000, PcrPeriod = 300LL << 33;
using Times = std::vector<LONG>;

// The filling counts down from packet to packet, so a lost or swapped neighbour shows. Its high
// bit is always set, which keeps the sync byte 0x47 out of the payload.
std::string Packets(size_t count)
{
    std::string all;
    while (count--)
        all += "\x47\x01\x01\x10" + std::string(184, static_cast<char>(0x80 | count));
    return all;
}
// Makes a packet with PID 0x100 + pid whose adaptation field holds a clock reference. The default
// PID is the one that Packets uses.
std::string Pcr(LONGLONG ticks, char pid = 1)
{
    std::string packet{0x47, 1, pid, 0x30, 7, 0x10};
    // 33 bits of base, six reserved bits set to one, nine bits of remainder: 1000 ticks are base 3
    // and remainder 100, which gives 0x1FE64 in six bytes.
    const LONGLONG field = ticks / 300 << 15 | 0x7E00 | ticks % 300;
    for (int shift = 40; shift >= 0; shift -= 8)
        packet += static_cast<char>(field >> shift);
    return packet + std::string(176, 0);
}
ULONGLONG Number(const std::string& bytes, size_t at, size_t size)
{
    ULONGLONG value = 0;
    for (const unsigned char byte : bytes.substr(at, size))
        value = value << 8 | byte;
    return value;
}
Times Prefixes(const std::string& stream)
{
    Times prefixes;
    for (size_t at = 0; at < stream.size(); at += 192)
        prefixes.push_back(static_cast<LONG>(Number(stream, at, 4)));
    return prefixes;
}
Times Steps(LONG first, LONG step, size_t count)
{
    Times times;
    for (; count--; first += step)
        times.push_back(first);
    return times;
}

class Converter : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(converter.CoCreateInstance(CLSID_KMTTransportStreamConverter), S_OK); }

    void Begin(TransportStreamType source, TransportStreamType target)
    {
        EXPECT_EQ(converter->Reset(), S_OK);
        EXPECT_EQ(converter->SetSourceType(source), S_OK);
        EXPECT_EQ(converter->SetTargetType(target), S_OK);
    }
    // The converter may take less than it is offered and still answer S_OK, so callers must go on
    // from written and not from the size they passed.
    HRESULT Put(std::string_view bytes)
    {
        return converter->PutData(static_cast<LONG>(bytes.size()), reinterpret_cast<const BYTE*>(bytes.data()),
                                  &written);
    }
    void Take(std::string& output)
    {
        // 4000 is a multiple of neither 188 nor 192, so the reads do not line up with packets.
        BYTE buffer[4000];
        for (LONG read = 0; converter->GetData(sizeof buffer, buffer, &read) == S_OK && read;)
            output.append(reinterpret_cast<char*>(buffer), read);
    }
    std::string Convert(std::string_view input, TransportStreamType source, TransportStreamType target,
                        size_t piece = 0x10000)
    {
        std::string output;
        Begin(source, target);
        // The rest of a piece that was taken in part is offered again, after the output has been
        // drained to make room. A call that takes nothing counts as a refusal, otherwise the loop
        // would never end. Empty input skips the loop and is still ended.
        for (size_t at = 0; at < input.size(); at += written, Take(output))
            if (Put(input.substr(at, piece)) != S_OK || !written)
                return "refused";
        if (converter->PutEndOfStream() != S_OK)
            return "not ended";
        Take(output);
        return output;
    }
    std::string Film(const std::string& arguments)
    {
        const std::string sources = "-f lavfi -i testsrc2=s=160x120:d=1.5 -f lavfi -i sine=d=1.5 ";
        return ReadBytes(folder.Make("film.ts", sources + arguments));
    }

    CComPtr<IKMTTransportStreamConverter> converter;
    LONG written = 0;
    MediaFolder folder;
};

// What is left of the stream before is none of the new target's business.
TEST_F(Converter, EndsForAPlainTargetAfterATimedOne)
{
    // One clock reference gives no rate yet, so these packets are still waiting for their times
    // when the target changes.
    Begin(Plain, Timed);
    EXPECT_EQ(Put(Pcr(0) + Packets(3)), S_OK);
    EXPECT_EQ(converter->SetTargetType(Plain), S_OK);
    const std::string packets = Packets(5);
    std::string output;
    EXPECT_EQ(Put(packets), S_OK);
    EXPECT_EQ(converter->PutEndOfStream(), S_OK);
    Take(output);
    EXPECT_EQ(output, packets);
}

TEST_F(Converter, RealStreamsGetTheTimesOfTheirClockAndComeBackUnchanged)
{
    // The offset in the last row starts about 1.2 seconds before the clock wraps, to bring the
    // wrap into the film.
    for (const std::string arguments : {"-c:v mpeg2video", "-c:v mpeg2video -muxrate 7000000", "-c:v libx264",
                                        "-c:v libx264 -muxrate 7000000 -output_ts_offset 95442.5"})
    {
        SCOPED_TRACE(arguments);
        const std::string film = Film(arguments);
        for (const auto form : {Timed, Dlna, Hdv, Bdav})
        {
            const std::string stream = Convert(film, Unknown, form);
            ASSERT_TRUE(Convert(stream, Unknown, Plain) == film) << form;
            EXPECT_TRUE(Convert(Convert(film, Plain, Timed), Timed, form) == stream) << form;
        }
        const Times times = Prefixes(Convert(film, Plain, Timed)), bdav = Prefixes(Convert(film, Plain, Bdav)),
                    hdv = Prefixes(Convert(film, Plain, Hdv));
        LONGLONG firstPcr = -1;
        for (size_t i = 0; i < times.size(); ++i)
        {
            const size_t at = i * 188;
            // Packets keep their order and number, so packet i of the film belongs to prefix i.
            // The length has to be checked before the flags, since an empty adaptation field has
            // no flag byte.
            if (film[at + 3] & 0x20 && film[at + 4] && film[at + 5] & 0x10)
            {
                const LONGLONG pcr = (Number(film, at + 6, 5) >> 7) * 300 + Number(film, at + 10, 2) % 512;
                firstPcr = firstPcr < 0 ? pcr : firstPcr;
                // Times count from the first clock reference. Adding the period before the
                // remainder keeps the difference positive when the clock has wrapped.
                ASSERT_EQ(times[i], (pcr - firstPcr + PcrPeriod) % PcrPeriod);
            }
            // At 7,000,000 bits a second a packet of 1504 bits lasts 5801.14 ticks, hence steps of
            // 5801 or 5802. The first packet has no predecessor and gets a value that passes
            // either check.
            const LONG step = i ? times[i] - times[i - 1] : 5801;
            ASSERT_TRUE(arguments.find("muxrate") == arguments.npos ? step > 0 : step == 5801 || step == 5802) << step;
            ASSERT_EQ(bdav[i], times[i] & 0x3FFFFFFF);
            // An HDV time has 8000 cycles to the second with 3072 offsets each, so a cycle is 3375
            // ticks: tick 10000 is cycle 2, offset 2958. The bound on the cycle also shows that
            // the bits above it are zero.
            const LONG cycle = hdv[i] >> 12, offset = hdv[i] & 0xFFF;
            ASSERT_TRUE(cycle >= 0 && cycle < 8000 && offset < 3072) << i;
            // One offset is 3375 / 3072 = 1.0986 ticks, so 1.2 allows for rounding down. Adding a
            // second brings the negative times before the first clock reference into range.
            ASSERT_NEAR((cycle + offset / 3072.0) * 3375, (times[i] + Second) % Second, 1.2);
        }
        // The film must last longer than a second, or the cycle count would never be seen starting
        // again.
        EXPECT_GT(times.back(), Second);
    }
}

TEST_F(Converter, PiecesAndJunkInFrontChangeNothing)
{
    const std::string film = Film("-c:v mpeg2video -muxrate 1000000"), stream = Convert(film, Plain, Bdav);
    // The film has to be larger than 0x20000 bytes, so that the largest piece exceeds what the
    // converter is shown to hold at once.
    ASSERT_GT(film.size(), 0x20000u);
    for (const size_t piece : {1, 187, 0x10000, 1 << 30})
    {
        // "JUNG." contains a G, which is 0x47, so detection meets a sync byte that starts no
        // packet; "junk." has none.
        EXPECT_TRUE(Convert("junk." + film, Plain, Bdav, piece) == stream) << piece;
        EXPECT_TRUE(Convert("JUNG." + film, Unknown, Bdav, piece) == stream) << piece;
        EXPECT_TRUE(Convert("junk." + stream, Bdav, Plain, piece) == film) << piece;
        EXPECT_TRUE(Convert("JUNG." + stream, Unknown, Plain, piece) == film) << piece;
    }
    EXPECT_TRUE(Convert(film + film, Unknown, Plain, film.size()) == film + film);
}

TEST_F(Converter, OtherProgramsReadTheResults)
{
    const std::string film = Film("-c:v libx264");
    for (const auto form : {Timed, Hdv, Bdav})
    {
        const std::string path = folder.Write("result.m2ts", Convert(film, Plain, form));
        EXPECT_TRUE(AskAbout(path, "stream=codec_name").starts_with("h264")) << form;
        EXPECT_EQ(RunTool("mediainfo --Inform='General;%Format% %Video_Format_List%' " + path), "BDAV AVC\n") << form;
    }
    // This mode makes the source itself a stream of 192-byte packets, so detection is tried on
    // prefixes that the converter did not write.
    const std::string plain = Convert(Film("-c:v libx264 -mpegts_m2ts_mode 1"), Unknown, Plain);
    const std::string report = RunTool("tsreport " + folder.Write("result.ts", plain));
    EXPECT_NE(report.find("Read " + std::to_string(plain.size() / 188) + " TS packets"), report.npos) << report;
}

TEST_F(Converter, UntidyClocks)
{
    std::string emptyField = Pcr(5000 * Second);
    // With length zero the flags and the clock that follow are payload, so the 5000 seconds must
    // not be believed.
    emptyField[4] = 0;
    const struct
    {
        const char* name;
        std::string stream;
        // Times between two references are spread evenly: 1,080,000 ticks over ten packets make
        // 108,000 each, and the same step runs on before the first and behind the last. In "jump
        // back" the packet between 100 and -500 gets -200. In "another takes over" the second PID
        // gives 200 ticks over two packets, and its times continue the old count.
        Times times;
    } cases[] = {
        {"before and behind", Packets(1) + Pcr(777) + Packets(9) + Pcr(1'080'777) + Packets(2),
         Steps(-108'000, 108'000, 14)},
        {"empty adaptation field", Pcr(0) + emptyField + Pcr(200), Steps(0, 100, 3)},
        {"two programmes", Pcr(0) + Pcr(100 * Second, 2) + Pcr(200) + Pcr(101 * Second, 2) + Pcr(400),
         Steps(0, 100, 5)},
        {"wrap", Pcr(PcrPeriod - 150) + Pcr(PcrPeriod - 50) + Pcr(50) + Pcr(150), Steps(0, 100, 4)},
        {"jump back", Pcr(1000) + Pcr(1100) + Packets(1) + Pcr(500), {0, 100, -200, -500}},
        {"clock stops", Pcr(0) + Pcr(100) + Packets(21000), Steps(0, 100, 21002)},
        {"another takes over", Pcr(0) + Pcr(100) + Packets(11000) + Pcr(Second, 2) + Pcr(7) + Pcr(Second + 200, 2),
         Steps(0, 100, 11005)},
        {"second one just in time", Pcr(0) + Packets(10397) + Pcr(1'039'800), Steps(0, 100, 10399)},
    };
    for (const auto& row : cases)
        EXPECT_TRUE(Prefixes(Convert(row.stream, Plain, Timed)) == row.times) << row.name;
}

TEST_F(Converter, NothingIsLostWithoutAFailure)
{
    // A single clock reference gives no step, so the end fails instead of dropping the packets.
    // The second reference may come 10398 packets after the first, as in the last row above; one
    // packet more is refused.
    EXPECT_EQ(Convert(Pcr(0) + Packets(5), Plain, Timed), "not ended");
    EXPECT_EQ(Convert(Pcr(0) + Packets(10398) + Pcr(100), Plain, Timed), "refused");
    // 64 packets do not settle the type, but the sync byte of a 65th does. That lone byte is no
    // whole packet and does not appear in the output.
    EXPECT_EQ(Convert(Packets(64), Unknown, Plain), "not ended");
    EXPECT_EQ(Convert(Packets(64) + "G", Unknown, Plain), Packets(64));
    EXPECT_EQ(Convert(std::string(0x20001, 'x'), Unknown, Plain, 1), "refused");
    EXPECT_EQ(Convert("", Unknown, Timed), "");
}

TEST_F(Converter, ResetLeavesNothingOfTheStreamBefore)
{
    const std::string plain = Pcr(5 * Second, 2) + Packets(3) + Pcr(6 * Second, 2),
                      timed = Convert(plain, Plain, Timed);
    for (const auto& [type, stream] : {std::pair{Plain, plain}, std::pair{Timed, timed}})
    {
        Begin(type, Hdv);
        // The 500 extra bytes end inside a packet, and nothing is drained, so both a cut packet
        // and unread output are there when Convert resets.
        Put(stream + stream.substr(0, 500));
        EXPECT_EQ(Convert(stream, type, Timed), timed);
    }
}

TEST_F(Converter, AClientMayAlwaysLeaveARest)
{
    const std::string stream = Packets(6000);
    std::string output;
    Begin(Plain, Plain);
    for (size_t at = 0; at < stream.size(); at += written)
    {
        BYTE buffer[1025];
        LONG read = 0;
        ASSERT_EQ(Put(std::string_view(stream).substr(at, 5000)), S_OK);
        ASSERT_EQ(converter->GetData(sizeof buffer, buffer, &read), S_OK);
        output.append(reinterpret_cast<char*>(buffer), read);
        // Up to 5000 bytes go in for 1025 that come out, so the backlog grows until the converter
        // takes less. The bound shows that it stops near 0x20000 bytes rather than growing with
        // the stream.
        ASSERT_LT(at + written - output.size(), 0x20000u + 5200);
    }
    Take(output);
    EXPECT_TRUE(output == stream);
}

TEST_F(Converter, RandomPacketsKeepTheirBytes)
{
    std::minstd_rand random;
    std::string stream(188 * 5000, 0);
    std::ranges::generate(stream, [&] { return static_cast<char>(random() >> 8); });
    // Noise need not convert; the calls only have to come back.
    for (const auto source : {Unknown, Plain, Timed})
        Convert(stream, source, Hdv);
    // One valid PID, but the fourth byte stays random, so many packets carry adaptation fields and
    // clocks that make no sense.
    for (size_t at = 0; at < stream.size(); at += 188)
        stream.replace(at, 3, "\x47\x01\x01");
    EXPECT_TRUE(Convert(Convert(stream, Plain, Hdv), Hdv, Plain) == stream);
}

TEST_F(Converter, StatesArgumentsAndTheLog)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([&] {
        BYTE buffer[1024];
        TransportStreamType source, target;
        LONG sourceSize = 0, targetSize = 0;
        EXPECT_EQ(Put("G"), E_UNEXPECTED);
        EXPECT_EQ(converter->SetTargetType(Unknown), E_INVALIDARG);
        EXPECT_EQ(converter->SetSourceType(static_cast<TransportStreamType>(6)), E_INVALIDARG);
        EXPECT_EQ(converter->GetData(sizeof buffer, buffer, &written), E_INVALIDARG);
        Begin(Unknown, Dlna);
        Put(Pcr(0) + Packets(1000) + Pcr(Second * 3 / 2));
        EXPECT_EQ(converter->GetTypes(&source, &sourceSize, &target, &targetSize), S_OK);
        EXPECT_EQ(std::tuple(source, sourceSize, target, targetSize), std::tuple(Plain, 188, Dlna, 192));
        // The buffer has room for one more packet. After that S_OK comes with nothing taken, and
        // the expected log names the full buffer once for both calls.
        for (const LONG taken : {188, 0, 0})
        {
            EXPECT_EQ(Put(Packets(1)), S_OK);
            EXPECT_EQ(written, taken);
        }
        std::string output;
        // Setting the target again, even to the same type, throws away the waiting output, and the
        // single packet after it has no clock.
        converter->SetTargetType(Dlna);
        Put(Packets(1));
        Take(output);
        EXPECT_EQ(output, "");
    });
    std::vector<std::wstring> lines;
    for (const LogLine& line : logger.service->lines)
        if (line.severity >= 2)
            lines.push_back(line.category + L" " + line.function + L" " + line.message);
    const std::wstring putData = L"TransportStreamConverter CTransportStreamConverter::PutData ";
    EXPECT_EQ(lines,
              (std::vector{putData + L"Wrong state: Current: Uninitialized, allowed: (Waiting,Detecting,Converting)",
                           std::wstring(L"ATCPatcher CKaAtcPatcher::PushPacket invalid pcr 0.000 1.500"),
                           putData + L"Internal buffer full, you must call GetData to free the buffer!"}));
    EXPECT_EQ(std::ranges::count(logger.service->variables, L"CTransportStreamConverter.m_eSourceType=Default_188"), 1);
}
} // namespace
