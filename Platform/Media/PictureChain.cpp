/*
 * Turns the pictures of a film into the size, fields, rate, colours and pixel format that are
 * asked for. Describe writes the steps as a text of libavfilter filters and Build makes a graph of
 * it; an empty text means no graph, and pictures pass as they are. Put builds the graph at the
 * first picture and again when the format changes, after the old one has been drained into
 * m_ready. Take asks back through TakeEncodable, TakePlaced, TakeConverted and Pull, and draws on
 * the result last. A null picture is the end and makes the filters give out what they hold.
 */
#include "PictureChain.h"

#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <span>
#include <utility>

extern "C"
{
#include <libavutil/pixdesc.h>
}

namespace Media
{
namespace
{
constexpr double SameShape = 0.03; // the pixel aspects of television are 2 % off the picture's
constexpr const char* Scalers[] = {"bilinear", "bicubic", "lanczos", "fast_bilinear", "bicubic", "lanczos", "lanczos"};

// Rounds to the nearest multiple of step, but to one step at least: 405 in steps of 2 becomes 406.
// The limit itself isn't rounded, and where it is smaller than a step, the step wins.
int ToStep(double value, int step, int limit)
{
    return std::clamp(static_cast<int>(std::lround(value / step)) * step, step, std::max(step, limit));
}

AVRational OneIfNone(AVRational value)
{
    return value.num > 0 && value.den > 0 ? value : AVRational{1, 1};
}

// Width by height as seen on the screen: 720x576 with pixels of 16:15 gives 1.333, that is 4:3.
double GetShape(const PictureFormat& format)
{
    return av_q2d(format.pixelAspect) * format.width / format.height;
}

bool BeginsBelow(AVFieldOrder order)
{
    return order == AV_FIELD_BB || order == AV_FIELD_BT;
}

// The filters as text.
class Description
{
public:
    template <class... Arguments> void Add(const char* format, Arguments... arguments)
    {
        m_text += (m_text.empty() ? "" : ",") + FormatNarrow(format, arguments...);
    }
    void AddText(const std::string& text)
    {
        if (!text.empty())
            m_text += (m_text.empty() ? "" : ",") + text;
    }
    const std::string& Text() const { return m_text; }

private:
    std::string m_text;
};

// Weights of 1, 2 and 1 down a column, which the filter divides by their sum: a pixel of 100
// between two of 20 becomes (20 + 200 + 20) / 4 = 60. That mixes each line with the other field.
constexpr char WithNeighbours[] = "0 1 0 0 2 0 0 1 0"; // each line

// With isMarkedOnly, the interpolating filters look at the flag of each picture themselves
// (deint=1). The convolution has no such option, so it bears a name by which SetBlending can reach
// it. mode=0 makes one picture of each, not one of each field.
void AddDeinterlacer(Description& filters, const PictureSteps& steps, const PictureFormat& source)
{
    if (steps.isMarkedOnly && !source.HasFields())
        return;
    const int marked = steps.isMarkedOnly;
    switch (steps.deinterlace)
    {
    case KaDeinterlace_Blend: // switched on and off while the pictures pass
        filters.Add("convolution@blend=%s:%s:%s", WithNeighbours, WithNeighbours, WithNeighbours);
        break;
    case KaDeinterlace_Interpolate:
        filters.Add("estdif=mode=0:deint=%d", marked);
        break;
    case KaDeinterlace_InterpolateAdaptive:
        filters.Add("yadif=mode=0:deint=%d", marked);
        break;
    case KaDeinterlace_MotionAdaptive:
        filters.Add("bwdif=mode=0:deint=%d", marked);
        break;
    default:
        break;
    }
}

// Fields are scaled each on their own, by further scalers with threads of their own: only where there are some. The
// library reads and writes beyond pictures whose fields don't come out even, so those get lines more for that time.
void AddScaler(Description& filters, const PictureFormat& source, int width, int height, const char* words)
{
    // Lines up to the next multiple of the line step: with a step of 4, 1082 lines lack 2, for
    // -1082 & 3 is 2, and 1080 lack none. The mask needs a step that is a power of two.
    const auto getMissing = [&](int lines) { return source.HasFields() ? -lines & (source.GetLineStep() - 1) : 0; };
    // The new lines at the bottom repeat the last one, so that the scaler doesn't mix black into
    // the edge.
    if (const int more = getMissing(source.height))
        filters.Add("pad=iw:ih+%d:0:0,fillborders=bottom=%d:mode=smear", more, more);
    const int more = getMissing(height);
    // words stands right before the next option, so it must be empty or end with a colon. With
    // interl=-1 the flag of each picture decides whether its fields are scaled apart.
    filters.Add("scale=%d:%d:%sinterl=%d", width, height + more, words, source.HasFields() ? -1 : 0);
    if (more)
        filters.Add("crop=%d:%d:0:0", width, height);
}

// Expects the format as it is after turning and cropping. A size that isn't given is that of the
// source, and without an aspect the result has square pixels. For 720x576 at 4:3 going to
// 1280x720, excess is 0.75: a letterbox holds a picture of 960x720, while pan and scan cuts the
// source to 720x432.
void AddSize(Description& filters, const PictureSteps& steps, const PictureFormat& source)
{
    const bool hasSize = steps.width > 0 || steps.height > 0;
    const bool hasAspect = steps.aspectX > 0 && steps.aspectY > 0;
    if (!hasSize && !hasAspect)
        return;
    const int outWidth = steps.width > 0 ? steps.width : source.width;
    const int outHeight = steps.height > 0 ? steps.height : source.height;
    const AVRational display = hasAspect ? AVRational{steps.aspectX, steps.aspectY} : AVRational{outWidth, outHeight};
    const double excess = GetShape(source) / av_q2d(display); // of the width
    AVRational outPixel{1, 1};
    // The pixel shape that gives the display aspect at the new size: 4:3 on 720x576 is 4 * 576 /
    // (3 * 720), reduced to 16/15. The products are made in 64 bits, as they may not fit an int.
    av_reduce(&outPixel.num, &outPixel.den, static_cast<int64_t>(display.num) * outHeight,
              static_cast<int64_t>(display.den) * outWidth, 65535);

    // width and height are the part of the source that is used, innerWidth and innerHeight the
    // place that it fills in the result. The filters below are added only where these differ from
    // each other or from the whole.
    int width = source.width, height = source.height, innerWidth = outWidth, innerHeight = outHeight;
    const int lineStep = source.GetLineStep();
    // Offsets are cut to whole line steps, or lines would change over to the other field: of 135
    // lines and a step of 2, half is 66, not 67.
    const auto halfOf = [&](int lines) { return lines / 2 / lineStep * lineStep; };
    // The logarithm treats too wide and too narrow alike. Within about 3 % the picture is
    // stretched a little, without bars or cuts.
    const bool fits = std::abs(std::log(excess)) < SameShape;
    if (!fits && steps.placement == KaPlacement_Letterbox)
    {
        if (excess > 1)
            innerHeight = ToStep(outHeight / excess, lineStep, outHeight);
        else
            innerWidth = ToStep(outWidth * excess, 2, outWidth);
    }
    if (!fits && steps.placement == KaPlacement_PanAndScan)
    {
        if (excess > 1)
            width = ToStep(width / excess, 2, width);
        else
            height = ToStep(height * excess, lineStep, height);
        filters.Add("crop=%d:%d:%d:%d", width, height, (source.width - width) / 2, halfOf(source.height - height));
    }
    if (innerWidth != width || innerHeight != height)
    {
        // A method beyond the table gets its last entry; a negative one becomes huge by the cast
        // and ends there, too.
        const auto method = std::min<size_t>(static_cast<size_t>(steps.method), std::size(Scalers) - 1);
        PictureFormat part = source;
        part.height = height;
        AddScaler(filters, part, innerWidth, innerHeight, FormatNarrow("flags=%s:", Scalers[method]).c_str());
    }
    if (innerWidth != outWidth || innerHeight != outHeight)
    {
        // The filter rounds down to whole groups of pixels that share their colours.
        const int paddedWidth = FFALIGN(outWidth, 4), paddedHeight = FFALIGN(outHeight, 4);
        // An x of -1 centres the picture. The offset of the lines is worked out from outHeight,
        // not from the padded height, since the crop that may follow cuts only at the right and
        // the bottom.
        filters.Add("pad=%d:%d:-1:%d", paddedWidth, paddedHeight, halfOf(outHeight - innerHeight));
        if (paddedWidth != outWidth || paddedHeight != outHeight)
            filters.Add("crop=%d:%d:0:0:exact=1", outWidth, outHeight);
    }
    // The scaler adapts the pixel shape to keep the old display aspect, so the wanted one has to
    // be set after it.
    filters.Add("setsar=%d/%d", outPixel.num, outPixel.den);
}

// As the library's filter calls it.
std::string_view GetMatrixName(AVColorSpace matrix)
{
    // Unknown matrices count as BT.601, so a source without one and a target with SMPTE 170M are
    // equal, and AddColors converts nothing.
    switch (matrix)
    {
    case AVCOL_SPC_BT709:
        return "bt709";
    case AVCOL_SPC_SMPTE240M:
        return "smpte240m";
    case AVCOL_SPC_BT2020_NCL:
    case AVCOL_SPC_BT2020_CL:
        return "bt2020";
    default:
        return "bt601";
    }
}

// Full tone mapping happens only from HDR to a known transfer that isn't HDR; otherwise at most
// the matrix changes. Both ways end with an unknown colour space, lest a later scaler converts
// once more.
void AddColors(Description& filters, const PictureColors& from, const PictureColors& to)
{
    if (from.IsHdr() && to.transfer != AVCOL_TRC_UNSPECIFIED && !to.IsHdr())
    {
        // Dark and middling parts stay as they are; bright ones make room for those that are brighter still.
        const AVColorPrimaries primaries = from.primaries == AVCOL_PRI_UNSPECIFIED ? AVCOL_PRI_BT2020 : from.primaries;
        // With npl=100, light of 100 cd/m² becomes 1.0 in the linear picture, and peak=10 lets the
        // curve take in up to ten times that.
        filters.Add("setparams=color_primaries=%d:color_trc=%d:colorspace=%d:range=tv,zscale=t=linear:npl=100,"
                    "format=gbrpf32le,zscale=p=%d,tonemap=mobius:peak=10:desat=0,zscale=t=%d:m=%d:r=tv,format=yuv420p,"
                    "setparams=colorspace=unknown",
                    primaries, from.transfer, from.matrix, AVCOL_PRI_BT709, to.transfer, to.matrix);
    }
    else if (const auto before = GetMatrixName(from.matrix), after = GetMatrixName(to.matrix); before != after)
        filters.Add("colormatrix=%s:%s,setparams=colorspace=unknown", before.data(), after.data());
}

// format follows what each filter does to size, pixel shape and fields, so that every later step
// reckons with the picture that it really gets. Whoever adds or moves a filter here must keep
// format in step. An empty result means that there is nothing to do.
std::string Describe(const PictureSteps& steps, const PictureFormat& source)
{
    Description filters;
    PictureFormat format = source; // after the filters so far
    format.pixelAspect = OneIfNone(source.pixelAspect);
    // Comes first, so that all further filters work on limited range, which is also what Build
    // promises of its result.
    if (source.isFullRange)
        AddScaler(filters, format, format.width, format.height, "out_range=tv:");
    AddDeinterlacer(filters, steps, format); // while lines and colours still belong to the fields that they came with
    if (steps.deinterlace != KaDeinterlace_Weave)
        format.fieldOrder = AV_FIELD_PROGRESSIVE;
    // Must stay before the rotation: Orient works out the angle that is left once the picture has
    // been mirrored.
    if (steps.isMirrored)
        filters.Add("hflip");
    if (steps.rotation == 90 || steps.rotation == 270)
    {
        filters.Add(steps.rotation == 90 ? "transpose=clock" : "transpose=cclock");
        std::swap(format.width, format.height);
        // A quarter turn also turns the pixels: 720x576 at 16:15 becomes 576x720 at 15:16.
        format.pixelAspect = av_inv_q(format.pixelAspect);
    }
    else if (steps.rotation == 180)
        filters.Add("hflip,vflip");
    if (!IsRectEmpty(&steps.crop))
    {
        // The crop counts in the turned picture. GetPart sees the fields as they are by now, so
        // after deinterlacing it may cut at any line.
        const RECT part = steps.GetPart(format);
        format.width = part.right - part.left;
        format.height = part.bottom - part.top;
        filters.Add("crop=%d:%d:%d:%d", format.width, format.height, part.left, part.top);
    }
    AddSize(filters, steps, format);
    // The same choice that AddSize made for its output, for the conversions below are written with
    // this size.
    format.width = steps.width > 0 ? steps.width : format.width;
    format.height = steps.height > 0 ? steps.height : format.height;
    const auto addConversion = [&] { AddScaler(filters, format, format.width, format.height, ""); };
    // Nothing moves for progressive pictures, or when no order is asked for, or when both begin
    // with the same field.
    if (format.HasFields() && steps.fieldOrder != AV_FIELD_UNKNOWN &&
        BeginsBelow(steps.fieldOrder) != BeginsBelow(format.fieldOrder))
    {
        // Moves the picture by a line, so each one needs colours of its own.
        addConversion();
        // The scalers around this are written out because one that the library inserts by itself
        // wouldn't treat the fields apart.
        filters.Add("format=yuv422p,fieldorder=%s", BeginsBelow(steps.fieldOrder) ? "bff" : "tff");
        addConversion();
        filters.Add("format=yuv420p");
    }
    if (steps.HasNewRate() && steps.isInterpolated) // which can't count in parts of very fine times
        filters.Add("settb=1/90000,framerate=fps=%d/%d", steps.frameRate.num, steps.frameRate.den);
    AddColors(filters, steps.fromColors, steps.toColors);
    // The mark enters by a second input, and Build knows from the label [mark] in the text that it
    // has to make one. null is there to give the main picture a name even when no filter comes
    // before it.
    if (steps.mark)
    {
        RECT place = steps.markPlace;
        if (IsRectEmpty(&place)) // in its own size
        {
            place.right = place.left + steps.mark->width;
            place.bottom = place.top + steps.mark->height;
        }
        // The mark is one picture only; eof_action=repeat keeps it on all that follow.
        filters.Add("null[main];[mark]scale=%d:%d:out_color_matrix=%s,setparams=colorspace=unknown[small];"
                    "[main][small]overlay=%d:%d:eof_action=repeat",
                    place.right - place.left, place.bottom - place.top, GetMatrixName(steps.markMatrix).data(),
                    place.left, place.top);
    }
    if (steps.luminance || steps.contrast || steps.saturation)
    {
        // 256 stands for the whole: a luminance of 64 gives a brightness of 0.125, a contrast of
        // 128 a factor of 1.5, and a saturation of -256 a factor of 0, which leaves grey.
        const auto part = [](LONG value) { return std::clamp(value, -256, 256) / 256.0; };
        filters.Add("eq=brightness=%.4f:contrast=%.4f:saturation=%.4f", part(steps.luminance) / 2,
                    1 + part(steps.contrast), 1 + part(steps.saturation));
    }
    // Each step above the neutral value adds 0.16 to the strength; values over 100 count as 100,
    // and those below neutral do nothing.
    if (steps.denoise > PictureSteps::NeutralDenoise)
        filters.Add("hqdn3d=%.3f", (std::min(steps.denoise, 100) - PictureSteps::NeutralDenoise) * 0.16);
    filters.AddText(steps.more);
    if (format.HasFields() && steps.pixelFormat != AV_PIX_FMT_NONE && steps.pixelFormat != source.pixelFormat)
        addConversion(); // the colours of a line come from its own field
    // Also needed when the source already has this format, for any filter before may have changed
    // it. Only without filters can it be left out.
    if (steps.pixelFormat != AV_PIX_FMT_NONE && (steps.pixelFormat != source.pixelFormat || !filters.Text().empty()))
        filters.Add("format=%s", av_get_pix_fmt_name(steps.pixelFormat));
    return filters.Text();
}

AVFilterContext* AddBuffer(AVFilterGraph* graph, const char* name, const PictureFormat& format)
{
    const AVRational aspect = OneIfNone(format.pixelAspect);
    std::string arguments = FormatNarrow("video_size=%dx%d:pix_fmt=%d:time_base=%d/%d:pixel_aspect=%d/%d", format.width,
                                         format.height, static_cast<int>(format.pixelFormat), format.timeBase.num,
                                         format.timeBase.den, aspect.num, aspect.den);
    if (format.frameRate.num > 0 && format.frameRate.den > 0)
        arguments += FormatNarrow(":frame_rate=%d/%d", format.frameRate.num, format.frameRate.den);
    AVFilterContext* buffer = nullptr;
    Check(
        avfilter_graph_create_filter(&buffer, avfilter_get_by_name("buffer"), name, arguments.c_str(), nullptr, graph));
    return buffer;
}

// An open end of the text and the pin that it belongs to.
AVFilterInOut* AddEnd(AVFilterInOut* next, const char* name, AVFilterContext* filter)
{
    // avfilter_inout_free later frees the whole chain with its names, so each name has to be a
    // copy made by the library.
    AVFilterInOut* end = avfilter_inout_alloc();
    if (!end)
        throw std::bad_alloc();
    *end = {av_strdup(name), filter, 0, next};
    return end;
}

// The formats with a J say it themselves, and the library changes their range along with the format.
bool HasHiddenRange(AVPixelFormat format, AVColorRange range)
{
    const AVPixFmtDescriptor* pixels = av_pix_fmt_desc_get(format);
    // True for yuv420p marked as full range; false for yuvj420p, for RGB, for grey with its single
    // component, and for a format that the library doesn't know.
    return range == AVCOL_RANGE_JPEG && pixels && !(pixels->flags & AV_PIX_FMT_FLAG_RGB) &&
           pixels->nb_components >= 3 && !std::string_view(pixels->name).starts_with("yuvj");
}

// They don't mind which field comes first, nor that it changes.
bool FitSameFilters(const PictureFormat& one, const PictureFormat& other)
{
    // Compares what the graph was built upon. After Close the source has a width of 0, so the next
    // picture fits nothing and gets new filters.
    return one.width == other.width && one.height == other.height && one.pixelFormat == other.pixelFormat &&
           one.isFullRange == other.isFullRange && av_cmp_q(one.pixelAspect, other.pixelAspect) == 0 &&
           av_cmp_q(one.timeBase, other.timeBase) == 0 && one.HasFields() == other.HasFields();
}
} // namespace

PictureFormat GetPictureFormat(const MediaStream& stream)
{
    const AVCodecParameters& parameters = *stream.parameters;
    PictureFormat format;
    format.pixelFormat = static_cast<AVPixelFormat>(parameters.format);
    format.width = parameters.width;
    format.height = parameters.height;
    format.pixelAspect = OneIfNone(parameters.sample_aspect_ratio);
    static_cast<FilmPace&>(format) = stream;
    format.timeBase = stream.timeBase;
    // An unknown order counts as progressive; a picture that is marked as interlaced corrects this
    // later, in PictureChain::GetFormat.
    format.fieldOrder = parameters.field_order == AV_FIELD_UNKNOWN ? AV_FIELD_PROGRESSIVE : parameters.field_order;
    format.colors = {parameters.color_primaries, parameters.color_trc, parameters.color_space};
    format.isFullRange = HasHiddenRange(format.pixelFormat, parameters.color_range);
    return format;
}

void CopyColors(const AVCodecParameters& from, AVCodecParameters& to)
{
    const AVPixFmtDescriptor* pixels = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(from.format));
    to.color_primaries = from.color_primaries;
    to.color_trc = from.color_trc;
    // The matrix of RGB is none that YUV could use. The library's scaler converts with the
    // coefficients of BT.601 unless told otherwise, and those are the ones of SMPTE 170M.
    to.color_space = pixels && pixels->flags & AV_PIX_FMT_FLAG_RGB ? AVCOL_SPC_SMPTE170M : from.color_space;
}

