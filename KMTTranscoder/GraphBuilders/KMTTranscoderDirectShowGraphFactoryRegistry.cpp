#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

namespace
{
CComCriticalSection g_singletonLock; // guards the two below
std::unique_ptr<CKMTTranscoderDirectShowGraphFactoryRegistry> g_pInstance;
ULONG g_nReferences = 0;

struct EncoderFactoryEntry
{
    const wchar_t* wszProfileType;
    std::unique_ptr<IKMTEncoderGraphFactory> (*create)();
};
constexpr EncoderFactoryEntry EncoderFactories[] = {
    {KMT_PROFILETYPE_REALTIME, GraphBuilders::CreateEncoderGraphFactoryRealtime},
    {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, GraphBuilders::CreateEncoderGraphFactoryKavoDigital},
    {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, GraphBuilders::CreateEncoderGraphFactoryWindowsMedia},
    {KMT_PROFILETYPE_AUDIO_WINDOWSMEDIA, GraphBuilders::CreateEncoderGraphFactoryWindowsMedia},
    {KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA, GraphBuilders::CreateEncoderGraphFactoryWindowsMedia},
    {KMT_PROFILETYPE_VIDEO_MPEG, GraphBuilders::CreateEncoderGraphFactoryMpegNew},
    {KMT_PROFILETYPE_VIDEO_FLV, GraphBuilders::CreateEncoderGraphFactoryFLV},
};

// Does the object fit? The question counts in the statistics under its name.
template <class Object, class Predicate> bool Fits(const wchar_t* question, Object* pObject, Predicate& predicate)
{
    KM_PROFILE_SCOPE(question);
    return pObject && predicate(*pObject);
}

// The first object of a list that fits.
template <class List, class Predicate> auto FindFirst(const wchar_t* question, const List& list, Predicate predicate)
{
    const auto found =
        std::ranges::find_if(list, [&](const auto& pObject) { return Fits(question, pObject.get(), predicate); });
    return found == list.end() ? nullptr : found->get();
}

// The factory of a profile type, when it fits.
template <class Map, class Predicate>
IKMTEncoderGraphFactory* FindEncoderFactory(const wchar_t* question, const Map& factories,
                                            const wchar_t* wszProfileType, Predicate predicate)
{
    const auto found = factories.find(wszProfileType);
    return found != factories.end() && Fits(question, found->second.get(), predicate) ? found->second.get() : nullptr;
}

HRESULT ReadProfileType(const CProfileWrapper& profileWrapper, CComBSTR& bstrProfileType)
{
    const HRESULT hr = profileWrapper.GetProfileType(&bstrProfileType);
    return FAILED(hr) ? hr : IsEmptyString(bstrProfileType) ? E_INVALIDARG : S_OK;
}
} // namespace

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::GetTranscoderDirectShowGraphFactoryRegistry(
    CKMTTranscoderDirectShowGraphFactoryRegistry** ppRegistry)
try
{
    KM_PROFILE_SCOPE();
    const std::lock_guard lock(g_singletonLock);
    if (!ppRegistry)
        return E_POINTER;
    *ppRegistry = nullptr;
    if (!g_pInstance)
        g_pInstance.reset(new CKMTTranscoderDirectShowGraphFactoryRegistry);
    ++g_nReferences;
    *ppRegistry = g_pInstance.get();
    return S_OK;
}
KM_END_METHOD

ULONG CKMTTranscoderDirectShowGraphFactoryRegistry::ReleaseTranscoderDirectShowGraphFactoryRegistry()
{
    const std::lock_guard lock(g_singletonLock);
    if (g_nReferences > 0 && --g_nReferences == 0)
        g_pInstance.reset();
    return g_nReferences;
}

CKMTTranscoderDirectShowGraphFactoryRegistry::CKMTTranscoderDirectShowGraphFactoryRegistry()
{
    KM_PROFILE_SCOPE();
    m_sourceFactories.push_back(GraphBuilders::CreateSourceGraphFactoryDefault());
    m_sourceFactories.push_back(GraphBuilders::CreateSourceGraphFactoryRealtimeSource());
    m_sourceFactories.push_back(GraphBuilders::CreateSourceGraphFactoryTimeline());
    m_transformFactories.push_back(GraphBuilders::CreateTransformGraphFactoryDecode());
    m_transformFactories.push_back(GraphBuilders::CreateTransformGraphFactoryVideo());
    m_transformFactories.push_back(GraphBuilders::CreateTransformGraphFactorySoundProc());
    m_encoderFactories = GraphBuilders::CreateEncoderGraphFactoriesAudio();
    for (const EncoderFactoryEntry& entry : EncoderFactories)
        m_encoderFactories.emplace(entry.wszProfileType, entry.create());
    m_readerProviders.push_back(GraphBuilders::CreateSequentialReaderProviderCustomFileWriter());
    m_readerProviders.push_back(GraphBuilders::CreateSequentialReaderProviderWmAsfWriter());
    m_streamTargets.push_back(GraphBuilders::CreateStreamTargetConfiguratorCustomFileWriter());
    m_uriTargets.push_back(GraphBuilders::CreateUriTargetConfiguratorWMAsfWriter());
    m_uriTargets.push_back(GraphBuilders::CreateUriTargetConfiguratorIFileSinkFilter());
}

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::BuildSourceGraph(
    IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo, CProfileWrapper& profileWrapper,
    IGraphBuilder* pGraph, PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList)
