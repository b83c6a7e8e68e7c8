/*
 * Runs tables of paths and URLs through the functions that split, join, canonicalize and convert
 * them, and compares the results as exact text. Slash paths, drive paths and UNC paths go through
 * the same functions, and the rows settle which separator counts in which kind. Splitting and
 * joining, like making a file URL and reading it, are inverses here, so a new row in those tables
 * has to survive the way back as well.
 */
#include "Windows/Paths.h"

#include <gtest/gtest.h>

TEST(Paths, AreTakenApart)
{
    struct Case
    {
        const wchar_t *path, *drive, *folder, *title, *extension, *fileName, *withoutExtension;
    };
    // A backslash separates only after a drive or in a UNC path: "a\b.mp4" has no folder and the
    // title "a\b", while "C:\x\y.avi" has the folder "\x\". A dot in a folder name starts no
    // extension, and a title is cut at its last dot.
    const Case cases[] = {
        {L"/media/a.b/c.d.mp4", L"", L"/media/a.b/", L"c.d", L".mp4", L"c.d.mp4", L"/media/a.b/c.d"},
        {L"/media/a.b/c", L"", L"/media/a.b/", L"c", L"", L"c", L"/media/a.b/c"},
        {L"a\\b.mp4", L"", L"", L"a\\b", L".mp4", L"a\\b.mp4", L"a\\b"},
        {L"C:\\x\\y.avi", L"C:", L"\\x\\", L"y", L".avi", L"y.avi", L"C:\\x\\y"},
        {L"C:y.avi", L"C:", L"", L"y", L".avi", L"y.avi", L"C:y"},
        {L"\\\\srv\\share\\y.avi", L"", L"\\\\srv\\share\\", L"y", L".avi", L"y.avi", L"\\\\srv\\share\\y"},
        {L"/media/", L"", L"/media/", L"", L"", L"", L"/media/"},
        {L"", L"", L"", L"", L"", L"", L""},
    };
    for (const Case& c : cases)
    {
        wchar_t drive[8], folder[64], title[64], extension[16], path[128];
        ASSERT_EQ(_wsplitpath_s(c.path, drive, 8, folder, 64, title, 64, extension, 16), 0);
        EXPECT_STREQ(drive, c.drive) << c.path;
        EXPECT_STREQ(folder, c.folder) << c.path;
        EXPECT_STREQ(title, c.title) << c.path;
        EXPECT_STREQ(extension, c.extension) << c.path;
        EXPECT_STREQ(PathFindFileNameW(c.path), c.fileName);
        EXPECT_EQ(PathRemoveExtension(c.path), c.withoutExtension);
        // Joining gives the input back exactly because the folder keeps its closing separator and
        // the extension its dot.
        ASSERT_EQ(_wmakepath_s(path, 128, drive, folder, title, extension), 0);
        EXPECT_STREQ(path, c.path);
    }
    wchar_t small[4] = L"###";
    // "title" needs six characters with its terminator and gets four. The call has to fail and
    // empty the buffer rather than leave a cut title; parts passed as null with size 0 are
    // skipped.
    EXPECT_NE(_wsplitpath_s(L"/a/title.mp4", nullptr, 0, nullptr, 0, small, 4, nullptr, 0), 0);
    EXPECT_STREQ(small, L"");
    EXPECT_NE(_wmakepath_s(small, 4, nullptr, L"/folder", L"title", L"mp4"), 0);
    wchar_t path[32];
    // The missing slash and dot are added, which makes 17 characters and a terminator: too many
    // for 4, enough for 32.
    EXPECT_EQ(_wmakepath_s(path, 32, nullptr, L"/folder", L"title", L"mp4"), 0);
    EXPECT_STREQ(path, L"/folder/title.mp4");
}

TEST(Paths, AreCanonicalized)
{
    // A ".." that would climb above the root is dropped, but one that leads a relative path stays,
    // as in "../b". Drive paths come out with backslashes even if written with slashes.
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"/a/./b/../c", L"/a/c"},
        {L"/a/b/..", L"/a"},
        {L"/a/b/../", L"/a/"},
        {L"/../a", L"/a"},
        {L"../a/../b", L"../b"},
        {L"/", L"/"},
        {L"/..", L"/"},
        {L"a//b", L"a/b"},
        {L"C:\\a\\..\\b", L"C:\\b"},
        {L"C:\\..\\b", L"C:\\b"},
        {L"C:/a/b", L"C:\\a\\b"},
        {L"\\\\srv\\a\\..\\b", L"\\\\srv\\b"},
    };
    for (const auto& [path, wanted] : cases)
        EXPECT_EQ(PathCanonicalize(path), wanted) << path;
    EXPECT_EQ(GetFullPathName(L"x/../y"), GetWorkingFolder() + L"/y");
}

