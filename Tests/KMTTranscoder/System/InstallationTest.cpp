/*
 * Checks how an InstallationLocator turns a hive, a kind of key, a product line and an application
 * into a registry path, and what may be done with the RegistryKey it hands out. PathOf turns a
 * path or a thrown error into one string, so both can be compared alike. The Registry fixture
 * moves the registry to a temporary file before keys are written. The last test covers the product
 * version of a module, which decides whether a library is loaded.
 */
#include "KMTTranscoder/System/Installation/InstallationLocator.h"
#include "KMTTranscoder/System/Installation/ProductVersion.h"
#include "Support/TempFolder.h"

#include <BuiltInModules.h>
#include <PlatformSettings.h>

#include <gtest/gtest.h>

namespace
{
using Locator = InstallationLocator;
constexpr auto Machine = RegistryKey::LocalMachine, User = RegistryKey::CurrentUser;
constexpr DWORD ReadWrite = KEY_READ | KEY_WRITE;

// The path, or the error and its context.
std::wstring PathOf(Locator::Hive hive, LONG kind, LONG line, LONG id = 0, const wchar_t* name = L"")
try
{
    // The cast lets a test pass a kind that the locator does not know, such as 5.
    return Locator().GetRegistryPath(hive, static_cast<Locator::KeyKind>(kind), id, name, line);
}
catch (const CKavoSXSError& error)
{
    // Cuts "0x0000000D -> 0x00020000" out of the message: 14 characters of class name and space go
    // before it, and the two numbers with their arrow take 24.
    return WideFromUtf8(error.what()).substr(14, 24);
}

TEST(InstallationLocator, FindsEachKindOfKey)
{
    const std::wstring suite = L"SOFTWARE\\Kavo\\2021\\Suite";
    EXPECT_EQ(PathOf(User, 0, 700), L"Software\\Kavo\\Shared");
    EXPECT_EQ(PathOf(Machine, 1, 700), L"SOFTWARE\\Kavo\\2021\\Shared");
    EXPECT_EQ(PathOf(Machine, 2, 700), suite + L"\\Shared");
    EXPECT_EQ(PathOf(Machine, 3, 700), suite + L"\\Installation");
    // An application is found by id, by its full name with an id that has no entry of its own, or,
    // with id 0, by name alone.
    EXPECT_EQ(PathOf(Machine, 4, 700, 1), suite + L"\\Converter");
    EXPECT_EQ(PathOf(Machine, 4, 700, 2, L"Kavo.Converter"), suite + L"\\Converter");
    EXPECT_EQ(PathOf(Machine, 4, 700, 0, L"APPLICATIONSROOT"), suite);
    for (const LONG kind : {1, 2})
        EXPECT_EQ(PathOf(Machine, kind, 708), L"SOFTWARE\\Kavo\\Shared");
    // The first number is the Windows error: 3 for an id without a name to go by, 0x65E, which is
    // 1630, for id 9.
    EXPECT_EQ(PathOf(Machine, 4, 700, 2), L"0x00000003 -> 0x00030000");
    EXPECT_EQ(PathOf(Machine, 4, 700, 9), L"0x0000065E -> 0x00010000");
    EXPECT_EQ(PathOf(Machine, 5, 700), L"0x00000001 -> 0x00040000");
    EXPECT_EQ(PathOf(RegistryKey::ClassesRoot, 0, 700), L"0x0000000D -> 0x00010000");
    EXPECT_STREQ(CKavoSXSError(13, CKavoSXSError::NoTable).what(),
                 "CKavoSXSError 0x0000000D -> 0x00020000 [ The data is invalid. ]");

    Locator byName, modules;
    RegistryKey key;
    // Before a table is loaded there is no product line to select, and the locator throws.
    EXPECT_THROW(byName.SelectProductLine(700), CKavoSXSError);
    byName.LoadTable(Locator::Products);
    // With -1 the line is found by its name.
    byName.SelectProductLine(-1, L"Tools");
    EXPECT_EQ(byName.FindApplication(1, {}).folder, L"Inspector");
    // The key getters return the error as an HRESULT, where GetRegistryPath throws. Each of these
    // locators has loaded just one table, which is not enough for a key.
    EXPECT_EQ(byName.GetInstallationKey(Machine, KEY_READ, 1, key), HRESULT_FROM_WIN32(1630));
    modules.LoadTable(Locator::Modules);
    EXPECT_EQ(modules.GetSharedForAllKey(Machine, KEY_READ, 700, key), HRESULT_FROM_WIN32(1630));
}

TEST(InstallationLocator, KnowsTheApplicationByItsManifest)
{
    const std::string manifest = Utf8FromWide(GetModuleFileName(nullptr)) + ".manifest";
    // The temporary stream closes at the end of the statement, so the manifest is complete before
    // it is read.
    std::ofstream(manifest) << "<assembly><assemblyIdentity name='Kavo.Inspector'/></assembly>";
    // Neither id nor name is given, so the assembly name from the manifest picks the application.
    EXPECT_EQ(PathOf(User, 4, 708), L"Software\\Kavo\\2021\\Tools\\Inspector");
    // A manifest left behind would change the result of other tests. The check after it also shows
    // that the name is read again and not remembered.
    std::filesystem::remove(manifest);
    EXPECT_EQ(ReadManifestAssemblyName(), L"");
}

class Registry : public testing::Test
{
    TempFolder folder;
    PlatformSettingsScope settings{
        [this](PlatformSettings& settings) { settings.registryFile = folder / L"registry"; }};
};

TEST_F(Registry, OnlyOneGenerationIsWritableUnlessTheLocatorIs)
{
    for (const auto get :
         {&Locator::GetInstallationKey, &Locator::GetSharedForAllKey, &Locator::GetSharedForApplicationsKey})
        for (const auto& [hive, line, writable, expected] :
             {std::tuple(Machine, 700, true, S_OK), {Machine, 700, false, E_ACCESSDENIED}, {User, 800, false, S_OK}})
        {
            Locator locator(writable);
            RegistryKey key;
            std::wstring text;
            ASSERT_EQ((locator.*get)(hive, ReadWrite, line, key), S_OK);
            EXPECT_EQ(key.TryCreate(), S_OK);
            EXPECT_EQ(key.TrySetString(L"Path", L"/opt/größe"), expected);
            // In the refused case this still finds the text, because the row before wrote it under
            // the same key. The order of the rows therefore matters.
            EXPECT_EQ(RegistryKey(key).TryQueryString(L"Path", text), S_OK);
            EXPECT_EQ(text, L"/opt/größe");
        }
}

TEST_F(Registry, KeysTellWhatIsWrong)
{
    HKEY handle = nullptr;
    const DWORD number = 1;
    ASSERT_EQ(RegCreateKeyExW(HKEY_CLASSES_ROOT, L"A\\B", 0, nullptr, 0, ReadWrite, nullptr, &handle, nullptr), 0);
    EXPECT_EQ(RegSetValueExW(handle, L"Number", 0, REG_DWORD, reinterpret_cast<const BYTE*>(&number), sizeof(number)),
              0);
    RegCloseKey(handle);
    std::wstring text;
    // However the backslashes are spread over the two parts, exactly one joins them, and an empty
    // first part adds none.
    for (const auto& [above, below] : {std::pair(L"A", L"B"), {L"A\\", L"\\B"}, {L"A", L"\\B"}, {L"", L"A\\B"}})
    {
        RegistryKey key = RegistryKey(RegistryKey::ClassesRoot, above).SubKey(below);
        EXPECT_EQ(key.GetPath(), L"A\\B");
        // The value exists but is a number, which is told apart from a missing value.
        EXPECT_EQ(key.TryQueryString(L"Number", text), HRESULT_FROM_WIN32(1629));
        EXPECT_EQ(key.TryQueryString(L"Missing", text), HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND));
    }
    EXPECT_EQ(RegistryKey(Machine, L"Missing").TryOpen(), E_HANDLE);
    EXPECT_EQ(RegistryKey().TryCreate(), HRESULT_FROM_WIN32(12));
}

