#include "Components/Encoders/ApeCoder.h"
#include "Support/Com.h"
#include "Support/MediaGraph.h"

#include <KavoMetaDataErrors.h>
#include <KavoServices.h>
#include <comutils.h>

#include <zlib.h>

#include <algorithm>
#include <map>
#include <variant>

namespace
{
using namespace KaMetaData;

// The caller's containers, as far as the library needs them.
struct Properties : IPropertyContainer
{
    using Value = std::variant<std::monostate, LONG, double, std::wstring, std::vector<BYTE>>;
    std::map<std::wstring, Value> values;

    template <class T> T Get(const WCHAR* name)
    {
        const auto found = values.find(name);
        const T* const value = found == values.end() ? nullptr : std::get_if<T>(&found->second);
        return value ? *value : T{};
    }
    bool Set(const WCHAR* name, Value value)
    {
        values[name] = std::move(value);
        return true;
    }
    ULONG AddRef() override { return 1; }
    ULONG Release() override { return 0; }
    bool HasProperty(const WCHAR* name) override { return values.contains(name); }
    LONG GetString(const WCHAR* name, IStringReceiver* to) override
    {
        return to->Receive(Get<std::wstring>(name).c_str());
    }
    LONG GetBytes(const WCHAR*, IDataReceiver*) override { return 0; }
    LONG GetInt32(const WCHAR* name) override { return Get<LONG>(name); }
    MetaDataIntPair GetIntPair(const WCHAR*) override { return {}; }
    bool GetBool(const WCHAR*) override { return false; }
    double GetDouble(const WCHAR* name) override { return Get<double>(name); }
    FILETIME GetFileTime(const WCHAR*) override { return {}; }
    LONGLONG GetInt64(const WCHAR*) override { return 0; }
    bool SetString(const WCHAR* name, const WCHAR* value) override { return Set(name, std::wstring(value)); }
    bool SetBytes(const WCHAR* name, const void* data, ULONG size) override
    {
        const auto bytes = static_cast<const BYTE*>(data);
        return Set(name, std::vector<BYTE>(bytes, bytes + size));
    }
    bool SetInt32(const WCHAR* name, LONG value) override { return Set(name, value); }
    bool SetIntPair(const WCHAR*, const MetaDataIntPair&) override { return true; }
    bool SetBool(const WCHAR*, bool) override { return false; }
    bool SetDouble(const WCHAR* name, double value) override { return Set(name, value); }
    bool SetFileTime(const WCHAR*, const FILETIME&) override { return false; }
    bool SetInt64(const WCHAR*, const LONGLONG&) override { return false; }
    LONG RemoveProperty(const WCHAR*) override { return 0; }
    LONG Clear() override { return 0; }
    int GetCount() override { return static_cast<int>(values.size()); }
    LONG GetPropertyName(int index, IStringReceiver* to) override
    {
        return to->Receive(std::next(values.begin(), index)->first.c_str());
    }
    void GetValueText(int, IStringReceiver*) override {}
    void ResetUsedFlags() override {}
    void SetTrackUsage(BOOL) override {}
    void GetUsedKeys(IDataReceiver*) override {}
    void GetUnusedKeys(IDataReceiver*) override {}
    HRESULT GetKeyUsage(const WCHAR*, ULONG*) override { return E_NOTIMPL; }
};

struct Containers : IMetaDataContainer
{
    Properties general;
    std::vector<std::unique_ptr<Properties>> streams;

