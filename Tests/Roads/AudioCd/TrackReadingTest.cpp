// From a disc's blocks to the sample frames of one track.
#include "Components/Discs/AudioCd/CompactDisc.h"
#include "Helper/AudioSequencePCM.h"
#include "KMTTranscoder/Helper/KMTCdRipAudioStream.h"
#include "Support/CdImage.h"
#include "Support/TempFolder.h"

namespace
{
// All that a sequence asks of a sample.
struct Sample : IUnknown
{
    HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
    ULONG AddRef() override { return 1; }
    ULONG Release() override { return 1; }
    // It is the first virtual function after the three of IUnknown and so takes the fourth place
    // in the table of functions; another one declared above it would move it.
    virtual HRESULT GetPointer(BYTE** out)
    {
        *out = reinterpret_cast<BYTE*>(bytes.data());
        return S_OK;
    }
    // Room for ten frames of four bytes. The filling isn't zero, so that silence written over it
    // can be seen.
    std::string bytes = std::string(40, 'x');
};

class TrackReading : public testing::Test
{
protected:
    // The members below are ready by now. The stream gets the first block of the second track and
    // its number of blocks: 10 to 49.
    TrackReading() { EXPECT_EQ(CKMTCdRipAudioStream::CreateCdRipAudioStream(cd, 10, 40, &stream), S_OK); }
    ULONGLONG Seek(LONGLONG move, DWORD origin)
    {
        ULARGE_INTEGER position{};
        EXPECT_EQ(stream->Seek({move}, origin, &position), S_OK);
        return position.QuadPart;
    }
    std::string Read(ULONG size)
    {
        std::string bytes(size, 0);
        // The variable goes in as the size wished for and comes out as the size read. Reading at
        // the end is S_OK too, with fewer bytes or none.
        EXPECT_EQ(stream->Read(bytes.data(), size, &size), S_OK);
        return bytes.substr(0, size);
    }

