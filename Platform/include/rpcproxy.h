// The proxy/stub of a library. Objects are called directly here, so it marshals nothing: there is a class object, a
// count of its users, and its place in the registry.
#pragma once

#include <objbase.h>

struct IRpcProxyBuffer;
struct IRpcStubBuffer;
struct IPSFactoryBuffer : IUnknown
{
    static constexpr IID iid = "{D5F569D0-593B-101A-B569-08002B2DBF7A}"_guid;
    virtual HRESULT CreateProxy(IUnknown* outer, REFIID id, IRpcProxyBuffer** proxy, void** out) = 0;
    virtual HRESULT CreateStub(REFIID id, IUnknown* server, IRpcStubBuffer** stub) = 0;
};

// A class other than the proxy/stub's own is CLASS_E_CLASSNOTAVAILABLE.
HRESULT NdrDllGetClassObject(REFCLSID clsid, REFIID id, void** out, REFCLSID proxyClass);
HRESULT NdrDllCanUnloadNow(); // S_FALSE while somebody holds the class object
HRESULT NdrDllRegisterProxy(HMODULE module, REFCLSID proxyClass);
HRESULT NdrDllUnregisterProxy(HMODULE module, REFCLSID proxyClass);
