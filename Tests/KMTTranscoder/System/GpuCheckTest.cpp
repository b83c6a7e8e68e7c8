// With sanitizers GCC sees uninitialised members in its own <regex>.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#include "Interfaces/KMTSystem.h"
#include "Support/Com.h"
#include "Support/TempFolder.h"
#include "Support/Tools.h"

#include <BuiltInModules.h>
#include <KavoServices.h>
#include <PlatformSettings.h>

#include <regex>

namespace
{
namespace fs = std::filesystem;

// The object that the registered Pelmora.dll hands out. Its members are static because the tests
// cannot reach the instance itself, so whatever a test changes stays changed for the next one
// until it is set back.
struct Pelmora final : IPelmora
{
    static inline int living = 0;
    static inline bool throws = false;
    static IPelmora* Create() { return ++living, new Pelmora; }
    static IPelmora* Refuse() { return nullptr; }
    // The count returns to 0 only if each object is destroyed exactly once and with freeMemory 1;
    // a call with 0 would leave it too high.
    void Destroy(int freeMemory) override { living -= freeMemory, delete this; }
    // Turns down adapter 131 alone, or throws, to show what the caller makes of an exception from
    // the library.
    bool CanRunOnAdapter(DWORD low, LONG) override { return throws ? throw std::runtime_error("no luck") : low != 131; }
};

// One static object serves all calls, so nothing has to be freed. The capabilities are filled in
// even when result is an error, which lets a test see that the caller then ignores them.
struct Vintaro final : IVintaro
{
    static inline HRESULT result = S_OK;
    static IVintaro* Create()
    {
        static Vintaro vintaro;
        return &vintaro;
    }
    // S_FALSE differs from both S_OK and E_FAIL, so the test can tell that the library's own
    // result is passed through.
    HRESULT Run() override { return S_FALSE; }
    HRESULT GetCapabilities(VintaroCapabilities* capability) override
    {
        *capability = {1, 2, 3, 4};
        // The reader must stop at the end of the array, as no terminator will stop it.
        std::memset(capability->name, 'x', sizeof(capability->name)); // without a zero
        return result;
    }
};

// Registers a module with one exported function under the name in creator. Callers keep the
// returned object in a variable, since the module is there only as long as the registration.
template <class Object> ModuleRegistration Library(const std::wstring& name, const char* creator, Object* (*create)())
{
    return ModuleRegistration({name, {{creator, reinterpret_cast<FARPROC>(create)}}}, ModuleKind::Test);
}

std::wstring ExecutableFolder()
{
    return fs::path(GetModuleFileName(nullptr)).parent_path().wstring();
}

// Points the render device folder at a temporary one, which stays missing until a test adds a
// device. The object under test is created in SetUp, when the settings are already in place.
class GpuCheck : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(check.CoCreateInstance(CLSID_KMCheckGPUCapabilityAISR), S_OK); }

    // Builds what Linux shows for a graphics device: text files for the ids and a link to the
    // driver. Without memory the size file is missing, which the code under test has to accept.
    void AddDevice(const std::string& name, const char* vendor, const char* memory = nullptr)
    {
        const fs::path device = folder.Path() / "drm" / name / "device";
        fs::create_directories(device);
        // The target does not exist. Only its last part is wanted, as the driver's name "fast".
        fs::create_symlink("../../bus/pci/drivers/fast", device / "driver");
        std::ofstream(device / "vendor") << vendor << '\n';
        std::ofstream(device / "device") << "0x73bf\n";
        if (memory)
            std::ofstream(device / "mem_info_vram_total") << memory << '\n';
    }
    // "128 fast 8086:73BF"
    std::vector<std::wstring> Adapters()
    {
        LONG count = -1;
        LUID luid{};
        std::vector<std::wstring> adapters;
        EXPECT_EQ(check->GetResult(&count), S_OK);
        for (LONG i = 0; i < count; ++i)
        {
            EXPECT_EQ(check->GetAdapterLuid(i, &luid), S_OK);
            adapters.push_back(std::to_wstring(luid.LowPart) + L" " +
                               Text([&](BSTR* out) { return check->GetAdapterName(i, out); }));
        }
        // One past the last adapter. The name is asked for with a null pointer too, and here the
        // index is judged first.
        EXPECT_EQ(check->GetAdapterLuid(count, &luid), E_INVALIDARG);
        EXPECT_EQ(check->GetAdapterName(count, nullptr), E_INVALIDARG);
        return adapters;
    }

    // Declared before settings, which uses it, and so destroyed after it.
    TempFolder folder;
    PlatformSettingsScope settings{
        [this](PlatformSettings& settings) { settings.renderDeviceFolder = folder / L"drm"; }};
    CComPtr<IKMCheckGPUCapabilityAISR> check;
};

