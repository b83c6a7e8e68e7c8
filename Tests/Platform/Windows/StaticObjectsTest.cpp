// A host that comes with the platform and opens the engine itself.
#include "Support/ProcessState.h"

#include <KavoFilters.h>
#include <atlbase.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

// The platform has it made by the engine. Each finds the other through static objects.
static HRESULT MakeFilterOfEngine()
{
    CComPtr<IKMPCCustomFilterFactory> factory;
    CComPtr<IUnknown> filter;
    const HRESULT hr = factory.CoCreateInstance(CLSID_KMPCCustomFilterFactory);
    return FAILED(hr) ? hr : factory->CreateMediaDetectFilter(&filter);
}

TEST(StaticObjects, GoWithTheirLibraryButOutliveTheProcess)
{
    const TempFolder folder;
    const std::string path = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../libKMTTranscoder.so",
                      copy = folder.Path() / "copy.so";
    std::filesystem::copy_file(path, copy);
    void* const engine = dlopen(path.c_str(), RTLD_NOW);
    ASSERT_TRUE(engine) << dlerror();
    void* const second = dlopen(copy.c_str(), RTLD_NOW);
    ASSERT_TRUE(second) << dlerror();
    EXPECT_EQ(MakeFilterOfEngine(), S_OK);
    EXPECT_EQ(dlclose(second), 0);
    EXPECT_FALSE(dlopen(copy.c_str(), RTLD_NOW | RTLD_NOLOAD));
    EXPECT_EQ(MakeFilterOfEngine(), S_OK); // by the first
    EXPECT_EXIT(ExitWith(MakeFilterOfEngine), testing::ExitedWithCode(S_OK), "");
    EXPECT_EQ(dlclose(engine), 0);
    EXPECT_FALSE(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD));
}
