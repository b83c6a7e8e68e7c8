/*
 * Reads the picture and video encoding settings of a profile, and fits its picture size to the
 * source. Reading takes the property of a generic profile or the first fitting getter of a typed
 * one, and falls back to a default where there is neither. SetResolutionFromTimeline takes the
 * size of the first video group and passes it to FitSize, FitResolutionToSource or the plain
 * setters, depending on the kind of profile. These write into the profile that the wrapper holds,
 * so UseOwnCopy has to come first when that object must stay as it is. A width or height of 0
 * means "not set" throughout.
 */
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"
#include "KMTTranscoder/ProfileSchema/ProfileReading.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoDiscs.h>

#include <algorithm>
#include <cmath>

using namespace ProfileReading;
namespace Video = KMTVideoProperty;
using FLV = IKMTranscoderProfileFLV;
using MP3 = IKMTranscoderProfileMP3;
using MPEG = IKMTranscoderProfileMPEG;
using RealTime = IKMTranscoderProfileRealTime;
using Kavo = IKMTranscoderProfileKavoDigital;
using WindowsMedia = IKMTranscoderProfileWindowsMedia;
using WMV = IKMTranscoderProfileWMV;
using VideoExtension = IKMTranscoderProfileExtensionVideo;

namespace
{
// Pairs a property with the place for its value. The place belongs to the caller and must outlive
// the ReadNumbers call.
struct Number
{
    const wchar_t* property;
    LONG* out;
};
// Reads all before it writes the first.
HRESULT ReadNumbers(const CProfileWrapper& profile, std::initializer_list<Number> numbers)
{
    std::vector<CComVariant> values;
    for (const Number& number : numbers)
        KM_TRY(ReadProperty(profile, number.property, 0, values.emplace_back()));
    // A property that can't be read leaves all outputs alone. A value that can't be converted ends
    // the loop here, after the earlier outputs have been written.
    for (size_t i = 0; i < values.size(); ++i)
        KM_TRY(VariantCopyTo(values[i], numbers.begin()[i].out));
    return S_OK;
}

// A text of a generic profile, or one of a typed profile's video extension.
CComBSTR ReadMethod(const CProfileWrapper& profile, const wchar_t* name, HRESULT (VideoExtension::*getter)(BSTR*))
{
    // The extension is asked only when a typed profile exists; with no profile at all this way is
    // taken too.
    if (profile.HasGenericProfile() || !profile.GetOldProfile())
        return ReadText(profile, name, 0);
    CComBSTR text;
    ReadExtension(profile.GetOldProfile().p, KMT_PROFILEEXTENSION_VIDEO, getter, &text);
    return text;
}

// Stored as an integer that holds a VARIANT_BOOL.
bool ReadSwitch(const CProfileWrapper& profile, const wchar_t* name)
{
    CComVariant value;
    // boolVal looks at the low 16 bits of the integer, so a stored -1 is on, while 1 is off. A
    // typed profile or a failed read is off as well.
    return profile.HasGenericProfile() && SUCCEEDED(ReadProperty(profile, name, 0, value)) &&
           value.boolVal == VARIANT_TRUE;
}

bool IsTypedBitrateVariable(IKMTranscoderProfile* pProfile)
{
    // The start values describe a constant bitrate. Each read changes its value only if the
    // profile is of that type, so a profile of neither type counts as constant.
    VARIANT_BOOL constant = VARIANT_TRUE;
    LONG variable = 0;
    ReadField(pProfile, &constant, &RealTime::GetUseConstantBitrate);
    ReadField(pProfile, &variable, &MPEG::GetVbrFlag);
    return !constant || variable;
}

HRESULT FitToRange(IKMProfilePropertyValues* pValues, LONG source, LONG* pFitting)
{
    LONG limits[3]{};
    // The order of the getters must match the names that limits is unpacked into below.
    HRESULT(IKMProfilePropertyValues::*getters[])
    (VARIANT*) = {&IKMProfilePropertyValues::GetMinimum, &IKMProfilePropertyValues::GetMaximum,
                  &IKMProfilePropertyValues::GetStep};
    for (size_t i = 0; i < std::size(limits); ++i)
    {
        CComVariant value;
        KM_TRY((pValues->*getters[i])(&value));
        KM_TRY(VariantCopyTo(value, &limits[i]));
    }
    const auto [minimum, maximum, step] = limits;
    // Rounds down to a step counted from the minimum, not from 0. With 16 to 1920 in steps of 16,
    // a source of 1000 is 984 above the minimum, 8 past a step, and becomes 992. The maximum is
    // returned even if it isn't on a step. The difference is taken in 64 bits because a negative
    // minimum could overflow a LONG.
    if (source <= minimum)
        *pFitting = minimum;
    else if (source >= maximum)
        *pFitting = maximum;
    else
        *pFitting = step > 0 ? static_cast<LONG>(source - (LONGLONG(source) - minimum) % step) : source;
    return S_OK;
}

HRESULT FitProperty(IKMProfilePropertyContainer* pSection, const wchar_t* name, LONG source)
{
    CComPtr<IKMProfilePropertyValues> values;
    CComBSTR type;
    LONG fitting = 0;
    KM_TRY(pSection->GetEffectiveRestriction(CComBSTR(name), &values));
    KM_TRY(values->GetRestrictionType(&type));
    // A list has no minimum or maximum to clamp to, so its nearest entry is taken. If no entry
    // qualifies, the result is 0 and that is what gets written.
    if (IsEqualString(type, KMTRestrictionType::List))
    {
        CComPtr<IKMVariantList> list;
        KM_TRY(values->GetValueList(&list));
        fitting = FindNearestListValue(list, source);
    }
    else
        KM_TRY(FitToRange(values, source, &fitting));
    return pSection->SetValue(CComBSTR(name), CComVariant(fitting));
}

void WriteProperty(const CProfileWrapper& profile, const wchar_t* name, LONG value)
{
    // Failures are not reported. A caller that needs to know whether the value was taken has to
    // read it back.
    CComPtr<IKMProfilePropertyContainer> section;
    if (SUCCEEDED(GetSection(profile, name, 0, &section)))
        section->SetValue(CComBSTR(name), CComVariant(value));
}

// MPEG for a disc, which allows only a few sizes.
bool IsGenericDiscProfile(const CProfileWrapper& profile)
{
    if (!profile.HasGenericProfile() || !profile.GetTargetFormat().isMpegVideo)
        return false;
    const KDxStreamTypes kind = profile.GetKDxStreamType();
    // Anything but plain MPEG-1 and MPEG-2 counts as a disc, including the DVD that
    // GetKDxStreamType falls back to for an unknown encoding.
    return kind != KDX_TYPE_MPEG1 && kind != KDX_TYPE_MPEG2;
}
} // namespace

