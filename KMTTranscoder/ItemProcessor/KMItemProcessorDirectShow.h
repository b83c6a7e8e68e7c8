// Converts one item by building, running, watching and tearing down a filter graph.
//
// A job calls CreateGraph, StartGraph and WaitForGraphStop, each after the one before succeeded; then, whatever
// happened, StopGraph and DeleteGraph.
#pragma once

#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "Runtime/TargetStream.h"

#include <atomic>
#include <source_location>
#include <string>

class CTranscoderProgress;
struct IDataFlowControl;
struct IKMTranscoderController;

class CKMItemProcessorBase
{
public:
    virtual ~CKMItemProcessorBase() = default;
};

// Belongs to the thread of its job and has no lock.
class CKMItemProcessorDirectShow : public CKMItemProcessorBase
{
public:
    CKMItemProcessorDirectShow(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                               const wchar_t* wszTargetFilePath);
    ~CKMItemProcessorDirectShow() override;
    CKMItemProcessorDirectShow(const CKMItemProcessorDirectShow&) = delete;
    CKMItemProcessorDirectShow& operator=(const CKMItemProcessorDirectShow&) = delete;

    virtual HRESULT CreateGraph();
    virtual HRESULT StartGraph();
    // Also S_OK when the user cancelled.
    virtual HRESULT WaitForGraphStop(IKMTranscoderController* controller);
    virtual HRESULT StopGraph();
    // Also writes the item's metadata into a finished target. Where that spoils the target, the job is set to Failed.
    virtual HRESULT DeleteGraph();

    // An error of the Windows Media writer, told on the writer's thread: ends the wait.
    virtual void OnWMError(HRESULT hrError);

protected:
    // Builds the item's graph from the source on and ends it with BuildEncoderPart.
    virtual HRESULT OnCreateCustomGraph() { return S_OK; }
    // Called before each pass, counted from 1, while the graph runs.
    virtual HRESULT PreparePass(ULONG pass);
    virtual void ReadGraphDuration();
    virtual void OnRestrictDurationByRange(); // a range that can't be applied fails StartGraph
    // The part of all passes that is done, 0 to 1.
    virtual double GetPassProgress(ULONG pass);
    virtual HRESULT OnPauseProcessing();
    virtual HRESULT OnResumeProcessing();
    virtual HRESULT OnIgnorableErrorAbort() { return S_OK; }
    // True when a Windows Media encode hasn't moved for more than 18 seconds.
    virtual bool OnAsfMuxerDeadlockCheck();
    virtual bool WritesThroughStream() const;                            // the sink gets a stream in place of the path
    virtual LONGLONG GetDurationForTags() const { return m_llDuration; } // 0: none is written

    // Appends the encoder to the free pins and binds its sink to the item's output stream or the target file.
    HRESULT BuildEncoderPart(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo, PinList& videoPinList,
                             PinList& audioPinList, PinList& subpicturePinList);
    // Its second half: binds the sink, or prepares the first of two passes.
    HRESULT OpenTarget(IKMTranscoderOptions* pOptions);
    HRESULT ListenToAsfWriter();       // nothing for other sinks
    void PostWMError(HRESULT hrError); // as an abort event of the graph
    HRESULT SeekToRange();
    bool IsProfileType(const wchar_t* wszProfileType) const;
    bool IsWindowsMedia() const;
    void LogGraph(const std::source_location& caller = std::source_location::current());
    HRESULT RunFrom(LONGLONG position); // in the stopped graph

    CComPtr<IGraphBuilder> m_pGraphBuilder;
    CComPtr<IBaseFilter> m_pFileWriter; // the sink
    CGraphFactoryRegistryHolder m_pGraphFactoryRegistry;
    CComPtr<IKMTranscoderItemConfigurator> m_pItemToTranscode;
    CComBSTR m_bstrProfileType;
    CProfileWrapper m_profileWrapper;
    ULONG m_nPassCount = 1;
    ULONG m_nVideoStreamCount = 0, m_nAudioStreamCount = 0; // that go to the encoder
    LONGLONG m_llDuration = 0;                              // of the range; this and the next two in 100 ns
    LONGLONG m_nRangeBegin = 0, m_nRangeEnd = 0;            // -1: the end of the source
    CComPtr<CTranscoderProgress> m_pProgress;
    std::wstring m_strTargetFilePath;
    HRESULT m_hrWriteMetadata = S_OK; // of DeleteGraph
    bool m_bTargetSpoiled = false;    // by DeleteGraph
    bool m_bFinished = false;         // all passes are done
    CComPtr<IStream> m_pSinkStream;   // what the sink writes to; null when it opens the file itself
    HANDLE m_hWakeEvent = nullptr;    // not owned; when it is set, the wait asks its controller at once

private:
    bool IsTwoPassAac() const;
    HRESULT BindTarget();
    HRESULT PrepareFirstAacPass();
    HRESULT PrepareLastAacPass();
    HRESULT PrepareKavoDigitalSecondPass();
    HRESULT SetEncoderPass(LONG pass);
    HRESULT CheckTempFolder();
    void CompleteTarget();
    HRESULT WriteBackMetadata();

    HRESULT HandleErrorAbort(HRESULT hrError);
    bool GetInnerMuxerPosition(LONGLONG* position);
    CComPtr<IDataFlowControl> FindDataFlowControl();

    CComPtr<CTargetStream> m_pOutputStream; // the client's, in place of the target file
    bool m_bTargetFileOpened = false;
    // Temporary files of an encode in two passes: what the first one writes, and what the encoder notes for the second.
    std::wstring m_strPassFilePath, m_strStatisticsFilePath;
    CComPtr<IUnknown> m_pStatusCallback; // of the Windows Media writer
    std::atomic<HRESULT> m_hrInternalError{S_OK};
    LONGLONG m_llLastPosition = 0;
    DWORD m_dwLastPositionTick = 0;
    int m_nHangCount = 0;
};
