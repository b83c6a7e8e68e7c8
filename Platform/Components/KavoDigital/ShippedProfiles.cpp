// The profiles that the encoder ships, as tables: what each offers, and what each codec can do.
#include "Profile.h"

#include "DirectShow/Objects.h"

#include <algorithm>

namespace Encoder
{
namespace
{
// One number for a parameter set, with the variant type it is stored under. A row that names no
// type gets VT_UI4, as {"avc.max_gop_size", 250} does; a value that may be negative, such as the
// deblocking minimum of -6, has to name a signed one.
struct Setting
{
    const char* key;
    LONG value;
    VARTYPE type = VT_UI4;
};
// A row of VideoCodecs, which WriteVideo spreads over two groups: allowed goes to "constraints."
// plus the name, current goes to group. The same key may stand in both with different meanings:
// avc.max_reference_frames is 16 as the ceiling and 4 as the value in use. Both lists may be
// empty, as for mjpg, which then has just the limits and the bitrate that WriteVideo writes for
// each codec.
struct VideoCodec
{
    const char* name;
    const char* group; // its current values; what it allows stands in "constraints.NAME"
    LONG interlaced;   // 1: can code interlaced pictures
    std::vector<Setting> allowed;
    std::vector<Setting> current;
};

// Only what the codec library can switch is adjustable.
const VideoCodec VideoCodecs[] = {
    {"avc",
     "avcenc.0",
     1,
     {{"avc.features.bi_prediction.adjustable", 1, VT_INT},
      {"avc.features.deblocking.adjustable", 1, VT_INT},
      {"avc.features.cabac.adjustable", 1, VT_INT},
      {"avc.features.weighted_prediction.adjustable", 1, VT_INT},
      {"avc.features.EightEightTransform.adjustable", 1, VT_INT},
      {"avc.deblocking_strength.min", -6, VT_INT},
      {"avc.deblocking_strength.max", 6, VT_INT},
      {"avc.max_reference_frames", 16},
      {"avc.max_consecutive_b_frames", 16},
      {"avc.max_gop_size", 250}},
     {{"avc.features.bi_prediction", 1, VT_INT},
      {"avc.features.deblocking", 1, VT_INT},
      {"avc.features.cabac", 1, VT_INT},
      {"avc.features.weighted_prediction", 1, VT_INT},
      {"avc.features.EightEightTransform", 1, VT_INT},
      {"avc.psychovisual_flags.picture_level", 1, VT_INT},
      {"avc.psychovisual_flags.macroblock_level", 1, VT_INT},
      {"avc.deblocking_strength", 0, VT_INT},
      {"avc.max_reference_frames", 4},
      {"avc.max_consecutive_b_frames", 2},
      {"avc.max_gop_size", 250},
      {"avc.min_gop_size", 1}}},
    {"hevc",
     "hevcenc.0",
     0,
     {{"hevc.features.bi_prediction.adjustable", 1, VT_INT},
      {"hevc.features.deblocking.adjustable", 1, VT_INT},
      {"hevc.features.weighted_prediction.adjustable", 1, VT_INT},
      {"hevc.deblocking_strength.min", -6, VT_INT},
      {"hevc.deblocking_strength.max", 6, VT_INT},
      {"hevc.max_reference_frames", 6}, // the format has 8, and B-pictures take two of them
      {"hevc.max_consecutive_b_frames", 16},
      {"hevc.max_gop_size", 250}},
     {{"hevc.features.bi_prediction", 1, VT_INT},
      {"hevc.features.deblocking", 1, VT_INT},
      {"hevc.features.weighted_prediction", 1, VT_INT},
      {"hevc.deblocking_strength", 0, VT_INT},
      {"hevc.max_reference_frames", 4},
      {"hevc.max_consecutive_b_frames", 2},
      {"hevc.max_gop_size", 250},
      {"hevc.min_gop_size", 1}}},
    {"mpeg4",
     "mpeg4enc.0",
     1,
     {{"mpeg4.features.4mv", 1, VT_INT},
      {"mpeg4.features.quarter_pixel", 1, VT_INT},
      {"mpeg4.features.bi_prediction", 1, VT_INT},
      {"mpeg4.mpeg_quantization", 1, VT_INT},
      {"mpeg4.max_consecutive_b_frames", 16},
      {"mpeg4.max_gop_size", 250}},
     {{"mpeg4.features.unrestricted_motion_vectors", 1, VT_INT}, // always, so nobody can switch them
      {"mpeg4.features.bi_prediction", 1, VT_INT},
      {"mpeg4.psychovisual_flags.picture", 0, VT_INT},
      {"mpeg4.psychovisual_flags.macroblock", 0, VT_INT},
      {"mpeg4.max_consecutive_b_frames", 2},
      {"mpeg4.max_gop_size", 250},
      {"mpeg4.min_gop_size", 1}}},
    {"h263",
     "h263enc.0",
     0,
     {{"mpeg4.features.4mv", 1, VT_INT},
      {"mpeg4.features.unrestricted_motion_vectors", 1, VT_INT},
      {"mpeg4.max_gop_size", 250}},
     {{"mpeg4.psychovisual_flags.picture", 0, VT_INT},
      {"mpeg4.psychovisual_flags.macroblock", 0, VT_INT},
      {"mpeg4.max_gop_size", 250},
      {"mpeg4.min_gop_size", 1}}},
    {"mjpg", "mjpgenc.0", 0, {}, {}},
};

// Channel codes and sample rates of KDAudioFormatRecord.
enum : LONG
{
    // These are codes and not counts: 5.1 sound has six channels but the code 4, so a channel
    // count from elsewhere can't be used in their place.
    Mono = 1,
    Stereo = 2,
    Surround51 = 4,
    Surround71 = 5,
};
// Masks with one bit for each rate, so a narrower choice is a subset of bits. RatesFlvMp3 is
// 0x090, bits 4 and 7, and both of them are also set in Rates16To48 (0x1F8).
enum : ULONG
{
    AllRates = 0xFFF,
    Rates24To48 = 0x1E0,
    Rates32To48 = 0x1C0,
    Rates16To48 = 0x1F8,
    RatesFlvMp3 = 0x090, // 22050, 44100
};
// A row stands for each pairing of its channels with its bitrates, under one mask of rates. The
// "lc" row for 5.1 and 7.1 has two channel codes and seven bitrates, so MakeAudioFormats makes 14
// records of it.
struct AudioFormats
{
    const char* codec;
    // Empty for a codec without modes. The names used for "aac" are the ones WriteAudio lists
    // under "codec.audio.mode", so a new mode has to go into both places.
    const char* mode;
    std::vector<LONG> channels;
    ULONG sampleRates;
    // Must hold at least one value, or the row yields no record. That is why pcm, which has no
    // bitrate to choose, lists a single 0.
    std::vector<LONG> bitrates; // kbit/s
};
// A codec may have several rows, and their order here is the order of its records. A codec that a
// profile offers but that has no row here would get no records.
const AudioFormats AudioTable[] = {
    {"aac", "lc", {Mono}, AllRates, {32, 48, 64, 96, 128, 160}},
    {"aac", "lc", {Stereo}, AllRates, {64, 96, 128, 160, 192, 256, 320}},
    {"aac", "lc", {Surround51, Surround71}, AllRates, {192, 256, 320, 384, 448, 512, 640}},
    {"aac", "he", {Mono}, Rates24To48, {32, 48, 64, 96, 128}},
    {"aac", "he", {Stereo}, Rates24To48, {64, 96, 128}},
    {"aac", "he", {Surround51}, Rates24To48, {192, 256, 320}},
    {"aac", "ps", {Stereo}, Rates24To48, {64, 96, 128}},
    {"ac3", "", {Mono}, Rates32To48, {64, 96, 128, 192}},
    {"ac3", "", {Stereo}, Rates32To48, {96, 128, 192, 256, 320, 384, 448}},
    {"ac3", "", {Surround51}, Rates32To48, {224, 320, 384, 448, 640}},
    {"mp3", "", {Mono}, Rates16To48, {32, 48, 64, 96, 128, 160}},
    {"mp3", "", {Stereo}, Rates16To48, {32, 48, 64, 96, 128, 160, 192, 256, 320}},
    {"mp2", "", {Mono}, Rates16To48, {32, 48, 64, 96, 128, 160}},
    {"mp2", "", {Stereo}, Rates16To48, {32, 48, 64, 96, 128, 160, 192, 256, 320}},
    {"pcm", "", {Mono, Stereo, Surround51, Surround71}, AllRates, {0}},
};

// The four limits belong together. Under Usual, 4096x2304 fits and so does 2304x4096, but
// 4096x4096 doesn't: each side is within its maximum, yet the shorter one is above 2304.
struct PictureLimits
{
    LONG width, height, shorterSide, align; // where the codecs allow it, a picture may stand upright
};
constexpr PictureLimits Usual = {4096, 4096, 2304, 2};
// Of use only where HEVC is the sole codec, because WriteVideo writes one set of picture limits
// for whatever codecs a profile has. The MP4 profile offers HEVC beside others and so stays with
// Usual.
constexpr PictureLimits HevcAlone = {8192, 8192, 4320, 2};
// Here the height ends at 1152, so a picture can't stand upright at full size: 2048x1152 fits,
// 1152x2048 doesn't.
constexpr PictureLimits H263Alone = {2048, 1152, 1152, 4};
} // namespace

// A row of Shipped, filled by position. The last three fields may be left out, but whoever sets a
// later one has to give those before it, as the FLV row does with Usual and 1 ahead of its MP3
// rates. MakeProfile stores the address of the row in the profile, so rows must stay where they
// are for as long as profiles are in use.
struct ShippedProfile
{
    // The key of the lookups below. They stop at the first match, so an id that stood twice would
    // hide the later row.
    GUID id;
    const wchar_t* name;
    const char* container;                             // as the codec library names it
    // There must be at least one video codec, since WriteVideo takes the front of that list, and
    // each of its names must stand in VideoCodecs. The audio names are matched as text against
    // AudioTable.
    std::vector<const char*> videoCodecs, audioCodecs; // the first ones are used when none is chosen
    LONG subpictures;
    PictureLimits picture = Usual;
    // How many numbered groups each audio codec gets: with 8, AAC has "aacenc.0" to "aacenc.7".
    LONG audioStreams = 8;
    // Takes the place of the mask that AudioTable gives for mp3; the other codecs keep theirs.
    // WriteAudio also compares it with RatesFlvMp3 to choose the first sampling rate.
    ULONG mp3Rates = Rates16To48;
};

namespace
{
// Has to stand above Shipped: objects of one source file are initialized in the order of their
// definitions, and the rows there copy this list.
const std::vector<const char*> MkvAudio = {"aac", "ac3", "mp3", "mp2", "pcm"};
// The order of the rows is the order in which MakeShippedProfiles returns the profiles.
const ShippedProfile Shipped[] = {
    {"{90000001-E965-440D-9C3E-E04704629F99}"_guid,
     L"MP4",
     "mp4",
     {"avc", "hevc", "mpeg4", "mjpg"},
     {"aac", "ac3", "mp3", "mp2"},
     32},
    {"{C000000B-E965-440D-9C3E-E04704629F99}"_guid, L"MP4 AVC", "mp4", {"avc"}, {"aac", "ac3", "mp3"}, 32},
    {"{A0000001-E965-440D-9C3E-E04704629F99}"_guid,
     L"MOV",
     "mov",
     {"avc", "hevc", "mpeg4", "mjpg"},
     {"aac", "pcm", "ac3", "mp3"},
     0},
    {"{90000005-E965-440D-9C3E-E04704629F99}"_guid, L"MKV", "matroska", {"avc", "hevc", "mpeg4", "mjpg"}, MkvAudio, 32},
    {"{B000000B-E965-440D-9C3E-E04704629F99}"_guid, L"MKV AVC", "matroska", {"avc"}, MkvAudio, 32},
    {"{C0000009-E965-440D-9C3E-E04704629F99}"_guid, L"MKV HEVC", "matroska", {"hevc"}, MkvAudio, 32, HevcAlone},
    {"{D0000008-E965-440D-9C3E-E04704629F99}"_guid, L"MKV MPEG-4", "matroska", {"mpeg4"}, MkvAudio, 32},
    {"{80000004-E965-440D-9C3E-E04704629F99}"_guid,
     L"AVI",
     "avi",
     {"mpeg4", "mjpg", "avc"},
     {"mp3", "ac3", "mp2", "pcm"},
     0},
    {"{80000002-E965-440D-9C3E-E04704629F99}"_guid, L"AVI H.263", "avi", {"h263"}, {"mp3", "pcm"}, 0, H263Alone},
    {"{70000003-E965-440D-9C3E-E04704629F99}"_guid, L"FLV", "flv", {"avc"}, {"aac", "mp3"}, 0, Usual, 1, RatesFlvMp3},
};

// The name must stand in VideoCodecs, because the result of the search is dereferenced with no
// answer for a miss. The comparison goes through string_view, so it is the text that counts and
// not the pointer.
const VideoCodec& FindVideoCodec(std::string_view name)
{
    return *std::ranges::find(VideoCodecs, name, &VideoCodec::name);
}

// Writes into the set of a new profile.
class Writer
{
public:
    // Keeps the bare pointer and takes no reference, so the caller has to hold the set for as long
    // as it writes. MakeProfile does so with its CComPtr.
    explicit Writer(IParamSet* set) : m_set(set) {}
    void Number(const std::string& key, const std::string& group, LONG value, VARTYPE type = VT_UI4)
    {
        SetNumber(m_set, key, group.c_str(), value, type);
    }
    void Text(const std::string& key, const std::string& group, const std::string& value)
    {
        SetText(m_set, key, group.c_str(), WideFromUtf8(value));
    }
    void Settings(const std::string& group, const std::vector<Setting>& settings)
    {
        for (const Setting& setting : settings)
            Number(setting.key, group, setting.value, setting.type);
    }
    // key.count and key.name.i, with a dot and the sub-key behind where there is one
    void List(const std::string& key, const std::vector<const char*>& names, const std::string& subKey = "")
    {
        // The sub-key goes behind "count" and behind "name", ahead of the index: ".aac" gives
        // "codec.audio.mode.count.aac" = 3 and "codec.audio.mode.name.aac.0" = "lc". An empty list
        // still writes its count of 0.
        Number(key + ".count" + subKey, "codec", static_cast<LONG>(names.size()));
        for (size_t i = 0; i < names.size(); ++i)
            Text(key + ".name" + subKey + "." + std::to_string(i), "codec", names[i]);
    }

private:
    IParamSet* m_set;
};

// Works in two steps. First "filtergraph" learns, for each codec, which group holds the settings
// of each stage; then the groups themselves are filled, with the limits in "constraints.NAME" and
// the current values in the group of the codec.
void WriteVideo(Writer& writer, const ShippedProfile& profile)
{
    // These groups don't depend on the codec: "video.resize.name.avc.0" and
    // "video.resize.name.hevc.0" both lead to "video.resize.0". Size and frame rate therefore stay
    // the same when another codec is chosen.
    constexpr struct
    {
        const char* key;
        const char* group;
    } stages[] = {{"video.framerate.name", "video.framerate.0"},
                  {"video.resize.name", "video.resize.0"},
                  {"video.aisr.name", "video.aisr.0"},
                  {"video.deinterlace.name", "video.deinterlace.0"},
                  {"video.mediatype.name", "video.mediatype.0"}};
    // The empty name stands for the first codec.
    std::vector<std::pair<std::string, std::string>> names = {{"", profile.videoCodecs.front()}};
    // The first codec is entered again under its own name, so the MP4 profile has five entries:
    // the empty one, avc, hevc, mpeg4 and mjpg.
    for (const char* codec : profile.videoCodecs)
        names.emplace_back(codec, codec);
    for (const auto& [name, codec] : names)
    {
        // With the empty name the key has two dots in a row, "video.encoder.name..0". Readers have
        // to build it the same way.
        writer.Text("video.encoder.name." + name + ".0", "filtergraph", FindVideoCodec(codec).group);
        for (const auto& stage : stages)
            writer.Text(std::string(stage.key) + "." + name + ".0", "filtergraph", stage.group);
    }
    writer.Settings("video.resize.0", {{"video.size.width", 720}, {"video.size.height", 576}});
    writer.Settings("video.framerate.0", {{"video.time.resolution", 25}, {"video.time.increment", 1}});

    writer.List("codec.video", profile.videoCodecs);
    for (const char* name : profile.videoCodecs)
    {
        const VideoCodec& codec = FindVideoCodec(name);
        // A group for each codec keeps equal keys apart: h263 uses the "mpeg4." keys too, but with
        // limits of its own.
        const std::string constraints = std::string("constraints.") + name;
        // The same for all codecs of a profile: whoever asks can't tell them apart.
        writer.Settings(constraints, {{"video.size.width.min", 0},
                                      {"video.size.width.max", profile.picture.width},
                                      {"video.width.align", profile.picture.align},
                                      {"video.size.height.min", 0},
                                      {"video.size.height.max", profile.picture.height},
                                      {"video.size.shorter.max", profile.picture.shorterSide},
                                      {"video.height.align", profile.picture.align},
                                      {"video.size.enum.count", 0},
                                      {"video.bitrate.min", 16000},
                                      {"video.bitrate.max", 200000000},
                                      {"video.time.resolution.min", 0},
                                      {"video.time.increment.min", 1},
                                      {"video.time.resolution.max", 120},
                                      {"video.time.increment.max", 1},
                                      {"video.square_pixel", 0, VT_INT},
                                      {"video.interlace", codec.interlaced, VT_INT},
                                      {"subpicture.max", profile.subpictures}});
        writer.Settings(constraints, codec.allowed);
        // Lies within the limits of 16000 and 200000000 written above. For mjpg it is the only
        // value in its group.
        writer.Number("video.bitrate", codec.group, 2000000);
        writer.Settings(codec.group, codec.current);
    }
}

// Writes the stream count, the codec list, the modes of each codec and then a group for each
// pairing of codec and stream. The MP4 profile has four codecs and eight streams, which makes 32
// groups.
void WriteAudio(Writer& writer, const ShippedProfile& profile)
{
    writer.Number("audio.stream.count", "filtergraph", profile.audioStreams);
    writer.List("codec.audio", profile.audioCodecs);
    for (const char* codec : profile.audioCodecs)
    {
        std::vector<const char*> modes;
        if (std::string(codec) == "aac")
            modes = {"lc", "he", "ps"};
        // Also called with no modes, so that a codec without them has a count of 0 and not a
        // missing key.
        writer.List("codec.audio.mode", modes, std::string(".") + codec);
        for (LONG i = 0; i < profile.audioStreams; ++i)
        {
            // The inner parentheses make a string first, as two C strings can't be added. For
            // "aac" and stream 3, number is ".3" and group is "aacenc.3".
            const std::string number = "." + std::to_string(i), group = codec + ("enc" + number);
            writer.Text(std::string("audio.encoder.name.") + codec + number, "filtergraph", group);
            // Compares pointers, which is enough because codec is copied from the same list whose
            // front it is held against. The entry with the empty name is what stands when no codec
            // is chosen.
            if (codec == profile.audioCodecs.front())
                writer.Text("audio.encoder.name." + number, "filtergraph", group);
            const bool isFlvMp3 = profile.mp3Rates == RatesFlvMp3 && std::string(codec) == "mp3";
            // The values have to agree with AudioTable. 128 kbit/s stands in each stereo row
            // except that of pcm, which has only 0. 48000 isn't in the FLV mask for mp3, so 44100
            // is taken there, while AAC in the same profile keeps 48000.
            writer.Settings(group, {{"soundproc.channels", Stereo, VT_INT},
                                    {"soundproc.samplingrate", isFlvMp3 ? 44100 : 48000},
                                    {"audio.bitrate", std::string(codec) == "pcm" ? 0 : 128000}});
        }
    }
}

// Builds a new profile from its row on each call, so a caller may change what it gets without
// touching the table.
ProfilePtr MakeProfile(const ShippedProfile& shipped)
{
    const ProfilePtr profile = MakeObject<Profile>();
    profile->id = shipped.id;
    profile->name = shipped.name;
    profile->base = &shipped;
    const CComPtr<IParamSet> set = profile->Set();
    SetNumber(set, RateControlKey, nullptr, KDRateControl_Average, VT_INT);
    Writer writer(set);
    // Must contain the mode set just above as the current one.
    constexpr LONG modes[] = {KDRateControl_Average, KDRateControl_Variable, KDRateControl_Constant,
                              KDRateControl_TwoPassFirst};
    writer.Number("rate_control.supported_mode.count", "constraints", std::size(modes));
    for (size_t i = 0; i < std::size(modes); ++i)
        writer.Number("rate_control.supported_mode." + std::to_string(i), "constraints", modes[i], VT_INT);
    WriteVideo(writer, shipped);
    WriteAudio(writer, shipped);
    return profile;
}
} // namespace

std::vector<ProfilePtr> MakeShippedProfiles()
{
    std::vector<ProfilePtr> profiles;
    for (const ShippedProfile& shipped : Shipped)
        profiles.push_back(MakeProfile(shipped));
    return profiles;
}

// Gives nullptr for an id that isn't in the table, so callers have to check the result.
ProfilePtr MakeShippedProfile(REFGUID id)
{
    const auto found = std::ranges::find(Shipped, id, &ShippedProfile::id);
    return found == std::end(Shipped) ? nullptr : MakeProfile(*found);
}

// An unknown id gets "mp4", which can't be told from a real match. The text is a literal and needs
// no freeing.
const char* GetProfileContainer(REFGUID id)
{
    const auto found = std::ranges::find(Shipped, id, &ShippedProfile::id);
    return found == std::end(Shipped) ? "mp4" : found->container;
}

// The codecs come from the set and not from the profile, which only supplies the MP3 rates; if the
// set has a count of 0, the result is empty. With the set of the FLV profile, aac gives 41 records
// and mp3 gives 15, 56 in total.
std::vector<KDAudioFormatRecord> MakeAudioFormats(const ShippedProfile& profile, IParamSet* set)
{
    std::vector<KDAudioFormatRecord> records;
    const LONG count = GetNumber(set, "codec.audio.count", "codec");
    for (LONG i = 0; i < count; ++i)
    {
        const std::string name = Utf8FromWide(GetText(set, "codec.audio.name." + std::to_string(i), "codec"));
        for (const AudioFormats& formats : AudioTable)
        {
            // The search goes on after a match, since a codec has one row for each kind of
            // channels and mode.
            if (formats.codec != name)
                continue;
            for (const LONG channels : formats.channels)
            {
                for (const LONG bitrate : formats.bitrates)
                {
                    // The reference is good only until the next emplace_back, which may move the
                    // records.
                    KDAudioFormatRecord& record = records.emplace_back();
                    record.channels = channels;
                    record.sampleRates = name == "mp3" ? profile.mp3Rates : formats.sampleRates;
                    // From kbit/s to bit/s: 128 becomes 128000, and the 0 of pcm stays 0.
                    record.bitrate = bitrate * 1000;
                    // strcpy doesn't look at the size of its target. The names in AudioTable need
                    // at most four characters with the terminator, and a longer one would have to
                    // fit the arrays of the record.
                    strcpy(record.codec, formats.codec);
                    strcpy(record.mode, formats.mode);
                }
            }
        }
    }
    return records;
}
} // namespace Encoder
