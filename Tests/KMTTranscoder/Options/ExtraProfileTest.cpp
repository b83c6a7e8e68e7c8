/*
 * Checks when the option for an extra encoder profile loads profiles again, and what it logs. The
 * functions of the profile database are defined here and only note their calls in a global list,
 * so no real profiles are read. The test runs a series of settings on a thread of its own, then
 * compares the list and the log with what each setting should have caused.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "Support/RecordingLogger.h"

#include <vector>

namespace
{
std::vector<std::wstring> g_calls;
}

// These take the place of the encoder's profile database in this program.
KDHelper::KDProfiles& KDHelper::GetKDProfiles()
{
    static KDProfiles profiles;
    return profiles;
}
void KDHelper::KDProfiles::Init()
{
    g_calls.push_back(L"standard");
}
HRESULT KDHelper::KDProfiles::LoadProfilesFromFile(const BSTR& path, bool keepStandard)
{
    g_calls.push_back(std::wstring(path) + (keepStandard ? L" and standard" : L" only"));
    // Only this one path fails, which gives the test its error case.
    return std::wstring(path) == L"/missing" ? E_FAIL : S_OK;
}

TEST(ExtraProfile, ReloadsTheEncodersProfiles)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([] {
        const auto option = Make<COptionKavoDigitalExtraProfile>();
        CComBSTR path;
        EXPECT_EQ(option->GetExtraProfilePath(&path), E_POINTER);
        // Without a path there is nothing to load, so this call leaves no entry in the list.
        EXPECT_EQ(option->SetUseOnlyExtraProfile(VARIANT_FALSE), S_OK);
        EXPECT_EQ(option->SetExtraProfilePath(CComBSTR(L"/a.kdp")), S_OK);
        // Changing the flag loads the current path again at once, which gives the entry "/a.kdp
        // only".
        EXPECT_EQ(option->SetUseOnlyExtraProfile(VARIANT_TRUE), S_OK);
        // The path is kept although loading it fails, as the next line shows.
        EXPECT_EQ(option->SetExtraProfilePath(CComBSTR(L"/missing")), E_FAIL);
        EXPECT_EQ(Text([&](BSTR* out) { return option->GetExtraProfilePath(out); }), L"/missing");
        // Null goes back to the standard profiles through Init(). The path then reads as empty
        // text, whereas asking before any path was set gave E_POINTER.
        EXPECT_EQ(option->SetExtraProfilePath(nullptr), S_OK);
        EXPECT_EQ(Text([&](BSTR* out) { return option->GetExtraProfilePath(out); }), L"");
    });
    EXPECT_EQ(g_calls,
              (std::vector<std::wstring>{L"/a.kdp and standard", L"/a.kdp only", L"/missing only", L"standard"}));
    // Only setting a path logs it, changing the flag does not. The line with the path comes before
    // the error of loading it.
    EXPECT_EQ(logger.Messages(),
              (std::vector<std::wstring>{L"Extra profile path: /a.kdp", L"Extra profile path: /missing",
                                         L"ERROR: hr=0x80004005 (\"Unspecified error\"), from call "
                                         L"KDHelper::GetKDProfiles().LoadProfilesFromFile(m_bstrExtraProfilePath, "
                                         L"m_bUseOnlyExtraProfile != VARIANT_FALSE ? false : true)",
                                         L"Extra profile path: <null>"}));
    ASSERT_FALSE(logger.service->lines.empty());
    const LogLine& line = logger.service->lines.front();
    EXPECT_EQ(line.file, L"Options\\OptionKavoDigitalExtraProfile");
    EXPECT_EQ(line.function, L"COptionKavoDigitalExtraProfile::SetExtraProfilePath");
}
