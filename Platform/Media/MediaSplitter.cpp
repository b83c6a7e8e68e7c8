/*
 * Splits one source into streams and delivers each through its own output pin. Connecting the
 * input opens the source under a time limit, and breaking that connection removes the outputs and
 * closes it. Pause from the stopped state starts one reader thread, which seeks, reads units, fits
 * them to the range and puts them into the queue of their pin, and one worker per connected pin,
 * which turns queued units into samples and delivers them. The range is shared by all pins and
 * copied when a run starts. Stop raises a flag, stops the queues, then joins the reader and the
 * workers.
 */
#include "Media/MediaSplitter.h"
#include "Media/Library.h"
#include "Media/LibraryTypes.h"
#include "Media/MediaInput.h"

#include <Patience.h>
#include <WorkInProgress.h>

#include <algorithm>

// Opening a file may hold up every job of the process, so it ends after this time.
static constexpr std::chrono::seconds OpenLimit{20};
// Sound decoders need a little of what lies before the point where they start.
static constexpr REFERENCE_TIME DecoderLead = 5'000'000;
static constexpr size_t QueueUnits = 128;
// How long Stop lets a read finish by itself before it interrupts the source.
static constexpr std::chrono::milliseconds PatienceWithReads{200};

// Two threads use this during a run: the reader calls Prepare and End, the worker runs ThreadMain.
// What crosses between them goes through the queue or the atomic isSatisfied.
struct CSplitterOutput::State final : CMediaTimeSeeking
{
    // A time base of 1/25 becomes 1/25000 here, since 25 / 10000 gives 0, which is below 1;
    // 1/90000 stays as it is. The second condition keeps the denominator within an int.
    State(CSplitterOutput& owner, CMediaSplitter& filter, MediaStream description)
        : pin(owner), splitter(filter), stream(std::move(description))
    {
        // Seeks move the stream's zero by less than a tick; coarse ticks (one a picture) get finer ones.
        while (stream.timeBase.den / 10'000 < stream.timeBase.num && stream.timeBase.den <= INT_MAX / 1000)
            stream.timeBase.den *= 1000;
    }

    // The seeking interface belongs to the pin as a COM object, so it uses the pin's own
    // interfaces and reference count.
    HRESULT QueryInterface(REFIID id, void** out) override { return pin.NonDelegatingQueryInterface(id, out); }
    ULONG AddRef() override { return pin.NonDelegatingAddRef(); }
    ULONG Release() override { return pin.NonDelegatingRelease(); }
    HRESULT GetCapabilities(DWORD* capabilities) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStopPosition(LONGLONG* stop) override;
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;

    bool IsSparse() const
    {
        const AVMediaType kind = stream.parameters->codec_type;
        return kind != AVMEDIA_TYPE_VIDEO && kind != AVMEDIA_TYPE_AUDIO;
    }
    // The reader's side: shifts and cuts a unit to the range. False: it isn't needed.
    bool Prepare(MediaUnit& unit, REFERENCE_TIME start, REFERENCE_TIME stop);
    bool HasCodec() const;
    void End(); // once
    // The worker's side.
    void ThreadMain(REFERENCE_TIME start);

    CSplitterOutput& pin;
    CMediaSplitter& splitter;
    MediaStream stream;
    std::vector<CMediaType> types;
    PinTexts texts;

    CFlowQueue queue{QueueUnits};
    std::thread thread;
    // Also true for a pin that isn't connected, so the reader passes it over and sends it no end.
    bool hasEnded = true;                 // the reader's
    std::atomic<bool> isSatisfied{false}; // behind the pin nobody wants more
    // Source time of the latest sample that was taken, written by the worker and read by
    // GetCurrentPosition.
    std::atomic<REFERENCE_TIME> position{0};
};

class CSplitterInput final : public CBaseInputPin
{
public:
    explicit CSplitterInput(CMediaSplitter* filter)
        : CBaseInputPin(L"Input", filter, &filter->m_filterLock, nullptr, L"In"), m_filter(*filter)
    {
    }
    HRESULT CheckMediaType(const CMediaType* type) override
    {
        return type->majortype == MEDIATYPE_Stream ? S_OK : S_FALSE;
    }
    HRESULT CompleteConnect(IPin* other) override;
    HRESULT BreakConnect() override;

private:
    CMediaSplitter& m_filter;
    // Set once a byte reader has been taken, so BreakConnect undoes an opening once, and only if
    // there was one.
    bool m_isOpened = false;
};

struct CMediaSplitter::State
{
    std::unique_ptr<CSplitterInput> input;
    CComPtr<IByteReader> bytes;
    mutable std::mutex pinsLock; // the lists only
    std::vector<std::unique_ptr<CSplitterOutput>> outputs;
    std::vector<std::unique_ptr<CSplitterOutput>> former; // somebody may still hold them

