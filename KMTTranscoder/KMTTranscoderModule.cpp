// The library as a server of COM classes: its module object, the map of its classes, its exports and registration.
#include "KMTTranscoder/KMTTranscoderModule.h"
#include "Interfaces/KMTProfileHelpers.h"
#include "Interfaces/KMTSystem.h"
#include "Interfaces/KMTTranscoders.h"
#include "Interfaces/KMTTransportStream.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/Realtime/SessionFactory.h"
#include "Runtime/DllHost.h"
#include "Runtime/Foundation.h"
#include "Runtime/Paths.h"

#include <rpcproxy.h>

#include <utility>

// Null until DllMain has handled DLL_PROCESS_ATTACH. It points to the static module object and
// doesn't own it.
CKMTTranscoderModuleBase* g_pKMTTranscoderModuleBase = nullptr;

// Worked out at the first call and kept, so m_hModule has to be set before. The pointer belongs to
// the module object.
const wchar_t* CKMTTranscoderModuleBase::GetModuleDirectory()
{
    if (m_strModuleDirectory.empty())
        m_strModuleDirectory = Paths::Folder(GetModuleFileName(m_hModule));
    return m_strModuleDirectory.c_str();
}

// The module owns the handles: a caller must not free what it gets, since a later call with the
// same name returns the same handle.
HMODULE CKMTTranscoderModuleBase::LoadLibraryCached(const wchar_t* fileName)
{
    if (!fileName)
        return nullptr;
    if (const auto found = m_libraries.find(fileName); found != m_libraries.end())
        return found->second;
    const HMODULE library = LoadLibraryW(fileName);
    // A failure isn't remembered, so the next call tries to load again.
    if (library)
        m_libraries.emplace(fileName, library);
    return library;
}

// Gives back the one reference that LoadLibraryCached took for each entry. The handles stay in the
// map, so nothing may ask for them afterwards.
void CKMTTranscoderModuleBase::FreeLibraries()
{
    for (const auto& [name, library] : m_libraries)
        FreeLibrary(library);
}

