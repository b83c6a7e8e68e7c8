/*
 * Runs the box functions on payloads held in memory, without a movie around them. A Bench lends a
 * box the movie and the parent record it needs, reads a payload into a record, and writes the
 * record out again for comparison. The main table sends payloads through that circle and also cuts
 * them short at each length; other tests cover refused input, values worked out while reading, and
 * fields rewritten in another form. The last two work one level higher, on the headers that frame
 * boxes.
 */
#include "Mp4/KM4FSchema.h"
#include "Mp4/MovieTools.h"

#include <gtest/gtest.h>

#include <functional>

namespace
{

// One box at a time, in memory.
struct Bench
{
    KM4FMovie movie;
    KM4FAudioSampleEntry audio;
    KM4FSampleTable tables;
    // Some boxes read from or write to the record around them, so this must point to the kind of
    // record that the box expects.
    void* parent = nullptr;

    KM4FError Parse(const KM4FBoxFunctions& box, const std::string& payload, void* record)
    {
        // The movie reads from the payload as long as this object lives. The payload starts at 0
        // without the eight bytes of a box header, so the header passed to the box is made up to
        // match.
        KM4FMemoryRedirect memory(movie, payload.data(), static_cast<uint32_t>(payload.size()));
        movie.fileSize = payload.size();
        KM4FBoxHeader header;
        SetBoxHeader(&header, 0, nullptr, 0, payload.size(), payload.size());
        return box.parse(movie, header, {nullptr, parent}, record);
    }
    std::string Write(const KM4FBoxFunctions& box, void* record, KM4FError* result = nullptr)
    {
        KM4FMemoryRedirect memory(movie);
        const KM4FError error = box.write(movie, {nullptr, parent}, record);
        if (result)
            *result = error;
        // The size is taken from what was written and not from the box's own prediction, so that
        // the two can be compared.
        std::string bytes(GetStreamSize(&movie), '\0');
        Seek(&movie, 0);
        ReadBytes(&movie, bytes.data(), static_cast<uint32_t>(bytes.size()));
        return bytes;
    }
};

struct RoundTripCase
{
    const char* name;
    const KM4FBoxFunctions* box;
    // A factory and not a record, since each shortened payload needs a fresh one. The shared
    // pointer to void still destroys the record by its real type.
    std::function<std::shared_ptr<void>()> make;
    const char* payload;
    uint32_t fourcc = 0; // of the sound entry around it
};

template <class Record> std::shared_ptr<void> New()
{
    return std::make_shared<Record>();
}

// Several rows hold the same box in forms that must not be merged. "esds long" pads its lengths to
// four bytes, so 80808022 is 34 and has to come back as four bytes. In "esds url" the three top
// bits of e5 announce a stream it depends on, an address and a clock stream. The two "dac3" rows
// differ in layout because of the sound entry around them. The version 1 "mvhd" holds dates that
// do not fit in 32 bits.
const RoundTripCase kRoundTrips[] = {
    {"mvhd 0", &KM4FMvhdBox, New<KM4FMovieHeader>,
     "00000000 11111111 22222222 000003e8 00001388 00010000 0100 0000 0000000000000000"
     "00010000 00000000 00000000 00000000 00010000 00000000 00000000 00000000 40000000"
     "000000000000000000000000000000000000000000000000 00000003"},
    {"mvhd 1", &KM4FMvhdBox, New<KM4FMovieHeader>,
     "01000000 0000000111111111 0000000122222222 000003e8 0000000200001388 00010000 0100 0000 0000000000000000"
     "00010000 00000000 00000000 00000000 00010000 00000000 00000000 00000000 40000000"
     "000000000000000000000000000000000000000000000000 00000003"},
    {"tkhd", &KM4FTkhdBox, New<KM4FTrackHeader>,
     "00000007 11111111 22222222 00000002 00000000 00001388 0000000000000000 ffff 0001 0100 0000"
     "00000000 00010000 00000000 ffff0000 00000000 00000000 00f00000 00000000 40000000 01400000 00f00000"},
    {"mdhd", &KM4FMdhdBox, New<KM4FMediaHeader>, "00000000 11111111 22222222 0000bb80 00001388 15c7 0000"},
    {"vmhd", &KM4FVmhdBox, New<KM4FVideoMediaHeader>, "00000001 0040 8000 8001 8002"},
    {"hmhd", &KM4FHmhdBox, New<KM4FHintMediaHeader>, "00000000 05dc 0400 00010000 00008000 00000000"},
    {"elst 0", &KM4FElstBox, New<KM4FEditList>,
     "00000000 00000002 000001f4 ffffffff 00010000 00001388 00000400 00010000"},
    {"elst 1", &KM4FElstBox, New<KM4FEditList>, "01000000 00000001 0000000200000000 0000000300000000 00010000"},
    {"dref", &KM4FDrefBox, New<KM4FDataReferences>,
     "00000000 00000002 0000000c 75726c20 00000001 00000014 75726e20 00000000 6e616d00 6c6f6300"},
    {"tref", &KM4FTrefBox, New<KM4FTrackReference>, "00000010 63686170 00000003 00000004"},
    {"stsz", &KM4FStszBox, New<KM4FSampleSizeTable>, "00000000 00000000 00000003 00000001 00000002 00000003"},
    {"avcC", &KM4FAvcCBox, New<KM4FAvcConfig>, "014d400d ff e2 0002 6711 0003 672233 01 0002 6844"},
    {"mvcC", &KM4FMvcCBox, New<KM4FMvcConfig>, "0176001f ff 02 0002 6f11 0002 6f22 01 0001 68"},
    {"btrt", &KM4FBtrtBox, New<KM4FBitrateInfo>, "00001000 00020000 00010000"},
    {"dvc1 main", &KM4FDvc1Box, New<KM4FVc1Config>, "46 fffbfbff f0 123456 01020304 05060708"},
    {"dvc1 advanced", &KM4FDvc1Box, New<KM4FVc1Config>, "c6 f03e 00000019 0000010f cafe"},
    {"d263", &KM4FD263Box, New<KM4FH263Config>, "41424344 01 0a 00"},
    {"pasp", &KM4FPaspBox, New<KM4FPixelAspect>, "00000010 0000000b"},
    {"hvcC", &KM4FHvcCBox, New<KM4FHevcConfig>,
     "01 01 60000000 900000000000 5d f000 fc fd f8 f8 1900 0f 02 a0 0001 0003 400102 21 0002 0001 42 0002 4201"},
    {"esds", &KM4FEsdsBox, New<KM4FEsDescriptor>,
     "00000000 03 19 0001 00 04 11 40 15 000300 0001f400 0001f000 05 02 1190 06 01 02"},
    {"esds long", &KM4FEsdsBox, New<KM4FEsDescriptor>,
     "00000000 03 80808022 0001 00 04 80808014 40 15 000300 0001f400 0001f000 05 80808002 1190 06 80808001 02"},
    {"esds url", &KM4FEsdsBox, New<KM4FEsDescriptor>,
     "00000000 03 1c 0001 e5 0009 02 6162 000a 04 0d 40 15 000300 0001f400 0001f000 06 01 02"},
    {"dac3", &KM4FDac3Box, New<KM4FAc3Config>, "103d40", FourCC("ac-3")},
    {"dac3 in sac3", &KM4FDac3Box, New<KM4FAc3Config>, "0108", FourCC("sac3")},
    {"dec3", &KM4FDec3Box, New<KM4FEac3Config>, "0c01 21afe3 ab 200f1f 01"},
    {"ddts", &KM4FDdtsBox, New<KM4FDtsConfig>, "0000bb80 00177000 00177000 10 7f 123456 000f fe"},
    {"alac", &KM4FAlacBox, New<KM4FAlacConfig>, "00000000 00001000 00 10 28 0a 0e 02 00ff 00002000 000c3500 0000ac44"},
    {"chan", &KM4FChanBox, New<KM4FChannelLayout>, "00000000 00790006 00000000 00000000"},
    {"damr", &KM4FDamrBox, New<KM4FAmrConfig>, "41424344 00 81ff 00 01"},
    {"ftab", &KM4FFtabBox, New<KM4FFontTable>, "0002 0001 05 5365726966 0002 00"},
    {"MTDF", &KM4FMtdfBox, New<KM4FMtdf>, "0001 000d 00000003 15c7 0001 616200"},
    {"MTDT", &KM4FMtdtBox, New<KM4FMtdt>, "0002 000a 0000000b 95c7 0000 000c 0000000a 55c4 0001 0041"},
};

// What a box says is kept to the last bit; what it lacks is noticed, and nothing is made up for it.
TEST(Mp4Boxes, AreWrittenAsTheyWereRead)
{
    for (const RoundTripCase& c : kRoundTrips)
    {
        const std::string payload = FromHex(c.payload);
        // A sample size table counts its entries, so a cut leaves fewer bytes than promised and
        // must be refused. The other boxes may accept a shorter payload, but no other error is
        // allowed.
        const bool isTable = c.box == &KM4FStszBox;
        Bench bench;
        bench.audio.fourcc = c.fourcc;
        bench.parent = c.fourcc ? static_cast<void*>(&bench.audio) : &bench.tables;
        const auto record = c.make();
        ASSERT_EQ(bench.Parse(*c.box, payload, record.get()), KM4F_Ok) << c.name;
        EXPECT_EQ(bench.Write(*c.box, record.get()), payload) << c.name;
        // The predicted size must be exact here, as it is what a box header would announce.
        EXPECT_EQ(c.box->size(bench.movie, {nullptr, bench.parent}, record.get()), payload.size()) << c.name;
        for (size_t length = 0; length < payload.size(); ++length)
        {
            const KM4FError result = bench.Parse(*c.box, payload.substr(0, length), c.make().get());
            EXPECT_TRUE(result == KM4F_Malformed || (result == KM4F_Ok && !isTable)) << c.name << " cut to " << length;
        }
    }
}

TEST(Mp4Boxes, RefuseWhatTheyCannotHold)
{
    struct Case
    {
        const char* name;
        const KM4FBoxFunctions* box;
        std::shared_ptr<void> record;
        const char* payload;
    };
    // 0x40000000 sizes of four bytes make 2^32, which is zero in 32 bits, so a check that
    // multiplies in that width would let the count through. The first MTDF entry declares 10
    // bytes, used up by its fixed fields; the second declares 43, which leaves 33 for the text.
    const Case cases[] = {
        {"esds of another tag", &KM4FEsdsBox, New<KM4FEsDescriptor>(), "00000000 04 05"},
        {"more sizes than bytes", &KM4FStszBox, New<KM4FSampleSizeTable>(), "00000000 00000000 40000000 00000001"},
        {"field size of stz2", &KM4FStz2Box, New<KM4FSampleSizeTable>(), "00000000 00000005 00000001 00"},
        {"alac of another version", &KM4FAlacBox, New<KM4FAlacConfig>(),
         "01000000 00001000 00 10 28 0a 0e 02 00ff 00002000 000c3500 0000ac44"},
        {"MTDF without text", &KM4FMtdfBox, New<KM4FMtdf>(), "0001 000a 00000003 15c7 0001"},
        {"MTDF with too much", &KM4FMtdfBox, New<KM4FMtdf>(),
         "0001 002b 00000003 15c7 0001 0000000000000000000000000000000000000000000000000000000000000000 00"},
        {"PROF without a first box", &KM4FProfBox, New<KM4FPspProfile>(), "00000000 00000001"},
    };
    for (const Case& c : cases)
    {
        Bench bench;
        bench.parent = &bench.tables;
        EXPECT_EQ(bench.Parse(*c.box, FromHex(c.payload), c.record.get()), KM4F_Malformed) << c.name;
    }
}

TEST(Mp4Boxes, SampleSizesOfHalfAByte)
{
    Bench bench;
    KM4FSampleSizeTable table;
    // The high half of a byte comes first: a5 gives 10 and 5, and 30 gives 3. With three entries
    // the last half byte is padding.
    ASSERT_EQ(bench.Parse(KM4FStz2Box, FromHex("00000000 00000004 00000003 a5 30"), &table), KM4F_Ok);
    EXPECT_EQ(table.entries, (std::vector<uint32_t>{10, 5, 3}));
}

TEST(Mp4Boxes, Ac3TellsTheChannels)
{
    Bench bench;
    bench.parent = &bench.audio;
    KM4FAc3Config config;
    bench.audio.fourcc = FourCC("ac-3");
    // After ten bits for rate, stream version and service come 111, five full channels, and 1 for
    // the low frequencies. The sum goes into the sound entry around the box and not into config.
    bench.Parse(KM4FDac3Box, FromHex("103d40"), &config); // 3/2 and the low frequencies
    EXPECT_EQ(bench.audio.channelCount, 6u);
}

TEST(Mp4Boxes, EsDescriptorWithTimeStampsIsReadOnly)
{
    Bench bench;
    KM4FEsDescriptor descriptor;
    // The last descriptor has nine bytes: one for its kind and two time stamps of four.
    ASSERT_EQ(bench.Parse(KM4FEsdsBox,
                          FromHex("00000000 03 1d 0001 00 04 0d 40 15 000300 0001f400 0001f000"
                                  "06 09 01 00000005 00000006"),
                          &descriptor),
              KM4F_Ok);
    EXPECT_TRUE(descriptor.decoderInfo.empty());
    EXPECT_EQ(descriptor.startDecodingTimeStamp, 5u);
    EXPECT_EQ(descriptor.startCompositionTimeStamp, 6u);
    KM4FError result = KM4F_Ok;
    // The record cannot be written back, and the caller is told so instead of losing the time
    // stamps. The lack of decoder information does not explain it, as "esds url" lacks it too and
    // is written.
    bench.Write(KM4FEsdsBox, &descriptor, &result);
    EXPECT_EQ(result, KM4F_Missing);
}

TEST(Mp4Boxes, HandlerNamesOfBothKinds)
{
    struct Case
    {
        const char* payload;
        const char* name;
    };
    // ISO, QuickTime by its manufacturer, QuickTime by its component type, and a count that is too large.
    for (const Case& c : {Case{"00000000 00000000 736f756e 00000000 0000000000000000 536f756e6400", "Sound"},
                          Case{"00000000 00000000 736f756e 6170706c 0000000000000000 05 536f756e64", "Sound"},
                          Case{"00000000 6d686c72 736f756e 00000000 0000000000000000 05 536f756e64", "Sound"},
                          Case{"00000000 6d686c72 736f756e 00000000 0000000000000000 f0 536f756e64", "Sound"}})
    {
        // Whatever form the name was read in, it is written in the ISO form, ending in a zero and
        // without the QuickTime type or maker. A count of f0 promises 240 bytes where five are
        // left, and the name then takes those five.
        Bench bench;
        KM4FHandler handler;
        ASSERT_EQ(bench.Parse(KM4FHdlrBox, FromHex(c.payload), &handler), KM4F_Ok);
        EXPECT_EQ(handler.kind, KM4FHandlerSound);
        EXPECT_EQ(handler.name, c.name);
        EXPECT_EQ(bench.Write(KM4FHdlrBox, &handler),
                  FromHex("00000000 00000000 736f756e 00000000 0000000000000000 536f756e6400"));
    }
}

TEST(Mp4Boxes, DatesBeyond32BitsTakeVersionOne)
{
    Bench bench;
    KM4FTrackHeader header;
    // The first value that needs 33 bits. Version 1 widens two dates and the duration by four
    // bytes each, so the payload grows from 84 to 96, and the write records the new version in the
    // header.
    header.duration = uint64_t{1} << 32;
    EXPECT_EQ(bench.Write(KM4FTkhdBox, &header).size(), 96u);
    EXPECT_EQ(header.version, 1u);
}

TEST(Mp4Boxes, WalkerStopsAtWhatDoesNotFit)
{
    KM4FMovie movie;
    // A size of 1 means that the real size follows in 64 bits: 20 counts 16 bytes of header and 4
    // of content, so the second box runs from 10 to 30. The third claims far more than is left.
    const std::string file = Box("good", "12") + Big(1, 4) + "long" + Big(20, 8) + "1234" + Big(0x7FFFFFFF, 4) + "evil";
    KM4FMemoryRedirect memory(movie, file.data(), static_cast<uint32_t>(file.size()));
    KM4FBoxWalker boxes(movie, file.size());
    KM4FBoxHeader box;
    ASSERT_TRUE(boxes.Next(box));
    EXPECT_EQ(box.end, 10u);
    // The content of the first box has not been read; the walker goes on from the end of the box
    // by itself.
    ASSERT_TRUE(boxes.Next(box));
    EXPECT_EQ(box.type, FourCC("long"));
    EXPECT_EQ(box.end, 30u);
    EXPECT_FALSE(boxes.Next(box));

    const std::string open = Big(0, 4) + "last" + "rest"; // size 0: to the end
    KM4FMemoryRedirect second(movie, open.data(), static_cast<uint32_t>(open.size()));
    KM4FBoxWalker last(movie, open.size());
    ASSERT_TRUE(last.Next(box));
    EXPECT_EQ(box.end, open.size());
}

TEST(Mp4Boxes, ABoxThatOutgrewItsPredictionIsPatched)
{
    KM4FMovie movie;
    movie.creator = "km4f ";
    KM4FMemoryRedirect memory(movie);
    KM4FBoxHeader box;
    // 100 bytes are predicted, but 8 of header and 112 of content make 120, so EndBox has to go
    // back and correct the size.
    SetBoxHeader(&box, FourCC("test"), nullptr, 0, 0, 100);
    BeginBox(&movie, &box);
    WriteBytes(&movie, std::string(112, 'x').data(), 112);
    EXPECT_EQ(EndBox(&movie, &box), KM4F_Ok);
    // The position must be at the end again after the correction, or the next box would overwrite
    // this one.
    EXPECT_EQ(Tell(&movie), 120u);
    KM4FBoxHeader region;
    SetBoxHeader(&region, FourCC("free"), nullptr, 0, 0, 20);
    EXPECT_EQ(WriteFreeBox(&movie, &region), KM4F_Ok);
    std::string bytes(140, '\0');
    Seek(&movie, 0);
    ReadBytes(&movie, bytes.data(), 140);
    EXPECT_EQ(bytes.substr(0, 4), Big(120, 4));
    // Free space is filled with the creator's text, repeated and cut to fit: 20 bytes less the
    // header leave 12, which is twice "km4f " and two letters more.
    EXPECT_EQ(bytes.substr(120), Box("free", "km4f km4f km"));
}

} // namespace
