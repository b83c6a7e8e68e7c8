// The settings of the encoder's components: size, rate control, coding tools, sound, acceleration; and the files that
// they leave.
#include "KMTTranscoder/GraphBuilders/EncoderSetup/KDApplyProfile.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDAcceleration.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/PixelAspect.h"
#include "KMTTranscoder/ProfileSchema/ProfileReading.h"

#include <algorithm>

namespace KDHelper
{
namespace
{
namespace Video = KMTVideoProperty;
using ASP = IKMTranscoderProfileExtensionKavoDigitalASP;
using AVC = IKMTranscoderProfileExtensionKavoDigitalAVC;
using HEVC = IKMTranscoderProfileExtensionKavoDigitalHEVC;

// The only profile type for which WriteSoftwareSwitch writes anything.
constexpr GUID ProfileWithSoftwareSwitch = KMTContainer::Mp4Avc;

// 1 worst, 6 best.
int GetQualityLevel(double quality)
{
    // Upper ends of levels 1 to 5, each belonging to its level. A quality of 0.5 passes 0.17 and
    // 0.34 and stops at 0.51, index 2, so it gives level 3. Above 0.85 nothing is found, the index
    // is 5 and the level 6. The list must stay in rising order.
    constexpr double limits[] = {0.17, 0.34, 0.51, 0.68, 0.85};
    const auto limit = std::ranges::find_if(limits, [=](double highest) { return quality <= highest; });
    return static_cast<int>(limit - limits) + 1;
}

// A coding tool: its key in the encoder's settings, the property of generic profiles, and the getter of a typed
// profile's extension. What has no getter is sent for generic profiles only.
template <class Extension> struct CodingTool
{
    const char* key;
    const wchar_t* property;
    HRESULT (Extension::*getter)(VARIANT_BOOL*) = nullptr;
    // A switch is written as 0 or 1, a number as it was read.
    bool isSwitch = true; // else a number
};
// Used for mpeg4 and h263 alike. The last four entries have no getter, so with a typed profile
// their keys aren't written and the encoder's profile keeps what it had.
constexpr CodingTool<ASP> AspTools[] = {
    {"mpeg4.features.4mv", Video::FourMotionVectors, &ASP::GetFourMotionVectors},
    {"mpeg4.features.unrestricted_motion_vectors", Video::UnrestrictedMotionVectors,
     &ASP::GetUnrestrictedMotionVectors},
    {"mpeg4.features.bi_prediction", Video::BiPrediction, &ASP::GetBidirectionalPrediction},
    {"mpeg4.features.quarter_pixel", Video::QuarterPixel, &ASP::GetQuarterPixel},
    {"mpeg4.mpeg_quantization", Video::MpegQuantization},
    {"mpeg4.features.global_motion_compensation", Video::GlobalMotionCompensation},
    {"mpeg4.psychovisual_flags.picture", Video::PsychoVisualPicture},
    {"mpeg4.psychovisual_flags.macroblock", Video::PsychoVisualMacroBlock},
};
// The deblocking strength is a number: a 3 must arrive as 3, while a switch read as VARIANT_TRUE,
// which is -1, arrives as 1. Its getter is spelled out as null only to reach the last member.
constexpr CodingTool<AVC> AvcTools[] = {
    {"avc.features.bi_prediction", Video::BiPrediction, &AVC::GetBidirectionalPrediction},
    {"avc.features.deblocking", Video::Deblocking, &AVC::GetDeblocking},
    {"avc.features.cabac", Video::Cabac, &AVC::GetCABAC},
    {"avc.features.weighted_prediction", Video::WeightedPrediction, &AVC::GetWeightedPrediction},
    {"avc.features.EightEightTransform", Video::EightTransformation, &AVC::GetEightTransform},
    {"avc.deblocking_strength", Video::DeblockingStrength, nullptr, false},
    {"avc.psychovisual_flags.picture_level", Video::PsychoVisualPicture},
    {"avc.psychovisual_flags.macroblock_level", Video::PsychoVisualMacroBlock},
};
constexpr CodingTool<HEVC> HevcTools[] = {
    {"hevc.features.bi_prediction", Video::BiPrediction, &HEVC::GetBidirectionalPrediction},
    {"hevc.features.deblocking", Video::Deblocking, &HEVC::GetDeblocking},
    {"hevc.features.weighted_prediction", Video::WeightedPrediction, &HEVC::GetWeightedPrediction},
    {"hevc.deblocking_strength", Video::DeblockingStrength, nullptr, false},
};

// Writes the coding tools of one codec family.
class CodecWriter
{
public:
    // The group is looked up once, from the codec's name, and serves nearly all writes of this
    // object. The profile wrapper and the encoder's profile are borrowed and have to outlive it.
    CodecWriter(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec)
        : m_profileWrapper(profileWrapper), m_pKDProfile(pKDProfile), m_group(pKDProfile, "video.encoder.name", codec)
    {
        CComPtr<IKMTranscoderProfileGeneric> pGenericProfile;
        profileWrapper.GetGenericProfile(&pGenericProfile);
        // Decides how the tools are read: by property from a generic profile, by getter from a
        // typed one.
        m_isGeneric = pGenericProfile != nullptr;
    }