// The rate is pictures / seconds, so both may be scaled alike: 10000000 and 333667 give 29.97,
// which comes back as 30000/1001. Without a usable rate the result is 0/1.
AVRational GetFrameRate(int64_t pictures, int64_t seconds)
{
    if (pictures <= 0 || seconds <= 0)
        return {0, 1};
    const double rate = static_cast<double>(pictures) / static_cast<double>(seconds);
    for (const int whole : {24, 30, 48, 60, 120})
    {
        if (std::abs(rate - whole / 1.001) < 0.007) // profiles say 23.97
            return {whole * 1000, 1001};
    }
    // Times are cut to 100 ns, and 10000000/333333 stands for 30: the simplest rate that comes as near.
    AVRational simple{};
    // Tries ever larger numbers and stops at an exact fraction, or when the frame time is off by
    // less than 100 ns. For 10000000/333333 the first round finds 30/1, which is only 0.00000003 s
    // away.
    for (int64_t largest = 64; largest < INT_MAX; largest *= 2)
    {
        if (av_reduce(&simple.num, &simple.den, pictures, seconds, largest) ||
            std::abs(1 / av_q2d(simple) - 1 / rate) < 1e-7)
            break;
    }
    return simple;
}

PictureColors GetSourceColors(const PictureFormat& source)
{
    // The matrix alone decides: if it is missing, primaries and transfer are replaced, too.
    return source.colors.matrix == AVCOL_SPC_UNSPECIFIED ? GetUsualColors(source.width, source.height) : source.colors;
}

