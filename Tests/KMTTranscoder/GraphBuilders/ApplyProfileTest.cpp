// What reaches the encoder of what a job asks for.
#include "KMTTranscoder/GraphBuilders/EncoderSetup/KDApplyProfile.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/EncoderJob.h"
#include "Support/FakeItems.h"
#include "Support/RecordingLogger.h"
#include "Support/TempFolder.h"

#include <KMTProfileProperties.h>
#include <KMTProfiles.h>

using namespace KDHelper;
namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

namespace
{
constexpr GUID Mp4 = "{90000001-E965-440D-9C3E-E04704629F99}"_guid;

// Each call makes a new profile, so what one job has written can't pass for the result of another.
// The default suits the tests that don't care about the base profile.
CComPtr<IKDProfile> NewEncoderProfile(REFGUID id = Mp4)
{
    CComPtr<IKDProfile> profile;
    EXPECT_EQ(GetKDProfiles().CreateProfile(id, &profile), S_OK);
    return profile;
}

} // namespace

TEST(ApplyProfile, WritesTheWholeJob)
{
    // A generic job is a list of names and texts. The numbers have to be read from text, with a
    // point as the decimal sign, before they reach the encoder's typed parameters.
    const CProfileWrapper job = Generic({{Video::Encoding, L"Encoding.Video.Avc"},
                                         {Video::BitrateMode, L"BitrateMode.Constant"},
                                         {Video::Bitrate, L"3000000"},
                                         {Video::Width, L"720"},
                                         {Video::Height, L"576"},
                                         {Video::AspectRatioX, L"16"},
                                         {Video::AspectRatioY, L"9"},
                                         {Video::FrameRate, L"29.97"},
                                         {Video::SignalType, L"SignalType.TopFieldFirst"},
                                         {Video::Cabac, L"1"},
                                         {Video::DeblockingStrength, L"-2"},
                                         {Video::MaxReferenceFrames, L"3"},
                                         {Video::MaxGopSize, L"100"},
                                         {Video::MaxConsecutiveBFrames, L"4"},
                                         {Video::EncodingQuality, L"0.17"},
                                         {Audio::Encoding, L"Encoding.Audio.Aac.LowComplexity"},
                                         {Audio::Channels, L"6"},
                                         {Audio::Bitrate, L"384000"},
                                         {Audio::AmpFactor, L"1.259"}});
    const auto encoder = NewEncoderProfile();
    // The last two arguments are the numbers of video and audio streams. They decide how many
    // numbered groups are written, here only those ending in 0.
    ASSERT_EQ(ApplyProfile(job, nullptr, encoder, 1, 1), S_OK);
    // The frame rate becomes a fraction, 29.97 = 2997 / 100. The pixel aspect 16:11 is 16:9 over
    // 704 columns: 16 * 576 to 9 * 704 is 9216 to 6336. The full 720 would give 64:45. The
    // amplification is kept in hundredths and cut off, so 1.259 gives 125 and not 126. The
    // channels are a code and no count: 6 is written as 4. Fields in the signal switch mbaff on
    // and leave the deinterlacer off. A null value stands for a parameter that must not be there.
    ExpectParameters(encoder, {
                                  {"filtergraph", "video.stream.codec.0", VT_BSTR, L"avc"},
                                  {"video.framerate.0", "video.time.resolution", VT_UI4, L"2997"},
                                  {"video.framerate.0", "video.time.increment", VT_UI4, L"100"},
                                  {"video.resize.0", "video.size.width", VT_UI4, L"720"},
                                  {"video.resize.0", "video.par.width", VT_UI4, L"16"},
                                  {"video.resize.0", "video.par.height", VT_UI4, L"11"},
                                  {nullptr, "video.par.calc.type", VT_INT, L"0"},
                                  {nullptr, "video.dar.calc.type", VT_INT, L"2"},
                                  {nullptr, "rate_control", VT_INT, L"2"},
                                  {"video.aisr.0", "aisr.model", VT_UI4, L"0"},
                                  {"video.deinterlace.0", "video.deinterlace", VT_INT, L"0"},
                                  {"avcenc.0", "avc.features.mbaff", VT_INT, L"1"},
                                  {"avcenc.0", "video.bitrate", VT_UI4, L"3000000"},
                                  {"avcenc.0", "avc.features.cabac", VT_INT, L"1"},
                                  {"avcenc.0", "avc.deblocking_strength", VT_INT, L"-2"},
                                  {"avcenc.0", "avc.max_reference_frames", VT_UI4, L"3"},
                                  {"avcenc.0", "avc.max_gop_size", VT_UI4, L"100"},
                                  {"avcenc.0", "avc.max_consecutive_b_frames", VT_UI4, L"4"},
                                  {"avcenc.0", "avc.system.number_threads", VT_UI4, L"0"},
                                  {"avcenc.0", "avc.quality", VT_INT, L"1"},
                                  {"avcenc.0", "avc.features.forceSoftware", VT_INT, nullptr},
                                  {"avcenc.0", "mpeg4.customfourcc", VT_UI4, nullptr},
                                  {"filtergraph", "audio.stream.codec.0", VT_BSTR, L"aac"},
                                  {"filtergraph", "audio.stream.codec.mode.0", VT_BSTR, L"lc"},
                                  {"aacenc.0", "soundproc.channels", VT_INT, L"4"},
                                  {"aacenc.0", "audio.bitrate", VT_UI4, L"384000"},
                                  {"aacenc.0", "soundproc.downmixmode", VT_INT, L"501"},
                                  {"aacenc.0", "soundproc.ampfactor", VT_UI4, L"125"},
                              });
}

