// Whole graphs for MPEG and FLV files: which filters they have, and what typed profiles make of a film.
#include "FilmGraph.h"
#include "KMTTranscoder/GraphBuilders/PictureTarget.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Support/EncoderJob.h"
#include "Support/RecordingLogger.h"
#include "Support/TypedProfiles.h"

#include <ClassTable.h>
#include <KMTProfileProperties.h>

namespace
{
namespace Video = KMTVideoProperty;

// Reads the chain of a built graph back as one string, so a test compares the kinds and the order
// of the filters in one step instead of asking for each by name.
class VideoFactories : public FilmGraph
{
protected:
    // The filters between the decoder and the encoder of the pictures.
    std::wstring Stages() const
    {
        CComPtr<IBaseFilter> filter, before;
        EXPECT_EQ((*graph)->FindFilterByName(L"Kavo MPEG Encoder", &filter), S_OK);
        // Walks upstream from the encoder's input pin and puts each name before those already
        // found, so the text runs in the order of the data. With a converter and a resizer, "Kavo
        // Resize; " is found first and the result is "Kavo Colorspace Converter; Kavo Resize; ".
        // The walk ends at the first filter with "Decoder" in its name or where no filter is
        // connected, so a stage whose own name held that word would cut the text short.
        std::wstring names;
        for (CComBSTR name;
             SUCCEEDED(DirectShowHelper::GetConnectedFilter(MediaGraph::GetPin(filter, PINDIR_INPUT), &before)) &&
             SUCCEEDED(DirectShowHelper::GetFilterName(before, &name)) &&
             name.Text().find(L"Decoder") == std::wstring::npos;
             filter = before)
            names = name.Text() + L"; " + names;
        return names;
    }
};

CProfileWrapper Mpeg(const Settings& settings = {})
{
    return Generic(settings, KMT_PROFILETYPE_VIDEO_MPEG);
}

TEST_F(VideoFactories, InsertTheStagesThatAreAskedForAndSubtitlesOnce)
{
    // Conversion has to be turned off by name: the next build leaves this setting out and gets the
    // FrameRate Converter.
    ASSERT_EQ(Build(Mpeg({{Video::FramerateConversion, L"FramerateConversion.None"}})), S_OK);
    EXPECT_EQ(Stages(), L"Kavo Colorspace Converter; Kavo Resize; ");

    item->AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE)->SetSubtitleEnabled(VARIANT_TRUE);
    // A denoise strength of 0 still counts as asked for, as DenoiseDMO is expected below.
    Settings all{
        {Video::SignalType, L"SignalType.Progressive"}, {Video::Saturation, L"-1"}, {Video::DenoiseStrength, L"0"}};
    ASSERT_EQ(Build(Mpeg(all)), S_OK);
    EXPECT_EQ(Stages(), L"Kavo Colorspace Converter; Kavo Deinterlacer; Kavo Resize; FrameRate Converter; ColorDMO; "
                        L"DenoiseDMO; Subtitle; ");
    // With a model set, KavoVideoProc alone takes the place of the four stages from the colorspace
    // converter to the FrameRate Converter. The colour, denoise and subtitle stages still follow
    // it.
    all.emplace_back(Video::AisrModel, L"KMT.AISR.Model.upconv7");
    ASSERT_EQ(Build(Mpeg(all)), S_OK);
    EXPECT_EQ(Stages(), L"KavoVideoProc; ColorDMO; DenoiseDMO; Subtitle; ");
    // The same settings with false as the last argument leave nothing but a subtitle filter of
    // another kind. Each of the two ways draws the subtitles once.
    ASSERT_EQ(Build(Mpeg(all), "film.mkv", false), S_OK);
    EXPECT_EQ(Stages(), L"Kavo Subtitle; ");

    // A stage that was asked for but can't be created has to fail the build with the error of its
    // creation, not drop out of the chain silently.
    const ClassRemoval missing(KavoDigital::CLSID_KavoDigital_DMOWrapper);
    EXPECT_EQ(Build(Mpeg(all)), REGDB_E_CLASSNOTREG);
}

