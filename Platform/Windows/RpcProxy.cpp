/*
 * Provides the registration and class object functions of a proxy library around one static
 * factory. NdrDllGetClassObject hands that factory out for the matching class and counts the
 * reference, and NdrDllCanUnloadNow reads the same count. The factory itself makes no proxies or
 * stubs. Registering and unregistering run the same script in opposite directions.
 */
#include <rpcproxy.h>

#include <atlcom.h>

namespace
{
// One for the process, never freed: its count only tells whether somebody uses it.
class ProxyFactory : public IPSFactoryBuffer
{
public:
    HRESULT QueryInterface(REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = id == IUnknown::iid || id == IPSFactoryBuffer::iid ? this : nullptr;
        if (!*out)
            return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_users; }
    // Reaching zero deletes nothing, as the factory is a static object; it only lets
    // NdrDllCanUnloadNow answer S_OK.
    ULONG Release() override { return --m_users; }
    HRESULT CreateProxy(IUnknown*, REFIID, IRpcProxyBuffer**, void**) override { return E_NOTIMPL; }
    HRESULT CreateStub(REFIID, IUnknown*, IRpcStubBuffer**) override { return E_NOTIMPL; }

    std::atomic<ULONG> m_users{0};
} proxyFactory;

// NoRemove keeps the shared CLSID key when unregistering; ForceRemove clears the class's own key
// before it is written anew.
HRESULT UpdateRegistry(HMODULE module, REFCLSID proxyClass, BOOL add)
{
    return RunRegistrarScript(L"HKCR { NoRemove CLSID { ForceRemove %CLSID% = s 'PSFactoryBuffer' { InprocServer32 = s "
                              L"'%MODULE%' { val ThreadingModel = s 'Both' } } } }",
                              {{L"CLSID", GuidToText(proxyClass)}, {L"MODULE", GetModuleFileName(module)}}, add);
}
} // namespace

HRESULT NdrDllGetClassObject(REFCLSID clsid, REFIID id, void** out, REFCLSID proxyClass)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return clsid == proxyClass ? proxyFactory.QueryInterface(id, out) : CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT NdrDllCanUnloadNow()
{
    return proxyFactory.m_users == 0 ? S_OK : S_FALSE;
}

HRESULT NdrDllRegisterProxy(HMODULE module, REFCLSID proxyClass)
{
    return UpdateRegistry(module, proxyClass, TRUE);
}

HRESULT NdrDllUnregisterProxy(HMODULE module, REFCLSID proxyClass)
{
    return UpdateRegistry(module, proxyClass, FALSE);
}
