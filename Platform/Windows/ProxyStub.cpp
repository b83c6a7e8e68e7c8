#include <atlcom.h>
#include <rpcproxy.h>

namespace
{
std::atomic<LONG> g_classObjects{0};

class ProxyFactory : public CComObjectRootEx<CComMultiThreadModel>, public IPSFactoryBuffer
{
public:
    BEGIN_COM_MAP(ProxyFactory)
    COM_INTERFACE_ENTRY(IPSFactoryBuffer)
    END_COM_MAP()

    ProxyFactory() { ++g_classObjects; }
    ~ProxyFactory() { --g_classObjects; }
    HRESULT CreateProxy(IUnknown*, REFIID, IRpcProxyBuffer** proxy, void** out) override
    {
        if (proxy)
            *proxy = nullptr;
        if (out)
            *out = nullptr;
        return E_NOINTERFACE;
    }
    HRESULT CreateStub(REFIID, IUnknown*, IRpcStubBuffer** stub) override
    {
        if (stub)
            *stub = nullptr;
        return E_NOINTERFACE;
    }
};

HRESULT UpdateRegistry(HMODULE module, REFCLSID proxyClass, BOOL add)
{
    return Guarded([&] {
        return RunRegistrarScript(L"HKCR { NoRemove CLSID { ForceRemove %CLSID% = s 'PSFactoryBuffer' { "
                                  L"InprocServer32 = s '%MODULE%' { val ThreadingModel = s 'Both' } } } }",
                                  {{L"CLSID", GuidToText(proxyClass)}, {L"MODULE", GetModuleFileName(module)}}, add);
    });
}
} // namespace

HRESULT NdrDllGetClassObject(REFCLSID clsid, REFIID id, void** out, REFCLSID proxyClass)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return clsid == proxyClass ? CComCreator<CComObjectNoLock<ProxyFactory>>::CreateInstance(nullptr, id, out)
                               : CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT NdrDllCanUnloadNow()
{
    return g_classObjects == 0 ? S_OK : S_FALSE;
}

HRESULT NdrDllRegisterProxy(HMODULE module, REFCLSID proxyClass)
{
    return UpdateRegistry(module, proxyClass, TRUE);
}

HRESULT NdrDllUnregisterProxy(HMODULE module, REFCLSID proxyClass)
{
    return UpdateRegistry(module, proxyClass, FALSE);
}