    ULONG AddRef() override { return 1; }
    ULONG Release() override { return 0; }
    HRESULT GetGeneralMetaData(IPropertyContainer** out) override { return *out = &general, S_OK; }
    HRESULT GetStreamCount(int* count) override { return *count = static_cast<int>(streams.size()), S_OK; }
    HRESULT GetStreamMetaData(int index, IPropertyContainer** out) override
    {
        return *out = streams.at(static_cast<size_t>(index)).get(), S_OK;
    }
    HRESULT InsertStreamMetaData(int) override { return streams.push_back(std::make_unique<Properties>()), S_OK; }
    HRESULT RemoveStreamMetaData(int) override { return E_NOTIMPL; }
    HRESULT Clear() override { return E_NOTIMPL; }
};

class MetaDataLibrary : public testing::Test
{
protected:
    MetaDataLibrary()
    {
        const HMODULE library = LoadLibraryW(L"KaMetaData.dll");
        handler = reinterpret_cast<GetMetaDataHandler2Function>(GetProcAddress(library, "GetMetaDataHandler2"))();
        release = reinterpret_cast<ReleaseMetaDataHandler2Function>(GetProcAddress(library, "ReleaseMetaDataHandler2"));
    }
    ~MetaDataLibrary() override { release(handler); }

    void Read(const std::string& name, Containers* out)
    {
        CComPtr<IStream> stream;
        ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath(name).c_str(), STGM_READ, &stream), S_OK);
        ASSERT_EQ(handler->ExtractMetaDataFromStream(nullptr, stream, out), S_OK) << name;
    }
    std::string GetBytes(const std::string& name) const { return ReadBytes(folder.Path(name)); }

    const MediaFolder folder;
    IMetaDataHandler* handler;
    ReleaseMetaDataHandler2Function release;
};

constexpr char Tone[] = "-f lavfi -i sine=duration=1:sample_rate=44100 ";
constexpr const wchar_t* Texts[] = {L"Title",
                                    L"Creator",
                                    L"Album",
                                    L"AlbumArtist",
                                    L"Genre",
                                    L"Composer",
                                    L"Comment",
                                    L"Director",
                                    L"Producer",
                                    L"SubTitle",
                                    L"Summary",
                                    L"Subject",
                                    L"Studio",
                                    L"OfficialWWW",
                                    L"ReleaseDate",
                                    L"GracenoteFileID",
                                    L"GracenoteExtData",
                                    L"ReplayGainTrackGain"};
constexpr const wchar_t* Numbers[] = {L"TrackNumber", L"ProductionYear", L"DiscNumber", L"NumberOfTracks"};

std::wstring Key(const wchar_t* tag)
{
    return std::wstring(L"KMDS.MetaData.") + tag;
}

// The tool can't make these.
void WriteApe(const std::string& path)
{
    const Media::ApeFormat format{44100, 1, 16};
    const std::vector<int32_t> values(5000, 7);
    std::vector<BYTE> sound = Media::EncodeApeFrame(format, values);
    sound.resize((sound.size() + 3) / 4 * 4);
    for (auto group = sound.begin(); group != sound.end(); group += 4)
        std::reverse(group, group + 4);
    const Media::ApeIndex index{{static_cast<uint32_t>(Media::GetApeHeaderSize(1))}, 1, 5000, sound.size(), {}};
    std::ofstream file(path, std::ios::binary);
    for (const auto& part : {Media::MakeApeHeader(format, index, false), sound})
        file.write(reinterpret_cast<const char*>(part.data()), static_cast<std::streamsize>(part.size()));
}