// The encoder takes the size from the source, so it gets the picture's own aspect.
TEST(ApplyProfile, WritesAnAspectWithoutASize)
{
    const auto encoder = NewEncoderProfile();
    // A size of 0 is given on purpose: a pixel aspect can't be worked out without a width and a
    // height.
    const CProfileWrapper job = Generic(
        {{Video::Width, L"0"}, {Video::Height, L"0"}, {Video::AspectRatioX, L"16"}, {Video::AspectRatioY, L"9"}});
    ASSERT_EQ(ApplyProfile(job, nullptr, encoder, 1, 0), S_OK);
    // The 16:9 goes unchanged into the dar parameters, where a job with a size gets the computed
    // par ones.
    ExpectParameters(encoder, {{"video.resize.0", "video.dar.width", VT_UI4, L"16"},
                               {"video.resize.0", "video.dar.height", VT_UI4, L"9"},
                               {nullptr, "video.par.calc.type", VT_INT, L"0"}});
}

// The job's own settings come first; typed profiles leave the finer ones to the encoder's profile.
TEST(ApplyProfile, WritesTypedProfiles)
{
    const auto typed = Typed();
    typed->SetVideoEncodingType(CComBSTR(L"avc"));
    // Written below as 2, so this too is a code and not the number of channels.
    typed->SetChannels(7);
    const auto encoder = NewEncoderProfile();
    ASSERT_EQ(ApplyProfile(CProfileWrapper(typed), nullptr, encoder, 1, 1), S_OK);
    // The group size of 250 comes from the encoder's own profile and has to survive, and the
    // quality stays unwritten. With no aspect in the job the two calc types are 2 and 1, where a
    // job with a size and an aspect gets 0 and 2.
    ExpectParameters(encoder, {
                                  {"avcenc.0", "avc.features.cabac", VT_INT, L"0"},
                                  {"avcenc.0", "avc.max_gop_size", VT_UI4, L"250"}, // as it was
                                  {"avcenc.0", "avc.quality", VT_INT, nullptr},
                                  {"video.resize.0", "video.par.width", VT_UI4, nullptr},
                                  {nullptr, "video.par.calc.type", VT_INT, L"2"},
                                  {nullptr, "video.dar.calc.type", VT_INT, L"1"},
                                  {"aacenc.0", "soundproc.channels", VT_INT, L"2"},
                              });

    using namespace TypedProfiles;
    // The extension belongs to the typed profile, so changes made through it reach the next job.
    // Each call below wraps the profile anew.
    const auto fourCC =
        Extension<IKMTranscoderProfileExtensionKavoDigitalFourCC>(typed, KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC);
    // Only a code of exactly four letters can be written; three leave the parameter out. The first
    // letter is the lowest byte: X, V, I, D are 58, 56, 49, 44 in hex, so the number is 0x44495658
    // = 1145656920.
    const std::pair<const wchar_t*, const wchar_t*> codes[] = {{L"XVI", nullptr}, {L"XVID", L"1145656920"}};
    for (const auto& [text, value] : codes)
    {
        ASSERT_EQ(fourCC->SetFourCC(CComBSTR(text)), S_OK);
        // A new profile for each text, so that a code from one round can't be seen in the other.
        const auto other = NewEncoderProfile();
        ASSERT_EQ(ApplyProfile(CProfileWrapper(typed), nullptr, other, 1, 0), S_OK);
        ExpectParameters(other, {{"avcenc.0", "mpeg4.customfourcc", VT_UI4, value}});
    }

    typed->SetVideoEncodingType(CComBSTR(L"mpeg4"));
    Extension<IKMTranscoderProfileExtensionKavoDigitalASP>(typed, KMT_PROFILEEXTENSION_KAVODIGITAL_ASP)
        ->SetQuarterPixel(VARIANT_TRUE);
    // The 9 is put in beforehand to tell apart what the job writes from what it leaves. The first
    // key is overwritten with 0, as the extension has that feature off, and the second keeps its
    // 9.
    for (const char* key : {"mpeg4.features.4mv", "mpeg4.mpeg_quantization"})
        SetParamInt(encoder, 9, key, "mpeg4enc.0");
    // Uses the encoder profile of the first job again. The codec has changed, so the settings now
    // go to the mpeg4enc group and not to avcenc.
    ASSERT_EQ(ApplyProfile(CProfileWrapper(typed), nullptr, encoder, 1, 0), S_OK);
    ExpectParameters(encoder, {{"mpeg4enc.0", "mpeg4.features.4mv", VT_INT, L"0"},
                               {"mpeg4enc.0", "mpeg4.features.quarter_pixel", VT_INT, L"1"},
                               {"mpeg4enc.0", "mpeg4.mpeg_quantization", VT_INT, L"9"}});
}

