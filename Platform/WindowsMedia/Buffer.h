// The buffers that the writer and its file sink hand out.
#pragma once

#include <atlbase.h>
#include <wmsdk.h>

namespace WindowsMedia
{
// With room for so many bytes, and a length of 0. For one thread at a time. May throw.
CComPtr<INSSBuffer3> MakeBuffer(DWORD size);
} // namespace WindowsMedia
