// Asks the family's super-resolution libraries which graphics adapters they can run on.
#include "Interfaces/KMTSystem.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/System/GpuCheck/GpuCheckLog.h"
#include "Runtime/Foundation.h"
#include "Runtime/Paths.h"

#include <KavoServices.h>
#include <dxgi.h>

#include <vector>

namespace
{
constexpr UINT SoftwareAdapterVendor = 0x1414;

struct CLibraryFreer
{
    static void Free(HMODULE library) { FreeLibrary(library); }
};
using CAutoLibrary = CAutoDestructor<HMODULE, CLibraryFreer>;
struct CPelmoraDestroyer
{
    static void Free(IPelmora* pPelmora) { pPelmora->Destroy(1); }
};

// From a folder beside the application. The last one tried stays the process's folder for libraries.
HMODULE LoadFamilyLibrary(const wchar_t* fileName)
{
    const std::wstring executable = GetModuleFileName(nullptr);
    g_gpuCheckLog.LogInfoFormat(L"GetModuleFileNameEx: %s", executable.c_str());
    for (const wchar_t* suffix : {L"\\AI\\", L"\\Qelo\\", L"\\.\\"})
    {
        const std::wstring folder = executable.substr(0, Paths::LastSeparator(executable)) + suffix;
        g_gpuCheckLog.LogInfoFormat(L"Try SetDllDirectory: %s", folder.c_str());
        SetDllDirectoryW(folder.c_str());
        if (const HMODULE library = LoadLibraryW((folder + fileName).c_str()))
            return library;
    }
    return nullptr;
}

template <class Object> auto FindCreator(HMODULE library, const char* name)
{
    return reinterpret_cast<Object* (*)()>(GetProcAddress(library, name));
}

// The library is loaded for this one call.
template <class Call> HRESULT WithVintaro(const Call& call)
try
{
    const CAutoLibrary library(LoadFamilyLibrary(L"Vintaro.dll"));
    const auto create = library ? FindCreator<IVintaro>(library, "CreateVintaro") : nullptr;
    IVintaro* const pVintaro = create ? create() : nullptr;
    return pVintaro ? call(*pVintaro) : E_FAIL;
}
KM_END_METHOD

HRESULT Fail(const char* reason)
{
    g_gpuCheckLog.LogError(reason);
    return E_FAIL;
}

// No lock: callers make one check at a time.
class CKMCheckGPUCapabilityAISR : public CComObjectRootEx<CComMultiThreadModel>, public IKMCheckGPUCapabilityAISR
{
public:
    DECLARE_NOT_AGGREGATABLE(CKMCheckGPUCapabilityAISR)
    BEGIN_COM_MAP(CKMCheckGPUCapabilityAISR)
    COM_INTERFACE_ENTRY(IKMCheckGPUCapabilityAISR)
    END_COM_MAP()

    HRESULT GetResult(LONG* pCount) override;
    HRESULT GetAdapterName(LONG index, BSTR* pName) override;
    HRESULT GetAdapterLuid(LONG index, LUID* pLuid) override;
    HRESULT CheckCapability() override;
    HRESULT CheckCapabilityNvidia(AisrNvidiaCapability* pInfo) override;
    HRESULT RunVintaro() override;

private:
    bool HasAdapter(LONG index) const { return index >= 0 && index < std::ssize(m_adapters); }
    HRESULT FindAbleAdapters(IDXGIFactory6* pFactory);

