// Converts a timeline of the editing engine, with all its groups.
#pragma once

#include "KMTTranscoder/Helper/EditingEngineErrorCallback.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

// What the job works on is fixed by the constructor in const members; the error callback alone is
// made later, with the graph.
class CKMItemProcessorTimeline : public CKMItemProcessorDirectShow
{
public:
    CKMItemProcessorTimeline(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                             IKaTimeline* pTimeline, BSTR bstrEffectsBasePath, bool bHasVideo,
                             const wchar_t* wszTargetFilePath, COptionCallbackRegistry* pCallbackRegistry,
                             IKMTranscoderOptionEEActionOnError* pEEActionOnError);
    ~CKMItemProcessorTimeline() override;

protected:
    HRESULT OnCreateCustomGraph() override;

private:
    // Fills all its parameters. Options and object info go back to the caller because the
    // transform and encoder stages need the same ones.
    HRESULT BuildSourcePart(CComPtr<IKMTranscoderOptions>& pOptions, CComPtr<IKMRTTObjectInfo>& pObjectInfo,
                            PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList);
    HRESULT InstallEditingEngineErrorCallback();
    static void SetSubpictureLanguages(const PinList& pins);

    // Null if the constructor got no target path.
    const CComPtr<IKaTimeline> m_pTimeline;
    const CComBSTR m_bstrKaeEffectsBasePath;
    const CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
    const CComPtr<IKMTranscoderOptionEEActionOnError> m_pEEActionOnError;
    const bool m_bHasVideo;
    // Kept so that the destructor can detach it from this object.
    CComPtr<CEditingEngineErrorCallback> m_pEditingEngineErrorCallback;
    // Declared last, so it is made after the other members and destroyed before them.
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMItemProcessorTimeline"};
};
