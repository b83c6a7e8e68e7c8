/*
 * Carries data from connected inputs through a filter for the length of a run. Receive turns a
 * sample into a unit, may drop it or hold it back, and Take hands it to a worker's queue or
 * straight to Handle, which calls Process. The inputs share one State, whose flags stop, hold or
 * fail the run and whose count of open inputs lets the last one to end call Finish. Pause resets
 * State before threads start; Stop raises isStopping and waits for the work in hand before OnStop.
 * The free functions walk the graph upstream for texts and sources.
 */
#include "Media/MediaFilter.h"
#include "Media/Library.h"
#include "Media/MediaInput.h"
#include "Media/MediaSplitter.h"

#include <algorithm>
#include <functional>

// An input may be so far ahead of one that another source feeds.
static constexpr REFERENCE_TIME MaxLead = 50'000'000;

// Null leaves a text as it was; an empty string clears it.
HRESULT PinTexts::Set(const WCHAR* newLanguage, const WCHAR* newName)
{
    return Guarded([&] {
        if (newLanguage)
            language = newLanguage;
        if (newName)
            name = newName;
        return S_OK;
    });
}
// The pointers lead into this object's own strings, so they hold only until the next Set or the
// end of the object.
HRESULT PinTexts::Get(const WCHAR** outLanguage, const WCHAR** outName) const
{
    if (outLanguage)
        *outLanguage = language.c_str();
    if (outName)
        *outName = name.c_str();
    return S_OK;
}

// A filter whose pins can't be enumerated gives an empty list, and FindSources then takes it for a
// source.
static std::vector<CComPtr<IPin>> GetConnectedInputs(IBaseFilter* filter)
{
    std::vector<CComPtr<IPin>> inputs;
    CComPtr<IEnumPins> pins;
    if (FAILED(filter->EnumPins(&pins)))
        return inputs;
    for (CComPtr<IPin> pin; pins->Next(1, &pin, nullptr) == S_OK;)
    {
        PIN_DIRECTION direction{};
        CComPtr<IPin> peer;
        if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == PINDIR_INPUT &&
            SUCCEEDED(pin->ConnectedTo(&peer)))
            inputs.push_back(pin);
    }
    return inputs;
}

static CComPtr<IBaseFilter> GetFilter(IPin* pin)
{
    PIN_INFO info{};
    CComPtr<IBaseFilter> filter;
    // QueryPinInfo hands over a reference to the filter; Attach takes it without adding another.
    if (SUCCEEDED(pin->QueryPinInfo(&info)))
        filter.Attach(info.pFilter);
    return filter;
}

// Goes upstream from output to output until one answers IKDLanguage. The way must be unambiguous:
// a filter with no connected input or with several ends the search, and the result is empty.
// Default and forced can be true only for outputs of our own splitter class.
SourceTexts FindSourceTexts(IPin* input)
{
    CComPtr<IPin> at(input), peer;
    while (SUCCEEDED(at->ConnectedTo(&peer)))
    {
        const WCHAR* name = nullptr;
        if (const CComQIPtr<KavoDigital::IKDLanguage> texts(peer);
            texts && SUCCEEDED(texts->GetLanguage(nullptr, &name)))
        {
            const auto* const output = dynamic_cast<const CSplitterOutput*>(peer.p);
            return {name ? name : L"", output && output->IsDefault(), output && output->IsForced()};
        }
        const CComPtr<IBaseFilter> filter = GetFilter(peer);
        const auto inputs = filter ? GetConnectedInputs(filter) : std::vector<CComPtr<IPin>>();
        if (inputs.size() != 1)
            break;
        at = inputs[0];
        // ConnectedTo writes into this pointer on the next round, which must be empty by then or
        // its reference would be lost.
        peer.Release();
    }
    return {};
}

