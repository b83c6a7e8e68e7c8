/*
 * Checks how entries of an encoder profile become encoding names, audio formats and codec limits,
 * and how a system's list becomes hardware support. Entries are found by a key and a section, such
 * as "codec", "filtergraph" or the name of an encoder, so a value counts only in the section where
 * it is looked up. The tests of codecs start from a fresh MakeProfile and may change it freely.
 * The one for constraints fills its own profile, and the last needs none but a machine with a
 * given system list.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/KDAcceleration.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "EncoderProfile.h"
#include "Support/FakeMachine.h"

#include <ClassTable.h>

using namespace KDHelper;

namespace
{
using Texts = std::set<std::wstring>;

// The counts and names disagree on purpose: three video codecs are counted but two named, and mp2
// has no count of modes. The values under "aacenc" are the current settings of the encoder that
// "filtergraph" names for aac, and are found by way of that name.
CComPtr<CComObject<EncoderProfile>> MakeProfile()
{
    auto profile = Make<EncoderProfile>();
    profile->Number("codec.video.count", "codec", 3);
    profile->Text("codec.video.name.0", "codec", L"hevc");
    profile->Text("codec.video.name.1", "codec", L"vp9");
    profile->Number("codec.audio.count", "codec", 2);
    profile->Text("codec.audio.name.0", "codec", L"aac");
    profile->Number("codec.audio.mode.count.aac", "codec", 2);
    profile->Text("codec.audio.mode.name.aac.0", "codec", L"lc");
    profile->Text("codec.audio.mode.name.aac.1", "codec", L"he");
    profile->Text("codec.audio.name.1", "codec", L"mp2");
    profile->Text("audio.encoder.name.aac.0", "filtergraph", L"aacenc");
    profile->Number("soundproc.channels", "aacenc", 2);
    profile->Number("soundproc.samplingrate", "aacenc", 48000);
    profile->Number("audio.bitrate", "aacenc", 128000);
    // The third argument is a code for the channels and not their number: by the expectations
    // below, 0 and 1 both mean one channel, 3 means four and 4 means six. The fourth is a set of
    // bits for sample rates, where 0x180 gives 44100 and 48000 and 0x20 gives 24000.
    profile->Sound("aac", "lc", 1, 0x180, 96000);
    profile->Sound("aac", "lc", 0, 0x1000 | 0x100, 64000); // another code for one channel; bit 12 means nothing
    profile->Sound("aac", "he", 4, 0x20, 0);
    profile->Sound("mp2", "", 3, 0x180, 192000);
    return profile;
}
} // namespace

TEST(EncoderCodecs, BecomeEncodingValues)
{
    const auto profile = MakeProfile();
    Texts video, audio;
    GetSupportedVideoEncodings(profile, video);
    GetSupportedAudioEncodings(profile, audio);
    EXPECT_EQ(video, (Texts{L"???", L"Encoding.Video.Hevc"}));
    EXPECT_EQ(audio, (Texts{L"Encoding.Audio.Aac.HighEfficiency", L"Encoding.Audio.Aac.LowComplexity",
                            L"Encoding.Audio.Mpeg2"}));
    // Without modes there is no telling which AAC encoding is meant, so the codec becomes unknown
    // instead of being left out.
    profile->Number("codec.audio.mode.count.aac", "codec", 0);
    audio.clear();
    GetSupportedAudioEncodings(profile, audio);
    EXPECT_EQ(audio, (Texts{L"???", L"Encoding.Audio.Mpeg2"}));
    // The dashes show what is written. An unknown encoding leaves both alone, while mp2 sets the
    // codec and empties the mode, or the text would be "mp2-".
    std::wstring codec = L"-", mode = L"-";
    EncodingToAudioCodec(L"Encoding.Audio.Other", codec, mode);
    EXPECT_EQ(codec + mode, L"--");
    EncodingToAudioCodec(L"Encoding.Audio.Mpeg2", codec, mode);
    EXPECT_EQ(codec + mode, L"mp2");
}

TEST(EncoderCodecs, AreNamedByIndex)
{
    const auto profile = MakeProfile();
    CComBSTR name(L"old");
    // Index 2 is below the count of three, so the call succeeds, but the old text has to go. For
    // audio the count is two and the same index is out of range.
    EXPECT_EQ(GetVideoCodecName(profile, 2, &name), S_OK); // listed without a name
    EXPECT_EQ(name.m_str, nullptr);
    EXPECT_EQ(GetAudioCodecName(profile, 2, &name), E_INVALIDARG);
    EXPECT_EQ(GetAudioCodecName(profile, -1, &name), E_INVALIDARG);
    EXPECT_EQ(GetAudioCodecName(nullptr, 0, &name), E_POINTER);
    EXPECT_EQ(GetAudioCodecName(profile, 0, nullptr), E_POINTER);
    EXPECT_EQ(GetAudioCodecModeName(profile, L"aac", 1, &name), S_OK);
    EXPECT_EQ(name.Text(), L"he");
    // mp2 has no count of modes, which is taken as none, so even index 0 is too high.
    EXPECT_EQ(GetAudioCodecModeName(profile, L"mp2", 0, &name), E_INVALIDARG);
}

TEST(EncoderCodecs, CollectTheirAudioFormats)
{
    const auto profile = MakeProfile();
    std::map<int, KDAudioChannelFormats> formats;
    ASSERT_EQ(CollectAudioFormats(profile, L"aac", L"lc", formats), S_OK);
    ASSERT_EQ(formats.size(), 2u); // two channels only because they are set now
    // Both codes for one channel end in the same entry: their bitrates 96000 and 64000 are
    // collected together, and so are their sample rates.
    EXPECT_EQ(formats[1].bitrates, (std::set{64000, 96000}));
    EXPECT_EQ(formats[1].sampleRates, (std::set{44100, 48000}));
    EXPECT_EQ(std::pair(formats[1].bitrate, formats[1].sampleRate), std::pair(64000, 44100));
    // Two channels aren't listed for aac. The values are the encoder's current ones, and the set
    // of bitrates stays empty.
    EXPECT_EQ(std::pair(formats[2].bitrate, formats[2].sampleRate), std::pair(128000, 48000));
    EXPECT_TRUE(formats[2].bitrates.empty());

    // An empty codec or mode matches all of them, and so does -1 for the channels. The least rate,
    // 24000, comes from "he" and the six channels too; four channels are found with mp2 only,
    // hence 192000 at both ends.
    const struct
    {
        HRESULT (*get)(IKDProfile*, int* min, int* max);
        std::pair<int, int> range;
    } cases[] = {
        {[](auto p, int* a, int* b) { return GetAudioChannelsRange(p, L"aac", L"lc", a, b); }, {1, 2}},
        {[](auto p, int* a, int* b) { return GetAudioChannelsRange(p, L"", L"", a, b); }, {1, 6}},
        {[](auto p, int* a, int* b) { return GetAudioSampleRateRange(p, L"", L"", -1, a, b); }, {24000, 48000}},
        {[](auto p, int* a, int* b) { return GetAudioSampleRateRange(p, L"mp2", L"", 6, a, b); }, {0, 0}},
        {[](auto p, int* a, int* b) { return GetAudioBitrateRange(p, 0, L"", L"", 4, a, b); }, {192000, 192000}},
    };
    for (const auto& row : cases)
    {
        // Starting from -1 shows that both ends are written. Where nothing matches, as for mp2
        // with six channels, the call still succeeds and gives 0 and 0.
        std::pair range(-1, -1);
        EXPECT_EQ(row.get(profile, &range.first, &range.second), S_OK);
        EXPECT_EQ(range, row.range);
    }
    int minimum = 5;
    EXPECT_EQ(GetAudioChannelsRange(profile, L"", L"", &minimum, nullptr), E_POINTER);
    // The pointer that is valid gets its 0 even though the call fails for the other.
    EXPECT_EQ(minimum, 0);
    profile->audioResult = E_ACCESSDENIED;
    int maximum = 0;
    EXPECT_EQ(GetAudioChannelsRange(profile, L"aac", L"", &minimum, &maximum), E_ACCESSDENIED);
    // When the list can't be read, the error is returned, yet the range is filled from the
    // encoder's current two channels.
    EXPECT_EQ(std::pair(minimum, maximum), std::pair(2, 2));
}

TEST(EncoderCodecs, TellModesAndSubpictures)
{
    const auto profile = MakeProfile();
    profile->Number("subpicture.max", "constraints.hevc", 3);
    EXPECT_EQ(GetMaxSubpictureCount(profile), 3);
    Texts modes;
    int passes = 0;
    GetSupportedBitrateModes(profile, modes, passes);
    // Without a list there are no modes, but one pass is always possible.
    EXPECT_TRUE(modes.empty() && passes == 1);
    // The modes are numbered 1, 2, 3 and 9. Just two names come out of them, along with a second
    // pass, and the unknown 9 adds nothing.
    profile->Number("rate_control.supported_mode.count", "constraints", 4);
    for (int i = 0; i < 4; ++i)
        profile->Number(("rate_control.supported_mode." + std::to_string(i)).c_str(), "constraints",
                        i == 3 ? 9 : i + 1);
    GetSupportedBitrateModes(profile, modes, passes);
    EXPECT_EQ(modes, (Texts{L"BitrateMode.Constant", L"BitrateMode.Variable"}));
    EXPECT_EQ(passes, 2);
}

TEST(EncoderConstraints, FollowTheCodecsFamily)
{
    const auto profile = Make<EncoderProfile>();
    // All codecs get the same entries, each under its own section, so differences in the result
    // come from how a family reads them. The group sizes 11, 12 and 13 tell which key was used.
    for (const wchar_t* codec : {L"mpeg4", L"h263", L"avc", L"hevc", L"mjpg"})
    {
        const std::string name = ToParamText(codec), encoder = name + "enc", allowed = "constraints." + name;
        profile->Text(("video.encoder.name." + name + ".0").c_str(), "filtergraph", WideFromUtf8(encoder).c_str());
        const std::pair<const char*, int> numbers[] = {
            {"mpeg4.features.4mv", 2},          {"mpeg4.features.global_motion_compensation", 2},
            {"mpeg4.max_gop_size", 11},         {"avc.features.cabac.adjustable", 1},
            {"avc.max_gop_size", 12},           {"avc.deblocking_strength.min", -6},
            {"hevc.max_gop_size", 13},          {"video.time.resolution.max", 60000},
            {"video.time.increment.max", 1001}, {"video.time.resolution.min", 60},
            {"video.size.enum.count", 1},       {"video.size.width.enum.0", 640},
            {"video.size.height.enum.0", 480},
        };
        for (const auto& [key, value] : numbers)
            profile->Number(key, allowed.c_str(), value);
        // This is the current setting and belongs to the encoder, "avcenc" for instance, while the
        // limits are under "constraints.avc".
        profile->Number("avc.features.cabac", encoder.c_str(), 3);
    }
    const auto read = [&](const wchar_t* codec) {
        KDVideoConstraints constraints;
        constraints.cabac = constraints.fourMotionVectors = {true, true}; // what a family doesn't know stays
        EXPECT_EQ(GetVideoConstraints(profile, codec, constraints), S_OK);
        // The rate is the resolution over the increment: 60000 / 1001 is 59.94.
        EXPECT_NEAR(constraints.frameRateMax, 59.94, 0.001);
        EXPECT_EQ(constraints.frameRateMin, 60); // no increment
        EXPECT_EQ(constraints.sizes, (std::vector{std::pair(640, 480)}));
        return constraints;
    };
    for (const wchar_t* codec : {L"mpeg4", L"h263"})
    {
        const KDVideoConstraints asp = read(codec);
        // The same value 2 leaves four motion vectors off and fixed but makes global motion
        // compensation adjustable, so the two entries must not be read alike.
        EXPECT_FALSE(asp.fourMotionVectors.adjustable || asp.fourMotionVectors.on);
        EXPECT_TRUE(asp.globalMotionCompensation.adjustable && asp.psychoVisualPicture.adjustable && asp.cabac.on);
        EXPECT_EQ(asp.gopSizeMax, 11);
    }
    const KDVideoConstraints avc = read(L"avc");
    EXPECT_TRUE(avc.cabac.adjustable && avc.cabac.on && avc.fourMotionVectors.on);
    EXPECT_EQ(std::pair(avc.gopSizeMax, avc.deblockingStrengthMin), std::pair(12, -6));
    const KDVideoConstraints hevc = read(L"hevc");
    // Unlike the MPEG-4 family, which keeps the values set before the call, this one clears cabac.
    EXPECT_FALSE(hevc.cabac.adjustable || hevc.cabac.on || hevc.psychoVisualPicture.adjustable);
    EXPECT_EQ(hevc.gopSizeMax, 13);
    const KDVideoConstraints mjpg = read(L"mjpg");
    EXPECT_TRUE(mjpg.cabac.on && mjpg.gopSizeMax == 0);
    KDVideoConstraints none;
    EXPECT_EQ(GetVideoConstraints(nullptr, L"avc", none), E_POINTER);
}

TEST(HardwareAcceleration, ComesFromTheSystem)
{
    // Two names differ only in case, and three entries speak of HEVC sizes for two vendors. The
    // system list is searched for both.
    const FakeMachine machine({
        {L"Kavo Digital", L"1"},
        {L"NVIDIA CUDA", L"1, UltraHD=1"},
        {L"nvidia cuda", L"1"},
        {L"x NVIDIA CUDA_HEVC:0", L"FULLHD=YES"},
        {L"NVIDIA CUDA_HEVC:1", L"UltraHD_4K=YES;UltraHD_8K=NO"},
        {L"INTEL MSDK_HEVC:", L"UltraHD_8K=YES"},
    });
    // Pairs of vendor and largest size: 3 goes with 4K and 4 with 8K, and an entry that says NO
    // doesn't count. Vendor 0 gets the best of all, and one without entries gets 0.
    for (const auto& [vendor, sizes] : {std::pair(2, 3), std::pair(1, 4), std::pair(0, 4), std::pair(4, 0)})
        EXPECT_EQ(GetHevcHardwareSizeSupport(vendor), sizes) << vendor;
    std::vector<std::pair<std::wstring, std::wstring>> list;
    GetHardwareAccelerationList(list);
    // The name that comes twice gives one entry, with the value of the first.
    EXPECT_EQ(list, (decltype(list){{L"HardwareAcceleration.NVidiaCuda", L"1, UltraHD=1"}}));
    const ClassRemoval none(CLSID_SystemInformation);
    // Without the system's class the answer is no support, not an error.
    EXPECT_EQ(GetHevcHardwareSizeSupport(2), 0);
}
