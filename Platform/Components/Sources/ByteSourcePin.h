// The output of a source of bytes. Nothing is delivered here: the splitter behind it reads.
#pragma once

#include "Media/Component.h"
#include "Media/LibraryIo.h"

namespace Media
{
class ByteSourcePin : public With<CBaseOutputPin, IByteReader>
{
public:
    ByteSourcePin(CBaseFilter* filter, CCritSec* lock, HRESULT* hr) : With(L"Output", filter, lock, hr, L"Output") {}

    HRESULT CheckMediaType(const CMediaType* type) override
    {
        return type->majortype == MEDIATYPE_Stream ? S_OK : S_FALSE;
    }
    HRESULT CompleteConnect(IPin*) override { return S_OK; }
    HRESULT Active() override { return S_OK; }
    HRESULT Inactive() override { return S_OK; }
};
} // namespace Media
