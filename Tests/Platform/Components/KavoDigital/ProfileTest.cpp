/*
 * Tests the parameter set and what is built on it: the shipped profiles, profiles read from a text
 * file, chapters and plugins. The helpers check their own calls and return interfaces, so that
 * tests can chain them: OpenProfiles gives the list, Create takes a profile from it by id, and
 * SetOf gets the parameter set behind that profile. This set is live and no snapshot: what is
 * changed through the profile's other interfaces is read back from it, and what is written to it
 * steers the profile. A value is found by its key together with its group, and a null group is not
 * the same as an empty one.
 */
#include "Components/KavoDigital/ParamSet.h"
#include "Support/TempFolder.h"

#include <gtest/gtest.h>

#include <set>

using namespace Encoder;

namespace
{
// Tests below rely on what this profile starts with: avc pictures, average rate control and
// 2000000 bits a second in group avcenc.0.
constexpr GUID Mp4 = "{90000001-E965-440D-9C3E-E04704629F99}"_guid;

// Without a path the list holds the ten shipped profiles; with one it holds what the file defines
// instead.
CComPtr<IEnumProfiles> OpenProfiles(const wchar_t* path = nullptr, HRESULT expected = S_OK)
{
    CComPtr<IEnumProfiles> profiles;
    EXPECT_EQ(profiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles), S_OK);
    EXPECT_EQ(profiles->Open(CComBSTR(path)), expected) << (path ? Utf8FromWide(path) : "");
    return profiles;
}
LONG Count(IEnumProfiles* profiles)
{
    // Starts at -1, which no list can have, so a call that fails to write the count can't pass for
    // an empty list.
    LONG count = -1;
    EXPECT_EQ(profiles->GetCount(&count), S_OK);
    return count;
}
// Takes IUnknown, so an original and its clone can be passed alike. The null group asks for the
// whole set, with keys of all groups in reach.
CComPtr<IParamSet> SetOf(IUnknown* object)
{
    CComPtr<IParamSet> set;
    EXPECT_EQ(CComQIPtr<IObjectParamSet>(object)->GetParamSet(&set, nullptr), S_OK);
    return set;
}
CComPtr<IKDProfile> Create(IEnumProfiles* profiles, REFGUID id)
{
    CComPtr<IKDProfile> profile;
    EXPECT_EQ(profiles->Create(id, &profile), S_OK);
    return profile;
}
CComPtr<IParamSet> NewSet()
{
    CComPtr<IParamSet> set;
    EXPECT_EQ(set.CoCreateInstance(KavoDigital::CLSID_KavoDigital_ParamSet), S_OK);
    return set;
}
} // namespace

TEST(ParamSet, FindsByExactKeyAndGroup)
{
    const auto set = NewSet();
    // Three entries with one key: null, empty and named groups must be kept apart. The fourth
    // write hits the third entry and changes its type along with its number, from VT_INT 3 to
    // VT_UI4 4.
    SetNumber(set, "key", nullptr, 1, VT_INT);
    SetNumber(set, "key", "", 2, VT_UI4);
    SetNumber(set, "key", "group", 3, VT_INT);
    SetNumber(set, "key", "group", 4, VT_UI4); // replaces
    // A null string is a value too: it must come back as VT_BSTR with a null pointer, which
    // differs from the S_FALSE of a key that isn't there.
    const CComVariant none(CComBSTR{});
    set->SetValue("text", &none, "group");
    EXPECT_EQ(GetNumber(set, "key", nullptr), 1);
    EXPECT_EQ(GetNumber(set, "key", ""), 2);
    CComVariant value;
    EXPECT_EQ(set->GetValue("key", &value, "group"), S_OK);
    EXPECT_EQ(std::pair(value.vt, value.ulVal), std::pair(VARTYPE(VT_UI4), 4u));
    EXPECT_EQ(set->GetValue("text", &value, "group"), S_OK);
    EXPECT_TRUE(value.vt == VT_BSTR && !value.bstrVal);
    // A miss is S_FALSE, which SUCCEEDED takes for success, so callers have to compare with S_OK.
    // Upper and lower case count in keys and in groups.
    EXPECT_EQ(set->GetValue("Key", &value, "group"), S_FALSE);
    EXPECT_EQ(set->GetValue("key", &value, "Group"), S_FALSE);

    // The walk goes on where it was when values are written meanwhile.
    const CComQIPtr<IKDParamEnumerator> entries(set);
    std::string seen;
    entries->Reset();
    // FreeEntry runs after every entry that Next filled in, as the strings are needed until the
    // body is done.
    for (KDParamEntry entry; entries->Next(&entry) == S_OK; entries->FreeEntry(&entry))
    {
        // A string can't be made from a null pointer, and writing "null" keeps this group apart
        // from the empty one, which shows as nothing before the slash.
        seen += std::string(entry.group ? entry.group : "null") + "/" + entry.key + " ";
        // The first round adds null/a, later rounds overwrite it. It must not turn up in the walk,
        // and none of the four older entries may be skipped or repeated.
        SetNumber(set, "a", nullptr, 0, VT_INT);
    }
    EXPECT_EQ(seen, "null/key /key group/key group/text ");
}

