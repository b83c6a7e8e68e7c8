/*
 * Creates a media object straight from a plug-in library and puts it into a DMO wrapper filter.
 * CreateMediaObject finds the library by class ID, loads it through the module and asks its class
 * factory for the object. LoadPluginDmo then hands that object to the wrapper and gives the filter
 * to the caller.
 */
#include "KMTTranscoder/GraphBuilders/Transform/PluginDmo.h"

#include "KMTTranscoder/KMTTranscoderModule.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <algorithm>

namespace
{
constexpr wchar_t PluginFolder[] = L"..\\Qelo\\plug-ins\\";
struct Plugin
{
    CLSID clsid;
    const wchar_t* library;
};
constexpr Plugin Plugins[] = {{CLSID_KDColorDMO, L"KDColorDMO.dll"}, {CLSID_KDDenoiseDMO, L"KDDenoiseDMO.dll"}};

HRESULT CreateMediaObject(CKMTTranscoderModuleBase& module, REFCLSID clsid, IMediaObject** ppObject)
{
    const Plugin* const plugin = std::ranges::find(Plugins, clsid, &Plugin::clsid);
    if (plugin == std::end(Plugins))
        return E_FAIL;
    const std::wstring path = std::wstring(module.GetModuleDirectory()) + PluginFolder + plugin->library;
    const HMODULE library = module.LoadLibraryCached(path.c_str());
    const FARPROC entry = library ? GetProcAddress(library, "DllGetClassObject") : nullptr;
    if (!entry)
        return E_FAIL;
    CComPtr<IClassFactory> pFactory;
    // Asking the library's own entry point for the factory means that the class needs no COM
    // registration.
    KM_TRY(reinterpret_cast<HRESULT (*)(REFCLSID, REFIID, void**)>(entry)(clsid, IID_PPV_ARGS(&pFactory)));
    return pFactory->CreateInstance(nullptr, IID_PPV_ARGS(ppObject));
}
} // namespace

HRESULT LoadPluginDmo(CLSID clsidDmo, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!g_pKMTTranscoderModuleBase)
        return E_POINTER;
    CComPtr<IMediaObject> pObject;
    CComPtr<IBaseFilter> pFilter;
    CComPtr<IKDDMOWrapper> pWrapper;
    // Made before the wrapper, so an unknown class ID or a missing library ends the call without
    // creating a filter.
    KM_TRY(CreateMediaObject(*g_pKMTTranscoderModuleBase, clsidDmo, &pObject));
    KM_TRY(pFilter.CoCreateInstance(KavoDigital::CLSID_KavoDigital_DMOWrapper));
    KM_TRY(pFilter.QueryInterface(&pWrapper));
    KM_TRY(pWrapper->SetMediaObject(pObject));
    return pFilter.CopyTo(ppFilter);
}
