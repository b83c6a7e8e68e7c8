/*
 * Runs COM objects through creation, aggregation and release, then through the ways a class can be
 * found: the class table, class objects registered at run time, and the registry leading to a
 * module. Further tests cover registrar scripts, GUID texts, interface tables, modules, resources,
 * system facts and atoms. Many of them share the class id testClass and the counter of living
 * CNumber objects, so each has to give back its objects and registrations before it ends. Scope
 * objects do this for registrations and settings, which is why their order of declaration matters.
 */
#include "Support/TempFolder.h"

#include <BuiltInModules.h>
#include <ClassTable.h>
#include <PlatformSettings.h>
#include <rpcproxy.h>

#include <gtest/gtest.h>

#include <thread>

namespace
{
constexpr CLSID testClass = "{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E01}"_guid;

struct INumber : IUnknown
{
    static constexpr IID iid = "{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E02}"_guid;
    virtual int Get() = 0;
};
struct IOther : IUnknown
{
    static constexpr IID iid = "{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E03}"_guid;
};

// Shared by the tests, which expect alive to be 0 once their objects are gone; one leaked CNumber
// therefore makes later tests fail too. The counters are plain ints, so create and release CNumber
// objects on one thread.
int alive = 0;
// Counts calls of FinalRelease. It is set to 0 by the test that reads it, since other tests raise
// it as well.
int released = 0;

class CNumber : public CComObjectRootEx<CComMultiThreadModel>, public CComCoClass<CNumber, &testClass>, public INumber
{
public:
    BEGIN_COM_MAP(CNumber)
    COM_INTERFACE_ENTRY(INumber)
    COM_INTERFACE_ENTRY_AGGREGATE(IMarshal::iid, m_marshaler)
    END_COM_MAP()
    DECLARE_NO_REGISTRY()

    CNumber() { ++alive; }
    ~CNumber() { --alive; }
    // The marshaler is aggregated: it gets this object's IUnknown as its outer one, so an IMarshal
    // obtained through the map still has the identity of the number.
    HRESULT FinalConstruct() { return CoCreateFreeThreadedMarshaler(this->GetUnknown(), &m_marshaler); }
    // The pointer made here raises the count and drops it again while the object is already on its
    // way out. This must not start a second destruction, so the lifetime test expects released to
    // be exactly 1.
    void FinalRelease()
    {
        ++released;
        // May be handed out once more while it goes.
        const CComPtr<INumber> self(this);
        EXPECT_EQ(self->Get(), 42);
    }
    int Get() override { return 42; }

    CComPtr<IUnknown> m_marshaler;
};

// Hides the FinalConstruct of CNumber, so creation fails after the constructor has run. The object
// then has to be destroyed by whoever creates it, which alive shows.
class CRefuses : public CNumber
{
public:
    HRESULT FinalConstruct() { return E_ACCESSDENIED; }
};

// An aggregate: INumber comes from the inner object.
class COuter : public CComObjectRootEx<CComMultiThreadModel>, public IOther
{
public:
    BEGIN_COM_MAP(COuter)
    COM_INTERFACE_ENTRY(IOther)
    COM_INTERFACE_ENTRY_AGGREGATE(INumber::iid, m_inner)
    END_COM_MAP()
    HRESULT FinalConstruct()
    {
        // COM requires that an aggregated object is first asked for IUnknown. What comes back is
        // the inner object's own IUnknown, which does not delegate to the outer one and so can
        // control the inner lifetime.
        return CoCreateInstance(testClass, this->GetUnknown(), CLSCTX_ALL, IUnknown::iid,
                                reinterpret_cast<void**>(&m_inner));
    }
    void FinalRelease() { m_inner = nullptr; } // while this object still answers it
    CComPtr<IUnknown> m_inner;
};

// Makes a table entry for testClass whose function passes the outer object on to the creator, so
// the same entry serves plain and aggregated creation.
ClassEntry Aggregatable(std::wstring name, DWORD merit = 0)
{
    return {
        testClass,
        [](IUnknown* outer, REFIID id, void** out) { return CNumber::_CreatorClass::CreateInstance(outer, id, out); },
        std::move(name), merit};
}

// Asks by class id without an outer object; context decides which kinds of registration may
// answer.
HRESULT Create(INumber** out, DWORD context = CLSCTX_ALL)
{
    return CoCreateInstance(testClass, nullptr, context, IID_PPV_ARGS(out));
}
} // namespace

