// The product versions of libraries, from their version resources.
// Not used by the engine itself.
#pragma once

#include <windows.h>

#include <array>

// The most significant number first; the fifth is always 0. All zeros: the file tells none.
using ProductVersion = std::array<WORD, 5>;

ProductVersion GetProductVersion(const std::wstring& path);
ProductVersion GetModuleProductVersion(HMODULE module);
// Null outside of the range, which has both of its ends. Inside, the flags are cleared; they may be null.
HMODULE LoadLibraryInVersionRange(const std::wstring& path, const ProductVersion& minimum,
                                  const ProductVersion& maximum, DWORD* pFlags);