    std::atomic<REFERENCE_TIME> duration{0};
    std::atomic<bool> isDurationGuess{false};
    std::atomic<bool> isSeekable{true};
    std::mutex rangeLock;
    // A stop of INT64_MAX means that the range has no end of its own.
    REFERENCE_TIME start = 0, stop = INT64_MAX;

    std::thread reader;
    bool hasRead = false; // the reader isn't at the beginning any more
    std::atomic<bool> isStopping{false};
    std::mutex readerLock;
    std::condition_variable readerChanged;
    // Guarded by readerLock once the reader runs; Stop waits for it to become false.
    bool isReading = false;

    // Copies the pointers so that callers can work on the pins without holding pinsLock. They stay
    // valid after RemoveOutputs, because that moves the pins to former instead of deleting them.
    std::vector<CSplitterOutput*> GetOutputs() const
    {
        const std::lock_guard lock(pinsLock);
        std::vector<CSplitterOutput*> list;
        for (const auto& output : outputs)
            list.push_back(output.get());
        return list;
    }
    void ReadAll(CMediaSplitter& filter, const std::vector<CSplitterOutput*>& pins, REFERENCE_TIME from,
                 REFERENCE_TIME to);
};

// --------------------------------------------------------------------------------------------------------- output pins
CSplitterOutput::CSplitterOutput(CMediaSplitter* filter, const std::wstring& name, MediaStream stream,
                                 std::vector<CMediaType> moreTypes)
    : CBaseOutputPin(L"Output", filter, &filter->m_filterLock, nullptr, name.c_str()),
      m_state(std::make_unique<State>(*this, *filter, std::move(stream)))
{
    // The stream's own type comes first, so GetMediaType offers it before the others.
    m_state->types.push_back(m_state->stream.type);
    m_state->types.insert(m_state->types.end(), moreTypes.begin(), moreTypes.end());
}
CSplitterOutput::~CSplitterOutput() = default;

HRESULT CSplitterOutput::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id == ILibraryStream::iid)
        return GetInterface(static_cast<ILibraryStream*>(this), out);
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(m_state.get()), out);
    if (id == KavoDigital::IKDLanguage::iid && m_state->stream.parameters->codec_type != AVMEDIA_TYPE_VIDEO)
        return GetInterface(static_cast<KavoDigital::IKDLanguage*>(this), out);
    return CBaseOutputPin::NonDelegatingQueryInterface(id, out);
}
HRESULT CSplitterOutput::GetStream(MediaStream* stream)
{
    if (!stream)
        return E_POINTER;
    return Guarded([&] {
        *stream = m_state->stream;
        return S_OK;
    });
}
HRESULT CSplitterOutput::SetLanguage(const WCHAR* language, const WCHAR* name)
{
    return m_state->texts.Set(language, name);
}
HRESULT CSplitterOutput::GetLanguage(const WCHAR** language, const WCHAR** name)
{
    return m_state->texts.Get(language, name);
}
HRESULT CSplitterOutput::CheckMediaType(const CMediaType* type)
{
    return std::find(m_state->types.begin(), m_state->types.end(), *type) != m_state->types.end() ? S_OK : S_FALSE;
}
HRESULT CSplitterOutput::GetMediaType(int position, CMediaType* type)
{
    if (position < 0 || static_cast<size_t>(position) >= m_state->types.size())
        return S_FALSE;
    return type->Set(m_state->types[static_cast<size_t>(position)]);
}
HRESULT CSplitterOutput::DecideAllocator(IMemInputPin*, IMemAllocator** out)
{
    *out = nullptr; // samples bring their own memory
    return S_OK;
}