try
{
    KM_PROFILE_SCOPE();
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    CComBSTR bstrProfileType;
    profileWrapper.GetProfileType(&bstrProfileType);
    const GraphTask task{pOptions, pObjectInfo, bstrProfileType, profileWrapper, pGraph};
    const std::lock_guard lock(m_lock);
    IKMTSourceGraphFactory* pFactory =
        FindFirst(L"IsSourceSupportedBySourceGraphFactory", m_sourceFactories,
                  [&](IKMTSourceGraphFactory& factory) { return factory.IsSourceSupported(task); });
    return pFactory ? pFactory->CreateSourceGraph(task, {videoPinList, audioPinList, subpicturePinList}) : E_FAIL;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::AppendTransformGraph(IKMTranscoderOptions* pOptions,
                                                                           IKMRTTObjectInfo* pObjectInfo,
                                                                           CProfileWrapper& profileWrapper,
                                                                           IGraphBuilder* pGraph, PinList& videoPinList,
                                                                           PinList& audioPinList)
try
{
    KM_PROFILE_SCOPE();
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    CComBSTR bstrProfileType;
    KM_TRY(ReadProfileType(profileWrapper, bstrProfileType));
    const std::lock_guard lock(m_lock);
    PinList noSubpictures; // they go from the source to the encoder
    for (const auto& pFactory : m_transformFactories)
        KM_TRY(pFactory->CreateTransformGraph({pOptions, pObjectInfo, bstrProfileType, profileWrapper, pGraph},
                                              {videoPinList, audioPinList, noSubpictures}));
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::AppendEncoderGraph(
    IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo, CProfileWrapper& profileWrapper,
    IGraphBuilder* pGraph, PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList,
    IBaseFilter** ppFileSinkFilter)
try
{
    KM_PROFILE_SCOPE();
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    if (ppFileSinkFilter)
        *ppFileSinkFilter = nullptr;
    CComBSTR bstrProfileType;
    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);
        KM_CHECK_RETVAL(ppFileSinkFilter);
        KM_CHECK_CALL(profileWrapper.GetProfileType(&bstrProfileType));
        KM_CHECK_CONDITION(!::IsEmptyString(bstrProfileType), E_INVALIDARG);
        return S_OK;
    }();
    if (FAILED(hr))
        return hr;

    const GraphTask task{pOptions, pObjectInfo, bstrProfileType, profileWrapper, pGraph};
    const std::lock_guard lock(m_lock);
    const auto canCreate = [&](IKMTEncoderGraphFactory& factory) { return factory.CanCreateEncoderGraph(task); };
    if (IKMTEncoderGraphFactory* pFactory = FindEncoderFactory(L"IsEncodingSupportedByEncoderGraphFactory",
                                                               m_encoderFactories, bstrProfileType, canCreate))
    {
        hr = KMRuntimeLogger::CheckCall(
            pFactory->CreateEncoderGraph(task, {videoPinList, audioPinList, subpicturePinList}, ppFileSinkFilter),
            L"pFactory->CreateEncoderGraph(pOptions, pObjectInfo, bstrProfileType, profileWrapper, pGraph, "
            L"videoPinList, audioPinList, subpicturePinList, ppFileSinkFilter)");
    }
    else
    {
        KM_LOG(Error, L"No suitable encoder graph factory found for the profile");
        hr = E_FAIL;
    }
    if (KMRuntimeLogger::IsLoggerAvailable())
    {
        CComBSTR bstrXml;
        if (SUCCEEDED(profileWrapper.GetXml(&bstrXml)) && !IsEmptyString(bstrXml))
            KM_LOG(Info, L"%s", bstrXml);
    }
    return hr;
}
KM_END_METHOD

bool CKMTTranscoderDirectShowGraphFactoryRegistry::IsSourceSupported(IKMTranscoderOptions* pOptions,
                                                                     IKMRTTObjectInfo* pObjectInfo,
                                                                     CProfileWrapper& profileWrapper)
try
{
    KM_PROFILE_SCOPE();
    CComBSTR bstrProfileType;
    if (!pObjectInfo || FAILED(ReadProfileType(profileWrapper, bstrProfileType)))
        return false;
    const GraphTask task{pOptions, pObjectInfo, bstrProfileType, profileWrapper};
    const std::lock_guard lock(m_lock);
    return FindFirst(L"IsSourceSupportedBySourceGraphFactory", m_sourceFactories,
                     [&](IKMTSourceGraphFactory& factory) { return factory.IsSourceSupported(task); }) != nullptr;
}
catch (...)
{
    return false;
}

