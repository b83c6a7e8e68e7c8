// Coded streams into a file of the codec library's containers. Where the target can't seek, the file is written so that
// it plays all the same.
#pragma once

#include "Library.h"

#include <deque>
#include <functional>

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
    // Close. With a way to read back what was written, a file that has an index gets it in front.
    HRESULT Create(const char* container, AVIOContext* io, bool canSeek, std::function<IoPtr()> readBack = {});
    // An option of the container, in the library's words; before the first packet.
    void SetOption(const char* key, int64_t value) { m_options.Set(key, value); }
    void SetOption(const char* key, const std::string& value) { m_options.Set(key, value.c_str()); }
    // Before the first packet. A code of the stream (codec_tag) is kept where the container knows it. The number of the
    // stream comes back.
    HRESULT AddStream(const AVCodecParameters& parameters, AVRational timeBase, int* stream,
                      const std::string& language = {}, const std::string& name = {}, AVRational frameRate = {0, 1});
    // Times in 100 ns; before the first packet too.
    HRESULT AddChapter(REFERENCE_TIME start, REFERENCE_TIME end, const std::string& name);
    // Each stream in its own order. The file gets all of them by their times: who is ahead waits in memory for those
    // that haven't ended.
    HRESULT Write(int stream, PacketPtr packet, AVRational timeBase);
    HRESULT End(int stream); // nothing more will come of it
    bool IsFilling() const;  // soon nobody is waited for any longer
    // Writes the end and corrects the header. In a hurry it leaves the index at the end.
    HRESULT Finish(bool inHurry = false);
    void Close();
    AVFormatContext* Context() const { return m_context.get(); }

private:
    struct Track
    {
        const AVStream* stream;
        std::deque<PacketPtr> packets; // that wait
        bool hasEnded = false;
        int64_t latest = 0; // dts in the file
    };
    HRESULT WriteHeader();
    bool HasLateChapters() const;
    void CutChapters();
    Track* FindEarliest();
    bool MustWait() const;
    HRESULT WriteReady(bool isEnd);
    void BeginAtZero();
    void KeepInOrder(AVPacket& packet, Track& track);
    HRESULT Keep(int code);
    bool HasFlags() const;
    bool Knows(unsigned code, AVCodecID codec) const;

    struct ContextDeleter
    {
        void operator()(AVFormatContext* context) const { avformat_free_context(context); }
    };
    std::unique_ptr<AVFormatContext, ContextDeleter> m_context;
    Dictionary m_options;
    std::function<IoPtr()> m_readBack;
    bool m_hasHeader = false, m_hasBegun = false;
    std::deque<Track> m_tracks;            // by the stream's number
    size_t m_bytes = 0;                    // that wait
    REFERENCE_TIME m_latest = NoMediaTime; // dts in the file
    REFERENCE_TIME m_end = 0;              // of the last picture or sound
    bool m_isByClock = false;
    HRESULT m_result = S_OK;
};
} // namespace Media