TEST_F(MetaDataLibrary, WritesTagsThatItReadsBack)
{
    const struct
    {
        const char* name;
        std::string arguments;
    } files[] = {
        {"a.mp3", ""},
        {"a.m4a", ""},
        {"video.mp4", "-f lavfi -i testsrc=size=64x48:duration=1 -c:v libx264 -movflags +faststart "},
        {"a.mov", ""},
        {"a.flac", ""},
        {"a.ogg", "-c:a libvorbis "},
        {"a.opus", ""},
        {"a.wav", ""},
        {"a.aiff", ""},
        {"a.wma", ""},
        {"a.ape", ""},
        {"video.mkv", "-f lavfi -i testsrc=size=64x48:duration=1 -c:v libx264 -metadata:s:a:0 language=fre "},
    };
    for (const auto& [name, arguments] : files)
    {
        if (name == std::string_view("a.ape"))
            WriteApe(folder.Path(name));
        else
            folder.Make(name, Tone + arguments + "-metadata title=before");
        const std::string sound = DecodeSound(folder.Path(name));
        EXPECT_GE(sound.size(), 10000u) << name;
        Containers data, written;
        Read(name, &data);
        for (const wchar_t* const tag : Texts)
            data.general.SetString(Key(tag).c_str(), (L"Größe 𝄞 " + std::wstring(tag)).c_str());
        for (LONG number = 2001; const wchar_t* const tag : Numbers)
            data.general.SetInt32(Key(tag).c_str(), number++);
        EXPECT_EQ(handler->WriteToFile(folder.WidePath(name).c_str(), &data), S_OK) << name;

        Read(name, &written);
        std::wstring lost;
        for (const wchar_t* const tag : Texts)
            lost += written.general.values[Key(tag)] == data.general.values[Key(tag)] ? L"" : tag + std::wstring(L" ");
        for (const wchar_t* const tag : Numbers)
            lost += written.general.values[Key(tag)] == data.general.values[Key(tag)] ? L"" : tag + std::wstring(L" ");
        EXPECT_EQ(Utf8FromWide(lost), "") << name;
        EXPECT_EQ(written.streams.size(), data.streams.size()) << name;
        EXPECT_TRUE(DecodeSound(folder.Path(name)) == sound) << name;
    }
}

TEST_F(MetaDataLibrary, WritesLongTextsToTheEndOfAnAvi)
{
    const std::string path = folder.Make("a.avi", std::string(Tone) + "-f lavfi -i testsrc=size=64x48:duration=1");
    const std::string listPackets = "ffmpeg -nostdin -v error -i '" + path + "' -c copy -f framecrc -";
    const std::string packets = RunTool(listPackets);
    ASSERT_NE(packets.find("\n1, "), std::string::npos) << packets;
    const size_t size = GetBytes("a.avi").size();
    for (const wchar_t* const title : {L"first", L"Größe"}) // takes the place of the first
    {
        Containers data;
        Read("a.avi", &data);
        data.general.SetString(L"KMDS.MetaData.Title", title);
        data.general.SetString(L"KMDS.MetaData.Comment", std::wstring(2000, L'x').c_str());
        data.general.SetInt32(L"KMDS.MetaData.TrackNumber", 7);
        EXPECT_EQ(handler->WriteToFile(folder.WidePath("a.avi").c_str(), &data), S_OK);
    }
    EXPECT_EQ(AskAbout(path, "format_tags=comment"), std::string(2000, 'x'));
    EXPECT_EQ(AskAbout(path, "format_tags=track"), "7");
    EXPECT_EQ(RunTool(listPackets), packets);
    EXPECT_NE(GetBytes("a.avi").find("Gr\xF6\xDF\x65"), std::string::npos) << "players expect the Western code page";

    Containers data, written;
    data.general.SetString(L"KMDS.MetaData.Title", L"Größe 大きさ");
    data.general.SetString(L"KMDS.MetaData.Comment", L"");
    EXPECT_EQ(handler->WriteToFile(folder.WidePath("a.avi").c_str(), &data), S_OK);
    Read("a.avi", &written);
    EXPECT_EQ(written.general.Get<std::wstring>(L"KMDS.MetaData.Title"), L"Größe 大きさ");
    EXPECT_EQ(GetBytes("a.avi").size(), size);
}

