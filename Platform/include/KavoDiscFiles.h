// What a disc that lies in files tells about them, so that nobody writes over one.
#pragma once

#include <oleauto.h>

// Optional on the disc access of an audio CD.
struct IKMDiscFiles : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A04}"_guid;
    // E_INVALIDARG behind the last one.
    virtual HRESULT GetFilePath(LONG index, BSTR* path) = 0;
};
