// What a video disc plays for a title, an angle or a chapter: pieces of a program or transport stream, one after the
// other. Everything in this folder that returns no result code fails by AtlThrow.
#pragma once

#include "Media/Library.h"

#include <filesystem>
#include <functional>

namespace Discs
{
using Ticks = int64_t;
inline constexpr Ticks TicksPerSecond = 90'000, Millisecond = TicksPerSecond / 1000;
inline constexpr AVRational TickBase{1, TicksPerSecond};
// Pictures refer to the group before them, and sound isn't stored beside its pictures: so far around a stretch of time
// lies all that belongs to it.
inline constexpr Ticks StorageMargin = TicksPerSecond * 12 / 10;

// A stream as the disc's tables describe it.
struct Track
{
    AVMediaType kind = AVMEDIA_TYPE_UNKNOWN;
    AVCodecID codec = AV_CODEC_ID_NONE;
    int id = 0;            // as libavformat counts, in the first piece
    std::wstring language; // two letters, or none
    int width = 0, height = 0;
    AVRational frameRate{0, 1};
    AVRational shape{0, 1}; // width to height; 0: as the pictures say
    int sampleRate = 0, channels = 0, bits = 0;
    std::string header; // of subtitles
};

// Puts the next bytes in place of the block's; false at the end.
using BlockReader = std::function<bool(std::vector<uint8_t>& block)>;

// A stretch in which the clock runs on.
struct Piece
{
    Ticks begin = 0, end = 0; // by its own time stamps
    std::vector<int> ids;     // for each track; -1: this piece hasn't got it
    // The bytes that are stored between two such times, or as many of them as the disc has with this clock.
    std::function<BlockReader(Ticks from, Ticks to)> open;
    Ticks rest = 0; // behind the end a picture may still come for so long
};

struct Programme
{
    const char* format = ""; // libavformat's reader
    std::vector<Track> tracks;
    std::vector<Piece> pieces;

    Ticks GetLength() const;
    // Leaves what lies between two times, counted from its start.
    void Cut(Ticks from, Ticks to);
};

// For tables that contradict themselves or the streams, and for streams that are cut.
[[noreturn]] void ThrowDamaged();
// The full path of a folder, an image or a drive, given as a path or file URL.
std::filesystem::path FindDisc(const wchar_t* uri);
// Discs have their names in whatever case of letters.
bool IsSameName(const std::string& first, const std::string& second);
} // namespace Discs
