/*
 * Checks how tracks are created, numbered, grouped and found, and which sample entry each codec
 * gets. NewMovie supplies an empty movie in memory, and each test adds its tracks either directly
 * with Add or from parameters with KM4F_AddTrack. Some values are settled only by KM4F_Finalize,
 * so they are checked after it. The codec test also writes a sample, closes the movie and opens it
 * again, to see that the entry survives the way through a file.
 */
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

#include <functional>

namespace
{

struct NewMovie
{
    MemoryFiles files;
    MoviePtr movie = CreateMovie(NewMovieParams(files, "movie"));
    // Points into the movie, which owns it, and must not be used once the movie is closed.
    KM4FRoot* root = movie->root.get();

    KM4FTrack* Add(uint32_t kind, uint32_t id = 0, uint32_t timescale = 1000)
    {
        return KM4F_CreateTrack(movie.get(), root, kind, nullptr, timescale, nullptr, nullptr, id);
    }
};

TEST(Mp4Tracks, StandInTheOrderOfTheirIds)
{
    NewMovie m;
    // The id 0 asks for a free one and gets 6, one more than the highest so far. The second 5 is
    // refused with null and doesn't use up a number, so the next is 7.
    for (const uint32_t id : {5, 2, 0})
        m.Add(KM4FHandlerVideo, id);
    EXPECT_FALSE(m.Add(KM4FHandlerVideo, 5));
    std::vector<uint32_t> ids;
    for (const auto& track : m.root->moov->tracks)
        ids.push_back(track->tkhd->trackId);
    EXPECT_EQ(ids, (std::vector<uint32_t>{2, 5, 6}));
    EXPECT_EQ(m.root->moov->mvhd->nextTrackId, 7u);
}

TEST(Mp4Tracks, OfSeveralAlternativesTheFirstIsEnabled)
{
    NewMovie m;
    KM4FTrack* first = m.Add(KM4FHandlerSound);
    KM4FTrack* second = m.Add(KM4FHandlerSound);
    KM4FTrack* subtitle = m.Add(KM4FHandlerText);
    // Groups and flags are settled here. Bit 1 of the flags means enabled: 7 has it, 6 doesn't.
    // The two sound tracks share group 1, while the subtitle track has no alternative, stays in
    // group 0 and is enabled.
    KM4F_Finalize(m.movie.get());
    EXPECT_EQ(first->tkhd->alternateGroup, 1);
    EXPECT_EQ(first->tkhd->flags, 7u);
    EXPECT_EQ(second->tkhd->alternateGroup, 1);
    EXPECT_EQ(second->tkhd->flags, 6u);
    EXPECT_EQ(subtitle->tkhd->alternateGroup, 0);
    EXPECT_EQ(subtitle->tkhd->flags, 7u);
}

TEST(Mp4Tracks, IteratorFiltersByKind)
{
    NewMovie m;
    m.Add(KM4FHandlerSound);
    m.Add(KM4FHandlerVideo);
    m.Add(KM4FHandlerSound);
    // Bound to its own free function, so that the iterator is released however the test ends.
    const std::unique_ptr<KM4FTrackIterator, decltype(&KM4F_FreeTrackIterator)> tracks(
        KM4F_CreateTrackIterator(m.movie.get(), 1, KM4FHandlerSound), KM4F_FreeTrackIterator);
    KM4FTrackInfo info;
    std::string ids;
    // KM4F_NextTrack gives 0 as long as it has filled in a track. The ids are those of the movie,
    // 1 and 3, not a count of the matches.
    while (!KM4F_NextTrack(tracks.get(), &info))
        ids += std::to_string(info.trackId) + " " + info.handlerName + ";";
    EXPECT_EQ(ids, "1 Sound Media Handler;3 Sound Media Handler;");
}

TEST(Mp4Tracks, BoxesByTheirIdentifier)
{
    NewMovie m;
    KM4FTrack* track = m.Add(KM4FHandlerVideo);
    EXPECT_EQ(KM4F_GetMovieBox(m.root, KM4FBox_mvhd), m.root->moov->mvhd.get());
    // A null answer covers a box that the movie doesn't have, a missing root and, below, a number
    // that stands for no box.
    EXPECT_EQ(KM4F_GetMovieBox(m.root, KM4FBox_kdrm), nullptr);
    EXPECT_EQ(KM4F_GetMovieBox(nullptr, KM4FBox_ftyp), nullptr);
    EXPECT_EQ(KM4F_GetTrackBox(track, KM4FBox_stss), SampleTable(track)->stss.get());
    EXPECT_EQ(KM4F_GetTrackBox(track, KM4FBox_elst), nullptr);
    EXPECT_EQ(KM4F_GetTrackBox(track, KM4FBox_trex), nullptr);
    EXPECT_EQ(KM4F_GetTrackBox(track, 9999), nullptr);
}

TEST(Mp4Tracks, RatesThatSixteenBitsCannotHold)
{
    NewMovie m;
    // The rate is stored with 16 bits before the point and 16 after it. 44100 fits, 96000 is above
    // 65535 and is stored as 0 rather than cut off.
    EXPECT_EQ(AudioEntry(m.Add(KM4FHandlerSound, 0, 44100))->sampleRate, 44100u << 16);
    EXPECT_EQ(AudioEntry(m.Add(KM4FHandlerSound, 0, 96000))->sampleRate, 0u);
}

// ---- one constructor for each codec

struct CodecCase
{
    const char* name;
    // Changes the common parameters of the loop below, so that a case names just what is special
    // about it.
    std::function<void(KM4FTrackParams&)> change;
    const char* fourcc; // null: refused
    uint32_t objectType = 0;
};

TEST(Mp4Tracks, EveryCodec)
{
    // Static, since the lambdas in the table name these objects without capturing them, and the
    // parameters hold pointers to them.
    static const KM4FVc1Config vc1 = [] {
        KM4FVc1Config config;
        config.profile = 12;
        config.header = {1, 2, 3};
        return config;
    }();
    static const KM4FVc1Config vc1WithoutHeader = [] {
        KM4FVc1Config config;
        config.profile = 12;
        return config;
    }();
    static const KM4FEac3Config eac3;
    static const KM4FDtsConfig dts;
    static const KM4FAlacConfig alac;
    static const KM4FChannelLayout layout{6, 0, 0};
    static const uint32_t reference[] = {1};
    const auto codec = [](int32_t id, int32_t variant = 0) {
        // Captures by value: the returned function runs long after id and variant are gone.
        return [=](KM4FTrackParams& p) {
            p.codecId = id;
            p.variant = variant;
        };
    };
    const auto mpeg2 = [](uint8_t profile) {
        return [=](KM4FTrackParams& p) {
            p.codecId = KM4FCodecMpeg2Video;
            p.profileAndLevel = profile;
        };
    };
    const CodecCase cases[] = {
        {"AVC", codec(KM4FCodecAvc), "avc1"},
        {"AVC without parameter sets", [](auto& p) { p.codecId = KM4FCodecAvc, p.spsLength = 0; }, nullptr},
        {"H.263", codec(KM4FCodecH263), "s263"},
        {"MPEG-4 audio", codec(KM4FCodecMpeg4Audio), "mp4a", 64},
        {"depends on nothing", [](auto& p) { p.codecId = KM4FCodecMpeg4Audio, p.referenceKind = KM4FReferenceDepends; },
         "mp4a", 64},
        {"depends on a track",
         [](auto& p) {
             // The reference is what turns mp4a into m4ae. The case before has the same kind but
             // no track to refer to, and stays mp4a.
             p.codecId = KM4FCodecMpeg4Audio, p.referenceKind = KM4FReferenceDepends;
             p.referenceCount = 1, p.referenceTrackIds = reference;
         },
         "m4ae", 64},
        {"AMR", codec(KM4FCodecAmr), "samr"},
        {"AMR wide", codec(KM4FCodecAmr, 1), "sawb"},
        {"AMR wide plus", codec(KM4FCodecAmr, 2), "sawp"},
        {"AMR of no kind", codec(KM4FCodecAmr, 3), nullptr},
        {"subpicture", codec(KM4FCodecSubpicture), "mp4s", 0xE0},
        {"AC-3", codec(KM4FCodecAc3), "ac-3"},
        {"AC-3 by its frames", codec(KM4FCodecAc3, 1), "sac3"},
        {"VC-1", [](auto& p) { p.codecId = KM4FCodecVc1, p.vc1 = &vc1; }, "vc-1"},
        {"VC-1 without header", [](auto& p) { p.codecId = KM4FCodecVc1, p.vc1 = &vc1WithoutHeader; }, nullptr},
        {"MPEG audio", codec(KM4FCodecMpegAudio), "mp4a", 107},
        {"Motion JPEG B", codec(KM4FCodecMotionJpeg, 2), "mjpb"},
        {"PCM", codec(KM4FCodecPcm), "twos"},
        {"E-AC-3", [](auto& p) { p.codecId = KM4FCodecEac3, p.eac3 = &eac3; }, "ec-3"},
        {"MPEG-1", codec(KM4FCodecMpeg1Video), "mp4v", 0x6A},
        {"MPEG-2 main", mpeg2(0x48), "mp4v", 97},
        {"MPEG-2 4:2:2", mpeg2(0x85), "mp4v", 101},
        {"MPEG-2 unknown", mpeg2(0x6A), nullptr},
        {"DTS", [](auto& p) { p.codecId = KM4FCodecDts, p.variant = 1, p.dts = &dts; }, "dtsh"},
        {"ALAC", [](auto& p) { p.codecId = KM4FCodecAlac, p.alac = &alac, p.channelCount = 2; }, "alac"},
        {"ALAC 5.1",
         [](auto& p) { p.codecId = KM4FCodecAlac, p.alac = &alac, p.channelCount = 6, p.channelLayout = &layout; },
         "alac"},
        {"timed text", codec(KM4FCodecTimedText), "tx3g"},
        {"unknown", codec(99), nullptr},
    };
    for (const CodecCase& c : cases)
    {
        NewMovie m;
        // Starts from video parameters and adds a decoder configuration for sound, so that one set
        // serves both kinds of codec.
        KM4FTrackParams params = AvcParams(48000);
        params.decoderInfo = Bytes(kAacConfig);
        params.decoderInfoLength = 2;
        c.change(params);
        const uint32_t id = KM4F_AddTrack(m.movie.get(), &params);
        // The movie is new for each case, so a track that was accepted has the id 1, and the count
        // of tracks equals the id: 1, or 0 after a refusal.
        EXPECT_EQ(id, c.fourcc ? 1u : 0u) << c.name;
        EXPECT_EQ(KM4F_GetTrackCount(m.root), id) << c.name; // nothing is left of a failure
        if (!id)
            continue;
        KM4FTrackInfo info;
        ASSERT_EQ(KM4F_GetTrackInfo(m.movie.get(), id, &info), KM4F_Ok) << c.name;
        EXPECT_EQ(info.fourcc, FourCC(c.fourcc)) << c.name;
        EXPECT_EQ(info.objectType, c.objectType) << c.name;
        // What was built can be written and read.
        Write(m.movie, id, "sample", 0, 1);
        // release() gives the movie away, so that its deleter doesn't close it a second time. From
        // here on m.root is no longer valid.
        ASSERT_EQ(KM4F_Close(m.movie.release()), KM4F_Ok) << c.name;
        MoviePtr read = OpenMovie(m.files, "movie");
        ASSERT_TRUE(read) << c.name;
        EXPECT_EQ(KM4F_GetTrackInfo(read.get(), id, &info), KM4F_Ok) << c.name;
        EXPECT_EQ(info.fourcc, FourCC(c.fourcc)) << c.name;
    }
}

TEST(Mp4Tracks, PixelsThatAreNotSquare)
{
    // A visual object layer with pixels of 16:11, behind its sequence header.
    const std::string config = FromHex("000001b0f5 000001b509 00000100 00000120 0090 8400");
    for (const uint32_t flags : {0u, uint32_t{KM4FMovieNoPixelAspect}})
    {
        NewMovie m;
        // Has to be set before the track is added, since the sample entry is built then.
        m.movie->flags = flags;
        KM4FTrackParams params;
        params.codecId = KM4FCodecMpeg4Visual;
        params.width = 720;
        params.height = 576;
        params.timescale = 25;
        params.decoderInfo = Bytes(config);
        params.decoderInfoLength = static_cast<uint32_t>(config.size());
        KM4FTrack* track = KM4F_FindTrack(m.root, KM4F_AddTrack(m.movie.get(), &params));
        ASSERT_TRUE(track);
        // The width is what is shown, in 16.16 fixed point: 720 * 16 / 11 is about 1047.3 pixels.
        // The vertical resolution is raised by the same ratio, from 72 to about 104.7. Both hold
        // with and without the flag, which only decides whether there is a pasp box.
        EXPECT_EQ(track->tkhd->width, static_cast<uint32_t>(720 * 65536.0 * 16 / 11));
        EXPECT_EQ(VisualEntry(track)->verticalResolution, 16u * 0x480000 / 11);
        ASSERT_EQ(VisualEntry(track)->pasp != nullptr, !flags);
        if (!flags)
        {
            EXPECT_EQ(VisualEntry(track)->pasp->hSpacing, 16u);
        }
    }
}

} // namespace
