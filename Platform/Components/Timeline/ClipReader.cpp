#include "ClipReader.h"

#include "Project.h"

#include <algorithm>

namespace Media::Editing
{
namespace
{
// Sound decoders and the resampler need a little of what lies before the first sample.
constexpr REFERENCE_TIME SoundLead = Second / 4;
} // namespace

KaEditingEngineError ClipReader::Open(const std::wstring& path, REFERENCE_TIME position)
{
    if (!OpenFile(path))
        return KaEditingError_NoMediaFile;
    if (!OpenDecoder())
        return KaEditingError_NoStream;
    if (m_kind == StreamKind::Audio)
        Decode(SkipSound(SeekBefore(position - SoundLead), position - SoundLead));
    else
        Decode(SeekBefore(position));
    Fill();
    return m_end == NoMediaTime ? KaEditingError_NoStream : KaEditingError_None;
}

MediaUnit ClipReader::Read()
{
    Fill();
    if (m_frames.empty())
        return {};
    MediaUnit frame = std::move(m_frames.front());
    m_frames.pop_front();
    return frame;
}

bool ClipReader::Works(HRESULT hr) const
{
    if (m_stop.stop_requested())
        AtlThrow(E_ABORT);
    if (hr == E_OUTOFMEMORY)
        AtlThrow(hr);
    return hr == S_OK;
}

bool ClipReader::OpenFile(const std::wstring& path)
{
    CComPtr<IStream> stream;
    CComPtr<IByteReader> bytes;
    if (!Works(OpenRegularFile(path, &stream)) || !Works(CreateStreamReader(stream, &bytes)))
        return false;
    m_interruption.emplace(m_stop, [bytes] { bytes->SetInterrupted(TRUE); });
    return Works(m_file.Open(bytes));
}

bool ClipReader::OpenDecoder()
{
    const std::vector<StreamFacts>& streams = m_file.GetFacts().streams;
    const auto first = std::ranges::find(streams, m_kind, &StreamFacts::kind);
    if (first == streams.end())
        return false;
    m_index = static_cast<unsigned>(first->index);
    const auto keep = [this](FramePtr frame, AVRational timeBase) {
        const MediaUnit& unit = m_frames.emplace_back(std::move(frame), timeBase);
        m_end = std::max({m_end, unit.End(), REFERENCE_TIME{0}});
        return S_OK;
    };
    return Works(Guarded([&] {
        m_stream = m_file.Describe(*first);
        const bool isSound = m_kind == StreamKind::Audio;
        if (!StreamDecoder::CanDecode(*m_stream.parameters, isSound ? AVMEDIA_TYPE_AUDIO : AVMEDIA_TYPE_VIDEO))
            return E_FAIL;
        if (isSound)
            m_decoder = std::make_unique<SoundDecoder>(m_stream, keep);
        else
            m_decoder = std::make_unique<PictureDecoder>(m_stream, keep, m_isUpright);
        return S_OK;
    }));
}

MediaUnit ClipReader::ReadPacket()
{
    unsigned stream = 0;
    MediaUnit packet;
    return Works(m_file.Read(&stream, &packet)) ? std::move(packet) : MediaUnit();
}

// The packet to begin with. A seek may end too late: behind a picture that stands for long, at a keyframe that is
// shown later than it is stored, or behind the end of the stream.
MediaUnit ClipReader::SeekBefore(REFERENCE_TIME position)
{
    if (const REFERENCE_TIME duration = m_file.GetDuration(); duration > 0 && position > duration)
    {
        // Recordings that were put together tell only the length of a part.
        if (m_file.IsRecording() && Works(m_file.Seek(position)))
            if (MediaUnit packet = FindStart(position))
                return packet;
        position = duration;
    }
    for (REFERENCE_TIME back = 0; position - back > Second; back = std::max(4 * back, Second))
    {
        if (!Works(m_file.Seek(position - back)))
            break;
        if (MediaUnit packet = FindStart(position))
            return packet;
    }
    return Works(m_file.Seek(0)) ? ReadPacket() : MediaUnit();
}

// Empty when decoding can't begin in time from here.
MediaUnit ClipReader::FindStart(REFERENCE_TIME position)
{
    while (MediaUnit unit = ReadPacket())
    {
        if (unit.Start() > position)
            break;
        if (m_kind == StreamKind::Audio || unit.packet->flags & AV_PKT_FLAG_KEY)
            return unit;
    }
    return {};
}

// Passes over what ends well before the position, without decoding it.
MediaUnit ClipReader::SkipSound(MediaUnit packet, REFERENCE_TIME position)
{
    for (; packet && packet.End() > packet.Start() && packet.End() < position - Second; packet = ReadPacket())
        m_end = packet.End();
    return packet;
}

// An empty one is the end.
void ClipReader::Decode(MediaUnit packet)
{
    const bool isEnd = !packet;
    m_hasEnded = !Works(Guarded([&] { return isEnd ? m_decoder->End() : m_decoder->Put(std::move(packet)); })) || isEnd;
}

void ClipReader::Fill()
{
    while (m_frames.empty() && !m_hasEnded)
        Decode(ReadPacket());
}
} // namespace Media::Editing
