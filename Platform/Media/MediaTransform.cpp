/*
 * Gives a filter its single output pin and carries what the filter makes to the pin behind, as
 * media samples or as the bytes of a file. Frames and packets enter at Deliver, which cuts decoded
 * frames to the running segment and sends them on under one lock. Bytes go through a ByteTarget,
 * made on first use, that writes into the IStream of the pin behind or else wraps them in samples
 * and hands them back to Deliver. Stopping or disconnecting closes the target. Whatever isn't
 * taken downstream breaks the filter off, and the caller learns it as S_FALSE or an error.
 */
#include "Media/MediaTransform.h"
#include "Media/LibraryIo.h"
#include "Media/MediaInput.h"
#include "Media/OwnPosition.h"

#include <algorithm>
#include <functional>
#include <optional>

extern "C"
{
#include <libavutil/samplefmt.h>
}

// Bytes of a file that a transform makes: into the stream of the pin behind, else as samples in their order.
struct ByteTarget : IoSource
{
    std::function<HRESULT(MediaUnit)> deliver; // for samples
    std::function<void(HRESULT)> fail;         // the stream refuses
    CComPtr<IStream> stream;
    int64_t begin = 0; // where it stood
    bool isSeekable = false;

    // S_FALSE: nobody takes any more.
    HRESULT WriteBytes(const void* data, size_t size)
    {
        // On this path deliver is the transform's Deliver, which breaks off by itself; only errors
        // of the stream need fail below.
        if (!stream)
            return WriteSample(data, size);
        const HRESULT hr = WriteStream(static_cast<const BYTE*>(data), size);
        if (FAILED(hr))
            fail(hr);
        return hr;
    }
    HRESULT WriteStream(const BYTE* data, size_t size)
    {
        while (size > 0)
        {
            ULONG written = 0;
            // Write counts in ULONG, so a larger block goes in parts of at most 1 GiB: 2.5 GiB
            // take at least three rounds.
            const HRESULT hr = stream->Write(data, static_cast<ULONG>(std::min<size_t>(size, 1 << 30)), &written);
            if (FAILED(hr))
                return hr;
            // A stream that succeeds but takes nothing would keep the loop going for good, and a
            // count above size would make the unsigned rest wrap round.
            if (written == 0 || written > size)
                return STG_E_WRITEFAULT;
            data += written;
            size -= written;
            // Advanced with each part, so after a failure it still tells how far the stream really
            // got.
            position += written;
        }
        return S_OK;
    }
    HRESULT WriteSample(const void* data, size_t size)
    {
        PacketPtr packet(av_packet_alloc());
        // av_new_packet takes an int, so the size is bounded before it is narrowed.
        if (!packet || size > INT_MAX / 2 || av_new_packet(packet.get(), static_cast<int>(size)) < 0)
            return E_OUTOFMEMORY;
        std::memcpy(packet->data, data, size);
        position += static_cast<int64_t>(size);
        return deliver(MediaUnit(std::move(packet), MediaTimeBase));
    }
    HRESULT SeekBytes(int64_t to)
    {
        // Stays false without a stream too: samples already delivered can't be gone back to.
        if (!isSeekable)
            return E_NOTIMPL;
        const HRESULT hr = stream->Seek({begin + to}, STREAM_SEEK_SET, nullptr);
        if (SUCCEEDED(hr))
            position = to;
        return hr;
    }

    int Write(const uint8_t* data, int size) override
    {
        // S_FALSE counts as an error here as well, so that libavformat stops writing when nobody
        // takes any more.
        return WriteBytes(data, static_cast<size_t>(size)) == S_OK ? size : AVERROR(EIO);
    }
    int64_t Seek(int64_t to) override
    {
        const HRESULT hr = SeekBytes(to);
        // When the target was never seekable, refusing is a plain answer and no reason to break
        // off.
        if (FAILED(hr) && isSeekable)
            fail(hr); // the library writes on where it stands
        return SUCCEEDED(hr) ? to : AVERROR(ENOSYS);
    }
};

