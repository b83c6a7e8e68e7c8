#include "KMTTranscoder/System/Installation/ProductVersion.h"

#include <winver.h>

#include <vector>

ProductVersion GetProductVersion(const std::wstring& path)
{
    std::vector<BYTE> resource(path.empty() ? 0 : GetFileVersionInfoSizeW(path.c_str(), nullptr));
    void* root = nullptr;
    UINT size = 0;
    if (resource.empty() ||
        !GetFileVersionInfoW(path.c_str(), 0, static_cast<DWORD>(resource.size()), resource.data()) ||
        !VerQueryValueW(resource.data(), L"\\", &root, &size) || size < sizeof(VS_FIXEDFILEINFO))
        return {};
    const auto& info = *static_cast<const VS_FIXEDFILEINFO*>(root);
    return {static_cast<WORD>(info.dwProductVersionMS >> 16), static_cast<WORD>(info.dwProductVersionMS),
            static_cast<WORD>(info.dwProductVersionLS >> 16), static_cast<WORD>(info.dwProductVersionLS), 0};
}

ProductVersion GetModuleProductVersion(HMODULE module)
{
    return GetProductVersion(GetModuleFileName(module));
}

HMODULE LoadLibraryInVersionRange(const std::wstring& path, const ProductVersion& minimum,
                                  const ProductVersion& maximum, DWORD* pFlags)
{
    const ProductVersion version = GetProductVersion(path);
    if (version < minimum || version > maximum)
        return nullptr;
    if (pFlags)
        *pFlags = 0;
    return LoadLibraryW(path.c_str());
}
