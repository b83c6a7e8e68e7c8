// Graphics adapters are the kernel's render devices; "D3D12.dll" is there when one of them is.
#include <BuiltInModules.h>
#include <ClassTable.h>
#include <PlatformSettings.h>
#include <dxgi.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <tuple>

namespace
{
namespace fs = std::filesystem;
// The digits behind this prefix become the adapter's number: "renderD128" gives a LUID whose
// LowPart is 128.
constexpr std::string_view RenderPrefix = "renderD";

// 0 where the device doesn't have the file.
uint64_t ReadNumber(const fs::path& path)
{
    // Reading stops at white space, so the line break behind a value is left out. A file that
    // can't be opened leaves the text empty, and strtoull makes 0 of that.
    std::string text;
    std::ifstream(path) >> text;
    return std::strtoull(text.c_str(), nullptr, text.starts_with("0x") ? 16 : 10);
}

DXGI_ADAPTER_DESC Describe(const fs::path& renderDevice)
{
    const fs::path device = renderDevice / "device";
    const auto id = [&](const char* name) { return static_cast<UINT>(ReadNumber(device / name)); };
    DXGI_ADAPTER_DESC adapter{};
    adapter.VendorId = id("vendor");
    adapter.DeviceId = id("device");
    // The device fills the upper half and the vendor the lower: 0x1234 and 0x5678 give 0x12345678.
    adapter.SubSysId = id("subsystem_device") << 16 | id("subsystem_vendor");
    adapter.Revision = id("revision");
    adapter.DedicatedVideoMemory = ReadNumber(device / "mem_info_vram_total");
    adapter.AdapterLuid.LowPart =
        static_cast<DWORD>(std::strtoul(renderDevice.filename().c_str() + RenderPrefix.size(), nullptr, 10));
    // With an error code, a missing link gives an empty path instead of an exception, and the name
    // below becomes "unknown".
    std::error_code none;
    const std::string driver = fs::read_symlink(device / "driver", none).filename();
    FormatBuffer(adapter.Description, std::size(adapter.Description), L"%s %04X:%04X",
                 driver.empty() ? L"unknown" : WideFromUtf8(driver).c_str(), adapter.VendorId, adapter.DeviceId);
    return adapter;
}

// More memory first, then by number. A machine without the folder has none.
HRESULT ListAdapters(std::vector<DXGI_ADAPTER_DESC>& adapters)
{
    std::error_code error;
    fs::directory_iterator entry(Utf8FromWide(PlatformSettingsScope::Get().renderDeviceFolder), error);
    // A failed open or step ends the walk without an exception, and devices found before it stay
    // in the list.
    for (; !error && entry != fs::directory_iterator(); entry.increment(error))
        if (entry->path().filename().native().starts_with(RenderPrefix))
            adapters.push_back(Describe(entry->path()));
    std::ranges::sort(adapters, [](const DXGI_ADAPTER_DESC& a, const DXGI_ADAPTER_DESC& b) {
        // The memory is compared with b and a swapped, which puts the larger first. Devices 128
        // with 2 GB, 129 and 130 with 8 GB each come out as 129, 130, 128.
        return std::tie(b.DedicatedVideoMemory, a.AdapterLuid.LowPart) <
               std::tie(a.DedicatedVideoMemory, b.AdapterLuid.LowPart);
    });
    return !error || error == std::errc::no_such_file_or_directory
               ? S_OK
               : HRESULT_FROM_WIN32(static_cast<LONG>(ErrorFromErrno(error.value())));
}

class Adapter : public CComObjectRootEx<CComMultiThreadModel>, public IDXGIAdapter
{
public:
    BEGIN_COM_MAP(Adapter)
    COM_INTERFACE_ENTRY(IDXGIAdapter)
    END_COM_MAP()

    HRESULT GetDesc(DXGI_ADAPTER_DESC* description) override
    {
        if (!description)
            return E_INVALIDARG;
        *description = m_description;
        return S_OK;
    }

    DXGI_ADAPTER_DESC m_description{};
};

class Factory : public CComObjectRootEx<CComMultiThreadModel>, public IDXGIFactory6
{
public:
    BEGIN_COM_MAP(Factory)
    COM_INTERFACE_ENTRY(IDXGIFactory6)
    END_COM_MAP()

    HRESULT FinalConstruct()
    {
        // The list is taken once, so an index means the same adapter for the whole life of a
        // factory.
        return Guarded([this] { return ListAdapters(m_adapters); });
    }
    HRESULT EnumAdapterByGpuPreference(UINT index, DXGI_GPU_PREFERENCE, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // This code lets a caller count upwards until the list ends. The preference has no
        // influence on the order.
        if (index >= m_adapters.size())
            return DXGI_ERROR_NOT_FOUND;
        CComPtr<IDXGIAdapter> adapter;
        // Each call makes a new object. QueryInterface gives the caller a reference of its own,
        // and CComPtr drops the first one on return, which destroys the object if the interface
        // isn't known.
        const HRESULT hr = CreateComponent<Adapter>(nullptr, IDXGIAdapter::iid, reinterpret_cast<void**>(&adapter));
        if (FAILED(hr))
            return hr;
        static_cast<Adapter*>(adapter.p)->m_description = m_adapters[index];
        return adapter->QueryInterface(id, out);
    }

private:
    std::vector<DXGI_ADAPTER_DESC> m_adapters;
};

bool HasAdapter()
{
    std::vector<DXGI_ADAPTER_DESC> adapters;
    // A list that can't be read counts as no adapter.
    return SUCCEEDED(ListAdapters(adapters)) && !adapters.empty();
}

const ModuleRegistration direct3D({L"D3D12.dll", {}, HasAdapter});
} // namespace

HRESULT CreateDXGIFactory1(REFIID id, void** out)
{
    return CreateComponent<Factory>(nullptr, id, out);
}
