#include "Runtime/KMFUri.h"

#include <gtest/gtest.h>

#include <ostream>

using Strings = std::vector<std::wstring>;

TEST(Uri, LocalFiles)
{
    struct Case
    {
        const wchar_t *text, *uri, *localPath;
        bool localHost = true, unc = false;
    };
    const Case cases[] = {
        {L"/media/a b.mp4", L"file:///media/a%20b.mp4", L"/media/a b.mp4"},
        {L"/media/100%25 #1?.mp4", L"file:///media/100%2525%20%231%3F.mp4", L"/media/100%25 #1?.mp4"},
        {L"/media/größe 日本.mp4", L"file:///media/gr%C3%B6%C3%9Fe%20%E6%97%A5%E6%9C%AC.mp4", L"/media/größe 日本.mp4"},
        {L"/media/a|b\\c.mp4", L"file:///media/a%7Cb%5Cc.mp4", L"/media/a|b\\c.mp4"},
        {L"/a", L"file:///a", L"/a"},
        {L"file:///media/a b.mp4", L"file:///media/a%20b.mp4", L"/media/a b.mp4"},
        {L"file:////media//x", L"file:///media/x", L"/media/x"},
        {L"file://localhost/media/x", L"file://localhost/media/x", L"/media/x"},
        {L"file://127.0.0.1/media/x", L"file://127.0.0.1/media/x", L"/media/x"},
        {L"C:\\Media\\a b.mp4", L"file:///C:/Media/a%20b.mp4", L"C:\\Media\\a b.mp4"},
        {L"file:///C|/x", L"file:///C:/x", L"C:\\x"},
        {L"file://server/share/x", L"file://server/share/x", L"\\\\server\\share\\x", false, true},
        {L"file://10.0.0.1/share/x", L"file://10.0.0.1/share/x", L"\\\\10.0.0.1\\share\\x", false, true},
    };
    for (const Case& row : cases)
    {
        const auto uri = CKMFUri::Create(row.text);
        ASSERT_TRUE(uri) << Utf8FromWide(row.text);
        EXPECT_EQ(uri->m_strUri, row.uri);
        EXPECT_EQ(uri->m_strLocalPath, row.localPath);
        EXPECT_TRUE(uri->m_bLocalFile);
        EXPECT_EQ(uri->m_bLocalHost, row.localHost) << Utf8FromWide(row.text);
        EXPECT_EQ(uri->m_bUNC, row.unc);
        EXPECT_EQ(uri->m_strScheme, L"file");
    }
    const auto relative = CKMFUri::Create(L"a/b #.mp4");
    ASSERT_TRUE(relative);
    EXPECT_EQ(relative->m_strLocalPath, GetWorkingFolder() + L"/a/b #.mp4");

    EXPECT_EQ(CKMFUri::Create(L"/a/b/c.txt")->m_segments, (Strings{L"/", L"a/", L"b/", L"c.txt"}));
    const auto drive = CKMFUri::Create(L"C:\\dir\\f.txt");
    EXPECT_EQ(drive->m_segments, (Strings{L"C:", L"/", L"dir/", L"f.txt"}));
    EXPECT_EQ(drive->m_strPath, L"C:/dir/f.txt");
}

