// The source part for ordinary sources: a file, a URI or a stream.
#include "DirectShowFilter/KaExternalSubtitleSource/ExternalSubtitleSource.h"
#include "Helper/FileAccess.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoServices.h>

namespace
{
class CKMTSourceGraphFactoryDefault : public IKMTSourceGraphFactory
{
public:
    bool IsSourceSupported(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t*,
                           CProfileWrapper&) override
    {
        LONG kind = 0;
        pObjectInfo->get_SourceFlags(&kind);
        return kind == 0;
    }
    HRESULT CreateSourceGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                              const wchar_t* wszProfileType, CProfileWrapper& profileWrapper, IGraphBuilder* pGraph,
                              PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList) override;
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        return SUCCEEDED(CheckArguments(pObjectInfo, wszProfileType, pProfile));
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        KM_TRY(CheckArguments(pObjectInfo, wszProfileType, pProfile));
        return CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile) ? S_OK : E_FAIL;
    }

private:
    // Logs in the caller's name.
    static HRESULT CheckArguments(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                                  IKMTranscoderProfile* pProfile,
                                  const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current())
    {
        if (!pObjectInfo || !pProfile)
        {
            KMRuntimeLogger::LogFailedCheck(L"pointer ", pObjectInfo ? L"pProfile" : L"pObjectInfo", L" is null",
                                            caller);
            return E_POINTER;
        }
        return IsEmptyString(wszProfileType) ? E_INVALIDARG : S_OK;
    }
};

// Opens the source as a stream, in the extended way where the object offers it. Without an object there is no stream,
// and the source is opened by its URI.
HRESULT OpenStream(IKMDSCreateStream* pCreateStream, IStream** ppStream,
                   const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current())
{
    if (const CComQIPtr<IKMDSCreateStream2> pCreateStream2(pCreateStream); pCreateStream2)
        return KMRuntimeLogger::CheckCall(pCreateStream2->CreateStreamEx2(SC_UseDefault, ppStream),
                                          L"pCreateStream2->CreateStreamEx2(SC_UseDefault, &pStream)", location);
    if (!pCreateStream)
        return S_OK;
    return KMRuntimeLogger::CheckCall(pCreateStream->CreateStream(ppStream), L"pCreateStream->CreateStream(&pStream)",
                                      location);
}

// The client's subtitle files become streams beside those of the source.
void AddExternalSubtitles(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, const PinList& videoPinList,
                          PinList& subpicturePinList)
{
    CComPtr<IKMTranscoderOptionSubtitle> pOptionSubtitle;
    LONG count = 0;
    if (FAILED(GetOptionById(pOptions, KMT_OPTION_SUBTITLE, &pOptionSubtitle)))
        return;
    pOptionSubtitle->GetSubtitleStreamCount(&count);
    const CComQIPtr<IMediaSeeking> pSeeking(videoPinList.empty() ? nullptr : videoPinList.front().p);
    CComPtr<IBaseFilter> pFilter;
    if (count <= 0 || !pSeeking || FAILED(DirectShowHelper::AddExternalSubtitleSource(pGraph, &pFilter)))
        return;
    LONGLONG duration = 0;
    pSeeking->GetDuration(&duration);
    auto* const pSource = dynamic_cast<IExternalSubtitleSource*>(pFilter.p);
    for (LONG i = 0; i < count; ++i)
    {
        LONG streamNumber = 0, delay = 0;
        LONGLONG begin = 0, end = 0;
        double rateFrom = 0, rateTo = 0;
        CComBSTR bstrFile, bstrName;
        pOptionSubtitle->GetSubtitleStream(i, &streamNumber, &bstrFile, &bstrName, &begin, &end, &delay, &rateFrom,
                                           &rateTo);
        // A name that is a language code tells the language; any other text is a title of English subtitles.
        const bool isCode = Iso639LanguageTable::FindByCode(bstrName.Text());
        pSource->AddSubtitleFile(streamNumber, begin, end, bstrFile, duration, isCode ? bstrName.m_str : L"eng",
                                 bstrName, delay, rateFrom, rateTo);
    }

    DirectShowHelper::CPinEnumerator pins(pFilter);
    CComPtr<IPin> pPin;
    VARIANT_BOOL isSubtitle = VARIANT_FALSE;
    while (SUCCEEDED(pins.NextUnconnected(&pPin, PINDIR_OUTPUT)))
        if (SUCCEEDED(DirectShowHelper::IsSubtitlePin(pPin, &isSubtitle)) && isSubtitle)
            subpicturePinList.push_back(pPin);
}

