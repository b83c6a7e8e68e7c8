// Converts one item by building a filter graph for it, which then runs.
//
// A job calls CreateGraph, StartGraph and WaitForGraphStop, each after the one before succeeded; then, whatever
// happened, StopGraph and DeleteGraph.
#pragma once

#include "KMTTranscoder/ItemProcessor/GraphRun.h"

class CKMItemProcessorBase
{
public:
    virtual ~CKMItemProcessorBase() = default;
};

// Belongs to the thread of its job and has no lock.
class CKMItemProcessorDirectShow : public CKMItemProcessorBase, protected ItemGraph
{
public:
    CKMItemProcessorDirectShow(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                               const wchar_t* wszTargetFilePath);
    ~CKMItemProcessorDirectShow() override;
    CKMItemProcessorDirectShow(const CKMItemProcessorDirectShow&) = delete;
    CKMItemProcessorDirectShow& operator=(const CKMItemProcessorDirectShow&) = delete;

    HRESULT CreateGraph();
    HRESULT StartGraph();
    // Also S_OK when the user cancelled.
    virtual HRESULT WaitForGraphStop(IKMTranscoderController* controller);
    HRESULT StopGraph() { return Stop(); }
    // Also writes the item's metadata into a finished target. Where that spoils the target, the job is set to Failed.
    virtual HRESULT DeleteGraph();
    void OnWMError(HRESULT hrError) { m_run.OnWMError(hrError); }
    CGraphTarget& GetTarget() { return m_run.GetTarget(); }

protected:
    // Builds the item's graph from the source on and ends it with BuildEncoderPart.
    virtual HRESULT OnCreateCustomGraph() { return S_OK; }
    virtual HRESULT OnRestrictDurationByRange();

    // Appends the encoder to the free pins and binds its sink to the item's output stream or the target file.
    HRESULT BuildEncoderPart(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo, PinList& videoPinList,
                             PinList& audioPinList, PinList& subpicturePinList);

    CGraphRun m_run;

private:
    void ReadGraphDuration();
};
