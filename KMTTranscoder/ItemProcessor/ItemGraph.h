// The graph of one item, and what its run must know of it. Whoever builds the graph fills this in.
#pragma once

#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "Runtime/KMRuntimeLogger.h"

class CTranscoderProgress;
struct IDataFlowControl;

struct ItemGraph
{
    using Location = KMRuntimeLogger::Location;

    // Clients may go on changing the profile, so the graph gets a copy; one of a client's own making stays itself.
    HRESULT SetProfile(const CProfileWrapper& profileWrapper);
    bool IsWindowsMedia() const;
    // Gives the job its code when no temporary file can be made: encoders don't tell that it is this.
    HRESULT CheckTempFolder();
    HRESULT Stop();
    HRESULT RunFrom(LONGLONG position); // in the stopped graph
    // Cuts the source, whose duration may be 0 for unknown. Only a range that leaves something out can fail.
    HRESULT CutToRange(LONGLONG sourceDuration, const Location& caller = Location::current());
    void LogGraph(const Location& caller = Location::current());

    CGraphFactoryRegistryHolder m_pGraphFactoryRegistry;
    CComPtr<IGraphBuilder> m_pGraphBuilder;
    CComPtr<IBaseFilter> m_pFileWriter;         // the sink
    CComPtr<IDataFlowControl> m_pSourceControl; // of a source that can hold back its data
    CComPtr<IKMTranscoderItemConfigurator> m_pItemToTranscode;
    CComPtr<CTranscoderProgress> m_pProgress;
    CProfileWrapper m_profileWrapper;
    ULONG m_nPassCount = 1;
    ULONG m_nVideoStreamCount = 0, m_nAudioStreamCount = 0; // that go to the encoder
    LONGLONG m_llDuration = 0;                              // of the range; this and the next two in 100 ns
    LONGLONG m_nRangeBegin = 0, m_nRangeEnd = 0;            // -1: the end of the source

private:
    HRESULT SeekToRange(const Location& caller);
};