// Chapters of the source go into the item's option, unless the client has set its own.
void CopyChapters(IKMTranscoderOptions* pOptions, const GraphBuilders::ChapterList& chapterList,
                  const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current())
{
    CComPtr<IKMTranscoderOptionChapters> pOptionChapters;
    LONG count = 0;
    if (chapterList.empty() || FAILED(GetOptionById(pOptions, KMT_OPTION_CHAPTERS, &pOptionChapters)) ||
        FAILED(pOptionChapters->GetChapterCount(&count)) || count != 0)
        return;
    for (const GraphBuilders::ChapterInfo& chapter : chapterList)
        if (FAILED(KMRuntimeLogger::CheckCall(
                pOptionChapters->AddChapter(chapter.m_bstrName, chapter.m_bstrLanguage, chapter.m_rtStart,
                                            chapter.m_rtEnd),
                L"pOptionChapters->AddChapter(it->m_bstrName, it->m_bstrLanguage, it->m_rtStart, it->m_rtEnd)",
                location)))
            return;
}
} // namespace

HRESULT CKMTSourceGraphFactoryDefault::CreateSourceGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                                         const wchar_t*, CProfileWrapper& profileWrapper,
                                                         IGraphBuilder* pGraph, PinList& videoPinList,
                                                         PinList& audioPinList, PinList& subpicturePinList)
{
    KM_TRACE_SCOPE();
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);
        return S_OK;
    }();
    if (FAILED(hr))
        return hr;
    videoPinList.clear();
    audioPinList.clear();
    subpicturePinList.clear();

    CComBSTR bstrUri;
    const HRESULT hrUri = KM_CALL(pObjectInfo->get_SourceUri(&bstrUri));
    KM_LOG(Info, L"\tSource Uri: %s", bstrUri ? bstrUri.m_str : L"");
    if (!IsEmptyString(bstrUri))
    {
        CComPtr<FileAccess::CDirEntryWrapper> pDirEntry;
        if (SUCCEEDED(hrUri) && SUCCEEDED(KM_CALL(FileAccess::CDirEntryWrapper::CreateFromURI(bstrUri, &pDirEntry))) &&
            pDirEntry)
            bstrUri = CComBSTR(pDirEntry->GetCompatibleUri());
        KM_LOG(Info, L"\tCompatible Uri: %s", bstrUri);
    }

    CComBSTR bstrMediaType;
    CComPtr<IKMDSCreateStream> pCreateStream;
    CComPtr<IStream> pStream;
    GraphBuilders::ChapterList chapterList;
    hr = [&]() -> HRESULT {
        KM_CHECK_CALL(pObjectInfo->get_MediaType(&bstrMediaType));
        KM_CHECK_CALL(pObjectInfo->get_CreateStream(&pCreateStream));
        KM_TRY(OpenStream(pCreateStream, &pStream));
        KM_CHECK_CALL(GraphBuilders::AddSourceFilter(pGraph, bstrUri, bstrMediaType, pStream, profileWrapper,
                                                     videoPinList, audioPinList, subpicturePinList, chapterList));
        return S_OK;
    }();
    AddExternalSubtitles(pOptions, pGraph, videoPinList, subpicturePinList);

    CObjectMediaType mediaType;
    if ((mediaType.Deserialize(bstrMediaType) && mediaType.HasSlideShow()) || profileWrapper.IsAudioOnlyProfile())
    {
        videoPinList.clear();
        return hr;
    }
    CComBSTR bstrProfileType;
    profileWrapper.GetProfileType(&bstrProfileType);
    CComPtr<IKMTranscoderOptionAudioOnly> pOptionAudioOnly;
    if ((IsEqualString(bstrProfileType, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC) ||
         IsEqualString(bstrProfileType, KMT_PROFILETYPE_KAVODIGITAL_GENERIC)) &&
        SUCCEEDED(hr) && SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_AUDIO_ONLY, &pOptionAudioOnly)))
    {
        VARIANT_BOOL bAudioOnly = VARIANT_FALSE;
        hr = KM_CALL(pOptionAudioOnly->GetAudioOnly(&bAudioOnly));
        if (bAudioOnly)
            videoPinList.clear();
    }
    if (SUCCEEDED(hr))
        CopyChapters(pOptions, chapterList);
    return hr;
}

std::unique_ptr<IKMTSourceGraphFactory> GraphBuilders::CreateSourceGraphFactoryDefault()
{
    return std::make_unique<CKMTSourceGraphFactoryDefault>();
}
