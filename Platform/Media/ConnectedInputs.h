// The input pins of any filter that something is connected to.
#pragma once

#include "mediafilters.h"

std::vector<CComPtr<IPin>> GetConnectedInputs(IBaseFilter* filter);
