// Objects that live in the DLL host "KMDllHost.exe" in place of the caller's process.
#pragma once

#include <atlcom.h>

#include <string>

namespace KMDllHost
{
// Starts a host and lets it create an object of the class. With a target class other than GUID_NULL, processes share
// one host for it. pProcessId may be null.
HRESULT CreateInstanceOutOfProcess(LONG applicationId, LONG coInit, REFCLSID targetClass, REFCLSID inProcessClass,
                                   REFIID id, void** out, DWORD* pProcessId = nullptr);
std::wstring FindHostExecutable(); // full path, or the bare name
bool OpenFactoryTable();
bool GetFactoryClassId(REFCLSID targetClass, CLSID* pFactoryClass);

// Writes or removes the class as an in-process server of this library.
HRESULT UpdateRegistryOutOfProcessFactory(REFCLSID clsid, BOOL add);

// The class object of a host class.
template <LONG ApplicationId, LONG CoInit, const CLSID& InProcessClass, const CLSID& TargetClass = GUID_NULL>
class CComOutOfProcessFactory : public CComObjectRootEx<CComMultiThreadModel>, public IClassFactory
{
public:
    BEGIN_COM_MAP(CComOutOfProcessFactory)
    COM_INTERFACE_ENTRY(IClassFactory)
    END_COM_MAP()

    HRESULT CreateInstance(IUnknown* pOuter, REFIID id, void** out) override
    {
        if (out)
            *out = nullptr;
        if (pOuter)
            return CLASS_E_NOAGGREGATION;
        return CreateInstanceOutOfProcess(ApplicationId, CoInit, TargetClass, InProcessClass, id, out);
    }
    HRESULT LockServer(BOOL lock) override
    {
        lock ? AtlModuleLock() : AtlModuleUnlock();
        return S_OK;
    }
};
} // namespace KMDllHost
