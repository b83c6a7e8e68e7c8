/*
 * Checks the transcoder library from outside: its DLL entry points, its registration, its cache of
 * plug-ins, and the objects it has made in a host process. DllCanUnloadNow serves as the measure
 * for leaks, since it gives S_OK once no object, factory or lock is left. That count is shared by
 * the whole process, so a test has to release what it took before it asks. Tests that register
 * classes or swap the settings do so through scope objects.
 */
#include "Interfaces/KMTProfileHelpers.h"
#include "Interfaces/KMTRealtime.h"
#include "Interfaces/KMTSystem.h"
#include "Interfaces/KMTTranscoders.h"
#include "Interfaces/KMTTransportStream.h"
#include "KMTTranscoder/KMTTranscoderModule.h"
#include "KMTTranscoder/Realtime/SessionFactory.h"
#include "Runtime/DllHost.h"
#include "Support/Com.h"
#include "Support/TempFolder.h"
#include "Support/Waiting.h"

#include <BuiltInModules.h>
#include <ClassTable.h>
#include <KavoServices.h>
#include <PlatformSettings.h>
#include <rpcproxy.h>
#include <zlib.h>

extern "C"
{
    HRESULT DllGetClassObject(REFCLSID clsid, REFIID id, void** out);
    HRESULT DllCanUnloadNow();
    HRESULT DllRegisterServer();
    HRESULT DllUnregisterServer();
}

namespace
{
constexpr CLSID manager = "{75B9BD92-280E-4B7F-9DB2-70AF704A7A14}"_guid;
constexpr CLSID managerInHost = "{83BC4D85-C6F4-46D5-81BC-73F90417D827}"_guid;
constexpr CLSID proxy = "{2A559108-381C-413D-AD73-E8DD495A3B57}"_guid;

// Tells a missing key from a missing value: the first gives "<no key>", the second an empty text.
std::wstring ReadKey(const std::wstring& name, const wchar_t* value = nullptr)
{
    HKEY key = nullptr;
    if (RegOpenKeyExW(HKEY_CLASSES_ROOT, name.c_str(), 0, KEY_READ, &key) != ERROR_SUCCESS)
        return L"<no key>";
    // Zeroed, so that the text is empty when the query fails; its result isn't looked at.
    wchar_t text[1000] = {};
    DWORD size = sizeof text;
    RegQueryValueExW(key, value, nullptr, nullptr, reinterpret_cast<BYTE*>(text), &size);
    RegCloseKey(key);
    return text;
}
} // namespace

TEST(Module, OffersClassObjects)
{
    CComPtr<IClassFactory> factory, again;
    EXPECT_EQ(DllGetClassObject(managerInHost, IID_PPV_ARGS(&factory)), S_OK);
    EXPECT_EQ(DllGetClassObject(managerInHost, IID_PPV_ARGS(&again)), S_OK);
    // Both requests got the same factory, not two equal ones.
    EXPECT_TRUE(factory == again.p);
    // Starts as something other than null, so the check below shows that a refused call clears its
    // output.
    void* object = factory.p;
    EXPECT_EQ(factory->CreateInstance(factory, IUnknown::iid, &object), CLASS_E_NOAGGREGATION);
    EXPECT_EQ(object, nullptr);
    again = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    // The lock alone now keeps the library loaded, after the last reference to the factory is
    // gone.
    EXPECT_EQ(factory->LockServer(TRUE), S_OK);
    factory = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    // A factory is needed again to undo the lock. Without this, every later question about
    // unloading would get S_FALSE.
    EXPECT_EQ(DllGetClassObject(managerInHost, IID_PPV_ARGS(&factory)), S_OK);
    EXPECT_EQ(factory->LockServer(FALSE), S_OK);
    factory = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_OK);

    // A class of the map, alone and as a part of another object.
    CComPtr<IUnknown> profiles, part;
    constexpr CLSID profileFactory = "{D5E1B5DD-FD6F-4011-8496-9EA7BC035883}"_guid;
    EXPECT_EQ(profiles.CoCreateInstance(profileFactory), S_OK);
    // The first object acts as the outer one of the second, so the part has to be released before
    // it.
    EXPECT_EQ(part.CoCreateInstance(profileFactory, profiles), S_OK);
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    part = nullptr;
    profiles = nullptr;

    CComPtr<IPSFactoryBuffer> proxies;
    EXPECT_EQ(DllCanUnloadNow(), S_OK);
    // The factory for proxies isn't a class factory, yet it has to keep the library loaded in the
    // same way.
    EXPECT_EQ(DllGetClassObject(proxy, IID_PPV_ARGS(&proxies)), S_OK);
    EXPECT_EQ(DllCanUnloadNow(), S_FALSE);
    proxies = nullptr;
    EXPECT_EQ(DllCanUnloadNow(), S_OK);

    void* nothing = &factory;
    EXPECT_EQ(DllGetClassObject(GUID_NULL, IClassFactory::iid, &nothing), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_EQ(nothing, nullptr);
    EXPECT_EQ(DllGetClassObject(manager, IClassFactory::iid, nullptr), E_POINTER);
}

