// The source of plain sound has no class id: the custom filter factory hands it out.
#pragma once

#include <objbase.h>

namespace Media
{
HRESULT CreateLpcmSource(IUnknown** out);
} // namespace Media