void CSplitterOutput::State::ThreadMain(REFERENCE_TIME start)
{
    SetThreadName("splitter output");
    // Assigning an empty item lets go of the last one before the next Pop.
    for (FlowItem item; queue.Pop(&item); item = {})
    {
        if (item.kind == FlowItem::Segment)
            pin.DeliverNewSegment(item.start, item.stop, item.rate);
        else if (item.kind == FlowItem::End)
            pin.DeliverEndOfStream();
        else if (const bool isPause = item.unit.packet && Media::IsEmpty(*item.unit.packet);
                 !isPause || dynamic_cast<CMediaInput*>(pin.GetConnected())) // others don't know these
        {
            // Taken now, because the unit is moved into the sample below. An empty packet carries
            // no data, so it doesn't count for the position.
            const REFERENCE_TIME time = isPause ? NoMediaTime : item.unit.Start();
            CComPtr<IMediaSample> sample;
            HRESULT hr = CreateLibrarySample(std::move(item.unit), pin.m_mt, &sample);
            if (SUCCEEDED(hr))
                hr = pin.Deliver(sample);
            if (hr == S_OK)
            {
                // Times in units count from the start of the range. Sound that is sent ahead for
                // the decoder has negative ones: with a start of 30 s, a time of -0.2 s still
                // gives position 30 s.
                if (time != NoMediaTime)
                    position = start + std::max<REFERENCE_TIME>(0, time);
                continue;
            }
            // S_FALSE from the receiver means that it wants no more, and a failure ends the data
            // as well. The flag makes the reader skip this pin, while the loop goes on, so that
            // the end can still be delivered.
            isSatisfied = true;
            queue.DropData();
            // VFW_E_WRONG_STATE comes from a receiver that is stopped, which is no reason to abort
            // the graph.
            if (FAILED(hr) && hr != VFW_E_WRONG_STATE)
                pin.m_pFilter->NotifyEvent(EC_ERRORABORT, hr, 0);
        }
    }
}

// Else nobody decodes it, who would know what an empty packet tells.
bool CSplitterOutput::State::HasCodec() const
{
    return stream.parameters->codec_id != AV_CODEC_ID_RAWVIDEO && !FindPcmFormat(stream.type);
}

// May be called from Prepare, for an empty unit and again when reading is over; the exchange lets
// only the first call push an end.
void CSplitterOutput::State::End()
{
    if (!std::exchange(hasEnded, true))
        queue.Push({.kind = FlowItem::End});
}

// With what a decoder drops of the first packets that it gets, wherever they lie.
static REFERENCE_TIME GetDecoderLead(const AVCodecParameters& sound)
{
    // The padding is counted in samples: 960 of them at 48000 Hz are 20 ms, which makes 5,200,000
    // units of 100 ns in all. Without a sample rate just the fixed lead remains.
    return DecoderLead + (sound.sample_rate > 0 ? ToMediaTime(sound.initial_padding, {1, sound.sample_rate}) : 0);
}

// Keeps the frames of uncompressed sound that lie in [0, length).
static bool CutPcm(AVPacket& packet, AVRational timeBase, const AVCodecParameters& stream, int bits,
                   REFERENCE_TIME length)
{
    // Bytes of one frame over all channels, for example 2 * 16 / 8 = 4 for 16-bit stereo.
    const int block = stream.ch_layout.nb_channels * bits / 8;
    // Without a frame size, a rate or a time there is nothing to cut by, so the packet passes
    // whole.
    if (block <= 0 || stream.sample_rate <= 0 || packet.pts == AV_NOPTS_VALUE)
        return true;
    const AVRational frames{1, stream.sample_rate};
    const int64_t first = av_rescale_q(packet.pts, timeBase, frames), count = packet.size / block;
    // An open range takes the packet's own end, so nothing is cut off at the back.
    const int64_t end = length == INT64_MAX ? first + count : av_rescale_q(length, MediaTimeBase, frames);
    // Frame numbers within the packet. With first -100, count 480 and end 1000, from is 100 and to
    // is 480, so the last 380 frames are kept. A packet wholly outside the range gives from equal
    // to to.
    const int64_t from = std::clamp<int64_t>(-first, 0, count), to = std::clamp<int64_t>(end - first, from, count);
    if (from == 0 && to == count)
        return count > 0;
    // Only the pointer moves. The buffer behind the packet still owns the memory, so no sound is
    // copied.
    packet.data += from * block;
    packet.size = static_cast<int>((to - from) * block);
    packet.pts += av_rescale_q(from, frames, timeBase);
    packet.dts = packet.pts;
    packet.duration = av_rescale_q(to - from, frames, timeBase);
    return to > from;
}