// Uses no fixture, so the platform's own device folder applies and no library is registered. It
// expects a machine without a usable adapter.
TEST(GpuCheckOfThisMachine, FindsNothing)
{
    CComPtr<IKMCheckGPUCapabilityAISR> check;
    AisrNvidiaCapability info{};
    ASSERT_EQ(check.CoCreateInstance(CLSID_KMCheckGPUCapabilityAISR), S_OK);
    EXPECT_EQ(check->CheckCapability(), E_FAIL);
    EXPECT_EQ(check->CheckCapabilityNvidia(&info), E_FAIL);
    EXPECT_EQ(check->RunVintaro(), E_FAIL);
}

// Of the six devices, card0 is no render node, 129 has a vendor that is not taken and 131 is
// refused by Pelmora. 130 leads because it alone states its memory; 128 and 132 follow by number,
// although 132 was added first.
TEST_F(GpuCheck, KeepsAbleAdaptersFastestFirst)
{
    AddDevice("card0", "0x8086");
    AddDevice("renderD132", "0x10de");
    AddDevice("renderD128", "0x8086");
    AddDevice("renderD129", "0x1414");
    AddDevice("renderD130", "0x1002", "17163091968");
    AddDevice("renderD131", "0x1002");
    const auto library = Library(L"Pelmora.dll", "CreatePelmora", Pelmora::Create);
    EXPECT_TRUE(Adapters().empty());
    // The second round shows that a new check replaces the list instead of adding to it.
    for (int round = 0; round < 2; ++round)
    {
        EXPECT_EQ(check->CheckCapability(), S_OK);
        EXPECT_EQ(Adapters(),
                  (std::vector<std::wstring>{L"130 fast 1002:73BF", L"128 fast 8086:73BF", L"132 fast 10DE:73BF"}));
    }
    Pelmora::throws = true;
    EXPECT_EQ(check->CheckCapability(), E_FAIL);
    Pelmora::throws = false;
    // The failed check also drops the adapters found by the rounds before.
    EXPECT_TRUE(Adapters().empty());
    EXPECT_EQ(Pelmora::living, 0);
}

TEST_F(GpuCheck, FailsForWhatIsMissing)
{
    EXPECT_EQ(check->CheckCapability(), E_FAIL);
    {
        const ModuleRegistration direct3D({L"D3D12.dll"}, ModuleKind::Test);
        // A file stands where the folder should be, so listing it fails with an error other than a
        // missing device. It has to go again before AddDevice can create the folder.
        folder.Write(L"drm", "no folder");
        EXPECT_EQ(check->CheckCapability(), HRESULT_FROM_WIN32(ERROR_PATH_NOT_FOUND));
        fs::remove(folder.Path() / "drm");
    }
    AddDevice("renderD128", "0x8086");
    EXPECT_EQ(check->CheckCapability(), E_FAIL);

    // Each library hides those in the later folders.
    const auto checkAnew = [] {
        // An object keeps the library once it has loaded it, so a new one is needed to search the
        // folders again.
        CComPtr<IKMCheckGPUCapabilityAISR> fresh;
        fresh.CoCreateInstance(CLSID_KMCheckGPUCapabilityAISR);
        return fresh->CheckCapability();
    };
    // The folders are searched in the order AI, Qelo, then the program's own. The libraries are
    // registered in the opposite order and all stay registered, so each new one is found before
    // the last.
    const auto last = Library(ExecutableFolder() + L"\\.\\Pelmora.dll", "CreatePelmora", Pelmora::Create);
    EXPECT_EQ(checkAnew(), S_OK);
    const auto second = Library(ExecutableFolder() + L"\\Qelo\\Pelmora.dll", "CreatePelmora", Pelmora::Refuse);
    EXPECT_EQ(checkAnew(), E_FAIL);
    // Lacks the expected function. The search ends at the first library that loads, so this fails
    // although a working one lies further on.
    const auto first = Library(ExecutableFolder() + L"\\AI\\Pelmora.dll", "Other", Pelmora::Create);
    EXPECT_EQ(checkAnew(), E_FAIL);
}