TEST_F(VideoFactories, NameTheStageThatFails)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([&] {
        // The class is gone only within this block. The second build needs the resizer back to get
        // as far as the watermark.
        const ClassRemoval missing(CLSID_KaResize);
        EXPECT_EQ(Build(Mpeg()), REGDB_E_CLASSNOTREG);
    });
    // An enabled watermark without a picture.
    item->AddOption<COptionWatermark>(KMT_OPTION_WATERMARK)->put_Enabled(VARIANT_TRUE);
    RecordingLogger::OnNewThread([&] { EXPECT_EQ(Build(Mpeg()), E_POINTER); });
    std::vector<std::wstring> calls;
    for (const LogLine& line : logger.service->lines)
    {
        // Other classes log too, so only lines of this factory are kept, without their class
        // prefix. The marker ", from call " is 12 characters long, hence the 12 that skips it;
        // what remains reads like "InsertResizer: " and then the text of the failed call.
        const std::wstring_view owner = L"CKMTTransformGraphFactoryVideo::";
        const size_t call = line.message.find(L", from call ");
        if (line.function.starts_with(owner) && call != line.message.npos)
            calls.push_back(line.function.substr(owner.size()) + L": " + line.message.substr(call + 12));
    }
    // Both failures leave through the same outermost call, so its line is expected twice, as the
    // end of each group of three.
    const std::wstring oldApproach =
        L"CreateVideoFilterChain: CreateVideoFilterChainOldApproach(pOptions, profileWrapper, pGraph, pVideoPin, "
        L"ppOutputPin)";
    // An error is logged at each level it passes on its way out, innermost first: the three lines
    // of the missing resizer, then the three of the watermark without a picture.
    EXPECT_EQ(calls, (std::vector<std::wstring>{
                         L"InsertResizer: DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaResize, L\"Kavo Resize\", "
                         L"&pResizerFlt)",
                         L"CreateVideoFilterChainOldApproach: InsertResizer(profileWrapper, pOptions, pGraph, "
                         L"pVideoOutputPin, &pOutPin)",
                         oldApproach, L"InsertWatermark: pOptionWatermark->get_Bitmap(&pFileStream)",
                         L"CreateVideoFilterChainOldApproach: InsertWatermark(profileWrapper, pOptions, pGraph, "
                         L"pVideoOutputPin, &pOutPin)",
                         oldApproach}));
}

TEST_F(VideoFactories, FitPicturesThatPassedNoStages)
{
    // No height is given: 240 has to come from the VCD format at 29.97 pictures a second. The 48
    // pictures expected below are then about 1.6 seconds of film.
    ASSERT_EQ(
        Build(Mpeg({{Video::Encoding, L"Encoding.Video.Vcd"}, {Video::FrameRate, L"29.97"}, {Video::Width, L"352"}}),
              "film.mkv", false),
        S_OK);
    const Film film(Run("vcd.mpg"));
    ASSERT_EQ(film.pictures.size(), 48u);
    EXPECT_EQ(film.pictures[0].height, 240);
    // A point this close to the edge has to be black, as the film is fitted between bars and not
    // stretched over the frame.
    ExpectColor(film.pictures[0].At(0.02, 0.25), {0, 0, 0});
    ExpectInStep(film);
}

TEST(PictureTarget, LosesThePaddingOfFullHdOnlyWhenStretched)
{
    using GraphBuilders::GetCropRectangle;
    // Full HD is often coded with 1088 lines, as 1080 is no multiple of 16, and the last 8 are
    // padding. A stretched picture would show them, so the bottom moves from 1088 to 1080; the
    // letterboxed one keeps its 1088.
    EXPECT_EQ(GetCropRectangle({.top = 8}, 1920, 1088, KaPlacement_Stretch).bottom, 1080);
    EXPECT_EQ(GetCropRectangle({.top = 8}, 1920, 1088, KaPlacement_Letterbox).bottom, 1088);
    EXPECT_EQ(GetCropRectangle({.top = 8}, 1920, 1080, KaPlacement_Stretch).bottom, 1080);
    EXPECT_EQ(GetCropRectangle({.top = 1080}, 1920, 1088, KaPlacement_Stretch).bottom, 1088);
}

