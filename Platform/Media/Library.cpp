/*
 * Opens media through FFmpeg and gives out its packets, with the library's errors turned into
 * HRESULTs. Input::Open looks at the head of a file, gathers the ranges to be hidden, lays its I/O
 * over the reader and has the container searched, while OpenLive takes ready I/O and a format's
 * name. Both end in OpenContainer, which opens and probes under a time limit; after that, Read
 * delivers one packet per call. An Input holds a chain of context, I/O and reader, which has to be
 * taken down in this order.
 */
#include "Library.h"

#include "ContainerSearch.h"
#include "PixelLimit.h"
#include "Probe.h"
#include "TiffPicture.h"
#include "Windows/Paths.h"
#include "Windows/ThreadLocale.h"

#include <wmsdk.h>

#include <algorithm>
#include <cmath>
#include <mutex>

namespace Media
{
namespace
{
constexpr std::chrono::seconds OpenLimit{60};
// Of all usual sample rates. Readers of bare sound add up the lengths of frames, each rounded down to their ticks.
constexpr AVRational SoundTicks{1, 14'112'000};
// 25,165,824 bytes in five seconds are about 40 Mbit/s.
constexpr int64_t LiveProbeBytes = 24 << 20; // five seconds of the densest broadcast

// The libraries say nothing by themselves: what matters comes back as results.
const bool isQuiet = [] {
    av_log_set_level(AV_LOG_QUIET);
    return true;
}();

// The library's allocators return null when memory runs out. Here that becomes an exception, so
// callers of NewFrame, NewPacket and NewCodec needn't test for null.
template <class Pointer, class Object> Pointer Owned(Object* object)
{
    if (!object)
        throw std::bad_alloc();
    return Pointer(object);
}

// Decoders learn from each packet how its picture is turned: edit lists and ranges hide the first ones.
HRESULT AddDisplayMatrix(const AVStream& stream, AVPacket* packet)
{
    constexpr size_t Size = 9 * sizeof(int32_t);
    const uint8_t* const matrix = FindSideData(stream, AV_PKT_DATA_DISPLAYMATRIX);
    // A packet that brings its own matrix keeps it.
    if (!matrix || av_packet_get_side_data(packet, AV_PKT_DATA_DISPLAYMATRIX, nullptr))
        return S_OK;
    uint8_t* const copy = av_packet_new_side_data(packet, AV_PKT_DATA_DISPLAYMATRIX, Size);
    if (!copy)
        return E_OUTOFMEMORY;
    memcpy(copy, matrix, Size);
    return S_OK;
}

// Plain sound comes in parts of this size. False: the file has another reader.
bool SetPartSize(AVFormatContext& file, int64_t bytes)
{
    // The test for priv_class has to come first: av_opt_set_int takes the start of priv_data for a
    // pointer to a class, which is there only if the format has one.
    return file.iformat->priv_class && av_opt_set_int(file.priv_data, "max_size", bytes, 0) >= 0;
}

// Or with next to nothing: what was recorded has some noise. The file stays where it is.
bool GoesOnSilent(AVIOContext& file)
{
    std::array<unsigned char, 0x10000> sound;
    const int64_t position = avio_tell(&file);
    const int size = avio_read(&file, sound.data(), sound.size());
    avio_seek(&file, position, SEEK_SET);
    // As signed bytes, 0xFF, 0 and 1 pass and 0x02 or 0x80 don't; a 16-bit sample of -1 is FF FF
    // and so counts as silent. If nothing could be read, the answer is true.
    return std::all_of(sound.begin(), sound.begin() + std::max(size, 0),
                       [](int8_t part) { return std::abs(part) <= 1; });
}

int IsOver(void* deadline)
{
    return std::chrono::steady_clock::now() > *static_cast<const std::chrono::steady_clock::time_point*>(deadline);
}

// Reads at any position from a stream that has only one. The position is remembered, so reads that
// follow each other need no seek.
class StreamReader : public CComObjectRoot, public IByteReader
{
public:
    BEGIN_COM_MAP(StreamReader)
    COM_INTERFACE_ENTRY(IByteReader)
    END_COM_MAP()

    HRESULT Open(IStream* stream)
    {
        // This leaves the stream at its end, but m_position is still unknown, so the first ReadAt
        // seeks. The length is taken once: a file that grows later keeps the old one.
        ULARGE_INTEGER end{};
        const HRESULT hr = stream->Seek({0}, STREAM_SEEK_END, &end);
        if (FAILED(hr))
            return hr;
        m_length = static_cast<LONGLONG>(end.QuadPart);
        m_stream = stream;
        return S_OK;
    }

    HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) override
    {
        if (!buffer || !read)
            return E_POINTER;
        *read = 0;
        if (position < 0)
            return E_INVALIDARG;
        const std::lock_guard lock(m_lock);
        if (position != m_position)
        {
            // Unknown until the seek has succeeded; after a failure the next read has to seek
            // again.
            m_position = -1;
            const HRESULT hr = m_stream->Seek({position}, STREAM_SEEK_SET, nullptr);
            if (FAILED(hr))
                return hr;
            m_position = position;
        }
        // A stream may give less than it was asked for, so it is read until the buffer is full or
        // a part comes back empty.
        while (*read < size)
        {
            // Looked at before each part: a call that already waits within the stream isn't cut
            // short. Parts read so far have moved the stream, so its position is given up.
            if (m_interrupted)
            {
                m_position = -1;
                return E_ABORT;
            }
            ULONG part = 0;
            const HRESULT hr = m_stream->Read(static_cast<BYTE*>(buffer) + *read, size - *read, &part);
            if (FAILED(hr))
            {
                m_position = -1;
                return hr;
            }
            if (!part)
                break;
            *read += std::min(part, size - *read);
        }
        m_position += *read;
        // S_FALSE means the end: something was asked for and nothing came. A short read is still
        // S_OK, with the count in read.
        return *read || !size ? S_OK : S_FALSE;
    }
    HRESULT GetLength(LONGLONG* length) override
    {
        if (!length)
            return E_POINTER;
        *length = m_length;
        return S_OK;
    }
    HRESULT SetInterrupted(BOOL interrupted) override
    {
        // Without the lock, which a running ReadAt holds: waiting for it would defeat the
        // interruption.
        m_interrupted = interrupted != FALSE;
        return S_OK;
    }
    HRESULT GetIdentity(FileIdentity* identity) override
    {
        const CComQIPtr<IFileIdentity> file(m_stream);
        return file ? file->GetIdentity(identity) : E_NOTIMPL;
    }

private:
    std::mutex m_lock; // guards the stream and its position
    CComPtr<IStream> m_stream;
    LONGLONG m_position = -1; // -1: unknown
    LONGLONG m_length = 0;
    std::atomic<bool> m_interrupted{false};
};
} // namespace

int GetRotation(const uint8_t* displayMatrix)
{
    if (!displayMatrix)
        return 0;
    // The library counts against the clock, this function with it. A matrix of 90 degrees gives
    // -90, and -90 + 360 = 270. Other angles go to the nearest quarter, 46 to 90 and 44 to 0; a
    // matrix without a rotation gives NaN and counts as upright.
    const double angle = -av_display_rotation_get(reinterpret_cast<const int32_t*>(displayMatrix));
    return std::isnan(angle) ? 0 : (static_cast<int>(std::lround(angle / 90)) * 90 % 360 + 360) % 360;
}

bool IsFilm(const AVStream& stream)
{
    // Covers are video streams too and are told apart by their disposition.
    return stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO && !(stream.disposition & AV_DISPOSITION_ATTACHED_PIC);
}

bool IsLive(const AVFormatContext& file)
{
    return file.pb && !file.pb->seekable;
}

FramePtr NewFrame()
{
    return Owned<FramePtr>(av_frame_alloc());
}
bool IsEmpty(const AVPacket& packet)
{
    return !packet.size && !packet.side_data_elems;
}
size_t CountBytes(const AVPacket& packet)
{
    // Added for what surrounds the data, so that many tiny packets don't count as next to nothing.
    constexpr size_t Descriptions = 500;
    return static_cast<size_t>(packet.size) + Descriptions;
}
PacketPtr NewPacket()
{
    return Owned<PacketPtr>(av_packet_alloc());
}
CodecPtr NewCodec(const AVCodec* codec)
{
    CodecPtr context = Owned<CodecPtr>(avcodec_alloc_context3(codec));
    if (av_codec_is_decoder(codec))
        context->max_pixels = MostPixels;
    return context;
}
int OpenCodec(AVCodecContext* context, const AVCodec* codec, AVDictionary** options)
{
    const CPlainLocale locale;
    return avcodec_open2(context, codec, options);
}
HRESULT OpenEncoder(AVCodecContext& context, const AVCodec& codec, AVDictionary** options)
{
    const HRESULT hr = HResultFromAv(OpenCodec(&context, &codec, options));
    // Just these three general codes are replaced. Others, success included, pass as they are.
    return hr == E_FAIL || hr == E_INVALIDARG || hr == E_NOTIMPL ? NS_E_INVALID_CODEC_SETTING : hr;
}
void Check(int code)
{
    if (code < 0)
    {
        const HRESULT hr = HResultFromAv(code);
        // AtlThrow needs a failure, so a negative code that translates into a success becomes
        // E_FAIL.
        AtlThrow(FAILED(hr) ? hr : E_FAIL);
    }
}