// Brings the times of a unit to the pin's own time base, counted from the start of the range, then
// decides whether it goes into the queue. It belongs to the reader thread, because at the end of
// the range it pushes into the queue itself.
bool CSplitterOutput::State::Prepare(MediaUnit& unit, REFERENCE_TIME start, REFERENCE_TIME stop)
{
    const AVRational given = std::exchange(unit.timeBase, stream.timeBase);
    // With a start of 2 s and a time base of 1/25000, zero is 50000, and a unit at 3 s gets the
    // time 25000.
    const int64_t zero = av_rescale_q(start, MediaTimeBase, stream.timeBase);
    // A missing time must stay AV_NOPTS_VALUE; shifted, it would look like a real one.
    const auto shift = [&](int64_t& time) {
        if (time != AV_NOPTS_VALUE)
            time = av_rescale_q(time, given, stream.timeBase) - zero;
    };
    if (unit.packet)
    {
        shift(unit.packet->pts);
        shift(unit.packet->dts);
        unit.packet->duration = av_rescale_q(unit.packet->duration, given, stream.timeBase);
        unit.packet->time_base = stream.timeBase;
    }
    else
    {
        shift(unit.frame->pts);
        Media::Duration(*unit.frame) = av_rescale_q(Media::Duration(*unit.frame), given, stream.timeBase);
        unit.frame->time_base = stream.timeBase;
    }

    // Subtracting from INT64_MAX would turn an open range into one with an end.
    const REFERENCE_TIME length = stop == INT64_MAX ? INT64_MAX : stop - start;
    const REFERENCE_TIME begin = unit.Start(), end = unit.End();
    // A unit without a time can't be compared with the range, so it passes.
    if (begin == NoMediaTime)
        return true;
    // Pictures are needed until the order of decoding has passed the end.
    const bool isPicture = stream.parameters->codec_type == AVMEDIA_TYPE_VIDEO;
    // With reordered pictures, a packet that is shown after the end may come before one that is
    // shown within the range. Decoding times only rise and don't exceed the time of showing, so
    // the end is judged by them where they are given.
    const bool hasOrder = isPicture && unit.packet && unit.packet->dts != AV_NOPTS_VALUE;
    if (isPicture && unit.packet && !hasOrder && stream.parameters->video_delay > 0)
        return true; // the first ones after a seek may tell no order, and earlier pictures may follow them
    if ((hasOrder ? ToMediaTime(unit.packet->dts, unit.timeBase) : begin) >= length)
    {
        if (isPicture && unit.packet && HasCodec())
        {
            // The one before it stands until then.
            PacketPtr pause = Media::NewPacket();
            pause->pts = pause->dts = FromMediaTime(length, stream.timeBase);
            // This has to be queued before End, which closes the stream for the reader.
            queue.Push({.unit = MediaUnit(std::move(pause), stream.timeBase)});
        }
        End();
        return false;
    }
    if (unit.packet && Media::IsEmpty(*unit.packet))
        return HasCodec();
    // Pictures from before the start pass too, since later ones may be decoded from them.
    if (isPicture)
        return true;
    if (unit.packet)
    {
        // Uncompressed sound needs no lead for a decoder and can be cut to the exact frame.
        if (const PcmFormat* pcm = FindPcmFormat(stream.type))
            return CutPcm(*unit.packet, unit.timeBase, *stream.parameters, pcm->bits, length);
    }
    // Sound from before the start is kept if it ends within the decoder lead. With a lead of
    // 5,000,000, a unit that ends 0.3 s before the start passes and one that ends 0.6 s before it
    // is dropped. With a start of 0 all of it passes, as negative times there are the stream's own
    // beginning.
    if (begin >= 0 || !IsSparse()) // a unit that doesn't tell its length may be long
        return begin >= 0 || start == 0 || end > -GetDecoderLead(*stream.parameters) || end == begin;
    // A sparse unit that is over before the start is dropped, and so is one that tells no length,
    // because its end equals its beginning.
    if (end <= 0 || !unit.packet)
        return false;
    // A text that is on the screen when the range starts.
    unit.packet->duration += unit.packet->pts != AV_NOPTS_VALUE ? unit.packet->pts : unit.packet->dts;
    // The negative time was added to the duration first: a text that began 2 s before the start
    // and lasts 5 s now begins at 0 and lasts 3 s.
    unit.packet->pts = unit.packet->dts = 0;
    return true;
}

