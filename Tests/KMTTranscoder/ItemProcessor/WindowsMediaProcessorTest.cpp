// A job around the ASF writer: two passes, pauses, and pictures that don't tell their fields.
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "Runtime/ObjectMediaType.h"
#include "Support/FlashAndBeep.h"
#include "Support/ItemFixture.h"
#include "Support/TypedProfiles.h"

#include <algorithm>

namespace
{
// Only typed profiles can ask for two passes.
class TypedProcessor : public CKMItemProcessorDirectShow
{
public:
    // The profile comes from the caller and not from the item, whose own profile plays no part in
    // the graph built below.
    TypedProcessor(CTranscoderProgress* progress, CKMItemConfiguratorFile* item, IKMTranscoderProfile* profile,
                   const std::wstring& target)
        : CKMItemProcessorDirectShow(progress, item, target.c_str()), m_source(item->GetSourceUri()), m_profile(profile)
    {
    }

protected:
    // The steps build on each other. The wrapper has to exist before the pass count is read from
    // it and before the factories get it. The source graph then fills the pin lists, the
    // transforms are appended to the video and audio pins, and the encoder part takes what is left
    // at the end.
    HRESULT OnCreateCustomGraph() override
    {
        m_profileWrapper = CProfileWrapper(m_profile);
        m_nPassCount = static_cast<ULONG>(m_profileWrapper.GetEncodingPass());
        CComPtr<IKMRTTObjectInfo> source;
        CComPtr<IKMTranscoderOptions> options;
        PinList video, audio, subpicture;
        KM_TRY(m_pItemToTranscode->GetItemOptions(&options));
        KM_TRY(CreateObjectInfoFromSource(m_source.c_str(), nullptr, nullptr,
                                          CObjectMediaType::FromUri(m_source.c_str()).Serialize().c_str(), 0, &source));
        KM_TRY(m_pGraphFactoryRegistry->BuildSourceGraph(options, source, m_profileWrapper, m_pGraphBuilder, video,
                                                         audio, subpicture));
        KM_TRY(m_pGraphFactoryRegistry->AppendTransformGraph(options, source, m_profileWrapper, m_pGraphBuilder, video,
                                                             audio));
        return BuildEncoderPart(options, source, video, audio, subpicture);
    }

private:
    const std::wstring m_source;
    const CComPtr<IKMTranscoderProfile> m_profile;
};

class WindowsMediaJob : public ItemTest
{
protected:
    void AddFilm(const std::string& name, const std::string& arguments,
                 const wchar_t* signalType = L"SignalType.PassThrough")
    {
        CComPtr<IKMProfilePropertyContainer> video;
        folder.Make(name, arguments);
        // The first film is added with -1 and a later one with 0, so that GetItem() below gives
        // the film just added even if a test adds several.
        ASSERT_EQ(Add(folder.WidePath(name), GetItem() ? 0 : -1), S_OK);
        SetProfile(GetItem(), KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC)->GetVideoStreamProperties(0, &video);
        for (const wchar_t* const size : {KMTVideoProperty::Width, KMTVideoProperty::Height})
            EXPECT_EQ(video->SetValue(CComBSTR(size), CComVariant(0)), S_OK);
        EXPECT_EQ(video->SetValue(CComBSTR(KMTVideoProperty::SignalType), CComVariant(signalType)), S_OK);
    }
};

TEST_F(WindowsMediaJob, TwoPassesMeetTheBitrateAndWriteTheRangeOnce)
{
    // Noise sets in at second 8, which is 6 seconds into the range. The quiet start and the busy
    // end need very different numbers of bits, so the bitrate is hard to meet without knowing the
    // whole range.
    AddFilm("mute.mkv",
            "-f lavfi -i \"testsrc2=s=192x144:d=13,noise=alls=12:allf=t:enable='gt(t,8)'\" -preset ultrafast");
    // This is second 2 to second 12, so 10 seconds at 25 pictures each give the 250 pictures
    // expected below.
    ASSERT_EQ(GetOption<IKMTranscoderOptionRange>(GetItem(), KMT_OPTION_RANGE)->SetRange(20'000'000, 120'000'000),
              S_OK);
    for (const wchar_t* const mode : {L"cbr_2pass", L"vbr_max_bitrate", L"vbr_average_bitrate"})
    {
        SCOPED_TRACE(Utf8FromWide(mode));
        const CComQIPtr<IKMTranscoderProfileWMV> profile(TypedProfiles::Create(KMT_PROFILETYPE_VIDEO_WINDOWSMEDIA));
        profile->SetEncodingPass(2);
        profile->SetVideoBitrateMode(CComBSTR(mode));
        profile->SetVideoBitrate(400'000);
        profile->SetResolutionX(192);
        profile->SetResolutionY(144);
        profile->SetFrameRate(25);
        // A new progress object starts each mode from zero, as the steps must rise from the first
        // pass to the end of the second.
        progress = Make<CTranscoderProgress>().p;
        std::vector<double> steps;
        controller.onPoll = [&] { steps.push_back(GetProgress()); };
        TypedProcessor processor(progress, GetItem(), profile, folder.WidePath("film.wmv"));
        ASSERT_EQ(Run(processor), S_OK);
        EXPECT_TRUE(std::ranges::is_sorted(steps));
        EXPECT_EQ(GetProgress(), 1);
        // If the first pass wrote its pictures too, there would be 500.
        EXPECT_EQ(Film(folder.Path("film.wmv")).pictures.size(), 250u);
        // Ten seconds at 400,000 bits per second are 500,000 bytes, so the file may have between
        // 475,000 and 525,000, with the overhead of the container included.
        EXPECT_NEAR(static_cast<double>(std::filesystem::file_size(folder.Path("film.wmv"))) * 8 / 10 / 400'000, 1,
                    0.05);
    }
}

TEST_F(WindowsMediaJob, PausesUnlessItsSourceIsWindowsMediaToo)
{
    for (const std::string name : {"source.mkv", "source.wmv"})
    {
        AddFilm(name, std::string(TestPicture) + Sound);
        // The start value matches neither expected count, so the test also fails if the controller
        // is never asked.
        LONG blockers = -1;
        controller.onPoll = [&] { blockers = controller.blockers; };
        controller.isPaused = name == "source.mkv";
        ASSERT_EQ(Convert(folder.WidePath("film.wmv")), S_OK);
        // The comparison gives 1 for the Windows Media source, which holds one blocker while it
        // runs, and 0 for the other, which is paused in this test.
        EXPECT_EQ(blockers, name == "source.wmv");
        EXPECT_EQ(Film(folder.Path("film.wmv")).pictures.size(), 40u);
    }
}

TEST_F(WindowsMediaJob, TellsOfAFullDisk)
{
    AddFilm("film.mkv", std::string(TestPicture) + Sound);
    // This device can be opened, but every write to it fails for lack of space, so the error
    // arises while the job is writing.
    EXPECT_LT(Convert(L"/dev/full"), 0);
    EXPECT_EQ(GetError(), KMT_Error_NotEnoughSpace);
}

TEST_F(WindowsMediaJob, TheSignalTypeTellsOfFieldsThatTheSourceHides)
{
    // A bar moves 4 pixels with each of 50 pictures a second, and pairs of them are woven into 25
    // frames. The last filter then marks the frames as progressive, so only the signal type given
    // here tells that they have fields.
    AddFilm("fields.mkv",
            "-f lavfi -i \"color=s=160x96:r=50:d=0.6,format=gray,geq='255*between(X,4*N,4*N+16)',"
            "format=yuv420p,interlace=lowpass=0,setfield=prog\" -c:v ffv1",
            L"SignalType.TopFieldFirst");
    ASSERT_EQ(Convert(folder.WidePath("film.wmv")), S_OK);
    // Frame 7 is woven from pictures 14 and 15, whose bars begin at 56 and 60.
    const Picture picture = Film(folder.Path("film.wmv")).pictures.at(7);
    // One look starts on an even line and the other on an odd one. Their left edges agree only if
    // the fields were taken apart, otherwise they would be 4 pixels from each other.
    EXPECT_EQ(FindBright(picture, 16, 32).left, FindBright(picture, 17, 32).left);
}
} // namespace