TEST_F(VideoFactories, MakeMpegByATypedProfile)
{
    const CComQIPtr<IKMTranscoderProfileMPEG> profile(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_MPEG));
    profile->SetStreamType(CComBSTR(L"KDX_TYPE_BD_HDMV"));
    profile->SetVideoFormat(CComBSTR(L"KDX_FORMAT_NTSC"));
    profile->SetAspectRatio(CComBSTR(L"KDX_ASPECT_RATIO_16_9"));
    profile->SetTargetWidth(1920);
    profile->SetTargetHeight(1080);
    profile->SetVbrFlag(1);
    profile->SetAvgVideoBitrate(8'000'000);
    profile->SetMaxVideoBitrate(40'000'000);
    ASSERT_EQ(Build(CProfileWrapper(profile)), S_OK);
    CComPtr<IKDxMpegVideoEncoder> encoder;
    MpegVideoEncoderParams params{};
    // The values are read from the encoder within the graph before anything runs, which shows what
    // the profile became and not only what it holds. The maximum bitrate has to arrive as the
    // peak, and 1080 lines must not be rounded up to 1088.
    ASSERT_EQ(DirectShowHelper::QueryGraphInterface(graph->Get(), &encoder), S_OK);
    ASSERT_EQ(encoder->GetParams(&params), S_OK);
    EXPECT_EQ(params.peakBitrate, 40'000'000);
    EXPECT_EQ(params.averageBitrate, 8'000'000);
    EXPECT_EQ(params.height, 1080);

    // The same profile object is changed and built again, so what isn't set here, such as the 16:9
    // ratio, carries over from above.
    profile->SetStreamType(CComBSTR(L"KDX_TYPE_DVD"));
    profile->SetTargetWidth(720);
    profile->SetTargetHeight(480);
    ASSERT_EQ(Build(CProfileWrapper(profile)), S_OK);
    const Film film(Run("typed.mpg"));
    EXPECT_EQ(film.pictures.size(), 48u);
    // 720 by 480 is 1.5 in square pixels, so 1.778 can only come from the ratio that is stored in
    // the stream.
    EXPECT_NEAR(film.aspect, 16 / 9., 0.001);
    ExpectInStep(film);
}

TEST_F(VideoFactories, MakeFlv)
{
    // Six seconds without sound: the length is the divisor in the bitrate check below.
    folder.Make("mute.mkv", "-f lavfi -i testsrc2=s=320x240:d=6 -c:v libx264");
    // The second row asks for 32000 Hz, which MP3 in FLV doesn't offer, and expects 44100. The
    // third gives no size and expects that of the source, 320 by 240, and no sound stream,
    // although the profile asks for sound.
    const struct
    {
        const char* source;
        LONG width, height, sampleRate, soundBitrate;
        const char* streams;
    } rows[] = {{"film.mkv", 320, 240, 22050, 64'000, "mp3,22050,0/0\nflv1,320,240,25/1"},
                {"film.mkv", 176, 144, 32000, 96'000, "mp3,44100,0/0\nflv1,176,144,25/1"},
                {"mute.mkv", 0, 0, 44100, 96'000, "flv1,320,240,25/1"}};
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.streams);
        const CComQIPtr<IKMTranscoderProfileFLV> profile(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_FLV));
        profile->SetResolutionX(row.width);
        profile->SetResolutionY(row.height);
        profile->SetFrameRate(25);
        profile->SetVideoBitrate(400'000);
        profile->SetAudioBitrate(row.soundBitrate);
        TypedProfiles::Extension<IKMTranscoderProfileExtensionAudio>(profile, KMT_PROFILEEXTENSION_AUDIO)
            ->SetSampleRate(row.sampleRate);
        // The build may adjust values for the encoder, such as 32000 to 44100 Hz, but the client's
        // profile must not show it. Its saved text is compared after the run.
        const std::wstring before = TypedProfiles::Save(profile);
        ASSERT_EQ(Build(CProfileWrapper(profile), row.source), S_OK);
        const std::string path = Run("film.flv");
        EXPECT_EQ(TypedProfiles::Save(profile), before);
        EXPECT_EQ(AskAbout(path, "stream=codec_name,width,height,sample_rate,r_frame_rate"), row.streams);
        const std::string said = RunTool("flvmeta --check " + path);
        EXPECT_NE(said.find("0 error(s)"), said.npos) << said;
        // Only the silent row has no width. Its file is nothing but pictures and container, so
        // size times 8 over 6 seconds is the video bitrate: 300,000 bytes would be exactly
        // 400,000. There is no sound to check after that.
        if (!row.width)
        {
            EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(path)) * 8 / 6, 400'000, 120'000);
            continue;
        }
        EXPECT_EQ(AskAbout(path, "stream=bit_rate -select_streams a"), std::to_string(row.soundBitrate));
        ExpectInStep(Film(path));
    }
}