TEST(Uri, PartsOfUrls)
{
    struct Case
    {
        const wchar_t *text, *authority, *host, *path, *request, *query, *fragment, *userInfo;
        LONG port;
        bool defaultPort;
        KMFURI_HOSTNAME_TYPE type;
    };
    const Case cases[] = {
        {L"http://example.com/a/b?c=d#e", L"example.com", L"example.com", L"/a/b", L"/a/b?c=d", L"?c=d", L"#e", L"", 80,
         true, KMFURI_HOSTNAME_DOMAIN},
        {L"http://host:8080/x", L"host:8080", L"host", L"/x", L"/x", L"", L"", L"", 8080, false,
         KMFURI_HOSTNAME_DOMAIN},
        {L"https://host:443/x", L"host", L"host", L"/x", L"/x", L"", L"", L"", 443, true, KMFURI_HOSTNAME_DOMAIN},
        {L"ftp://joe:secret@10.1.2.3/x", L"10.1.2.3", L"10.1.2.3", L"/x", L"/x", L"", L"", L"joe:secret", 21, true,
         KMFURI_HOSTNAME_IPV4},
        {L"kmds:/only/path", L"", L"", L"/only/path", L"/only/path", L"", L"", L"", -1, true, KMFURI_HOSTNAME_OTHER},
        {L"kmds:[file:///a b/%zz]", L"file:///a b/%zz", L"file:///a b/%zz", L"", L"", L"", L"", L"", -1, true,
         KMFURI_HOSTNAME_NESTED},
    };
    for (const Case& row : cases)
    {
        const auto uri = CKMFUri::Create(row.text);
        if (!uri)
        {
            ADD_FAILURE() << Utf8FromWide(row.text);
            continue;
        }
        EXPECT_FALSE(uri->m_bLocalFile);
        EXPECT_EQ(uri->m_strAuthority, row.authority);
        EXPECT_EQ(uri->m_strHost, row.host);
        EXPECT_EQ(uri->m_strPath, row.path);
        EXPECT_EQ(uri->m_strRequest, row.request);
        EXPECT_EQ(uri->m_strQuery, row.query);
        EXPECT_EQ(uri->m_strFragment, row.fragment);
        EXPECT_EQ(uri->m_strUserInfo, row.userInfo);
        EXPECT_EQ(uri->m_nPort, row.port);
        EXPECT_EQ(uri->m_bDefaultPort, row.defaultPort);
        EXPECT_EQ(uri->m_eHostType, row.type);
    }
    EXPECT_EQ(CKMFUri::Create(L"http://[::1]:81/x", true)->m_eHostType, KMFURI_HOSTNAME_IPV6);
    EXPECT_TRUE(CKMFUri::Create(L"http://LocalHost/x")->m_bLocalHost);
    EXPECT_TRUE(CKMFUri::Create(L"http://127.0.0.1/x")->m_bLocalHost);
}

TEST(Uri, NestedOnesKeepTheirText)
{
    const auto uri = CKMFUri::Create(L"zip:[kmds:[/media/a b.zip]x]/inner ä.mp4");
    ASSERT_TRUE(uri);
    EXPECT_EQ(uri->m_strHost, L"kmds:[/media/a b.zip]x");
    EXPECT_EQ(uri->m_eHostType, KMFURI_HOSTNAME_NESTED);
    EXPECT_EQ(uri->m_strPath, L"/inner%20%C3%A4.mp4");
    EXPECT_EQ(CKMFUri::Create(L"kmds:[x]")->m_segments, (Strings{L"/"}));

    // As deep as a text can be.
    std::wstring deep;
    for (int i = 0; i < 100000; ++i)
        deep += L"ab:[";
    deep += L"x" + std::wstring(100000, L']');
    EXPECT_TRUE(CKMFUri::Create(deep.c_str()));
}

TEST(Uri, RefusesWhatMatchesOnlyInPart)
{
    for (const wchar_t* text :
         {L"", L"http://my_host/", L"http://1.2.3/", L"file:///C:/x?q", L"http://host:99999999999/"})
        EXPECT_FALSE(CKMFUri::Create(text)) << Utf8FromWide(text);
    EXPECT_FALSE(CKMFUri::Create(nullptr));

    CKMFUri uri;
    ASSERT_TRUE(uri.Parse(L"/a"));
    EXPECT_FALSE(uri.Parse(L"http://my_host/"));
    EXPECT_EQ(uri.m_strLocalPath, L"/a");
}

TEST(Uri, EscapesWhatNeedsIt)
{
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"a b", L"a%20b"},
        {L"%41%zz%4", L"%41%25zz%254"},
        {L"ä", L"%C3%A4"},
        {L"a|#?[", L"a|#?%5B"},
        {L"\"<>\\^`{}~", L"%22%3C%3E%5C%5E%60%7B%7D%7E"},
        {nullptr, L""},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(CKMFUri::Escape(text), expected);
}
