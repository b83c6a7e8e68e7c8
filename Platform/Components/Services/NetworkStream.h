// Files on servers, read through the codec library.
#pragma once

#include <objbase.h>

namespace Services
{
bool IsNetworkAddress(const std::wstring& uri);
// For reading. Fails when the server doesn't tell the size.
HRESULT OpenNetworkStream(const std::wstring& address, IStream** out);
} // namespace Services