// ---------------------------------------------------------------------------------------------------------- picture
LONG CProfileWrapper::GetWidth() const
{
    return ReadValue<LONG>(*this, Video::Width, 0, 0, &RealTime::GetResolutionX, &MPEG::GetTargetWidth,
                           &WMV::GetResolutionX, &WindowsMedia::GetResolutionX, &Kavo::GetResolutionX,
                           &FLV::GetResolutionX);
}

LONG CProfileWrapper::GetHeight() const
{
    return ReadValue<LONG>(*this, Video::Height, 0, 0, &RealTime::GetResolutionY, &MPEG::GetTargetHeight,
                           &WMV::GetResolutionY, &WindowsMedia::GetResolutionY, &Kavo::GetResolutionY,
                           &FLV::GetResolutionY);
}

HRESULT CProfileWrapper::GetFrameRate(double* pRate) const
{
    if (m_pGenericProfile)
        return ReadProperty(*this, Video::FrameRate, 0, pRate);
    const HRESULT hr = ReadField(m_pTypedProfile.p, pRate, &Kavo::GetFrameRate, &RealTime::GetVideoFrameRate);
    // For a typed profile with neither getter S_FALSE becomes success and the rate isn't written,
    // so the caller should set a start value.
    return FAILED(hr) ? hr : S_OK;
}