// The filters without inputs from which a pin's data come.
static void FindSources(IPin* input, std::set<IUnknown*>& sources, int depth = 0)
{
    // Bounds the recursion, should the graph be very deep or lead back to itself.
    constexpr int maxDepth = 100;
    CComPtr<IPin> peer;
    if (depth > maxDepth || FAILED(input->ConnectedTo(&peer)))
        return;
    const CComPtr<IBaseFilter> filter = GetFilter(peer);
    if (!filter)
        return;
    const auto inputs = GetConnectedInputs(filter);
    // The set holds bare pointers without a reference: they serve to compare sources, not to call
    // them.
    if (inputs.empty())
        sources.insert(filter);
    for (IPin* further : inputs)
        FindSources(further, sources, depth + 1);
}

// ------------------------------------------------------------------------------------------------------- the input pin
CMediaInput::CMediaInput(CMediaFilter* filter, int index, const InputOptions& options)
    : CBaseInputPin(L"Input", filter, &filter->m_filterLock, nullptr,
                    index == 0 ? L"In" : FormatText(L"In %d", index + 1).c_str()),
      m_filter(*filter), m_index(index), m_options(options)
{
    if (options.queue > 0)
        m_queue = std::make_unique<CFlowQueue>(static_cast<size_t>(options.queue));
}

HRESULT CMediaInput::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (m_options.texts && id == KavoDigital::IKDLanguage::iid)
        return GetInterface(static_cast<KavoDigital::IKDLanguage*>(this), out);
    // The filter is asked only for what the base class doesn't know, so it can add interfaces but
    // not replace the pin's own.
    const HRESULT hr = CBaseInputPin::NonDelegatingQueryInterface(id, out);
    return hr == E_NOINTERFACE ? m_filter.QueryInput(m_index, id, out) : hr;
}

HRESULT CMediaInput::CheckMediaType(const CMediaType* type)
{
    return Guarded([&] { return m_filter.CheckInput(m_index, *type); });
}
HRESULT CMediaInput::GetMediaType(int position, CMediaType* type)
{
    return Guarded([&] {
        const std::vector<CMediaType> types = m_filter.GetInputTypes(m_index);
        // Anything but S_OK ends the enumeration of types in the base classes.
        if (position < 0 || static_cast<size_t>(position) >= types.size())
            return S_FALSE;
        *type = types[static_cast<size_t>(position)];
        return S_OK;
    });
}

HRESULT CMediaInput::CompleteConnect(IPin* other)
{
    return Guarded([&] {
        HRESULT hr = CBaseInputPin::CompleteConnect(other);
        if (FAILED(hr))
            return hr;
        // Set before the filter is told, so that BreakConnect also undoes a connection that
        // OnInputConnected or OnInputsChanged refused.
        m_isTold = true;
        hr = m_filter.OnInputConnected(m_index);
        if (SUCCEEDED(hr))
            hr = m_filter.OnInputsChanged();
        if (FAILED(hr) || !m_options.grows)
            return hr;
        CMediaFilter::State& state = *m_filter.m_state;
        const std::lock_guard lock(state.pinsLock);
        const bool hasFree =
            std::any_of(state.inputs.begin(), state.inputs.end(), [](const auto& pin) { return !pin->IsConnected(); });
        // The new pin's index is its place in the list, by which GetPin and FindInput look it up.
        // With "In" and "In 2" connected, the next one gets index 2 and the name "In 3". While a
        // free input is left, none is added.
        if (!hasFree)
            state.inputs.push_back(
                std::make_unique<CMediaInput>(&m_filter, static_cast<int>(state.inputs.size()), m_options));
        return hr;
    });
}
HRESULT CMediaInput::BreakConnect()
{
    // An attempt to connect may break off before CompleteConnect told the filter anything; then
    // there is nothing to take back. The exchange also keeps a second call from telling it twice.
    if (std::exchange(m_isTold, false))
        m_filter.OnInputDisconnected(m_index);
    return CBaseInputPin::BreakConnect();
}

MediaStream CMediaInput::GetStream() const
{
    MediaStream stream;
    CComQIPtr<ILibraryStream> described(m_Connected);
    // Without a description from the pin in front, the media type has to do. With one, the type
    // that was agreed on still replaces the one described.
    if (!described || FAILED(described->GetStream(&stream)))
        return StreamFromType(m_mt);
    stream.type = m_mt;
    return stream;
}

