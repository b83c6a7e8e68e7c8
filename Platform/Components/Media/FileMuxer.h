// Coded streams into a file of the codec library's containers. Where the target can't seek, the file is written so that
// it plays all the same.
#pragma once

#include "Library.h"

namespace Media
{
class FileMuxer
{
public:
    FileMuxer() = default;
    ~FileMuxer() { Close(); }
    FileMuxer(const FileMuxer&) = delete;
    FileMuxer& operator=(const FileMuxer&) = delete;

    // container: the library's name, such as "mp4". The bytes go to io, which must outlive this object's Finish or
    // Close.
    HRESULT Create(const char* container, AVIOContext* io, bool canSeek);
    // Before the first packet. The number of the stream comes back.
    HRESULT AddStream(const AVCodecParameters& parameters, AVRational timeBase, int* stream,
                      const std::string& language = {}, const std::string& name = {});
    HRESULT Write(int stream, PacketPtr packet, AVRational timeBase);
    HRESULT Finish(); // writes the end and corrects the header
    void Close();
    AVFormatContext* Context() const { return m_context.get(); }
    void SetOption(const char* key, const char* value) { m_options.Set(key, value); } // before the first packet

private:
    HRESULT WriteHeader();

    struct ContextDeleter
    {
        void operator()(AVFormatContext* context) const { avformat_free_context(context); }
    };
    std::unique_ptr<AVFormatContext, ContextDeleter> m_context;
    Dictionary m_options;
    bool m_hasHeader = false;
};
} // namespace Media
