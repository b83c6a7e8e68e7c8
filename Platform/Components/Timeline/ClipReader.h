// The decoded frames of one clip's file, from a time on.
#pragma once

#include "Media/MediaFile.h"
#include "Media/StreamDecoders.h"

#include <KavoDiscs.h>

#include <deque>
#include <functional>
#include <optional>
#include <stop_token>

namespace Media::Editing
{
// Reads the first stream of a kind, in the file's own time. Throws E_ABORT once a stop is requested, and when there is
// no memory; any other trouble ends the stream.
class ClipReader
{
public:
    ClipReader(StreamKind kind, bool isUpright, std::stop_token stop)
        : m_kind(kind), m_isUpright(isUpright), m_stop(std::move(stop))
    {
    }

    // The first frame is one that starts at or before the position, where the stream has such a frame.
    KaEditingEngineError Open(const std::wstring& path, REFERENCE_TIME position);
    MediaUnit Read(); // empty at the end; a picture stream that could be opened has at least one frame

    MediaStream GetPictureStream() const { return PictureDecoder::GetOutput(m_stream, m_isUpright); }
    // Whether the end has been met, and lies before this time.
    bool EndsBefore(REFERENCE_TIME time) const { return m_hasEnded && m_end < time; }

private:
    bool OpenFile(const std::wstring& path);
    bool OpenDecoder();
    bool Works(HRESULT hr) const;
    MediaUnit ReadPacket();
    MediaUnit SeekBefore(REFERENCE_TIME position);
    MediaUnit FindStart(REFERENCE_TIME position);
    MediaUnit SkipSound(MediaUnit packet, REFERENCE_TIME position);
    void Decode(MediaUnit packet);
    void Fill();

    const StreamKind m_kind;
    const bool m_isUpright;
    const std::stop_token m_stop;
    unsigned m_index = 0; // of the stream
    MediaFile m_file{[this](unsigned stream) { return stream == m_index; }};
    std::optional<std::stop_callback<std::function<void()>>> m_interruption;
    MediaStream m_stream;
    std::unique_ptr<StreamDecoder> m_decoder;
    std::deque<MediaUnit> m_frames;
    REFERENCE_TIME m_end = NoMediaTime; // of what has been met
    bool m_hasEnded = false;
};
} // namespace Media::Editing
