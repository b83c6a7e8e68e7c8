/*
 * Builds movies in memory, alters their bytes where a case needs damage or foreign boxes, then
 * opens them again and compares box order, samples, metadata and error codes. Each test has its
 * own MemoryFiles, declared ahead of the movies that use it, so that a movie is closed before the
 * strings under it go away. The tests that swap or extend the header start from a movie written
 * without a reserve: its moov is the last box, so it can change length without moving the sample
 * bytes that its offsets refer to.
 */
#include "Mp4/KM4FMetadata.h"
#include "Mp4/MovieTools.h"

#include <zlib.h>

#include <gtest/gtest.h>

namespace
{

// The types and sizes of the boxes of a file, in order: "ftyp 24, moov 700".
std::string Layout(const std::string& file)
{
    // Only the types are put in the result, as in "ftyp mdat moov"; the sizes serve to find the
    // next box. Fewer than 8 bytes left at the end are passed over in silence.
    std::string layout;
    for (size_t at = 0; at + 8 <= file.size();)
    {
        uint64_t size = LoadBE(Bytes(file) + at, 4);
        layout += (layout.empty() ? "" : " ") + file.substr(at + 4, 4);
        // A 32-bit size of 1 means that the real size follows the type as 64 bits.
        if (size == 1)
            size = LoadBE(Bytes(file) + at + 8, 8);
        // A size below 8 would not even cover the box's own header, and a size of 0 would keep the
        // loop in place for ever. Subtracting on the right avoids the overflow that at + size
        // could have with a 64-bit size.
        if (size < 8 || size > file.size() - at)
            return layout + " broken";
        at += size;
    }
    return layout;
}

// Writes one sound track and returns the bytes that the boxes take besides the ftyp, which the
// reserve test uses as the exact size of the header. The samples are runs of one letter, 10, 11 or
// 12 bytes long, so a search for a box type cannot hit sample data by chance.
uint32_t WriteSoundMovie(MemoryFiles& files, const char* name, uint32_t reserve, uint32_t flags = 0,
                         unsigned samples = 40)
{
    KM4FOpenParams params = NewMovieParams(files, name);
    params.reserveSize = reserve;
    params.flags = flags;
    MoviePtr movie = CreateMovie(params);
    const KM4FTrackParams audio = AacParams();
    const uint32_t track = KM4F_AddTrack(movie.get(), &audio);
    for (unsigned i = 0; i < samples; ++i)
        Write(movie, track, std::string(10 + i % 3, static_cast<char>('a' + i % 26)), i * 1024, 1024);
    EXPECT_EQ(KM4F_Finalize(movie.get()), KM4F_Ok);
    // A movie can be finalized once; the second call has to be turned down without spoiling the
    // close that follows.
    EXPECT_EQ(KM4F_Finalize(movie.get()), KM4F_WrongState);
    KM4FMovieSize size;
    KM4F_GetMovieSize(movie.get(), &size, KM4FSizeOfBoxes);
    // The pointer is released first, since MovieCloser would otherwise close the movie a second
    // time, and would drop the result that is checked here.
    EXPECT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    return size.boxesSize - size.fileTypeSize;
}

// The first movie has no reserve and serves to measure the header. The cases then try reserves
// around that size.
TEST(Mp4Movie, TheHeaderTakesTheReserveWhenItFits)
{
    MemoryFiles files;
    const uint32_t header = WriteSoundMovie(files, "plain", 0);
    EXPECT_EQ(Layout(files["plain"]), "ftyp mdat moov");
    struct Case
    {
        uint32_t reserve;
        const char* layout;
    };
    // What is left of the reserve must be nothing or enough for a free box, which takes at least 8
    // bytes. With 8 to spare an empty free box fills the gap; with 3 to spare, or 1 too few, the
    // whole reserve becomes a free box and the header goes to the end.
    for (const Case& c : {Case{header, "ftyp moov mdat"}, Case{header + 8, "ftyp moov free mdat"},
                          Case{header + 3, "ftyp free mdat moov"}, Case{header - 1, "ftyp free mdat moov"}})
    {
        WriteSoundMovie(files, "movie", c.reserve);
        EXPECT_EQ(Layout(files["movie"]), c.layout) << c.reserve - header;
        EXPECT_EQ(ReadAll(OpenMovie(files, "movie").get(), 1).size(), 40u);
    }
    WriteSoundMovie(files, "empty", header + 100, 0, 0); // without samples nothing follows the header
    EXPECT_EQ(Layout(files["empty"]), "ftyp moov free");
}

// Asks for the PSP profile and the kdrm box together, then checks that the profile box, the
// track's user metadata and the flags come back from the file.
TEST(Mp4Movie, MovieForThePsp)
{
    MemoryFiles files;
    WriteSoundMovie(files, "movie", 0, KM4FMoviePsp | KM4FMovieKdrm);
    EXPECT_EQ(Layout(files["movie"]), "ftyp uuid free mdat moov"); // room for 148 bytes
    MoviePtr movie = OpenMovie(files, "movie");
    const KM4FPspProfile& profile = *movie->root->prof;
    ASSERT_EQ(profile.audio.size(), 1u);
    EXPECT_EQ(profile.audio[0].codecWord, 2 * 256u);
    EXPECT_EQ(profile.audio[0].flagWord, 2u);
    KM4FTrack* track = KM4F_FindTrack(movie->root.get(), 1);
    EXPECT_EQ(track->usmt->mtdt->entries.at(0).type, 10u);
    KM4FMovieInfo info;
    KM4F_GetMovieInfo(movie.get(), &info);
    EXPECT_EQ(info.flags, KM4FMovieKdrm); // the brand is not the PSP's
}

TEST(Mp4Movie, WhatIsNoMovieIsRefused)
{
    MemoryFiles files;
    files["wave"] = "RIFF" + Little(4, 4) + "WAVE";
    files["text"] = "Some text that is long enough to hold a header.";
    files["nothing"] = "";
    files["no header"] = Box("ftyp", "isom" + Big(0, 4)) + Box("mdat", "data");
    // OpenMovie overwrites this on success too, so a value from an earlier case cannot make a
    // later one pass.
    KM4FError result = KM4F_Ok;
    for (const char* name : {"wave", "text", "nothing"})
        for (const uint32_t mode : {KM4FOpenRead, KM4FOpenScan, KM4FOpenUpdate})
        {
            EXPECT_FALSE(OpenMovie(files, name, mode, &result));
            EXPECT_EQ(result, KM4F_Unsupported) << name;
        }
    // The ftyp makes this one a movie, so the complaint is about the absent moov and not about the
    // format.
    EXPECT_FALSE(OpenMovie(files, "no header", KM4FOpenRead, &result));
    EXPECT_EQ(result, KM4F_Missing);
    // A failed open gives the caller no movie to close, so the library itself has to close the
    // handle it opened.
    EXPECT_EQ(files.open, 0);
}

// Boxes beside the moov, damaged tracks in it, and a second header that is not looked at.
TEST(Mp4Movie, KeepsWhatIsSoundInADamagedFile)
{
    MemoryFiles files;
    WriteSoundMovie(files, "movie", 0);
    std::string file = files["movie"];
    // The type stands behind the 4-byte size, so the box starts 4 bytes ahead of the match.
    const size_t moov = file.find("moov") - 4;
    std::string content = file.substr(moov + 8);
    // A version 0 mvhd has 100 bytes behind its 8-byte header, and it is the first box in the
    // moov.
    const std::string mvhd = content.substr(0, 108);
    // The tkhd holds 5 bytes, far too few for its fields, so this track has to be dropped while
    // the sound track after it is kept.
    const std::string damaged = Box("trak", Box("tkhd", "short"));
    const std::string title = Box("udta", Box("\xA9nam", "late") + Box("\xA9nam", "later"));
    // The three bytes "cut" at the end of the moov are too short for a box header. The titles
    // after the moov count, but the one ahead of it must not appear among the values.
    files["damaged"] = file.substr(0, moov) + Box("udta", Box("\xA9nam", "early")) +
                       Box("moov", mvhd + damaged + mvhd + content.substr(108) + "cut") + title;
    MoviePtr movie = OpenMovie(files, "damaged");
    ASSERT_TRUE(movie);
    EXPECT_EQ(KM4F_GetTrackCount(movie->root.get()), 1u);
    // The key is in capitals while the file has small letters, so the search has to ignore case
    // here.
    const KM4FMetadataItem* item = FindMetadataItem(movie.get(), "\xA9NAM", KM4FMetadataQuickTime, nullptr);
    ASSERT_TRUE(item);
    ASSERT_EQ(item->values.size(), 2u); // one item for both
    EXPECT_EQ(std::string(item->values[0].bytes.begin(), item->values[0].bytes.end()), "late");
}

TEST(Mp4Movie, CompressedHeader)
{
    MemoryFiles files;
    WriteSoundMovie(files, "movie", 0);
    const std::string file = files["movie"];
    const size_t moov = file.find("moov") - 4;
    // Packs a whole moov box into a moov with a cmov inside. The size is passed separately so that
    // a case can claim a wrong one. The lambda hides zlib's function of the same name, hence the
    // leading colons in the call.
    const auto compress = [&](const std::string& header, uint32_t size) {
        // On entry this is the room in the buffer, on return the bytes really used; the resize
        // below cuts off the rest.
        uLongf length = compressBound(header.size());
        std::string packed(length, '\0');
        ::compress(reinterpret_cast<Bytef*>(packed.data()), &length, Bytes(header), header.size());
        packed.resize(length);
        return Box("moov", Box("cmov", Box("dcom", "zlib") + Box("cmvd", Big(size, 4) + packed)));
    };
    const std::string header = file.substr(moov);
    const std::string packed = compress(header, static_cast<uint32_t>(header.size()));
    struct Case
    {
        const char* name;
        std::string moov;
        KM4FError result;
    };
    std::string other = packed;
    // The dcom comes before the packed bytes, so the first match is the method. The new name is as
    // long as the old one, which keeps the sizes of the boxes around it right.
    other.replace(other.find("zlib"), 4, "lzma");
    // "huge" claims far more than the data unpacks to, "short" claims only 100 bytes. "nested"
    // unpacks properly, but to another packed header, which is not followed any further.
    for (const Case& c : {Case{"good", packed, KM4F_Ok}, Case{"method", other, KM4F_UnknownCompression},
                          Case{"huge", compress(header, 0xF0000000), KM4F_BadCompression},
                          Case{"short", compress(header, 100), KM4F_BadCompression},
                          Case{"nested", compress(packed, static_cast<uint32_t>(packed.size())), KM4F_Malformed}})
    {
        files["packed"] = file.substr(0, moov) + c.moov;
        KM4FError result = KM4F_Ok;
        MoviePtr movie = OpenMovie(files, "packed", KM4FOpenRead, &result);
        EXPECT_EQ(result, c.result) << c.name;
        if (movie)
        {
            EXPECT_EQ(ReadAll(movie.get(), 1).size(), 40u);
        }
    }
}

TEST(Mp4Movie, UpdateAddsSamplesAndKeepsTheOthers)
{
    MemoryFiles files;
    WriteClip(files, "movie", 2);
    // The movie opened here lives until the end of the statement, so the file is closed again
    // before it is opened for update.
    const auto before = ReadAll(OpenMovie(files, "movie").get(), 1);
    const auto soundBefore = ReadAll(OpenMovie(files, "movie").get(), 2);
    MoviePtr movie = OpenMovie(files, "movie", KM4FOpenUpdate);
    ASSERT_TRUE(movie);
    const KM4FTrackParams more = AacParams(44100);
    const uint32_t added = KM4F_AddTrack(movie.get(), &more);
    EXPECT_EQ(added, 3u);
    EXPECT_EQ(Write(movie, added, "new", 0, 1024), KM4F_Ok);
    // Two seconds hold 50 pictures of 512 units, numbered 0 to 49, so this one starts just where
    // the last one ends.
    EXPECT_EQ(Write(movie, 1, "one more picture", 50 * 512, 512), KM4F_Ok);
    AddChapter(movie.get(), 10000000, "Chapter");
    ASSERT_EQ(KM4F_Close(movie.release()), KM4F_Ok);
    // The new samples go into an mdat of their own in place of the old moov, and the first mdat
    // stays where it was.
    EXPECT_EQ(Layout(files["movie"]), "ftyp mdat mdat moov"); // over the old header

    movie = OpenMovie(files, "movie");
    ASSERT_TRUE(movie);
    const auto pictures = ReadAll(movie.get(), 1);
    ASSERT_EQ(pictures.size(), before.size() + 1);
    for (size_t i = 0; i < before.size(); ++i)
    {
        EXPECT_EQ(pictures[i].data, before[i].data);
        EXPECT_EQ(pictures[i].sample.time, before[i].sample.time);
        EXPECT_EQ(pictures[i].sample.compositionOffset, before[i].sample.compositionOffset);
    }
    EXPECT_EQ(pictures.back().data, "one more picture");
    // The distance to the first picture is compared, 25600 units, so the check does not depend on
    // where the track starts.
    EXPECT_EQ(pictures.back().sample.time - pictures[0].sample.time, 50 * 512u);
    EXPECT_EQ(ReadAll(movie.get(), 2).size(), soundBefore.size());
    EXPECT_EQ(ReadAll(movie.get(), 3).at(0).data, "new");
    KM4FChapter chapter;
    EXPECT_EQ(GetChapter(movie.get(), 0, &chapter), KM4F_Ok);
    EXPECT_EQ(chapter.title, "Chapter");
}

// A track whose data reference is of a type other than "url " can't be carried over. The open has
// to fail before it writes anything.
TEST(Mp4Movie, WhatCannotBeWrittenAgainIsNotOpenedForUpdate)
{
    MemoryFiles files;
    WriteSoundMovie(files, "movie", 0);
    // A reference into the map, so the comparison at the end sees whatever the open may have done
    // to the file.
    std::string& file = files["movie"];
    file.replace(file.find("url "), 4, "alis");
    const std::string before = file;
    KM4FError result = KM4F_Ok;
    EXPECT_FALSE(OpenMovie(files, "movie", KM4FOpenUpdate, &result));
    EXPECT_EQ(result, KM4F_Missing);
    EXPECT_EQ(file, before);
}

TEST(Mp4Movie, AFullDiskIsReported)
{
    // The limits let the writing fail at different stages. Whichever call meets the failure first,
    // one of them has to report it.
    for (const uint64_t room : {0, 100, 700})
    {
        MemoryFiles files;
        files.room = room;
        const KM4FOpenParams params = NewMovieParams(files, "movie");
        KM4FMovie* movie = nullptr;
        KM4FError result = KM4F_Open(&movie, &params, KM4FOpenCreate);
        if (!result)
        {
            const KM4FTrackParams audio = AacParams();
            const uint32_t track = KM4F_AddTrack(movie, &audio);
            const std::string data(80, 'x');
            const KM4FWriteSample sample{data.data(), 80, 0, 1024, 0, 1};
            result = KM4F_WriteSample(movie, track, &sample);
            // Closed even after a failed write, because the handle must be freed. Its result
            // counts only if the write went well, as when the space runs out while the header is
            // written.
            const KM4FError closed = KM4F_Close(movie);
            result = result ? result : closed;
        }
        EXPECT_EQ(result, KM4F_IoError) << room;
        EXPECT_EQ(files.open, 0);
    }
}

TEST(Mp4Movie, MetadataOfEveryKind)
{
    // The value comes after two 4-byte fields. As a C string it ends at its first zero byte.
    const auto data = [](const char* value) { return Box("data", Big(1, 4) + Big(0, 4) + value); };
    // A "----" item is named by its mean and name boxes. The lookup below uses the name alone, and
    // an item with another mean is left out.
    const std::string freeform = Box("mean", Big(0, 4) + "com.apple.iTunes") + Box("name", Big(0, 4) + "MOOD");
    const std::string foreign = Box("mean", Big(0, 4) + "org.other") + Box("name", Big(0, 4) + "NO");
    const std::string list = Box("meta", Big(0, 4) + Box("ilst", Box("\xA9nam", data("Title") + data("Second")) +
                                                                     Box("----", freeform + data("happy")) +
                                                                     Box("----", foreign + data("x"))));
    // Keys have a 1-byte length and values a 4-byte one. The covr beside the meta holds the bare
    // picture.
    const std::string tags =
        Box("tags", Box("meta", Big(1, 4) + Big(7, 2) + "\3key" + Big(1, 2) + Big(5, 4) + "value") +
                        Box("covr", "\x89PNG picture"));
    const std::string udta =
        Box("udta", list + tags + Box("titl", Big(0, 4) + "3gpp") +
                        Box("chpl", Big(0, 5) + Big(2, 4) + Big(0, 4) + "\3One" + Big(500, 4) + "\3Two") +
                        Box("kdrm", Big(5, 4) + "abc"));
    // The items of this ilst are named by a number counted from 1, not by four letters. They are
    // put together by hand because Box takes its type as a C string, which would end at the first
    // zero byte of the number. The sizes add up from the inside: the data box has 8 + 7 = 15
    // bytes, its item 8 + 15 = 23.
    const std::string keys = Box("hdlr", Big(0, 8) + "mdta" + Big(0, 12)) +
                             Box("keys", Big(0, 4) + Big(1, 4) + Big(13, 4) + "mdtamodel") +
                             Box("ilst", Big(23, 4) + Big(1, 4) + Big(15, 4) + "data" + Big(1, 8).substr(1) +
                                             Big(0, 0) + Big(24, 4) + Big(9, 4) + data("")); // a key that is not there
    MemoryFiles files;
    WriteSoundMovie(files, "movie", 0);
    std::string file = files["movie"];
    const size_t moov = file.find("moov") - 4;
    files["movie"] = file.substr(0, moov) + Box("moov", file.substr(moov + 8) + udta + Box("meta", keys));

    // Runs on the file as built and again after a rewrite. A failed ASSERT leaves only this
    // lambda, so the test goes on after it.
    const auto check = [&](bool isRewritten) {
        MoviePtr movie = OpenMovie(files, "movie");
        ASSERT_TRUE(movie);
        // Joins the values of an item with a bar behind each; an item that is not found gives an
        // empty string.
        const auto values = [&](const char* key, uint32_t kind) {
            std::string text;
            if (const KM4FMetadataItem* item = FindMetadataItem(movie.get(), key, kind, nullptr))
                for (const KM4FMetadataValue& value : item->values)
                    text.append(value.bytes.begin(), value.bytes.end()) += '|';
            return text;
        };
        EXPECT_EQ(values("\xA9nam", KM4FMetadataItunes), "Title|Second|");
        EXPECT_EQ(values("MOOD", KM4FMetadataItunes), "happy|");
        EXPECT_EQ(values("NO", KM4FMetadataItunes), "");
        KM4FChapter chapter;
        ASSERT_EQ(GetChapter(movie.get(), 1, &chapter), KM4F_Ok);
        EXPECT_EQ(chapter.title, "Two");
        EXPECT_EQ(chapter.startTime, 500u);
        EXPECT_EQ(GetChapter(movie.get(), 2, &chapter), KM4F_End);
        EXPECT_EQ(movie->root->moov->udta->kdrm->bytes, (std::array<uint8_t, 3>{'a', 'b', 'c'}));
        EXPECT_EQ(movie->root->moov->udta->kdrm->version, isRewritten ? 1u : 5u);
        if (isRewritten)
            return; // the other kinds are not written
        EXPECT_EQ(values("titl", KM4FMetadata3gpp), "3gpp|");
        // The value comes back with a zero byte added, so the expected string needs its length
        // given: 5 letters, the zero and the bar.
        EXPECT_EQ(values("key", KM4FMetadataTags), std::string("value\0|", 7));
        EXPECT_EQ(values("covr", KM4FMetadataTags), "\x89PNG picture|");
        EXPECT_TRUE(FindMetadataItem(movie.get(), "model", KM4FMetadataQuickTime, nullptr));
    };
    check(false);
    // Nothing is changed between open and close, yet the header is written again, from what the
    // library has kept of it.
    ASSERT_EQ(KM4F_Close(OpenMovie(files, "movie", KM4FOpenUpdate).release()), KM4F_Ok);
    check(true);
}

} // namespace