TEST(Objects, LiveFromCreationToLastRelease)
{
    CAtlModule module;
    // Objects raise the lock count of the module this global points to. It is set back at the end,
    // because module is a local variable.
    CAtlModule* const before = std::exchange(_pAtlModule, &module);
    released = 0;
    {
        CComPtr<INumber> number;
        ASSERT_EQ(CNumber::CreateInstance(&number), S_OK);
        EXPECT_EQ(module.GetLockCount(), 1);
        CComPtr<IMarshal> marshal;
        CComPtr<IOther> other;
        EXPECT_EQ(number.QueryInterface(&marshal), S_OK);
        EXPECT_EQ(number.QueryInterface(&other), E_NOINTERFACE);
        // Identity is decided by comparing the IUnknown of both sides, not the interface pointers,
        // which may differ within one object.
        EXPECT_TRUE(CComPtr<IUnknown>(number).IsEqualObject(marshal));
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(released, 1);
    CComObject<CRefuses>* refused = nullptr;
    // The constructor has run by the time FinalConstruct refuses. The caller gets the error and a
    // null pointer, and neither an object nor a lock on the module may remain.
    EXPECT_EQ(CComObject<CRefuses>::CreateInstance(&refused), E_ACCESSDENIED);
    EXPECT_EQ(refused, nullptr);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(module.GetLockCount(), 0);
    _pAtlModule = before;
}

TEST(Objects, AreAggregated)
{
    // Stands outside the block, so the objects are released before their class is taken out of the
    // table.
    const ClassRegistration registration(Aggregatable(L"Number"));
    {
        CComObject<COuter>* object = nullptr;
        ASSERT_EQ(CComObject<COuter>::CreateInstance(&object), S_OK);
        // CreateInstance of CComObject hands out an object with a count of 0; this pointer takes
        // the first reference and later ends the object.
        const CComPtr<IOther> outer(object);
        CComPtr<INumber> number;
        CComPtr<IOther> back;
        // The request travels from the outer map to m_inner. The INumber that returns delegates
        // its own QueryInterface to the outer object, so the way back to IOther works and both
        // share one identity.
        ASSERT_EQ(outer.QueryInterface(&number), S_OK);
        EXPECT_EQ(number->Get(), 42);
        EXPECT_EQ(number.QueryInterface(&back), S_OK);
        EXPECT_TRUE(CComPtr<IUnknown>(number).IsEqualObject(outer));

        // Any address other than null will do: it shows that the failing call clears its result.
        void* other = &other;
        // With an outer object given, a first request for anything but IUnknown is refused.
        EXPECT_EQ(CoCreateInstance(testClass, outer, CLSCTX_ALL, INumber::iid, &other), CLASS_E_NOAGGREGATION);
        EXPECT_EQ(other, nullptr);
    }
    EXPECT_EQ(alive, 0);
}

TEST(Objects, StandAloneOrNotInOneClass)
{
    {
        // CComPolyObject covers both cases with one class; a null outer object makes it stand
        // alone.
        CComPtr<INumber> number;
        using Creator = CComCreator<CComPolyObject<CNumber>>;
        ASSERT_EQ(Creator::CreateInstance(nullptr, INumber::iid, reinterpret_cast<void**>(&number)), S_OK);
        EXPECT_EQ(CComPtr<INumber>(number)->Get(), 42);
    }
    EXPECT_EQ(alive, 0);
}

TEST(Classes, AreFoundInOrder)
{
    CComPtr<INumber> number;
    // Not a real object, just something that the failing call has to overwrite with null. It is
    // set through p, without counting, and must be gone before the pointer would release it.
    number.p = reinterpret_cast<INumber*>(&number);
    EXPECT_EQ(CoCreateInstance(testClass, nullptr, CLSCTX_ALL, INumber::iid, reinterpret_cast<void**>(&number.p)),
              REGDB_E_CLASSNOTREG);
    EXPECT_EQ(number.p, nullptr);

    const ClassRegistration registration(Aggregatable(L"Number"));
    EXPECT_EQ(Create(&number), S_OK);
    // The table entry does not answer when a local server alone is asked for.
    EXPECT_EQ(Create(&number, CLSCTX_LOCAL_SERVER), REGDB_E_CLASSNOTREG);
    {
        // Hides the class while in scope; afterwards the registration above answers again.
        const ClassRemoval removal(testClass);
        EXPECT_EQ(Create(&number), REGDB_E_CLASSNOTREG);
    }

    // A class object registered at run time goes before everything else, one for single use once.
    struct CRefusingFactory : CComClassFactory
    {
        // The error code serves as a mark: E_ACCESSDENIED from Create tells that this factory was
        // asked and not the table entry.
        HRESULT CreateInstance(IUnknown*, REFIID, void** out) override
        {
            *out = nullptr;
            return E_ACCESSDENIED;
        }
    };
    CComObjectNoLock<CRefusingFactory>* factory = nullptr;
    ASSERT_EQ(CComObjectNoLock<CRefusingFactory>::Construct(&factory), S_OK);
    const CComPtr<IClassFactory> holder(factory);
    for (const DWORD flags : {REGCLS_SINGLEUSE, REGCLS_MULTIPLEUSE})
    {
        DWORD cookie = 0;
        ASSERT_EQ(CoRegisterClassObject(testClass, holder, CLSCTX_LOCAL_SERVER, flags, &cookie), S_OK);
        EXPECT_EQ(Create(&number, CLSCTX_LOCAL_SERVER), E_ACCESSDENIED);
        // The call before has used up a factory for single use, so the table entry answers with
        // S_OK. One for multiple use still stands in front and refuses.
        EXPECT_EQ(Create(&number), flags == REGCLS_SINGLEUSE ? S_OK : E_ACCESSDENIED);
        // The cookie stays valid until it is revoked, even if the single use is over. A second
        // attempt below has to fail.
        EXPECT_EQ(CoRevokeClassObject(cookie), S_OK);
        EXPECT_EQ(Create(&number), S_OK);
        EXPECT_TRUE(FAILED(CoRevokeClassObject(cookie)));
    }
}

TEST(Classes, AreListedByMerit)
{
    const auto entry = [](const wchar_t* name, DWORD merit, uint32_t number) {
        return ClassEntry{{number, 0, 0, {}}, {}, name, merit};
    };
    // Names with equal merit are given out of order, and the merits near the top of the range
    // would turn negative if they were treated as signed.
    const ClassRegistration registration({entry(L"b", 1, 1), entry(L"a", 1, 2), entry(L"c", 0xFFFFFFFF, 3)});
    // Has the same class id as "b", number 1, and replaces it because it was registered later.
    // That leaves c with 0xFFFFFFFF, newer with 0xFFFFFFFE and a with 1.
    const ClassRegistration newer(entry(L"newer", 0xFFFFFFFE, 1));
    std::wstring order;
    // Classes registered elsewhere are in the list too, so the loop picks out the ids made by
    // entry.
    for (const ClassEntry& known : GetClasses())
        if (known.clsid.Data2 == 0 && known.clsid.Data1 <= 3)
            order += known.name + L" ";
    EXPECT_EQ(order, L"c newer a ");
}

// What a library with classes exports.
static HRESULT GetTestClassObject(REFCLSID clsid, REFIID id, void** out)
{
    // A class factory is created with the function it shall call later in place of an outer
    // object, hence the cast of a function to void*.
    return clsid == testClass ? CNumber::_ClassFactoryCreatorClass::CreateInstance(
                                    reinterpret_cast<void*>(&CNumber::_CreatorClass::CreateInstance), id, out)
                              : CLASS_E_CLASSNOTAVAILABLE;
}

// Gives each test an empty registry in a file of its own. The folder "new" does not exist yet, so
// the first write has to create it. m_folder must be declared before m_settings: the settings use
// its path and are restored before the folder goes.
class Registry : public testing::Test
{
protected:
    // Opens the key afresh and gives the text stored under the name. Failures become the marks
    // "<no key>" and "<no value>", and a DWORD becomes "number", so one comparison covers them
    // all. Texts that do not fit into 256 characters with their terminator also end as "<no
    // value>".
    static std::wstring Value(HKEY root, const std::wstring& key, const wchar_t* name)
    {
        HKEY opened = nullptr;
        if (RegOpenKeyExW(root, key.c_str(), 0, KEY_READ, &opened) != ERROR_SUCCESS)
            return L"<no key>";
        wchar_t text[256];
        DWORD size = sizeof(text), type = 0;
        const LONG error = RegQueryValueExW(opened, name, nullptr, &type, reinterpret_cast<BYTE*>(text), &size);
        RegCloseKey(opened);
        return error != ERROR_SUCCESS ? L"<no value>" : type == REG_DWORD ? L"number" : text;
    }

    TempFolder m_folder;
    PlatformSettingsScope m_settings{
        [this](PlatformSettings& settings) { settings.registryFile = m_folder / L"new/registry"; }};
};

TEST_F(Registry, KeepsKeysAndValues)
{
    HKEY key = nullptr;
    EXPECT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo", 0, KEY_READ, &key), ERROR_FILE_NOT_FOUND);
    DWORD disposition = 0;
    // The missing parent key Kavo is created along the way and is opened by itself further down.
    ASSERT_EQ(RegCreateKeyExW(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo\\Log", 0, nullptr, 0, KEY_READ | KEY_WRITE, nullptr,
                              &key, &disposition),
              ERROR_SUCCESS);
    EXPECT_EQ(disposition, static_cast<DWORD>(REG_CREATED_NEW_KEY));
    // Separators, brackets, a backslash, a line break and a letter outside ASCII must all survive
    // storage, and the name of the value has some of them as well.
    const std::wstring text = L"=[a]\\b\nü";
    // The size is in bytes and includes the terminating zero: 8 characters and the zero make 36
    // bytes. The number is above INT32_MAX, so a signed conversion on the way would show.
    const DWORD textSize = static_cast<DWORD>((text.size() + 1) * sizeof(wchar_t)), number = 4000000000;
    EXPECT_EQ(RegSetValueExW(key, L"Log[=]File", 0, REG_SZ, reinterpret_cast<const BYTE*>(text.c_str()), textSize),
              ERROR_SUCCESS);
    EXPECT_EQ(RegSetValueExW(key, nullptr, 0, REG_DWORD, reinterpret_cast<const BYTE*>(&number), 4), ERROR_SUCCESS);
    // Keys and names are found regardless of case.
    EXPECT_EQ(Value(HKEY_LOCAL_MACHINE, L"software\\KAVO\\log", L"log[=]file"), text);

    DWORD size = 0, type = 0, read = 0;
    // Without a buffer the call reports just the type and the size needed.
    EXPECT_EQ(RegQueryValueExW(key, L"Log[=]File", nullptr, &type, nullptr, &size), ERROR_SUCCESS);
    EXPECT_EQ(size, textSize);
    EXPECT_EQ(type, static_cast<DWORD>(REG_SZ));
    // One byte short: the call fails but sets size to 4, and the next call depends on that value.
    size = 3;
    EXPECT_EQ(RegQueryValueExW(key, nullptr, nullptr, &type, reinterpret_cast<BYTE*>(&read), &size), ERROR_MORE_DATA);
    EXPECT_EQ(size, 4u);
    EXPECT_EQ(RegQueryValueExW(key, nullptr, nullptr, &type, reinterpret_cast<BYTE*>(&read), &size), ERROR_SUCCESS);
    EXPECT_EQ(read, number);
    RegCloseKey(key);

    ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo", 0, KEY_READ, &key), ERROR_SUCCESS);
    // The key was opened with KEY_READ, so setting a value is refused and must leave nothing
    // behind.
    EXPECT_EQ(RegSetValueExW(key, L"x", 0, REG_SZ, nullptr, 0), ERROR_ACCESS_DENIED);
    EXPECT_EQ(RegDeleteTreeW(key, L"Log"), ERROR_SUCCESS);
    EXPECT_EQ(RegDeleteTreeW(key, L"Log"), ERROR_FILE_NOT_FOUND);
    RegCloseKey(key);
    EXPECT_EQ(Value(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo", L"x"), L"<no value>");
    EXPECT_EQ(Value(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo\\Log", L""), L"<no key>");
}

TEST_F(Registry, ReplacesNoFileThatCannotBeRead)
{
    const std::filesystem::path file = m_folder.Path() / "new/registry";
    std::filesystem::create_directory(file.parent_path());
    // A link to itself cannot be resolved by any user, while missing permissions would not stop
    // root. Creating a key has to fail here, because starting with an empty registry would
    // overwrite a file whose content is unknown.
    std::filesystem::create_symlink(file, file);
    HKEY key = nullptr;
    EXPECT_NE(RegCreateKeyExW(HKEY_LOCAL_MACHINE, L"A", 0, nullptr, 0, KEY_WRITE, nullptr, &key, nullptr),
              ERROR_SUCCESS);
    EXPECT_TRUE(std::filesystem::is_symlink(file));
}

TEST_F(Registry, FollowsScripts)
{
    // The doubled quote stands for a single one, while quotes that come in with %NAME% must not
    // end the text. NoRemove keeps CLSID when unregistering; the class key below it goes with its
    // subkeys.
    const std::wstring script =
        L"HKCR { NoRemove CLSID { ForceRemove %ID% = s 'It''s %NAME%' { InprocServer32 = s '%MODULE%' "
        L"{ val ThreadingModel = s 'Free' } val Number = d '7' } } }";
    const std::map<std::wstring, std::wstring> replacements{
        {L"ID", L"{ABC}"}, {L"NAME", L"a 'class'"}, {L"MODULE", L"/lib/x y.so"}};
    ASSERT_EQ(RunRegistrarScript(script, replacements, TRUE), S_OK);
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID\\{ABC}", nullptr), L"It's a 'class'");
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID\\{ABC}", L"Number"), L"number");
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID\\{ABC}\\InprocServer32", L""), L"/lib/x y.so");
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID\\{ABC}\\InprocServer32", L"ThreadingModel"), L"Free");
    for (int i = 0; i < 2; ++i) // also when it is gone already
    {
        EXPECT_EQ(RunRegistrarScript(script, replacements, FALSE), S_OK);
        EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID\\{ABC}", nullptr), L"<no key>");
        // The key CLSID is still there, otherwise this would be "<no key>"; it merely has no
        // default value.
        EXPECT_EQ(Value(HKEY_CLASSES_ROOT, L"CLSID", nullptr), L"<no value>");
    }
    // In turn: an unknown root, a missing brace, an unknown replacement, an unknown type of value
    // and a text without its closing quote.
    for (const wchar_t* bad :
         {L"HKXX { }", L"HKCR { A", L"HKCR { %UNKNOWN% }", L"HKCR { A = x '1' }", L"HKCR { A = s 'open }"})
        EXPECT_TRUE(FAILED(RunRegistrarScript(bad, {}, TRUE))) << bad;
}

TEST_F(Registry, LeadsToTheServerOfAClass)
{
    // Stands in for a library file: loading this path gives a module whose DllGetClassObject is
    // the function above. The class is not found through it until the registry names the path.
    const ModuleRegistration module(
        {L"/servers/number.so", {{"DllGetClassObject", reinterpret_cast<FARPROC>(&GetTestClassObject)}}},
        ModuleKind::Test);
    CComPtr<INumber> number;
    EXPECT_EQ(Create(&number), REGDB_E_CLASSNOTREG);
    ASSERT_EQ(RunRegistrarScript(L"HKCR { CLSID { %ID% { InprocServer32 = s '/servers/number.so' } } }",
                                 {{L"ID", GuidToText(testClass)}}, TRUE),
              S_OK);
    // Goes from the class id to InprocServer32, from there to the module, and through its
    // DllGetClassObject to the factory that makes the number.
    EXPECT_EQ(Create(&number), S_OK);
}

TEST_F(Registry, HoldsTheProxyClass)
{
    constexpr CLSID proxy = "{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E04}"_guid;
    const std::wstring key = L"CLSID\\" + GuidToText(proxy) + L"\\InprocServer32";
    EXPECT_EQ(NdrDllRegisterProxy(nullptr, proxy), S_OK);
    // With a null module the executable itself is entered as the server.
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, key, nullptr), GetModuleFileName(nullptr));
    EXPECT_EQ(NdrDllUnregisterProxy(nullptr, proxy), S_OK);
    EXPECT_EQ(Value(HKEY_CLASSES_ROOT, key, nullptr), L"<no key>");
    {
        CComPtr<IPSFactoryBuffer> factory;
        EXPECT_EQ(NdrDllGetClassObject(proxy, IPSFactoryBuffer::iid, reinterpret_cast<void**>(&factory), proxy), S_OK);
        // The factory held here keeps the library in use; after the block nothing does, and the
        // answer changes to S_OK.
        EXPECT_EQ(NdrDllCanUnloadNow(), S_FALSE);
        EXPECT_NE(NdrDllGetClassObject(testClass, IUnknown::iid, reinterpret_cast<void**>(&factory), proxy), S_OK);
    }
    EXPECT_EQ(NdrDllCanUnloadNow(), S_OK);
}

TEST(Guids, AreTexts)
{
    constexpr GUID guid = "{0b5b3a51-6b36-4d5c-9a0e-6e2b6c1f7e01}"_guid;
    const std::wstring text = L"{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E01}";
    EXPECT_EQ(GuidToText(guid), text);
    wchar_t buffer[39];
    // 38 characters and the terminating zero need 39 places. With one fewer, the function gives 0.
    EXPECT_EQ(StringFromGUID2(guid, buffer, 39), 39);
    EXPECT_EQ(StringFromGUID2(guid, buffer, 38), 0);
    GUID read{};
    EXPECT_EQ(CLSIDFromString(L"{0b5b3a51-6b36-4d5c-9a0e-6e2b6c1f7e01}", &read), S_OK);
    EXPECT_EQ(read, guid);
    // No braces, a blank too many, a name in place of an id, and a G among the hexadecimal digits.
    // At the first of them read still holds guid, so it also shows that a failure clears the
    // result.
    for (const std::wstring& bad : {text.substr(1, 36), text + L" ", std::wstring(L"Kavo.Class"),
                                    std::wstring(L"{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E0G}")})
    {
        EXPECT_EQ(CLSIDFromString(bad.c_str(), &read), CO_E_CLASSSTRING);
        EXPECT_EQ(read, GUID_NULL);
    }
    GUID other{};
    EXPECT_EQ(CoCreateGuid(&read), S_OK);
    EXPECT_EQ(CoCreateGuid(&other), S_OK);
    EXPECT_NE(read, other);
}

TEST(Tables, KeepInterfacesAndRunningObjects)
{
    {
        CComPtr<INumber> number, found;
        ASSERT_EQ(CNumber::CreateInstance(&number), S_OK);
        CComPtr<IGlobalInterfaceTable> table;
        ASSERT_EQ(table.CoCreateInstance(CLSID_StdGlobalInterfaceTable), S_OK);
        DWORD cookie = 0;
        EXPECT_EQ(table->RegisterInterfaceInGlobal(number, INumber::iid, &cookie), S_OK);
        EXPECT_NE(cookie, 0u);
        EXPECT_EQ(table->GetInterfaceFromGlobal(cookie, INumber::iid, reinterpret_cast<void**>(&found)), S_OK);
        EXPECT_EQ(found, number);
        EXPECT_EQ(table->RevokeInterfaceFromGlobal(cookie), S_OK);
        // A revoked cookie is no longer accepted.
        EXPECT_EQ(table->GetInterfaceFromGlobal(cookie, INumber::iid, reinterpret_cast<void**>(&found)), E_INVALIDARG);

        CComPtr<IRunningObjectTable> running;
        CComPtr<IMoniker> name, sameName;
        CComPtr<IUnknown> object;
        ASSERT_EQ(GetRunningObjectTable(0, &running), S_OK);
        ASSERT_EQ(CreateFileMoniker(L"KavoTestLogger", &name), S_OK);
        // File monikers for names that differ in case are equal, so the object registered under
        // one is found through the other.
        ASSERT_EQ(CreateFileMoniker(L"kavotestlogger", &sameName), S_OK);
        EXPECT_EQ(running->IsRunning(name), S_FALSE);
        EXPECT_EQ(running->GetObject(name, &object), MK_E_UNAVAILABLE);
        EXPECT_EQ(running->Register(0, number, name, &cookie), S_OK);
        EXPECT_EQ(running->IsRunning(sameName), S_OK);
        EXPECT_EQ(sameName->BindToObject(nullptr, nullptr, INumber::iid, reinterpret_cast<void**>(&found)), S_OK);
        EXPECT_EQ(found, number);
        EXPECT_EQ(running->Revoke(cookie), S_OK);
        EXPECT_EQ(running->IsRunning(name), S_FALSE);
    }
    // Revoking must have dropped the references of both tables, or the number would outlive the
    // block.
    EXPECT_EQ(alive, 0);
}

TEST(ModuleObject, MakesClassObjectsOnce)
{
    // Restored at the end, as the module of this test dies with the block.
    CAtlModule* const before = _pAtlModule;
    {
        CAtlDllModuleBase module;
        constexpr CLSID second = "{0B5B3A51-6B36-4D5C-9A0E-6E2B6C1F7E05}"_guid;
        // Static, because the functions in the map are lambdas turned into plain function
        // pointers, which cannot capture. The comma in them appends to the log first and then
        // gives the result.
        static std::wstring log;
        const _ATL_OBJMAP_ENTRY entries[] = {
            {&testClass, [](BOOL add) -> HRESULT { return log += add ? L"+1" : L"-1", S_OK; },
             CNumber::_ClassFactoryCreatorClass::CreateInstance, CNumber::_CreatorClass::CreateInstance},
            {&second, [](BOOL add) -> HRESULT { return log += add ? L"+2" : L"-2", add ? E_ACCESSDENIED : S_OK; },
             CComFailCreator<E_OUTOFMEMORY>::CreateInstance, nullptr},
        };
        module.SetObjectMap(entries, 2);
        CComPtr<IClassFactory> classObjects[4];
        std::vector<std::thread> threads;
        // Four threads ask at the same moment, and all must receive the same class object although
        // none exists beforehand. The addresses are taken here, on the main thread, and each
        // thread writes to its own element.
        for (CComPtr<IClassFactory>& object : classObjects)
            threads.emplace_back([&module, out = reinterpret_cast<void**>(&object)] {
                EXPECT_EQ(module.DllGetClassObject(testClass, IClassFactory::iid, out), S_OK);
            });
        for (std::thread& thread : threads)
            thread.join();
        for (const CComPtr<IClassFactory>& object : classObjects)
            EXPECT_EQ(object, classObjects[0]);
        void* out = &out;
        // This class has no function to create instances. The answer is that it is not available,
        // not the E_OUTOFMEMORY of its class object creator.
        EXPECT_EQ(module.DllGetClassObject(second, IUnknown::iid, &out), CLASS_E_CLASSNOTAVAILABLE);
        EXPECT_EQ(out, nullptr);
        EXPECT_EQ(module.DllGetClassObject(testClass, IUnknown::iid, nullptr), E_POINTER);

        EXPECT_EQ(module.DllCanUnloadNow(), S_FALSE);
        CComPtr<INumber> number;
        EXPECT_EQ(classObjects[0]->CreateInstance(nullptr, INumber::iid, reinterpret_cast<void**>(&number)), S_OK);
        // The class objects are given up first, so that the number alone keeps the module from
        // being unloaded.
        std::ranges::fill(classObjects, nullptr);
        EXPECT_EQ(module.DllCanUnloadNow(), S_FALSE);
        number = nullptr;
        EXPECT_EQ(module.DllCanUnloadNow(), S_OK);
        EXPECT_EQ(module.RegisterServer(), E_ACCESSDENIED);
        EXPECT_EQ(module.UnregisterServer(), S_OK);
        // Registration calls +1, then +2, which fails and gives the result; the first class is not
        // rolled back. Unregistering then runs through both.
        EXPECT_EQ(log, L"+1+2-1-2");
    }
    _pAtlModule = before;
}

TEST(Modules, AreFoundInOrder)
{
    // The numbers are disguised as function addresses to tell the modules apart. They are compared
    // but must not be called.
    const auto number = [](int value) { return reinterpret_cast<FARPROC>(static_cast<uintptr_t>(value)); };
    const ModuleRegistration builtIn({L"KavoTest.dll", {{"Get", number(1)}}});
    // Gives 0 if the module is missing and also if it has no Get.
    const auto find = [](const wchar_t* name) {
        const HMODULE module = LoadLibraryW(name);
        return module ? reinterpret_cast<uintptr_t>(GetProcAddress(module, "Get")) : 0;
    };
    // Folder and case do not matter for a built-in module, and both kinds of slashes separate the
    // name.
    EXPECT_EQ(find(L"/any/folder\\sub\\kavotest.DLL"), 1u);
    {
        const ModuleRegistration test({L"KavoTest.dll", {{"Get", number(2)}}}, ModuleKind::Test);
        EXPECT_EQ(find(L"/any/KavoTest.dll"), 2u);
        // Switching off affects the built-in module but not the one registered for tests, which
        // still answers with 2.
        const ModuleSwitchedOff off(L"KavoTest.dll");
        EXPECT_EQ(find(L"KavoTest.dll"), 2u); // only the real one is missing
    }
    {
        const ModuleSwitchedOff off(L"kavotest.dll");
        EXPECT_EQ(find(L"KavoTest.dll"), 0u);
        EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_MOD_NOT_FOUND));
    }
    EXPECT_EQ(GetProcAddress(builtIn.Handle(), "Missing"), nullptr);

    // A real file goes before a built-in module of the same name.
    const std::wstring library = GetModuleFileName(GetModuleOfAddress(reinterpret_cast<void*>(&LoadLibraryW)));
    const ModuleRegistration sameName({PathFindFileNameW(library.c_str()), {{"Get", number(3)}}});
    // Takes a detour with mixed slashes: /a/b.so becomes /a/b/..\b.so, which has to be reduced to
    // /a/b.so.
    const HMODULE module =
        LoadLibraryW((PathRemoveExtension(library) + L"/..\\" + PathFindFileNameW(library.c_str())).c_str());
    ASSERT_NE(module, nullptr);
    EXPECT_EQ(GetModuleFileName(module), library);
    // The registered module would give 3 here, so null proves that the file was loaded.
    EXPECT_EQ(GetProcAddress(module, "Get"), nullptr);
    EXPECT_TRUE(FreeLibrary(module));
    EXPECT_TRUE(PathFileExistsW(GetModuleFileName(nullptr).c_str()));
}

TEST(Modules, HoldResources)
{
    static const char data[] = "dictionary";
    // The lengths are given explicitly: 10 leaves out the terminating zero, and 4 covers just the
    // start of the same data.
    const ResourceRegistration named(L"Dictionary", 201, data, 10), numbered(RT_STRING, 7, data, 4);
    const HMODULE own = GetModuleOfAddress(data);
    const HRSRC resource = FindResourceW(own, 201, L"Dictionary");
    ASSERT_NE(resource, nullptr);
    EXPECT_EQ(SizeofResource(own, resource), 10u);
    // The registered memory itself is handed out, not a copy, so data has to outlive the
    // registration.
    EXPECT_EQ(LockResource(LoadResource(own, resource)), data);
    EXPECT_NE(FindResourceW(nullptr, 7, RT_STRING), nullptr); // of the executable
    EXPECT_EQ(FindResourceW(own, 201, RT_STRING), nullptr);
    // Resources belong to a module; a library other than the one that registered them does not
    // find them.
    EXPECT_EQ(FindResourceW(GetModuleOfAddress(reinterpret_cast<void*>(&LoadLibraryW)), 201, L"Dictionary"), nullptr);
}

TEST(SystemFacts, AreReplaceable)
{
    OSVERSIONINFOEXW version{sizeof(version)};
    EXPECT_TRUE(GetVersionExW(&version));
    // Version 6.1, that is Windows 7: 6 * 10 + 1.
    EXPECT_EQ(version.dwMajorVersion * 10 + version.dwMinorVersion, 61u);
    EXPECT_EQ(version.dwPlatformId, 2u);
    {
        // Replaces these facts until the end of the block; the check after it shows that the old
        // values return.
        const PlatformSettingsScope scope([](PlatformSettings& settings) {
            settings.version.dwMajorVersion = 10;
            settings.systemMetrics[SM_TABLETPC] = 1;
        });
        EXPECT_TRUE(GetVersionExW(&version));
        EXPECT_EQ(version.dwMajorVersion, 10u);
        EXPECT_EQ(GetSystemMetrics(SM_TABLETPC), 1);
    }
    EXPECT_EQ(GetSystemMetrics(SM_TABLETPC), 0);

    // Fetched by name at run time, so both the module kernel32.dll and its export must be known to
    // the loader.
    const auto isWow64 =
        reinterpret_cast<BOOL (*)(HANDLE, BOOL*)>(GetProcAddress(LoadLibraryW(L"kernel32.dll"), "IsWow64Process"));
    BOOL result = TRUE;
    ASSERT_NE(isWow64, nullptr);
    EXPECT_TRUE(isWow64(GetCurrentProcess(), &result));
    EXPECT_FALSE(result);
}

TEST(Atoms, AreCounted)
{
    const wchar_t name[] = L"Kavo.Test.Atom";
    EXPECT_EQ(FindAtomW(name), 0);
    const ATOM atom = AddAtomW(name);
    EXPECT_NE(atom, 0);
    EXPECT_EQ(AddAtomW(L"KAVO.test.atom"), atom);
    // DeleteAtom gives 0 on success. The name was added twice, in different case, so the atom
    // survives the first deletion and goes with the second.
    EXPECT_EQ(DeleteAtom(atom), 0);
    EXPECT_EQ(FindAtomW(name), atom);
    EXPECT_EQ(DeleteAtom(atom), 0);
    EXPECT_EQ(FindAtomW(name), 0);
}
