// How a job's profile is written into a profile of the encoder: the order of the steps, and the item's options.
#include "KMTTranscoder/GraphBuilders/EncoderSetup/KDApplyProfile.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/SubtitleFiles.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

namespace KDHelper
{
// --------------------------------------------------------------------------------------------- watermark and subtitles
namespace
{
// The steps of ApplyProfile that take an option of the item. They log in its name.
class OptionSteps
{
public:
    // hr is the running result of ApplyProfile, held by reference: a failure from before keeps
    // both options from being applied, and one from here reaches the steps that follow. The
    // interface pointers are borrowed, so the object must not outlive the call that creates it.
    OptionSteps(IKMTranscoderOptions* pOptions, IUnknown* pKDProfile, HRESULT& hr,
                const KMRuntimeLogger::Location& caller)
        : m_pOptions(pOptions), m_pKDProfile(pKDProfile), m_hr(hr), m_caller(caller)
    {
    }

    // Reads the picture and its place, puts the picture's stream into the object store of the
    // encoder's parameters, and then writes the parameters that refer to it. A failure in reading
    // or storing ends the method before the first parameter is written.
    void ApplyWatermark()
    {
        const auto pOptionWatermark =
            GetEnabledOption(KMT_OPTION_WATERMARK, &IKMTranscoderOptionWatermark::get_Enabled);
        if (!pOptionWatermark)
            return;
        CComPtr<IStream> pFileStream;
        LONG x = 0, y = 0, width = 0, height = 0;
        if (!Check(pOptionWatermark->get_Bitmap(&pFileStream), L"pOptionWatermark->get_Bitmap(&pFileStream)") ||
            !Check(pOptionWatermark->get_Position(&x, &y, &width, &height),
                   L"pOptionWatermark->get_Position(&lPosX, &lPosY, &lWidth, &lHeight)"))
            return;
        const CComPtr<IObjectStore> pObjectStore = GetObjectStore();
        // The encoder finds the picture under the name that the parameter gives.
        const CComBSTR name(L"WatermarkIStream");
        if (!pObjectStore || !Check(pObjectStore->AddObject(name, pFileStream),
                                    L"pObjectStore->AddObject(_bstr_t(L\"WatermarkIStream\"), pFileStream)"))
            return;
        constexpr char group[] = "watermark.0";
        const auto writeEdge = [&](const char* key, LONG value) {
            SetParamUInt(m_pKDProfile, static_cast<unsigned>(value), key, group);
        };
        SetParamString(m_pKDProfile, name, "video.watermark.istream", group);
        SetParamUInt(m_pKDProfile, 2, "video.watermark.source", group);
        SetParamInt(m_pKDProfile, 1, "video.watermark.enabled", group);
        writeEdge("video.watermark.resource.rect.top", y);
        writeEdge("video.watermark.resource.rect.left", x);
        // The option gives a position and a size, the parameters are edges: x = 10 with width =
        // 100 becomes left 10 and right 110. The sum is made in 64 bits, since overflow of two
        // signed LONGs would be undefined.
        writeEdge("video.watermark.resource.rect.bottom", static_cast<LONG>(LONGLONG{y} + height));
        writeEdge("video.watermark.resource.rect.right", static_cast<LONG>(LONGLONG{x} + width));
    }

