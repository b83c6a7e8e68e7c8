// Subtitles decoded, and written again as texts of another kind.
#pragma once

#include "Library.h"

#include <optional>

namespace Media
{
struct Subtitle : AVSubtitle
{
    Subtitle() : AVSubtitle() {}
    ~Subtitle() { avsubtitle_free(this); }
    Subtitle(const Subtitle&) = delete;
    Subtitle& operator=(const Subtitle&) = delete;
};

// Subtitles of Blu-rays and DVB tell no end: each stands until the next one of its stream. The packets that say what is
// on the screen from then on:
struct ScreenChange
{
    bool isWhole = false; // nothing of the packets before it is needed
    bool isEmpty = false; // the screen is cleared
};
bool StandsUntilNext(AVCodecID codec);
std::optional<ScreenChange> FindScreenChange(AVCodecID codec, const AVPacket& packet);

// A text as an address that the library opens like that of a file.
std::string MakeDataAddress(std::string_view text);

class SubtitleText
{
public:
    // target: the kind of text that Encode makes.
    SubtitleText(const AVCodecParameters& source, AVRational timeBase, AVCodecID target = AV_CODEC_ID_SUBRIP);

    bool Decode(const AVPacket& packet, Subtitle& out); // false: nothing to show in it
    // The lines of a script that are to be read in a subtitle: its drawings aren't.
    std::vector<std::string> GetLines(const Subtitle& subtitle) const;
    std::string Encode(const std::vector<std::string>& lines); // one below the other, each once; empty: not a text
    const AVCodecContext& Target() const { return *m_encoder; }
    // Subtitles of DVDs hold their own end. Where the packet tells none, it gets that.
    void TellEnd(AVPacket& packet, AVRational timeBase);

    static constexpr size_t LongestText = 1 << 20; // bytes; nobody could read more at a time
    static constexpr int64_t UsualTime = 3000;     // milliseconds, where nobody tells it

private:
    CodecPtr m_decoder, m_encoder;
    std::vector<uint8_t> m_buffer;
};
} // namespace Media
