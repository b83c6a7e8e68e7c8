/*
 * Runs a writer filter in a filter graph behind a source that sends thirty numbered samples, and
 * compares the bytes that come out with the ones known to have gone in. The fixture builds and
 * connects the graph; a test then chooses where the bytes go, a sink stream or a sequential
 * reader, before it starts the graph and waits for its events. Because a sample is filled with its
 * own number, a lost, doubled or swapped one shows as a difference between two strings. The last
 * test feeds the input pin by hand instead, to hold a single sample inside the writer.
 */
#include "DirectShowFilter/KaCustomFileWriter/CustomKavoDigitalFileWriter.h"
#include "Helper/DirectShowHelper.h"
#include "Support/FakeFilters.h"
#include "Support/FakeStreams.h"
#include "Support/Waiting.h"

#include <future>

using namespace std::chrono_literals;

namespace
{
// The stream is 30 * 1000 = 30000 bytes, more than seven times this capacity, so a run in which
// nobody takes the bytes has to block before the source is done.
constexpr ULONG fifoCapacity = 4096;
constexpr int sampleCount = 30;
constexpr LONG sampleSize = 1000;

// Sends the samples of one stream: the n-th is full of the number n.
class NumbersSource : public CSource
{
public:
    NumbersSource() : CSource(L"NumbersSource", nullptr, GUID_NULL) {}

private:
    class Pin : public CSourceStream
    {
    public:
        Pin(HRESULT* hr, CSource* source) : CSourceStream(L"Pin", hr, source, L"Out") {}

    protected:
        HRESULT GetMediaType(CMediaType* type) override
        {
            *type = TypeOf(MEDIATYPE_Stream);
            return S_OK;
        }
        // FillBuffer writes sampleSize bytes without asking how large the buffer is, so cbBuffer
        // mustn't become smaller than that.
        HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) override
        {
            properties->cBuffers = 2;
            properties->cbBuffer = sampleSize;
            ALLOCATOR_PROPERTIES actual;
            return allocator->SetProperties(properties, &actual);
        }
        // The base class calls this on its worker thread whenever streaming starts from a stop.
        // Without the reset a second run would go on where the first one ended, and the tests that
        // run the graph twice would miss samples.
        HRESULT OnThreadStartPlay() override
        {
            m_next = 0;
            return S_OK;
        }
        HRESULT FillBuffer(IMediaSample* sample) override
        {
            // S_FALSE makes the base class send the end of the stream and leave its loop; an error
            // code would be reported as a failed run.
            if (m_next == sampleCount)
                return S_FALSE;
            BYTE* data = nullptr;
            sample->GetPointer(&data);
            std::memset(data, m_next, sampleSize);
            // Sample 29, the last one, lasts from 2900 to 3000. SamplesGoIntoTheSinkStream finds
            // that start time again as the writer's position.
            REFERENCE_TIME start = m_next * 100, end = start + 100;
            sample->SetTime(&start, &end);
            ++m_next;
            return sample->SetActualDataLength(sampleSize);
        }

    private:
        int m_next = 0;
    };
    // Has to stand before m_pin: the pin's constructor gets its address, and an initialisation
    // afterwards would overwrite what it wrote there. The pin adds itself to the source that it is
    // given.
    HRESULT m_hr = S_OK;
    Pin m_pin{&m_hr, this};
};

std::string AllBytes()
{
    std::string bytes;
    for (int i = 0; i < sampleCount; ++i)
        bytes.append(sampleSize, static_cast<char>(i));
    return bytes;
}

class FileWriter : public testing::Test
{
protected:
    // Both filters must be in the graph before their pins can be connected. The three assignments
    // at the end query the filter and the graph for further interfaces.
    FileWriter()
    {
        EXPECT_EQ(CCustomKavoDigitalFileWriter::CreateCustomFileWriter(&m_writer, fifoCapacity), S_OK);
        EXPECT_EQ(m_graph.graph->AddFilter(m_source, L"Source"), S_OK);
        EXPECT_EQ(m_graph.graph->AddFilter(m_writer, L"Custom File Writer"), S_OK);
        EXPECT_EQ(DirectShowHelper::ConnectFirstUnconnectedPinsByMajorTypeDirect(m_graph.graph, m_source, GUID_NULL,
                                                                                 m_writer, GUID_NULL),
                  S_OK);
        m_sink = m_writer;
        m_control = m_graph.graph;
        m_events = m_graph.graph;
    }
    // The next event that isn't among those a test doesn't care for.
    std::pair<LONG, HRESULT> Event()
    {
        // The first parameter of EC_COMPLETE and EC_ERRORABORT is an HRESULT, hence the cast. If
        // nothing comes within Patience milliseconds, the expectation fails and the code stays 0.
        LONG code = 0;
        LONG_PTR first = 0, second = 0;
        EXPECT_EQ(m_events->GetEvent(&code, &first, &second, Patience), S_OK);
        return {code, static_cast<HRESULT>(first)};
    }
    CComPtr<IPin> Input()
    {
        CComPtr<IPin> pin;
        EXPECT_EQ(DirectShowHelper::GetPinByNumber(m_writer, PINDIR_INPUT, 0, &pin), S_OK);
        return pin;
    }