TEST(ApplyProfile, DeinterlacesWhatCanOnlyBeProgressive)
{
    // Progressive output turns the deinterlacer on and takes the method from the job. MPEG-4 can
    // keep the fields, so it stays off and DctAff is set instead. HEVC is asked for fields but
    // gets the deinterlacer all the same, and then no method is written although the job names
    // one.
    const struct
    {
        const wchar_t* encoding;
        const wchar_t* signal;
        const char* codec;
        const wchar_t* deinterlace;
        const wchar_t* method;
        const char* feature;
    } cases[] = {
        {L"Encoding.Video.Avc", L"SignalType.Progressive", "avc", L"1", L"4", nullptr},
        {L"Encoding.Video.Mpeg4", L"SignalType.BottomFieldFirst", "mpeg4", L"0", nullptr, "mpeg4.features.DctAff"},
        {L"Encoding.Video.Hevc", L"SignalType.TopFieldFirst", "hevc", L"1", nullptr, nullptr},
    };
    for (const auto& row : cases)
    {
        const CProfileWrapper job = Generic({{Video::Encoding, row.encoding},
                                             {Video::SignalType, row.signal},
                                             {Video::Deinterlacing, L"Deinterlacing.MotionAdaptive"}});
        const auto encoder = NewEncoderProfile();
        // Neither 0 nor 1, so the function has to write an answer for each row.
        int isInterlacing = 7;
        // The codec is passed on its own and not read from the encoder profile, so it has to agree
        // with the job's encoding. The last argument is the index of the stream.
        ASSERT_EQ(ApplySignalType(job, encoder, WideFromUtf8(row.codec), &isInterlacing, 0), S_OK);
        // The flag is the opposite of the deinterlacer. Because it is compared with a bool,
        // interlacing has to be exactly 1 and not just some other number than 0.
        EXPECT_EQ(isInterlacing, *row.deinterlace == L'0');
        ExpectParameters(encoder, {{"video.deinterlace.0", "video.deinterlace", VT_INT, row.deinterlace},
                                   {"video.deinterlace.0", "video.deinterlacer.method", VT_INT, row.method}});
        // Only the MPEG-4 row names a feature, which is why the group can be fixed here.
        if (row.feature)
            ExpectParameters(encoder, {{"mpeg4enc.0", row.feature, VT_INT, L"1"}});
    }
    int isInterlacing = 7;
    // Without an encoder the call fails before it touches the flag, which keeps its 7.
    EXPECT_EQ(ApplySignalType(Generic(), nullptr, L"avc", &isInterlacing, 0), E_POINTER);
    EXPECT_EQ(isInterlacing, 7);
}