HRESULT CreateStreamReader(IStream* stream, IByteReader** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (!stream)
        return E_POINTER;
    CComObjectNoLock<StreamReader>* object = nullptr;
    HRESULT hr = CComObjectNoLock<StreamReader>::Construct(&object);
    if (FAILED(hr))
        return hr;
    CComPtr<IByteReader> reader(object);
    hr = object->Open(stream);
    if (SUCCEEDED(hr))
        *out = reader.Detach();
    return hr;
}

HRESULT OpenFileStream(const std::wstring& path, IStream** out)
{
    std::wstring local;
    HRESULT hr = ResolveFileUrl(path, &local);
    // Otherwise a folder would get as far as the attempt to open it as a file.
    if (SUCCEEDED(hr) && PathIsDirectoryW(local.c_str()))
        hr = E_ACCESSDENIED;
    return SUCCEEDED(hr) ? SHCreateStreamOnFileW(local.c_str(), STGM_READ | STGM_SHARE_DENY_NONE, out) : hr;
}

HRESULT CopyText(const std::wstring& text, LPOLESTR* out)
{
    if (!out)
        return E_POINTER;
    // With the closing zero: three characters take 8 bytes. The caller frees them with
    // CoTaskMemFree.
    const size_t size = (text.size() + 1) * sizeof(wchar_t);
    *out = static_cast<LPOLESTR>(CoTaskMemAlloc(size));
    if (!*out)
        return E_OUTOFMEMORY;
    memcpy(*out, text.c_str(), size);
    return S_OK;
}

Input& Input::operator=(Input&& other) noexcept
{
    Close();
    m_reader = std::move(other.m_reader);
    m_io = std::move(other.m_io);
    // The context is a plain pointer, so the other one has to lose it, or both would close it. Its
    // pb stays valid, since the I/O object changes its owner but not its address.
    m_context = std::exchange(other.m_context, nullptr);
    m_head = other.m_head;
    m_isWhole = other.m_isWhole;
    m_hasOverfullTexts = other.m_hasOverfullTexts;
    return *this;
}

// Null takes the reader away while the context stays open, as KnownFile::KeepUnread does; another
// has to be set before anything is read.
void Input::SetReader(IByteReader* reader)
{
    ::SetReader(*m_io, reader);
    m_reader = reader;
}

HRESULT Input::Open(IByteReader* reader, REFCLSID component)
{
    Close();
    if (!reader)
        return E_POINTER;
    // Zeros stay behind the end of a file that is shorter than the head.
    m_head = {};
    ULONG read = 0;
    HRESULT hr = reader->ReadAt(0, m_head.data(), static_cast<ULONG>(m_head.size()), &read);
    if (FAILED(hr))
        return hr;
    Dictionary options;
    options.Set("format_whitelist", GetReaders(component).c_str());
    if (IsTiff(m_head))
    {
        // OpenTiff supplies the I/O here, so no ranges are hidden, no container is searched and
        // m_reader stays empty.
        AVRational pixelAspect{1, 1};
        hr = OpenTiff(reader, &m_io, options, &pixelAspect);
        if (SUCCEEDED(hr))
            hr = OpenContainer(av_find_input_format(TiffReader), options);
        if (SUCCEEDED(hr))
            m_context->streams[0]->sample_aspect_ratio = m_context->streams[0]->codecpar->sample_aspect_ratio =
                pixelAspect;
        return hr;
    }
    m_reader = reader;
    std::vector<ByteRange> hidden = FindOverfullTexts(reader);
    // Has to be noted before the other ranges join the same list.
    m_hasOverfullTexts = !hidden.empty();
    std::ranges::move(FindOverfullTags(reader), std::back_inserter(hidden));
    std::ranges::move(FindLargeCovers(reader), std::back_inserter(hidden));
    std::ranges::move(FindToldSize(reader), std::back_inserter(hidden));
    std::ranges::move(FindTracksWithoutNumber(reader), std::back_inserter(hidden));
    m_io = OpenReaderIo(reader, std::move(hidden));
    const FoundContainer container = SearchContainer(m_io.get(), reader);
    options.Set("skip_initial_bytes", container.junk);
    return OpenContainer(container.format, options);
}

