/*
 * Checks the way from a language to a translated text. CLanguage is found by id, culture, code or
 * name, and a process can publish its language for others to read. The dictionary is loaded from a
 * resource, the manager or SetLocalizationLanguage then selects the language, and lookups answer
 * in it. The selected language is shared by the whole process, so the tests set it before they
 * translate.
 */
#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/KMTTranscoderModule.h"
#include "KMTTranscoder/System/Localization/Dictionaries.h"
#include "KMTTranscoder/System/Localization/ProcessLanguage.h"

#include <BuiltInModules.h>
#include <PlatformSettings.h>

#include <gtest/gtest.h>

#include <thread>
#include <unistd.h>

namespace
{
CLanguage Code(const wchar_t* code)
{
    return CLanguage::FromCode(code, false);
}

TEST(Language, IsFoundByEachOfItsNames)
{
    const PlatformSettingsScope german([](PlatformSettings& settings) { settings.language = L"de_DE"; });
    // Where the flag is true, a near language may stand in: 0x0C07 is invalid without it and DEU
    // with it, and what has no relative becomes ENU. It does not help a culture without a region,
    // such as "en". Culture names ignore case, language names do not.
    const std::pair<CLanguage, std::wstring> cases[] = {
        {CLanguage(), L"none"},
        {CLanguage(0x0809), L"ENG"},
        {CLanguage(0x0C07), L"invalid"},
        {CLanguage(0x0C07, true), L"DEU"},
        {CLanguage(0x0436, true), L"ENU"},
        {CLanguage::FromUserDefaultUI(false), L"DEU"},
        {CLanguage::FromCulture(L"ES-es", false), L"ESN"},
        {CLanguage::FromCulture(L"es-ES_tradnl", false), L"ESP"},
        {CLanguage::FromCulture(L"uk-UA", false), L"invalid"},
        {CLanguage::FromCulture(L"de-AT", true), L"DEU"},
        {CLanguage::FromCulture(L"xx-YY", true), L"ENU"},
        {CLanguage::FromCulture(L"en", true), L"invalid"},
        {CLanguage::FromCulture(L"", true), L"none"},
        {CLanguage::FromCode(nullptr, true), L"invalid"},
        {CLanguage::FromCode(L"msl", false), L"MSL"},
        {CLanguage::FromCode(L"DEX", true), L"DEU"},
        {CLanguage::FromCode(L"CHX", true), L"ENU"},
        {CLanguage::FromCodeOrCulture(L"fr-CA", false), L"FRC"},
        {CLanguage::FromCodeOrCulture(L"DEX", true), L"invalid"},
        {CLanguage::FromName(L"German"), L"DEU"},
        {CLanguage::FromName(L"german"), L"invalid"},
        {Code(L"CAT").GetBaseLanguage(false), L"ESN"},
        {Code(L"FRC").GetBaseLanguage(true), L"FRA"},
        {Code(L"DEU").GetBaseLanguage(false), L"DEU"},
        {Code(L"DEU").GetBaseLanguage(true), L"ENU"},
        {Code(L"XXX").GetBaseLanguage(false), L"invalid"},
    };
    // A language is valid, none or invalid, and only a valid one has its code compared.
    for (const auto& row : cases)
        EXPECT_EQ(row.first.IsValid()  ? row.first.GetCode()
                  : row.first.IsNone() ? L"none"
                                       : L"invalid",
                  row.second)
            << "row " << &row - cases;
    EXPECT_EQ(GetUserDefaultLanguageClass(), 1);
    EXPECT_TRUE(Code(L"ENA").IsEnglish());
    EXPECT_FALSE(Code(L"ENC").IsEnglish());
    EXPECT_EQ(Code(L"XXX").GetDisplayName(), nullptr);
    EXPECT_EQ(Code(L"XXX").GetAnsiCodePage(), 0);
}

TEST(Language, IsPublishedToOtherProcesses)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a new program, not a copy of this one
    // Runs in the child, which has repeated the test up to this point and published a language
    // itself. It closes its own first and then reads that of its parent.
    const auto readParent = [] {
        std::wstring text;
        ClosePublishedLanguage();
        // The published text holds ten characters, so "es-ES_tradnl" loses its last two. _exit
        // leaves at once, with 0 for success and without the test framework's cleanup.
        _exit(ReadProcessLanguage(text, getppid()) && text == L"es-ES_trad" ? 0 : 1);
    };
    ASSERT_TRUE(PublishProcessLanguage(L"es-ES_tradnl"));
    EXPECT_EXIT(readParent(), testing::ExitedWithCode(0), "");
    std::wstring text;
    // A character beyond 16 bits must come back whole.
    ASSERT_TRUE(PublishProcessLanguage(L"ü\U0001F600"));
    EXPECT_TRUE(ReadProcessLanguage(text));
    EXPECT_EQ(text, L"ü\U0001F600");
    ClosePublishedLanguage();
    EXPECT_FALSE(ReadProcessLanguage(text));
}

// Makes Serialize write and collects the bytes. Read is there only because the interface asks for
// it.
struct StoringArchive : IArchive
{
    bool IsStoring() override { return true; }
    void Write(const void* data, unsigned size) override { bytes.append(static_cast<const char*>(data), size); }
    unsigned Read(void*, unsigned) override { return 0; }
    std::string bytes;
};