    // Declared first and so destroyed last, after the pointers below have let go of the filters
    // and of the graph's interfaces.
    TestGraph m_graph;
    CComPtr<IBaseFilter> m_source{new NumbersSource}, m_writer;
    CComQIPtr<ICustomKavoDigitalFileWriterSink> m_sink;
    CComQIPtr<IMediaControl> m_control;
    CComQIPtr<IMediaEvent> m_events;
};
} // namespace

TEST_F(FileWriter, SamplesGoIntoTheSinkStream)
{
    const auto stream = Make<LimitedStream>();
    EXPECT_EQ(m_sink->SetSinkStream(stream), S_OK);
    EXPECT_EQ(m_control->Run(), S_OK);
    EXPECT_EQ(Event(), (std::pair<LONG, HRESULT>(EC_COMPLETE, S_OK)));
    const CComQIPtr<IMediaSeeking> seeking(m_writer);
    LONGLONG position = 0;
    EXPECT_EQ(seeking->GetCurrentPosition(&position), S_OK);
    // The position is the start of the last sample, not its end: 29 * 100 = 2900. After Stop there
    // is no position to ask for.
    EXPECT_EQ(position, (sampleCount - 1) * 100);
    EXPECT_EQ(m_control->Stop(), S_OK);
    EXPECT_EQ(stream->bytes, AllBytes());
    EXPECT_TRUE(FAILED(seeking->GetCurrentPosition(&position)));
}

TEST_F(FileWriter, AFullTargetEndsEveryRun)
{
    const auto stream = Make<LimitedStream>();
    // Room for two samples and half of the third. The second run finds the target full from the
    // start and must report the same two events, the error before the completion, without adding a
    // byte.
    stream->room = 2500;
    EXPECT_EQ(m_sink->SetSinkStream(stream), S_OK);
    for (int run = 0; run < 2; ++run)
    {
        EXPECT_EQ(m_control->Run(), S_OK);
        EXPECT_EQ(Event(), (std::pair<LONG, HRESULT>(EC_ERRORABORT, STG_E_MEDIUMFULL)));
        EXPECT_EQ(Event().first, EC_COMPLETE);
        EXPECT_EQ(m_control->Stop(), S_OK);
    }
    EXPECT_EQ(stream->bytes, AllBytes().substr(0, 2500));
}