HRESULT Input::OpenLive(IoPtr io, const char* format, std::chrono::microseconds lookAhead)
{
    Close();
    m_head = {};
    m_io = std::move(io);
    Dictionary options;
    // The option counts in microseconds, so the number goes in unchanged. Probing stops at this
    // limit or at that of the bytes, whichever comes first.
    options.Set("analyzeduration", lookAhead.count());
    options.Set("probesize", LiveProbeBytes);
    return OpenContainer(av_find_input_format(format), options);
}

HRESULT Input::OpenContainer(const AVInputFormat* format, Dictionary& options)
{
    const CPlainLocale locale;
    m_context = avformat_alloc_context();
    if (!m_context || !m_io)
    {
        Close();
        return E_OUTOFMEMORY;
    }
    auto deadline = std::chrono::steady_clock::now() + OpenLimit;
    m_context->pb = m_io.get();
    // Tells the library that pb isn't its own, so closing the context leaves it to m_io.
    m_context->flags |= AVFMT_FLAG_CUSTOM_IO;
    m_context->interrupt_callback = {IsOver, &deadline};
    // A container may name other files; every attempt to open one through the context fails.
    m_context->io_open = [](AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) {
        return AVERROR(EACCES);
    };
    int code = format ? avformat_open_input(&m_context, nullptr, format, &options) : AVERROR_INVALIDDATA;
    if (code >= 0)
    {
        // 32 parts of 4,096 bytes are 128 KB to search, 32 of 32,768 are 1 MB. The small size is
        // tried first, and only if the file takes it and begins silently does the large one
        // follow.
        constexpr int64_t SmallPart = 4096, LargePart = 32768;
        // The library searches the first 32 parts for DTS. That is dear, but DTS may stand behind silence.
        if (SetPartSize(*m_context, SmallPart) && GoesOnSilent(*m_io))
            SetPartSize(*m_context, LargePart);
        // 14,112,000 is 320 x 44,100 and 294 x 48,000, so 1,536 samples at 44,100 Hz last exactly
        // 491,520 ticks. Set before probing, which already reads packets.
        if (av_match_name(m_context->iformat->name, "ac3,eac3,dts"))
            m_context->streams[0]->time_base = SoundTicks;
        GiveSideDataToDecoders(*m_context);
        code = FindStreamInfo(*m_context);
        SetPartSize(*m_context, LargePart); // whoever reads on takes fewer
    }
    if (code < 0)
    {
        // A failed read says more than the library's code that follows from it. It has to be asked
        // for before Close, which drops the I/O.
        const HRESULT hr = FAILED(GetReadFailure()) ? GetReadFailure() : HResultFromAv(code);
        Close();
        return FAILED(hr) ? hr : E_FAIL;
    }
    // Opening can succeed although the time ran out while the streams were probed; they may then
    // be known only in part.
    m_isWhole = !IsOver(&deadline);
    // The callback points to the local deadline, which ends with this function.
    m_context->interrupt_callback = {};
    return S_OK;
}

void Input::Close()
{
    // The context still uses the I/O, and the I/O the reader, hence the order. Without a context
    // this does nothing, so Close may be called at any time.
    avformat_close_input(&m_context);
    m_io.reset();
    m_reader.Release();
}

HRESULT Input::Read(AVPacket* packet)
{
    // A damaged piece is left out, and also one that a damaged table puts behind the end of the file, which the reader
    // takes for the end of all. Where many follow each other, there is nothing more.
    constexpr int mostDamaged = 100;
    const CPlainLocale locale;
    // The count starts anew with each call. The end of the file isn't told from damage, so it
    // gives S_FALSE after 101 tries; EAGAIN doesn't count.
    for (int damaged = 0;;)
    {
        const int code = av_read_frame(m_context, packet);
        if (code >= 0)
            return AddDisplayMatrix(*m_context->streams[packet->stream_index], packet);
        if (code == AVERROR(EAGAIN))
            continue;
        if (const HRESULT hr = GetReadFailure(); FAILED(hr))
            return hr;
        if (code == AVERROR(ENOMEM))
            return E_OUTOFMEMORY;
        if (++damaged > mostDamaged)
            return S_FALSE;
    }
}

HRESULT Input::GetReadFailure() const
{
    // The end of the file is kept in the same field but is no failure.
    return m_io->error < 0 && m_io->error != AVERROR_EOF ? HResultFromAv(m_io->error) : S_OK;
}
} // namespace Media