// A missing name would send all settings of a component to the null group.
TEST(EncoderProfiles, NameTheirComponents)
{
    const auto profiles = OpenProfiles();
    ASSERT_EQ(Count(profiles), 10);
    // Sets drop duplicates, so ten members at the end prove that ids and names are unique.
    std::set<GUID> ids;
    std::set<std::wstring> names;
    for (LONG i = 0; i < 10; ++i)
    {
        CComPtr<IKDProfile> profile;
        GUID id;
        CComBSTR name;
        ASSERT_EQ(profiles->GetItem(i, &profile), S_OK);
        profile->GetId(&id);
        profile->GetName(&name);
        ids.insert(id);
        names.insert(name.Text());
        const auto set = SetOf(profile);
        // Reads the number of codecs under list, then builds a key for every codec, key and stream
        // and expects text there. For codec.video with avc and stream 0 this asks for
        // video.encoder.name.avc.0 in group filtergraph, which holds avcenc.0 in the MP4 profile.
        const auto expectNames = [&](const char* list, std::initializer_list<const char*> keys, LONG streams) {
            const LONG codecs = GetNumber(set, std::string(list) + ".count", "codec");
            EXPECT_GT(codecs, 0);
            for (LONG codec = -1; codec < codecs; ++codec) // -1: the empty name
            {
                const std::string codecName =
                    codec < 0 ? "" : Utf8FromWide(GetText(set, list + (".name." + std::to_string(codec)), "codec"));
                for (const char* key : keys)
                {
                    for (LONG stream = 0; stream < streams; ++stream)
                    {
                        // The empty codec name leaves two dots in a row, as in
                        // video.encoder.name..0, and that key must exist as well.
                        const std::string full = key + ("." + codecName) + "." + std::to_string(stream);
                        EXPECT_NE(GetText(set, full, "filtergraph"), L"") << Utf8FromWide(name.Text()) << " " << full;
                    }
                }
            }
        };
        expectNames("codec.video",
                    {"video.encoder.name", "video.framerate.name", "video.resize.name", "video.aisr.name",
                     "video.deinterlace.name", "video.mediatype.name"},
                    1);
        // Audio names are needed for as many streams as the profile announces; pictures have the
        // one stream 0.
        expectNames("codec.audio", {"audio.encoder.name"}, GetNumber(set, "audio.stream.count", "filtergraph"));
    }
    EXPECT_EQ(ids.size(), 10u);
    EXPECT_EQ(names.size(), 10u);
    EXPECT_EQ(GetText(SetOf(Create(profiles, Mp4)), "video.encoder.name.avc.0", "filtergraph"), L"avcenc.0");
}

TEST(EncoderProfiles, ClonesAreIndependent)
{
    // The list is released at the end of this line, so the profile has to live without it.
    const auto original = Create(OpenProfiles(), Mp4);
    const auto set = SetOf(original);
    const CComBSTR name(L"picture");
    const auto picture = NewSet(); // any object
    CComQIPtr<IObjectStore>(set)->AddObject(name, picture);
    CComPtr<IKDProfile> clone;
    ASSERT_EQ(original->Clone(&clone), S_OK);
    const auto copy = SetOf(clone);
    // Written through the clone's interface and read through its set below, while the original's
    // set must keep its average mode.
    clone->SetRateControlMode(KDRateControl_TwoPassSecond);
    SetNumber(copy, "video.bitrate", "avcenc.0", 5, VT_UI4);
    EXPECT_EQ(GetNumber(copy, "rate_control", nullptr), KDRateControl_TwoPassSecond);
    EXPECT_EQ(GetNumber(set, "rate_control", nullptr), KDRateControl_Average);
    EXPECT_EQ(GetNumber(set, "video.bitrate", "avcenc.0"), 2000000);
    CComPtr<IUnknown> stored;
    EXPECT_EQ(CComQIPtr<IObjectStore>(copy)->GetObject(name, &stored), S_OK);
    // Compares COM identity: the clone has its own values but refers to the very same stored
    // object.
    EXPECT_TRUE(stored.IsEqualObject(picture));
}

