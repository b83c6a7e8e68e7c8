/*
 * Turns the settings of one profile into plans for encoding its pictures and sound. A setting is
 * mostly found in two steps: "filtergraph" names the group for a component, codec and stream, and
 * that group holds the values. PlanPicture builds the picture plan in a fixed order and then has
 * the picture chain work out the resulting format. Decorate adds watermark and subtitles to such a
 * finished plan, as it needs that format. PlanSound stands apart and handles one stream at a time.
 * Settings that can't be carried out are thrown as errors.
 */
#include "RenderPlan.h"

#include "Accelerations.h"

#include "Media/BurntSubtitles.h"
#include "Media/Containers.h"
#include "Media/FilmColors.h"
#include "Media/StillPicture.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace Encoder
{
namespace
{
// -------------------------------------------------------------------------------------------------------- pictures
constexpr int SmallestSide = 16;
// AddRate holds rates asked for and rates of the source to this limit.
constexpr AVRational FastestRate{120, 1};
constexpr double SlowestRate = 5; // of pictures that are all equally long: a range ends that close to its end

// Else players look for a codec's headers among the pictures only.
bool HasHeadersApart(const char* container)
{
    // Looks the container up by its short name. One that the library doesn't know counts as
    // keeping headers apart, so PlanPicture doesn't ask for repeated ones on its account.
    const AVOutputFormat* const format = av_guess_format(container, nullptr, nullptr);
    return !format || format->flags & AVFMT_GLOBALHEADER;
}

LONG ToStep(double value, int step)
{
    // Rounds to the nearest multiple of the step, but not below SmallestSide, itself rounded up to
    // a multiple. With a step of 4, 1081 gives 270 * 4 = 1080, and 5 gives 16. With a step of 32,
    // the least is 32.
    return std::max(static_cast<LONG>(std::lround(value / step)) * step, (SmallestSide + step - 1) / step * step);
}

// ----------------------------------------------------------------------------------------------------------- sound
constexpr struct
{
    const char* name;
    AVCodecID codec;
} SoundCodecs[] = {
    {"aac", AV_CODEC_ID_AAC},
    {"ac3", AV_CODEC_ID_AC3},
    {"mp3", AV_CODEC_ID_MP3},
    {"mp2", AV_CODEC_ID_MP2},
};
// The place is the code in the settings: 1 is mono, 4 gives six channels. Code 0 gives two, as
// PlanSound does for any code outside the table.
constexpr int ChannelsByCode[] = {2, 1, 2, 4, 6, 8};
} // namespace

RenderPlan::RenderPlan(IKDProfile* profile)
{
    const CComQIPtr<IObjectParamSet> settings(profile);
    if (!settings)
        AtlThrow(E_UNEXPECTED);
    HRESULT hr = profile->GetId(&m_id);
    // This is a reference, not a copy: with the component's own profiles, later changes to the set
    // show in later plans. The id and the mode stay as they were read here.
    if (SUCCEEDED(hr))
        hr = settings->GetParamSet(&m_set, nullptr);
    if (FAILED(hr))
        AtlThrow(hr);
    m_mode = static_cast<KDRateControlMode>(GetNumber(m_set, RateControlKey, nullptr, KDRateControl_Average));
}

SettingsGroup RenderPlan::FindGroup(const char* component, const std::string& codec, LONG stream) const
{
    // For "video.encoder.name", "h264" and stream 0 the key is video.encoder.name.h264.0. With no
    // codec chosen it is video.encoder.name..0, with nothing between the dots, which is why
    // GetCodec returns the empty text unchanged.
    const std::string key = std::string(component) + "." + codec + "." + std::to_string(stream);
    return {m_set, Utf8FromWide(GetText(m_set, key, "filtergraph"))};
}

// The text as it was chosen: groups go by it, also when it is empty.
std::string RenderPlan::GetCodec(const char* kind, LONG stream) const
{
    return Utf8FromWide(GetText(m_set, std::string(kind) + ".stream.codec." + std::to_string(stream), "filtergraph"));
}

// For places that need a real codec name, such as the constraints group or a codec table. Keys in
// "filtergraph" take the unfilled text instead.
static std::string FirstIfEmpty(const std::string& codec, IParamSet* set, const char* kind)
{
    return codec.empty() ? Utf8FromWide(GetText(set, std::string("codec.") + kind + ".name.0", "codec")) : codec;
}

const char* RenderPlan::GetContainer(const std::wstring& path, bool hasVideo) const
{
    // A film's container follows from its profile, whatever the path says. For sound alone the
    // extension decides: "song.mp3" leaves ".mp3".
    const char* const container =
        hasVideo ? GetProfileContainer(m_id)
                 : Media::FindContainerByExtension(path.substr(PathRemoveExtension(path).size())).name;
    const char* const containerOfPcm = Media::FindContainer(container).containerOfPcm;
    for (LONG i = 0; i < GetSoundLimit(); ++i)
    {
        // One PCM stream is enough to switch the container. Only an explicit choice counts, as a
        // stream without one isn't resolved to the first listed codec here.
        if (containerOfPcm && GetCodec("audio", i) == "pcm")
            return containerOfPcm;
    }
    return container;
}

LONG RenderPlan::GetSoundLimit() const
{
    // A profile that says nothing has one sound stream.
    return GetNumber(m_set, "audio.stream.count", "filtergraph", 1);
}
LONG RenderPlan::GetSubpictureLimit() const
{
    // Goes by the first listed video codec, whichever is chosen for the stream.
    const std::string first = FirstIfEmpty("", m_set, "video");
    return GetNumber(m_set, "subpicture.max", ("constraints." + first).c_str());
}

std::vector<Chapter> RenderPlan::GetChapters() const
{
    constexpr char group[] = "chapters";
    std::vector<Chapter> chapters;
    const LONG count = GetNumber(m_set, "chapter.count", group);
    for (LONG i = 0; i < count; ++i)
    {
        const std::string key = "chapter." + std::to_string(i);
        const CComVariant start = GetValue(m_set, key + ".start", group, VT_I8);
        // The type test drops a chapter whose start is missing or can't be converted, so that it
        // doesn't turn up at 0.
        if (start.vt == VT_I8 && start.llVal >= 0)
            chapters.push_back({start.llVal, GetText(m_set, key + ".name", group)});
    }
    // Chapters may have been added in any order. Those with the same start keep the order in which
    // they were added.
    std::ranges::stable_sort(chapters, {}, &Chapter::start);
    return chapters;
}

// --------------------------------------------------------------------------------------------------------- pictures
void RenderPlan::AddCrop(const Media::PictureFormat& source, PicturePlan& plan) const
{
    const SettingsGroup group = FindGroup("video.mediatype.name", GetCodec("video", 0));
    // The right edge alone tells whether a crop is set at all.
    if (!group.Has("video.crop.rect.right"))
        return;
    plan.steps.crop = {group.Number("video.crop.rect.left"), group.Number("video.crop.rect.top"),
                       group.Number("video.crop.rect.right"), group.Number("video.crop.rect.bottom")};
    // An empty rectangle, for instance with left and right both 100, has to end here: AddSize
    // takes an empty crop to mean the whole picture.
    if (IsRectEmpty(&plan.steps.crop))
        AtlThrow(E_INVALIDARG);
    plan.steps.crop = plan.steps.GetPart(source);
}

void RenderPlan::AddSize(const Media::PictureFormat& source, PicturePlan& plan) const
{
    const std::string codec = GetCodec("video", 0);
    const SettingsGroup size = FindGroup("video.resize.name", codec);
    const std::string limits = "constraints." + FirstIfEmpty(codec, m_set, "video");
    Media::PictureSteps& steps = plan.steps;
    RECT& crop = steps.crop;
    // Makes the arithmetic below the same with and without a crop. A rectangle that still covers
    // the whole picture is emptied again further down.
    if (IsRectEmpty(&crop))
        crop = {0, 0, source.width, source.height};
    const LONG ownWidth = crop.right - crop.left, ownHeight = crop.bottom - crop.top;
    const LONG askedWidth = size.Number("video.size.width"), askedHeight = size.Number("video.size.height");
    // With both sides of the size comes the aspect of its pixels, else that of the whole picture.
    const bool isSizeAsked = askedWidth > 0 && askedHeight > 0;
    const AVRational askedAspect{size.Number(isSizeAsked ? "video.par.width" : "video.dar.width"),
                                 size.Number(isSizeAsked ? "video.par.height" : "video.dar.height")};
    // The aspect counts only if the calculation type is stored as 0, since a missing one reads as
    // 2.
    const bool isAspectAsked =
        askedAspect.num > 0 && askedAspect.den > 0 && GetNumber(m_set, "video.par.calc.type", nullptr, 2) == 0;
    // Width by height as shown on screen, used to find a side that wasn't asked for. A source of
    // 720 x 576 with pixels of 16:15 gives 16 / 15 * 720 / 576 = 1.333, so a height of 480 leads
    // to a width of 640.
    const double display =
        isAspectAsked && !isSizeAsked ? av_q2d(askedAspect) : av_q2d(source.pixelAspect) * ownWidth / ownHeight;

    // One side asked for gives the other through the aspect. With neither, the size after the crop
    // stays, also when its pixels aren't square.
    double width = askedWidth > 0 ? askedWidth : askedHeight > 0 ? askedHeight * display : ownWidth;
    double height = askedHeight > 0 ? askedHeight : askedWidth > 0 ? askedWidth / display : ownHeight;
    const auto over = [&](double side, const char* limit) {
        // A limit that isn't set reads as INT_MAX, which makes the quotient far smaller than 1 and
        // so without effect.
        return side / GetNumber(m_set, limit, limits.c_str(), INT_MAX);
    };
    // One divisor for both sides keeps the shape, and 1.0 as the least keeps small pictures from
    // growing. With limits of 1920 and 1080, 3840 x 1600 is divided by 2 and becomes 1920 x 800.
    // The limit on the shorter side doesn't apply to a size given in full.
    const double excess = std::max({1.0, over(width, "video.size.width.max"), over(height, "video.size.height.max"),
                                    isSizeAsked ? 1.0 : over(std::min(width, height), "video.size.shorter.max")});
    width /= excess;
    height /= excess;

    // Codec and field coding have to be in the plan before this method is called, as both steps
    // depend on them.
    const int widthStep = Media::PictureEncoder::GetSizeStep(plan.encoder.codec);
    const int heightStep = plan.encoder.codesFields ? std::max(source.GetLineStep(), widthStep) : widthStep;
    // Comparing doubles exactly works here: an untouched side is a whole number divided by 1.0.
    const bool isOwnSize =
        width == ownWidth && height == ownHeight && ownWidth >= SmallestSide && ownHeight >= SmallestSide;
    if (isOwnSize)
    {
        // A line too many goes, rather than all of them becoming blurred.
        crop.right -= ownWidth % widthStep;
        // 1921 x 1081 with steps of 2 loses one column on the right and one line at the bottom.
        crop.bottom -= ownHeight % heightStep;
    }
    if (!isOwnSize || isAspectAsked)
    {
        steps.width = ToStep(width, widthStep);
        steps.height = ToStep(height, heightStep);
        // Stores the aspect of the whole picture: 720 x 576 with pixels of 16:15 is 11520:8640,
        // reduced to 4:3. The sides are 64 bits wide so that the products fit.
        const auto setAspect = [&](int64_t pictureWidth, int64_t pictureHeight, AVRational pixels) {
            int x = 0, y = 0;
            av_reduce(&x, &y, pictureWidth * pixels.num, pictureHeight * pixels.den, INT_MAX);
            steps.aspectX = x;
            steps.aspectY = y;
        };
        // The picture's own aspect is taken from the size before scaling, so rounding to steps
        // doesn't change it. With a full size the asked aspect is that of the pixels, so it is
        // multiplied by the new sides; else it is already that of the picture and passes as it is.
        if (!isAspectAsked)
            setAspect(ownWidth, ownHeight, source.pixelAspect);
        else if (isSizeAsked)
            setAspect(steps.width, steps.height, askedAspect);
        else
            setAspect(1, 1, askedAspect);
    }
    if (crop.right == source.width && crop.bottom == source.height && !crop.left && !crop.top)
        crop = {};
    steps.method = static_cast<KaResizeMethod>(size.Number("video.resizer.method", KaResize_Bicubic));
    steps.placement = static_cast<KaFramePlacement>(size.Number("video.resizer.placement", KaPlacement_Letterbox));
    // A model other than 0 overrides the resizing method that was just read.
    if (FindGroup("video.aisr.name", codec).Number("aisr.model") != 0)
        steps.method = KaResize_Lanczos;
}

void RenderPlan::AddRate(const Media::PictureFormat& source, const char* container, PicturePlan& plan) const
{
    const SettingsGroup rate = FindGroup("video.framerate.name", GetCodec("video", 0));
    Media::PictureSteps& steps = plan.steps;
    steps.frameRate = Media::GetFrameRate(rate.Number("video.time.resolution"), rate.Number("video.time.increment"));
    plan.encoder.hasFixedRate = Media::FindContainer(container).countsPictures;
    // Such a container needs a rate even when none was asked for: that of the source, or 25 if it
    // is unknown.
    if (plan.encoder.hasFixedRate && !steps.frameRate.num)
    {
        steps.frameRate = source.frameRate.num > 0 ? source.frameRate : AVRational{25, 1};
        // A slow rate is raised by a whole factor, so each source picture fills a whole number of
        // places. One picture in two seconds is 0.5, the factor is 5 / 0.5 = 10, and the rate
        // becomes 5. For 25 the factor is 1.
        const auto times = static_cast<int>(std::ceil(SlowestRate / av_q2d(steps.frameRate))); // a slideshow's pictures
        steps.frameRate = av_mul_q(steps.frameRate, {std::max(1, times), 1});
    }
    if (av_cmp_q(steps.frameRate, FastestRate) > 0)
        steps.frameRate = FastestRate;
}

void RenderPlan::AddPlugins(Media::PictureSteps& steps) const
{
    if (GetNumber(m_set, "plugingraph.type", "video.plugingraph") != 1)
        return;
    // The keys below are those that PluginProxy writes into the group it was given.
    const std::string graph = "video.plugingraph.0";
    const LONG count = GetNumber(m_set, "plugin.count", graph.c_str());
    for (LONG i = 0; i < count; ++i)
    {
        const std::string plugin = "plugin." + std::to_string(i);
        CLSID clsid = GUID_NULL;
        // A text that gives neither of the two ids below leaves the entry without effect.
        CLSIDFromString(GetText(m_set, plugin + ".clsid", graph.c_str()).c_str(), &clsid);
        const std::string name = Utf8FromWide(GetText(m_set, plugin + ".name", graph.c_str()));
        // Name and place together make the group: "Color" as the first entry has its settings in
        // video.plugingraph.0.Color.0. If the same plug-in stands in the list twice, the later
        // entry decides.
        const SettingsGroup settings{m_set, graph + "." + name + "." + std::to_string(i)};
        if (clsid == CLSID_KDColorDMO)
        {
            steps.luminance = settings.Number("color.luminosity");
            steps.contrast = settings.Number("color.contrast");
            steps.saturation = settings.Number("color.saturation");
        }
        else if (clsid == CLSID_KDDenoiseDMO)
            steps.denoise = settings.Number("denoise.strength");
    }
}

void RenderPlan::AddEncoder(const std::string& codec, PicturePlan& plan) const
{
    // The codec table needs a real name, so the first listed codec fills in. The group below goes
    // by the text as chosen.
    const PictureCodec& row = FindPictureCodec(FirstIfEmpty(codec, m_set, "video"));
    const SettingsGroup group = FindGroup("video.encoder.name", codec);
    ReadEncoderSettings(row, group, m_mode, plan.encoder);
    // 0 stands for no code asked for, and PlanPicture may then take the container's.
    plan.code = static_cast<unsigned>(group.Number("mpeg4.customfourcc"));
}

PicturePlan RenderPlan::PlanPicture(const Media::PictureFormat& source, const char* container) const
{
    PicturePlan plan;
    const std::string codec = GetCodec("video", 0);
    const PictureCodec& row = FindPictureCodec(FirstIfEmpty(codec, m_set, "video"));
    // Set before anything else, because AddSize asks for the size step of this codec.
    plan.encoder.codec = row.codec;

    const SettingsGroup deinterlacer = FindGroup("video.deinterlace.name", codec);
    if (deinterlacer.Number("video.deinterlace"))
        plan.steps.deinterlace = static_cast<KaDeinterlaceMethod>(
            deinterlacer.Number("video.deinterlacer.method", KaDeinterlace_InterpolateAdaptive));
    Media::PictureEncoder::SetNeeds(row.codec, plan.steps);
    const SettingsGroup encoder = FindGroup("video.encoder.name", codec);
    const bool mayCodeFields = encoder.Number("avc.features.mbaff") || encoder.Number("mpeg4.features.DctAff");
    // Fields stay fields only if the settings allow it, the source has them and no deinterlacing
    // method is in force. AddSize uses the result for the step of the height.
    plan.encoder.codesFields = mayCodeFields && source.HasFields() && plan.steps.deinterlace == KaDeinterlace_Weave;
    const LONG firstField = deinterlacer.Number("video.interlace.first_field"); // 1 top, 2 bottom, 0 as the source
    if (plan.encoder.codesFields && firstField)
        plan.steps.fieldOrder = firstField == 2 ? AV_FIELD_BB : AV_FIELD_TT;
    // The source may not have told that it is interlaced, or not from the start.
    if (!plan.encoder.codesFields && !deinterlacer.Number("video.deinterlace"))
        plan.steps.deinterlace = KaDeinterlace_InterpolateAdaptive;

    // The order matters. The size starts from the crop, and the encoder settings come before the
    // corrections below, which have the last word. GetResult needs all steps complete, as the
    // format it gives is what the rest of the method goes by.
    AddCrop(source, plan);
    AddSize(source, plan);
    AddRate(source, container, plan);
    AddPlugins(plan.steps);
    AddEncoder(codec, plan);
    const Media::Container::Code& known = Media::FindContainer(container).code;
    // The container's usual code fits only the codec it is meant for, and gives way to one from
    // the settings.
    if (!plan.code && known.codec == row.codec)
        plan.code = known.code;
    if (plan.encoder.hasFixedRate) // without times, pictures that wait for later ones would all be late
        plan.encoder.longestBRun = 0;
    plan.encoder.repeatsHeaders |= !HasHeadersApart(container);
    const HRESULT hr = Media::PictureChain::GetResult(plan.steps, source, &plan.result);
    if (FAILED(hr))
        AtlThrow(hr);
    // HEVC encoders share out the bits by the number of pictures: all places of an uneven film get one. Those of phones
    // and the like may say a higher rate, which no picture keeps.
    constexpr AVRational HighestRate{60, 1};
    // The reference covers only the pace part of the result, so assigning to it leaves size and
    // pixel format alone. A film with an average of 24 and a rate of 30 is changed; one with a
    // rate of 90 isn't. The longest stand becomes three picture lengths halved, thus one and a
    // half: 50 ms at 30 pictures a second.
    if (FilmPace& pace = plan.result; row.codec == AV_CODEC_ID_HEVC && plan.encoder.bitrate && !pace.IsSlow() &&
                                      pace.averageRate.num > 0 && av_cmp_q(pace.averageRate, pace.frameRate) < 0 &&
                                      av_cmp_q(pace.frameRate, HighestRate) <= 0)
        pace = {.frameRate = pace.frameRate, .longestStand = ToMediaTime(3, av_inv_q(pace.frameRate)) / 2};
    const Acceleration* const acceleration = FindAcceleration(GetText(m_set, AccelerationKey, nullptr));
    // Asked with the final size, which is known only after GetResult. A forced software encoder or
    // a codec or size that the device can't take leaves the library name unset, without an error.
    if (acceleration && !GetNumber(m_set, "avc.features.forceSoftware", "avcenc.0") &&
        CanAccelerate(*acceleration, row.name, plan.result.width, plan.result.height))
    {
        plan.encoder.library = (row.codec == AV_CODEC_ID_H264 ? "h264" : row.name) + std::string(acceleration->suffix);
        // The result was worked out before this choice, so the format has to change in both
        // places.
        plan.steps.pixelFormat = plan.result.pixelFormat = AV_PIX_FMT_NV12; // what all devices take
    }
    // Comes last, when size and pixel format are settled.
    Media::SetFilmColors(row.codec, container, source, plan.steps, plan.result);
    return plan;
}

void RenderPlan::Decorate(PicturePlan& plan, REFERENCE_TIME start) const
{
    const SettingsGroup mark{m_set, "watermark.0"};
    if (mark.Number("video.watermark.enabled"))
    {
        const CComQIPtr<IObjectStore> store(m_set);
        // The settings hold only a name. The picture itself is an object in the same set, found
        // under that name, and has to be a stream.
        const CComBSTR name(GetText(m_set, "video.watermark.istream", mark.Name()));
        CComPtr<IUnknown> object;
        FramePtr picture;
        HRESULT hr = store ? store->GetObject(name, &object) : E_NOINTERFACE;
        const CComQIPtr<IStream> stream(object);
        if (SUCCEEDED(hr))
            hr = Media::LoadPicture(stream, &picture);
        // A mark that was asked for but can't be loaded ends the planning, rather than giving a
        // film without it.
        if (FAILED(hr))
            AtlThrow(hr);
        plan.steps.mark = std::move(picture);
        plan.steps.markPlace = {
            mark.Number("video.watermark.resource.rect.left"), mark.Number("video.watermark.resource.rect.top"),
            mark.Number("video.watermark.resource.rect.right"), mark.Number("video.watermark.resource.rect.bottom")};
        // Taken from the format of the finished film, so PlanPicture has to have run before.
        plan.steps.markMatrix = Media::GetSourceColors(plan.result).matrix;
    }

    // Group 0 speaks for all: it holds the switch, the number of files and the font. The other
    // groups describe only their file.
    const SettingsGroup first{m_set, "subtitle.0"};
    if (!first.Number("video.subtitle.enabled"))
        return;
    std::vector<Media::SubtitleFile> files;
    for (LONG i = 0; i < first.Number("video.subtitle.count"); ++i)
    {
        const std::string group = "subtitle." + std::to_string(i);
        const auto get = [&](const char* key, VARTYPE type) { return GetValue(m_set, key, group.c_str(), type); };
        Media::SubtitleFile& file = files.emplace_back();
        file.path = GetText(m_set, "video.subtitle.file.name", group.c_str());
        file.begin = get("video.subtitle.time.beign", VT_I8).llVal;
        file.end = get("video.subtitle.time.end", VT_I8).llVal;
        file.delay = get("video.subtitle.time.delay", VT_I4).lVal;
        file.fromRate = get("video.subtitle.framerate_convert.from", VT_R8).dblVal;
        file.toRate = get("video.subtitle.framerate_convert.to", VT_R8).dblVal;
    }
    Media::SubtitleFont font;
    // An empty name leaves the default of the font, as does a size of 0 or less below. The colour
    // is white if none is set.
    if (const std::wstring name = GetText(m_set, "video.subtitle.font.name", first.Name()); !name.empty())
        font.name = name;
    font.color = static_cast<ULONG>(first.Number("video.subtitle.font.color", 0xFFFFFF));
    if (const LONG size = first.Number("video.subtitle.font.size"); size > 0)
        font.size = size;
    const HRESULT hr = Media::AddSubtitles(files, font, start, plan.result, &plan.steps);
    if (FAILED(hr))
        AtlThrow(hr);
    // Undoes the acceleration that PlanPicture chose. Library and pixel format have to go back
    // together, and the format in both the steps and the result.
    if (plan.steps.draw && !plan.encoder.library.empty()) // on planes, which devices don't take
    {
        plan.encoder.library.clear();
        plan.steps.pixelFormat = plan.result.pixelFormat = AV_PIX_FMT_YUV420P;
    }
}

// Constant only for the plan's own members: the set that it shares with the profile is changed.
// The path is stored as text, a type that a profile file can't overwrite.
void RenderPlan::TellStatistics(const std::wstring& path) const
{
    const SettingsGroup group = FindGroup("video.encoder.name", GetCodec("video", 0));
    const CComVariant text(path.c_str());
    m_set->SetValue("rate_control.temporary_two_pass_file", &text, group.Name());
}

// ------------------------------------------------------------------------------------------------------------ sound
SoundPlan RenderPlan::PlanSound(LONG stream, const Media::SoundFormat& source, int sourceBits) const
{
    const std::string codec = GetCodec("audio", stream);
    const std::string name = FirstIfEmpty(codec, m_set, "audio");
    // Each stream has a group of its own, so two streams with the same codec can differ in bitrate
    // or channels.
    const SettingsGroup group = FindGroup("audio.encoder.name", codec, stream);
    SoundPlan plan;
    plan.format = source;
    if (group.Number("soundproc.remix.enabled", 1))
    {
        // Remixing is on unless switched off. Code 4 gives 6 channels; -1 and 9 both count as 0
        // and give 2.
        const size_t code = static_cast<size_t>(std::max(0, group.Number("soundproc.channels")));
        plan.format.channels = ChannelsByCode[code < std::size(ChannelsByCode) ? code : 0];
        // The source's mask names its own speakers and doesn't fit another number of channels, so
        // it is cleared.
        if (plan.format.channels != source.channels)
            plan.format.channelMask = 0;
    }
    // The source's rate stays unless a positive one is given and resampling isn't switched off.
    if (const LONG rate = group.Number("soundproc.samplingrate");
        rate > 0 && group.Number("soundproc.resample.enabled", 1))
        plan.format.sampleRate = rate;
    const LONG bits = group.Number("soundproc.bitdepth");
    // Settled before the codec is chosen, because the PCM codec depends on it.
    plan.encoder.bits = bits > 0 ? bits : sourceBits;

    const auto* const row = std::ranges::find_if(SoundCodecs, [&](const auto& known) { return known.name == name; });
    // Any name outside the table, "pcm" among them, means PCM of that depth.
    plan.encoder.codec = row != std::end(SoundCodecs) ? row->codec : Media::GetPcmCodec(plan.encoder.bits);
    plan.encoder.bitrate = std::max(0, group.Number("audio.bitrate"));
    // The factor is a percentage: 100 leaves the volume as it is, 150 becomes 1.5.
    plan.encoder.mix = {group.Number("soundproc.ampfactor", 100) / 100.0,
                        group.Number("soundproc.upmixmode", KaMix_None),
                        group.Number("soundproc.downmixmode", KaMix_None)};
    return plan;
}
} // namespace Encoder
