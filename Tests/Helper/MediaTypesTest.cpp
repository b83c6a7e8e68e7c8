/*
 * Checks how the helpers judge media types, pins and picture formats. Plain GUID pairs go through
 * the four predicates for audio, video, subpictures and text, while the pin tests build fake
 * filters in a graph and ask about the list of types a pin offers. The size test follows the same
 * path, with format blocks attached to the types, and expects unusable blocks to be passed over
 * until one can be read.
 */
#include "Helper/DirectShowHelper.h"
#include "Support/FakeFilters.h"

using namespace DirectShowHelper;

TEST(MediaTypes, KindsOfStreams)
{
    // Each kind is its own bit, so the four answers for a row fit into one number and an
    // unexpected second kind shows.
    enum
    {
        None = 0,
        Audio = 1,
        Video = 2,
        Subpicture = 4,
        Text = 8,
    };
    constexpr GUID asfAudio = "{F8699E40-5B4D-11CF-A8FD-00805F5C442B}"_guid;
    const struct
    {
        GUID major, sub;
        int kinds;
    } rows[] = {
        {MEDIATYPE_Audio, MEDIASUBTYPE_PCM, Audio},
        {MEDIATYPE_Audio, GUID_NULL, None},
        {MEDIATYPE_Video, GUID_NULL, Video},
        {MEDIATYPE_MPEG2_PES, MEDIASUBTYPE_DOLBY_AC3, Audio},
        {MEDIATYPE_MPEG2_PES, "{C0538EBB-77E5-4485-A920-9DF56B9F6B4B}"_guid, Audio},
        {MEDIATYPE_Stream, MEDIASUBTYPE_DOLBY_AC3, None},
        {MEDIATYPE_ASFStream, asfAudio, Audio},
        {MEDIATYPE_Stream, MEDIASUBTYPE_DVD_SUBPICTURE, Subpicture},
        {MEDIATYPE_Video, MEDIASUBTYPE_DVD_SUBPICTURE, Video},
        {MEDIATYPE_Subtitle, MEDIASUBTYPE_VOBSUB, Subpicture},
        {MEDIATYPE_Subtitle, MEDIASUBTYPE_PGS, Subpicture},
        {MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8, Text},
        {MEDIATYPE_Text, MEDIASUBTYPE_SSA, Text},
        {MEDIATYPE_Text, GUID_NULL, None},
    };
    for (const auto& row : rows)
    {
        // No predicate stops the others from being asked. A video type with the DVD subpicture
        // subtype has to give 2; if the subpicture test accepted it too, the sum would be 6.
        const int kinds = (IsAudioMediaType(row.major, row.sub) ? Audio : 0) |
                          (IsVideoMediaType(row.major, row.sub) ? Video : 0) |
                          (IsSubpictureMediaType(row.major, row.sub) ? Subpicture : 0) |
                          (IsTextSubtitleMediaType(row.major, row.sub) ? Text : 0);
        EXPECT_EQ(kinds, row.kinds) << Utf8FromWide(GuidToText(row.major) + GuidToText(row.sub));
    }
}

TEST(MediaTypes, PinsAreJudgedByAllTypesTheyOffer)
{
    TestGraph graph;
    // The subtitle type stands second, so a helper that looked at the first type alone would miss
    // it.
    IPin* subtitles =
        graph.Add(L"a").Output(L"o", {TypeOf(MEDIATYPE_Video), TypeOf(MEDIATYPE_Subtitle, MEDIASUBTYPE_ASS)}).GetPin(0);
    IPin* nothing = graph.Add(L"b").Output(L"o").GetPin(0);
    VARIANT_BOOL is = VARIANT_FALSE;
    EXPECT_EQ(IsSubtitlePin(subtitles, &is), S_OK);
    EXPECT_EQ(is, VARIANT_TRUE);
    // The flag is still true from the call before, so the call has to write false even when the
    // pin offers no types.
    EXPECT_EQ(PinHasAudioMediaType(nothing, &is), S_OK);
    EXPECT_EQ(is, VARIANT_FALSE);
    EXPECT_EQ(PinHasAudioMediaType(nullptr, &is), E_POINTER);

    // GUID_NULL matches any major type here, but a given pair must be found within one offered
    // type: Video and ASS are both there, only not together.
    EXPECT_TRUE(PinSupportsMediaType(subtitles, GUID_NULL, MEDIASUBTYPE_ASS));
    EXPECT_FALSE(PinSupportsMediaType(subtitles, MEDIATYPE_Video, MEDIASUBTYPE_ASS));
    EXPECT_TRUE(PinSupportsMediaType(nullptr, GUID_NULL, GUID_NULL));
    EXPECT_FALSE(PinSupportsMediaType(nothing, MEDIATYPE_Audio, GUID_NULL));
}

