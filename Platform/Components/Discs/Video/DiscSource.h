// The source filter of DVDs and Blu-rays.
#pragma once

#include "Programme.h"

namespace Discs
{
// A filter with a pin for each of some of the programme's tracks. It needs nothing of the disc object any more.
CComPtr<IBaseFilter> CreateDiscSource(const Programme& programme, const std::vector<size_t>& tracks);
} // namespace Discs
