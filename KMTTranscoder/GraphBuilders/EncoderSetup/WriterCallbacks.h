// What listens to the ASF writer while its graph runs.
#pragma once

#include <wmsdk.h>

#include <functional>

namespace KMTWindowsMedia
{
// Top or bottom field first.
bool IsInterlacedSignal(const wchar_t* signalType);

// The function gets every error, on the writer's thread, through the sinks that the writer has now.
HRESULT AdviseStatusCallback(IBaseFilter* pWriter, std::function<void(HRESULT)> onError,
                             IWMStatusCallback** ppCallback);
// Marks every picture with the field order of an interlaced signal type.
HRESULT SetBufferPassCallback(IBaseFilter* pWriter, BSTR signalType, IAMWMBufferPassCallback** ppCallback);
} // namespace KMTWindowsMedia
