// A client's stream as the target, for sound and films alike.
#include "Support/Conversions.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Runtime/ForwardingStream.h"
#include "Support/MediaGraph.h"
#include "Support/TempFolder.h"

#include <algorithm>

namespace
{
// A file that behaves as a client's stream may. Lives longer than the transcoder.
struct ClientStream : CForwardingStream
{
    // Every interface is refused, IUnknown as well, so whoever is given the stream has to work
    // through that very pointer.
    HRESULT QueryInterface(REFIID, void** out) override
    {
        *out = nullptr;
        return E_NOINTERFACE;
    }
    // The counts are constants, since the stream is a member of the fixture and no Release may
    // delete it.
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }
    HRESULT GetTargetStream(IStream** out) override { return file.CopyTo(out); }

    HRESULT Read(void* buffer, ULONG size, ULONG* read) override
    {
        wasRead = true;
        return file->Read(buffer, size, read);
    }
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        // A limit that is used up goes on failing. The one for tags counts down only after a first
        // read: with 0 the next write fails, with 6 six more pass and the seventh fails.
        if (writesLeft == 0 || (wasRead && writesLeftForTags-- <= 0))
            return STG_E_WRITEFAULT;
        --writesLeft;
        // Runs ahead of the file's own Write, so a hook that throws leaves the bytes as they were.
        if (onWrite)
            onWrite();
        // Of 1000 bytes only 700 are taken in one call, without an error: the caller has to look
        // at the count and bring the other 300 again.
        return file->Write(buffer, std::min(size, mostAtOnce), written);
    }
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
    {
        ULARGE_INTEGER now{};
        file->Seek({0}, STREAM_SEEK_CUR, &now);
        // How far the stream would move. Standing at 1000, a seek to 1000 gives 0 and one to 0
        // gives -1000. From the end the value means nothing, so the next line refuses that origin
        // unless canMove is set.
        const LONGLONG way = move.QuadPart - (origin == STREAM_SEEK_SET ? static_cast<LONGLONG>(now.QuadPart) : 0);
        const bool isPossible = canMove || (origin != STREAM_SEEK_END && (way == 0 || (way > 0 && canSkip)));
        return canSeek && isPossible ? file->Seek(move, origin, position) : E_NOTIMPL;
    }
    HRESULT SetSize(ULARGE_INTEGER size) override { return canCut ? file->SetSize(size) : E_NOTIMPL; }

    CComPtr<IStream> file;
    ULONG mostAtOnce = 700;
    int writesLeft = INT_MAX, writesLeftForTags = INT_MAX;
    bool canSeek = true, canMove = true, canSkip = false, canCut = true, wasRead = false;
    std::function<void()> onWrite;
};

class StreamTargets : public testing::Test
{
protected:
    // The stream stands behind the client's own bytes, in front of older content.
    void Prepare(const wchar_t* type, size_t older)
    {
        std::ofstream(folder.Path("stream"), std::ios::binary) << own << std::string(older, 'x');
        // The old conversions are destroyed before the stream is reset, as their transcoder may
        // still hold it.
        conversions = std::make_unique<Conversions>();
        // Brings back the default switches and limits and drops the hook, so nothing that an
        // earlier round has set reaches the next one.
        stream = {};
        ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath("stream").c_str(), STGM_READWRITE, &stream.file), S_OK);
        stream.file->Seek({std::ssize(own)}, STREAM_SEEK_SET, nullptr);
        ASSERT_EQ(conversions->Add(WideFromUtf8(source), type, folder.WidePath("unused")), S_OK);
        SetStream(&stream);
    }
    void SetStream(IStream* target)
    {
        conversions->Option<IKMTranscoderOptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM, {0})
            ->SetOutputStream(target);
    }
    std::string Run() { return conversions->Run().at(0); }
    void ExpectWholeFile(const std::string& title)
    {
        const std::string bytes = ReadBytes(folder.WidePath("stream")), path = folder.Path("file");
        EXPECT_TRUE(bytes.starts_with(own));
        // Such a run would be a rest of the older content. A few x alone may turn up in encoded
        // noise by chance.
        EXPECT_EQ(bytes.find("xxxxxxxxxxxx"), bytes.npos);
        std::ofstream(path, std::ios::binary) << bytes.substr(own.size());
        // One second at 8000 Hz with one byte a sample; 600 samples are 75 ms for what codecs add
        // or lose at the ends.
        EXPECT_NEAR(static_cast<double>(DecodeSound(path, "u8", "-ac 1 -ar 8000").size()), 8000, 600);
        const std::string tags = AskAbout(path, "format_tags=title:stream_tags=title");
        EXPECT_EQ(tags.find("Tone") != tags.npos, !title.empty()) << tags;
    }

    const MediaFolder folder;
    const std::string source = folder.Make(
        "a.mkv", "-f lavfi -i testsrc2=s=64x48:d=0.2 -f lavfi -i anoisesrc=d=1 -c:a flac -metadata title=Tone");
    const std::string own = std::string(1000, 'c');
    ClientStream stream;
    // Declared behind the stream, and so destroyed before it.
    std::unique_ptr<Conversions> conversions;
};