// Two locks with separate tasks: m_streamLock guards only the description in m_stream, m_sendLock
// puts samples, segments and end in a row. A Deliver that blocks downstream therefore doesn't hold
// up those who ask for the stream.
class CMediaOutput final : public CBaseOutputPin, public ILibraryStream
{
public:
    explicit CMediaOutput(CMediaTransform* filter)
        : CBaseOutputPin(L"Output", filter, &filter->m_filterLock, nullptr, L"Out"), m_filter(*filter),
          m_seeking(*filter, *this)
    {
    }
    DECLARE_IUNKNOWN
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        if (id == ILibraryStream::iid)
            return GetInterface(static_cast<ILibraryStream*>(this), out);
        // The seeking object is a member with a vtable of its own, but its IUnknown methods lead
        // back to the pin, so both share one identity and one reference count.
        if (id == IMediaSeeking::iid)
            return GetInterface(static_cast<IMediaSeeking*>(&m_seeking), out);
        return CBaseOutputPin::NonDelegatingQueryInterface(id, out);
    }

    HRESULT GetStream(MediaStream* stream) override
    {
        if (!stream)
            return E_POINTER;
        // Connected, this is the agreed stream, including parameters set while running; otherwise
        // the best offer, or an error if there is none.
        return Guarded([&] {
            if (IsConnected())
            {
                *stream = GetConnectedStream();
                return S_OK;
            }
            const std::vector<MediaStream> offers = GetOffers();
            if (offers.empty())
                return VFW_E_NOT_CONNECTED;
            *stream = offers.front();
            return S_OK;
        });
    }
    MediaStream GetConnectedStream() const
    {
        const std::lock_guard lock(m_streamLock);
        return m_stream;
    }
    // Replaces the codec parameters alone; the media type stays as agreed with the peer.
    void SetParameters(const AVCodecParameters& parameters)
    {
        const std::lock_guard lock(m_streamLock);
        m_stream.parameters = CStreamParameters(parameters);
    }

    HRESULT CheckMediaType(const CMediaType* type) override
    {
        return Guarded([&] { return FindOffer(*type) ? S_OK : S_FALSE; });
    }
    HRESULT GetMediaType(int position, CMediaType* type) override
    {
        return Guarded([&] {
            const std::vector<MediaStream> offers = GetOffers();
            // Anything but S_OK ends the peer's enumeration of types.
            if (position < 0 || static_cast<size_t>(position) >= offers.size())
                return S_FALSE;
            *type = offers[static_cast<size_t>(position)].type;
            return S_OK;
        });
    }
    HRESULT SetMediaType(const CMediaType* type) override
    {
        return Guarded([&] {
            // The offer is looked up again because a media type alone lacks the rest of the
            // MediaStream, and the offers may have changed since CheckMediaType.
            std::optional<MediaStream> offer = FindOffer(*type);
            if (!offer)
                return VFW_E_TYPE_NOT_ACCEPTED;
            const std::lock_guard lock(m_streamLock);
            m_stream = std::move(*offer);
            return CBaseOutputPin::SetMediaType(type);
        });
    }
    HRESULT DecideAllocator(IMemInputPin*, IMemAllocator** out) override
    {
        *out = nullptr; // samples bring their own memory
        return S_OK;
    }
    HRESULT BreakConnect() override
    {
        // The target holds the peer's IStream, so it is let go of before the connection ends.
        CloseTarget();
        return CBaseOutputPin::BreakConnect();
    }

    // Agrees on a type anew when the present one isn't offered any more.
    HRESULT Renew()
    {
        // A free pin has nothing to agree on, and a connection isn't changed while the filter is
        // active.
        if (!IsConnected() || !IsStopped())
            return S_OK;
        const std::vector<MediaStream> offers = GetOffers();
        if (const std::optional<MediaStream> offer = FindOffer(m_mt, offers))
        {
            const std::lock_guard lock(m_streamLock);
            // The type is the same, but the rest of the description may have changed with the
            // settings.
            m_stream = *offer;
            return S_OK;
        }
        // Held here because Disconnect releases m_Connected, and the peer is needed again for
        // Connect.
        const CComPtr<IPin> peer = m_Connected;
        // Takes the first type that the peer accepts, in the order of the offers. Asking before
        // anything is disconnected means that a refusal leaves the old connection standing.
        const auto accepted = std::find_if(offers.begin(), offers.end(),
                                           [&](const MediaStream& o) { return peer->QueryAccept(&o.type) == S_OK; });
        if (accepted == offers.end())
            return VFW_E_TYPE_NOT_ACCEPTED;
        // Disconnect clears only the side it is called on, so both pins need it before they can
        // connect again.
        peer->Disconnect();
        Disconnect();
        return Connect(peer, &accepted->type);
    }

    HRESULT Send(MediaUnit unit)
    {
        CComPtr<IMediaSample> sample;
        HRESULT hr = CreateLibrarySample(std::move(unit), m_mt, &sample);
        if (SUCCEEDED(hr))
        {
            const std::lock_guard lock(m_sendLock);
            hr = Deliver(sample);
        }
        return hr;
    }

    void SendSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate)
    {
        // The same lock as for samples, so a new segment can't come in the middle of a delivery
        // from another input's thread.
        const std::lock_guard lock(m_sendLock);
        DeliverNewSegment(start, stop, rate);
    }
    void SendEnd()
    {
        const std::lock_guard lock(m_sendLock);
        DeliverEndOfStream();
    }

    // The stream behind may be another one in each run.
    ByteTarget& GetTarget()
    {
        if (m_target)
            return *m_target;
        auto target = std::make_unique<ByteTarget>();
        target->deliver = [this](MediaUnit unit) { return m_filter.Deliver(std::move(unit)); };
        target->fail = [this](HRESULT hr) { m_filter.BreakOff(hr); };
        // If the peer has no IStream, the pointer stays null, and that is what makes WriteBytes
        // turn to samples.
        if (m_Connected && SUCCEEDED(m_Connected->QueryInterface(&target->stream)))
        {
            ULARGE_INTEGER begin{};
            // A move by 0 from the current place does two things: its success shows that the
            // stream can seek, and it tells where the file begins.
            target->isSeekable = SUCCEEDED(target->stream->Seek({0}, STREAM_SEEK_CUR, &begin));
            target->begin = static_cast<int64_t>(begin.QuadPart);
        }
        // OpenIo takes the target over, so address and flag are read before the move. m_target is
        // set last: if OpenIo throws, no pointer to a freed target is left.
        ByteTarget* const made = target.get();
        const bool isSeekable = target->isSeekable;
        m_io = OpenIo(std::move(target), true, isSeekable);
        m_target = made;
        return *made;
    }
    AVIOContext* GetIo()
    {
        GetTarget();
        return m_io.get();
    }
    void FlushTarget()
    {
        if (m_io)
            avio_flush(m_io.get());
    }
    void CloseTarget()
    {
        // The plain pointer goes first, then its owner, which frees the target and with it the
        // IStream. The next GetTarget makes a new one.
        m_target = nullptr;
        m_io.reset();
    }