// Up to which nothing comes.
static bool OnlyTellsTime(const MediaUnit& unit)
{
    return unit.packet && Media::IsEmpty(*unit.packet);
}

HRESULT CMediaInput::Receive(IMediaSample* sample)
{
    HRESULT hr = CBaseInputPin::Receive(sample);
    if (hr != S_OK)
        return hr;
    CMediaFilter::State& state = *m_filter.m_state;
    // S_FALSE asks the sender to stop. With a queue this is where it learns that an earlier unit
    // ended the input or failed, as the worker has no one to return a result to.
    if (m_hasEnded || state.hasFailed || state.isBrokenOff)
        return S_FALSE;
    return Guarded([&] {
        // Nobody wants the data, so only the time is reported, as progress.
        if (!m_filter.WantsData())
        {
            REFERENCE_TIME start = 0, end = 0;
            if (SUCCEEDED(sample->GetTime(&start, &end)))
                m_filter.OnProcessed(start);
            return S_OK;
        }
        FlowItem item;
        hr = GetSampleUnit(sample, m_mt, &item.unit);
        if (FAILED(hr))
        {
            // The failure reaches the graph through Fail, once; the sender just gets the sign to
            // stop.
            state.Fail(m_filter, hr);
            return S_FALSE;
        }
        const REFERENCE_TIME start = item.unit.Start();
        if (!m_options.decodes && OnlyTellsTime(item.unit))
            return S_OK;
        // Times count from the segment's start, so a unit that ends at or before 0 isn't part of
        // it. One from -100 to 50 goes through whole; one from -100 to 0 is dropped, unless it
        // lies within the encoder's delay and the filter asked for that.
        if (!m_options.decodes && start != NoMediaTime && start < 0 && item.unit.End() <= 0 &&
            !(m_options.encoderDelay && IsEncoderDelay(start)))
            return S_OK;
        // The wait gives false only when the filter stops. After a failure or a break-off the unit
        // goes on, and Handle refuses it.
        if (m_options.paces && start != NoMediaTime && !state.WaitForOthers(*this, start))
            return VFW_E_WRONG_STATE;
        return Take(std::move(item));
    });
}
// Without it a decoder lacks the first half of the first sound.
bool CMediaInput::IsEncoderDelay(REFERENCE_TIME start) const
{
    // With 1024 samples of padding at 48000 Hz, starts down to about -213,333 (21.3 ms) count as
    // delay. Without a sample rate nothing does.
    const CStreamParameters parameters = GetStream().parameters;
    return parameters->sample_rate > 0 &&
           start >= -ToMediaTime(parameters->initial_padding, {1, parameters->sample_rate});
}
HRESULT CMediaInput::EndOfStream()
{
    const HRESULT hr = CheckStreaming();
    // Takes the same way as the data, so that the end doesn't overtake units that still wait for
    // the worker.
    return hr == S_OK ? Take({.kind = FlowItem::End}) : hr;
}
HRESULT CMediaInput::NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate)
{
    CBaseInputPin::NewSegment(start, stop, rate);
    const HRESULT hr = CheckStreaming();
    return hr == S_OK ? Take({.kind = FlowItem::Segment, .start = start, .stop = stop, .rate = rate}) : hr;
}

HRESULT CMediaInput::Take(FlowItem item)
{
    if (m_queue)
        return m_queue->Push(std::move(item)) ? S_OK : VFW_E_WRONG_STATE;
    // Held while the delivering thread works in Handle. WaitUntilIdle takes the same lock after
    // isStopping was set, so once it returns, no delivering thread is in Handle and none gets in.
    const std::lock_guard lock(m_workLock);
    return m_filter.m_state->isStopping ? VFW_E_WRONG_STATE : Handle(item);
}

