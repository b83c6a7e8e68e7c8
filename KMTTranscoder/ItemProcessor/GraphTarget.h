// Where the sink of an item's graph writes: the client's stream, or else a file.
#pragma once

#include "KMTTranscoder/ItemProcessor/ItemGraph.h"
#include "Runtime/TargetStream.h"

#include <functional>
#include <string>

class CGraphTarget
{
public:
    CGraphTarget(ItemGraph& graph, const wchar_t* wszFilePath)
        : m_graph(graph), m_strFilePath(wszFilePath ? wszFilePath : L"")
    {
    }

    void SetFilePath(const std::wstring& strPath) { m_strFilePath = strPath; }
    // Asked before the file is opened once more: a name may have got another file meanwhile. Without it none has.
    std::function<bool()> m_isFileThere;
    void FindOutputStream(IKMTranscoderOptions* pOptions);
    HRESULT Bind(bool throughStream);                        // a file too; the sink returns to its header at the end
    IStream* GetSinkStream() const { return m_pSinkStream; } // null when the sink opens the file itself
    void Close() { m_pSinkStream = nullptr; }
    void Delete(); // the file, while the sink still writes: it needn't bring it to a good end then
    // Writes the item's metadata into the whole target, once the sink is gone. A duration of 0 isn't written.
    void Complete(LONGLONG duration);

    bool HasRefusedBytes() const { return m_pOutputStream && m_pOutputStream->HasRefusedBytes(); }
    bool IsSpoiled() const { return m_bSpoiled; } // by Complete, and the job is set to Failed
    HRESULT GetMetadataResult() const { return m_hrWriteMetadata; }

private:
    bool IsFileThere() const { return !m_isFileThere || m_isFileThere(); }
    HRESULT BindFileAsStream();
    HRESULT WriteBackMetadata(LONGLONG duration);

    ItemGraph& m_graph;
    std::wstring m_strFilePath;
    CComPtr<CTargetStream> m_pOutputStream; // the client's
    CComPtr<IStream> m_pSinkStream;
    bool m_bFileOpened = false, m_bSpoiled = false;
    HRESULT m_hrWriteMetadata = S_OK;
};