private:
    class CSeeking final : public CInputsSeeking
    {
    public:
        CSeeking(CMediaFilter& filter, CMediaOutput& pin) : CInputsSeeking(filter), m_pin(pin) {}
        HRESULT QueryInterface(REFIID id, void** out) override { return m_pin.NonDelegatingQueryInterface(id, out); }
        ULONG AddRef() override { return m_pin.NonDelegatingAddRef(); }
        ULONG Release() override { return m_pin.NonDelegatingRelease(); }
        HRESULT GetCurrentPosition(LONGLONG* current) override
        {
            const HRESULT hr = CInputsSeeking::GetCurrentPosition(current);
            // The smaller of the two positions counts: with the source at 50 s and the filter at
            // 42 s the answer is 42 s. A filter without OwnPosition, or one that returns nothing,
            // leaves the source's position as it is.
            if (const auto* const own = dynamic_cast<const OwnPosition*>(&m_pin.m_filter); own && SUCCEEDED(hr))
                *current = std::min<LONGLONG>(*current, own->GetOwnPosition().value_or(*current));
            return hr;
        }

    private:
        CMediaOutput& m_pin;
    };

    std::vector<MediaStream> GetOffers()
    {
        std::vector<MediaStream> offers = m_filter.GetOutputs();
        // An offer without a major type is never shown, so positions in GetMediaType count only
        // the valid ones.
        std::erase_if(offers, [](const MediaStream& offer) { return !offer.type.IsValid(); });
        return offers;
    }
    std::optional<MediaStream> FindOffer(const CMediaType& type) { return FindOffer(type, GetOffers()); }
    static std::optional<MediaStream> FindOffer(const CMediaType& type, const std::vector<MediaStream>& offers)
    {
        // CMediaType compares major type, subtype, format type and the format block byte by byte,
        // so a peer must propose an offer exactly.
        const auto found =
            std::find_if(offers.begin(), offers.end(), [&](const MediaStream& offer) { return offer.type == type; });
        // Returned as a copy, since the vector may be a temporary of the overload above.
        return found == offers.end() ? std::nullopt : std::optional(*found);
    }

    CMediaTransform& m_filter;
    CSeeking m_seeking;
    mutable std::mutex m_streamLock;
    MediaStream m_stream;  // as connected
    std::mutex m_sendLock; // inputs on several threads deliver one after the other
    IoPtr m_io;
    ByteTarget* m_target = nullptr; // owned by m_io
};