TEST(MediaTypes, PictureSizeAndAspect)
{
    const auto info1 = [](LONG width, LONG height) {
        VIDEOINFOHEADER info{};
        info.bmiHeader.biWidth = width;
        info.bmiHeader.biHeight = height;
        return TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12, FORMAT_VideoInfo, info);
    };
    const auto info2 = [](LONG width, LONG height, RECT source) {
        VIDEOINFOHEADER2 info{};
        info.bmiHeader.biWidth = width;
        info.bmiHeader.biHeight = height;
        info.rcSource = source;
        info.dwPictAspectRatioX = 16;
        info.dwPictAspectRatioY = 9;
        return TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12, FORMAT_VideoInfo2, info);
    };
    const auto mpeg = TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12, FORMAT_MPEG2Video, VIDEOINFOHEADER2{});
    // The format is named as the larger header but the block holds the smaller one, so its length
    // has to be checked before it is read.
    const auto tooShort = TypeOf(MEDIATYPE_Video, MEDIASUBTYPE_YV12, FORMAT_VideoInfo2, VIDEOINFOHEADER{});
    // With the second header a usable source rectangle gives the size: 712 - 8 = 704 by 576. An
    // empty one, or one that begins at 800 in a picture 720 wide, leaves the size to the bitmap
    // header. The first header keeps a negative height and repeats the size as the aspect.
    const struct
    {
        std::vector<CMediaType> types;
        INT width, height, aspectX, aspectY;
    } rows[] = {
        {{mpeg, info1(640, 480)}, 640, 480, 640, 480},
        {{info1(640, -480), info1(1, 1)}, 640, -480, 640, -480},
        {{info2(720, -576, {8, 0, 712, 576})}, 704, 576, 16, 9},
        {{info2(720, 576, {0, 0, 0, 0})}, 720, 576, 16, 9},
        {{info2(720, 576, {800, 0, 900, 576})}, 720, 576, 16, 9},
        {{tooShort, info1(320, 240)}, 320, 240, 320, 240},
    };
    TestGraph graph;
    for (const auto& row : rows)
    {
        IPin* pin = graph.Add(L"filter " + std::to_wstring(&row - rows)).Output(L"o", row.types).GetPin(0);
        INT width = 0, height = 0, aspectX = 0, aspectY = 0;
        LONG onlyWidth = 0, onlyHeight = 0;
        EXPECT_EQ(GetVideoFormatProperties(pin, width, height, aspectX, aspectY), S_OK);
        EXPECT_EQ(GetVideoDimension(pin, onlyWidth, onlyHeight), S_OK);
        EXPECT_EQ((std::vector{width, height, aspectX, aspectY, onlyWidth, onlyHeight}),
                  (std::vector{row.width, row.height, row.aspectX, row.aspectY, row.width, row.height}));
    }
    // The 7 shows that a failing call leaves the width as it was.
    LONG width = 7, height = 7;
    EXPECT_EQ(GetVideoDimension(graph.Add(L"last").Output(L"o", {mpeg, tooShort}).GetPin(0), width, height), E_FAIL);
    EXPECT_EQ(width, 7);
}