// What other programs read in these places.
TEST_F(MetaDataLibrary, TellsPlayersTheTitleTheYearAndTheSize)
{
    const auto write = [&](const char* name, const std::wstring& title) {
        Containers data;
        Read(name, &data);
        data.general.SetString(L"KMDS.MetaData.Title", title.c_str());
        data.general.SetInt32(L"KMDS.MetaData.ProductionYear", 2001);
        EXPECT_EQ(handler->WriteToFile(folder.WidePath(name).c_str(), &data), S_OK) << name;
        return GetBytes(name);
    };
    const std::string segmentTitle = "\x7B\xA9";
    folder.Make("a.mkv", std::string(Tone) + "-f lavfi -i testsrc=size=64x48:duration=1 -metadata title=before");
    const std::string sound = DecodeSound(folder.Path("a.mkv"));
    const std::string film = write("a.mkv", L"Some film");
    EXPECT_NE(film.find(segmentTitle + "\x89Some film"), std::string::npos);
    EXPECT_EQ(film.find("Some film"), film.rfind("Some film")) << "players show each title that they find";
    const std::string longTitle = write("a.mkv", std::wstring(5000, L'x')); // as much as there is room for
    EXPECT_NE(longTitle.find(std::string(5000, 'x')), std::string::npos);
    EXPECT_NE(longTitle.find(segmentTitle), std::string::npos);
    EXPECT_EQ(write("a.mkv", L"").find(segmentTitle), std::string::npos);
    EXPECT_NE(GetBytes("a.mkv").find("DATE_RELEASED"), std::string::npos);
    EXPECT_TRUE(DecodeSound(folder.Path("a.mkv")) == sound);

    folder.Make("a.wma", Tone);
    const std::string wma = write("a.wma", std::wstring(40000, L'x')); // more than the format can hold
    const size_t properties = wma.find("\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11");
    ASSERT_NE(properties, std::string::npos);
    uint64_t size = 0;
    memcpy(&size, wma.data() + properties + 40, sizeof(size));
    EXPECT_EQ(size, wma.size());
    EXPECT_EQ(AskAbout(folder.Path("a.wma"), "format_tags=title"), std::string(16000, 'x'));

    folder.Make("a.m4a", Tone);
    EXPECT_EQ(write("a.m4a", L"new").find("----"), std::string::npos) << "a text without data";
}

TEST_F(MetaDataLibrary, UnderstandsNumbersAndRepeatedValues)
{
    const struct
    {
        const char *track, *date;
        LONG number, count, year;
    } cases[] = {
        {"0/12", "12.05.2003", 0, 12, 2003},
        {"03/12", "2003-05-12", 3, 12, 2003},
        {"7", "5/12/1999", 7, 0, 1999},
        {"A2", "20040102", 2, 0, 2004},
        {"x", "12.5.", 0, 0, 0},
    };
    for (const char* const name : {"a.mp3", "a.flac", "a.mka", "a.tta"})
    {
        for (const auto& [track, date, number, count, year] : cases)
        {
            folder.Make(name, std::string(Tone) + "-metadata track=" + track + " -metadata date=" + date);
            Containers data;
            Read(name, &data);
            EXPECT_EQ(data.general.GetInt32(L"KMDS.MetaData.TrackNumber"), number) << name << track;
            EXPECT_EQ(data.general.GetInt32(L"KMDS.MetaData.NumberOfTracks"), count) << name << track;
            EXPECT_EQ(data.general.GetInt32(L"KMDS.MetaData.ProductionYear"), year) << name << date;
        }
    }

    // The tool can't write a field twice.
    const std::string path =
        folder.Make("a.flac", std::string(Tone) + "-metadata ALBUMARTIST=Beth -metadata ALBUMARTISX=Beth");
    std::string bytes = ReadBytes(path);
    bytes.replace(bytes.find("ALBUMARTISX"), 11, "ALBUMARTIST");
    std::ofstream(path, std::ios::binary) << bytes;
    Containers data;
    Read("a.flac", &data);
    EXPECT_EQ(data.general.Get<std::wstring>(L"KMDS.MetaData.AlbumArtist"), L"Beth");
}

std::string Number(size_t value, int bitsOfByte = 8)
{
    std::string bytes;
    for (int i = 3; i >= 0; --i)
        bytes += static_cast<char>(value >> i * bitsOfByte & ((1U << bitsOfByte) - 1));
    return bytes;
}

std::string AddChunk(std::string file, const std::string& name, const std::string& content)
{
    std::string size = Number(content.size()), fileSize = Number(file.size() + content.size());
    if (file.starts_with("RIFF"))
    {
        std::ranges::reverse(size);
        std::ranges::reverse(fileSize);
    }
    return file.replace(4, 4, fileSize) + name + size + content;
}