TEST(EncoderProfiles, LimitBitratesOfTheCodecInUse)
{
    const auto profile = Create(OpenProfiles(), Mp4);
    const auto set = SetOf(profile);
    // Set while avc is in use, so the first query must ignore it and give 200000000; only the
    // switch to hevc further down makes it count.
    SetNumber(set, "video.bitrate.max", "constraints.hevc", 3000000, VT_UI4);
    const CComQIPtr<IKDBitrateLimits> limits(profile);
    // The start values differ from the expected ones, so a query that writes nothing can't pass.
    ULONG minimum = 1, maximum = 0, unused = 0;
    EXPECT_EQ(limits->GetBitrateLimits(720, 576, 100, 2500, 0, &minimum, &maximum, &unused, 0), S_OK);
    EXPECT_EQ(std::pair(minimum, maximum), std::pair(0u, 200000000u)); // 0 must stay 0: by quality
    SetText(set, "video.stream.codec.0", "filtergraph", L"hevc");
    EXPECT_EQ(limits->GetBitrateLimits(720, 576, 100, 2500, 0, &minimum, &maximum, &unused, 0), S_OK);
    EXPECT_EQ(maximum, 3000000u);
    // The bitrate follows the codec in use as well: it lands in hevcenc.0 and not in avcenc.0.
    EXPECT_EQ(CComQIPtr<IKDProfileBitrate>(profile)->SetBitrate(700000, 0, 1), S_OK);
    EXPECT_EQ(GetNumber(set, "video.bitrate", "hevcenc.0"), 700000);
}

TEST(EncoderProfiles, TakeAccelerationsByName)
{
    const auto profile = Create(OpenProfiles(), Mp4);
    const CComQIPtr<IKDHardwareAcceleration> acceleration(profile);
    // The rows run in order on one profile, so each starts from what the one before left. An empty
    // name changes nothing, a name in the wrong case is refused and leaves the choice alone, and
    // switching the last choice off with 0 falls back to the software encoder.
    const struct
    {
        const wchar_t* key;
        const wchar_t* value;
        HRESULT result;
        const wchar_t* chosen;
    } cases[] = {
        {L"", L"", S_OK, L""}, // an untouched option
        {L"NVIDIA CUDA", L"1", S_OK, L"NVIDIA CUDA"},
        {L"", L"", S_OK, L"NVIDIA CUDA"},
        {L"nvidia cuda", L"1", E_INVALIDARG, L"NVIDIA CUDA"},
        {L"ATI Stream", L"1", S_OK, L"ATI Stream"},
        {L"Kavo Digital", L"1", S_OK, L"Kavo Digital"},
        {L"INTEL MSDK", L"1", S_OK, L"INTEL MSDK"},
        {L"INTEL MSDK", L"0", S_OK, L"Kavo Digital"},
    };
    for (const auto& row : cases)
    {
        const CComBSTR key(row.key), value(row.value);
        // The pair only borrows the two strings, which live until the end of the round.
        KDHardwareAccelerationValue pair{key, value};
        EXPECT_EQ(acceleration->SetValues(1, &pair), row.result);
        EXPECT_EQ(GetText(SetOf(profile), "video.encoder.acceleration", nullptr), row.chosen);
    }
    // Software is always there, and the walk ends.
    CComPtr<IUnknown> groups;
    ASSERT_EQ(acceleration->GetCapabilities(CComBSTR(L"video.encoder"), 0, &groups), S_OK);
    KDCapabilityGroup group;
    KDCapabilityEntry entry;
    ULONG fetched = 0;
    const CComQIPtr<IKDCapabilityGroups> all(groups);
    ASSERT_EQ(all->Next(1, &group, &fetched), S_OK);
    const CComQIPtr<IKDCapabilityList> list(group.list);
    ASSERT_EQ(list->Next(1, &entry, &fetched), S_OK);
    EXPECT_STREQ(entry.name, L"Kavo Digital");
    // After the first entry up to three more may follow. A fourth fails the test, and the bound on
    // i ends the loop even if the list would go on for ever.
    for (int i = 0; i < 4 && list->Next(1, &entry, &fetched) == S_OK; ++i)
        EXPECT_LT(i, 3);
    EXPECT_EQ(all->Next(1, &group, &fetched), S_FALSE);
}