TEST(Module, MakesEveryClass)
{
    const struct
    {
        CLSID clsid;
        // Says whether the class may be created inside an outer object. The classes marked false
        // must refuse with CLASS_E_NOAGGREGATION, though they can be created alone.
        bool canBePart = true;
    } classes[] = {
        {CLSID_KMRTTStreamWrapperFactory},
        {CLSID_KMTranscoderProfileFactory},
        {CLSID_KMRTTTranscoderDirectShowDefaultSessionFactoryInProc},
        {CLSID_KMRTTTranscoderDirectShowDefaultSessionFactory, false},
        {CLSID_KMTKDSystemEnumeratorHelper},
        {CLSID_KMCheckGPUCapabilityAISR, false},
        {CLSID_KMGeneralHWAEnumerator},
        {CLSID_KMGeneralHWAEnumerator_OutOfProcess, false},
        {CLSID_KMHardwareAccelerationEnumerator},
        {CLSID_KMHardwareAccelerationEnumerator_OutOfProcess, false},
        {CLSID_KMHardwareAccelerationEnumeratorEx},
        {CLSID_KMHardwareAccelerationEnumeratorEx_OutOfProcess, false},
        {CLSID_KMLanguageEnumerator},
        {CLSID_KMTProfileHelperFactory},
        {CLSID_KMProfileFactoryGeneric},
        {CLSID_KMRTTTranscoderRegistry},
        {CLSID_KMTTransportStreamConverter},
        {CLSID_KMTVideoBD},
        {CLSID_KMTVideoDvd},
        {CLSID_KMTranscoderManager},
        {CLSID_KMTranscoderManager_OutOfProcess, false},
    };
    for (const auto& [clsid, canBePart] : classes)
    {
        SCOPED_TRACE(Utf8FromWide(GuidToText(clsid)));
        // The part is declared last and so is released first, while its outer object still exists.
        CComPtr<IUnknown> object, part;
        ASSERT_EQ(object.CoCreateInstance(clsid), S_OK);
        EXPECT_EQ(part.CoCreateInstance(clsid, object), canBePart ? S_OK : CLASS_E_NOAGGREGATION);
    }
    // Asked repeatedly, because the count may reach zero a little after the last release.
    EXPECT_TRUE(Eventually([] { return DllCanUnloadNow() == S_OK; })); // the host's thread ends by itself
}

