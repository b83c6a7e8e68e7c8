// Filters written on the plain base classes, among those of the media bases.
#include "Fakes.h"

namespace
{
// Numbers, one a sample, until the last one or a failure.
class NumberSource final : public CSource
{
public:
    explicit NumberSource(int last, HRESULT end = S_FALSE) : CSource(L"Numbers", nullptr, GUID{7})
    {
        new Stream(this, last, end); // the filter deletes it
    }

private:
    class Stream final : public CSourceStream
    {
    public:
        Stream(NumberSource* filter, int last, HRESULT end)
            : CSourceStream(L"Numbers", nullptr, filter, L"Numbers"), m_last(last), m_end(end)
        {
        }
        // Asks for a single buffer of 1 MiB, whatever the next filter wishes. The source can't
        // fill another sample until this one is released, so whoever holds on to it stalls the
        // stream.
        HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES*) override
        {
            ALLOCATOR_PROPERTIES request{1, 1 << 20, 1, 0}, actual{};
            const HRESULT hr = allocator->SetProperties(&request, &actual);
            EXPECT_EQ(actual.cbBuffer, 1 << 20);
            return hr;
        }
        using CSourceStream::GetMediaType;
        HRESULT GetMediaType(CMediaType* type) override
        {
            *type = CMediaType(&MEDIATYPE_Text);
            return S_OK;
        }
        // Runs on the pin's thread at each start from stopped, but not when a pause ends, so a
        // second run counts from 0 again while a paused one goes on where it was.
        HRESULT OnThreadStartPlay() override
        {
            m_next = 0;
            return DeliverNewSegment(0, 0, 1);
        }
        // Gives one number a call, with Step between starts. At m_last it returns m_end: for
        // S_FALSE the base class sends the end of the stream and quits; for a failure it sends the
        // end as well and reports EC_ERRORABORT. With 300 the numbers are 0 to 299.
        HRESULT FillBuffer(IMediaSample* sample) override
        {
            if (m_next == m_last)
                return m_end;
            BYTE* data = nullptr;
            EXPECT_EQ(sample->GetPointer(&data), S_OK);
            std::memcpy(data, &m_next, sizeof(m_next));
            EXPECT_EQ(sample->SetActualDataLength(sizeof(m_next)), S_OK);
            REFERENCE_TIME start = m_next * Step, end = start + Step;
            ++m_next;
            return sample->SetTime(&start, &end);
        }

    private:
        const int m_last;
        const HRESULT m_end;
        int m_next = 0;
    };
};

// Collects bytes and the position, as file writers do.
class PlainRenderer final : public CBaseFilter
{
public:
    PlainRenderer()
        : CBaseFilter(L"Plain", nullptr, &m_lock, GUID{8}), m_pin(this),
          m_position(L"Position", GetOwner(), nullptr, &m_pin)
    {
    }
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int index) override { return index == 0 ? &m_pin : nullptr; }
    // Seeking goes to m_position, which passes it up through the input pin; CBaseFilter answers
    // for the rest.
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        return id == IMediaSeeking::iid ? m_position.NonDelegatingQueryInterface(id, out)
                                        : CBaseFilter::NonDelegatingQueryInterface(id, out);
    }
    std::vector<int> numbers; // read after Stop
    LONGLONG Registered()
    {
        LONGLONG start = -1;
        return SUCCEEDED(m_position.GetMediaTime(&start, nullptr)) ? start : -1;
    }

private:
    class Pin final : public CRenderedInputPin
    {
    public:
        explicit Pin(PlainRenderer* filter)
            : CRenderedInputPin(L"Input", filter, &filter->m_lock, nullptr, L"Input"), m_filter(*filter)
        {
        }
        HRESULT CheckMediaType(const CMediaType*) override { return S_OK; }
        // The base class goes first, as it turns samples down while the filter is stopped or
        // flushing. Anything but S_OK, so S_FALSE too, returns before the number is kept. The
        // pin's base class also reports EC_COMPLETE at the end of the stream.
        HRESULT Receive(IMediaSample* sample) override
        {
            const HRESULT hr = CRenderedInputPin::Receive(sample);
            if (hr != S_OK)
                return hr;
            BYTE* data = nullptr;
            int number = -1;
            EXPECT_EQ(sample->GetPointer(&data), S_OK);
            EXPECT_GE(sample->GetActualDataLength(), static_cast<LONG>(sizeof(number)));
            std::memcpy(&number, data, sizeof(number));
            m_filter.numbers.push_back(number);
            return m_filter.m_position.RegisterMediaTime(sample);
        }

    private:
        PlainRenderer& m_filter;
    };
    // Times are media times already.
    class Position final : public CRendererPosPassThru
    {
    public:
        using CRendererPosPassThru::CRendererPosPassThru;
        // GetMediaTime runs its result through this method, and the base class would ask the
        // filter upstream to convert. Copying the value gives back just what RegisterMediaTime
        // took from the sample.
        HRESULT ConvertTimeFormat(LONGLONG* target, const GUID*, LONGLONG source, const GUID*) override
        {
            *target = source;
            return S_OK;
        }
    };
    CCritSec m_lock;
    Pin m_pin;
    Position m_position;
};
} // namespace