class Dictionary : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(LoadMergedDictionary(engine, IDR_DICTIONARY), 1);
        ASSERT_EQ(manager.CoCreateInstance(CLSID_KMTranscoderManager), S_OK);
    }
    // As a resource of this program.
    static int Load(const std::string& bytes)
    {
        // Takes at most 1024 bytes; a longer dictionary would be cut and then refused as damaged.
        static char memory[1024];
        const ResourceRegistration resource(DictionaryResourceType, 1, memory, bytes.copy(memory, sizeof(memory)));
        return LoadMergedDictionary(nullptr, 1);
    }
    // Marks a missing translation with "no ", because for German and Spanish the translation is
    // the same as the key.
    static std::wstring Translated(const wchar_t* key = L"KMTTranscoder")
    {
        std::wstring text;
        return TranslateOrKey(key, text) ? text : L"no " + text;
    }

    const HMODULE engine = g_pKMTTranscoderModuleBase->m_hModule;
    CComPtr<IKMTranscoderManager> manager;
};

TEST_F(Dictionary, FollowsTheManagersLanguage)
{
    // An id without texts (0x0403) or without a language (0x1234) is still accepted by the
    // manager; lookups then return the key.
    for (const auto& [id, code, text] : {std::tuple(0x0407, L"DEU", L"KMTTranscoder"),
                                         {0x0403, L"CAT", L"no KMTTranscoder"},
                                         {0x0C0A, L"ESP", L"KMTTranscoder"},
                                         {0x041E, L"THA", L"ตัวแปลงรหัสสื่อของ KMT"},
                                         {0x1234, L"XXX", L"no KMTTranscoder"},
                                         {0x041F, L"TRK", L"KMT Dönüştürücüsü"}})
    {
        EXPECT_EQ(manager->SetLanguage(id), S_OK);
        EXPECT_EQ(GetLocalizationLanguage(), Code(code));
        EXPECT_EQ(Translated(), text);
        // The expected text tells whether the language has a dictionary: it starts with K, or it
        // is the Thai one.
        EXPECT_EQ(IsLocalizationLanguageAvailable(CLanguage(id)), *text == L'K' || id == 0x041E);
    }
    // The & marks are ignored when a key is looked up. Turkish is still selected from the last
    // row.
    EXPECT_EQ(Translated(L"&KMT&Transcoder"), L"KMT Dönüştürücüsü");
    EXPECT_TRUE(SetLocalizationLanguage(CLanguage()));
    EXPECT_EQ(Translated(), L"no KMTTranscoder");
    // An invalid language is refused here, while none is accepted and switches translation off.
    EXPECT_FALSE(SetLocalizationLanguage(Code(L"XXX")));
}

TEST_F(Dictionary, TakesLanguagesFromSeveralThreads)
{
    const auto select = [this](USHORT id) {
        for (int i = 0; i < 500; ++i)
            manager->SetLanguage(id);
    };
    {
        // Both threads are joined at the end of this block, so the check after it sees a settled
        // state.
        const std::jthread german(select, 0x0407), turkish(select, 0x041F);
    }
    // Either thread may come last, but the language and the text must belong together.
    EXPECT_EQ(Translated(), GetLocalizationLanguage() == Code(L"DEU") ? L"KMTTranscoder" : L"KMT Dönüştürücüsü");
}

TEST_F(Dictionary, IsStoredAsItWasLoadedAndRefusesDamage)
{
    const HRSRC resource = FindResourceW(engine, IDR_DICTIONARY, DictionaryResourceType);
    const auto* const data = static_cast<const BYTE*>(LockResource(LoadResource(engine, resource)));
    const std::string bytes(data, data + SizeofResource(engine, resource));
    CMergedLocalizationDictionary dictionary;
    // Loading twice must replace the contents. If the second round added to them, the stored bytes
    // would be longer than the resource.
    for (int round = 0; round < 2; ++round)
    {
        CArchive archive({data, bytes.size()});
        dictionary.Serialize(archive);
    }
    StoringArchive stored;
    dictionary.Serialize(stored);
    EXPECT_EQ(stored.bytes, bytes);

    EXPECT_EQ(Load(bytes), 1);
    // Each shorter piece must be refused, wherever the cut falls.
    for (size_t size = 0; size < bytes.size(); ++size)
        EXPECT_EQ(Load(bytes.substr(0, size)), 0) << size;
    // A length or count of 0xFFFFFFFF must be refused before it is used to read or allocate.
    for (const size_t at : {0, 4, 44, 48, 65, 72}) // the header, and each kind of length and count
        EXPECT_EQ(Load(std::string(bytes).replace(at, 4, "\xFF\xFF\xFF\xFF")), 0) << at;
    EXPECT_EQ(LoadMergedDictionary(engine, 202), 0);
}

TEST_F(Dictionary, TranslatesTextsOfAStringTable)
{
    // Block 3 of a string table holds the ids 32 to 47, as (3 - 1) * 16 is 32. Each text follows
    // its length: 0 for id 32, 13 for 33, 2 for 34. Id 35 claims 9 characters, more than the block
    // has left.
    static const char16_t block[] = u"\0\x0DKMTTranscoder\x02Hi\x09lie";
    const ResourceRegistration table(RT_STRING, 3, block, sizeof(block));
    ASSERT_TRUE(SetLocalizationLanguage(Code(L"TRK")));
    for (const auto& [id, expected] : {std::pair(32, L"before"),
                                       {33, L"KMT Dönüştürücüsü"},
                                       {34, L"Hi"},
                                       {35, L"before"},
                                       {47, L"before"},
                                       {48, L"before"}})
    {
        std::wstring text = L"before";
        // True only for a translated text. Id 34 is loaded but has no translation, so the call
        // returns false and still sets the text; the others leave it untouched.
        EXPECT_EQ(LoadLocalizedString(nullptr, id, text), id == 33);
        EXPECT_EQ(text, expected) << id;
    }
}
} // namespace
