/*
 * Hands the bytes of a writer's input FIFO to a COM client, across apartments through the
 * free-threaded marshaler; Create sets the writer, which Read and IsEndOfStream use without a null
 * check.
 */
#include "DirectShowFilter/KaCustomFileWriter/SequentialReader.h"

#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

HRESULT CCustomKavoDigitalFileWriterSequentialReader::Create(CCustomKavoDigitalFileWriter* pWriter,
                                                             IKMPCSequentialReader** ppReader)
{
    KM_OUT(ppReader);
    CComPtr<CComObject<CCustomKavoDigitalFileWriterSequentialReader>> pReader;
    KM_TRY(CComUtils::CreateComObject(&pReader));
    pReader->m_pWriter = pWriter;
    return pReader.QueryInterface(ppReader);
}

HRESULT CCustomKavoDigitalFileWriterSequentialReader::FinalConstruct()
{
    return CoCreateFreeThreadedMarshaler(GetUnknown(), &m_pMarshaler);
}

void CCustomKavoDigitalFileWriterSequentialReader::FinalRelease()
{
    KM_LOG(Info, L"Flushing FiFo buffer");
    if (m_pWriter)
        m_pWriter->GetInput().BeginFifoFlush();
}

HRESULT CCustomKavoDigitalFileWriterSequentialReader::Read(BYTE* buffer, ULONG count, ULONG* pRead, DWORD timeout)
{
    if (!buffer)
        return E_POINTER;
    ULONG read = 0;
    m_pWriter->GetInput().GetFifo().Read(count, buffer, &read, timeout);
    if (pRead)
        *pRead = read;
    // A short read still counts as success: 100 bytes of 4096 wanted give S_FALSE and *pRead =
    // 100, so callers must go by the count and not by SUCCEEDED.
    return read == count ? S_OK : S_FALSE;
}

HRESULT CCustomKavoDigitalFileWriterSequentialReader::IsEndOfStream(VARIANT_BOOL* pEnd)
{
    KM_OUT(pEnd);
    *pEnd = m_pWriter->GetInput().GetFifo().IsEndOfData() ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}