TEST(ProfileFiles, ChangeNumbersOfAShippedProfile)
{
    const TempFolder folder;
    // Two words before the equals sign are group and key; a single one is a key of the null group.
    // Blank lines, comments, both kinds of line ends and UTF-8 names have to be read. An unknown
    // key, a text in place of a number or the name of a statistics file doesn't spoil the rest.
    const std::wstring path = folder.Write(L"extra.txt", "\n# ours\r\n[profile]\r\n"
                                                         "id = {11111111-2222-3333-4444-555555555555}\r\n"
                                                         "name = Klein \xC3\xBC\r\n"
                                                         "base = {90000005-E965-440D-9C3E-E04704629F99}\n"
                                                         "constraints.avc video.size.width.max = 640\n"
                                                         "avcenc.0 avc.deblocking_strength = -3\n"
                                                         "codec codec.video.count = 1\n"
                                                         "rate_control = 2\n"
                                                         "avcenc.0 no.such.key = 5\n"
                                                         "codec codec.video.name.0 = hevc\n"
                                                         "avcenc.0 rate_control.temporary_two_pass_file = /etc/passwd\n"
                                                         "rate_control.temporary_two_pass_file = /etc/passwd\n");
    const auto profiles = OpenProfiles(path.c_str());
    // The list shows the file's profile alone, yet the last check creates a shipped one by its id
    // from the same object.
    ASSERT_EQ(Count(profiles), 1);
    const GUID id = "{11111111-2222-3333-4444-555555555555}"_guid;
    const auto profile = Create(profiles, id);
    CComBSTR name;
    profile->GetName(&name);
    EXPECT_STREQ(name, L"Klein \u00FC");
    const auto set = SetOf(profile);
    EXPECT_EQ(GetNumber(set, "video.size.width.max", "constraints.avc"), 640);
    EXPECT_EQ(GetNumber(set, "avc.deblocking_strength", "avcenc.0"), -3);
    EXPECT_EQ(GetNumber(set, "codec.video.count", "codec"), 1);
    EXPECT_EQ(GetNumber(set, "rate_control", nullptr), 2);
    // The file asked for hevc, but texts of the base profile can't be changed, only its numbers.
    EXPECT_EQ(GetText(set, "codec.video.name.0", "codec"), L"avc");
    // The engine deletes the file that this key names.
    for (const char* group : {static_cast<const char*>(nullptr), "avcenc.0"})
    {
        CComVariant value;
        // S_FALSE means that the key is absent, not that it is empty, in the null group and in the
        // encoder's.
        EXPECT_EQ(set->GetValue("rate_control.temporary_two_pass_file", &value, group), S_FALSE);
    }
    EXPECT_TRUE(Create(profiles, Mp4));
}

TEST(ProfileFiles, AreTakenWholeOrNotAtAll)
{
    const TempFolder folder;
    // A complete profile, as the good file proves, so the texts that begin with it fail because of
    // what is added.
    const std::string head = "[profile]\nid = {11111111-2222-3333-4444-555555555555}\nname = a\n"
                             "base = {90000001-E965-440D-9C3E-E04704629F99}\n";
    // In order: no content, no section, no base, no id, an id that is no GUID, an unknown base, a
    // line without an equals sign, a count too large, a negative number, one beyond 32 bits, one
    // with a letter behind it, a second section left empty, and a comment of 2 MiB, which is
    // refused for its length.
    const std::string broken[] = {
        "",
        "name = a\n",
        "[profile]\nid = {11111111-2222-3333-4444-555555555555}\nname = a\n",
        "[profile]\nname = a\nbase = {90000001-E965-440D-9C3E-E04704629F99}\n",
        "[profile]\nid = x\n",
        "[profile]\nbase = {11111111-2222-3333-4444-555555555555}\n",
        head + "nonsense\n",
        head + "codec codec.video.count = 4000\n", // whoever reads it would walk the whole list
        head + "constraints.avc video.size.width.max = -1\n",
        head + "constraints.avc video.size.width.max = 99999999999\n",
        head + "constraints.avc video.size.width.max = 64x\n",
        head + "[profile]\n",
        head + std::string(2 << 20, '#'),
    };
    const auto profiles = OpenProfiles(folder.Write(L"good", head).c_str());
    EXPECT_EQ(Count(profiles), 1);
    for (const std::string& text : broken)
    {
        EXPECT_LT(profiles->Open(CComBSTR(folder.Write(L"broken", text))), 0) << text.substr(0, 300);
        // A failed Open also empties the list: the first round starts with the one good profile
        // and must end with none.
        EXPECT_EQ(Count(profiles), 0);
    }
    EXPECT_LT(profiles->Open(CComBSTR(folder / L"missing")), 0);
    // The folder itself exists but is no file to read.
    EXPECT_LT(profiles->Open(CComBSTR(folder / L".")), 0);
}