// Above moves a bar, below stand stripes of four lines.
TEST_F(VideoFactories, JoinFieldsBeforePicturesAreScaled)
{
    // Twenty drawings at 50 a second are woven into ten interlaced pictures. The bar moves 16
    // pixels from one drawing to the next, so the two fields of a picture disagree about its
    // place, while the stripes are the same in both.
    folder.Make("fields.mkv", "-f lavfi -i sine=d=0.4 -f lavfi -i \"color=s=704x576:r=50:d=0.4,format=gray,"
                              "geq='255*if(lt(Y,288),between(X,16*N,16*N+64),lt(mod(Y,8),4))',format=yuv420p,"
                              "interlace=lowpass=0\" -vf setfield=tff -flags +ilme+ildct -c:v mpeg2video -q:v 2");
    // MPEG-1 and VCD are called with 0 and MPEG-2 and DVD with 1: MPEG-1 can't code fields, so
    // they have to be joined there even without the progressive flag.
    const auto mpeg = [](const wchar_t* streamType, LONG progressive) {
        const CComQIPtr<IKMTranscoderProfileMPEG> profile(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_MPEG));
        profile->SetStreamType(CComBSTR(streamType));
        profile->SetProgEncodingFlag(progressive);
        profile->SetTargetWidth(352);
        profile->SetTargetHeight(288);
        profile->SetAvgVideoBitrate(1'150'000);
        return CComPtr<IKMTranscoderProfile>(profile);
    };
    const CComQIPtr<IKMTranscoderProfileFLV> flv(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_FLV));
    flv->SetResolutionX(352);
    flv->SetResolutionY(288);
    flv->SetVideoBitrate(2'000'000);
    const Settings vcd{{Video::Encoding, L"Encoding.Video.Vcd"}, {Video::Deinterlacing, L"Deinterlacing.Weave"}};
    const CProfileWrapper profiles[] = {
        CProfileWrapper(flv),
        CProfileWrapper(mpeg(L"KDX_TYPE_MPEG1", 0)),
        CProfileWrapper(mpeg(L"KDX_TYPE_VCD", 0)),
        CProfileWrapper(mpeg(L"KDX_TYPE_MPEG2", 1)),
        CProfileWrapper(mpeg(L"KDX_TYPE_DVD", 1)),
        Mpeg(vcd),
    };
    for (const CProfileWrapper& profile : profiles)
    {
        // The difference is the index of the profile, which works only as long as the loop
        // variable is a reference into the array.
        SCOPED_TRACE(&profile - profiles);
        ASSERT_EQ(Build(profile, "fields.mkv"), S_OK);
        const Film film(Run("film"));
        ASSERT_GT(film.pictures.size(), 5u);
        const Picture& picture = film.pictures[5];
        ASSERT_EQ(picture.height, 288);
        // Three bytes make a pixel and the second is green; in a grey film it stands for the
        // brightness. The row length is fixed at 352, so another picture width would make this
        // read the wrong places.
        const auto green = [&](int x, int y) { return picture.rgb[static_cast<size_t>((y * 352 + x) * 3 + 1)]; };
        // At half the size the bar of one field stands 8 pixels beside that of the other. If rows
        // 70 and 71 came from different fields, their brightness would jump at its edges by far
        // more than 40.
        for (int x = 0; x < 352; ++x)
            EXPECT_NEAR(green(x, 70), green(x, 71), 40) << x;
        EXPECT_GT(std::abs(green(176, 200) - green(176, 202)), 150);
    }
}

TEST_F(VideoFactories, MakeNoFlvThatLacksAStream)
{
    const CProfileWrapper profile(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_FLV));
    for (const CLSID& clsid :
         {CLSID_KaAudioEnc, KavoDigital::CLSID_KavoDigital_MPEG4Enc, KavoDigital::CLSID_KavoDigital_ParamSet})
    {
        // One class is missing at a time, as each pass puts its own back. The build has to fail
        // rather than make a file with only sound or only pictures.
        const ClassRemoval missing(clsid);
        EXPECT_EQ(Build(profile), REGDB_E_CLASSNOTREG);
    }
}

TEST_F(VideoFactories, TakeSourcesWithPictures)
{
    folder.Make("photo.png", "-f lavfi -i color=s=64x48 -frames:v 1");
    folder.Make("song.flac", Sound);
    CProfileWrapper mpeg = Mpeg(), flv(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_FLV));
    // Sound alone is no source for a video profile. A still picture is enough for MPEG but not for
    // FLV.
    EXPECT_FALSE(registry->IsEncodingSupported(item->options, Source("song.flac"), mpeg));
    EXPECT_FALSE(registry->IsEncodingSupported(item->options, Source("photo.png"), flv));
    EXPECT_TRUE(registry->IsEncodingSupported(item->options, Source("photo.png"), mpeg));
}
} // namespace
