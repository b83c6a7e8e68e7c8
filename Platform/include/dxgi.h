// The list of the machine's graphics adapters.
#pragma once

#include <objbase.h>

inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = MakeHResult(0x887A0002);

struct DXGI_ADAPTER_DESC
{
    WCHAR Description[128];
    UINT VendorId, DeviceId, SubSysId, Revision;
    SIZE_T DedicatedVideoMemory, DedicatedSystemMemory, SharedSystemMemory;
    LUID AdapterLuid;
};
struct IDXGIAdapter : IUnknown
{
    static constexpr IID iid = "{2411E7E1-12AC-4CCF-BD14-9798E8534DC0}"_guid;
    virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* description) = 0;
};

enum DXGI_GPU_PREFERENCE : UINT
{
    DXGI_GPU_PREFERENCE_HIGH_PERFORMANCE = 2,
};
struct IDXGIFactory6 : IUnknown
{
    static constexpr IID iid = "{C1B6694F-FF09-44A9-B03C-77900A0A1D17}"_guid;
    // DXGI_ERROR_NOT_FOUND behind the last one.
    virtual HRESULT EnumAdapterByGpuPreference(UINT index, DXGI_GPU_PREFERENCE preference, REFIID id, void** out) = 0;
};

// The factory lists the adapters that are there now.
HRESULT CreateDXGIFactory1(REFIID id, void** out);
