// Files that the codec library's muxers wrote, compared with what its prober says of them; and the other way round.
#include "Mp4/KM4FMetadata.h"
#include "Mp4/MovieTools.h"
#include "Support/Tools.h"

#include <zlib.h>

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <sstream>

namespace
{

// One line of the prober's packet list. Times are in seconds, and the hash is the text that Hash
// also makes.
struct Packet
{
    double presentation = 0;
    double decoding = 0;
    uint32_t size = 0;
    bool isKey = false;
    std::string hash;
};

// The packets of each stream, by the stream's ID, or its place where the file has no IDs.
std::map<uint32_t, std::vector<Packet>> Probe(const std::string& file)
{
    std::map<std::string, uint32_t> ids;
    // Kept under the prober's stream index, since the IDs are sure to be known only when the last
    // line has been read.
    std::vector<std::pair<std::string, Packet>> packets;
    // Collects the lines of a section until its closing line comes. It is not cleared in between,
    // so a value stays until the next section brings the same key.
    std::map<std::string, std::string> fields;
    std::istringstream lines(RunTool("ffprobe -v error -show_data_hash adler32 -of default -show_entries "
                                     "stream=index,id:packet=stream_index,pts_time,dts_time,size,flags,data_hash '" +
                                     file + "'"));
    for (std::string line; std::getline(lines, line);)
    {
        if (line == "[/STREAM]")
        {
            const std::string& id = fields["id"];
            // IDs are printed like "0x1", hence the base 0, which goes by the prefix. Without an
            // ID, index 0 becomes 1.
            ids[fields["index"]] =
                static_cast<uint32_t>(id == "N/A" ? std::stoul(fields["index"]) + 1 : std::stoul(id, nullptr, 0));
        }
        else if (line == "[/PACKET]")
            packets.push_back(
                {fields["stream_index"],
                 {std::atof(fields["pts_time"].c_str()), std::atof(fields["dts_time"].c_str()),
                  static_cast<uint32_t>(std::stoul(fields["size"])), fields["flags"][0] == 'K', fields["data_hash"]}});
        else if (const size_t equals = line.find('='); equals != std::string::npos)
            fields[line.substr(0, equals)] = line.substr(equals + 1);
    }
    std::map<uint32_t, std::vector<Packet>> streams;
    for (const auto& [index, packet] : packets)
        streams[ids[index]].push_back(packet);
    return streams;
}

// Writes the checksum as the prober does, with eight digits and leading zeros, so the two can be
// compared as text. The inner call gives the starting value of the sum.
std::string Hash(const std::string& data)
{
    char text[32];
    const uLong sum = adler32(adler32(0, nullptr, 0), Bytes(data), static_cast<uInt>(data.size()));
    std::snprintf(text, sizeof text, "adler32:%08lx", sum);
    return text;
}

// Makes the clip anew in a folder of the fixture before each test. The tests derive their files
// from it with Make, and then hold what the library reads against what the prober says.
class Mp4ForeignFiles : public testing::Test
{
protected:
    std::string Path(const std::string& name) const { return m_folder.Path(name); }

    // Twelve seconds of small pictures with reordering, and two tracks of sound.
    void SetUp() override
    {
        // 300 pictures with a key picture at least once a second. The splitting tests need these,
        // as parts have to start on key pictures.
        m_folder.Make("clip.mkv", "-f lavfi -i testsrc2=size=64x48:rate=25:duration=12 "
                                  "-f lavfi -i sine=frequency=440:duration=12:sample_rate=48000 "
                                  "-f lavfi -i sine=frequency=880:duration=12:sample_rate=44100 -map 0 -map 1 -map 2 "
                                  "-c:v libx264 -preset veryfast -g 25 -bf 2 -pix_fmt yuv420p -c:a aac -b:a 32k");
    }
    // Returns an empty pointer if the file can't be opened, so callers check that before they use
    // it.
    MoviePtr Open(const std::string& name, uint32_t mode = KM4FOpenRead) const
    {
        KM4FOpenParams params;
        const std::string path = Path(name);
        params.path = path.c_str();
        KM4FMovie* movie = nullptr;
        KM4F_Open(&movie, &params, mode);
        return MoviePtr(movie);
    }

