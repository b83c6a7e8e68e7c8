// Keeps exceptions inside COM methods.
#pragma once

#include <atlbase.h>

// Runs a method's body: what it throws becomes the result.
template <class Body> HRESULT ComGuard(Body&& body) noexcept
{
    try
    {
        return body();
    }
    catch (const CAtlException& exception)
    {
        return exception;
    }
    catch (const std::bad_alloc&)
    {
        return E_OUTOFMEMORY;
    }
    catch (...)
    {
        return E_FAIL;
    }
}