// A player that finds no matrix guesses it from the size. Unmarked 1920x1080 made into 720x576
// would then be taken for BT.601 though its colours are still BT.709, so they are named here.
// Where the guess stays the same, the colours stay unspecified.
PictureColors GetColorsAtNewSize(const PictureFormat& source, int width, int height)
{
    const PictureColors usual = GetUsualColors(source.width, source.height);
    const bool isMistaken =
        source.colors.matrix == AVCOL_SPC_UNSPECIFIED && usual.matrix != GetUsualColors(width, height).matrix;
    return isMistaken ? usual : source.colors;
}

double GetShapeDistance(const PictureFormat& format, AVRational aspect)
{
    // 0 for the same shape, and equal for twice and half as wide; 16:9 against 4:3 gives 0.29.
    return std::abs(std::log(av_q2d(aspect) / GetShape(format)));
}

PictureColors GetUsualColors(int width, int height)
{
    // 1280x720 gets BT.709, while 1024x576 still counts as television, here with the primaries of
    // PAL; 720x480 gets those of SMPTE 170M.
    if (width > 1024 || height > 576)
        return {AVCOL_PRI_BT709, AVCOL_TRC_BT709, AVCOL_SPC_BT709};
    const bool isPal = height == 576 || height == 288;
    return {isPal ? AVCOL_PRI_BT470BG : AVCOL_PRI_SMPTE170M, AVCOL_TRC_SMPTE170M, AVCOL_SPC_SMPTE170M};
}