HRESULT CMediaInput::Handle(FlowItem& item)
{
    CMediaFilter::State& state = *m_filter.m_state;
    if (m_hasEnded)
        return S_FALSE;
    // Ends are handled before the check for failure below: each open input must still be counted
    // off after another one has failed.
    if (item.kind == FlowItem::End)
    {
        End();
        return S_OK;
    }
    if (item.kind == FlowItem::Segment)
    {
        // The first input speaks for the filter. An end that isn't behind the start is no end.
        if (m_index > state.segmentInput)
            return S_OK;
        // The lowest index so far wins. From INT_MAX, input 1 may set the segment first, input 0
        // then replaces it, and a later one from input 1 is ignored.
        state.segmentInput = m_index;
        const REFERENCE_TIME stop = item.stop > item.start ? item.stop : INT64_MAX;
        m_filter.m_segmentStart = item.start;
        m_filter.m_segmentStop = stop;
        m_filter.OnSegment(item.start, stop, item.rate);
        return S_OK;
    }
    if (state.hasFailed || state.isBrokenOff)
        return S_FALSE;
    if (m_mt.majortype != MEDIATYPE_Subtitle) // subtitles alone are nothing
        state.hasData = true;
    // Read before the unit is moved into Process. A packet that only tells the time doesn't count
    // as progress.
    const REFERENCE_TIME start = OnlyTellsTime(item.unit) ? NoMediaTime : item.unit.Start();
    const HRESULT hr = Guarded([&] { return m_filter.Process(m_index, std::move(item.unit)); });
    if (FAILED(hr))
        state.Fail(m_filter, hr);
    else if (hr == S_FALSE)
        End();
    if (hr != S_OK)
        return S_FALSE;
    if (start != NoMediaTime)
        m_filter.OnProcessed(start);
    std::unique_lock lock(state.flowLock);
    // A held filter keeps the thread here with its unit done; Hold(false) or Stop lets it go.
    state.flowChanged.wait(lock, [&] { return !state.isHeld || state.isStopping; });
    return S_OK;
}

// After this the input takes nothing more. The last one ends the whole filter.
void CMediaInput::End()
{
    CMediaFilter::State& state = *m_filter.m_state;
    // Process, the end of the stream and a failure may all lead here. The exchange lets one
    // through, so the count of open inputs falls once for each input.
    if (m_hasEnded.exchange(true))
        return;
    if (m_queue)
        m_queue->DropData();
    {
        // m_hasEnded was set without this lock. Taking it once makes sure that a waiting thread
        // has either seen the change or is already asleep and gets the notification; otherwise it
        // could miss both.
        const std::lock_guard lock(state.flowLock); // others may have waited for this one
    }
    state.flowChanged.notify_all();
    const auto isCut = [&] { return state.hasFailed || state.isBrokenOff || state.isStopping || !state.isStarted; };
    // The state is asked again before Finish, since OnInputEnd may have failed or the filter may
    // have been stopped meanwhile.
    HRESULT hr = isCut() ? S_OK : Guarded([&] { return m_filter.OnInputEnd(m_index); });
    if (FAILED(hr))
        state.Fail(m_filter, hr);
    if (--state.open > 0)
        return;
    // One stream of several may have nothing in a part of a film, or at all: their muxer judges the whole.
    const bool isPart = m_filter.SegmentStart() > 0 || m_filter.SegmentStop() != INT64_MAX;
    // An empty run is let pass only if the output is joined with other streams and, besides, just
    // a part is played or no filter in front had data. If the whole film runs and a filter in
    // front had data, coming out empty is still a failure.
    const bool isEmpty =
        m_options.needsData && !state.hasData && !(m_filter.JoinsOtherStreams() && (isPart || !HadSource()));
    // An empty run fails without Finish being called.
    hr = isCut() ? S_OK : isEmpty ? HRESULT_FROM_WIN32(ERROR_INVALID_DATA) : Guarded([&] { return m_filter.Finish(); });
    if (FAILED(hr))
        state.Fail(m_filter, hr);
    if (!state.isBrokenOff)
        state.PassEnd(m_filter);
}