HRESULT CSplitterOutput::State::GetCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    *capabilities = AM_SEEKING_CanGetCurrentPos | AM_SEEKING_CanGetStopPos | AM_SEEKING_CanGetDuration;
    if (splitter.m_state->isSeekable)
        *capabilities |= AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanSeekForwards | AM_SEEKING_CanSeekBackwards;
    return S_OK;
}
HRESULT CSplitterOutput::State::GetDuration(LONGLONG* duration)
{
    constexpr HRESULT VFW_S_ESTIMATED = 0x00040260; // a success
    if (!duration)
        return E_POINTER;
    *duration = splitter.m_state->duration;
    return splitter.m_state->isDurationGuess ? VFW_S_ESTIMATED : S_OK;
}
HRESULT CSplitterOutput::State::GetStopPosition(LONGLONG* stop)
{
    if (!stop)
        return E_POINTER;
    // Without a stop of its own the range ends with the source, so the duration is told instead.
    const std::lock_guard lock(splitter.m_state->rangeLock);
    *stop = splitter.m_state->stop == INT64_MAX ? splitter.m_state->duration.load() : splitter.m_state->stop;
    return S_OK;
}
HRESULT CSplitterOutput::State::GetCurrentPosition(LONGLONG* current)
{
    if (!current)
        return E_POINTER;
    *current = position;
    return S_OK;
}
// Every branch passes the same request on: the range is kept once for all pins, and sought when the next run starts.
HRESULT CSplitterOutput::State::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags)
{
    // The two lowest bits tell the kind of positioning; 0 leaves the value as it is. Relative and
    // incremental positions are refused below.
    constexpr DWORD kindBits = 3;
    const DWORD currentKind = currentFlags & kindBits, stopKind = stopFlags & kindBits;
    if (currentKind > AM_SEEKING_AbsolutePositioning || stopKind > AM_SEEKING_AbsolutePositioning)
        return E_INVALIDARG;
    if ((currentKind && !current) || (stopKind && !stop))
        return E_POINTER;
    CMediaSplitter::State& state = *splitter.m_state;
    const std::lock_guard lock(state.rangeLock);
    const REFERENCE_TIME newStart = currentKind ? std::max<REFERENCE_TIME>(0, *current) : state.start;
    // A negative stop removes the limit.
    const REFERENCE_TIME newStop = !stopKind ? state.stop : *stop < 0 ? INT64_MAX : *stop;
    // This must come before the other checks: when one branch has set the range, the same request
    // through another pin has to succeed, even if the filter is no longer stopped.
    if (newStart == state.start && newStop == state.stop)
        return S_OK;
    if (newStart >= newStop)
        return E_INVALIDARG;
    // Pause hands copies of the range to its threads, so a change during a run would not reach
    // them.
    if (!splitter.IsStopped())
        return VFW_E_NOT_STOPPED;
    // A new stop alone is accepted for a source that can't seek.
    if (newStart > 0 && !state.isSeekable)
        return E_NOTIMPL;
    state.start = newStart;
    state.stop = newStop;
    return S_OK;
}