void HoldSecondField(AVFrame& picture)
{
    // With 2 lines the colour planes would have a single one, and thus no neighbour to compare
    // with.
    if (picture.format != AV_PIX_FMT_YUV420P || picture.height < 4)
        return;
    Check(av_frame_make_writable(&picture));
    for (const int plane : {0, 1, 2})
    {
        const int width = plane ? (picture.width + 1) / 2 : picture.width;
        const int height = plane ? (picture.height + 1) / 2 : picture.height;
        const auto line = [&](int y) { return picture.data[plane] + ptrdiff_t{y} * picture.linesize[plane]; };
        for (int y = IsTopFieldFirst(picture) ? 0 : 1; y < height; y += 2)
        {
            // The first and the last line have one neighbour only, which then serves as both.
            const uint8_t *const above = line(y > 0 ? y - 1 : y + 1), *const below =
                                                                          line(y + 1 < height ? y + 1 : y - 1);
            uint8_t* const own = line(y);
            // Limits the pixel to what lies between its neighbours: 200 between 50 and 90 becomes
            // 90, while 70 stays. Comb teeth vanish, and smooth parts don't change.
            for (int x = 0; x < width; ++x)
                own[x] = std::clamp(own[x], std::min(above[x], below[x]), std::max(above[x], below[x]));
        }
    }
}

