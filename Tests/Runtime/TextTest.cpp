#include "Runtime/Foundation.h"
#include "Runtime/Paths.h"
#include "Runtime/StringManager.h"
#include "Support/Com.h"

#include <PlatformSettings.h>

#include <thread>

using Strings = std::vector<std::wstring>;
using Holder = CStringManager<65001>;

TEST(StringManager, HoldsOneTextInEveryForm)
{
    const Holder narrow("gr\xC3\xB6\xC3\x9F"
                        "e");
    EXPECT_STREQ(narrow.GetWideString(), L"größe");
    EXPECT_EQ(CComBSTR(narrow.ToBSTR()), L"größe");
    EXPECT_STREQ(Holder(L"größe").GetNarrowString(), "gr\xC3\xB6\xC3\x9F"
                                                     "e");

    Holder holder(L"abcdef");
    holder.ToBSTR();
    holder.SetString(holder.GetWideString() + 1);
    EXPECT_STREQ(holder.ToBSTR(), L"bcdef");
    holder = holder + Holder(L"!");
    EXPECT_STREQ(holder.GetWideString(), L"bcdef!");
    holder.Format(L"%s-%d", L"a", 5);
    EXPECT_STREQ(holder.GetNarrowString(), "a-5");
    holder.SetString(nullptr);
    EXPECT_STREQ(holder.GetWideString(), L"");
}

TEST(StringManager, Substrings)
{
    const Holder text(L"abcdef");
    const std::pair<Holder, const wchar_t*> cases[] = {
        {text.Left(3), L"abc"},         {text.Left(10), L"abcdef"}, {text.Right(2), L"ef"},
        {text.Right(10), L"abcdef"},    {text.Mid(1, 4), L"bcde"},  {text.Mid(4, 3), L""},
        {text.Mid(1, 0xFFFFFFFF), L""}, {Holder().Mid(0, 0), L""},
    };
    for (const auto& [part, expected] : cases)
        EXPECT_STREQ(part.GetWideString(), expected);
}

TEST(StringManager, ThreadsShareTheMissingForms)
{
    for (int round = 0; round < 50; ++round)
    {
        const Holder holder("text");
        const wchar_t* wide[4];
        BSTR bstr[4];
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&, i] { wide[i] = holder.GetWideString(), bstr[i] = holder.ToBSTR(); });
        for (std::thread& thread : threads)
            thread.join();
        for (int i = 1; i < 4; ++i)
            EXPECT_TRUE(wide[i] == wide[0] && bstr[i] == bstr[0]);
    }
}

TEST(StringTokenizer, KeepsEmptyPieces)
{
    const std::tuple<const wchar_t*, const wchar_t*, Strings> cases[] = {
        {L"a,,b,", L",", {L"a", L"", L"b", L""}},
        {L"a;b,c", L",;", {L"a", L"b", L"c"}},
        {L"", L",", {L""}},
        {L"a,b", nullptr, {L"a,b"}},
        {nullptr, L",", {}},
    };
    for (const auto& [text, delimiters, expected] : cases)
    {
        const CStringTokenizer pieces(text, delimiters);
        EXPECT_EQ(Strings(pieces.begin(), pieces.end()), expected);
    }
}

TEST(Foundation, ComparesTexts)
{
    EXPECT_TRUE(IsEqualString(nullptr, nullptr));
    EXPECT_TRUE(IsEqualString(nullptr, L""));
    EXPECT_FALSE(IsEqualString(nullptr, L"a"));
    EXPECT_FALSE(IsEqualString(L"a", L"A"));

    CComBSTR out;
    const CComVariant text(L"text"), number(LONG(1));
    EXPECT_EQ(CopyBstrFromVariant(&text, &out), S_OK);
    EXPECT_EQ(out, L"text");
    EXPECT_EQ(CopyBstrFromVariant(&text, nullptr), E_POINTER);
    EXPECT_EQ(CopyBstrFromVariant(&number, nullptr), DISP_E_TYPEMISMATCH);
}