TEST(BaseClasses, ASourceRunsIntoAPlainRenderer)
{
    const struct
    {
        HRESULT end;
        std::vector<LONG> events;
    } cases[] = {{S_FALSE, {EC_COMPLETE}}, {E_ACCESSDENIED, {EC_COMPLETE, EC_ERRORABORT}}};
    for (const auto& row : cases)
    {
        const CComPtr<IGraphBuilder> graph = MakeGraph();
        const auto source = MakeFilter<NumberSource>(300, row.end);
        const auto renderer = MakeFilter<PlainRenderer>();
        // A queue between them copies out of the only buffer there is.
        const auto queue = MakeFilter<PassStage>(InputOptions{.queue = 20});
        for (IBaseFilter* filter : {source.object.p, queue.object.p, renderer.object.p})
            ASSERT_EQ(graph->AddFilter(filter, nullptr), S_OK);
        ASSERT_EQ(Connect(graph, source, queue), S_OK);
        ASSERT_EQ(Connect(graph, queue, renderer), S_OK);
        const auto control = Query<IMediaControl>(graph);
        // Two runs of one graph show that stopping leaves everything ready to start over. The
        // short pause in each must neither lose numbers nor repeat any.
        for (int run = 0; run < 2; ++run)
        {
            renderer->numbers.clear();
            ASSERT_EQ(control->Run(), S_OK);
            Sleep(2);
            control->Pause();
            control->Run();
            std::vector<LONG> events;
            while (events.size() < row.events.size())
                events.push_back(NextEvent(graph));
            // Completion and the error come by different routes, so their order isn't relied on;
            // the expected lists are in rising order.
            std::sort(events.begin(), events.end());
            EXPECT_EQ(events, row.events);
            ASSERT_EQ(control->Stop(), S_OK);
            ASSERT_EQ(renderer->numbers.size(), 300u);
            EXPECT_TRUE(std::is_sorted(renderer->numbers.begin(), renderer->numbers.end()));
            EXPECT_EQ(renderer->Registered(), 299 * Step);
        }
        // Stopped in mid-stream, while the source waits for its buffer.
        ASSERT_EQ(control->Run(), S_OK);
        // Stopping waits for the source's thread, so it would hang here if decommitting the
        // allocator didn't end that thread's wait.
        ASSERT_EQ(control->Stop(), S_OK);
    }
}

TEST(BaseClasses, AnAllocatorLetsWaitersGoWhenItIsDecommitted)
{
    CComPtr<IMemAllocator> allocator;
    ASSERT_EQ(CreateMemoryAllocator(&allocator), S_OK);
    ALLOCATOR_PROPERTIES request{1, 1 << 20, 1, 0}, actual{};
    ASSERT_EQ(allocator->SetProperties(&request, &actual), S_OK);
    CComPtr<IMediaSample> only, second;
    EXPECT_EQ(allocator->GetBuffer(&only, nullptr, nullptr, 0), VFW_E_NOT_COMMITTED);
    ASSERT_EQ(allocator->Commit(), S_OK);
    ASSERT_EQ(allocator->GetBuffer(&only, nullptr, nullptr, 0), S_OK);
    // The only buffer is out, so a call that may not wait comes back at once with a timeout.
    EXPECT_EQ(allocator->GetBuffer(&second, nullptr, nullptr, AM_GBF_NOWAIT), VFW_E_TIMEOUT);
    std::thread waits([&] { EXPECT_EQ(allocator->GetBuffer(&second, nullptr, nullptr, 0), VFW_E_NOT_COMMITTED); });
    // Lets the thread get into its wait. Should it come late, GetBuffer finds the allocator
    // decommitted and gives the same result, so the timing can't make the test fail.
    Sleep(10);
    EXPECT_EQ(allocator->Decommit(), S_OK);
    waits.join();
    // A buffer that is still out stays good, and keeps the allocator.
    allocator.Release();
    BYTE* data = nullptr;
    ASSERT_EQ(only->GetPointer(&data), S_OK);
    // Touches every byte of the buffer, to show that the memory is still there.
    std::memset(data, 1, static_cast<size_t>(only->GetSize()));
}

TEST(BaseClasses, PinsOfferTheirTypesAndStayEmptyWithoutAny)
{
    OpenedFile file("FAKE vp 1");
    CComPtr<IEnumMediaTypes> types;
    ASSERT_EQ(FreePin(file.splitter, PINDIR_OUTPUT)->EnumMediaTypes(&types), S_OK);
    AM_MEDIA_TYPE* type = nullptr;
    ASSERT_EQ(types->Next(1, &type, nullptr), S_OK);
    EXPECT_EQ(type->majortype, MEDIATYPE_Video);
    EXPECT_EQ(type->formattype, FORMAT_VideoInfo2);
    DeleteMediaType(type);
    // S_FALSE means that fewer types were left than the one asked for, so the list held just one.
    EXPECT_EQ(types->Next(1, &type, nullptr), S_FALSE);

    const auto sink = MakeFilter<RecordingSink>();
    ASSERT_EQ(FreePin(sink, PINDIR_INPUT)->EnumMediaTypes(&types), S_OK);
    // No type at all is an empty list and not an error: EnumMediaTypes succeeds, and the first
    // Next finds nothing.
    EXPECT_EQ(types->Next(1, &type, nullptr), S_FALSE);
}