// ------------------------------------------------------------------------------------------------------- the transform
CMediaTransform::CMediaTransform(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options)
    : CMediaFilter(name, outer, clsid, options), m_decodes(options.decodes),
      m_output(std::make_unique<CMediaOutput>(this))
{
}
CMediaTransform::~CMediaTransform() = default;

int CMediaTransform::GetPinCount()
{
    return GetInputCount() + 1;
}
CBasePin* CMediaTransform::GetPin(int index)
{
    return index == GetInputCount() ? m_output.get() : CMediaFilter::GetPin(index);
}

HRESULT CMediaTransform::Stop()
{
    // The base stops first: the target has to outlast the last write.
    const HRESULT hr = CMediaFilter::Stop();
    m_output->CloseTarget(); // it keeps the file of the pin behind open
    return hr;
}

HRESULT CMediaTransform::OutputChanged()
{
    return Guarded([&] { return m_output->Renew(); });
}
MediaStream CMediaTransform::OutputStream() const
{
    return m_output->GetConnectedStream();
}
void CMediaTransform::SetOutputParameters(const AVCodecParameters& parameters)
{
    m_output->SetParameters(parameters);
}

// What one picture more or less doesn't show: those that stand no longer aren't cut.
static constexpr REFERENCE_TIME LongPicture = 1'200'000;

// For a picture that crosses an end of the segment; false means drop it. Pictures of up to 120 ms
// stay whole, with their times unchanged; longer ones are trimmed.
static bool CutPicture(MediaUnit& unit, REFERENCE_TIME length)
{
    constexpr REFERENCE_TIME Rounding = 20'000; // no picture is shown for so short a time
    const REFERENCE_TIME start = unit.Start(), end = unit.End();
    // With a length of 10'000'000 (1 s), a picture starting at 9'990'000 is dropped, as only 1 ms
    // of it would show. The second half does the same for one that ends within 2 ms of the
    // beginning.
    if (start >= length - Rounding || (start < 0 && end <= Rounding))
        return false;
    if (end - start <= LongPicture)
        return true;
    // A still from -30'000'000 to 50'000'000 in a segment of 40'000'000 gets start 0 and duration
    // 40'000'000.
    const REFERENCE_TIME from = std::max<REFERENCE_TIME>(0, start);
    unit.frame->pts = FromMediaTime(from, unit.timeBase);
    Media::Duration(*unit.frame) = FromMediaTime(std::min(end, length) - from, unit.timeBase);
    return true;
}

