/*
 * Opens a source from its object information, adds the client's subtitle files to a graph, and
 * leaves out the pictures when an option asks for it. The functions share no state: results go
 * into the caller's structure or pin lists. Options that aren't set count as nothing to do, not as
 * errors. The video list links the last two steps, since subtitles need its first pin for their
 * duration; a caller that uses both must apply the audio-only option first.
 */
#include "KMTTranscoder/GraphBuilders/Source/SourceParts.h"

#include "DirectShowFilter/KaExternalSubtitleSource/ExternalSubtitleSource.h"
#include "Helper/FileAccess.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"
#include "Runtime/Foundation.h"

#include <KavoServices.h>

using KMRuntimeLogger::CheckCall;

HRESULT GraphBuilders::OpenSource(IKMRTTObjectInfo* pObjectInfo, const wchar_t* objectName, OpenedSource& source,
                                  const KMRuntimeLogger::Location& caller)
{
    // Puts the caller's name for the object before the call, so that the log reads, for example,
    // pObjectInfoLocal->get_SourceUri(&bstrUri).
    const auto check = [&](HRESULT hr, const wchar_t* call) {
        return CheckCall(hr, (std::wstring(objectName) + L"->" + call).c_str(), caller);
    };
    // A failure is logged but doesn't end the call, because an object that creates its own stream
    // can do without a URI.
    const HRESULT hrUri = check(pObjectInfo->get_SourceUri(&source.bstrUri), L"get_SourceUri(&bstrUri)");
    KM_LOG_AT(caller, Info, L"\tSource Uri: %s", source.bstrUri ? source.bstrUri.m_str : L"");
    if (!IsEmptyString(source.bstrUri))
    {
        // The URI is replaced only when a directory entry is found for it; otherwise the original
        // stays and is used as it is.
        CComPtr<FileAccess::CDirEntryWrapper> pDirEntry;
        if (SUCCEEDED(hrUri) &&
            SUCCEEDED(CheckCall(FileAccess::CDirEntryWrapper::CreateFromURI(source.bstrUri, &pDirEntry),
                                L"FileAccess::CDirEntryWrapper::CreateFromURI(bstrUri, &pDirEntry)", caller)) &&
            pDirEntry)
            source.bstrUri = CComBSTR(pDirEntry->GetCompatibleUri());
        KM_LOG_AT(caller, Info, L"\tCompatible Uri: %s", source.bstrUri ? source.bstrUri.m_str : L"");
    }
    CComPtr<IKMDSCreateStream> pCreateStream;
    KM_TRY(check(pObjectInfo->get_MediaType(&source.bstrMediaType), L"get_MediaType(&bstrMediaType)"));
    KM_TRY(check(pObjectInfo->get_CreateStream(&pCreateStream), L"get_CreateStream(&pCreateStream)"));
    // Without an object there is no stream, and the source is opened by its URI.
    CComPtr<IStream>& pStream = source.pStream;
    // The newer interface is preferred, and the older one is the fallback. If an existing object
    // fails to create its stream, the call fails; it doesn't fall back to the URI.
    if (const CComQIPtr<IKMDSCreateStream2> pCreateStream2(pCreateStream); pCreateStream2)
        KM_CHECK_CALL_AT(caller, pCreateStream2->CreateStreamEx2(SC_UseDefault, &pStream));
    else if (pCreateStream)
        KM_CHECK_CALL_AT(caller, pCreateStream->CreateStream(&pStream));
    return S_OK;
}

void GraphBuilders::AddExternalSubtitles(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph,
                                         const PinList& videoPinList, PinList& subpicturePinList)
{
    CComPtr<IKMTranscoderOptionSubtitle> pOptionSubtitle;
    LONG count = 0;
    if (FAILED(GetOptionById(pOptions, KMT_OPTION_SUBTITLE, &pOptionSubtitle)))
        return;
    pOptionSubtitle->GetSubtitleStreamCount(&count);
    // The subtitles need the duration of the video, so an empty list or a pin that can't seek ends
    // the call. The filter is added last in the test below, so that the graph stays unchanged if
    // there are no files or no duration to ask for.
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
        // The client's one name field serves as language or as title. A name the table knows as a
        // code becomes the language, with an empty title. Any other, say Director's comments,
        // becomes the title, with eng as the language.
        const bool isCode = Iso639LanguageTable::FindByCode(Iso639LanguageTable::GetCode(bstrName.Text()));
        pSource->AddSubtitleFile(streamNumber, begin, end, bstrFile, duration, isCode ? bstrName.m_str : L"eng",
                                 isCode ? L"" : bstrName.m_str, delay, rateFrom, rateTo);
    }

    // The pins are listed after the files have been added, and just the free subtitle outputs are
    // handed on.
    DirectShowHelper::CPinEnumerator pins(pFilter);
    CComPtr<IPin> pPin;
    VARIANT_BOOL isSubtitle = VARIANT_FALSE;
    while (SUCCEEDED(pins.NextUnconnected(&pPin, PINDIR_OUTPUT)))
        if (SUCCEEDED(DirectShowHelper::IsSubtitlePin(pPin, &isSubtitle)) && isSubtitle)
            subpicturePinList.push_back(pPin);
}

HRESULT GraphBuilders::ApplyAudioOnlyOption(IKMTranscoderOptions* pOptions, const CProfileWrapper& profileWrapper,
                                            PinList& videoPinList, const KMRuntimeLogger::Location& caller)
{
    CComPtr<IKMTranscoderOptionAudioOnly> pOptionAudioOnly;
    // The option isn't even looked up when the target format can't do without pictures. In that
    // case, as without the option, the list stays as it is and the result is S_OK.
    if (!profileWrapper.GetTargetFormat().CanLeaveOutPictures() ||
        FAILED(GetOptionById(pOptions, KMT_OPTION_AUDIO_ONLY, &pOptionAudioOnly)))
        return S_OK;
    VARIANT_BOOL bAudioOnly = VARIANT_FALSE;
    const HRESULT hr = KM_CALL_AT(caller, pOptionAudioOnly->GetAudioOnly(&bAudioOnly));
    // If the option can't be read the flag is still false, so the pictures stay and the caller
    // gets the failure.
    if (bAudioOnly)
        videoPinList.clear();
    return hr;
}