// ----------------------------------------------------------------------------------------------------------- the input
HRESULT CSplitterInput::CompleteConnect(IPin* other)
{
    CComPtr<IByteReader> bytes;
    const HRESULT found = other->QueryInterface(&bytes);
    if (FAILED(found))
        return found;
    // Both are set before Open: Interrupt reaches the source through this pointer, and
    // BreakConnect must also clean up after an opening that failed.
    m_filter.m_state->bytes = bytes;
    m_isOpened = true;

    std::mutex lock;
    std::condition_variable changed;
    bool isDone = false, isLate = false;
    return Guarded([&] {
        // Waits beside Open and interrupts the source when the limit has passed, so that a read
        // that hangs can return.
        std::thread watch([&] {
            std::unique_lock waiting(lock);
            isLate = !CPatience(OpenLimit).Wait(waiting, changed, [&] { return isDone; });
            if (isLate)
                m_filter.Interrupt(true);
        });
        const HRESULT hr = Guarded([&] { return m_filter.Open(bytes, m_mt); });
        {
            // Set under the lock, or the watch could test isDone, miss the notification and wait
            // for the whole limit.
            const std::lock_guard done(lock);
            isDone = true;
        }
        changed.notify_all();
        // The watch must be joined whatever Open returned: it uses locals of this function, and
        // destroying a joinable std::thread ends the process. After the join isLate can be read
        // without the lock.
        watch.join();
        if (isLate)
            m_filter.Interrupt(false);
        return hr;
    });
}
HRESULT CSplitterInput::BreakConnect()
{
    if (std::exchange(m_isOpened, false))
    {
        // Outputs go first, then the source is closed, and the byte reader that Open was given is
        // released after that. Clearing hasRead and the range lets the next source start at its
        // beginning.
        m_filter.RemoveOutputs();
        Guarded([&] {
            m_filter.Close();
            return S_OK;
        });
        CMediaSplitter::State& state = *m_filter.m_state;
        state.bytes.Release();
        state.hasRead = false;
        state.duration = 0;
        const std::lock_guard lock(state.rangeLock);
        state.start = 0;
        state.stop = INT64_MAX;
    }
    return CBaseInputPin::BreakConnect();
}

// -------------------------------------------------------------------------------------------------------- the splitter
CMediaSplitter::CMediaSplitter(const wchar_t* name, IUnknown* outer, REFCLSID clsid, bool hasInput)
    : CBaseFilter(name, outer, &m_filterLock, clsid), m_state(std::make_unique<State>())
{
    if (hasInput)
        m_state->input = std::make_unique<CSplitterInput>(this);
}
CMediaSplitter::~CMediaSplitter() = default;

int CMediaSplitter::GetPinCount()
{
    const std::lock_guard lock(m_state->pinsLock);
    return static_cast<int>(m_state->outputs.size()) + (m_state->input ? 1 : 0);
}
CBasePin* CMediaSplitter::GetPin(int index)
{
    // With an input, that is pin 0 and the outputs follow. The test also lowers the index, so pin
    // 2 is then outputs[1].
    if (m_state->input && index-- == 0)
        return m_state->input.get();
    const std::lock_guard lock(m_state->pinsLock);
    return index >= 0 && static_cast<size_t>(index) < m_state->outputs.size()
               ? m_state->outputs[static_cast<size_t>(index)].get()
               : nullptr;
}