TEST_F(FileWriter, AFilterInFrontWritesIntoTheSinkAsAStream)
{
    CComPtr<IStream> writer;
    ASSERT_EQ(Input().QueryInterface(&writer), S_OK);
    ULARGE_INTEGER position{};
    // The input pin is itself a stream, but it has nothing to seek in until a sink is set; the
    // same call succeeds further down.
    EXPECT_EQ(writer->Seek({0}, STREAM_SEEK_CUR, &position), E_NOTIMPL);

    const auto stream = Make<LimitedStream>();
    stream->room = 5;
    EXPECT_EQ(m_sink->SetSinkStream(stream), S_OK);
    ULONG written = 0;
    EXPECT_EQ(writer->Write("abc", 3, &written), S_OK);
    EXPECT_EQ(written, 3u);
    EXPECT_EQ(writer->Seek({0}, STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position.QuadPart, 3u);
    // Three of the five bytes are taken, so "de" still fits. The count has to tell of these 2
    // bytes although the call fails.
    EXPECT_EQ(writer->Write("defg", 4, &written), STG_E_MEDIUMFULL);
    EXPECT_EQ(written, 2u);
    EXPECT_EQ(stream->bytes, "abcde");
}

TEST_F(FileWriter, AReaderGetsTheBytesWhileTheGraphRuns)
{
    CComPtr<IKMPCSequentialReader> reader;
    EXPECT_EQ(m_sink->CreateSequentialReader(&reader), S_OK);
    std::string all;
    // 777 doesn't divide 1000, so the reads cross the borders between samples.
    BYTE buffer[777];
    ULONG read = 0;
    VARIANT_BOOL end = VARIANT_FALSE;
    EXPECT_EQ(reader->Read(buffer, sizeof buffer, &read, 0), S_FALSE);
    EXPECT_EQ(m_control->Run(), S_OK);
    while (!end)
    {
        const HRESULT hr = reader->Read(buffer, sizeof buffer, &read, 5000);
        // Appended before the look at the result, as the last read may bring a short rest along
        // with the end: 30000 is 38 * 777 + 474.
        all.append(reinterpret_cast<const char*>(buffer), read);
        EXPECT_EQ(reader->IsEndOfStream(&end), S_OK);
        ASSERT_TRUE(hr == S_OK || end);
    }
    EXPECT_EQ(all, AllBytes());
    EXPECT_EQ(Event().first, EC_COMPLETE);
}

// The ring is smaller than the stream: without a reader the graph waits.
TEST_F(FileWriter, ALostReaderLetsTheGraphRunToItsEnd)
{
    CComPtr<IKMPCSequentialReader> reader;
    EXPECT_EQ(m_sink->CreateSequentialReader(&reader), S_OK);
    EXPECT_EQ(m_control->Run(), S_OK);
    LONG code = 0;
    LONG_PTR first = 0, second = 0;
    // E_ABORT means that 50 milliseconds went by without an event: the graph is stuck on a reader
    // that exists but doesn't read. Releasing it lets the rest of the stream through.
    EXPECT_EQ(m_events->GetEvent(&code, &first, &second, 50), E_ABORT);
    reader = nullptr;
    EXPECT_EQ(Event().first, EC_COMPLETE);
}

TEST_F(FileWriter, StoppingEndsAPauseAndAFullBuffer)
{
    const auto stops = [&] {
        auto stopped = std::async(std::launch::async, [&] { return m_control->Stop(); });
        return stopped.wait_for(Patience * 1ms) == std::future_status::ready;
    };
    const auto stream = Make<LimitedStream>();
    const CComQIPtr<IDataFlowControl> dataFlow(m_writer);
    // Neither a sink nor a reader is there, so the source's thread ends up waiting inside the
    // writer, and Stop has to wake it. The short sleep gives it time to get there.
    EXPECT_EQ(m_control->Run(), S_OK); // full buffer
    std::this_thread::sleep_for(20ms);
    ASSERT_TRUE(stops());

    EXPECT_EQ(m_sink->SetSinkStream(stream), S_OK);
    EXPECT_EQ(m_control->Pause(), S_OK);
    EXPECT_EQ(dataFlow->PauseDataFlow(), S_OK);
    std::this_thread::sleep_for(20ms);
    ASSERT_TRUE(stops());
    // Drops what the stopped run has written, since the next one starts again at sample 0.
    stream->bytes.clear();

    EXPECT_EQ(m_control->Run(), S_OK); // the pause was for the run before
    EXPECT_EQ(Event().first, EC_COMPLETE);
    EXPECT_EQ(stream->bytes, AllBytes());
}

TEST_F(FileWriter, APausedDataFlowGoesOnWithoutLoss)
{
    const auto stream = Make<LimitedStream>();
    const CComQIPtr<IDataFlowControl> dataFlow(m_writer);
    EXPECT_EQ(m_sink->SetSinkStream(stream), S_OK);
    const CComQIPtr<IMemInputPin> input(Input());
    CComPtr<IMemAllocator> allocator;
    CComPtr<IMediaSample> sample;
    EXPECT_EQ(CreateMemoryAllocator(&allocator), S_OK);
    ALLOCATOR_PROPERTIES properties{1, 10, 1, 0}, actual;
    EXPECT_EQ(allocator->SetProperties(&properties, &actual), S_OK);
    EXPECT_EQ(allocator->Commit(), S_OK);
    EXPECT_EQ(allocator->GetBuffer(&sample, nullptr, nullptr, 0), S_OK);
    EXPECT_EQ(sample->SetActualDataLength(10), S_OK);

    // Active is called on the pin directly and the graph stays stopped. So the source sends
    // nothing, and the sample made above is the one thing that arrives.
    const auto pin = static_cast<CCustomKavoDigitalFileWriterInput*>(
        dynamic_cast<CCustomKavoDigitalFileWriter*>(m_writer.p)->GetPin(0));
    EXPECT_EQ(pin->Active(), S_OK);
    EXPECT_EQ(dataFlow->PauseDataFlow(), S_OK);
    // Receive must run on another thread, because it doesn't return before ResumeDataFlow is
    // called here.
    auto delivery = StartWaiting([&] { return input->Receive(sample); });
    EXPECT_EQ(delivery.wait_for(30ms), std::future_status::timeout);
    EXPECT_EQ(stream->bytes.size(), 10u); // the sample itself is through
    EXPECT_EQ(dataFlow->ResumeDataFlow(), S_OK);
    ASSERT_EQ(delivery.wait_for(Patience * 1ms), std::future_status::ready);
    EXPECT_EQ(delivery.get(), S_OK);
    EXPECT_EQ(pin->Inactive(), S_OK);
}
