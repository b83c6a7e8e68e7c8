// Pictures from any decoder into the form that somebody wants: turned, cropped, deinterlaced, scaled, placed, at
// another rate, with other colours and a mark on them. Shared by all filters and encoders that change pictures.
#pragma once

#include "EvenPictures.h"
#include "Library.h"
#include "LibraryStreams.h"
#include "StillPictures.h"

#include <KavoFilters.h>

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>

extern "C"
{
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace Media
{
struct PictureColors
{
    AVColorPrimaries primaries = AVCOL_PRI_UNSPECIFIED;
    AVColorTransferCharacteristic transfer = AVCOL_TRC_UNSPECIFIED;
    AVColorSpace matrix = AVCOL_SPC_UNSPECIFIED;

    // Brighter than a usual screen can show: HLG or PQ.
    bool IsHdr() const { return transfer == AVCOL_TRC_ARIB_STD_B67 || transfer == AVCOL_TRC_SMPTE2084; }
};
struct PictureFormat : FilmPace
{
    AVPixelFormat pixelFormat = AV_PIX_FMT_YUV420P;
    int width = 0, height = 0;
    AVRational pixelAspect{1, 1};
    AVRational timeBase = MediaTimeBase;
    AVFieldOrder fieldOrder = AV_FIELD_PROGRESSIVE;
    PictureColors colors;
    bool isFullRange = false; // planes that use all values, though their format doesn't say so

    bool HasFields() const { return fieldOrder != AV_FIELD_PROGRESSIVE; }
    // Pictures are cut and moved by multiples: fields keep their lines, and every second line of each its colours.
    int GetLineStep() const { return HasFields() ? 4 : 2; }
};
PictureFormat GetPictureFormat(const MediaStream& stream);
// For streams of converted pictures: RGB becomes what the library makes of it.
void CopyColors(const AVCodecParameters& from, AVCodecParameters& to);
// Rounded rates stand for 24000/1001 and its like.
AVRational GetFrameRate(int64_t pictures, int64_t seconds);
// A picture that stands halfway between two places of a new rate takes the later one, also where its time was rounded.
inline constexpr REFERENCE_TIME RoundingOfTimes = 10'000;
// How far a display aspect is from that of the pictures, wider or narrower alike; 0: not at all.
double GetShapeDistance(const PictureFormat& format, AVRational aspect);
// What players take for granted where a picture of this size doesn't tell.
PictureColors GetUsualColors(int width, int height);
// As the source tells them, or else as players take them.
PictureColors GetSourceColors(const PictureFormat& source);
// Players go by the size where nobody tells the colours, so a new size must not change what they take for granted.
PictureColors GetColorsAtNewSize(const PictureFormat& source, int width, int height);
// For an interlaced picture that is shown once more: its first field would be a step back, so where that differs it
// gives way to the second. Only 4:2:0 planes are changed. May throw.
void HoldSecondField(AVFrame& picture);

// What is to happen, in this order. As it stands here nothing does but the change to 4:2:0 planes.
struct PictureSteps
{
    KaDeinterlaceMethod deinterlace = KaDeinterlace_Weave;
    bool isMarkedOnly = true;                   // leaves pictures alone that aren't marked as interlaced
    AVFieldOrder fieldOrder = AV_FIELD_UNKNOWN; // of interlaced results, top or bottom first; unknown: as they are
    bool isMirrored = false;                    // left and right change places
    int rotation = 0;                           // clockwise: 0, 90, 180, 270
    RECT crop{};                                // edges in source pixels; empty: everything

    int width = 0, height = 0;     // 0: as they are then
    LONG aspectX = 0, aspectY = 0; // of the display; 0: width to height, or as it is then
    KaResizeMethod method = KaResize_Bicubic;
    KaFramePlacement placement = KaPlacement_Letterbox; // where the shape changes

    AVRational frameRate{0, 1}; // 0: as it is
    bool isInterpolated = false;

    PictureColors fromColors, toColors; // where they change

    std::shared_ptr<const AVFrame> mark; // a picture laid over this rectangle of the result
    RECT markPlace{};
    AVColorSpace markMatrix = AVCOL_SPC_UNSPECIFIED; // that of the result

    LONG luminance = 0, contrast = 0, saturation = 0; // -256 to 256
    static constexpr LONG NeutralDenoise = 50;
    LONG denoise = NeutralDenoise; // up to there not at all, 100 most

    std::string more; // further filters in the codec library's own words, such as "subtitles=…"
    std::function<void(AVFrame& picture, REFERENCE_TIME time)> draw; // on the results, which are 4:2:0 planes then
    AVPixelFormat pixelFormat = AV_PIX_FMT_YUV420P;                  // AV_PIX_FMT_NONE: as it is

    bool HasNewRate() const { return frameRate.num > 0 && frameRate.den > 0; }
    // What the crop leaves of an upright picture. May throw.
    RECT GetPart(const PictureFormat& source) const;
    // As this one has it, whatever comes.
    void KeepSize(const PictureFormat& format);
    // Mirrors and turns the picture as a display matrix says. Fields don't survive being turned.
    void Orient(const uint8_t* displayMatrix);
};

// Put a picture, then take what came out of it until there is nothing more. One thread at a time.
class PictureChain
{
public:
    // encoded: the pace of the results, where an encoder gets them.
    explicit PictureChain(PictureSteps steps = {}, AVRational sourceRate = {0, 1},
                          const std::optional<FilmPace>& encoded = {})
        : m_steps(std::move(steps)), m_sourceRate(sourceRate)
    {
        if (encoded)
            m_stills.emplace(*encoded);
    }

    // How the pictures will come out, for media types; a failure: the steps don't fit the source.
    static HRESULT GetResult(const PictureSteps& steps, const PictureFormat& source, PictureFormat* result);

    // The source may change its format on the way: the results keep the size of the first ones. Null: the end.
    HRESULT Put(const AVFrame* frame, AVRational timeBase);
    HRESULT Take(FramePtr* frame);                     // S_FALSE: none now
    AVRational TimeBase() const { return m_timeBase; } // of the frame that was taken last

private:
    struct GraphDeleter
    {
        void operator()(AVFilterGraph* graph) const { avfilter_graph_free(&graph); }
    };
    struct Graph
    {
        std::unique_ptr<AVFilterGraph, GraphDeleter> graph; // null: nothing to do
        AVFilterContext* source = nullptr;
        AVFilterContext* sink = nullptr;
        bool isBlending = true;
        uintptr_t lastPut = 0;                // the pictures' numbers, which pass the filters as `opaque`
        std::deque<REFERENCE_TIME> durations; // of those inside, up to the last put
    };
    struct Ready
    {
        FramePtr frame;
        AVRational timeBase;
    };
    static Graph Build(const PictureSteps& steps, const PictureFormat& source, PictureFormat* result,
                       int threads = 0); // 0: as many as help
    PictureFormat GetFormat(const AVFrame& frame, AVRational timeBase) const;
    void ChangeSource(const PictureFormat& format);
    int64_t GetLength(AVRational rate) const;
    void Close();
    bool Pull(Ready* picture);
    bool HasFields(const AVFrame& frame) const; // of two moments
    bool TakeConverted(Ready* picture);
    bool TakePlaced(Ready* picture);
    bool TakeEncodable(Ready* picture);
    REFERENCE_TIME TakeDuration(const AVFrame& frame);
    void Draw(AVFrame& frame, AVRational timeBase);
    void SetBlending(bool isWanted);

    PictureSteps m_steps;
    AVRational m_sourceRate;
    PictureFormat m_source;
    Graph m_graph;
    REFERENCE_TIME m_start = 0;             // of the first picture: a new rate counts from there
    REFERENCE_TIME m_end = 0;               // of the last picture put in
    std::deque<Ready> m_ready;              // before what the graph holds
    std::optional<EvenPictures> m_pictures; // at a new rate
    std::optional<StillPictures> m_stills;  // for an encoder
    bool m_hasEnded = false;
    AVRational m_timeBase = MediaTimeBase;
};
} // namespace Media