LONGLONG CProfileWrapper::GetAvgTimePerFrame() const
{
    double rate = ReadValue(*this, Video::FrameRate, 0, 0.0, &RealTime::GetVideoFrameRate, &WMV::GetFrameRate,
                            &WindowsMedia::GetFrameRate, &Kavo::GetFrameRate, &FLV::GetFrameRate);
    CComBSTR format;
    // An MPEG profile has no rate, only a TV format, so the rate is derived from that and replaces
    // the one read above.
    if (!m_pGenericProfile && ReadField(m_pTypedProfile.p, &format, &MPEG::GetVideoFormat) != S_FALSE)
        rate = IsEqualString(format, L"KDX_FORMAT_NTSC") ? 29.97 : 25.0;
    // The duration is in units of 100 ns: 25 frames per second give 400000, and 29.97 give 333667.
    // A rate of 0 gives infinity, which fails the test below and returns 0; without that test the
    // cast would be undefined.
    const double duration = 10'000'000 / rate;
    return std::abs(duration) < 9e18 ? static_cast<LONGLONG>(duration) : 0;
}

HRESULT CProfileWrapper::GetAspectRatio(LONG* pX, LONG* pY) const
{
    KM_OUT(pX);
    KM_OUT(pY);
    *pX = *pY = 0;
    if (m_pGenericProfile)
        return ReadNumbers(*this, {{Video::AspectRatioX, pX}, {Video::AspectRatioY, pY}});
    if (!m_pTypedProfile)
        return E_FAIL;

    CComBSTR text;
    // S_FALSE means that this is no MPEG profile and the search goes on. Any other result ends it,
    // with 0:0 for a text that is neither 4:3 nor 16:9.
    if (const HRESULT hr = ReadField(m_pTypedProfile.p, &text, &MPEG::GetAspectRatio); hr != S_FALSE)
    {
        if (IsEqualString(text, L"KDX_ASPECT_RATIO_4_3"))
            *pX = 4, *pY = 3;
        else if (IsEqualString(text, L"KDX_ASPECT_RATIO_16_9"))
            *pX = 16, *pY = 9;
        return hr;
    }
    if (const CComQIPtr<Kavo> kavo(m_pTypedProfile); kavo)
    {
        KM_TRY(kavo->GetAspectRatioX(pX));
        return kavo->GetAspectRatioY(pY);
    }
    CComPtr<VideoExtension> extension;
    KM_TRY(GetExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_VIDEO, &extension));
    KM_TRY(extension->GetAspectRatioFlag(&text));
    // The ratio in the extension counts only when it is forced; otherwise 0:0 is returned with
    // success.
    if (!IsEqualString(text, L"Force"))
        return S_OK;
    KM_TRY(extension->GetAspectRatioX(pX));
    return extension->GetAspectRatioY(pY);
}

KaFramerateConversionMethod CProfileWrapper::GetFramerateConversion() const
{
    const CComBSTR method = ReadMethod(*this, Video::FramerateConversion, &VideoExtension::GetFramerateConvertorMethod);
    // A typed profile always gets a conversion, standard unless it says "Interpolate". Only a
    // generic profile, or none at all, can end with KaFramerate_None.
    if (!m_pGenericProfile && m_pTypedProfile)
        return IsEqualString(method, L"Interpolate") ? KaFramerate_Interpolate : KaFramerate_Standard;
    return LookupOr(method, KaFramerate_None);
}

KaFramePlacement CProfileWrapper::GetFramePlacement() const
{
    return LookupOr(ReadMethod(*this, Video::FramePlacement, &VideoExtension::GetResizerFramePlacement),
                    KaPlacement_Letterbox);
}

