// What a media file holds. One listing for the pins of the splitters and for everybody who tells about files, so that
// the n-th stream of a kind is always the n-th pin of that kind.
#pragma once

#include <objbase.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Media
{
class Input;

enum class StreamKind // in the order of the listing
{
    Video,
    Audio,
    Image,
    Subpicture, // subtitles as pictures
    Subtitle,   // subtitles as text
};

struct StreamFacts
{
    StreamKind kind = StreamKind::Video;
    int index = 0;              // in the file
    std::wstring format;        // "AVC", "AAC", …; empty: unknown
    std::wstring language;      // two or three letters, or empty
    std::wstring name;          // title of the track, or empty
    bool isDefault = false;     // players choose it among those of its kind
    bool isForced = false;      // subtitles that are shown without being asked for
    LONGLONG duration = 0;      // 100 ns; 0: unknown
    LONGLONG bitrate = 0;       // bit/s; 0: unknown
    LONG width = 0, height = 0; // as shown: a picture that is stored on its side is counted upright
    double aspect = 0;          // display width / display height
    double frameRate = 0;
    LONG sampleRate = 0, channels = 0, bitsPerSample = 0; // bits: 0 for lossy codecs
};

struct ChapterFacts
{
    LONGLONG start = 0, end = 0; // 100 ns, as the file counts
    std::wstring name, language;
};

struct PictureFacts // cover art
{
    std::wstring role; // "CoverArtFront", "CoverArtBack", "CoverArtBooklet" or "CoverArtOther"
    std::wstring mimeType, description;
    std::shared_ptr<const std::vector<BYTE>> data; // megabytes, and the facts are copied often
};

// By the names that the metadata services use: "Title", "Creator", "Album", "TrackNumber", "ProductionYear", …; numbers
// as bare digits.
using TagList = std::map<std::wstring, std::wstring>;

struct MediaFacts
{
    std::wstring container; // "MPEG4", "WAVE", …; empty: unknown, as for single pictures
    LONGLONG duration = 0;  // 100 ns; 0: unknown
    bool isDurationGuess = false;
    bool tellsLength = false; // so that a copy that ends earlier lacks something
    bool isCutOff = false;    // it ends early, and nothing tells how long it was
    std::vector<StreamFacts> streams;
    std::wstring unreadSubtitles; // the formats of those that aren't among the streams, or empty
    std::vector<ChapterFacts> chapters;
    std::vector<PictureFacts> pictures;
    TagList tags;
    bool hasEndlessTexts = false; // among all its tags
};

// Looks at the content alone, never at a name. What no reader knows gives a failure; a known container without streams
// is a success. The stream ends up where it stood.
HRESULT ProbeStream(IStream* stream, MediaFacts* facts);

constexpr size_t LongestText = 125'000; // letters: a FLAC file has 16 MB for all its tags

// A text of a file, as far as it isn't too long: UTF-8, or the Western code page that desktop programs wrote before it.
std::wstring ReadText(std::string_view text);
// For files that don't tell how their texts are coded: the Western code page, as desktop programs expect, where the
// letters allow it.
std::string WriteText(const std::wstring& text);
// What a tag that holds a number says, as bare digits: "3/12" is track 3, "12.05.2003" the year 2003. Empty: none.
std::wstring ReadNumber(std::wstring_view tag, std::wstring_view text);

// The listing of a file that is open already.
MediaFacts DescribeMedia(const Input& input);
// The readers of the codec library that are let at the files of a component, separated by commas. GUID_NULL: all.
std::string GetReaders(REFCLSID component);

// "CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}"
std::wstring GetMediaTypeText(const MediaFacts& facts);
// "VIDEO", "AUDIO", "IMAGE", "SUBPICTURE", "SUBTITLE"
const wchar_t* GetStreamKindName(StreamKind kind);
} // namespace Media