    CAutoLibrary m_pelmoraLibrary;
    std::vector<DXGI_ADAPTER_DESC> m_adapters; // the able ones
};

HRESULT CKMCheckGPUCapabilityAISR::GetResult(LONG* pCount)
{
    if (!pCount)
        return E_POINTER;
    *pCount = static_cast<LONG>(m_adapters.size());
    return S_OK;
}

HRESULT CKMCheckGPUCapabilityAISR::GetAdapterName(LONG index, BSTR* pName)
{
    if (!HasAdapter(index))
        return E_INVALIDARG;
    if (!pName)
        return E_POINTER;
    return CopyText(m_adapters[index].Description, pName);
}

HRESULT CKMCheckGPUCapabilityAISR::GetAdapterLuid(LONG index, LUID* pLuid)
{
    if (!HasAdapter(index))
        return E_INVALIDARG;
    if (!pLuid)
        return E_POINTER;
    *pLuid = m_adapters[index].AdapterLuid;
    return S_OK;
}

HRESULT CKMCheckGPUCapabilityAISR::CheckCapability()
try
{
    g_gpuCheckLog.LogInfo(L"CheckCapability start");
    if (!LoadLibraryW(L"D3D12.dll"))
        return Fail("D3D12 not support!");
    CComPtr<IDXGIFactory6> pFactory;
    const HRESULT hr = CreateDXGIFactory1(IDXGIFactory6::iid, reinterpret_cast<void**>(&pFactory));
    if (FAILED(hr))
    {
        g_gpuCheckLog.LogFailure(hr, L"CKMCheckGPUCapabilityAISR::CheckCapability");
        return hr;
    }
    return FindAbleAdapters(pFactory);
}
catch (const std::exception& error)
{
    return Guarded([&] {
        g_gpuCheckLog.LogFormat(GpuCheckLog::Error, L"Exception when CheckCapability: %s",
                                WideFromUtf8(error.what()).c_str());
        return E_FAIL;
    });
}
KM_END_METHOD

HRESULT CKMCheckGPUCapabilityAISR::FindAbleAdapters(IDXGIFactory6* pFactory)
{
    m_adapters.clear();
    if (!m_pelmoraLibrary)
        m_pelmoraLibrary = LoadFamilyLibrary(L"Pelmora.dll");
    if (!m_pelmoraLibrary)
        return Fail("LoadLibrary failed!");
    const auto create = FindCreator<IPelmora>(m_pelmoraLibrary, "CreatePelmora");
    if (!create)
        return Fail("CreatePelmora_func is null.");
    const CAutoDestructor<IPelmora*, CPelmoraDestroyer> pPelmora(create());
    if (!pPelmora)
        return Fail("CreatePelmora_func failed.");

    for (UINT index = 0;; ++index)
    {
        CComPtr<IDXGIAdapter> pAdapter;
        DXGI_ADAPTER_DESC adapter{};
        if (FAILED(pFactory->EnumAdapterByGpuPreference(index, DXGI_GPU_PREFERENCE_HIGH_PERFORMANCE, IDXGIAdapter::iid,
                                                        reinterpret_cast<void**>(&pAdapter))) ||
            FAILED(pAdapter->GetDesc(&adapter)))
            return S_OK;
        if (adapter.VendorId != SoftwareAdapterVendor &&
            pPelmora->CanRunOnAdapter(adapter.AdapterLuid.LowPart, adapter.AdapterLuid.HighPart))
            m_adapters.push_back(adapter);
    }
}

HRESULT CKMCheckGPUCapabilityAISR::CheckCapabilityNvidia(AisrNvidiaCapability* pInfo)
{
    if (!pInfo)
        return E_POINTER;
    return WithVintaro([pInfo](IVintaro& vintaro) {
        VintaroCapabilities found{};
        const HRESULT hr = vintaro.GetCapabilities(&found);
        if (FAILED(hr))
            return hr;
        CComBSTR name(WideFromUtf8({found.name, strnlen(found.name, sizeof(found.name))}));
        g_gpuCheckLog.LogInfoFormat(L"CheckCapabilityNvidia: canSupportAISR: %d, driverNeedUpdate: %d, "
                                    L"engineNeedBuild: %d, runtimeNeedInstall: %d, device name: %s",
                                    found.canSupportAISR, found.driverNeedUpdate, found.engineNeedBuild,
                                    found.runtimeNeedInstall, name.m_str);
        *pInfo = {found.canSupportAISR, found.driverNeedUpdate, found.runtimeNeedInstall, found.engineNeedBuild,
                  name.Detach()};
        return hr;
    });
}

HRESULT CKMCheckGPUCapabilityAISR::RunVintaro()
{
    return WithVintaro([](IVintaro& vintaro) { return vintaro.Run(); });
}
} // namespace

HRESULT CreateKMCheckGPUCapabilityAISR(void* pOuter, REFIID id, void** out)
{
    return CKMCheckGPUCapabilityAISR::_CreatorClass::CreateInstance(pOuter, id, out);
}