bool CKMTTranscoderDirectShowGraphFactoryRegistry::IsEncodingSupported(IKMTranscoderOptions* pOptions,
                                                                       IKMRTTObjectInfo* pObjectInfo,
                                                                       CProfileWrapper& profileWrapper)
try
{
    KM_PROFILE_SCOPE();
    CComBSTR bstrProfileType;
    if (!pObjectInfo || FAILED(ReadProfileType(profileWrapper, bstrProfileType)))
        return false;
    const GraphTask task{pOptions, pObjectInfo, bstrProfileType, profileWrapper};
    const std::lock_guard lock(m_lock);
    const auto canCreate = [&](IKMTEncoderGraphFactory& factory) { return factory.CanCreateEncoderGraph(task); };
    return FindEncoderFactory(L"IsEncodingSupportedByEncoderGraphFactory", m_encoderFactories, bstrProfileType,
                              canCreate) != nullptr;
}
catch (...)
{
    return false;
}

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::CreateValidProfileFromProfile(IKMTranscoderOptions* pOptions,
                                                                                    IKMRTTObjectInfo* pObjectInfo,
                                                                                    IKMTranscoderProfile* pProfile,
                                                                                    IKMTranscoderProfile** ppProfileNew)
try
{
    KM_PROFILE_SCOPE();
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    CComBSTR bstrProfileType;
    KM_TRY(pProfile->GetType(&bstrProfileType));
    if (IsEmptyString(bstrProfileType))
        return E_INVALIDARG;

    const std::lock_guard lock(m_lock);
    CComPtr<IKMTranscoderProfile> pClone;
    KM_TRY(pProfile->CloneProfile(&pClone));

    IKMTSourceGraphFactory* pSource = FindFirst(
        L"IsValidateProfileSupportedBySourceGraphFactory", m_sourceFactories, [&](IKMTSourceGraphFactory& factory) {
            return factory.CanValidateProfile(pOptions, pObjectInfo, bstrProfileType, pClone);
        });
    if (!pSource)
        return E_FAIL;
    KM_TRY(pSource->ValidateProfile(pOptions, pObjectInfo, bstrProfileType, pClone));

    for (const auto& pTransform : m_transformFactories)
        if (pTransform->CanValidateProfile(pOptions, pObjectInfo, pClone))
            KM_TRY(pTransform->ValidateProfile(pOptions, pObjectInfo, pClone));

    IKMTEncoderGraphFactory* pEncoder =
        FindEncoderFactory(L"IsValidateProfileSupportedByEncoderGraphFactory", m_encoderFactories, bstrProfileType,
                           [&](IKMTEncoderGraphFactory& factory) {
                               return factory.CanValidateProfile(pOptions, pObjectInfo, bstrProfileType, pClone);
                           });
    if (!pEncoder)
        return E_FAIL;
    KM_TRY(pEncoder->ValidateProfile(pOptions, pObjectInfo, bstrProfileType, pClone));
    return pClone.CopyTo(ppProfileNew);
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::SetOutputStream(IBaseFilter* pFileSinkFilter, IStream* pStream)
try
{
    KM_PROFILE_SCOPE();
    if (!pFileSinkFilter)
        return E_POINTER;
    const std::lock_guard lock(m_lock);
    IKMTStreamTargetConfigurator* pTarget =
        FindFirst(L"CanConfigureStreamTarget", m_streamTargets, [&](IKMTStreamTargetConfigurator& target) {
            return target.CanConfigureStreamTarget(pFileSinkFilter);
        });
    return pTarget ? pTarget->ConfigureStreamTarget(pFileSinkFilter, pStream) : E_FAIL;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::SetOutputUri(IBaseFilter* pFileSinkFilter, BSTR bstrUri)
try
{
    KM_PROFILE_SCOPE();
    if (!pFileSinkFilter)
        return E_POINTER;
    const std::lock_guard lock(m_lock);
    IKMTUriTargetConfigurator* pTarget =
        FindFirst(L"CanConfigureUriTarget", m_uriTargets, [&](IKMTUriTargetConfigurator& target) {
            return target.CanConfigureUriTarget(pFileSinkFilter, bstrUri);
        });
    return pTarget ? pTarget->ConfigureUriTarget(pFileSinkFilter, bstrUri) : E_FAIL;
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::GetSequentialReader(IBaseFilter* pFileSinkFilter,
                                                                          IKMPCSequentialReader** ppReader)
try
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppReader);
    if (!pFileSinkFilter)
        return E_POINTER;
    const std::lock_guard lock(m_lock);
    IKMTSequentialReaderProvider* pProvider = FindFirst(
        L"CanProviderProvideSequentialReader", m_readerProviders,
        [&](IKMTSequentialReaderProvider& provider) { return provider.CanProvideSequentialReader(pFileSinkFilter); });
    return pProvider ? pProvider->ProvideSequentialReader(pFileSinkFilter, ppReader) : E_FAIL;
}
KM_END_METHOD