TEST(ApplyProfile, KeepsBitratesWithinTheEncodersLimits)
{
    // Both jobs ask for 20000000 where the limit is 8000000. For MPEG-4 the bitrate is brought
    // down to the limit, for AVC it is passed on as asked.
    const std::tuple<const wchar_t*, const char*, const wchar_t*> cases[] = {
        {L"Encoding.Video.Mpeg4", "mpeg4enc.0", L"8000000"},
        {L"Encoding.Video.Avc", "avcenc.0", L"20000000"}, // its encoder sees to it itself
    };
    for (const auto& [encoding, group, bitrate] : cases)
    {
        const CProfileWrapper job = Generic({{Video::Encoding, encoding},
                                             {Video::BitrateMode, L"BitrateMode.Constant"},
                                             {Video::Bitrate, L"20000000"}});
        const auto encoder = NewEncoderProfile();
        // The limit is set for both codecs in both rounds, so the AVC result can't come from a
        // limit that was missing.
        for (const char* constraints : {"constraints.mpeg4", "constraints.avc"})
            SetParamUInt(encoder, 8000000, "video.bitrate.max", constraints);
        ASSERT_EQ(ApplyProfile(job, nullptr, encoder, 1, 0), S_OK);
        ExpectParameters(encoder, {{group, "video.bitrate", VT_UI4, bitrate}});
    }
}

TEST(ApplyProfile, GoesOnAfterAFailure)
{
    const auto encoder = NewEncoderProfile();
    // Without an encoder there is nowhere to write, so this is the one failure here that ends the
    // call at once.
    EXPECT_EQ(ApplyProfile(Generic(), nullptr, nullptr, 1, 1), E_POINTER);
    // An empty wrapper has no profile to ask. Any failing HRESULT is negative, and the test
    // doesn't depend on which one comes back.
    EXPECT_LT(ApplyProfile(CProfileWrapper(), nullptr, encoder, 1, 2), 0);
    // The failure is reported, yet the later steps have run with defaults: empty codec names and
    // 25 frames a second, written as 2500. The groups ending in 1 show that even the second audio
    // stream was reached.
    ExpectParameters(encoder, {{"filtergraph", "video.stream.codec.0", VT_BSTR, L""},
                               {"video.framerate.0", "video.time.resolution", VT_UI4, L"2500"},
                               {"filtergraph", "audio.stream.codec.1", VT_BSTR, L""},
                               {"aacenc.1", "soundproc.resample.enabled", VT_INT, L"1"}});
}

TEST(ApplyProfile, ChoosesTheAcceleration)
{
    // The acceleration depends on the base profile. This one makes the job force the software
    // encoder, while the one the other tests use leaves that parameter out, as WritesTheWholeJob
    // checks.
    constexpr GUID switched = "{C000000B-E965-440D-9C3E-E04704629F99}"_guid;
    const auto typed = Typed();
    typed->SetVideoEncodingType(CComBSTR(L"avc"));
    typed->SetBaseProfile(switched);
    // Made from the same id as the job's base profile, so that both sides speak of the same one.
    const auto encoder = NewEncoderProfile(switched);
    ASSERT_EQ(ApplyProfile(CProfileWrapper(typed), nullptr, encoder, 1, 0), S_OK);
    ExpectParameters(encoder, {{"avcenc.0", "avc.features.forceSoftware", VT_INT, L"1"},
                               {nullptr, "video.encoder.acceleration", VT_BSTR, nullptr}});
    // The name is written outside any group. Applying the job alone has left it unset, so a caller
    // who wants an acceleration has to make this call as well.
    EXPECT_EQ(SetHWA(encoder, CComBSTR(L"NVIDIA CUDA"), CComBSTR(L"1")), S_OK);
    ExpectParameters(encoder, {{nullptr, "video.encoder.acceleration", VT_BSTR, L"NVIDIA CUDA"}});
    EXPECT_EQ(SetHWA(nullptr, nullptr, nullptr), E_POINTER);
}