KaResizeMethod CProfileWrapper::GetResizeMethod() const
{
    return LookupOr(ReadMethod(*this, Video::Resizing, &VideoExtension::GetResizerMethod), KaResize_Bilinear);
}

HRESULT CProfileWrapper::GetColorCorrection(LONG* pContrast, LONG* pLuminance, LONG* pSaturation) const
{
    if (m_pGenericProfile)
        return ReadNumbers(
            *this, {{Video::Contrast, pContrast}, {Video::Luminance, pLuminance}, {Video::Saturation, pSaturation}});
    // Without a profile this succeeds and writes nothing, so callers should preset neutral values.
    if (!m_pTypedProfile)
        return S_OK;
    CComPtr<IKMTranscoderProfileExtensionColorCorrection> extension;
    KM_TRY(GetExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_COLORCORRECTION, &extension));
    // These write straight to the outputs, so a failure halfway leaves the earlier ones changed,
    // whereas the generic way reads everything first.
    KM_TRY(extension->GetContrast(pContrast));
    KM_TRY(extension->GetLuminance(pLuminance));
    return extension->GetSaturation(pSaturation);
}

HRESULT CProfileWrapper::GetDenoiseStrength(LONG* pStrength) const
{
    if (m_pGenericProfile)
        return ReadProperty(*this, Video::DenoiseStrength, 0, pStrength);
    return m_pTypedProfile ? ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_DENOISE,
                                           &IKMTranscoderProfileExtensionDenoise::GetStrength, pStrength)
                           : S_OK;
}

LONG CProfileWrapper::GetAisrModel() const
{
    const CComBSTR model = ReadText(*this, Video::AisrModel, 0);
    // 0 stands for no model, and is also the answer for an unknown name or a typed profile.
    return IsEqualString(model, KMTAisrModel::Upconv7) ? 1 : IsEqualString(model, KMTAisrModel::Espcn) ? 2 : 0;
}

bool CProfileWrapper::GetAisrHwa() const
{
    return ReadSwitch(*this, Video::AisrHwa);
}

bool CProfileWrapper::GetAisrHwaEngine() const
{
    return ReadSwitch(*this, Video::AisrHwaEngine);
}

LUID CProfileWrapper::GetAisrLuid() const
{
    LUID adapter{};
    CComVariant low, high;
    // Without the low part the whole LUID stays zero. If only the high part is missing, the low
    // part is still returned.
    if (!m_pGenericProfile || FAILED(ReadProperty(*this, Video::AisrLuidLow, 0, low)))
        return adapter;
    adapter.LowPart = low.ulVal;
    if (SUCCEEDED(ReadProperty(*this, Video::AisrLuidHigh, 0, high)))
        adapter.HighPart = high.lVal;
    return adapter;
}

// --------------------------------------------------------------------------------------------------------- encoding
LONG CProfileWrapper::GetVideoBitrateMode() const
{
    // More than one pass outranks the mode that the profile names, and gives the same code as
    // "2_pass" of a typed profile.
    if (m_pGenericProfile && GetEncodingPass() > 1)
        return 3;
    static constexpr struct
    {
        const wchar_t* name;
        LONG mode;
    } modes[] = {
        {KMTBitrateMode::Constant, 2}, {KMTBitrateMode::Variable, 1}, {L"cbr", 2}, {L"vbr", 1}, {L"2_pass", 3}};
    const CComBSTR name = ReadText(*this, Video::BitrateMode, 0, &Kavo::GetRateControl);
    const auto found = std::ranges::find_if(modes, [&](const auto& mode) { return IsEqualString(mode.name, name); });
    return found == std::end(modes) ? 0 : found->mode;
}

