// Texts that stand for streams: a source that takes only a path can read a stream by its address.
#pragma once

#include <atlbase.h>

#include <string>

namespace Media
{
// Null when nobody gave out this address, or its provider is gone.
CComPtr<IStream> FindAddressedStream(const std::wstring& address);
} // namespace Media