TEST(ApplyProfile, HandsOverWatermarkAndSubtitles)
{
    // The options hang on the item and not on the profile, so they are handed to ApplyProfile as
    // an argument of their own.
    const auto item = Make<FakeItem>();
    const auto watermark = item->AddOption<COptionWatermark>(KMT_OPTION_WATERMARK);
    const auto subtitle = item->AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE);
    const auto typed = Typed();
    // Refers to the item and the profile instead of copying them, so the second call sees the
    // options as they have been filled in between.
    const auto apply = [&](IUnknown* encoder) {
        return ApplyProfile(CProfileWrapper(typed), item->options, encoder, 1, 0);
    };
    // Both options are present but not enabled, and then not even a parameter that says so is
    // written.
    const auto untouched = NewEncoderProfile();
    EXPECT_EQ(apply(untouched), S_OK);
    ExpectParameters(untouched, {{"watermark.0", "video.watermark.enabled", VT_INT, nullptr},
                                 {"subtitle.0", "video.subtitle.enabled", VT_INT, nullptr}});

    CComPtr<IStream> picture;
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &picture), S_OK);
    watermark->put_Enabled(VARIANT_TRUE);
    watermark->put_Bitmap(picture);
    // Given as left, top, width and height but stored as edges: right is 10 + 100 = 110 and bottom
    // is 20 + 50 = 70.
    watermark->put_Position(10, 20, 100, 50);
    subtitle->SetSubtitleEnabled(VARIANT_TRUE);
    // The end is beyond 32 bits, so the times have to travel as 64-bit values all the way. The
    // delay may be negative.
    subtitle->AddSubtitleFile(CComBSTR(L"/a.srt"), 1000, 5000000000, -40, 25, 23.976);
    subtitle->AddSubtitleFile(CComBSTR(L"/b.srt"), 0, 0, 0, 0, 0);
    subtitle->SetFontSize(48);
    const auto encoder = NewEncoderProfile();
    ASSERT_EQ(apply(encoder), S_OK);
    // Each subtitle file has its own numbered group, but the count and the font are written only
    // into the first. Arial is the default, as the test sets no font name.
    ExpectParameters(encoder, {
                                  {"watermark.0", "video.watermark.istream", VT_BSTR, L"WatermarkIStream"},
                                  {"watermark.0", "video.watermark.resource.rect.top", VT_UI4, L"20"},
                                  {"watermark.0", "video.watermark.resource.rect.left", VT_UI4, L"10"},
                                  {"watermark.0", "video.watermark.resource.rect.bottom", VT_UI4, L"70"},
                                  {"watermark.0", "video.watermark.resource.rect.right", VT_UI4, L"110"},
                                  {"subtitle.0", "video.subtitle.file.name", VT_BSTR, L"/a.srt"},
                                  {"subtitle.0", "video.subtitle.time.beign", VT_I8, L"1000"},
                                  {"subtitle.0", "video.subtitle.time.end", VT_I8, L"5000000000"},
                                  {"subtitle.0", "video.subtitle.time.delay", VT_I4, L"-40"},
                                  {"subtitle.0", "video.subtitle.framerate_convert.to", VT_R8, L"23.976"},
                                  {"subtitle.0", "video.subtitle.count", VT_UINT, L"2"},
                                  {"subtitle.0", "video.subtitle.font.name", VT_BSTR, L"Arial"},
                                  {"subtitle.0", "video.subtitle.font.size", VT_UI4, L"48"},
                                  {"subtitle.1", "video.subtitle.file.name", VT_BSTR, L"/b.srt"},
                                  {"subtitle.1", "video.subtitle.font.name", VT_BSTR, nullptr},
                              });
    // A stream doesn't fit into a text parameter. The parameter holds just a name, and the picture
    // itself lies under that name in the object store of the same parameter set, so the two have
    // to stay in step.
    CComPtr<IParamSet> set;
    CComPtr<IUnknown> stored;
    CComQIPtr<IObjectParamSet>(encoder)->GetParamSet(&set, nullptr);
    EXPECT_EQ(CComQIPtr<IObjectStore>(set)->GetObject(CComBSTR(L"WatermarkIStream"), &stored), S_OK);
    // Compares the identity of the COM objects, as the pointers may belong to different
    // interfaces. The encoder gets the very stream of the option and no copy.
    EXPECT_TRUE(stored.IsEqualObject(picture));

    // A watermark without a picture ends the steps that follow.
    const auto other = Make<FakeItem>();
    other->AddOption<COptionWatermark>(KMT_OPTION_WATERMARK)->put_Enabled(VARIANT_TRUE);
    // The subtitle option is the filled and enabled one from above, so its missing parameters can
    // only mean that the step was never reached.
    EXPECT_EQ(other->options->AddOptionFromObject(KMT_OPTION_SUBTITLE, subtitle), S_OK);
    // The logger has to be there before the call whose failure it is to catch.
    const RecordingLogger logger;
    const auto failed = NewEncoderProfile();
    RecordingLogger::OnNewThread(
        [&] { EXPECT_EQ(ApplyProfile(CProfileWrapper(typed), other->options, failed, 1, 0), E_POINTER); });
    ExpectParameters(failed, {{"subtitle.0", "video.subtitle.file.name", VT_BSTR, nullptr}});
    // Stops the test here, since back() may not be called on an empty list.
    ASSERT_FALSE(logger.service->lines.empty());
    const LogLine& line = logger.service->lines.back();
    // The message ends with the source text of the failing call. Renaming the variable or
    // rewriting that line in ApplyProfile changes the message and breaks this check.
    EXPECT_TRUE(line.message.ends_with(L"from call pOptionWatermark->get_Bitmap(&pFileStream)"));
    EXPECT_EQ(line.function, L"KDHelper::ApplyProfile");
    EXPECT_EQ(line.file, L"Helper\\KMTKavoDigitalHelper");
}