namespace
{
constexpr CLSID ProxyClass = "{2A559108-381C-413D-AD73-E8DD495A3B57}"_guid;
constexpr wchar_t AppId[] = L"{29EB903B-19F4-4F20-959A-87AD70EFD39B}";

// NoRemove protects the shared AppID key when the same script runs to unregister; the keys below
// it are removed.
constexpr wchar_t AppIdScript[] = L"HKCR { NoRemove AppID { %APPID% = s 'KMTTranscoder' "
                                  L"'KMTTranscoder.DLL' { val AppID = s '%APPID%' } } }";
// ForceRemove clears an existing key of the class before writing, so no old values survive a new
// registration.
constexpr wchar_t ClassScript[] =
    L"HKCR { NoRemove CLSID { ForceRemove %CLSID% = s '%DESCRIPTION%' { "
    L"InprocServer32 = s '%MODULE%' { val ThreadingModel = s 'Free' } val AppID = s '%APPID%' } } }";

// Classes that are also made in the DLL host.
constexpr CLSID SessionFactory = CLSID_KMRTTTranscoderDirectShowDefaultSessionFactoryInProc;

// One row feeds both the ATL object map and the registration. A null description is what tells
// UpdateRegistry that the class belongs to the DLL host.
struct ClassRow
{
    CLSID clsid;
    const wchar_t* description; // null: made in the DLL host
    AtlCreator create;          // null: made in the DLL host
    AtlCreator makeClassObject;
};

// ATL hands create to the class factory, which calls it for each new object.
constexpr ClassRow InProcess(const CLSID& clsid, AtlCreator create, const wchar_t* description)
{
    return {clsid, description, create, &CComClassFactoryCreator<CComClassFactory>::CreateInstance};
}
// The class with this clsid is a front: its factory has InProcessClass made in the host. That
// class is a template argument, so each pair gets a factory type of its own.
template <const CLSID& InProcessClass> constexpr ClassRow InHost(const CLSID& clsid)
{
    using Factory = KMDllHost::CComOutOfProcessFactory<0, 0, InProcessClass>;
    return {clsid, nullptr, nullptr, &CComClassFactoryCreator<Factory>::CreateInstance};
}

// In the order of registration.
const ClassRow Classes[] = {
    InProcess(CLSID_KMRTTStreamWrapperFactory, CreateStreamWrapperFactory, L"KMRTTStreamWrapperFactory Class"),
    InProcess(CLSID_KMTranscoderProfileFactory, CreateKMTranscoderProfileFactory, L"KMTTranscode0ProfileFactory Class"),
    InProcess(SessionFactory, CreateKMTTranscoderDirectShowDefaultSessionFactory,
              L"KMTTranscode0DirectShowDefaultSessionFactoryInProc Class"),
    InHost<SessionFactory>(CLSID_KMRTTTranscoderDirectShowDefaultSessionFactory),
    InProcess(CLSID_KMTKDSystemEnumeratorHelper, CreateKMTKDSystemEnumeratorHelper,
              L"KMTKDSystemEnumeratorHelper Class"),
    InProcess(CLSID_KMCheckGPUCapabilityAISR, CreateKMCheckGPUCapabilityAISR, L"KMCheckGPUCapabilityAISR Class"),
    InProcess(CLSID_KMGeneralHWAEnumerator, CreateKMGeneralHWAEnumerator, L"KMGeneralHWAEnumerator Class"),
    InHost<CLSID_KMGeneralHWAEnumerator>(CLSID_KMGeneralHWAEnumerator_OutOfProcess),
    InProcess(CLSID_KMHardwareAccelerationEnumerator, CreateKMHardwareAccelerationEnumerator,
              L"KMHardwareAccelerationEnumerator Class"),
    InHost<CLSID_KMHardwareAccelerationEnumerator>(CLSID_KMHardwareAccelerationEnumerator_OutOfProcess),
    InProcess(CLSID_KMHardwareAccelerationEnumeratorEx, CreateKMHardwareAccelerationEnumeratorEx,
              L"KMHardwareAccelerationEnumeratorEx Class"),
    InHost<CLSID_KMHardwareAccelerationEnumeratorEx>(CLSID_KMHardwareAccelerationEnumeratorEx_OutOfProcess),
    InProcess(CLSID_KMLanguageEnumerator, CreateKMLanguageEnumerator, L"KMLanguageEnumerator Class"),
    InProcess(CLSID_KMTProfileHelperFactory, CreateKMTProfileHelperFactory, L"KMTProfileHelperFactory Class"),
    InProcess(CLSID_KMProfileFactoryGeneric, CreateKMProfileFactoryGeneric, L"KMProfileFactoryGeneric Class"),
    InProcess(CLSID_KMRTTTranscoderRegistry, CreateKMTTranscoderRegistry, L"KMTTranscode0Registry Class"),
    InProcess(CLSID_KMTTransportStreamConverter, CreateTransportStreamConverter, L"KMTTransportStreamConverter Class"),
    InProcess(CLSID_KMTVideoBD, CreateKMTVideoBD, L"KMTVideoBD Class"),
    InProcess(CLSID_KMTVideoDvd, CreateKMTVideoDvd, L"KMTVideoDvd Class"),
    InProcess(CLSID_KMTranscoderManager, CreateKMTranscoderManager, L"KMTranscoderManager Class"),
    InHost<CLSID_KMTranscoderManager>(CLSID_KMTranscoderManager_OutOfProcess),
};
constexpr size_t ClassCount = std::size(Classes);

// ATL passes nothing but the flag to a registration function, so the row has to be part of the
// function itself: UpdateRegistry<0> serves the first row, UpdateRegistry<1> the second.
template <size_t Row> HRESULT UpdateRegistry(BOOL add)
try
{
    const ClassRow& row = Classes[Row];
    if (!row.description)
        return KMDllHost::UpdateRegistryOutOfProcessFactory(row.clsid, add);
    // The same script adds or removes, depending on the flag. The path comes from the module's
    // handle, so DllMain must have run before.
    return RunRegistrarScript(ClassScript,
                              {{L"CLSID", GuidToText(row.clsid)},
                               {L"DESCRIPTION", row.description},
                               {L"MODULE", GetModuleFileName(g_pKMTTranscoderModuleBase->m_hModule)},
                               {L"APPID", AppId}},
                              add);
}
KM_END_METHOD

class CKMTTranscoderModule : public CKMTTranscoderModuleBase, public CAtlDllModuleT<CKMTTranscoderModule>
{
public:
    // Delegates to get the row numbers 0 to ClassCount - 1 as a pack that the other constructor
    // can expand.
    CKMTTranscoderModule() : CKMTTranscoderModule(std::make_index_sequence<ClassCount>()) {}

private:
    // Makes one map entry for each row; the first is {&Classes[0].clsid, &UpdateRegistry<0>, ...}.
    // The entries point into Classes, which is defined above and therefore outlives the module
    // object.
    template <size_t... Rows>
    explicit CKMTTranscoderModule(std::index_sequence<Rows...>)
        : m_objectMap{
              {&Classes[Rows].clsid, &UpdateRegistry<Rows>, Classes[Rows].makeClassObject, Classes[Rows].create}...}
    {
        // Called in the body because the bases are constructed before m_objectMap, and so can't be
        // given it filled.
        SetObjectMap(m_objectMap, ClassCount);
    }

