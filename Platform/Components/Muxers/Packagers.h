// Makers of the filters that have no class id: the custom filter factory hands them out.
#pragma once

#include <objbase.h>

namespace Media
{
HRESULT CreateWavePackager(IUnknown** out);
HRESULT CreateAiffPackager(IUnknown** out);
HRESULT CreateAdtsPackager(IUnknown** out);
} // namespace Media
