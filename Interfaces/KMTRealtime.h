// Realtime transcoding: what a client reads while a session encodes.
#pragma once

#include <oleauto.h>

// Bytes of a stream that is being written, in order.
struct IKMPCSequentialReader : IUnknown
{
    static constexpr IID iid = "{F44BD3B3-D08A-488D-B54E-0B776189516E}"_guid;
    // S_OK: all bytes asked for; S_FALSE: fewer, at the end of the stream or of the time (milliseconds, or INFINITE).
    virtual HRESULT Read(BYTE* buffer, ULONG count, ULONG* read, DWORD timeout) = 0;
    virtual HRESULT IsEndOfStream(VARIANT_BOOL* end) = 0;
};