// Whether data came to a filter in front of this one, though it may have been damaged.
bool CMediaInput::HadSource() const
{
    CComPtr<IPin> peer = m_Connected;
    while (peer)
    {
        const CComPtr<IBaseFilter> filter = GetFilter(peer);
        // Filters of other kinds give null here and are passed by on the way upstream.
        if (const auto* const known = dynamic_cast<CMediaFilter*>(filter.p); known && known->m_state->hasData)
            return true;
        const auto inputs = filter ? GetConnectedInputs(filter) : std::vector<CComPtr<IPin>>();
        peer.Release();
        // With no connected input or several, peer stays empty, which ends the loop with false.
        if (inputs.size() == 1)
            inputs[0]->ConnectedTo(&peer);
    }
    return false;
}

void CMediaInput::Prepare()
{
    // An unconnected input counts as ended from the start, so no other one waits for it.
    m_hasEnded = !IsConnected();
    m_arrived = 0;
    m_sources.clear();
    // Collected anew for each run, as the graph may have been rebuilt while it was stopped.
    if (m_options.paces)
        FindSources(this, m_sources);
}
void CMediaInput::Start()
{
    if (!m_queue || !IsConnected())
        return;
    // The queue has to leave its stopped state first, or the new thread's Pop would find it
    // stopped and the thread would end at once.
    m_queue->SetState(State_Paused);
    m_thread = std::thread([this] { ThreadMain(); });
}
void CMediaInput::SetFlowState(FILTER_STATE state)
{
    if (m_queue)
        m_queue->SetState(state);
}
void CMediaInput::WaitUntilIdle()
{
    // Call this only after isStopping is set and the queue is stopped, or the join may never
    // return.
    if (m_thread.joinable())
        m_thread.join();
    const std::lock_guard lock(m_workLock);
}
void CMediaInput::ThreadMain()
{
    SetThreadName("media filter");
    // The item is cleared before the next Pop, which may wait long, so that no finished unit is
    // kept meanwhile.
    for (FlowItem item; m_queue->Pop(&item); item = {})
        Handle(item);
}

// ---------------------------------------------------------------------------------------------------------- the filter
std::vector<CMediaInput*> CMediaFilter::State::GetInputs() const
{
    // Callers use the list after the lock is gone. A growing list doesn't move the pins, since
    // each is held by its own pointer.
    const std::lock_guard lock(pinsLock);
    std::vector<CMediaInput*> list;
    for (const auto& input : inputs)
        list.push_back(input.get());
    return list;
}

// Against every other source, by its furthest stream: single streams may be sparse.
bool CMediaFilter::State::IsFarAhead(const CMediaInput& input) const
{
    const auto shares = [](const CMediaInput& a, const CMediaInput& b) {
        return std::any_of(a.m_sources.begin(), a.m_sources.end(),
                           [&](IUnknown* s) { return b.m_sources.contains(s); });
    };
    const std::vector<CMediaInput*> all = GetInputs();
    // MaxLead is 5 s. If this input has arrived at 12 s while the other source's sound is at 6 s
    // and its subtitles at 0, that source counts as being at 6 s: 12 > 11, so this one waits. Once
    // the sound reaches 7 s it goes on. Ended inputs and those with a common source hold nobody
    // up.
    return std::any_of(all.begin(), all.end(), [&](CMediaInput* other) {
        if (!other->IsOpen() || shares(input, *other))
            return false;
        REFERENCE_TIME furthest = 0;
        for (CMediaInput* beside : all)
        {
            if (shares(*other, *beside))
                furthest = std::max(furthest, beside->m_arrived);
        }
        return input.m_arrived > furthest + MaxLead;
    });
}
// What comes behind a pause doesn't wait: it tells the others how long that is.
bool CMediaFilter::State::WaitForOthers(CMediaInput& input, REFERENCE_TIME time)
{
    std::unique_lock lock(flowLock);
    // IsFarAhead takes pinsLock while flowLock is held, so never take them the other way round. It
    // judges by what arrived before, not by the new time: an input at 3 s may bring a unit for 60
    // s at once, and only its next one waits until the others reach 55 s.
    flowChanged.wait(lock, [&] { return isStopping || hasFailed || isBrokenOff || !IsFarAhead(input); });
    // The mark only rises, as units needn't come in order of time. A higher one may free inputs
    // that wait for this source.
    if (time > input.m_arrived)
    {
        input.m_arrived = time;
        flowChanged.notify_all();
    }
    return !isStopping;
}