TEST(Foundation, ExceptionsBecomeResults)
{
    const auto method = [](const std::function<void()>& body) -> HRESULT {
        try
        {
            body();
            return S_OK;
        }
        KM_END_METHOD
    };
    EXPECT_EQ(method([] {}), S_OK);
    EXPECT_EQ(method([] { throw std::bad_alloc(); }), E_OUTOFMEMORY);
    EXPECT_EQ(method([] { AtlThrow(E_ABORT); }), E_ABORT);
    EXPECT_EQ(method([] { throw 5; }), E_FAIL);
}

TEST(Foundation, Versions)
{
    const auto is7 = [](DWORD major, DWORD minor, bool exact) {
        PlatformSettingsScope settings([&](PlatformSettings& system) {
            system.version.dwMajorVersion = major;
            system.version.dwMinorVersion = minor;
        });
        return IsWindows7OrLater(exact);
    };
    EXPECT_TRUE(is7(6, 1, false) && is7(6, 2, false) && is7(10, 0, false) && is7(6, 1, true));
    EXPECT_FALSE(is7(6, 0, false) || is7(5, 2, false) || is7(6, 2, true));
}

TEST(Foundation, Locks)
{
    CWindowsMutex mutex;
    CWindowsSyncLock owner(mutex);
    std::thread([&] {
        EXPECT_FALSE(mutex.Lock(0));
        CWindowsSyncLock other(mutex, false);
        EXPECT_FALSE(other.Lock(0));
    }).join(); // whose lock failed must not unlock
    std::thread([&] { EXPECT_FALSE(mutex.Lock(0)); }).join();
    EXPECT_TRUE(owner.Unlock());
    std::thread([&] { EXPECT_TRUE(mutex.Lock(0) && mutex.Unlock()); }).join();

    CWindowsSemaphore semaphore(1, 1);
    EXPECT_TRUE(semaphore.Lock(0));
    EXPECT_FALSE(semaphore.Lock(0));

    CWindowsEvent event;
    EXPECT_FALSE(event.Lock(0));
    EXPECT_FALSE(event.Wait(0));
    event.Set();
    EXPECT_TRUE(event.Wait(0));
}

TEST(Foundation, Tables)
{
    const CDefaultComErrorDescriptionContainer errors;
    EXPECT_EQ(errors.GetDescription(MakeHResult(0x80040004)), L"KM: Operation timed out.");
    EXPECT_EQ(errors.GetDescription(E_FAIL), L"");

    EXPECT_EQ(GetFullCaseFolding().size(), 739u + 103);
    EXPECT_EQ(GetSimpleCaseFolding().size(), 739u + 27);
    EXPECT_EQ(GetFullCaseFolding().at(0xDF), (std::pair<uint32_t, uint32_t>('s', 's')));
    EXPECT_FALSE(GetSimpleCaseFolding().contains(0xDF));
}

TEST(Paths, TakesNativeAndForeignPathsApart)
{
    struct Case
    {
        const wchar_t *path, *folder, *name, *extension;
        bool absolute;
    };
    const Case cases[] = {
        {L"/media/a.b/c.mp4", L"/media/a.b/", L"c.mp4", L".mp4", true},
        {L"/media/a.b/c", L"/media/a.b/", L"c", L"", true},
        {L"a\\b.mp4", L"", L"a\\b.mp4", L".mp4", false},
        {L"C:\\dir\\c.mp4", L"C:\\dir\\", L"c.mp4", L".mp4", true},
        {L"C:c.mp4", L"C:", L"c.mp4", L".mp4", true},
        {L"\\\\server\\share/c.mp4", L"\\\\server\\share/", L"c.mp4", L".mp4", true},
        {L"", L"", L"", L"", false},
    };
    for (const Case& row : cases)
    {
        EXPECT_EQ(Paths::Folder(row.path), row.folder);
        EXPECT_EQ(Paths::FileName(row.path), row.name);
        EXPECT_EQ(Paths::Extension(row.path), row.extension);
        EXPECT_EQ(Paths::WithoutExtension(row.path) + row.extension, row.path);
        EXPECT_EQ(Paths::IsAbsolute(row.path), row.absolute);
    }
    EXPECT_EQ(Paths::Join(L"/a", L"b"), L"/a/b");
    EXPECT_EQ(Paths::Join(L"/a/", L"/b"), L"/a/b");
    EXPECT_EQ(Paths::Join(L"", L"/b"), L"/b");
    EXPECT_EQ(Paths::Join(L"C:\\a", L"b"), L"C:\\a\\b");
}
