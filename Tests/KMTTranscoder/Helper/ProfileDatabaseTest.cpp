/*
 * Fills KDProfiles from the encoder's enumerator or from a profile file and checks its list, its
 * lookups by place, id and name, and the limits combined over the profiles. Loading replaces the
 * list, and CreateProfile makes a profile that can be changed apart from the stored one. One test
 * puts LameEnumerator in place of the real class and then removes the class, to see places without
 * a profile and an empty list. The messages recorded on the way tell which step failed.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "EncoderProfile.h"
#include "Support/RecordingLogger.h"
#include "Support/TempFolder.h"

#include <ClassTable.h>

using namespace KDHelper;

namespace
{
constexpr GUID Mp4 = "{90000001-E965-440D-9C3E-E04704629F99}"_guid;
constexpr GUID Extra = "{11111111-2222-3333-4444-555555555555}"_guid;

// The id repeats Extra and the base repeats Mp4, so these must change together. The single limit
// is the mark by which a test recognises the profile.
std::string MakeProfileText(const char* name)
{
    return std::string("[profile]\nid = {11111111-2222-3333-4444-555555555555}\nname = ") + name +
           "\nbase = {90000001-E965-440D-9C3E-E04704629F99}\nconstraints.avc video.size.width.max = 640\n";
}

// Delivers the second of three profiles only.
class LameEnumerator : public FakeObject<IEnumProfiles, IEnumProfilesView>
{
public:
    HRESULT Create(REFGUID, IKDProfile**) override { return E_ACCESSDENIED; }
    HRESULT Open(BSTR) override { return S_OK; }
    HRESULT GetCount(LONG* count) override { return *count = 3, S_OK; }
    HRESULT GetItem(LONG index, IKDProfile** out) override
    {
        if (index != 1)
            return E_FAIL;
        const auto profile = Make<EncoderProfile>();
        profile->id = Extra;
        return CComPtr<IKDProfile>(profile).CopyTo(out);
    }
    HRESULT SetViewGuid(REFGUID) override { return S_OK; }
};
} // namespace

TEST(ProfileDatabase, AddsTheProfilesOfAFile)
{
    const TempFolder folder;
    const CComBSTR file(folder.Write(L"extra", MakeProfileText("Extra"))), missing(folder / L"missing");
    KDProfiles profiles;
    profiles.Init();
    const int standard = profiles.GetCount();
    EXPECT_EQ(standard, 10);
    // exchange reads the flag and clears it in one step, so the next check sees only what happened
    // since.
    EXPECT_TRUE(profiles.m_bChanged.exchange(false));

    // Nothing to load: everything stays as it is.
    EXPECT_EQ(profiles.LoadProfilesFromFile(CComBSTR(L""), false), E_INVALIDARG);
    EXPECT_EQ(profiles.GetCount(), standard);
    EXPECT_FALSE(profiles.m_bChanged);

    // true keeps the standard profiles in front, so the new one stands at index 10 of 11.
    EXPECT_EQ(profiles.LoadProfilesFromFile(file, true), S_OK);
    EXPECT_TRUE(profiles.m_bChanged.exchange(false));
    EXPECT_EQ(profiles.GetCount(), standard + 1);
    EXPECT_EQ(profiles.GetProfileId(0), Mp4);
    EXPECT_EQ(profiles.GetProfileId(standard), Extra);
    EXPECT_EQ(profiles.FindProfileIdByName(CComBSTR(L"Extra")), Extra);
    EXPECT_EQ(profiles.FindProfileIdByName(CComBSTR(L"extra")), GUID_NULL);
    EXPECT_FALSE(profiles.GetProfile(standard + 1));
    EXPECT_EQ(profiles.GetProfileId(-1), GUID_NULL);

    const CComPtr<IKDProfile> kept = profiles.FindProfile(Extra);
    // A failed load still discards the profile added before: with true the ten standard ones are
    // left, with false none.
    EXPECT_LT(profiles.LoadProfilesFromFile(missing, true), 0);
    EXPECT_EQ(profiles.GetCount(), standard);
    EXPECT_LT(profiles.LoadProfilesFromFile(missing, false), 0);
    EXPECT_EQ(profiles.GetCount(), 0);
    EXPECT_TRUE(profiles.m_bChanged);
    KDVideoConstraints constraints; // whoever holds a profile can go on
    EXPECT_EQ(GetVideoConstraints(kept, L"avc", constraints), S_OK);
    EXPECT_EQ(constraints.widthMax, 640);
}

TEST(ProfileDatabase, MakesProfilesToWriteTo)
{
    const TempFolder folder;
    KDProfiles profiles;
    ASSERT_EQ(profiles.LoadProfilesFromFile(CComBSTR(folder.Write(L"extra", MakeProfileText("Extra"))), true), S_OK);
    for (const GUID& id : {Mp4, Extra})
    {
        CComPtr<IKDProfile> created;
        ASSERT_EQ(profiles.CreateProfile(id, &created), S_OK);
        const CComPtr<IKDProfile> stored = profiles.FindProfile(id);
        // Extra's text sets no bitrate, yet both stored profiles must still give 2000000 after the
        // created one is changed to 1.
        SetParamInt(created, 1, "video.bitrate", "avcenc.0");
        EXPECT_EQ(GetParamInt(stored, "video.bitrate", "avcenc.0"), 2000000);
        GUID createdId;
        created->GetId(&createdId);
        EXPECT_EQ(createdId, id);
    }
}

TEST(ProfileDatabase, KeepsThePlaceOfMissingProfiles)
{
    const ClassRegistration lame({KavoDigital::CLSID_KavoDigital_EnumProfiles, CreateComponent<LameEnumerator>, L""});
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([] {
        KDProfiles profiles;
        profiles.Init();
        EXPECT_EQ(profiles.GetCount(), 3);
        // The count is that of the enumerator, and a place that could not be read holds null, so
        // index 1 keeps its meaning. An empty id must not match such a place.
        EXPECT_FALSE(profiles.GetProfile(0));
        EXPECT_TRUE(profiles.GetProfile(1));
        EXPECT_FALSE(profiles.FindProfile(GUID_NULL));
        CComPtr<IKDProfile> created;
        // Extra is in the list but the enumerator refuses to create it, and Mp4 is not in the
        // list; the caller gets E_UNEXPECTED for both.
        EXPECT_EQ(profiles.CreateProfile(Extra, &created), E_UNEXPECTED);
        EXPECT_EQ(profiles.CreateProfile(Mp4, &created), E_UNEXPECTED);

        const ClassRemoval gone(KavoDigital::CLSID_KavoDigital_EnumProfiles);
        profiles.Init();
        EXPECT_EQ(profiles.GetCount(), 0);
        KDCombinedVideoConstraints combined;
        // With no profile to combine, a value set beforehand survives and valid is 0.
        combined.gopSizeMax = 7;
        profiles.GetCombinedVideoConstraints(combined);
        EXPECT_EQ(std::tuple(combined.widthMin, combined.frameRateMax, combined.gopSizeMax, combined.valid),
                  std::tuple(-1, -1.0, 7, 0));
    });
    const auto messages = logger.Messages();
    // The first two messages belong to Extra: the refused Create and then the id not found. The
    // last comes from the second Init, whose class was gone.
    ASSERT_EQ(messages.size(), 4u);
    EXPECT_TRUE(messages[0].ends_with(L"from call it->pEnum->Create(guid, &pProfile)"));
    EXPECT_EQ(messages[1], L"Profile not found with given ID {11111111-2222-3333-4444-555555555555}");
    EXPECT_TRUE(messages[3].ends_with(
        L"from call pEnumProfiles.CoCreateInstance(KavoDigital::CLSID_KavoDigital_EnumProfiles)"));
    const LogLine& line = logger.service->lines.back();
    EXPECT_EQ(line.function, L"KDHelper::KDProfiles::Init");
    EXPECT_EQ(line.file, L"Helper\\KMTKavoDigitalHelper");
    EXPECT_EQ(line.category, L"KMTTranscoder");
}

// The whole range of what is shipped; a codec without limits would make a minimum of 0 out of everything.
TEST(ProfileDatabase, CombinesAllProfiles)
{
    KDCombinedVideoConstraints video;
    GetKDProfiles().GetCombinedVideoConstraints(video);
    EXPECT_EQ(std::tuple(video.widthMin, video.widthMax, video.heightMax, video.widthAlign),
              std::tuple(0, 8192, 8192, 2));
    EXPECT_EQ(std::tuple(video.bitrateMin, video.bitrateMax, video.frameRateMax), std::tuple(16000, 200000000, 120.0));
    EXPECT_EQ(std::tuple(video.gopSizeMax, video.referenceFramesMax, video.bFramesMax), std::tuple(250, 16, 16));
    std::set<int> channels, bitrates, sampleRates;
    GetKDProfiles().GetAllAudioFormatValues(channels, bitrates, sampleRates);
    EXPECT_EQ(channels, (std::set{1, 2, 6, 8}));
    // A std::set is sorted, so its ends are the smallest and the greatest bitrate.
    EXPECT_EQ(std::pair(*bitrates.begin(), *bitrates.rbegin()), std::pair(32000, 640000));
    EXPECT_EQ(sampleRates.size(), 12u);
}