    const _ATL_OBJMAP_ENTRY m_objectMap[ClassCount];
} module;

// Registration writes texts for the whole system, whatever the calling thread has set.
class CSystemLocale
{
public:
    // The member initializer of m_before has already read the old locale when this body runs.
    CSystemLocale() { SetThreadLocale(LOCALE_SYSTEM_DEFAULT); }
    ~CSystemLocale() { SetThreadLocale(m_before); }
    // A copy would set the old locale back at its own end, too early for the original.
    CSystemLocale(const CSystemLocale&) = delete;
    CSystemLocale& operator=(const CSystemLocale&) = delete;

private:
    const LCID m_before = GetThreadLocale();
};
} // namespace

// --------------------------------------------------------------------------------------------------------- exports
extern "C"
{
    BOOL DllMain(HMODULE hModule, DWORD reason, void*)
    {
        // Thread notifications need no work and just return TRUE.
        if (reason == DLL_PROCESS_ATTACH)
        {
            // The handle is set before the pointer is published, so whoever reaches the module
            // through the pointer finds it.
            module.m_hModule = hModule;
            g_pKMTTranscoderModuleBase = &module;
        }
        else if (reason == DLL_PROCESS_DETACH)
            module.FreeLibraries();
        return TRUE;
    }

    HRESULT DllGetClassObject(REFCLSID clsid, REFIID id, void** out)
    {
        // The proxy code is asked first, as it knows the class that serves the interfaces'
        // proxies; what it doesn't know goes to the object map.
        const HRESULT hr = NdrDllGetClassObject(clsid, id, out, ProxyClass);
        return hr == S_OK ? hr : module.DllGetClassObject(clsid, id, out);
    }

    HRESULT DllCanUnloadNow()
    {
        const HRESULT hr = NdrDllCanUnloadNow();
        // Both have to agree: S_OK comes back when neither the proxies nor the module's own
        // objects are in use.
        return hr == S_OK ? module.DllCanUnloadNow() : hr;
    }

    HRESULT DllRegisterServer()
    try
    {
        // Lives to the end of the function, so all three steps below run with the system's locale.
        const CSystemLocale locale;
        // The AppID comes first because the classes refer to it, and the proxies come last. A
        // failing step skips the later ones and leaves the earlier ones registered.
        HRESULT hr = RunRegistrarScript(AppIdScript, {{L"APPID", AppId}}, TRUE);
        if (SUCCEEDED(hr))
            hr = module.RegisterServer();
        return SUCCEEDED(hr) ? NdrDllRegisterProxy(module.m_hModule, ProxyClass) : hr;
    }
    KM_END_METHOD

    HRESULT DllUnregisterServer()
    try
    {
        const CSystemLocale locale;
        // The classes go before the AppID that they refer to, the reverse of the registration.
        HRESULT hr = module.UnregisterServer();
        if (SUCCEEDED(hr))
            hr = RunRegistrarScript(AppIdScript, {{L"APPID", AppId}}, FALSE);
        // Registered once more, so that there is something to remove.
        if (SUCCEEDED(hr))
            hr = NdrDllRegisterProxy(module.m_hModule, ProxyClass);
        return SUCCEEDED(hr) ? NdrDllUnregisterProxy(module.m_hModule, ProxyClass) : hr;
    }
    KM_END_METHOD

    HRESULT DllInstall(BOOL, LPCWSTR)
    {
        // Accepts both install and uninstall without doing anything; the registration is left to
        // the two functions above.
        return S_OK;
    }
}

namespace
{
// The system's loader calls no entry point here: this does, right after the module object was made.
struct CLoader
{
    // The handle is found from the address of an object that lies in this binary, since no loader
    // passes it in.
    CLoader() { DllMain(GetModuleOfAddress(&module), DLL_PROCESS_ATTACH, nullptr); }
    // This object was made after the module object, so it is destroyed before it, and
    // FreeLibraries still finds its map.
    ~CLoader() { DllMain(module.m_hModule, DLL_PROCESS_DETACH, nullptr); }
} loader;
} // namespace
