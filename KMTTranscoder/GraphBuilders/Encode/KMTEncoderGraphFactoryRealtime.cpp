// All realtime profiles have one type: their name tells which factory builds the encoder part.
#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <map>
#include <string>

using namespace GraphBuilders;

namespace
{
// Ties a profile name to the function that makes its factory. Plain function pointers let the
// table be a compile-time constant.
struct RealtimeFactoryEntry
{
    const wchar_t* wszProfileName;
    std::unique_ptr<IKMTEncoderGraphFactoryRealtime> (*create)();
};
// Adding a realtime profile means adding a row here; a name without one is refused by FindFactory
// with E_FAIL. Names must be unique, because emplace in the constructor keeps the first row and
// drops a later one with the same name.
constexpr RealtimeFactoryEntry RealtimeFactories[] = {
    {KMT_PROFILENAME_LCAAC_REALTIME, CreateEncoderGraphFactoryAacRealtime},
    {KMT_PROFILENAME_HEAAC_REALTIME, CreateEncoderGraphFactoryAacRealtime},
    {KMT_PROFILENAME_HEAACV2_REALTIME, CreateEncoderGraphFactoryAacRealtime},
    {KMT_PROFILENAME_LCAAC_TTS_REALTIME, CreateEncoderGraphFactoryAacRealtime},
    {KMT_PROFILENAME_LPCM_REALTIME, CreateEncoderGraphFactoryLpcmRealtime},
    {KMT_PROFILENAME_PCMWAVE_REALTIME, CreateEncoderGraphFactoryWaveRealtime},
    {KMT_PROFILENAME_MP3_REALTIME, CreateEncoderGraphFactoryMp3Realtime},
    {KMT_PROFILENAME_MPEG1_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_MPEG2_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_MPEG2_TTS_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_AVCAAC_TTS_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_VCD_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_SVCD_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_DVD_REALTIME, CreateEncoderGraphFactoryMpegRealtime},
    {KMT_PROFILENAME_MPEG4PS_MOBILE_REALTIME, CreateEncoderGraphFactoryMpeg4psRealtime},
    {KMT_PROFILENAME_MPEG4PS_PORTABLE_REALTIME, CreateEncoderGraphFactoryMpeg4psRealtime},
    {KMT_PROFILENAME_MPEG4PS_REALTIME, CreateEncoderGraphFactoryMpeg4psRealtime},
    {KMT_PROFILENAME_WMA_REALTIME, CreateEncoderGraphFactoryWindowsMediaRealtime},
    {KMT_PROFILENAME_WMV_REALTIME, CreateEncoderGraphFactoryWindowsMediaRealtime},
    {KMT_PROFILENAME_WMV_ADVANCED_REALTIME, CreateEncoderGraphFactoryWindowsMediaRealtime},
    {KMT_PROFILENAME_FLV_REALTIME, CreateEncoderGraphFactoryFLVRealtime},
};

bool IsRealtimeType(const wchar_t* wszProfileType)
{
    return IsEqualString(wszProfileType, KMT_PROFILETYPE_REALTIME);
}

// Picks a factory by profile name and passes the call on to it. The four public methods share
// FindFactory, so they agree on which profiles are known and differ only in what they then ask of
// the factory.
class CKMTEncoderGraphFactoryRealtime : public IKMTEncoderGraphFactory
{
public:
    CKMTEncoderGraphFactoryRealtime()
    {
        // Creates the factories up front, one for each row. Names with the same create function
        // still get objects of their own: the three MPEG4PS rows make three, so no state is shared
        // between profiles.
        for (const RealtimeFactoryEntry& entry : RealtimeFactories)
            m_factories.emplace(entry.wszProfileName, entry.create());
    }

    bool CanCreateEncoderGraph(const GraphTask& task) override
    {
        const CComPtr<IKMTranscoderProfile> pProfile = task.profileWrapper.GetOldProfile();
        IKMTEncoderGraphFactoryRealtime* pFactory = nullptr;
        // The order matters: pFactory is still null if the search failed, and && then keeps it
        // from being used.
        return SUCCEEDED(FindFactory(task.pObjectInfo, task.wszProfileType, pProfile, pFactory)) &&
               pFactory->CanCreateEncoderGraph(task.pOptions, task.pObjectInfo, pProfile);
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override
    {
        KM_TRACE_SCOPE();
        KM_OUT(ppSinkFilter);
        // Tested here because FindFactory looks at the object and the profile but knows nothing of
        // the graph.
        if (!task.pGraph)
            return E_POINTER;
        IKMTEncoderGraphFactoryRealtime* pFactory = nullptr;
        KM_TRY(FindFactory(task.pObjectInfo, task.wszProfileType, task.profileWrapper.GetOldProfile(), pFactory));
        return pFactory->CreateEncoderGraph(task, pins, ppSinkFilter);
    }
    // The profile type is used up by the search. The chosen factory does not get it, since the
    // type is the same for all its profiles.
    bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        IKMTEncoderGraphFactoryRealtime* pFactory = nullptr;
        return SUCCEEDED(FindFactory(pObjectInfo, wszProfileType, pProfile, pFactory)) &&
               pFactory->CanValidateProfile(pOptions, pObjectInfo, pProfile);
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        IKMTEncoderGraphFactoryRealtime* pFactory = nullptr;
        // An error of the search goes to the caller unchanged, which tells a null argument, a
        // foreign profile type and an unknown name apart.
        KM_TRY(FindFactory(pObjectInfo, wszProfileType, pProfile, pFactory));
        return pFactory->ValidateProfile(pOptions, pObjectInfo, pProfile);
    }

private:
    // Writes pFactory only on success, so callers start it as null. The tests run from cheap to
    // costly: null pointers give E_POINTER, another profile type E_INVALIDARG, and only then is
    // the name read from the profile.
    HRESULT FindFactory(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile,
                        IKMTEncoderGraphFactoryRealtime*& pFactory) const
    {
        if (!pObjectInfo || !pProfile)
            return E_POINTER;
        if (!IsRealtimeType(wszProfileType))
            return E_INVALIDARG;
        CComBSTR bstrName;
        KM_TRY(GetRealtimeName(pProfile, bstrName));
        // Compares the whole name, including upper and lower case.
        const auto found = m_factories.find(bstrName.Text());
        if (found == m_factories.end())
            return E_FAIL;
        // Borrowed, not owned by the caller. It stays valid as long as this object, because the
        // map is not changed after the constructor.
        pFactory = found->second.get();
        return S_OK;
    }

    // Holds copies of the names as keys and owns the factories.
    std::map<std::wstring, std::unique_ptr<IKMTEncoderGraphFactoryRealtime>> m_factories;
};
} // namespace

std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryRealtime>();
}