bool CProfileWrapper::IsVideoBitrateVariable() const
{
    if (!m_pGenericProfile)
        return IsTypedBitrateVariable(m_pTypedProfile);
    const CComBSTR mode = ReadText(*this, Video::BitrateMode, 0);
    // An average bitrate counts as variable here, but IsVideoBitrateConstant rules out only
    // Variable. For a generic profile with Average both methods return true, so one can't be
    // replaced by the negation of the other.
    return IsEqualString(mode, KMTBitrateMode::Variable) || IsEqualString(mode, KMTBitrateMode::Average);
}

bool CProfileWrapper::IsVideoBitrateConstant() const
{
    return m_pGenericProfile ? !IsEqualString(ReadText(*this, Video::BitrateMode, 0), KMTBitrateMode::Variable)
                             : !IsTypedBitrateVariable(m_pTypedProfile);
}

LONG CProfileWrapper::GetVideoBitrate() const
{
    return ReadValue<LONG>(*this, Video::Bitrate, 0, 0, &RealTime::GetVideoBitrate, &MPEG::GetAvgVideoBitrate,
                           &WMV::GetVideoBitrate, &WindowsMedia::GetVideoBitrate, &Kavo::GetVideoBitrate,
                           &FLV::GetVideoBitrate, &MP3::GetBitrate);
}

LONG CProfileWrapper::GetMaxBitrate() const
{
    return ReadValue<LONG>(*this, Video::MaxBitrate, 0, 0, &MPEG::GetMaxVideoBitrate);
}

double CProfileWrapper::GetEncodingQuality() const
{
    return ReadValue(*this, Video::EncodingQuality, 0, 1.0, &WindowsMedia::GetVideoQuality, &WMV::GetQuality);
}

LONG CProfileWrapper::GetMinGopSize() const
{
    return ReadValue<LONG>(*this, Video::MinGopSize, 0, 1);
}

LONG CProfileWrapper::GetMaxGopSize() const
{
    // The fallback is 15 for a realtime profile and 1 for others; an MPEG profile gives its own
    // GOP length.
    return ReadValue<LONG>(*this, Video::MaxGopSize, 0, !m_pGenericProfile && IsRealtimeProfile() ? 15 : 1,
                           &MPEG::GetGopLength);
}

LONG CProfileWrapper::GetMaxConsecutiveBFrames() const
{
    if (m_pGenericProfile)
        return ReadValue<LONG>(*this, Video::MaxConsecutiveBFrames, 0, 0);
    // This is the distance from one reference frame to the next, so the B-frames between them are
    // one fewer: a distance of 3 gives 2, and 1 gives none.
    LONG referenceDistance = IsRealtimeProfile() ? 3 : 1;
    ReadField(m_pTypedProfile.p, &referenceDistance, &MPEG::GetFrameDistance);
    return static_cast<LONG>(LONGLONG(referenceDistance) - 1);
}

LONG CProfileWrapper::GetMaxReferenceFrames() const
{
    LONG frames = 0;
    if (m_pGenericProfile || !m_pTypedProfile)
        return ReadValue<LONG>(*this, Video::MaxReferenceFrames, 0, 0);
    CComBSTR codec;
    // The codec decides which extension holds the number. Anything but "hevc", even a codec that
    // couldn't be read, asks the AVC one, and frames stays 0 if that has no answer.
    GetKdVideoCodecName(&codec);
    if (IsEqualString(codec, L"hevc"))
        ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC,
                      &IKMTranscoderProfileExtensionKavoDigitalHEVC::GetMaxReferenceFrames, &frames);
    else
        ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC,
                      &IKMTranscoderProfileExtensionKavoDigitalAVC::GetMaxReferenceFrames, &frames);
    return frames;
}

LONG CProfileWrapper::GetThreads() const
{
    return ReadValue<LONG>(*this, Video::Threads, 0, 0);
}

GraphBuilders::WmEncodingBitrateMode CProfileWrapper::GetWmVideoBitrateMode() const
{
    return LookupOr(
        ReadText(*this, Video::BitrateMode, 0, &WindowsMedia::GetVideoBitrateMode, &WMV::GetVideoBitrateMode),
        GraphBuilders::cbr);
}

