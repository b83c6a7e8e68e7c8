#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "Support/Com.h"
#include "Support/TempFolder.h"
#include "Support/GenericProfiles.h"
#include "Support/TypedProfiles.h"

namespace
{
CProfileWrapper MakeProfile(const wchar_t* type, const wchar_t* container = nullptr)
{
    const Settings settings = container ? Settings{{KMTGeneralProperty::KDProfileType, container}} : Settings{};
    return CProfileWrapper(nullptr, MakeGenericProfile(type, settings));
}
} // namespace

TEST(TargetNaming, PutsNamesTogether)
{
    std::wstring folder = L"/out";
    AppendPathSeparator(folder);
    AppendPathSeparator(folder);
    EXPECT_EQ(folder, L"/out/");
    folder = L"C:\\out";
    AppendPathSeparator(folder);
    EXPECT_EQ(folder, L"C:\\out\\");
    folder.clear();
    AppendPathSeparator(folder);
    EXPECT_EQ(folder, L"");

    EXPECT_EQ(EnsureExtension(L"song", L".mp3"), L"song.mp3");
    EXPECT_EQ(EnsureExtension(L"song.MP3", L".mp3"), L"song.MP3");
    EXPECT_EQ(EnsureExtension(L"clip.avi", L".mp4"), L"clip.avi.mp4");
    EXPECT_EQ(EnsureExtension(nullptr, L".mp4"), L"");

    EXPECT_EQ(GetFileTitle(L"C:\\video\\clip.final.avi"), L"clip.final");
    EXPECT_EQ(GetFileTitle(L"/a.b/clip"), L"clip");
    EXPECT_EQ(GetFileTitle(L"/a/back\\slash.mp3"), L"back\\slash");
    EXPECT_EQ(GetFileTitle((L"/" + std::wstring(300, L'x') + L".avi").c_str()), std::wstring(300, L'x'));
}

TEST(TargetNaming, ReplacesWhatNamesCantHave)
{
    const struct
    {
        const wchar_t *text, *asPath, *asName;
    } cases[] = {
        {L"C:\\a:b?.mp4", L"C:\\a_b_.mp4", L"C__a_b_.mp4"},
        {L"a/b:c", L"a_b_c", L"a_b_c"},
        {L"tab\there", L"tab_here", L"tab_here"},
        {L"/music/A: Story?.mp3", L"/music/A: Story?.mp3", L"_music_A_ Story_.mp3"},
        {L"\\\\host\\share\\a|b", L"\\\\host\\share\\a_b", L"__host_share_a_b"},
        {L"A: Story", L"A: Story", L"A_ Story"},
        {L"", L"", L""},
    };
    for (const auto& row : cases)
    {
        EXPECT_EQ(ReplaceIllegalFileNameChars(row.text), row.asPath);
        EXPECT_EQ(ReplaceIllegalFileNameChars(row.text, true), row.asName);
    }
}

TEST(TargetNaming, CutsNamesThatNoFileCanHave)
{
    const std::wstring tone(L"e\x301"); // two characters, three bytes
    const struct
    {
        std::wstring name;
        size_t kept;
    } cases[] = {{std::wstring(244, L'a'), 244}, {std::wstring(245, L'a'), 244},        {std::wstring(200, L'é'), 122},
                 {std::wstring(200, L'東'), 81}, {std::wstring(242, L'a') + tone, 242}, {L"", 0}};
    for (const auto& [name, kept] : cases)
        EXPECT_EQ(CutFileName(name, L".mp3"), name.substr(0, kept)) << name.size();
}

TEST(TargetNaming, FindsAFreeName)
{
    const TempFolder folder;
    EXPECT_EQ(MakeUniqueFileName((folder / L"movie.mp4").c_str()), folder / L"movie (2).mp4");
    folder.Write(L"movie (2).mp4", "");
    EXPECT_EQ(MakeUniqueFileName((folder / L"movie.mp4").c_str()), folder / L"movie (3).mp4");
    EXPECT_EQ(MakeUniqueFileName(L"D:\\my.folder\\movie"), L"D:\\my.folder\\movie (2)");
    EXPECT_EQ(EnsureExtension(L"/my.mp3/song", L".mp3"), L"/my.mp3/song.mp3");
    for (int i = 3; i <= 1000; ++i)
        folder.Write(L"movie (" + std::to_wstring(i) + L").mp4", "");
    EXPECT_EQ(MakeUniqueFileName((folder / L"movie.mp4").c_str()), folder / L"movie (1001).mp4");
}

TEST(TargetNaming, ProfilesHaveExtensions)
{
    const struct
    {
        const wchar_t *type, *container, *video, *audio;
    } cases[] = {
        {KMT_PROFILETYPE_AUDIO_AAC, nullptr, L".mp4", L".mp4"},
        {KMT_PROFILETYPE_AUDIO_OGG_VORBIS, nullptr, L".ogg", L".ogg"},
        {KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, nullptr, L".wmv", L".wma"},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"{A0000001-E965-440D-9C3E-E04704629F99}", L".mov", L".mp4"},
        {KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"{D0000008-E965-440D-9C3E-E04704629F99}", L".mkv", L".mp4"},
        {KMT_PROFILETYPE_DVD_RECOMPILATION, nullptr, L"", L""},
    };
    for (const auto& row : cases)
    {
        const CProfileWrapper profile = MakeProfile(row.type, row.container);
        EXPECT_EQ(GetExtensionForProfile(profile, MediaKind::Video), row.video) << Utf8FromWide(row.type);
        EXPECT_EQ(GetExtensionForProfile(profile, MediaKind::Audio), row.audio) << Utf8FromWide(row.type);
    }
    EXPECT_EQ(GetExtensionForProfile(CProfileWrapper(), MediaKind::Audio), L"");

    const auto profile = TypedProfiles::Create(KMT_PROFILETYPE_REALTIME);
    CComPtr<IKMTranscoderProfileRealTime> realtime;
    ASSERT_EQ(profile.QueryInterface(&realtime), S_OK);
    ASSERT_EQ(realtime->SetProfileName(CComBSTR(KMT_PROFILENAME_LPCM_REALTIME)), S_OK);
    EXPECT_EQ(GetExtensionForProfile(CProfileWrapper(profile), MediaKind::Audio), L".pcm");
    ASSERT_EQ(realtime->SetProfileName(CComBSTR(KMT_PROFILENAME_JPEG_REALTIME)), S_OK);
    EXPECT_EQ(GetExtensionForProfile(CProfileWrapper(profile), MediaKind::Audio), L"");
}