void PictureSteps::Orient(const uint8_t* displayMatrix)
{
    int32_t matrix[9];
    memcpy(matrix, displayMatrix, sizeof matrix);
    // A negative determinant means that the picture is mirrored. The products need 64 bits.
    isMirrored = int64_t{matrix[0]} * matrix[4] < int64_t{matrix[1]} * matrix[3];
    if (isMirrored) // what is left to do afterwards
    {
        // INT32_MIN has no positive counterpart, so it is raised by one before the sign changes. A
        // matrix that only mirrors, with -1 and 1 on its diagonal, becomes the identity.
        for (int32_t& value : std::span(matrix, 2))
            value = -std::max(value, -INT32_MAX);
    }
    rotation = GetRotation(reinterpret_cast<const uint8_t*>(matrix));
    // After a quarter turn the lines of the fields would stand as columns, which no later step
    // could tell apart.
    if (rotation)
        deinterlace = KaDeinterlace_InterpolateAdaptive;
}

RECT PictureSteps::GetPart(const PictureFormat& source) const
{
    const RECT all{0, 0, source.width, source.height};
    if (IsRectEmpty(&crop))
        return all;
    RECT part{};
    // A crop that lies wholly outside the picture is an error, while one that reaches beyond it is
    // cut to fit.
    if (!IntersectRect(&part, &crop, &all))
        AtlThrow(E_INVALIDARG);
    const LONG step = deinterlace == KaDeinterlace_Weave && source.HasFields() ? source.GetLineStep() : 1;
    if (const LONG top = (part.top + step - 1) / step * step; top < part.bottom)
        part.top = top;
    if (const LONG height = part.bottom - part.top; height >= step)
        part.bottom -= height % step;
    return part;
}

