// The plug-ins for colour correction and denoising, which live in libraries of their own.
#pragma once

#include <dshow.h>

// The plug-in inside a new wrapper filter, which answers for its interfaces. Under the registry's lock.
HRESULT LoadPluginDmo(CLSID clsidDmo, IBaseFilter** ppFilter);