    // After a failure the rest is off.
    template <class Extension, size_t Count>
    void WriteTools(const CodingTool<Extension> (&tools)[Count], const wchar_t* extensionKey, HRESULT& hr) const
    {
        CComPtr<Extension> pExtension;
        // The extension is fetched once for the whole table. A typed profile that isn't one of
        // this encoder gets none, which is no failure: its tools with a getter are written as off.
        if (SUCCEEDED(hr) && !m_isGeneric && m_profileWrapper.IsKdProfile())
            hr = ProfileReading::GetExtension(m_profileWrapper.GetOldProfile(), extensionKey, &pExtension);
        for (const CodingTool<Extension>& tool : tools)
        {
            // Starts at 0 for each tool. Once hr has failed nothing more is read, so the remaining
            // tools are written with 0 instead of a value left from the one before.
            LONG value = 0;
            if (SUCCEEDED(hr) && m_isGeneric)
                hr = ProfileReading::ReadProperty(m_profileWrapper, tool.property, 0, &value);
            else if (SUCCEEDED(hr) && pExtension && tool.getter)
            {
                VARIANT_BOOL isOn = VARIANT_FALSE;
                hr = (pExtension->*tool.getter)(&isOn);
                value = isOn;
            }
            // Leaves out what a typed profile can't express, so that the missing getter isn't
            // mistaken for a tool switched off.
            if (m_isGeneric || tool.getter)
                SetParamInt(m_pKDProfile, tool.isSwitch ? value != 0 : value, tool.key, m_group);
        }
    }
    void WriteReferenceFrames(const std::string& family) const
    {
        // Written for typed profiles too, unlike the group of pictures below.
        WriteUInt(family + ".max_reference_frames", m_profileWrapper.GetMaxReferenceFrames());
    }
    void WriteGroupOfPictures(const std::string& family) const
    {
        // A typed profile leaves these keys alone, so the values already in the encoder's profile
        // stay in force.
        if (!m_isGeneric)
            return;
        WriteUInt(family + ".max_gop_size", m_profileWrapper.GetMaxGopSize());
        WriteUInt(family + ".min_gop_size", m_profileWrapper.GetMinGopSize());
        WriteUInt(family + ".max_consecutive_b_frames", m_profileWrapper.GetMaxConsecutiveBFrames());
        WriteUInt(family + ".system.number_threads", m_profileWrapper.GetThreads());
    }
    void WriteQuality(const std::string& family) const
    {
        if (m_isGeneric)
            SetParamInt(m_pKDProfile, GetQualityLevel(m_profileWrapper.GetEncodingQuality()),
                        (family + ".quality").c_str(), m_group);
    }
    // One profile may use Intel's hardware without being told how.
    void WriteSoftwareSwitch() const
    {
        if (m_profileWrapper.GetKdProfileType() != ProfileWithSoftwareSwitch)
            return;
        std::wstring name;
        // The result isn't looked at: whatever name comes out, only the exact Intel one writes 0,
        // and everything else forces software with 1. The key goes to a fixed group, not to the
        // one chosen by codec.
        AccelerationValueToName(m_profileWrapper.GetHardwareAcceleration(), name);
        SetParamInt(m_pKDProfile, name != L"INTEL MSDK", "avc.features.forceSoftware", "avcenc.0");
    }
    void WriteFourCC(HRESULT& hr) const
    {
        CComBSTR text;
        if (SUCCEEDED(hr))
            hr = m_profileWrapper.GetFourCC(&text);
        const std::string code = ToParamText(text);
        // Both lengths are checked, because the narrow text is indexed below and a character may
        // not convert to exactly one byte. The first letter lands in the lowest byte: "XVID"
        // becomes 0x44495658. A text of another length writes nothing.
        if (text.Length() == 4 && code.size() == 4)
            SetParamUInt(m_pKDProfile, MAKEFOURCC(code[0], code[1], code[2], code[3]), "mpeg4.customfourcc", m_group);
    }

private:
    void WriteUInt(const std::string& key, LONG value) const
    {
        SetParamUInt(m_pKDProfile, static_cast<unsigned>(value), key.c_str(), m_group);
    }