void CMediaFilter::State::Fail(CMediaFilter& filter, HRESULT hr)
{
    // Only the first failure of a run is told; later ones mostly follow from it.
    if (hasFailed.exchange(true))
        return;
    {
        // As in End: the flag was set outside the lock, and no waiting thread may miss it.
        const std::lock_guard lock(flowLock);
    }
    flowChanged.notify_all();
    if (!isStopping && !isBrokenOff) // else it only follows from what others have told already
        filter.NotifyEvent(EC_ERRORABORT, hr, 0);
    PassEnd(filter);
}
void CMediaFilter::State::PassEnd(CMediaFilter& filter)
{
    // Both Fail and the last End come here, but what is behind gets one end for each run, and none
    // while stopping.
    if (!isFinished.exchange(true) && !isStopping)
        filter.OnAllEnded();
}

CMediaFilter::CMediaFilter(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options)
    : CBaseFilter(name, outer, &m_filterLock, clsid), m_state(std::make_unique<State>(options))
{
    for (int i = 0; i < options.count; ++i)
        m_state->inputs.push_back(std::make_unique<CMediaInput>(this, i, options));
}
// Has to stand where State is fully defined, as the header only declares it and unique_ptr needs
// the whole type to delete it.
CMediaFilter::~CMediaFilter() = default;

int CMediaFilter::GetPinCount()
{
    return GetInputCount();
}
CBasePin* CMediaFilter::GetPin(int index)
{
    const std::lock_guard lock(m_state->pinsLock);
    return index >= 0 && static_cast<size_t>(index) < m_state->inputs.size()
               ? m_state->inputs[static_cast<size_t>(index)].get()
               : nullptr;
}
int CMediaFilter::GetInputCount() const
{
    const std::lock_guard lock(m_state->pinsLock);
    return static_cast<int>(m_state->inputs.size());
}

static CMediaInput* FindInput(const std::vector<CMediaInput*>& inputs, int index)
{
    return index >= 0 && static_cast<size_t>(index) < inputs.size() ? inputs[static_cast<size_t>(index)] : nullptr;
}
bool CMediaFilter::IsInputConnected(int index) const
{
    const CMediaInput* input = FindInput(m_state->GetInputs(), index);
    return input && input->IsConnected();
}
MediaStream CMediaFilter::InputStream(int index) const
{
    const CMediaInput* input = FindInput(m_state->GetInputs(), index);
    return input && input->IsConnected() ? input->GetStream() : MediaStream();
}
std::pair<std::wstring, std::wstring> CMediaFilter::InputLanguage(int index) const
{
    // Unlike InputStream this doesn't ask for a connection: texts can be read from an input that
    // is still free.
    const CMediaInput* input = FindInput(m_state->GetInputs(), index);
    return input ? std::pair(input->GetTexts().language, input->GetTexts().name)
                 : std::pair<std::wstring, std::wstring>();
}
bool CMediaFilter::IsStopping() const
{
    return m_state->isStopping;
}

bool CMediaFilter::HasFailed() const
{
    return m_state->hasFailed;
}

bool CMediaFilter::JoinsOtherStreams()
{
    // Relies on the output being the pin right behind the inputs; a filter that has one must
    // number its pins so. Without an output, GetPin gives null and the answer is false.
    CBasePin* const output = GetPin(GetInputCount());
    IPin* const peer = output ? output->GetConnected() : nullptr;
    const CComPtr<IBaseFilter> behind = peer ? GetFilter(peer) : nullptr;
    return behind && GetConnectedInputs(behind).size() > 1;
}

