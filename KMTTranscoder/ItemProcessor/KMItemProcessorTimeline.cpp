/*
 * Builds the graph that converts an editing timeline: the source part is made from the timeline,
 * transforms and the encoder part follow, and the subpictures' languages are passed on to the
 * connected inputs. The profile is copied for the job before it takes its resolution from the
 * timeline. When the graph is complete, an error callback of the editing engine is installed,
 * which marks the source as unusable and ends the run through the graph's event queue. That
 * callback can outlive this object, so the destructor detaches it.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorTimeline.h"

#include "KMTTranscoder/Helper/Timelines.h"
#include "KMTTranscoder/ItemProcessor/StreamLanguages.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"

#include <KavoFilters.h>

// Without a target path the timeline is dropped, and OnCreateCustomGraph then fails with
// E_POINTER.
CKMItemProcessorTimeline::CKMItemProcessorTimeline(CTranscoderProgress* pProgress,
                                                   IKMTranscoderItemConfigurator* pItemToTranscode,
                                                   IKaTimeline* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo,
                                                   const wchar_t* wszTargetFilePath,
                                                   COptionCallbackRegistry* pCallbackRegistry,
                                                   IKMTranscoderOptionEEActionOnError* pEEActionOnError)
    : CKMItemProcessorDirectShow(pProgress, pItemToTranscode, wszTargetFilePath),
      m_pTimeline(wszTargetFilePath ? pTimeline : nullptr), m_bstrKaeEffectsBasePath(bstrEffectsBasePath),
      m_pCallbackRegistry(pCallbackRegistry), m_pEEActionOnError(pEEActionOnError), m_bHasVideo(bHasVideo)
{
}

CKMItemProcessorTimeline::~CKMItemProcessorTimeline()
{
    // The callback's function uses this object, while the graph may still hold the callback.
    if (m_pEditingEngineErrorCallback)
        m_pEditingEngineErrorCallback->Detach();
}

HRESULT CKMItemProcessorTimeline::OnCreateCustomGraph()
{
    if (!m_pTimeline)
        return E_POINTER;
    CComPtr<IKMTranscoderOptions> pOptions;
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    PinList videoPinList, audioPinList, subpicturePinList;
    HRESULT hr = BuildSourcePart(pOptions, pObjectInfo, videoPinList, audioPinList, subpicturePinList);
    // Counted from the source part, before the transforms get the lists. The counts are set after
    // a failure too.
    m_nVideoStreamCount = static_cast<ULONG>(videoPinList.size());
    m_nAudioStreamCount = static_cast<ULONG>(audioPinList.size());
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(KMT_Error_CannotUseSource);
        return hr;
    }

    // A transform that fails is reported as an encoder error here, whereas CKMItemProcessorFile
    // reports it as an unusable source.
    hr = m_pGraphFactoryRegistry->AppendTransformGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                       videoPinList, audioPinList);
    if (SUCCEEDED(hr))
        hr = KM_CALL(BuildEncoderPart(pOptions, pObjectInfo, videoPinList, audioPinList, subpicturePinList));
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(KMT_Error_BuildEncoderGraph);
        return hr;
    }
    SetSubpictureLanguages(subpicturePinList);
    // A callback that can't be installed doesn't fail the job.
    InstallEditingEngineErrorCallback();
    LogGraph();
    return S_OK;
}

HRESULT CKMItemProcessorTimeline::BuildSourcePart(CComPtr<IKMTranscoderOptions>& pOptions,
                                                  CComPtr<IKMRTTObjectInfo>& pObjectInfo, PinList& videoPinList,
                                                  PinList& audioPinList, PinList& subpicturePinList)
{
    KM_TRY(m_pItemToTranscode->GetItemOptions(&pOptions));
    KM_TRY(CreateTimelineObjectInfo(m_pTimeline, m_bstrKaeEffectsBasePath, m_bHasVideo, &pObjectInfo));
    // Has to come before the resolution is set, so that the change stays in this job's profile,
    // and both have to come before the source graph is built from it.
    KM_TRY(m_profileWrapper.UseOwnCopy());
    KM_TRY(m_profileWrapper.SetResolutionFromTimeline(m_pTimeline));
    return m_pGraphFactoryRegistry->BuildSourceGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                     videoPinList, audioPinList, subpicturePinList);
}

HRESULT CKMItemProcessorTimeline::InstallEditingEngineErrorCallback()
{
    // The event stands in the queue before the graph can be complete. The graph holds the callback, so the callback
    // doesn't hold the graph: it calls only while the source runs in it.
    const auto stop = [this, pEvents = CComQIPtr<IMediaEventSink>(m_pGraphBuilder).p] {
        // Set before the event is sent, so that whoever wakes up on the event finds the code.
        m_pProgress->SetErrorCode(KMT_Error_CannotUseSource);
        pEvents->Notify(EC_ERRORABORT, E_ABORT, 0);
    };
    // Released first, because CComPtr expects to be empty when its address is taken for an output.
    m_pEditingEngineErrorCallback = nullptr;
    return CEditingEngineErrorCallback::Install(m_pGraphBuilder, m_pCallbackRegistry, m_pEEActionOnError, stop,
                                                &m_pEditingEngineErrorCallback);
}

// An input whose pin tells only a name keeps its language.
void CKMItemProcessorTimeline::SetSubpictureLanguages(const PinList& pins)
{
    std::vector<StreamLanguage> languages;
    for (const CComPtr<IPin>& pPin : pins)
    {
        CComPtr<IPin> pInput;
        // An entry is added for each pin, even an empty one, so the list stays parallel to the
        // pins. The reference holds until the next entry is added, which is in the next round.
        const StreamLanguage& language = languages.emplace_back(ReadPinLanguage(pPin));
        // Sets the name alone at first. SetStreamLanguages below replaces it by code and name
        // where it finds a code; where it finds none, it leaves the input as it is, and the name
        // stays.
        if (SUCCEEDED(DirectShowHelper::GetConnectedPin(pPin, &pInput)))
            if (const CComQIPtr<KavoDigital::IKDLanguage> pTarget(pInput); pTarget && !language.name.empty())
                pTarget->SetLanguageInfo(nullptr, language.name.c_str());
    }
    SetStreamLanguages(pins, languages, Iso639LanguageTable::FindByCode);
}