// Cuts a decoded frame to the running segment; false when nothing is left of it.
static bool CutFrame(MediaUnit& unit, REFERENCE_TIME length)
{
    const REFERENCE_TIME start = unit.Start(), end = unit.End();
    // Times count from the segment's start, so 0 is its beginning and length its end. A frame
    // without a time can't be placed and passes whole.
    if (start == NoMediaTime || (start >= 0 && end <= length))
        return true;
    AVFrame& frame = *unit.frame;
    // Pictures have no samples and are handled by time alone.
    if (frame.nb_samples <= 0 || frame.sample_rate <= 0)
        return CutPicture(unit, length);
    const AVRational samples{1, frame.sample_rate};
    // In samples per channel. At 48000 Hz and a time base of 1/48000, a pts of -480 cuts 480 in
    // front; an end 100'000 (10 ms) past the length cuts 480 behind. Of 1024 samples 64 are left.
    const int64_t from = av_rescale_q(std::max<int64_t>(0, -frame.pts), unit.timeBase, samples);
    const int64_t over = end > length ? av_rescale(end - length, frame.sample_rate, 10'000'000) : 0;
    const int64_t left = frame.nb_samples - from - over;
    if (left <= 0)
        return false;
    // The overlap was less than rounding to whole samples can show, so no copy is made.
    if (left == frame.nb_samples)
        return true;
    // Into a frame of its own: the data are shared, and encoders want them aligned.
    FramePtr part(av_frame_alloc());
    if (!part)
        AtlThrow(E_OUTOFMEMORY);
    part->format = frame.format;
    part->nb_samples = static_cast<int>(left);
    part->sample_rate = frame.sample_rate;
    // av_frame_get_buffer needs format, sample count and channel layout set before.
    // av_frame_copy_props also brings the old pts and duration, which is why both are written
    // again below.
    if (av_channel_layout_copy(&part->ch_layout, &frame.ch_layout) < 0 || av_frame_get_buffer(part.get(), 0) < 0 ||
        av_frame_copy_props(part.get(), &frame) < 0)
        AtlThrow(E_OUTOFMEMORY);
    av_samples_copy(part->extended_data, frame.extended_data, 0, static_cast<int>(from), static_cast<int>(left),
                    frame.ch_layout.nb_channels, static_cast<AVSampleFormat>(frame.format));
    // Moves the start by what was cut in front: -480 plus 480 gives 0.
    part->pts = frame.pts + av_rescale_q(from, samples, unit.timeBase);
    Media::Duration(*part) = av_rescale_q(left, samples, unit.timeBase);
    unit.frame = std::move(part);
    return true;
}

HRESULT CMediaTransform::Deliver(MediaUnit unit)
{
    const HRESULT hr = Guarded([&] {
        // Only filters that decode have frames cut; packets pass whole. An open end stays
        // INT64_MAX, otherwise stop becomes a length: from 50'000'000 to 80'000'000 it is
        // 30'000'000. A frame cut away entirely counts as success, so the caller goes on.
        if (m_decodes && unit.frame &&
            !CutFrame(unit, SegmentStop() == INT64_MAX ? INT64_MAX : SegmentStop() - SegmentStart()))
            return S_OK;
        return m_output->Send(std::move(unit));
    });
    // S_FALSE from downstream ends the work just as an error does.
    if (hr == S_OK)
        return S_OK;
    BreakOff(hr);
    return S_FALSE;
}

// --------------------------------------------------------------------------------------------------------------- bytes
bool CMediaTransform::OutputTakesBytes() const
{
    CComPtr<IPin> peer;
    // Only asks the peer and makes no target, so it can be called before a run.
    return SUCCEEDED(m_output->ConnectedTo(&peer)) && CComQIPtr<IStream>(peer);
}
bool CMediaTransform::CanSeekBytes()
{
    // Makes the target if there is none yet, which also fixes where the file begins.
    return m_output->GetTarget().isSeekable;
}
HRESULT CMediaTransform::WriteBytes(const void* data, size_t size)
{
    // Goes straight to the target, past the AVIOContext of BytesIo: whoever mixes the two must
    // flush that one first to keep the order.
    return Guarded([&] { return m_output->GetTarget().WriteBytes(data, size); });
}
HRESULT CMediaTransform::SeekBytes(LONGLONG position)
{
    return Guarded([&] { return m_output->GetTarget().SeekBytes(position); });
}
AVIOContext* CMediaTransform::BytesIo()
{
    return m_output->GetIo();
}

// -------------------------------------------------------------------------------------------------------- for the base
bool CMediaTransform::WantsData()
{
    return m_output->IsConnected();
}
void CMediaTransform::OnSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate)
{
    m_output->SendSegment(start, stop, rate);
}
void CMediaTransform::OnAllEnded()
{
    // Flushed before the end is sent, because the last buffered bytes may still become samples.
    // After a failure they are not pushed out, but the end is sent all the same.
    if (!HasFailed())
        m_output->FlushTarget();
    m_output->SendEnd();
}