TEST_F(MetaDataLibrary, ReadsEmptyTexts)
{
    folder.Make("a.wav", Tone);
    const std::string bytes = AddChunk(GetBytes("a.wav"), "LIST", "INFOINAM" + Number(0));
    std::ofstream(folder.Path("b.wav"), std::ios::binary) << bytes;
    Containers data;
    Read("b.wav", &data);
    EXPECT_EQ(data.streams.size(), 1u);
}

// TagLib would crash on each of these, or take gigabytes or minutes.
TEST_F(MetaDataLibrary, SurvivesHostileBoxes)
{
    const auto box = [](const std::string& name, const std::string& content) {
        return Number(8 + content.size()) + name + content;
    };
    std::string nested;
    for (size_t depth = 100'000; depth > 0; --depth)
        nested += Number(8 * depth) + "udta";
    std::string shortValues;
    for (int i = 0; i < 20'000; ++i)
        shortValues += Number(12) + "data" + Number(1);
    const std::string back = Number(1) + "free\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xF0"; // behind the largest place
    const std::vector<std::string> toTags{"moov", "udta", "meta", "ilst"},
        toSampleDescriptions{"moov", "trak", "mdia", "minf", "stbl", "stsd"};
    const struct
    {
        const char* what;
        std::vector<std::string> parents;
        std::string added;
    } cases[] = {
        {"nested", toSampleDescriptions, nested},
        {"leads back", toTags, back},
        {"short values", toTags, box("\xA9xyz", shortValues)},
    };
    folder.Make("a.m4a", std::string(Tone) + "-metadata title=old");
    const std::string film = GetBytes("a.m4a");
    for (const auto& [what, parents, added] : cases)
    {
        std::string bytes = film;
        size_t at = film.rfind(parents[0]), end = 0;
        for (const std::string& parent : parents)
        {
            at = film.find(parent, at);
            size_t size = 0;
            for (size_t i = at - 4; i < at; ++i)
                size = size << 8 | static_cast<unsigned char>(film[i]);
            end = at - 4 + size;
            bytes.replace(at - 4, 4, Number(size + added.size()));
        }
        bytes.insert(end, added);
        std::ofstream(folder.Path("b.m4a"), std::ios::binary) << bytes;
        Containers data;
        Read("b.m4a", &data);
        EXPECT_EQ(data.streams.size(), 1u) << what;
        EXPECT_EQ(data.general.Get<std::wstring>(L"KMDS.MetaData.Title"), L"old") << what;
        data.general.SetString(L"KMDS.MetaData.Title", L"new");
        EXPECT_LT(handler->WriteToFile(folder.WidePath("b.m4a").c_str(), &data), 0) << what;
        EXPECT_TRUE(GetBytes("b.m4a") == bytes) << what;
    }
}

// ID3 tags stand in front of a song or in a chunk.
TEST_F(MetaDataLibrary, LeavesOutOverfullTags)
{
    const std::string text = "\3" + std::string(20 << 20, 'x');
    uLongf size = compressBound(text.size());
    std::string zipped(size, '\0');
    compress(reinterpret_cast<Bytef*>(zipped.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
    zipped.resize(size);
    const std::string title = "TIT2" + Number(4 + size, 7) + std::string("\0\x09", 2) + Number(text.size(), 7) + zipped;
    std::string chapters;
    for (size_t depth = 20'000; depth > 0; --depth)
        chapters += "CHAP" + Number(28 * depth - 10, 7) + std::string(2, '\0') + "c" + std::string(17, '\0');

    std::string texts;
    for (int i = 0; i < 20'000; ++i)
        texts += "TIT2" + Number(2, 7) + std::string("\0\0\0x", 4);

    // Zipped frames within a frame. Each leads past the others to the same 200 KB, which never give a byte.
    std::string slow;
    for (size_t way = 30 * 21; way > 0;)
    {
        way -= 21;
        slow += "TXXX" + Number(1, 7) + std::string("\0\x08\0\0\0\0\x78\1\0", 9);
        for (const size_t part : {way, way >> 8, ~way, ~way >> 8})
            slow += static_cast<char>(part);
    }
    for (int i = 0; i < 40'000; ++i)
        slow += std::string("\0\0\0\xFF\xFF", 5);
    slow = "PRIV" + Number(slow.size(), 7) + std::string(2, '\0') + slow;

    const std::string artist = "TPE1" + Number(5, 7) + std::string("\0\0\3Beth", 7);

    folder.Make("a.mp3", std::string(Tone) + "-id3v2_version 0 -write_id3v1 0");
    folder.Make("a.wav", Tone);
    folder.Make("a.aiff", Tone);
    for (const auto& [frames, kept] :
         {std::pair{title + artist, L"Beth"}, {chapters + artist, L""}, {texts, L""}, {slow + artist, L""}})
    {
        const std::string tag = std::string("ID3\4\0\0", 6) + Number(frames.size(), 7) + frames;
        for (const char* const name : {"a.mp3", "a.aiff", "a.wav"})
        {
            const std::string bytes =
                name == std::string_view("a.mp3") ? tag + GetBytes(name) : AddChunk(GetBytes(name), "ID3 ", tag);
            const std::string path = folder.Path(std::string("b") + name);
            std::ofstream(path, std::ios::binary) << bytes;
            Containers data;
            Read(std::string("b") + name, &data);
            EXPECT_EQ(data.streams.size(), 1u) << name;
            EXPECT_EQ(data.general.Get<std::wstring>(L"KMDS.MetaData.Title"), L"") << name;
            EXPECT_EQ(data.general.Get<std::wstring>(L"KMDS.MetaData.Creator"), kept) << name;
            // Written anew, the tag would lack what is left out.
            data.general.SetString(L"KMDS.MetaData.Album", L"new");
            EXPECT_LT(handler->WriteToFile(folder.WidePath(std::string("b") + name).c_str(), &data), 0) << name;
            EXPECT_TRUE(ReadBytes(path) == bytes) << name;
        }
    }
}

// A file on a full disk: it can be made longer, but what is written there is lost.
struct FullDisk : FakeObject<StubStream>
{
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        ULARGE_INTEGER position{};
        file->Seek({0}, STREAM_SEEK_CUR, &position);
        *written = 0;
        return position.QuadPart + size > end ? STG_E_MEDIUMFULL : file->Write(buffer, size, written);
    }
    HRESULT Read(void* buffer, ULONG size, ULONG* read) override { return file->Read(buffer, size, read); }
    HRESULT Seek(LARGE_INTEGER move, DWORD origin, ULARGE_INTEGER* position) override
    {
        return file->Seek(move, origin, position);
    }
    HRESULT SetSize(ULARGE_INTEGER size) override { return file->SetSize(size); }
    HRESULT Stat(STATSTG* stat, DWORD flags) override { return file->Stat(stat, flags); }
    CComPtr<IStream> file;
    ULONGLONG end = 0;
};

TEST_F(MetaDataLibrary, NeverDamagesAFileOnAFullDisk)
{
    for (const char* const name : {"a.mp3", "a.flac", "a.ogg", "a.m4a", "a.wav", "a.aiff", "a.wma", "a.mka"})
    {
        const std::string path = folder.Make(name, std::string(Tone) + "-metadata title=old");
        for (const ULONGLONG room : {0, 4096, 20000}) // the last one for one of the two tags that some formats get
        {
            const std::string before = GetBytes(name);
            Containers data;
            Read(name, &data);
            data.general.SetString(L"KMDS.MetaData.Comment", std::wstring(15000, L'x').c_str());
            const auto disk = Make<FullDisk>();
            ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath(name).c_str(), STGM_READWRITE, &disk->file), S_OK);
            disk->end = std::filesystem::file_size(path) + room;
            const HRESULT hr = handler->WriteToStream(disk, &data);
            EXPECT_TRUE(hr == STG_E_MEDIUMFULL || (hr == S_OK && room > 15000)) << name << room;
            EXPECT_EQ(GetBytes(name) == before, hr != S_OK) << name << room;
        }
    }
}

// One of the reads fails, or one of those behind the first change lacks memory.
struct ShakyFile : FullDisk
{
    HRESULT Write(const void* buffer, ULONG size, ULONG* written) override
    {
        isChanged = true;
        return FullDisk::Write(buffer, size, written);
    }
    HRESULT Read(void* buffer, ULONG size, ULONG* read) override
    {
        if ((throws && !isChanged) || reads-- != 0)
            return FullDisk::Read(buffer, size, read);
        return throws ? throw std::bad_alloc() : STG_E_READFAULT;
    }
    int reads = 0;
    bool throws = false, isChanged = false;
};

TEST_F(MetaDataLibrary, LeavesAFileAsItWasOrSaysThatItIsDamaged)
{
    for (const char* const name : {"a.flac", "a.wav", "a.mka"})
        for (const bool throws : {false, true})
        {
            folder.Make(name, std::string(Tone) + "-metadata title=old");
            const std::string before = GetBytes(name);
            Containers data;
            Read(name, &data);
            data.general.SetString(L"KMDS.MetaData.Title", L"new");
            for (int reads = 0, isOver = 0; !isOver; ++reads)
            {
                const auto file = Make<ShakyFile>();
                ASSERT_EQ(SHCreateStreamOnFileW(folder.WidePath(name).c_str(), STGM_READWRITE, &file->file), S_OK);
                file->end = UINT32_MAX;
                file->reads = reads;
                file->throws = throws;
                const HRESULT hr = handler->WriteToStream(file, &data);
                EXPECT_TRUE(hr == S_OK || hr == KAMETADATA_E_FILE_DAMAGED || GetBytes(name) == before) << name << reads;
                isOver = file->reads >= 0;
                folder.Write(name, before);
            }
        }
}

TEST_F(MetaDataLibrary, LeavesAloneWhatItCannotOrNeedNotWrite)
{
    for (const auto& [name, arguments] : std::initializer_list<std::pair<const char*, const char*>>{
             {"a.aac", ""}, {"a.ac3", ""}, {"a.ts", ""}, {"long.wav", "-rf64 always"}})
    {
        folder.Make(name, std::string(Tone) + arguments);
        const std::string before = GetBytes(name);
        Containers data;
        Read(name, &data);
        data.general.SetString(L"KMDS.MetaData.Title", L"new");
        EXPECT_LT(handler->WriteToFile(folder.WidePath(name).c_str(), &data), 0) << name;
        EXPECT_TRUE(GetBytes(name) == before) << name;
    }

    folder.Make("a.flac", std::string(Tone) + "-metadata date=2004-05-06 -metadata title=old -metadata MOOD=calm");
    const std::string before = GetBytes("a.flac");
    Containers data;
    Read("a.flac", &data);
    EXPECT_EQ(data.general.GetInt32(L"KMDS.MetaData.ProductionYear"), 2004);
    EXPECT_EQ(handler->WriteToFile(folder.WidePath("a.flac").c_str(), &data), S_OK);
    EXPECT_TRUE(GetBytes("a.flac") == before);
    data.general.SetString(L"KMDS.MetaData.Title", L"");
    EXPECT_EQ(handler->WriteToFile(folder.WidePath("a.flac").c_str(), &data), S_OK);
    EXPECT_EQ(AskAbout(folder.Path("a.flac"), "format_tags=date,title,MOOD"), "2004-05-06,calm");
}

TEST_F(MetaDataLibrary, MeasuresSoundWhoseLengthIsOnlyGuessed)
{
    // The first second is silent and small: the bit rate at the start says nothing about the whole.
    folder.Make("a.aac", "-f lavfi -i \"aevalsrc='if(lt(t,4),0,random(0))':duration=8\" -c:a aac");
    Properties options;
    options.SetString(L"MDExtOpt.ThoroughExtraction", L"on");
    EXPECT_EQ(handler->SetOptions(&options), S_OK);
    Containers data;
    Read("a.aac", &data);
    ASSERT_EQ(data.streams.size(), 1u);
    EXPECT_NEAR(data.streams[0]->GetDouble(L"KMDS.MetaData.DurationPrecise"), 8, 0.1);
}
} // namespace