TEST_F(StreamTargets, HoldOneFileBehindTheClientsBytes)
{
    for (const wchar_t* const type :
         {KMT_PROFILETYPE_AUDIO_MP3, KMT_PROFILETYPE_AUDIO_MP3HD, KMT_PROFILETYPE_AUDIO_OGG_VORBIS,
          KMT_PROFILETYPE_AUDIO_FLAC, KMT_PROFILETYPE_AUDIO_WAVE, KMT_PROFILETYPE_AUDIO_APE, KMT_PROFILETYPE_AUDIO_AAC,
          KMT_PROFILETYPE_KAVODIGITAL_GENERIC})
    {
        SCOPED_TRACE(Utf8FromWide(type));
        Prepare(type, 1'000'000);
        // Eight writes of at most 700 bytes let 5600 bytes through, so the first run breaks off
        // within the file.
        stream.writesLeft = 8;
        EXPECT_EQ(Run(), "Failed 10");
        stream.writesLeft = INT_MAX;
        // Nothing is prepared anew: both runs have to go back to byte 1000 by themselves and cut
        // off what sticks out behind them.
        for (int run = 0; run < 2; ++run) // over half a file, and over a whole one
            EXPECT_EQ(Run(), "Finished");
        ExpectWholeFile("Tone");
    }
}

TEST_F(StreamTargets, MayOnlyConfirmWhereTheyStandOrGoForward)
{
    for (const wchar_t* const type :
         {KMT_PROFILETYPE_AUDIO_MP3, KMT_PROFILETYPE_AUDIO_MP3HD, KMT_PROFILETYPE_AUDIO_FLAC,
          KMT_PROFILETYPE_AUDIO_WAVE, KMT_PROFILETYPE_KAVODIGITAL_GENERIC})
    {
        for (const auto& [canCut, canSkip] : {std::pair{true, false}, {false, false}, {false, true}})
        {
            SCOPED_TRACE(Utf8FromWide(type) + (canCut ? "" : " uncut") + (canSkip ? " forward" : ""));
            Prepare(type, 0);
            stream.canMove = false;
            stream.canSkip = canSkip;
            stream.canCut = canCut;
            EXPECT_EQ(Run(), "Finished");
            // The sound has to be whole, but the title must be missing: it is not written where
            // the stream can't go back.
            ExpectWholeFile("");
        }
    }
}

TEST_F(StreamTargets, BeginAtAnotherPlaceOnlyAfterTheyWereTakenAway)
{
    Prepare(KMT_PROFILETYPE_AUDIO_MP3, 0);
    EXPECT_EQ(Run(), "Finished");
    const std::string first = ReadBytes(folder.WidePath("stream"));
    // Setting the same stream again keeps the old beginning, so the second run writes over the
    // first file.
    SetStream(&stream);
    EXPECT_EQ(Run(), "Finished");
    EXPECT_TRUE(ReadBytes(folder.WidePath("stream")) == first);
    // Once the stream was taken away, the place where it stands counts as the beginning. That is
    // the end of the first file, so a second one follows it.
    SetStream(nullptr);
    SetStream(&stream);
    EXPECT_EQ(Run(), "Finished");
    EXPECT_TRUE(ReadBytes(folder.WidePath("stream")) == first + first.substr(own.size()));
}

TEST_F(StreamTargets, FailWhereTheyWouldHoldSomethingElse)
{
    Prepare(KMT_PROFILETYPE_AUDIO_MP3, 0);
    // Even asking for the position fails now. The first run can write straight on from byte 1000,
    // the second can't return there and has to leave the first file as it is.
    stream.canSeek = false;
    EXPECT_EQ(Run(), "Finished");
    EXPECT_EQ(Run(), "Failed 10") << "no way back";
    ExpectWholeFile("");

    // The new file covers 1000 older bytes completely, so nothing needs cutting. Of a million some
    // would remain behind it.
    for (const auto& [older, result] : {std::pair{1000u, "Finished"}, {1'000'000u, "Failed 10"}})
    {
        Prepare(KMT_PROFILETYPE_AUDIO_MP3, older);
        stream.canCut = false;
        EXPECT_EQ(Run(), result);
    }

    Prepare(KMT_PROFILETYPE_AUDIO_MP3, 0);
    stream.writesLeftForTags = 0;
    EXPECT_EQ(Run(), "Finished") << "the tags have done no harm";
    ExpectWholeFile("");
    Prepare(KMT_PROFILETYPE_AUDIO_MP3, 0);
    stream.writesLeftForTags = 6;
    EXPECT_EQ(Run(), "Failed 10") << "the sound is half moved";
}

TEST_F(StreamTargets, MayThrowOrEndTheJobWhereTheyAreWritten)
{
    for (const wchar_t* const type :
         {KMT_PROFILETYPE_AUDIO_MP3, KMT_PROFILETYPE_AUDIO_APE, KMT_PROFILETYPE_KAVODIGITAL_GENERIC})
    {
        SCOPED_TRACE(Utf8FromWide(type));
        Prepare(type, 0);
        // The counter lives in the lambda, so it begins at 0 for each type and the third write
        // throws.
        stream.onWrite = [writes = 0]() mutable {
            if (++writes > 2) // on the encoder's thread
                throw std::runtime_error("the client's own");
        };
        EXPECT_EQ(Run(), "Failed 10");

        Prepare(type, 0);
        stream.onWrite = [this] { conversions->Cancel(); };
        EXPECT_EQ(Run(), "Aborted");

        Prepare(type, 0);
        std::atomic<bool> isReleased = false;
        stream.onWrite = [&] {
            // Lets go of the transcoder from within its own write, once only. The flag is set
            // afterwards, so the wait below also covers the release.
            if (!isReleased)
                conversions->transcoder = nullptr;
            isReleased = true;
        };
        // Held separately, because the state is asked for when the transcoder has been let go.
        const CComPtr<IKMTranscoderProgress> jobs = conversions->AllJobs();
        conversions->Start();
        EXPECT_TRUE(Eventually([&] { return isReleased && HasEnded(jobs); }));
        EXPECT_EQ(StateOf(jobs), TranscoderJobState_Aborted);

        Prepare(type, 0);
        // The test runs this in a child process, which has to end with its code although a write
        // is still under way.
        stream.onWrite = [] { std::exit(EXIT_SUCCESS); };
        EXPECT_EXIT(Run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
    }
}
} // namespace