TEST(Module, RegistersItsClasses)
{
    const TempFolder folder;
    PlatformSettingsScope settings([&](PlatformSettings& system) { system.registryFile = folder / L"registry"; });
    const std::wstring registry = L"CLSID\\{805164C5-0A51-49BC-AC04-8D6593EEA7E6}";
    const std::wstring inHost = L"CLSID\\" + GuidToText(managerInHost);
    ASSERT_EQ(DllRegisterServer(), S_OK);
    EXPECT_EQ(ReadKey(registry), L"KMTTranscode0Registry Class");
    EXPECT_EQ(ReadKey(registry, L"AppID"), L"{29EB903B-19F4-4F20-959A-87AD70EFD39B}");
    EXPECT_EQ(ReadKey(registry + L"\\InprocServer32", L"ThreadingModel"), L"Free");
    // The registered path is that of the library which holds the entry points, not that of the
    // test program.
    EXPECT_EQ(ReadKey(registry + L"\\InprocServer32"),
              GetModuleFileName(GetModuleOfAddress(reinterpret_cast<void*>(&DllRegisterServer))));
    EXPECT_EQ(ReadKey(inHost + L"\\InprocServer32", L"ThreadingModel"), L"both");
    // Empty means that the key is there but has no name; a missing key would read "<no key>".
    EXPECT_EQ(ReadKey(inHost), L"");
    EXPECT_EQ(ReadKey(L"AppID\\KMTTranscoder.DLL", L"AppID"), L"{29EB903B-19F4-4F20-959A-87AD70EFD39B}");

    // Takes one class out beforehand, so that unregistering meets a key that no longer exists and
    // must still succeed.
    EXPECT_EQ(KMDllHost::UpdateRegistryOutOfProcessFactory(managerInHost, FALSE), S_OK);
    EXPECT_EQ(DllUnregisterServer(), S_OK) << "though one was gone already";
    for (const std::wstring& key : {registry, inHost, L"CLSID\\" + GuidToText(proxy),
                                    std::wstring(L"AppID\\{29EB903B-19F4-4F20-959A-87AD70EFD39B}")})
        EXPECT_EQ(ReadKey(key), L"<no key>");
    // The parent key is shared with other programs, so it has to survive.
    EXPECT_EQ(ReadKey(L"AppID"), L"");
}

TEST(Module, LoadsEachPlugInOnce)
{
    const std::wstring folder = g_pKMTTranscoderModuleBase->GetModuleDirectory();
    // File names are appended directly, as in the next line, so the separator must be there.
    EXPECT_TRUE(folder.ends_with(L"/"));
    EXPECT_TRUE(PathFileExistsW((folder + L"libKMTTranscoder.so").c_str()));

    // An instance of its own, so the cache starts empty and the global module's cache isn't
    // touched.
    CKMTTranscoderModuleBase module;
    EXPECT_EQ(module.LoadLibraryCached(nullptr), nullptr);
    EXPECT_EQ(module.LoadLibraryCached(L"Plug.dll"), nullptr);
    HMODULE loaded = nullptr;
    {
        const ModuleRegistration plugIn({L"Plug.dll", {}, {}}, ModuleKind::Test);
        // The same name failed a moment ago. Had the failure been cached, this would give null
        // again.
        loaded = module.LoadLibraryCached(L"Plug.dll"); // a failure isn't remembered
        EXPECT_TRUE(loaded);
    }
    // The registration ended with the block, so the handle can come only from the cache.
    EXPECT_EQ(module.LoadLibraryCached(L"Plug.dll"), loaded);
    EXPECT_EQ(module.LoadLibraryCached(L"PLUG.dll"), nullptr) << "another spelling is another name";
    module.FreeLibraries();
}

// ------------------------------------------------------------------------------------------------------- DLL host
namespace
{
class Thing : public FakeObject<IPropertyBag>
{
public:
    // S_FALSE is a success that differs from the usual S_OK, so getting it back shows that the
    // call reached this object.
    HRESULT Read(LPCOLESTR, VARIANT*, IErrorLog*) override { return S_FALSE; }
    HRESULT Write(LPCOLESTR, VARIANT*) override { return E_NOTIMPL; }
};
constexpr CLSID thing = "{6D2B8E52-9E0B-4D3B-8A3C-0F9B5D9B9A01}"_guid;

HRESULT CreateThing(IUnknown** out, DWORD* processId = nullptr)
{
    return KMDllHost::CreateInstanceOutOfProcess(0, 0, GUID_NULL, thing, IUnknown::iid, reinterpret_cast<void**>(out),
                                                 processId);
}

// Registers and revokes a class object; cookies are given in turn.
DWORD TakeCookie()
{
    const CComPtr<IPropertyBag> object = Make<Thing>();
    DWORD cookie = 0;
    EXPECT_EQ(CoRegisterClassObject(thing, object, CLSCTX_LOCAL_SERVER, REGCLS_SINGLEUSE, &cookie), S_OK);
    EXPECT_EQ(CoRevokeClassObject(cookie), S_OK);
    return cookie;
}
} // namespace