// Fixes the size and the display aspect of this format for all pictures to come: 720x576 with
// pixels of 16:15 is kept as 4:3.
void PictureSteps::KeepSize(const PictureFormat& format)
{
    width = format.width;
    height = format.height;
    int x = 0, y = 0;
    av_reduce(&x, &y, static_cast<int64_t>(width) * format.pixelAspect.num,
              static_cast<int64_t>(height) * format.pixelAspect.den, 1 << 20);
    aspectX = x;
    aspectY = y;
}

// Without filters the graph stays null, and callers must check for that. Then result is the
// source, apart from a new rate.
PictureChain::Graph PictureChain::Build(const PictureSteps& steps, const PictureFormat& source, PictureFormat* result,
                                        int threads)
{
    if (source.width <= 0 || source.height <= 0)
        AtlThrow(E_INVALIDARG);
    Graph built;
    const std::string text = Describe(steps, source);
    *result = source;
    if (steps.HasNewRate())
        static_cast<FilmPace&>(*result) = {steps.frameRate};
    if (text.empty())
        return built;
    const CPlainLocale locale;
    built.graph.reset(avfilter_graph_alloc());
    AVFilterGraph* graph = built.graph.get();
    if (!graph)
        throw std::bad_alloc();
    graph->nb_threads = threads;
    built.source = AddBuffer(graph, "in", source);
    Check(
        avfilter_graph_create_filter(&built.sink, avfilter_get_by_name("buffersink"), "out", nullptr, nullptr, graph));
    const bool hasMark = text.find("[mark]") != text.npos;
    AVFilterContext* mark = nullptr;
    if (hasMark)
    {
        PictureFormat format;
        format.pixelFormat = static_cast<AVPixelFormat>(steps.mark->format);
        format.width = steps.mark->width;
        format.height = steps.mark->height;
        mark = AddBuffer(graph, "mark", format);
    }
    // In the words of the library: outputs are the pins that the text begins with.
    AVFilterInOut* outputs = AddEnd(nullptr, "in", built.source);
    if (mark)
        outputs = AddEnd(outputs, "mark", mark);
    AVFilterInOut* inputs = AddEnd(nullptr, "out", built.sink);
    const std::string whole = "[in]" + text + "[out]";
    const int parsed = avfilter_graph_parse_ptr(graph, whole.c_str(), &inputs, &outputs, nullptr);
    // The parser leaves in both lists what it hasn't connected; they are freed before Check can
    // throw.
    avfilter_inout_free(&inputs);
    avfilter_inout_free(&outputs);
    Check(parsed);
    Check(avfilter_graph_config(graph, nullptr));
    if (mark)
    {
        // A clone, for the mark in the steps is shared and mustn't get a time. The null picture
        // after it ends this input.
        FramePtr picture(av_frame_clone(steps.mark.get()));
        if (!picture)
            throw std::bad_alloc();
        picture->pts = 0;
        Check(av_buffersrc_add_frame(mark, picture.get()));
        Check(av_buffersrc_add_frame(mark, nullptr));
    }
    // Asks the sink, as the filters may have settled on something other than what the steps name.
    result->pixelFormat = static_cast<AVPixelFormat>(av_buffersink_get_format(built.sink));
    result->width = av_buffersink_get_w(built.sink);
    result->height = av_buffersink_get_h(built.sink);
    result->pixelAspect = OneIfNone(av_buffersink_get_sample_aspect_ratio(built.sink));
    result->timeBase = av_buffersink_get_time_base(built.sink);
    result->isFullRange = false;
    if (steps.deinterlace != KaDeinterlace_Weave)
        result->fieldOrder = AV_FIELD_PROGRESSIVE;
    else if (source.fieldOrder != AV_FIELD_PROGRESSIVE && steps.fieldOrder != AV_FIELD_UNKNOWN)
        result->fieldOrder = steps.fieldOrder;
    return built;
}

HRESULT PictureChain::GetResult(const PictureSteps& steps, const PictureFormat& source, PictureFormat* result)
{
    return Guarded([&] {
        PictureSteps shape = steps; // the rest takes time and changes nothing of it
        shape.mark.reset();
        shape.more.clear();
        // With the same colours on both sides AddColors adds nothing.
        shape.fromColors = shape.toColors;
        Build(shape, source, result, 1);
        return S_OK;
    });
}

void PictureChain::SetBlending(bool isWanted)
{
    const CPlainLocale locale;
    // The command is sent only when the state changes, so a run of pictures of one kind costs
    // nothing.
    if (m_graph.isBlending != isWanted)
        Check(avfilter_graph_send_command(m_graph.graph.get(), "convolution@blend", "enable", isWanted ? "1" : "0",
                                          nullptr, 0, 0));
    m_graph.isBlending = isWanted;
}