    const CProfileWrapper& m_profileWrapper;
    IUnknown* m_pKDProfile;
    ParamGroup m_group;
    bool m_isGeneric;
};

void DeleteTwoPassFile(IUnknown* pObject, const char* codecKey, const char* encoderKey, unsigned stream)
{
    const int index = static_cast<int>(stream);
    // The parameters that the encoder ran with tell the way to the file: the stream's codec, then
    // the codec's group for this stream, then the path in it.
    const CComBSTR codec = GetParamStringAt(pObject, codecKey, index, "filtergraph");
    const CComBSTR path =
        GetParamString(pObject, "rate_control.temporary_two_pass_file", ParamGroup(pObject, encoderKey, codec, index));
    // No path means that the stream left no such file. The result of the deletion is ignored, so a
    // file that is already gone doesn't matter.
    if (path.Length())
        DeleteFileW(path);
}
} // namespace

void ApplyFrameRate(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec, HRESULT& hr)
{
    // Stands when an earlier step has failed: the profile isn't asked then, and 25 frames are
    // written as 2500 over 100.
    double frameRate = 25.0;
    if (SUCCEEDED(hr))
        hr = profileWrapper.GetFrameRate(&frameRate);
    // 0 is the source's rate, and so is one that makes no sense.
    const bool isUsable = frameRate > 0.0 && frameRate < 1e6;
    const ParamGroup group(pKDProfile, "video.framerate.name", codec);
    // The rate is a fraction with a fixed divisor of 100, so it keeps two decimals: 29.97 becomes
    // 2997 over 100, and 23.976 is rounded to 2398. With rates below a million the product fits an
    // unsigned value. A rate that isn't a number fails both comparisons above and is written as 0.
    // ApplyVideoBitrate reads both keys back.
    SetParamUInt(pKDProfile, 100, "video.time.increment", group);
    SetParamUInt(pKDProfile, isUsable ? static_cast<unsigned>(frameRate * 100 + 0.5) : 0, "video.time.resolution",
                 group);
}

void ApplyCodecSettings(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec, HRESULT& hr)
{
    const CodecWriter writer(profileWrapper, pKDProfile, codec);
    // The names are compared exactly, with case. An unknown codec gets no tools and no error, only
    // the four-character code at the end.
    const std::wstring name = codec.Text();
    if (name == L"mpeg4" || name == L"h263")
    {
        writer.WriteTools(AspTools, KMT_PROFILEEXTENSION_KAVODIGITAL_ASP, hr);
        writer.WriteGroupOfPictures("mpeg4");
        writer.WriteQuality("mpeg4");
    }
    else if (name == L"avc")
    {
        // Tools first: this is the call that can change hr, while the writers after it take their
        // values from the wrapper and report nothing.
        writer.WriteTools(AvcTools, KMT_PROFILEEXTENSION_KAVODIGITAL_AVC, hr);
        writer.WriteReferenceFrames("avc");
        writer.WriteGroupOfPictures("avc");
        writer.WriteQuality("avc");
        writer.WriteSoftwareSwitch();
    }
    else if (name == L"hevc")
    {
        writer.WriteTools(HevcTools, KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC, hr);
        writer.WriteReferenceFrames("hevc");
        writer.WriteGroupOfPictures("hevc");
        writer.WriteQuality("hevc");
    }
    else if (name == L"mjpg")
        writer.WriteQuality("mjpg");
    writer.WriteFourCC(hr);
}

HRESULT ApplyVideoSize(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                       int streamIndex)
{
    if (!pKDProfile)
        return E_POINTER;
    // A 0 on either side is passed on and means that the size isn't known here; it changes how the
    // aspect is written below.
    const DWORD width = static_cast<DWORD>(profileWrapper.GetWidth());
    const DWORD height = static_cast<DWORD>(profileWrapper.GetHeight());
    const ParamGroup group(pKDProfile, "video.resize.name", codec, streamIndex);
    SetParamUInt(pKDProfile, width, "video.size.width", group);
    SetParamUInt(pKDProfile, height, "video.size.height", group);
    SetParamUInt(pKDProfile, profileWrapper.GetResizeMethod(), "video.resizer.method", group);
    SetParamUInt(pKDProfile, profileWrapper.GetFramePlacement(), "video.resizer.placement", group);
    LONG displayX = 0, displayY = 0;
    // The result is kept for the return and doesn't stop the step. Without two positive sides the
    // ratio counts as not given, and only the two type keys are written for it.
    const HRESULT hr = profileWrapper.GetAspectRatio(&displayX, &displayY);
    const bool isGiven = displayX > 0 && displayY > 0;
    if (isGiven)
    {
        // The profile states the shape of the whole picture, the encoder takes that of one pixel.
        // For 720 x 576 shown at 4:3 it is (4 * 576) : (3 * 720), or 16:15.
        DWORD pixelX = 0, pixelY = 0;
        DisplayToPixelAspect(width, height, static_cast<DWORD>(displayX), static_cast<DWORD>(displayY), &pixelX,
                             &pixelY);
        SetParamUInt(pKDProfile, pixelX, "video.par.width", group);
        SetParamUInt(pKDProfile, pixelY, "video.par.height", group);
        if (!width || !height)
        {
            // Only the encoder knows the size that the picture will have.
            SetParamUInt(pKDProfile, static_cast<unsigned>(displayX), "video.dar.width", group);
            SetParamUInt(pKDProfile, static_cast<unsigned>(displayY), "video.dar.height", group);
        }
    }
    // Written in every case, so that types from an earlier use of the profile can't contradict the
    // ratio written now. They apply to the whole profile and have no group.
    SetParamInt(pKDProfile, isGiven ? 0 : 2, "video.par.calc.type", nullptr);
    SetParamInt(pKDProfile, isGiven ? 2 : 1, "video.dar.calc.type", nullptr);
    return hr;
}

HRESULT ApplyAisr(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec, int streamIndex)
{
    if (!pKDProfile)
        return E_POINTER;
    // The adapter's identifier has 64 bits and is split over two parameters of 32 bits. The cast
    // of the low half may make it negative but keeps its bits.
    const LUID adapter = profileWrapper.GetAisrLuid();
    const ParamGroup group(pKDProfile, "video.aisr.name", codec, streamIndex);
    SetParamUInt(pKDProfile, static_cast<unsigned>(profileWrapper.GetAisrModel()), "aisr.model", group);
    SetParamInt(pKDProfile, profileWrapper.GetAisrHwa(), "aisr.hwa", group);
    SetParamInt(pKDProfile, profileWrapper.GetAisrHwaEngine(), "aisr.hwa_engine", group);
    SetParamInt(pKDProfile, static_cast<int>(adapter.LowPart), "aisr.luid.low", group);
    SetParamInt(pKDProfile, adapter.HighPart, "aisr.luid.high", group);
    return S_OK;
}

HRESULT ApplyVideoBitrate(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                          const int* isInterlacing, int streamIndex)
{
    if (!pKDProfile)
        return E_POINTER;
    const CComQIPtr<IKDProfile> pProfile(pKDProfile);
    // A profile without the interface gives a failure that is returned at the end; the bitrate is
    // written all the same.
    const HRESULT hr = pProfile ? pProfile->SetRateControlMode(profileWrapper.GetVideoBitrateMode()) : E_NOINTERFACE;
    ULONG bitrate = static_cast<ULONG>(profileWrapper.GetVideoBitrate());
    // For avc the profile's bitrate goes through unchanged. Other codecs are held within what the
    // encoder allows for this size, rate and scan, so frame rate and interlacing must have been
    // settled before. The comparison ignores case and takes a null name as another codec.
    if (_wcsicmp(codec ? codec.m_str : L"", L"avc") != 0)
    {
        const CComQIPtr<IKDBitrateLimits> pLimits(pKDProfile);
        const ParamGroup frameRate(pKDProfile, "video.framerate.name", codec, streamIndex);
        ULONG minimum = 0, maximum = 0, unused = 0;
        // When the limits can't be had, the bitrate stays as the profile gives it.
        if (pLimits && SUCCEEDED(pLimits->GetBitrateLimits(profileWrapper.GetWidth(), profileWrapper.GetHeight(),
                                                           GetParamUInt(pKDProfile, "video.time.increment", frameRate),
                                                           GetParamUInt(pKDProfile, "video.time.resolution", frameRate),
                                                           *isInterlacing, &minimum, &maximum, &unused, streamIndex)))
            bitrate = std::min(std::max(bitrate, minimum), maximum);
    }
    SetParamUInt(pKDProfile, bitrate, "video.bitrate",
                 ParamGroup(pKDProfile, "video.encoder.name", codec, streamIndex));
    return hr;
}

void ApplyAudioStream(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, int streamIndex, HRESULT& hr)
{
    // Channel counts and the codes that the encoder has for them: 6 channels are code 4, 8
    // channels code 5. A count that isn't listed, such as 3, is written as code 2, the same as two
    // channels.
    constexpr std::pair<LONG, int> channelCodes[] = {{1, 1}, {2, 2}, {4, 3}, {6, 4}, {8, 5}};
    CComBSTR codec, mode;
    // After a failure in an earlier step or stream neither name is asked for, but everything below
    // is still written, with whatever names are at hand.
    if (SUCCEEDED(hr))
        hr = profileWrapper.GetKdAudioCodecName(&codec, streamIndex);
    if (SUCCEEDED(hr))
        hr = profileWrapper.GetKdAudioCodecMode(&mode, streamIndex);
    SetParamStringAt(pKDProfile, codec, "audio.stream.codec", streamIndex, "filtergraph");
    SetParamStringAt(pKDProfile, mode, "audio.stream.codec.mode", streamIndex, "filtergraph");

    const auto channels =
        std::ranges::find(channelCodes, profileWrapper.GetChannels(streamIndex), &std::pair<LONG, int>::first);
    // The factor becomes a percentage: 1.5 gives 150, with any fraction cut off below. Zero,
    // negative and huge factors, and ones that aren't numbers, are written as 0, because
    // converting them to unsigned could be undefined.
    const double percent = profileWrapper.GetAmpFactor(streamIndex) * 100.0;
    const ParamGroup group(pKDProfile, "audio.encoder.name", codec, streamIndex);
    // Resampling and remixing are switched on for every stream, so that the channel code and the
    // sampling rate below take effect whatever the source has.
    SetParamInt(pKDProfile, 1, "soundproc.resample.enabled", group);
    SetParamInt(pKDProfile, 1, "soundproc.remix.enabled", group);
    SetParamInt(pKDProfile, channels == std::end(channelCodes) ? 2 : channels->second, "soundproc.channels", group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(profileWrapper.GetSampleRate(streamIndex)), "soundproc.samplingrate",
                 group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(profileWrapper.GetAudioBitrate(streamIndex)), "audio.bitrate",
                 group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(profileWrapper.GetBitsPerSample(streamIndex)), "soundproc.bitdepth",
                 group);
    SetParamInt(pKDProfile, profileWrapper.GetUpMixing(streamIndex), "soundproc.upmixmode", group);
    SetParamInt(pKDProfile, profileWrapper.GetDownMixing(streamIndex), "soundproc.downmixmode", group);
    SetParamInt(pKDProfile, 0, "soundproc.float", group);
    SetParamUInt(pKDProfile, percent > 0 && percent < 1e9 ? static_cast<unsigned>(percent) : 0, "soundproc.ampfactor",
                 group);
}

HRESULT ApplyAcceleration(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile)
{
    std::wstring name;
    // A value without a name, or this one name, needs no entry: the encoder's profile stays
    // untouched and the step succeeds.
    if (!AccelerationValueToName(profileWrapper.GetHardwareAcceleration(), name) || name == L"Kavo Digital")
        return S_OK;
    CComPtr<IKDHardwareAcceleration> pAcceleration;
    // Asked for here although SetHWA asks again, so that a missing interface is reported with its
    // own error; SetHWA would turn it into E_POINTER. pKDProfile must not be null, which
    // ApplyProfile has checked.
    const HRESULT hr = pKDProfile->QueryInterface(&pAcceleration);
    return FAILED(hr) ? hr : SetHWA(pKDProfile, CComBSTR(name), CComBSTR(L"1"));
}

HRESULT SetHWA(IUnknown* pKDProfile, BSTR key, BSTR value)
{
    const CComQIPtr<IKDHardwareAcceleration> pAcceleration(pKDProfile);
    // A null profile and one without the interface end the same way.
    if (!pAcceleration)
        return E_POINTER;
    KDHardwareAccelerationValue pair{key, value};
    return pAcceleration->SetValues(1, &pair);
}

HRESULT SetCroppingRectangle(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, LONG top, LONG left,
                             LONG right, LONG bottom)
{
    CComBSTR codec;
    const HRESULT hr = profileWrapper.GetKdVideoCodecName(&codec);
    if (FAILED(hr))
        return hr;
    if (!pKDProfile)
        return E_POINTER;
    // Margins as large as the picture leave nothing of it.
    if (top < 0 || left < 0 || right <= left || bottom <= top)
        return E_INVALIDARG;
    // Reached only with edges that leave at least one pixel each way: left 50 and right 50 were
    // refused above, left 50 and right 51 keep one column. Since no edge is negative, the casts
    // below don't change a value.
    const ParamGroup group(pKDProfile, "video.mediatype.name", codec);
    SetParamUInt(pKDProfile, static_cast<unsigned>(top), "video.crop.rect.top", group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(left), "video.crop.rect.left", group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(right), "video.crop.rect.right", group);
    SetParamUInt(pKDProfile, static_cast<unsigned>(bottom), "video.crop.rect.bottom", group);
    return hr;
}

void DeleteTwoPassFiles(IUnknown* pObject, unsigned videoStreamCount, unsigned audioStreamCount)
{
    if (!pObject)
        return;
    // Video and sound streams are each counted from 0 and have their own keys, so the same number
    // in both loops means different streams.
    for (unsigned i = 0; i < videoStreamCount; ++i)
        DeleteTwoPassFile(pObject, "video.stream.codec", "video.encoder.name", i);
    for (unsigned i = 0; i < audioStreamCount; ++i)
        DeleteTwoPassFile(pObject, "audio.stream.codec", "audio.encoder.name", i);
}
} // namespace KDHelper
