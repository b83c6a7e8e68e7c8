// The bytes in a file writer's FIFO, for a client that reads them while the graph runs.
#pragma once

#include "DirectShowFilter/KaCustomFileWriter/CustomKavoDigitalFileWriter.h"
#include "Runtime/SequentialReaderControl.h"

// Holds the filter. When the reader goes, the writer drops what still comes, so that the graph can run to its end.
class CCustomKavoDigitalFileWriterSequentialReader : public CComObjectRootEx<CComMultiThreadModel>,
                                                     public IKMPCSequentialReader,
                                                     public ISequentialReaderControl
{
public:
    BEGIN_COM_MAP(CCustomKavoDigitalFileWriterSequentialReader)
    COM_INTERFACE_ENTRY(IKMPCSequentialReader)
    COM_INTERFACE_ENTRY(ISequentialReaderControl)
    COM_INTERFACE_ENTRY_AGGREGATE(IMarshal::iid, m_pMarshaler.p)
    END_COM_MAP()

    static HRESULT Create(CCustomKavoDigitalFileWriter* pWriter, IKMPCSequentialReader** ppReader);

    HRESULT FinalConstruct();
    void FinalRelease();

    HRESULT Read(BYTE* buffer, ULONG count, ULONG* pRead, DWORD timeout) override;
    HRESULT IsEndOfStream(VARIANT_BOOL* pEnd) override;

    void FreeWriter() override { m_pWriter->GetInput().GetFifo().Abort(); }
    void EndStream() override { m_pWriter->GetInput().GetFifo().SetEndOfData(); }
    void RestartStream(bool, ULONGLONG) override { m_pWriter->GetInput().GetFifo().Reset(); }
    bool HasRestarted() override { return m_pWriter->GetInput().GetFifo().HasRestarted(); }

private:
    CComPtr<CCustomKavoDigitalFileWriter> m_pWriter;
    CComPtr<IUnknown> m_pMarshaler;
};