// The paths are kept only in the encoder profile, so the function has to find the files by way of
// the codec and the group that belongs to it.
TEST(EncoderFiles, OfTwoPassesAreDeleted)
{
    const TempFolder folder;
    const auto encoder = NewEncoderProfile();
    const CComBSTR video(folder.Write(L"video", "x")), audio(folder.Write(L"audio", "x"));
    // The codec's name leads to the group: hevc to hevcenc.0 and ac3 to ac3enc.0. Without it the
    // file named in the group wouldn't be found.
    SetParamStringAt(encoder, L"hevc", "video.stream.codec", 0, "filtergraph");
    SetParamStringAt(encoder, L"ac3", "audio.stream.codec", 0, "filtergraph");
    SetParamString(encoder, video, "rate_control.temporary_two_pass_file", "hevcenc.0");
    SetParamString(encoder, audio, "rate_control.temporary_two_pass_file", "ac3enc.0");
    // A missing encoder must be put up with, as the function gives no result that could report it.
    DeleteTwoPassFiles(nullptr, 1, 1);
    // No video and two audio streams. The video file has to stay, and the second audio stream, for
    // which nothing is set, must be passed over.
    DeleteTwoPassFiles(encoder, 0, 2);
    EXPECT_TRUE(PathFileExistsW(video) && !PathFileExistsW(audio));
    // Now the video stream is counted, and its file goes too.
    DeleteTwoPassFiles(encoder, 1, 0);
    EXPECT_FALSE(PathFileExistsW(video));
}

TEST(EncoderCrop, LeavesSomethingOfThePicture)
{
    const CProfileWrapper job = Generic();
    const auto encoder = NewEncoderProfile();
    // The edges come in the order top, left, right, bottom. Right and bottom are positions and not
    // sizes, so 8 to 1920 leaves 1912 columns.
    EXPECT_EQ(SetCroppingRectangle(job, encoder, 0, 8, 1920, 1080), S_OK);
    ExpectParameters(encoder, {{"video.mediatype.0", "video.crop.rect.top", VT_UI4, L"0"},
                               {"video.mediatype.0", "video.crop.rect.left", VT_UI4, L"8"},
                               {"video.mediatype.0", "video.crop.rect.right", VT_UI4, L"1920"},
                               {"video.mediatype.0", "video.crop.rect.bottom", VT_UI4, L"1080"}});
    // Left and right are both 960, so no column would be left.
    EXPECT_EQ(SetCroppingRectangle(job, encoder, 0, 960, 960, 1080), E_INVALIDARG);
    // The bottom lies above the top and is negative. It has to be refused before it is stored, as
    // the parameters are unsigned and -124 would turn into 4294967172.
    EXPECT_EQ(SetCroppingRectangle(job, encoder, 700, 0, 720, -124), E_INVALIDARG);
    EXPECT_EQ(SetCroppingRectangle(job, nullptr, 0, 8, 1920, 1080), E_POINTER);
}