PictureFormat PictureChain::GetFormat(const AVFrame& frame, AVRational timeBase) const
{
    // Once m_source has fields, progressive pictures are given some, too. Otherwise each change
    // between the two kinds would build the filters anew.
    const auto pixelFormat = static_cast<AVPixelFormat>(frame.format);
    PictureFormat format{{m_sourceRate}, pixelFormat, frame.width, frame.height, OneIfNone(frame.sample_aspect_ratio),
                         timeBase};
    format.isFullRange = HasHiddenRange(pixelFormat, frame.color_range);
    // Also in a source that doesn't tell, or not yet: the first such picture changes what is done with all others.
    if (IsInterlaced(frame) || m_source.HasFields())
        format.fieldOrder = IsInterlaced(frame) && !IsTopFieldFirst(frame) ? AV_FIELD_BB : AV_FIELD_TT;
    return format;
}

// What is still in the old filters comes first.
void PictureChain::ChangeSource(const PictureFormat& format)
{
    const bool isFirst = m_source.width == 0;
    if (!isFirst)
    {
        // Must happen before m_graph is replaced: only the end of input makes the old filters give
        // out what they hold back, and Pull reads it from the old graph.
        Close();
        for (Ready rest; Pull(&rest);)
            m_ready.push_back(std::move(rest));
    }
    m_source = format;
    PictureFormat result;
    m_graph = Build(m_steps, m_source, &result);
    // Whoever takes the pictures has settled on the size of the first ones.
    if (isFirst && !m_steps.width && !m_steps.height)
        m_steps.KeepSize(result);
}

HRESULT PictureChain::Put(const AVFrame* frame, AVRational timeBase)
{
    return Guarded([&]() -> HRESULT {
        if (!frame)
        {
            Close();
            m_hasEnded = true;
            return S_OK;
        }
        if (const PictureFormat format = GetFormat(*frame, timeBase); !FitSameFilters(format, m_source))
        {
            // At a new rate the pictures stand where they stood, not on the nearest part of a second.
            if (!m_source.width && m_steps.HasNewRate() && frame->pts != AV_NOPTS_VALUE)
                m_start = ToMediaTime(frame->pts, timeBase);
            ChangeSource(format);
        }
        // The picture's own duration counts first, then the rate of the source, then the new one;
        // without any it is 0. GetLength needs the time base in m_source, so this can't move above
        // ChangeSource.
        const int64_t length = Duration(*frame) > 0   ? Duration(*frame)
                               : m_sourceRate.num > 0 ? GetLength(m_sourceRate)
                                                      : GetLength(m_steps.frameRate);
        if (frame->pts != AV_NOPTS_VALUE)
            m_end = ToMediaTime(frame->pts + length, timeBase);
        if (!m_graph.graph)
        {
            // Only a new reference; the pixels are still shared with the caller, which is why Draw
            // makes them writable first.
            FramePtr same = NewFrame();
            Check(av_frame_ref(same.get(), frame));
            m_ready.push_back({std::move(same), timeBase});
            return S_OK;
        }
        // Just in this case AddDeinterlacer has put in a blending filter that must follow the flag
        // of each picture.
        if (m_steps.deinterlace == KaDeinterlace_Blend && m_steps.isMarkedOnly && m_source.HasFields())
            SetBlending(IsInterlaced(*frame));
        // Time, colour space and number are changed below, and the caller's frame has to stay as
        // it is.
        const FramePtr picture(av_frame_clone(frame));
        if (!picture)
            throw std::bad_alloc();
        picture->colorspace = AVCOL_SPC_UNSPECIFIED; // else newer scalers convert the colours, too
        if (picture->pts != AV_NOPTS_VALUE)
            picture->pts -= FromMediaTime(m_start, timeBase);
        // The running number travels through the filters with the picture, and TakeDuration finds
        // the duration by it. So each picture put in must add exactly one entry to durations.
        picture->opaque = reinterpret_cast<void*>(++m_graph.lastPut);
        m_graph.durations.push_back(ToMediaTime(Duration(*picture), timeBase));
        Check(av_buffersrc_add_frame(m_graph.source, picture.get()));
        return S_OK;
    });
}

// Of one picture, as the source counts.
int64_t PictureChain::GetLength(AVRational rate) const
{
    // At 25 pictures a second and a time base of 1/90000 this is 3600; 0 if the rate is unknown.
    return rate.num > 0 ? av_rescale_q(1, av_inv_q(rate), m_source.timeBase) : 0;
}

// Whoever interpolates needs to know how long the last picture stands. Of the shortest film it leaves one.
void PictureChain::Close()
{
    const int64_t end = FromMediaTime(m_end - m_start, m_source.timeBase);
    if (m_graph.graph)
        Check(av_buffersrc_close(m_graph.source, std::max(end, GetLength(m_steps.frameRate)), 0));
    // The next picture now counts as the first one, and Put replaces the graph without draining
    // it. After the end, whatever is still in it has to be taken before.
    m_source = {};
}

