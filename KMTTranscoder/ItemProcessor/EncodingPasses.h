// What encoders in two passes need between them.
#pragma once

#include "KMTTranscoder/ItemProcessor/GraphTarget.h"

#include <UnfinishedFiles.h>

struct IKDProfileExchange;

class CEncodingPasses
{
public:
    CEncodingPasses(ItemGraph& graph, CGraphTarget& target) : m_graph(graph), m_target(target) {}

    // Binds the sink to the target, or to a file of its first pass: the target stays untouched until the last one.
    HRESULT BindTarget(bool throughStream);
    // Before each pass, counted from 1; the graph runs before and after it.
    HRESULT Prepare(ULONG pass);
    void DeleteEncoderFiles(); // while the sink is there
    void DeleteFiles();

private:
    bool IsFirstPassWritten() const;
    HRESULT PrepareWrittenFirstPass();
    HRESULT PrepareLastPass(); // after a written one
    HRESULT PrepareKavoDigitalSecondPass(IKDProfileExchange* pWriter);
    HRESULT PrepareWindowsMediaSecondPass();
    HRESULT SetEncoderPass(LONG pass);

    ItemGraph& m_graph;
    CGraphTarget& m_target;
    // Temporary files: what the first pass writes, and what the encoder notes for the second.
    std::wstring m_strPassFilePath, m_strStatisticsFilePath;
    CUnfinishedFile m_passFile, m_statisticsFile;
};