HRESULT CMediaFilter::Pause()
{
    const std::vector<CMediaInput*> inputs = m_state->GetInputs();
    // From paused or running only the queues and the state change; the run and its flags go on.
    if (m_State != State_Stopped)
    {
        for (CMediaInput* input : inputs)
            input->SetFlowState(State_Paused);
        return CBaseFilter::Pause();
    }
    // isStopping stays set from Stop until here, which keeps late deliveries out between two runs.
    m_state->hasFailed = m_state->isBrokenOff = m_state->isFinished = m_state->isHeld = m_state->isStopping = false;
    m_state->hasData = false;
    m_state->segmentInput = INT_MAX;
    m_segmentStart = 0;
    m_segmentStop = INT64_MAX;
    HRESULT hr = Guarded([&] {
        int open = 0;
        for (CMediaInput* input : inputs)
        {
            input->Prepare();
            open += input->IsOpen();
        }
        m_state->open = open;
        // Without open inputs or a wish for data there is no run: isStarted stays false, so
        // neither Finish nor OnStop will be called.
        if (!open || !WantsData())
            return S_OK;
        // Set before OnStart, so that Stop calls OnStop even if OnStart fails halfway.
        m_state->isStarted = true;
        return OnStart();
    });
    if (SUCCEEDED(hr))
        hr = CBaseFilter::Pause();
    if (SUCCEEDED(hr))
        hr = Guarded([&] {
            // The workers start last: by now OnStart is done and the base class has made the pins
            // active, so Process can deliver at once.
            for (CMediaInput* input : inputs)
                input->Start();
            return S_OK;
        });
    // Also ends the workers that were started before the failure.
    if (FAILED(hr))
        Stop();
    return hr;
}
HRESULT CMediaFilter::Run(REFERENCE_TIME start)
{
    // From the stopped state the base class goes through Pause first, so the run is prepared by
    // then.
    const HRESULT hr = CBaseFilter::Run(start);
    if (SUCCEEDED(hr))
    {
        for (CMediaInput* input : m_state->GetInputs())
            input->SetFlowState(State_Running);
    }
    return hr;
}
HRESULT CMediaFilter::Stop()
{
    {
        const std::lock_guard lock(m_state->flowLock);
        // Set under the lock, so that threads about to wait in Handle or WaitForOthers can't miss
        // it.
        m_state->isStopping = true;
    }
    m_state->flowChanged.notify_all();
    const std::vector<CMediaInput*> inputs = m_state->GetInputs();
    for (CMediaInput* input : inputs)
        input->SetFlowState(State_Stopped);
    // What is behind us has stopped already: whoever works here comes back.
    for (CMediaInput* input : inputs)
        input->WaitUntilIdle();
    // No thread is in Process any more, so OnStop may free what it used. The exchange keeps a
    // second Stop, as after a failed Pause, from calling it again.
    if (std::exchange(m_state->isStarted, false))
        Guarded([&] {
            OnStop();
            return S_OK;
        });
    return CBaseFilter::Stop();
}

void CMediaFilter::Hold(bool hold)
{
    {
        const std::lock_guard lock(m_state->flowLock);
        m_state->isHeld = hold;
    }
    m_state->flowChanged.notify_all();
}
void CMediaFilter::BreakOff(HRESULT result)
{
    // Fail comes before the flag is set, since it tells the graph nothing once the run counts as
    // broken off. The two codes left out are what a stopped or unconnected pin behind answers, not
    // failures of the work.
    if (FAILED(result) && result != VFW_E_WRONG_STATE && result != VFW_E_NOT_CONNECTED)
        m_state->Fail(*this, result);
    m_state->isBrokenOff = true;
}

// Collects the seeking of the pins in front, one for each connected input. Outputs, free inputs
// and peers without IMediaSeeking are left out, so the list may be empty.
CSeekingGroup::List CInputsSeeking::GetSeekings()
{
    List list;
    const int count = m_filter.GetPinCount();
    for (int i = 0; i < count; ++i)
    {
        CBasePin* pin = m_filter.GetPin(i);
        PIN_DIRECTION direction{};
        CComPtr<IPin> peer;
        if (!pin || FAILED(pin->QueryDirection(&direction)) || direction != PINDIR_INPUT ||
            FAILED(pin->ConnectedTo(&peer)))
            continue;
        if (CComQIPtr<IMediaSeeking> seeking{peer})
            list.push_back(std::move(seeking));
    }
    return list;
}
