// A method of an interface that nobody calls keeps its place, so that the others have their numbers.
#pragma once

#include <windows.h>

#define KAVO_SLOT(number)                                                                                              \
    virtual HRESULT Slot##number()                                                                                     \
    {                                                                                                                  \
        return E_NOTIMPL;                                                                                              \
    }