HRESULT CMediaSplitter::AddOutput(std::unique_ptr<CSplitterOutput> pin)
{
    return Guarded([&] {
        const std::lock_guard lock(m_state->pinsLock);
        m_state->outputs.push_back(std::move(pin));
        return S_OK;
    });
}
HRESULT CMediaSplitter::AddOutput(const std::wstring& name, MediaStream stream)
{
    return Guarded([&] { return AddOutput(std::make_unique<CSplitterOutput>(this, name, std::move(stream))); });
}
void CMediaSplitter::RemoveOutputs()
{
    for (CSplitterOutput* output : m_state->GetOutputs())
    {
        CComPtr<IPin> peer;
        if (SUCCEEDED(output->ConnectedTo(&peer)))
        {
            // Each pin keeps its own half of the connection, so both are disconnected. This calls
            // into another filter and is done before pinsLock is taken.
            peer->Disconnect();
            output->Disconnect();
        }
    }
    const std::lock_guard lock(m_state->pinsLock);
    std::move(m_state->outputs.begin(), m_state->outputs.end(), std::back_inserter(m_state->former));
    m_state->outputs.clear();
}
void CMediaSplitter::SetDuration(REFERENCE_TIME duration, bool isGuess)
{
    m_state->duration = duration;
    m_state->isDurationGuess = isGuess;
}
void CMediaSplitter::SetSeekable(bool seekable)
{
    m_state->isSeekable = seekable;
}
bool CMediaSplitter::IsOutputConnected(int index) const
{
    const std::vector<CSplitterOutput*> outputs = m_state->GetOutputs();
    return index >= 0 && static_cast<size_t>(index) < outputs.size() &&
           outputs[static_cast<size_t>(index)]->IsConnected();
}
// Looks only at the filter right behind the pin. The null renderer throws its data away, so it
// doesn't count as playing; a peer that can't be asked doesn't either.
bool CMediaSplitter::IsOutputPlayed(int index) const
{
    PIN_INFO peer{};
    if (!IsOutputConnected(index) ||
        FAILED(m_state->GetOutputs()[static_cast<size_t>(index)]->GetConnected()->QueryPinInfo(&peer)))
        return false;
    CComPtr<IBaseFilter> filter;
    // QueryPinInfo has added a reference to the filter; Attach takes it over without adding
    // another.
    filter.Attach(peer.pFilter);
    CLSID clsid{};
    return SUCCEEDED(filter->GetClassID(&clsid)) && clsid != CLSID_NullRenderer;
}
void CMediaSplitter::Interrupt(bool on)
{
    if (m_state->bytes)
        m_state->bytes->SetInterrupted(on);
}

HRESULT CMediaSplitter::Pause()
{
    // The threads of the run go on; only their queues learn of the pause.
    if (m_State != State_Stopped)
    {
        for (CSplitterOutput* output : m_state->GetOutputs())
            output->m_state->queue.SetState(State_Paused);
        return CBaseFilter::Pause();
    }
    HRESULT hr = CBaseFilter::Pause();
    if (FAILED(hr))
        return hr;
    hr = Guarded([&] {
        REFERENCE_TIME start, stop;
        {
            const std::lock_guard lock(m_state->rangeLock);
            start = m_state->start;
            stop = m_state->stop;
        }
        const std::vector<CSplitterOutput*> outputs = m_state->GetOutputs();
        // Cleared before the reader starts, or its loop would end at once.
        m_state->isStopping = false;
        bool isRead = false;
        for (CSplitterOutput* output : outputs)
        {
            CSplitterOutput::State& pin = *output->m_state;
            pin.position = 0;
            pin.isSatisfied = false;
            // These flags are set before any thread of this run can use them. The reader later
            // finds unconnected pins already ended.
            pin.hasEnded = !output->IsConnected();
            if (pin.hasEnded)
                continue;
            isRead = true;
            pin.queue.SetState(State_Paused);
            pin.thread = std::thread([&pin, start] { pin.ThreadMain(start); });
        }
        if (isRead)
        {
            // Set here and not in the thread: otherwise Stop could see false before the reader has
            // begun, and join a blocked read without interrupting it.
            m_state->isReading = true;
            m_state->reader = std::thread([=, this] {
                TellThatWorkNeedsThisThread(); // it calls a client's source
                m_state->ReadAll(*this, outputs, start, stop);
                const std::lock_guard lock(m_state->readerLock);
                m_state->isReading = false;
                m_state->readerChanged.notify_all();
            });
        }
        return S_OK;
    });
    // Stop joins the threads that were started before the failure.
    if (FAILED(hr))
        Stop();
    return hr;
}
HRESULT CMediaSplitter::Run(REFERENCE_TIME start)
{
    const HRESULT hr = CBaseFilter::Run(start);
    if (SUCCEEDED(hr))
    {
        for (CSplitterOutput* output : m_state->GetOutputs())
        {
            if (output->IsConnected())
                output->m_state->queue.SetState(State_Running);
        }
    }
    return hr;
}
HRESULT CMediaSplitter::Stop()
{
    // The reader and the workers must be able to notice the stop before they are joined.
    m_state->isStopping = true;
    const std::vector<CSplitterOutput*> outputs = m_state->GetOutputs();
    for (CSplitterOutput* output : outputs)
        output->m_state->queue.SetState(State_Stopped);
    if (m_state->reader.joinable())
    {
        // An interrupted read leaves an error behind, so only one that is really waiting is.
        std::unique_lock lock(m_state->readerLock);
        const bool isLate =
            !m_state->readerChanged.wait_for(lock, PatienceWithReads, [&] { return !m_state->isReading; });
        // The reader takes this lock when it finishes, so joining it with the lock held would
        // never end.
        lock.unlock();
        if (isLate)
            Interrupt(true);
        m_state->reader.join();
        // Lifted only after the join, so that the interrupted read can't miss it and the next run
        // can read again.
        if (isLate)
            Interrupt(false);
    }
    // The base class is stopped after this, when no worker delivers any more.
    for (CSplitterOutput* output : outputs)
    {
        if (output->m_state->thread.joinable())
            output->m_state->thread.join();
    }
    return CBaseFilter::Stop();
}

