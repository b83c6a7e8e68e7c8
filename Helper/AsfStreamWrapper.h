// A stream for the ASF reader, which calls it from threads of its own: the send time of the first packet reads as zero.
#pragma once

#include "Runtime/ForwardingStream.h"

#include <atlcom.h>

class CAsfStreamWrapper : public CComObjectRootEx<CComMultiThreadModel>, public CForwardingStream
{
public:
    BEGIN_COM_MAP(CAsfStreamWrapper)
    COM_INTERFACE_ENTRY(IStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    COM_INTERFACE_ENTRY_AGGREGATE(IMarshal::iid, m_pMarshaler.p)
    END_COM_MAP()

    // S_OK and the place of the first packet's send time when the stream is an ASF file that needs the wrapper, E_FAIL
    // when it isn't. The stream stands at its start afterwards.
    static HRESULT FindFirstSendTime(IStream* pStream, ULONGLONG* pOffset);
    // The stream must stand at its start.
    static HRESULT Create(IStream* pStream, const ULONGLONG* pOffset, IStream** ppStream);

    HRESULT FinalConstruct();
    void FinalRelease();

    HRESULT Read(void* buffer, ULONG size, ULONG* read) override;
    HRESULT Clone(IStream** out) override;

private:
    HRESULT Initialize(IStream* pStream, ULONGLONG offset);
    HRESULT GetTargetStream(IStream** ppStream) override;

    CComPtr<IUnknown> m_pMarshaler;
    DWORD m_cookie = 0; // the stream's place in the global interface table
    ULONGLONG m_blankOffset = 0;
};