TEST(ProductVersion, DecidesWhetherALibraryIsLoaded)
{
    // Holds four parts of 16 bits each: 0x0010 is the 16 in 2.16.3.4.
    const ModuleRegistration library({.name = L"Some.dll", .productVersion = 0x0002'0010'0003'0004}, ModuleKind::Test);
    const ProductVersion version{2, 16, 3, 4};
    EXPECT_EQ(GetModuleProductVersion(library.Handle()), version);
    EXPECT_EQ(GetModuleProductVersion(nullptr), ProductVersion{});
    DWORD flags = 7;
    // Misses the lower limit by one in the last part. The next call misses the upper limit in the
    // second part, where 16 is above 15 and the larger 9.9 no longer counts.
    EXPECT_FALSE(LoadLibraryInVersionRange(L"Some.dll", {2, 16, 3, 5}, {3}, &flags));
    EXPECT_FALSE(LoadLibraryInVersionRange(L"Some.dll", {1}, {2, 15, 9, 9}, &flags));
    // A refused library leaves the flags as they were; a loaded one sets them to 0.
    EXPECT_EQ(flags, 7u);
    // Both limits belong to the range.
    EXPECT_EQ(LoadLibraryInVersionRange(L"Some.dll", version, version, &flags), library.Handle());
    EXPECT_EQ(flags, 0u);
}
} // namespace
