// The events that a graph has queued.
#pragma once

#include <dshow.h>

namespace DirectShowHelper
{
// Calls handle(code, parameter1, parameter2) for each, in order, and doesn't wait for more.
template <class Handler> void TakeGraphEvents(IMediaEvent* pEvents, const Handler& handle)
{
    LONG code = 0;
    LONG_PTR parameter1 = 0, parameter2 = 0;
    while (pEvents && SUCCEEDED(pEvents->GetEvent(&code, &parameter1, &parameter2, 0)))
    {
        handle(code, parameter1, parameter2);
        pEvents->FreeEventParams(code, parameter1, parameter2);
    }
}
} // namespace DirectShowHelper
