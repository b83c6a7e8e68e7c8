// What a file on the disc is.
#pragma once

#include "Media/Probe.h"

#include <atlbase.h>

namespace Media
{
inline HRESULT ProbeFile(const std::wstring& path, MediaFacts* facts)
{
    CComPtr<IStream> stream;
    const HRESULT hr = SHCreateStreamOnFileW(path.c_str(), STGM_READ | STGM_SHARE_DENY_NONE, &stream);
    return FAILED(hr) ? hr : ProbeStream(stream, facts);
}
} // namespace Media