TEST_F(GpuCheck, AsksTheNvidiaLibrary)
{
    AisrNvidiaCapability info{};
    const auto library = Library(L"Vintaro.dll", "CreateVintaro", Vintaro::Create);
    EXPECT_EQ(check->RunVintaro(), S_FALSE);
    EXPECT_EQ(check->CheckCapabilityNvidia(nullptr), E_POINTER);
    Vintaro::result = E_ABORT;
    EXPECT_EQ(check->CheckCapabilityNvidia(&info), E_ABORT);
    // Stays 0 although the library had filled in a 1 before it returned the error.
    EXPECT_EQ(info.canSupportAISR, 0);
    Vintaro::result = S_OK;
    ASSERT_EQ(check->CheckCapabilityNvidia(&info), S_OK);
    EXPECT_EQ(std::tuple(info.canSupportAISR, info.driverNeedUpdate, info.runtimeNeedInstall, info.engineNeedBuild),
              std::tuple(1, 2, 3, 4));
    EXPECT_EQ(info.deviceName, std::wstring(256, L'x'));
    // The caller owns the name and has to free it.
    SysFreeString(info.deviceName);
    // The newer registration wins over the first, which still exists. The same object notices it,
    // so this library is looked up anew for each call.
    const auto other = Library(L"Vintaro.dll", "Other", Vintaro::Create);
    EXPECT_EQ(check->RunVintaro(), E_FAIL);
}

// The log opens when the library is loaded, so another process runs one of the tests above.
TEST(GpuCheckLog, TellsEachStep)
{
    const TempFolder home;
    const std::string executable = Utf8FromWide(GetModuleFileName(nullptr));
    // Runs one test of this program with home as its configuration folder and returns the log.
    // Line numbers become N, so that edits to the logging source do not break the comparison.
    const auto logOf = [&](const std::string& test) {
        const std::string command =
            "XDG_CONFIG_HOME='" + home.Path().native() + "' '" + executable + "' --gtest_filter=GpuCheck." + test;
        ExpectSuccess(command);
        return std::regex_replace(ReadBytes(home / L"Kavo/KMTTranscoder/KMTTranscoder.log"),
                                  std::regex(R"(line\(\d+\))"), "line(N)");
    };
    // Without a Kavo folder no log is written, and none is created.
    logOf("AsksTheNvidiaLibrary");
    EXPECT_TRUE(fs::is_empty(home.Path()));

    fs::create_directory(home.Path() / "Kavo");
    const std::string start = "[Info] CheckCapability start\n",
                      trying = "[Info] Try SetDllDirectory: " + Utf8FromWide(ExecutableFolder());
    // one, two and three are the log's beginning when the search stops at the first, second or
    // third folder.
    const std::string one = start + "[Info] GetModuleFileNameEx: " + executable + "\n" + trying + "\\AI\\\n";
    const std::string two = one + trying + "\\Qelo\\\n", three = two + trying + "\\.\\\n";
    // The library is found in the first folder and kept, so the later two checks log no search.
    // The text has nothing from other runs, so each run starts its log afresh.
    EXPECT_EQ(logOf("KeepsAbleAdaptersFastestFirst"),
              one + start + start + "[Error] Exception when CheckCapability: no luck\n");
    // Six checks in the order of the test: no D3D12, a file as folder, no library in three
    // folders, success in the third, a refusal in the second, a missing function in the first.
    EXPECT_EQ(logOf("FailsForWhatIsMissing"),
              start + "[Error] D3D12 not support!\n" + start +
                  "[Error] KMCheckGPUCapabilityAISR.cpp, CKMCheckGPUCapabilityAISR::CheckCapability, line(N), "
                  "ErrorCode: 0x80070003, ErrorMessage: Not a directory\n" +
                  three + "[Error] LoadLibrary failed!\n" + three + two + "[Error] CreatePelmora_func failed.\n" + one +
                  "[Error] CreatePelmora_func is null.\n");
    EXPECT_NE(logOf("AsksTheNvidiaLibrary")
                  .find("[Info] CheckCapabilityNvidia: canSupportAISR: 1, driverNeedUpdate: 2, engineNeedBuild: 4, "
                        "runtimeNeedInstall: 3, device name: xxx"),
              std::string::npos);
}
} // namespace