    // The order matters: the sheet is written into the folder, the disc is opened from the sheet
    // and the stream from the disc. They go in the reverse order.
    const TempFolder folder;
    const CdImage image = CdImage({{10}, {40, "TITLE \"Second\""}, {400}}, "TITLE \"Album\"");
    const std::string& track = image.samples[1];
    const std::string sheet = image.Write(folder.Path());
    const CComPtr<CComObject<WatchedCd>> cd = WatchedCd::Open(sheet);
    CComPtr<IStream> stream;
};

TEST_F(TrackReading, TheStreamFetchesEachBlockOnceAndStaysInItsTrack)
{
    std::vector<std::pair<ULONG, ULONG>> fetches;
    cd->afterRead = [&](ULONG first, ULONG count, ULONG&) {
        fetches.emplace_back(first, count);
        return S_OK;
    };
    std::string all;
    // The track has 40 * 2352 = 94080 bytes, so the 19th read gets 4080 and the 20th nothing.
    for (int i = 0; i < 20; ++i)
        all += Read(5000);
    EXPECT_TRUE(all == track);
    EXPECT_EQ(Seek(-100, STREAM_SEEK_SET), 0u);
    // The sum would overflow; the position stops at the end, as it stopped at 0 before.
    EXPECT_EQ(Seek(INT64_MAX, STREAM_SEEK_END), track.size());
    EXPECT_EQ(Seek(-7, STREAM_SEEK_CUR), track.size() - 7);
    EXPECT_EQ(Read(100), track.substr(track.size() - 7));
    // One block and one byte: block 11, which has to be fetched again after 42 to 49.
    Seek(2353, STREAM_SEEK_SET);
    EXPECT_EQ(Read(9), track.substr(2353, 9));
    stream = nullptr;
    // The second fetch is 8 and not 32 blocks long, since 42 + 8 = 50 is where the next track
    // begins.
    EXPECT_EQ(fetches, (decltype(fetches){{10, 32}, {42, 8}, {11, 32}, {11, 0}}));
}

TEST_F(TrackReading, TheSequenceSwapsPadsAndRefuses)
{
    CComPtr<IKMMAAudioSampleSequence> sequence;
    EXPECT_EQ(CKMMAAudioSequencePCM::CreateInstance(stream, 44100, 2, 16, 2, &sequence), E_INVALIDARG);
    EXPECT_EQ(CKMMAAudioSequencePCM::CreateInstance(stream, 44100, 0, 16, 0, &sequence), E_INVALIDARG);
    ASSERT_EQ(CKMMAAudioSequencePCM::CreateInstance(stream, 44100, 2, 24, 1, &sequence), S_OK);
    Sample sample;
    LONG read = 0;
    // Times four bytes this is 0x100000004, which 32 bits would cut to 4.
    EXPECT_EQ(sequence->Read(0x40000001, &sample, &read), E_INVALIDARG);
    EXPECT_EQ(sequence->SetPosition(-1), E_INVALIDARG);
    // A block holds 588 frames of four bytes, so this is the last frame of the track.
    EXPECT_EQ(sequence->SetPosition(40 * 588 - 1), S_OK);
    EXPECT_EQ(sequence->Read(10, &sample, &read), S_OK);
    EXPECT_EQ(read, 1);
    const auto last = track.end() - 4;
    // The two bytes of each 16-bit value change places, and the nine frames that were asked for in
    // vain become zeros.
    EXPECT_EQ(sample.bytes, (std::string{last[1], last[0], last[3], last[2]} + std::string(36, 0)));
    EXPECT_EQ(sequence->Read(10, &sample, &read), S_FALSE);
    EXPECT_EQ(sample.bytes, std::string(40, 0));
}

// The drive's library takes an image in place of a device.
TEST_F(TrackReading, DriveAndImageAgree)
{
    EXPECT_ANY_THROW(AudioCd::OpenDrive(folder.Path()));
    for (const auto& disc : {AudioCd::OpenImage(sheet), AudioCd::OpenDrive(sheet)})
    {
        ASSERT_EQ(disc->tracks.size(), 3u);
        EXPECT_EQ(disc->text.title, L"Album");
        EXPECT_EQ(disc->tracks[1].text.title, L"Second");
        // Not in the order of the disc, so that a read must also go back.
        for (const size_t i : {1, 2, 0})
        {
            const AudioCd::Track& found = disc->tracks[i];
            std::string bytes((found.end - found.first) * CdImage::BlockSize, 0);
            EXPECT_EQ(disc->Read(found.first, {reinterpret_cast<BYTE*>(bytes.data()), bytes.size()}), S_OK);
            EXPECT_TRUE(found.isAudio && bytes == image.samples[i]) << i;
        }
    }
}

TEST_F(TrackReading, PausesBelongToTheSoundBeforeThemUnlessDataFollows)
{
    // The file is found beside the sheet by the last part of its path. 75 blocks make a second, so
    // the last index is 2 * 75 + 50 = 200. The pause from 5 to 10 stays with the first track, but
    // the second ends at 50, before the pause that leads to data.
    folder.Write(L"other name.CUE", "FILE \"C:\\rips\\disc.bin\" BINARY\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n"
                                    "TRACK 02 AUDIO\nINDEX 00 00:00:05\nINDEX 01 00:00:10\nINDEX 02 00:00:12\n"
                                    "TRACK 03 MODE2/2352\nINDEX 00 00:00:50\nINDEX 01 00:02:50\n");
    const auto disc = AudioCd::OpenImage(folder.Path() / "other name.CUE");
    EXPECT_EQ(disc->tracks[0].end, 10);
    EXPECT_EQ(disc->tracks[1].first, 10);
    EXPECT_EQ(disc->tracks[1].end, 50);

    BYTE block[CdImage::BlockSize];
    // 1000 bytes are less than one block.
    std::filesystem::resize_file(folder.Path() / "disc.bin", 1000); // while it is open
    EXPECT_EQ(disc->Read(0, block), AudioCd::ReadFault);
}

TEST_F(TrackReading, AFileForEachTrackIsOneDisc)
{
    const auto cut = [&](const wchar_t* name, size_t first, size_t count) {
        folder.Write(name, image.bytes.substr(first * CdImage::BlockSize, count * CdImage::BlockSize));
    };
    cut(L"1.bin", 0, 10);
    cut(L"2.bin", 10, 40);
    cut(L"3.bin", 50, 400);
    const std::string lines =
        "FILE 1.bin BINARY\nTRACK 01 AUDIO\nINDEX 01 00:00:00\nTRACK 02 AUDIO\nINDEX 00 00:00:08\n"
        "FILE 2.bin BINARY\nINDEX 01 00:00:00\nFILE 3.bin BINARY\nTRACK 03 AUDIO\n"
        "INDEX 00 00:00:00\nINDEX 01 00:02:00\n";
    folder.Write(L"several.cue", lines);
    const auto disc = AudioCd::OpenImage(folder.Path() / "several.cue");
    ASSERT_EQ(disc->tracks.size(), 3u);
    // The pause begins in 1.bin at block 8, but the track itself at the start of 2.bin. The third
    // begins 150 blocks into 3.bin: 50 + 150 = 200.
    EXPECT_EQ(disc->tracks[1].first, 10);
    EXPECT_EQ(disc->tracks[2].first, 200);
    // One read that passes both joints, at 10 and at 50.
    std::string bytes(image.bytes.size() - 5 * CdImage::BlockSize, 0);
    EXPECT_EQ(disc->Read(5, {reinterpret_cast<BYTE*>(bytes.data()), bytes.size()}), S_OK);
    EXPECT_TRUE(bytes == image.bytes.substr(5 * CdImage::BlockSize));

    folder.Write(L"twice.cue", "FILE 1.bin BINARY\nTRACK 01 AUDIO\nINDEX 01 00:00:00\n"
                               "FILE 1.bin BINARY\nTRACK 02 AUDIO\nINDEX 01 00:00:05\n");
    EXPECT_ANY_THROW(AudioCd::OpenImage(folder.Path() / "twice.cue"));
}
} // namespace