TEST(Urls, AreToldFromPaths)
{
    // A scheme needs at least two letters, so that "C:" stays a drive, and a colon behind a slash
    // starts none.
    for (const wchar_t* url : {L"http://a/b", L"file:x", L"ab:[x]"})
        EXPECT_TRUE(PathIsURLW(url)) << url;
    for (const wchar_t* path : {L"C:\\a", L"/a/b", L"a.mp4", L"", L":x", L"a/b:c"})
        EXPECT_FALSE(PathIsURLW(path)) << path;
    EXPECT_TRUE(PathIsUNCW(L"\\\\srv\\share"));
    EXPECT_FALSE(PathIsUNCW(L"/srv/share"));
    EXPECT_TRUE(UrlIsW(L"FILE:///x", URLIS_FILEURL));
    EXPECT_FALSE(UrlIsW(L"files:///x", URLIS_FILEURL));
}

TEST(Urls, AreMadeFromPathsAndBack)
{
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"C:\\Media\\a b.mp4", L"file:///C:/Media/a%20b.mp4"},
        {L"/media/a b#1.mp4", L"file:///media/a%20b%231.mp4"},
        {L"/a%\\|?", L"file:///a%25%5C%7C%3F"},
        {L"/\xC3\xBC", L"file:///%C3%BC"}, // one byte in each character
        {L"\\\\srv\\share\\x", L"file://srv/share/x"},
    };
    for (const auto& [path, url] : cases)
    {
        std::wstring made;
        EXPECT_EQ(UrlCreateFromPath(path, &made), S_OK);
        EXPECT_EQ(made, url);
        EXPECT_EQ(PathCreateFromUrl(url, &made), S_OK);
        EXPECT_EQ(made, path);
    }
    std::wstring made;
    // A relative path is completed with the working folder, which differs between runs, so just
    // the two ends are compared.
    EXPECT_EQ(UrlCreateFromPath(L"sub/a.mp4", &made), S_OK);
    EXPECT_TRUE(made.starts_with(L"file:///") && made.ends_with(L"/sub/a.mp4")) << Utf8FromWide(made);
    for (const wchar_t* url : {L"file://localhost/x", L"file://127.0.0.1/x", L"file:/x"})
    {
        EXPECT_EQ(PathCreateFromUrl(url, &made), S_OK);
        EXPECT_EQ(made, L"/x");
    }
    EXPECT_TRUE(FAILED(PathCreateFromUrl(L"http://a/b", &made)));
    // An escaped zero would end the path early and is refused, while a percent sign without two
    // hex digits stays as it is.
    EXPECT_TRUE(FAILED(PathCreateFromUrl(L"file:///a%00b", &made)));
    EXPECT_EQ(PathCreateFromUrl(L"file:///100%", &made), S_OK);
    EXPECT_EQ(made, L"/100%");
    // A plain path is taken literally, so its "%20" stays. A file URL is unescaped once, "%2520"
    // becoming "%20", and its escaped bytes are read as UTF-8 here.
    for (const wchar_t* text : {L"/a ü%20.wav", L"file:///a%20%C3%BC%2520.wav", L"file:///a ü%2520.wav"})
    {
        EXPECT_EQ(ResolveFileUrl(text, &made), S_OK);
        EXPECT_EQ(made, L"/a ü%20.wav");
    }
}

TEST(Urls, AreCanonicalized)
{
    // Dots are resolved in the path but not in the query, existing escapes stay, and an unknown
    // scheme is left untouched.
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"http://a/b/../c%20d?x=../y", L"http://a/c%20d?x=../y"},
        {L"http:\\\\a\\b", L"http://a/b"},
        {L"http://a", L"http://a"},
        {L"kavo:a\\..\\b", L"kavo:a\\..\\b"},
        {L"file:///../x", L"file:///x"},
    };
    for (const auto& [url, wanted] : cases)
    {
        std::wstring made;
        EXPECT_EQ(UrlCanonicalize(url, &made), S_OK);
        EXPECT_EQ(made, wanted);
    }
}