std::wstring CProfileWrapper::GetWmVideoEncoding() const
{
    // Starts as true, so the main profile is chosen only when a WMV profile turns the advanced
    // codec off. An encoding that is stored by name outranks both.
    VARIANT_BOOL advanced = VARIANT_TRUE;
    if (!m_pGenericProfile)
        ReadField(m_pTypedProfile.p, &advanced, &WMV::GetUseAdvanceCodec);
    const CComBSTR encoding = ReadText(*this, Video::Encoding, 0);
    if (encoding)
        return encoding.Text();
    return advanced ? KMTVideoEncoding::Wmv9AdvancedProfile : KMTVideoEncoding::Wmv9MainProfile;
}

// ------------------------------------------------------------------------------------------------- the picture's size
HRESULT CProfileWrapper::UseOwnCopy()
{
    if (!m_pGenericProfile)
    {
        CComPtr<IKMTranscoderProfile> pClone;
        KM_TRY(m_pTypedProfile ? m_pTypedProfile->CloneProfile(&pClone) : S_OK);
        // Replaced only after cloning has succeeded, so a failure keeps the old profile. Without
        // any profile this is a success that changes nothing.
        m_pTypedProfile = pClone;
        return S_OK;
    }
    CComBSTR xml;
    CComPtr<IKMProfileFactoryGeneric> pFactory;
    CComPtr<IKMTranscoderProfileGeneric> pCopy;
    // A generic profile is copied by way of its XML text: saved, then built anew by a factory. The
    // member changes only after the last step.
    KM_TRY(m_pGenericProfile->SaveToXml(&xml));
    KM_TRY(pFactory.CoCreateInstance(CLSID_KMProfileFactoryGeneric));
    KM_TRY(pFactory->CreateProfileFromXml(xml, &pCopy));
    m_pGenericProfile = pCopy;
    return S_OK;
}

// Scales the source down to what the profile can hold and keeps its shape. For a largest size of
// 1920x1080, a source of 3840x1600 is 2 times too wide and 1.48 times too high; the larger factor
// wins and 1920x800 is set. A smaller source isn't enlarged, as the excess never falls below 1.
HRESULT CProfileWrapper::FitSize(LONG sourceWidth, LONG sourceHeight, double* pExcess)
{
    const auto fit = [&](LONG width, LONG height) -> HRESULT {
        if (m_pGenericProfile)
            return FitResolutionToSource(width, height);
        SetWidth(width);
        SetHeight(height);
        NormalizeTypedProfileResolution(m_pTypedProfile);
        return S_OK;
    };
    // Discs have a few sizes, and pixels to fit.
    constexpr LONG farTooLarge = 30'000;
    double excess = 1;
    if (!IsMpegVideo() || CanMpegHaveSquarePixels(GetKDxStreamType()))
    {
        // Asks for far too much so that the profile falls back to its largest size, which is then
        // read back. This overwrites the size in the profile, so the second fit below must follow.
        KM_TRY(fit(farTooLarge, farTooLarge));
        excess = std::max(
            {excess, static_cast<double>(sourceWidth) / GetWidth(), static_cast<double>(sourceHeight) / GetHeight()});
    }
    if (pExcess)
        *pExcess = excess;
    return fit(std::lround(sourceWidth / excess), std::lround(sourceHeight / excess));
}