void CMediaSplitter::State::ReadAll(CMediaSplitter& filter, const std::vector<CSplitterOutput*>& pins,
                                    REFERENCE_TIME from, REFERENCE_TIME to)
{
    SetThreadName("splitter reader");
    const HRESULT result = Guarded([&] {
        // The exchange stands first so that hasRead is set whatever from is. The first run from 0
        // needs no seek, but a second one from 0 does.
        HRESULT hr = std::exchange(hasRead, true) || from > 0 ? filter.Seek(from) : S_OK;
        for (CSplitterOutput* pin : pins)
        {
            if (!pin->m_state->hasEnded)
                pin->m_state->queue.Push({.kind = FlowItem::Segment, .start = from, .stop = to});
        }
        // Sparse streams may have nothing that shows them the end of the range: the others decide, where there are any.
        const auto isWanted = [](const CSplitterOutput* pin) {
            return !pin->m_state->hasEnded && !pin->m_state->isSatisfied;
        };
        // Settled once before reading. Unconnected pins have already ended and don't count, so if
        // only texts are connected, they decide themselves.
        const bool onlySparse = std::all_of(pins.begin(), pins.end(), [&](const CSplitterOutput* pin) {
            return pin->m_state->hasEnded || pin->m_state->IsSparse();
        });
        const auto isAnyWanted = [&] {
            return std::any_of(pins.begin(), pins.end(), [&](const CSplitterOutput* pin) {
                return isWanted(pin) && (onlySparse || !pin->m_state->IsSparse());
            });
        };
        // With video and texts connected, reading stops when the video has had enough, even if the
        // text pin is still open; it gets its end below.
        while (SUCCEEDED(hr) && !isStopping && isAnyWanted())
        {
            int index = -1;
            FlowItem item;
            hr = filter.Read(&index, &item.unit);
            // A success other than S_OK ends the reading quietly; a failure is reported after the
            // loop.
            if (hr != S_OK)
                break;
            if (index < 0 || static_cast<size_t>(index) >= pins.size())
                continue;
            CSplitterOutput& pin = *pins[static_cast<size_t>(index)];
            // An empty unit says that this one stream is over, while the others go on.
            if (!item.unit)
                pin.m_state->End();
            else if (isWanted(&pin) && pin.m_state->Prepare(item.unit, from, to))
                pin.m_state->queue.Push(std::move(item));
        }
        return hr;
    });
    // A failure during a stop may come from the interruption and is not reported.
    if (FAILED(result) && !isStopping)
        filter.NotifyEvent(EC_ERRORABORT, result, 0);
    // After a failure or a stop, pins that are still open get their end too; for the others this
    // does nothing.
    for (CSplitterOutput* pin : pins)
        pin->m_state->End();
}