TEST(DllHost, CreatesObjectsAndLeavesNothingBehind)
{
    // Makes the class known for the length of the test, so that a host can create it.
    const ClassRegistration registration({thing, &CreateComponent<Thing>, L"Thing"});
    const DWORD before = TakeCookie();
    CComPtr<IPropertyBag> object;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(KMDllHost::CreateInstanceOutOfProcess(0, 0, GUID_NULL, thing, IID_PPV_ARGS(&object)), S_OK);
    EXPECT_EQ(object->Read(nullptr, nullptr, nullptr), S_FALSE);
    CComPtr<IStream> stream;
    // The host creates the object, but the requested interface is missing. The error has to come
    // back, and this host too must clean up.
    EXPECT_EQ(KMDllHost::CreateInstanceOutOfProcess(0, 0, GUID_NULL, thing, IID_PPV_ARGS(&stream)), E_NOINTERFACE);
    const DWORD after = TakeCookie();
    // Three creations took one cookie each and the second TakeCookie took the fourth: if before is
    // 10, the hosts had 11 to 13 and after is 14.
    EXPECT_EQ(after - before, 4u); // each host had one
    // Revoking has to fail for all of them, because nothing that a host registered may still be
    // there.
    for (DWORD cookie = before; cookie < after; ++cookie)
        EXPECT_TRUE(FAILED(CoRevokeClassObject(cookie)));
}

TEST(DllHost, ToldWhyAHostEnded)
{
    std::wstring commandLine;
    // Exit codes become results in three ways: 0 without an object is E_FAIL, a system error such
    // as 5 is wrapped, and a code that is already a failed HRESULT passes unchanged.
    for (const auto& [code, expected] :
         std::initializer_list<std::pair<DWORD, HRESULT>>{{0, E_FAIL}, {5, E_ACCESSDENIED}, {0x80004004, E_ABORT}})
    {
        const ProgramRegistration program(L"KMDllHost.exe", [&, code = code](const std::wstring& line) {
            commandLine = line;
            return code;
        });
        CComPtr<IUnknown> object;
        DWORD processId = 0;
        EXPECT_EQ(CreateThing(&object, &processId), expected);
        // The caller learns the process number even though no object came back.
        EXPECT_NE(processId, 0u);
    }
    // The line is that of the last run. The factory's class id isn't known here, so just the parts
    // before and after it are compared.
    const std::wstring begin = FormatText(L"KMDllHost.exe CallerPID=%d CoInit=0 FactoryCLSID={", GetCurrentProcessId());
    EXPECT_TRUE(commandLine.starts_with(begin));
    EXPECT_TRUE(commandLine.ends_with(L"} KavoApplicationId=0 RegCls=0"));
}

// Only hosts that stand in some folder are shared; any library passes for one that the system's search finds.
TEST(DllHost, SharedHostsHaveAPlaceForEachClass)
{
    const TempFolder folder;
    const std::wstring host = folder / L"KMDllHost.exe";
    std::filesystem::copy_file(
        Utf8FromWide(GetModuleFileName(GetModuleOfAddress(reinterpret_cast<void*>(&zlibVersion)))), Utf8FromWide(host));
    // Puts the folder into the library search of the whole process, which is how
    // FindHostExecutable gets to the copy.
    SetDllDirectoryW((folder / L"").c_str());
    ASSERT_EQ(KMDllHost::FindHostExecutable(), host);

    const auto factoryOf = [](DWORD target) {
        CLSID factory{};
        // Sets the first field of the class id and leaves the others zero, so that each number is
        // a class of its own.
        EXPECT_TRUE(KMDllHost::GetFactoryClassId(GUID{target}, &factory));
        return factory;
    };
    const CLSID first = factoryOf(1), second = factoryOf(2);
    // Together with the two above this makes 500 classes, which fills the table.
    for (DWORD target = 3; target <= 500; ++target)
        factoryOf(target);
    // Lets the clock move on, so that the next use of class 1 counts as later than the filling.
    Sleep(20);
    // Returns the same factory and also renews class 1, which leaves class 2 as the one unused for
    // longest.
    EXPECT_EQ(factoryOf(1), first);
    factoryOf(501); // the table is full: takes the place that was used least lately
    EXPECT_EQ(factoryOf(1), first);
    // Class 501 took the place of class 2, which therefore gets a different factory when it comes
    // back.
    EXPECT_FALSE(factoryOf(2) == second);
    // Restores the usual search before the folder disappears.
    SetDllDirectoryW(nullptr);
}