    MediaFolder m_folder;
};

struct ForeignCase
{
    const char* name; // of the file
    const char* arguments;
    // How many streams the arguments select: all three, unless single ones are mapped.
    uint32_t tracks = 3;
};

// The first seven hold the same streams, copied into different layouts: header at the end or in
// front, in fragments, with negative offsets, as QuickTime. The other three encode anew, to bring
// in further codecs and AVI.
const ForeignCase kForeign[] = {
    {"plain.mp4", "-map 0 -c copy"},
    {"front.mp4", "-map 0 -c copy -movflags +faststart"},
    {"fragments.mp4", "-map 0 -c copy -movflags frag_keyframe+empty_moov"},
    {"moof.mp4", "-map 0 -c copy -movflags frag_keyframe+empty_moov+default_base_moof"},
    {"header.mp4", "-map 0 -c copy -movflags frag_keyframe"},
    {"negative.mp4", "-map 0 -c copy -movflags negative_cts_offsets"},
    {"movie.mov", "-map 0 -c copy"},
    {"visual.mp4", "-map 0:0 -map 0:1 -c:v mpeg4 -bf 1 -c:a ac3", 2},
    {"hevc.mp4", "-map 0:0 -map 0:1 -c:v libx265 -preset ultrafast -x265-params log-level=error -c:a alac", 2},
    {"movie.avi", "-map 0:0 -map 0:1 -c:v mpeg4 -c:a libmp3lame", 2},
};

TEST_F(Mp4ForeignFiles, HoldTheSamplesThatTheProberSees)
{
    for (const ForeignCase& c : kForeign)
    {
        m_folder.Make(c.name, "-i '" + Path("clip.mkv") + "' " + c.arguments);
        MoviePtr movie = Open(c.name);
        ASSERT_TRUE(movie) << c.name;
        const auto streams = Probe(Path(c.name));
        ASSERT_EQ(streams.size(), c.tracks) << c.name;
        EXPECT_EQ(KM4F_GetTrackCount(movie->root.get()), c.tracks) << c.name;
        const bool isAvi = movie->kind == KM4FFileAvi;
        uint32_t index = 0;
        // The map is sorted by ID, and the index counts along with it. So the tracks must stand in
        // the file in the order of their IDs.
        for (const auto& [id, packets] : streams)
        {
            KM4FTrack* track = KM4F_GetTrackByIndex(movie->root.get(), index++);
            const uint32_t timescale = MediaHeader(track)->timescale;
            auto samples = ReadAll(movie.get(), track->tkhd->trackId);
            // In AVI files an empty chunk says that the last picture stays; the prober passes over it.
            std::erase_if(samples, [](const ReadBack& sample) { return sample.data.empty(); });
            // Must stop the test, as the loop below uses one index for both lists.
            ASSERT_EQ(samples.size(), packets.size()) << c.name << " " << id;
            // The sum of the durations so far, which is the decoding time of a sample counted from
            // the first.
            uint64_t time = 0;
            for (size_t i = 0; i < samples.size(); ++i)
            {
                const KM4FReadSample& sample = samples[i].sample;
                ASSERT_EQ(Hash(samples[i].data), packets[i].hash) << c.name << " " << id << " " << i;
                EXPECT_EQ(sample.isSync != 0, packets[i].isKey) << c.name << " " << id << " " << i;
                if (!isAvi)
                {
                    // Both sides are taken relative to the first packet, since the prober may let
                    // a stream start at another time than zero. It prints six decimals, so two
                    // rounded times can be off by 1e-6 together, and the four below by 2e-6.
                    EXPECT_NEAR(static_cast<double>(time) / timescale, packets[i].decoding - packets[0].decoding, 2e-6);
                    EXPECT_NEAR((static_cast<double>(sample.compositionOffset) - samples[0].sample.compositionOffset) /
                                    timescale,
                                packets[i].presentation - packets[i].decoding -
                                    (packets[0].presentation - packets[0].decoding),
                                3e-6)
                        << c.name << " " << id << " " << i;
                }
                time += sample.duration;
            }
        }
        const double duration = std::atof(
            RunTool("ffprobe -v error -show_entries format=duration -of csv=p=0 '" + Path(c.name) + "'").c_str());
        // This duration counts in the timescale of the movie, not in that of a track.
        const KM4FMovieHeader& header = *movie->root->moov->mvhd;
        EXPECT_NEAR(static_cast<double>(header.duration) / header.timescale, duration, 0.09) << c.name;
    }
}

TEST_F(Mp4ForeignFiles, MetadataAndChapters)
{
    m_folder.Write(L"chapters",
                   ";FFMETADATA1\ntitle=A title\n[CHAPTER]\nTIMEBASE=1/1000\nSTART=0\nEND=5000\ntitle=One\n"
                   "[CHAPTER]\nTIMEBASE=1/1000\nSTART=5000\nEND=12000\ntitle=Two\n");
    // Takes the sound and pictures from the clip, but title and chapters from the text file, which
    // is input 1.
    m_folder.Make("chapters.mp4",
                  "-i '" + Path("clip.mkv") + "' -i '" + Path("chapters") + "' -map_metadata 1 -map 0 -c copy");
    MoviePtr movie = Open("chapters.mp4");
    ASSERT_TRUE(movie);
    const KM4FMetadataItem* title = FindMetadataItem(movie.get(), "\xA9nam", KM4FMetadataItunes, nullptr);
    ASSERT_TRUE(title);
    EXPECT_EQ(std::string(title->values[0].bytes.begin(), title->values[0].bytes.end()), "A title");
    KM4FChapter chapter;
    // Chapters count from 0, so this is the second one.
    ASSERT_EQ(GetChapter(movie.get(), 1, &chapter), KM4F_Ok);
    EXPECT_EQ(chapter.title, "Two");
    // 5 seconds in steps of 100 nanoseconds.
    EXPECT_EQ(chapter.startTime, 50000000u);
}

TEST_F(Mp4ForeignFiles, AsfHeader)
{
    m_folder.Make("movie.wmv", "-i '" + Path("clip.mkv") + "' -map 0:0 -map 0:1 -c:v wmv2 -c:a wmav2");
    MoviePtr movie = Open("movie.wmv", KM4FOpenScan);
    ASSERT_TRUE(movie);
    KM4FTrackInfo info;
    ASSERT_EQ(KM4F_GetTrackInfo(movie.get(), 1, &info), KM4F_Ok);
    // For video this is the four letters of the codec and the first word is the width. For sound
    // below it is the format number of the WAVE header, with the sample rate in the first word.
    EXPECT_EQ(info.fourcc, FourCC("WMV2"));
    EXPECT_EQ(info.codecWords[0], 64u);
    ASSERT_EQ(KM4F_GetTrackInfo(movie.get(), 2, &info), KM4F_Ok);
    EXPECT_EQ(info.fourcc, 0x161u);
    EXPECT_EQ(info.codecWords[0], 48000u);
    // In milliseconds. Sound comes in whole blocks, so it doesn't end exactly at 12 seconds.
    EXPECT_NEAR(info.duration, 12000, 100);
}

// The parts of a file by size or time.
std::vector<std::string> SplitFile(const std::string& source, uint32_t mode, uint64_t limit)
{
    // What the naming function has to remember between calls. It gets here through the user
    // pointer, as a plain function pointer can't capture anything.
    struct Job
    {
        std::string folder;
        std::string name;
        std::vector<std::string> parts;
    } job{source + " part", "", {}};
    const auto name = [](void* buffer, uint32_t* size, void* user) {
        Job& run = *static_cast<Job*>(user);
        // The second call for a part, with a buffer of the size that the first one asked for. Only
        // now does the part count, so the number in the name can't change between the two calls.
        if (buffer)
        {
            std::memcpy(buffer, run.name.c_str(), run.name.size() + 1);
            run.parts.push_back(run.name);
            return 1;
        }
        // The parts of "source.mp4" are "source.mp4 part0.mp4", "source.mp4 part1.mp4" and so on.
        // The size includes the closing zero, which the copy above takes along.
        run.name = run.folder + std::to_string(run.parts.size()) + ".mp4";
        *size = static_cast<uint32_t>(run.name.size() + 1);
        return 1;
    };
    EXPECT_EQ(KM4F_Remux(source.c_str(), name, nullptr, mode, &limit, 1, 0, 1, nullptr, &job), KM4F_Ok) << source;
    return job.parts;
}

// Decodes the sound of the whole file and of its parts, and puts the parts together again. For
// codecs that decode without a memory of earlier packets the result must be the same to the last
// byte.
TEST_F(Mp4ForeignFiles, PartsHaveEverySound)
{
    struct Case
    {
        const char* name;
        const char* codec;
        std::optional<double> missing = {}; // bytes, where decoders begin anew in every part; else none may differ
        const char* entry = nullptr;        // in the place of "sowt"; the codec libraries don't know it yet
    };
    const auto rename = [](const std::string& file, const std::string& from, const std::string& to) {
        std::string bytes = ReadBytes(file);
        // Looks behind "stsd", so that the sample entry is changed and not the same letters
        // elsewhere. Four bytes replace four, so all offsets in the file stay right.
        bytes.replace(bytes.find(from, bytes.find("stsd")), 4, to);
        std::ofstream(file, std::ios::binary) << bytes;
    };
    // Newer versions of the tool lose the end of sound that begins late: it begins at once, with the same samples.
    const auto takeBackDelay = [](const std::string& file) {
        // A media time of -1, which marks an empty edit, and a rate of 1.0. The length has to be
        // given because the text has zeros in it.
        const std::string emptyEdit("\xFF\xFF\xFF\xFF\0\1\0\0", 8); // behind its length
        std::string bytes = ReadBytes(file);
        // Stops at "mdat", so that sample data which looks the same stays as it is. The loop also
        // ends when nothing is found, as npos is not less than any position.
        for (size_t at = 0; (at = bytes.find(emptyEdit, at)) < bytes.find("mdat"); ++at)
            bytes.replace(at - 4, 4, 4, '\0');
        std::ofstream(file, std::ios::binary) << bytes;
    };
    for (const Case& c :
         {Case{"sowt.mov", "pcm_s16le"}, Case{"ipcm.mov", "pcm_s16le", {}, "ipcm"}, Case{"in24.mov", "pcm_s24le"},
          Case{"lpcm.mov", "pcm_s16le -ar 96000"}, Case{"raw.mov", "pcm_u8"}, Case{"alac.mp4", "alac"},
          Case{"vorbis.mp4", "libvorbis -ar 44100"},
          Case{"fragments.mov", "pcm_s16le -movflags frag_keyframe+empty_moov"},
          Case{"delayed.mov", "pcm_s16le -movflags frag_keyframe+delay_moov"}, Case{"mp3.mov", "libmp3lame", 8000},
          Case{"opus.mp4", "libopus", 8}})
    {
        m_folder.Make(c.name, "-i '" + Path("clip.mkv") + "' -map 0:0 -map 0:1 -c:v copy -c:a " + c.codec);
        // Has to come before the renaming, because the decoder doesn't know the new entry.
        const std::string whole = DecodeSound(Path(c.name), "s32le");
        std::string joined;
        if (c.entry)
            rename(Path(c.name), "sowt", c.entry);
        // Two parts of 4100 ms would reach only 8.2 of the 12 seconds, so there must be a third.
        const auto parts = SplitFile(Path(c.name), KM4FSplitByTime, 4100);
        EXPECT_EQ(parts.size(), 3u);
        for (const std::string& part : parts)
        {
            // The parts carry the entry of their source, and each needs the old name back before
            // it can be decoded.
            if (c.entry)
                rename(part, c.entry, "sowt");
            takeBackDelay(part);
            joined += DecodeSound(part, "s32le");
        }
        // Without a value in "missing" the tolerance is 0, so even the sizes must agree exactly.
        // Sound is decoded to four bytes a sample, so the 8 for Opus are two samples.
        EXPECT_NEAR(static_cast<double>(joined.size()), static_cast<double>(whole.size()), c.missing.value_or(0))
            << c.name;
        EXPECT_TRUE(c.missing || joined == whole) << c.name;
    }
}

// A live stream that was saved from its middle, once with a segment that is missing.
TEST_F(Mp4ForeignFiles, PartsOfALiveStreamStayInStep)
{
    // Not a folder but the start of the file names: "live init", "live 0", "live 1" and so on.
    const std::string folder = Path("live ");
    m_folder.Make("live.m3u8", "-i '" + Path("clip.mkv") +
                                   "' -map 0:0 -map 0:1 -c copy -f hls -hls_time 2"
                                   " -hls_segment_type fmp4 -hls_playlist_type vod -hls_fmp4_init_filename 'live init'"
                                   " -hls_segment_filename '" +
                                   folder + "%d'");
    // Twelve seconds make six segments, 0 to 5. The first list begins in the middle, the second
    // lacks segment 3, so the times jump there.
    for (const std::vector<int>& segments : {std::vector{2, 3, 4}, {1, 2, 4, 5}})
    {
        // The header must come first, since the segments hold only fragments that refer to its
        // tracks.
        std::string film = ReadBytes(folder + "init");
        for (const int segment : segments)
            film += ReadBytes(folder + std::to_string(segment));
        std::ofstream(Path("live.mp4"), std::ios::binary) << film;
        const auto source = Probe(Path("live.mp4"));
        // How many packets of each track earlier parts have used up. It lives outside the loop
        // because a part goes on where the last one stopped.
        std::map<uint32_t, size_t> done;
        for (const std::string& file : SplitFile(Path("live.mp4"), KM4FSplitByTime, 2500))
        {
            // How far each packet moved from the source to the part, over all tracks. A part may
            // start at a time of its own, but everything in it must move by the same amount, or
            // sound and picture drift apart. About a millisecond is left for rounding.
            std::vector<double> shifts;
            for (const auto& [id, packets] : Probe(file))
                for (const Packet& packet : packets)
                {
                    const Packet& original = source.at(id).at(done[id]++);
                    ASSERT_EQ(packet.hash, original.hash);
                    shifts.push_back(original.presentation - packet.presentation);
                }
            EXPECT_NEAR(std::ranges::min(shifts), std::ranges::max(shifts), 0.0011) << file;
        }
        // Finds packets that fell out at the end, which the comparison above can't notice.
        for (const auto& [id, packets] : source)
            EXPECT_EQ(done[id], packets.size());
    }
}

// What the splitter writes, as others see it.
TEST_F(Mp4ForeignFiles, PartsPlayEverywhere)
{
    m_folder.Make("source.mp4", "-i '" + Path("clip.mkv") + "' -map 0 -c copy");
    const auto source = Probe(Path("source.mp4"));
    struct Case
    {
        uint32_t mode;
        uint64_t limit;
    };
    // Parts of two fifths of the file size: two of them hold four fifths at most, so at least
    // three are needed.
    for (const Case& c :
         {Case{KM4FSplitByTime, 4100}, Case{KM4FSplitBySize, std::filesystem::file_size(Path("source.mp4")) * 2 / 5}})
    {
        const auto parts = SplitFile(Path("source.mp4"), c.mode, c.limit);
        EXPECT_GE(parts.size(), 3u);
        std::map<uint32_t, size_t> done;
        for (const std::string& file : parts)
        {
            // Decodes the whole part and throws the result away. The text must be empty, so even a
            // warning fails the test.
            EXPECT_EQ(RunTool("ffmpeg -v warning -i '" + file + "' -f null -"), "");
            const auto part = Probe(file);
            ASSERT_EQ(part.size(), source.size());
            double first = 0;
            for (const auto& [id, packets] : part)
            {
                // Each track of a part must begin with a packet that can be decoded without the
                // ones before it.
                EXPECT_TRUE(packets[0].isKey);
                for (size_t i = 0; i < packets.size(); ++i)
                {
                    const Packet& original = source.at(id).at(done[id] + i);
                    ASSERT_EQ(packets[i].hash, original.hash) << file << " " << id << " " << i;
                    const double shift = original.presentation - packets[i].presentation;
                    // The map hands out track 1 first, so its first packet sets the shift that all
                    // packets of the part, in every track, are measured against.
                    if (id == 1 && !i)
                        first = shift;
                    EXPECT_NEAR(shift, first, 0.00055) << file << " " << id << " " << i;
                }
                // Added after the loop, as the loop itself looks up done[id] + i.
                done[id] += packets.size();
            }
        }
        for (const auto& [id, packets] : source)
            EXPECT_EQ(done[id], packets.size());
    }
}

} // namespace