    void ApplySubtitles()
    {
        const auto pOptionSubtitle =
            GetEnabledOption(KMT_OPTION_SUBTITLE, &IKMTranscoderOptionSubtitle::GetSubtitleEnabled);
        // The store itself isn't used here. Asking for it makes a profile without a parameter set
        // fail, with a log entry, before anything is written.
        if (!pOptionSubtitle || !GetObjectStore())
            return;
        const std::vector<SubtitleFile> files = ReadSubtitleFiles(pOptionSubtitle);
        for (size_t i = 0; i < files.size(); ++i)
        {
            const std::string group = "subtitle." + std::to_string(i);
            // The names are bound by position, so a change in the order of SubtitleFile's members
            // would silently swap values here.
            const auto& [path, begin, end, delay, fromRate, toRate] = files[i];
            SetParamString(m_pKDProfile, path, "video.subtitle.file.name", group.c_str());
            SetParamInt64(m_pKDProfile, begin, "video.subtitle.time.beign", group.c_str()); // as the encoder spells it
            SetParamInt64(m_pKDProfile, end, "video.subtitle.time.end", group.c_str());
            SetParamLong(m_pKDProfile, delay, "video.subtitle.time.delay", group.c_str());
            SetParamDouble(m_pKDProfile, fromRate, "video.subtitle.framerate_convert.from", group.c_str());
            SetParamDouble(m_pKDProfile, toRate, "video.subtitle.framerate_convert.to", group.c_str());
            // Font, switch and count hold for all files and are written once, into the first
            // group. Doing it inside the loop means that an empty list writes nothing, not even
            // the switch. Three files give the groups subtitle.0 to subtitle.2 and a count of 3.
            if (i == 0)
                WriteFont(pOptionSubtitle, files.size());
        }
    }

private:
    // Null when the item doesn't have the option, or it is switched off, or something failed.
    template <class Option>
    CComPtr<Option> GetEnabledOption(const wchar_t* key, HRESULT (Option::*getEnabled)(VARIANT_BOOL*))
    {
        CComVariant value;
        // An item without the option is no error, so m_hr stays as it was. From here on, a value
        // of the wrong type or a failing getter does count as a failure of the whole job.
        if (FAILED(m_pOptions->GetOption(CComBSTR(key), &value)) || FAILED(m_hr))
            return nullptr;
        CComPtr<Option> pOption;
        VARIANT_BOOL isEnabled = VARIANT_FALSE;
        m_hr = CComUtils::CopyVariantToComPointer(&value, &pOption);
        if (SUCCEEDED(m_hr))
            m_hr = (pOption.p->*getEnabled)(&isEnabled);
        return SUCCEEDED(m_hr) && isEnabled ? pOption : nullptr;
    }
    CComPtr<IObjectStore> GetObjectStore()
    {
        // The store is two steps away: the profile gives its parameter set, and that set is asked
        // for the store. Each step is logged by itself, so the log tells which one failed.
        CComPtr<IObjectParamSet> pObjectParamSet;
        CComPtr<IParamSet> pParamSet;
        CComPtr<IObjectStore> pObjectStore;
        if (!Check(m_pKDProfile->QueryInterface(&pObjectParamSet), L"pKDProfile->QueryInterface(&pObjectParamSet)") ||
            !Check(pObjectParamSet->GetParamSet(&pParamSet), L"pObjectParamSet->GetParamSet(&pParamSet)") ||
            !Check(pParamSet.QueryInterface(&pObjectStore), L"pParamSet.QueryInterface(&pObjectStore)"))
            return nullptr;
        return pObjectStore;
    }
    void WriteFont(IKMTranscoderOptionSubtitle* pOptionSubtitle, size_t count)
    {
        constexpr char group[] = "subtitle.0";
        CComBSTR name;
        // These stand when the option has no value of its own. The results of the font getters
        // aren't put into m_hr: a missing colour or size must not fail the job.
        LONG color = 0xFFFFFF, size = 32;
        if (FAILED(pOptionSubtitle->GetFontName(&name)))
            name = L"Arial";
        pOptionSubtitle->GetFontColor(&color);
        pOptionSubtitle->GetFontSize(&size);
        SetParamInt(m_pKDProfile, 1, "video.subtitle.enabled", group);
        SetParamUnsigned(m_pKDProfile, static_cast<unsigned>(count), "video.subtitle.count", group);
        SetParamString(m_pKDProfile, name, "video.subtitle.font.name", group);
        SetParamUInt(m_pKDProfile, static_cast<unsigned>(color), "video.subtitle.font.color", group);
        SetParamUInt(m_pKDProfile, static_cast<unsigned>(size), "video.subtitle.font.size", group);
    }
    bool Check(HRESULT hr, const wchar_t* call)
    {
        // Overwrites the result instead of keeping the first failure. That works because the steps
        // go on only while m_hr is a success and leave at the first check that fails; a new step
        // has to do the same.
        m_hr = KMRuntimeLogger::CheckCall(hr, call, m_caller);
        return SUCCEEDED(m_hr);
    }

