// The helpers of the extensions that several video formats share.
#include "KMTTranscoder/ProfileHelpers/HelperClass.h"

namespace ProfileHelpers
{
namespace
{
using Video = IKMTranscoderProfileExtensionVideo;
using Color = IKMTranscoderProfileExtensionColorCorrection;
using Denoise = IKMTranscoderProfileExtensionDenoise;
using TsMuxer = IKMTranscoderProfileExtensionTsMuxer;

// Without deinterlacing only the first one counts.
Restriction DeinterlaceMethods(Settings& settings)
{
    // A client picks a method by its index in this list, so the order is part of what it sees: 0
    // is Weave, 2 is Interpolate.
    const Restriction all = OneOf({L"Weave", L"Blend", L"Interpolate", L"InterpolateAdaptive", L"MotionAdaptive"});
    Restriction list = all;
    // Cutting the list to one entry makes GetValueCount answer 1 and leaves Weave as the one
    // listed method.
    if (settings.Read(&Video::GetDeinterlaceFlag) == L"None")
        list.values.resize(1);
    // GetListValue calls this for an index that the list itself doesn't hold. After the cut, index
    // 2 still gives Interpolate, while -1 or 5 gives nothing and ends in the list's outsideError.
    // The names are copied into the lambda because it lives on in the returned restriction, after
    // the local list is gone.
    list.outside = [methods = all.values](LONG index) {
        return index >= 0 && index < std::ssize(methods) ? std::optional(methods[index]) : std::nullopt;
    };
    return list;
}

Restriction AspectRange(Settings& settings)
{
    const CComBSTR flag = settings.Read(&Video::GetAspectRatioFlag);
    // Keep, Auto and a flag that could not be read leave 1 to 1, so the ratio can't be chosen;
    // with Force it runs from 1 to 4096 in steps of 1.
    return Between({1, flag == L"Keep" || flag == L"Auto" || FAILED(settings.result) ? 1 : 4096, 1});
}

PropertyTable VideoProperties()
{
    // Restrictions built here are fixed. Rows that name a function instead, such as
    // DeinterlaceMethods, have it run by GetRestriction on each request, and their last column
    // names the property whose change can alter the answer.
    const Restriction conversions = OneOf({L"Standard", L"Interpolate"});
    const Restriction placements = OneOf({L"Letterbox", L"Stretch", L"PanAndScan"});
    const Restriction resizers = OneOf({L"Bilinear", L"Bicubic", L"Lanczos", L"SimpleBilinear", L"SimpleBicubic",
                                        L"SimpleLanczos", L"Superresolution"});
    return {
        {L"DeinterlaceFlag", TEXT_FIELD(Video, DeinterlaceFlag), List(OneOf({L"None", L"Always"}))},
        {L"DeinterlaceMethod", TEXT_FIELD(Video, DeinterlaceMethod), List(DeinterlaceMethods), {L"DeinterlaceFlag"}},
        {L"FramerateConvertorMethod", TEXT_FIELD(Video, FramerateConvertorMethod), List(conversions)},
        {L"ResizerFramePlacement", TEXT_FIELD(Video, ResizerFramePlacement), List(placements)},
        {L"ResizerMethod", TEXT_FIELD(Video, ResizerMethod), List(resizers)},
        {L"AspectRatioFlag", TEXT_FIELD(Video, AspectRatioFlag), List(OneOf({L"Keep", L"Auto", L"Force"}))},
        // Clients know these two by this spelling.
        {L"AspcetRatioX", LONG_FIELD(Video, AspectRatioX), Range(AspectRange), {L"AspectRatioFlag"}},
        {L"AspcetRatioY", LONG_FIELD(Video, AspectRatioY), Range(AspectRange), {L"AspectRatioFlag"}},
    };
}

PropertyTable ColorProperties()
{
    // One fixed range serves the three rows, so asking for it reads no other setting.
    const Allowed correction = Range(Between(ColorCorrectionRange));
    return {
        {L"Contrast", LONG_FIELD(Color, Contrast), correction},
        {L"Luminance", LONG_FIELD(Color, Luminance), correction},
        {L"Saturation", LONG_FIELD(Color, Saturation), correction},
    };
}

PropertyTable DenoiseProperties()
{
    return {{L"Strength", LONG_FIELD(Denoise, Strength), Range(Between(DenoiseStrengthRange))}};
}

PropertyTable TsMuxerProperties()
{
    return {{L"TTSMode", BOOL_FIELD(TsMuxer, TTSMode), Boolean(WithMode(HelperBoolMode_Any))}};
}
} // namespace

// With needsStep a range request without a place for the step fails with E_POINTER, even where the
// property's own range would not insist on it.
constinit const HelperClass CKMTranscoderProfileExtensionHelperVideo = {
    .key = KMT_PROFILEEXTENSION_VIDEO,
    .iid = Video::iid,
    .getProperties = VideoProperties,
    .needsStep = true,
};
constinit const HelperClass CKMTranscoderProfileExtensionHelperColorCorrection = {
    .key = KMT_PROFILEEXTENSION_COLORCORRECTION,
    .iid = Color::iid,
    .getProperties = ColorProperties,
};
constinit const HelperClass CKMTranscoderProfileExtensionHelperDenoise = {
    .key = KMT_PROFILEEXTENSION_DENOISE,
    .iid = Denoise::iid,
    .getProperties = DenoiseProperties,
};
constinit const HelperClass CKMTranscoderProfileExtensionHelperTsMuxer = {
    .key = KMT_PROFILEEXTENSION_TSMUXER,
    .iid = TsMuxer::iid,
    .getProperties = TsMuxerProperties,
};
// Without holdsProfile the helper's own profile stays null and GetRestriction turns to the
// parent's. Without hasValues, SetValue and GetValue answer E_NOTIMPL.
constinit const HelperClass CKMTranscoderProfileExtensionHelperResize = {
    .key = KMT_PROFILEEXTENSION_RESIZE,
    .iid = IKMTranscoderProfileExtensionResize::iid,
    .holdsProfile = false,
    .hasValues = false,
};
} // namespace ProfileHelpers