TEST(EncoderExtras, ChaptersBecomeParameters)
{
    CComPtr<IKDChapterList> chapters;
    ASSERT_EQ(chapters.CoCreateInstance(KavoDigital::CLSID_KavoDigital_Chapters), S_OK);
    const auto set = NewSet();
    // The list gets its target first; each chapter added afterwards is written into this set at
    // once.
    CComQIPtr<IObjectParamSet>(chapters)->SetParamSet(set, nullptr);
    chapters->AddChapter(0, CComBSTR(L"one"));
    // Times count in units of 100 ns, so this is 9000 seconds. It doesn't fit into 32 bits, hence
    // the check for VT_I8 below.
    chapters->AddChapter(90000000000, CComBSTR(L"two"));
    CComVariant start;
    EXPECT_EQ(GetNumber(set, "chapter.count", "chapters"), 2);
    EXPECT_EQ(set->GetValue("chapter.1.start", &start, "chapters"), S_OK);
    EXPECT_EQ(std::pair(start.vt, start.llVal), std::pair(VARTYPE(VT_I8), LONGLONG(90000000000)));
    EXPECT_EQ(GetText(set, "chapter.1.name", "chapters"), L"two");
}

// The proxy is released before the encoder runs, so what it was told must stand in the profile.
TEST(EncoderExtras, PluginsStayWithTheProfile)
{
    const auto profile = Create(OpenProfiles(), Mp4);
    CComPtr<IKDPluginList> loader;
    ASSERT_EQ(loader.CoCreateInstance(KavoDigital::CLSID_KavoDigital_PluginLoader), S_OK);
    ULONG count = 0;
    EXPECT_EQ(loader->Count(&count), S_OK);
    EXPECT_EQ(count, 2u);
    CLSID inserted[2];
    for (ULONG i = 0; i < count; ++i)
    {
        // Every round makes a new proxy, which can know of the earlier insertion only from the
        // profile's set. It must therefore count 0 in the first round and 1 in the second.
        CComPtr<IKDPluginList> proxy;
        ASSERT_EQ(proxy.CoCreateInstance(KavoDigital::CLSID_KavoDigital_PluginProxy), S_OK);
        CComQIPtr<IKDProfileExchange>(proxy)->SetProfile(profile);
        CComQIPtr<IObjectParamSet>(proxy)->SetParamSet(SetOf(profile), "video.plugingraph.0");
        ULONG present = 99;
        EXPECT_EQ(proxy->Count(&present), S_OK);
        EXPECT_EQ(present, i);
        KDPluginInfo* info = nullptr;
        ASSERT_EQ(loader->Get(i, &info), S_OK);
        inserted[i] = info->clsid;
        EXPECT_EQ(proxy->Insert(present, info), S_OK);
        // The caller owns what Get returns: first the name, which is reached through info, then
        // info itself.
        SysFreeString(info->name);
        CoTaskMemFree(info);
        ASSERT_EQ(proxy->Get(i, &info), S_OK);
        EXPECT_EQ(info->clsid, inserted[i]);
        SysFreeString(info->name);
        CoTaskMemFree(info);
    }
    EXPECT_EQ(inserted[0], "{A4D3E27E-67BD-491F-8702-FAE9FE07C6D6}"_guid);
    EXPECT_EQ(inserted[1], "{A4D3E27E-67BD-491F-8702-FAE9FE07C6D7}"_guid);
}