HRESULT CProfileWrapper::SetResolutionFromTimeline(IKaTimeline* pTimeline)
{
    if (!pTimeline)
        return E_POINTER;
    LONG count = 0;
    KM_TRY(pTimeline->get_GroupsCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKaTimelineGroup> pGroup;
        KaTimelineOutputFormat format{};
        KM_TRY(pTimeline->GetGroup(i, &pGroup));
        KM_TRY(pGroup->get_OutputFormat(&format));
        // Only the first video group counts: every path after this line leaves the loop.
        if (format.kind != KaTimelineGroup_Video)
            continue;
        if (HasSquarePixels() && (!GetWidth() || !GetHeight())) // one side alone would change the shape
            return FitSize(format.width, format.height);
        double excess = 1; // sound formats have no size
        if (m_pGenericProfile && !GetWidth() && !GetHeight() &&
            SUCCEEDED(FitSize(format.width, format.height, &excess)))
        {
            // The fitted size stays if the source was too large or the target is a disc. Otherwise
            // the zeros undo it and the setters below write the exact source size, say 1000
            // instead of a stepped 992.
            if (excess > 1 || IsGenericDiscProfile(*this))
                return S_OK;
            // A size between the profile's steps is written all the same, but the profile can't hold it.
            WriteProperty(*this, Video::Width, 0);
            WriteProperty(*this, Video::Height, 0);
        }
        // A side that is already set is kept as the wish, the other comes from the source, and
        // both are moved to values that the disc allows.
        if (IsGenericDiscProfile(*this) && (!GetWidth() || !GetHeight()))
            return FitResolutionToSource(GetWidth() ? GetWidth() : format.width,
                                         GetHeight() ? GetHeight() : format.height);
        // Each side is filled in only if it is missing, so a size chosen in the profile outranks
        // the source.
        if (!GetWidth())
            SetWidth(format.width);
        if (!GetHeight())
            SetHeight(format.height);
        break;
    }
    return S_OK;
}

LONG CProfileWrapper::SetWidth(LONG width)
{
    // The result is 0 only when a typed profile has no setter that takes the width. For a generic
    // profile the width comes back whether or not it was stored.
    if (m_pGenericProfile)
        WriteProperty(*this, Video::Width, width);
    else if (m_pTypedProfile && !WriteField(m_pTypedProfile.p, width, &RealTime::SetResolutionX, &MPEG::SetTargetWidth,
                                            &WMV::SetResolutionX, &WindowsMedia::SetResolutionX, &Kavo::SetResolutionX,
                                            &FLV::SetResolutionX))
        return 0;
    return width;
}

LONG CProfileWrapper::SetHeight(LONG height)
{
    if (m_pGenericProfile)
        WriteProperty(*this, Video::Height, height);
    else if (m_pTypedProfile && !WriteField(m_pTypedProfile.p, height, &RealTime::SetResolutionY,
                                            &MPEG::SetTargetHeight, &WMV::SetResolutionY, &WindowsMedia::SetResolutionY,
                                            &Kavo::SetResolutionY, &FLV::SetResolutionY))
        return 0;
    return height;
}

HRESULT CProfileWrapper::FitResolutionToSource(LONG sourceWidth, LONG sourceHeight)
{
    if (!m_pGenericProfile)
        return E_POINTER;
    CComPtr<IKMProfilePropertyContainer> section;
    // The section found for the width serves the height too. Each side is fitted by itself, which
    // can change the shape, so FitSize scales both before it comes here.
    KM_TRY(GetSection(*this, Video::Width, 0, &section));
    KM_TRY(FitProperty(section, Video::Width, sourceWidth));
    return FitProperty(section, Video::Height, sourceHeight);
}

LONG FindNearestListValue(IKMVariantList* pList, LONG target)
{
    LONG count = 0, nearest = 0;
    // Entries this far away or farther are never chosen. The result is then 0, as for a null or
    // empty list.
    LONGLONG distance = 100'000;
    if (pList)
        pList->GetCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        CComVariant item;
        LONG value = 0;
        // Entries that can't be read, aren't numbers or are 0 are passed over, so a result of 0
        // always means that nothing was found.
        if (FAILED(pList->GetItem(i, &item)) || FAILED(VariantCopyTo(item, &value)) || !value)
            continue;
        const LONGLONG away = std::abs(LONGLONG(target) - value);
        // On a tie the earlier entry stays: for 712, a list of 720 and 704 gives 720.
        if (away < distance)
        {
            distance = away;
            nearest = value;
        }
    }
    return nearest;
}