// False: none now.
bool PictureChain::Pull(Ready* picture)
{
    if (!m_graph.graph)
        return false;
    const CPlainLocale locale;
    FramePtr frame = NewFrame();
    const int code = av_buffersink_get_frame(m_graph.sink, frame.get());
    // Both mean that there is nothing to fetch: the filters want more input, or they have given
    // out all.
    if (code == AVERROR(EAGAIN) || code == AVERROR_EOF)
        return false;
    Check(code);
    AVRational timeBase = av_buffersink_get_time_base(m_graph.sink);
    // Put has subtracted m_start from the times, so here it comes back. Media time is used, for
    // m_start needn't be a whole number of the filters' units.
    if (m_start)
    {
        frame->pts = ToMediaTime(frame->pts, timeBase) + m_start;
        timeBase = MediaTimeBase;
    }
    const REFERENCE_TIME duration = TakeDuration(*frame);
    // Interpolated pictures are new ones and each lasts one period of the new rate; the others
    // keep the duration with which they were put in.
    Duration(*frame) = m_steps.HasNewRate() && m_steps.isInterpolated
                           ? av_rescale_q(1, av_inv_q(m_steps.frameRate), timeBase)
                           : FromMediaTime(duration, timeBase);
    *picture = {std::move(frame), timeBase};
    return true;
}

bool PictureChain::TakeConverted(Ready* picture)
{
    // m_ready goes first, since it holds what came out of the old filters before the present ones
    // got their first picture.
    if (!m_ready.empty())
    {
        *picture = std::move(m_ready.front());
        m_ready.pop_front();
    }
    else if (!Pull(picture))
        return false;
    picture->frame->pict_type = AV_PICTURE_TYPE_NONE; // encoders needn't do as the source did
    return true;
}

bool PictureChain::HasFields(const AVFrame& frame) const
{
    // With any other setting Build calls the result progressive, so a flag that a filter has left
    // on the picture doesn't count.
    return IsInterlaced(frame) && m_steps.deinterlace == KaDeinterlace_Weave;
}

// One at a time: where a picture stands for hours, a new rate makes a great many of it.
bool PictureChain::TakePlaced(Ready* picture)
{
    if (!m_steps.HasNewRate() || m_steps.isInterpolated)
        return TakeConverted(picture);
    if (!m_pictures)
        m_pictures.emplace(m_steps.frameRate, m_start, m_sourceRate);
    FramePtr placed;
    // Asks for a placed picture first and feeds in another only when there is none, so one picture
    // of the source can answer many calls. The end is passed on once; when the rest has been taken
    // after that, the result is false.
    for (Ready next; !(placed = m_pictures->Take());)
    {
        if (TakeConverted(&next))
        {
            const bool hasFields = HasFields(*next.frame);
            m_pictures->Put(std::move(next.frame), next.timeBase, hasFields);
        }
        else if (std::exchange(m_hasEnded, false))
            m_pictures->End(m_end);
        else
            return false;
    }
    *picture = {std::move(placed), av_inv_q(m_steps.frameRate)};
    if (m_start)
    {
        AVFrame& frame = *picture->frame;
        frame.pts = ToMediaTime(frame.pts, picture->timeBase) + m_start;
        // Placed pictures count in periods of the new rate, so each lasts one: at 25 a second,
        // 400000 units of 100 ns.
        Duration(frame) = ToMediaTime(1, picture->timeBase);
        picture->timeBase = MediaTimeBase;
    }
    return true;
}

bool PictureChain::TakeEncodable(Ready* picture)
{
    if (!m_stills)
        return TakePlaced(picture);
    // m_stills may have a picture left without being fed in this call; it then goes with the time
    // base of the last one taken. TakePlaced sets the time base anew for each picture that is fed
    // in.
    picture->timeBase = m_timeBase;
    while (!(picture->frame = m_stills->Take()))
    {
        if (!TakePlaced(picture))
            return false;
        const bool hasFields = HasFields(*picture->frame);
        m_stills->Put(std::move(picture->frame), picture->timeBase, hasFields);
    }
    return true;
}

// Filters that change the time base don't all bring it along.
REFERENCE_TIME PictureChain::TakeDuration(const AVFrame& frame)
{
    const uintptr_t number = reinterpret_cast<uintptr_t>(frame.opaque);
    std::deque<REFERENCE_TIME>& durations = m_graph.durations;
    // Drops the entries of pictures before this one: if number 8 comes out when 10 were put in, 3
    // entries stay and the first is its own. One always stays, for a picture that is given out
    // again. A frame without a number drops nothing and gets the oldest entry.
    while (durations.size() > 1 && durations.size() > m_graph.lastPut - number + 1)
        durations.pop_front();
    return durations.front();
}

void PictureChain::Draw(AVFrame& frame, AVRational timeBase)
{
    if (!m_steps.draw)
        return;
    // The pixels may be shared with the source's frame, which mustn't be drawn upon.
    Check(av_frame_make_writable(&frame));
    m_steps.draw(frame, ToMediaTime(frame.pts, timeBase));
}

HRESULT PictureChain::Take(FramePtr* frame)
{
    return Guarded([&]() -> HRESULT {
        Ready picture;
        if (!TakeEncodable(&picture))
            return S_FALSE;
        Draw(*picture.frame, picture.timeBase);
        *frame = std::move(picture.frame);
        // Kept for TakeEncodable, since the frame is handed out without its time base.
        m_timeBase = picture.timeBase;
        return S_OK;
    });
}
} // namespace Media