    IKMTranscoderOptions* m_pOptions;
    IUnknown* m_pKDProfile;
    HRESULT& m_hr;
    KMRuntimeLogger::Location m_caller;
};
} // namespace

// -------------------------------------------------------------------------------------------------- profile to encoder
HRESULT ApplyProfile(const CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IUnknown* pKDProfile,
                     int videoStreamCount, int audioStreamCount)
{
    if (!pKDProfile)
        return E_POINTER;
    HRESULT hr = S_OK;
    // Whatever the count, only stream 0 is written; the sound below is written for each stream.
    if (videoStreamCount > 0)
    {
        CComBSTR codec;
        // Read first, because the later video steps use the codec's name to find the parameter
        // group that they write to.
        hr = profileWrapper.GetKdVideoCodecName(&codec);
        SetParamStringAt(pKDProfile, codec, "video.stream.codec", 0, "filtergraph");
        // Has to run before ApplyVideoBitrate, which reads the frame rate back from the
        // parameters. It takes hr and also writes after a failure, unlike the four steps below,
        // which are then skipped.
        ApplyFrameRate(profileWrapper, pKDProfile, codec, hr);
        int isInterlacing = 0;
        if (SUCCEEDED(hr))
            hr = ApplyVideoSize(profileWrapper, pKDProfile, codec, 0);
        if (SUCCEEDED(hr))
            hr = ApplyAisr(profileWrapper, pKDProfile, codec, 0);
        // Fills isInterlacing, which the bitrate step needs for its limits, so these two can't
        // change places.
        if (SUCCEEDED(hr))
            hr = ApplySignalType(profileWrapper, pKDProfile, codec, &isInterlacing, 0);
        if (SUCCEEDED(hr))
            hr = ApplyVideoBitrate(profileWrapper, pKDProfile, codec, &isInterlacing, 0);
        ApplyCodecSettings(profileWrapper, pKDProfile, codec, hr);
        if (pOptions)
        {
            // The steps get this function's location, so their log entries appear under
            // ApplyProfile.
            OptionSteps steps(pOptions, pKDProfile, hr, KMRuntimeLogger::Location::current());
            steps.ApplyWatermark();
            steps.ApplySubtitles();
        }
    }
    for (int i = 0; i < audioStreamCount; ++i)
        ApplyAudioStream(profileWrapper, pKDProfile, i, hr);
    // Acceleration comes last and only when everything before it succeeded; otherwise the earlier
    // failure is returned.
    return FAILED(hr) ? hr : ApplyAcceleration(profileWrapper, pKDProfile);
}

// A progressive target is deinterlaced by the profile's method. Another one is coded interlaced, or deinterlaced all
// the same when the encoder can't do that.
HRESULT ApplySignalType(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                        int* isInterlacing, int streamIndex)
{
    HRESULT hr = S_OK;
    const std::wstring call =
        KMRuntimeLogger::FormatString(L"ApplySignalType (&profileWrapper, *pKDProfile, %s, &isInterlacing, %s )",
                                      KMRuntimeLogger::TextOrNull(codec), KMRuntimeLogger::ToLogString(streamIndex));
    KM_LOG(Info, L"%s", call);
    OutputDebugStringW((call + L"\n").c_str());
    KM_HRESULT_SCOPE(&hr);
    if (!pKDProfile)
        hr = E_POINTER;
    KM_CHECK_POINTER(pKDProfile);

    *isInterlacing = 0;
    // The flag was cleared above, so both deinterlacing exits below report 0; only the path to the
    // end sets 1. The pointer must not be null.
    CComBSTR bstrSignalType;
    KaDeinterlaceMethod eDeinterlaceMethod = KaDeinterlace_Blend;
    // A failure here doesn't end the step: the parameters are still written, and hr carries the
    // failure to the return.
    hr = KM_CALL(profileWrapper.GetSignalType(bstrSignalType, eDeinterlaceMethod));
    const ParamGroup group(pKDProfile, "video.deinterlace.name", codec, streamIndex);
    const std::wstring method = KMRuntimeLogger::ToLogString(eDeinterlaceMethod);
    KM_LOG(Trace, L"Configured signal type: %s", KMRuntimeLogger::TextOrNull(bstrSignalType));
    KM_LOG(Trace, L"Configured deinterlacing method: %s", method);
    KM_LOG(Trace, L"Deinterlace Group: %s", WideFromUtf8(group ? static_cast<const char*>(group) : "<null>"));

    constexpr wchar_t deinterlaceKey[] = L"video.deinterlace";
    if (bstrSignalType.Text() == KMTSignalType::Progressive)
    {
        KM_LOG(Trace, L"Setting Deinterlacing: %s: TRUE, %s: %s)", deinterlaceKey, L"video.deinterlacer.method",
               method);
        SetParamInt(pKDProfile, 1, "video.deinterlace", group);
        SetParamInt(pKDProfile, eDeinterlaceMethod, "video.deinterlacer.method", group);
        return hr;
    }
    // Asks the encoder's own constraints for this codec whether it can code interlaced. Any answer
    // but 1 counts as no, and then the deinterlacer is switched on without the profile's method.
    const std::string constraints = MakeParamKey("constraints", ToParamText(codec).c_str());
    if (GetParamInt(pKDProfile, "video.interlace", constraints.c_str()) != 1)
    {
        KM_LOG(Trace, L"Setting Deinterlacing: %s: TRUE, No method set", deinterlaceKey);
        SetParamInt(pKDProfile, 1, "video.deinterlace", group);
        return hr;
    }
    KM_LOG(Trace, L"Setting Deinterlacing: %s: FALSE", deinterlaceKey);
    SetParamInt(pKDProfile, 0, "video.deinterlace", group);
    const std::wstring signalType = bstrSignalType.Text();
    // Top field first gives 1, bottom field first 2, and any other signal that isn't progressive
    // 0.
    SetParamInt(pKDProfile,
                signalType == KMTSignalType::TopFieldFirst      ? 1
                : signalType == KMTSignalType::BottomFieldFirst ? 2
                                                                : 0,
                "video.interlace.first_field", group);
    *isInterlacing = 1;
    const std::wstring name = codec.Text();
    // Interlaced material also needs the codec's tool that chooses between frame and field coding
    // by block. Codecs not named here have no such key and get none. The key belongs to the
    // encoder's group, not to that of the deinterlacer used above.
    const char* const feature = name == L"mpeg4" || name == L"h263" ? "mpeg4.features.DctAff"
                                : name == L"avc"                    ? "avc.features.mbaff"
                                                                    : nullptr;
    if (feature)
        SetParamInt(pKDProfile, 1, feature, ParamGroup(pKDProfile, "video.encoder.name", codec, streamIndex));
    return hr;
}
} // namespace KDHelper

HRESULT GetSubtitleOptionFromVariant(const VARIANT& value, IKMTranscoderOptionSubtitle** ppOption)
{
    return CComUtils::CopyVariantToComPointer(&value, ppOption);
}
