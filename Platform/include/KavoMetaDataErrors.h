// Results of the metadata library that its callers tell apart.
#pragma once

#include <windows.h>

// Writing tags failed half way: the file isn't what it was. Every other failure leaves it untouched.
inline constexpr HRESULT KAMETADATA_E_FILE_DAMAGED = MakeHResult(0x80070570);
