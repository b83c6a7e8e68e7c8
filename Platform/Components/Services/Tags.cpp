/*
 * Reads and writes the text tags of media files with TagLib, over a stream whose changes can be
 * taken back. The container that probing found chooses the TagLib class in Formats; UseTags opens
 * the file with it, runs a function on it and restores the stream if anything failed. ReadFacts
 * probes, then takes the tags from what is kept for a known file or from the file itself.
 * WriteTags calls ReadFacts first, changes the properties whose text differs, and saves.
 * StreamFile remembers its first failure, so its result counts beside that of the function.
 */
#include "Tags.h"

#include "MovieTags.h"
#include "TagLimits.h"
#include "Media/Id3Limits.h"
#include "Media/KnownFiles.h"

#include <KavoMetaDataErrors.h>
#include <WorkInProgress.h>
#include <atlbase.h>

#include <aifffile.h>
#include <apefile.h>
#include <asffile.h>
#include <flacfile.h>
#include <id3v2framefactory.h>
#include <id3v2header.h>
#include <id3v2tag.h>
#include <infotag.h>
#include <mp4file.h>
#include <mpegfile.h>
#include <oggflacfile.h>
#include <opusfile.h>
#include <speexfile.h>
#include <tpropertymap.h>
#include <vorbisfile.h>
#include <wavfile.h>

#include <algorithm>
#include <memory>

namespace Services
{
namespace
{
// The type of the place at which TagLib inserts and removes: signed since its version 2.
template <class T> T GetStartType(void (TagLib::IOStream::*)(T, size_t));
using Start = decltype(GetStartType(&TagLib::IOStream::removeBlock));

// A stream as TagLib wants it. TagLib doesn't hear of failures: the first one is kept, and nothing is written behind
// it.
class StreamFile : public TagLib::IOStream
{
public:
    // The length is asked once and then kept up by the changes made here, so nobody else may
    // change the stream while this object is in use.
    explicit StreamFile(IStream* stream) : m_stream(stream)
    {
        ULARGE_INTEGER end{};
        Keep(m_stream->Seek({0}, STREAM_SEEK_END, &end));
        m_end = static_cast<long>(end.QuadPart);
    }
    HRESULT Result() const { return m_result; }
    // Takes all changes back, the last one first. Fails when the file isn't what it was.
    HRESULT Restore()
    {
        // The first failure is set aside, for Replace writes nothing while one is kept. It is put
        // back at the end, and the result is that of the restoring. A change that stopped halfway
        // makes it fail from the start.
        const HRESULT result = std::exchange(m_result, m_isBroken ? E_FAIL : S_OK);
        // Taken out first, since Replace adds its own changes to the list.
        const std::vector<Change> changes = std::exchange(m_changes, {});
        for (auto change = changes.rbegin(); change != changes.rend(); ++change)
            Replace(change->start, change->size, change->before);
        return std::exchange(m_result, result);
    }

    TagLib::FileName name() const override { return ""; }
    bool readOnly() const override { return false; }
    bool isOpen() const override { return true; }
    long tell() const override { return m_position; }
    void seek(long offset, Position origin) override
    {
        const long base = origin == Beginning ? 0 : origin == Current ? m_position : m_end;
        m_position = std::max(0L, base + offset);
    }
    long length() override { return m_end; }
    TagLib::ByteVector readBlock(unsigned long size) override
    {
        const auto left = static_cast<unsigned long>(std::clamp(m_end - m_position, 0L, long{INT32_MAX}));
        // No more memory than the rest of the file needs, whatever size is asked for.
        TagLib::ByteVector data(static_cast<unsigned>(std::min(size, left)));
        data.resize(static_cast<unsigned>(Read(m_position, data.data(), data.size())));
        m_position += data.size();
        // m_isAtTag still speaks of the block before this one: if that began with an ID3 header,
        // this is the content of the tag.
        if (m_isAtTag)
            Hide(data, Media::FindOverfullParts({data.data(), data.size()}, size));
        m_isAtTag = data.startsWith("ID3");
        return data;
    }
    void writeBlock(const TagLib::ByteVector& data) override
    {
        Replace(m_position, data.size(), {data.data(), data.size()});
        m_position += data.size();
    }
    void insert(const TagLib::ByteVector& data, Start start, unsigned long replaced) override
    {
        Replace(static_cast<long>(start), static_cast<long>(replaced), {data.data(), data.size()});
        m_position = static_cast<long>(start) + data.size();
    }
    void removeBlock(Start start, unsigned long size) override
    {
        Replace(static_cast<long>(start), static_cast<long>(size), {});
    }
    // A size behind the end makes the replaced count negative; Replace then lengthens the file
    // with zeros.
    void truncate(long size) override { Replace(size, m_end - size, {}); }

private:
    // So many bytes stand where these were.
    struct Change
    {
        // size counts the bytes that stand there now, before holds those they replaced; Restore
        // exchanges them again.
        long start, size;
        std::string before;
        bool MovesNothing() const { return size == std::ssize(before); }
    };

    // TagLib would write the tag without them.
    void Hide(TagLib::ByteVector& data, const std::vector<ByteRange>& parts)
    {
        for (const auto& [begin, end] : parts)
            std::fill(data.begin() + begin, data.begin() + end, '\0');
        // Stays set: from here on Replace refuses any change of the file.
        m_hidesParts |= !parts.empty();
    }
    void Keep(HRESULT hr)
    {
        if (SUCCEEDED(m_result))
            m_result = hr;
    }
    long Read(long position, char* data, size_t size)
    {
        size_t done = 0;
        Keep(m_stream->Seek({position}, STREAM_SEEK_SET, nullptr));
        // A stream may give less than it is asked for. Only nothing at all means the end, and the
        // caller then sees a short count, not a failure.
        for (ULONG part = 1; SUCCEEDED(m_result) && part > 0 && done < size; done += part)
        {
            part = 0;
            Keep(m_stream->Read(data + done, static_cast<ULONG>(size - done), &part));
        }
        return static_cast<long>(done);
    }
    void Write(long position, std::string_view data)
    {
        if (SUCCEEDED(m_result))
            Keep(m_stream->Seek({position}, STREAM_SEEK_SET, nullptr));
        for (ULONG part = 0; SUCCEEDED(m_result) && !data.empty(); data.remove_prefix(part))
        {
            part = 0;
            Keep(m_stream->Write(data.data(), static_cast<ULONG>(data.size()), &part));
            // Success without a byte written would keep this loop going for ever.
            if (!part)
                Keep(STG_E_MEDIUMFULL);
        }
    }
    void SetEnd(long end)
    {
        Keep(m_stream->SetSize({static_cast<ULONGLONG>(end)}));
        m_end = end;
    }

    // Every change of the file. What stands behind the replaced bytes moves with them.
    void Replace(long start, long replaced, std::string_view data)
    {
        if (m_hidesParts)
            Keep(HRESULT_FROM_WIN32(ERROR_UNSUPPORTED_TYPE));
        // An example: 25 bytes replace 10 at 20 in a file of 100. Then from is 20, rest 30 and
        // count 70; the file will end at 115, and the change notes 25 bytes at 20 in place of 10.
        // A start behind the end is pulled back to it, so that the gap belongs to the change.
        const long size = std::ssize(data), from = std::min(start, m_end);
        const long rest = std::clamp(start + replaced, from, m_end), count = m_end - rest; // what moves
        Change change{from, start + size - from, std::string(static_cast<size_t>(rest - from), '\0')};
        if (Read(from, change.before.data(), change.before.size()) < rest - from)
            Keep(STG_E_READFAULT);
        // All memory comes first: without it the file is as it was, too.
        const long end = start + size + count;
        // Room for copying or for the zeros of TakeRoom. It is 0 only when nothing moves and the
        // file gets no longer, so TakeRoom isn't called with an empty block, with which its loop
        // wouldn't end.
        const long moved = rest == start + size ? 0 : std::max(count, end - m_end);
        std::string block(static_cast<size_t>(std::min(moved, MostBytes)), '\0');
        // Remember appends to this list when the file has already changed; this way the new entry
        // finds its place there.
        if (m_changes.size() == m_changes.capacity())
            m_changes.reserve(2 * m_changes.size() + 1);
        if (end > m_end)
            TakeRoom(end, block);
        else if (end < m_end && SUCCEEDED(m_result)) // nothing is moved in a stream that can't be cut afterwards
            SetEnd(m_end);
        if (FAILED(m_result))
            return; // the file is as it was

        // If moving stops halfway, bytes may be overwritten that no change has noted. So Restore
        // then fails, and UseTags reports the file as damaged.
        m_isBroken = true; // until all has moved
        MoveBytes(rest, start + size, count, block);
        m_isBroken = FAILED(m_result);
        if (constexpr long smallest = 64; change.MovesNothing() && size > smallest)
            start += LeaveOutSame(change, data);
        // Noted before it is written, so that Restore also takes back a write that failed halfway.
        Remember(std::move(change));
        Write(start, data);
        if (end < m_end && SUCCEEDED(m_result))
            SetEnd(end);
    }
    // Before anything is moved: a file that was only made longer can still find the disk full later.
    void TakeRoom(long end, std::string_view zeros)
    {
        for (long at = m_end; SUCCEEDED(m_result) && at < end; at += std::ssize(zeros))
            Write(at, zeros.substr(0, static_cast<size_t>(end - at)));
        // On failure the old length is set again; if even that fails, the file counts as broken.
        if (SUCCEEDED(m_result))
            m_end = end;
        else
            m_isBroken |= FAILED(m_stream->SetSize({static_cast<ULONGLONG>(m_end)}));
    }
    void MoveBytes(long from, long to, long count, std::string& block)
    {
        // Blocks go from the last to the first when the bytes move towards the end, or they would
        // overwrite what isn't read yet. 2.5 MiB in blocks of 1 MiB are copied from offsets 1.5,
        // 0.5 and 0 MiB.
        for (long done = 0; SUCCEEDED(m_result) && from != to && done < count;)
        {
            const long part = std::min(count - done, std::ssize(block));
            const long offset = to > from ? count - done - part : done; // from the end when it moves there
            if (Read(from + offset, block.data(), static_cast<size_t>(part)) < part)
                Keep(STG_E_READFAULT);
            Write(to + offset, std::string_view(block).substr(0, static_cast<size_t>(part)));
            done += part;
        }
    }
    // All pages of an Ogg file come again whole, for a number in their head. Returns what is left out in front.
    static long LeaveOutSame(Change& change, std::string_view& data)
    {
        // Both have the same length, which Replace has tested. When abcdef becomes abXdef, the
        // front is 2, one byte is left, and the change is that one at start + 2. Equal data leaves
        // nothing to write.
        const auto front = std::ranges::mismatch(change.before, data).in1 - change.before.begin();
        change.before.erase(0, static_cast<size_t>(front));
        data.remove_prefix(static_cast<size_t>(front));
        while (!data.empty() && data.back() == change.before.back())
        {
            data.remove_suffix(1);
            change.before.pop_back();
        }
        change.start += front;
        change.size = std::ssize(data);
        return front;
    }
    // Tables are written number by number.
    void Remember(Change change)
    {
        Change* const last = m_changes.empty() ? nullptr : &m_changes.back();
        // Two changes in a row that move nothing and touch each other become one: 4 bytes at 100
        // and then 4 at 104 are 8 at 100. Had one of them moved bytes, the places would no longer
        // match.
        if (last && last->MovesNothing() && change.MovesNothing() && last->start + last->size == change.start)
        {
            last->before += change.before;
            last->size += change.size;
        }
        else
            m_changes.push_back(std::move(change));
    }

    static constexpr long MostBytes = 1 << 20; // at once
    CComPtr<IStream> m_stream;
    long m_position = 0, m_end = 0;
    HRESULT m_result = S_OK;
    std::vector<Change> m_changes;
    bool m_isBroken = false; // by half a change, which can't be taken back
    bool m_isAtTag = false;  // the header of an ID3 tag was read last
    bool m_hidesParts = false;
};

// ------------------------------------------------------------------------------------------------------------ formats
// AVI and Wave files don't tell how their texts are coded.
struct RiffTexts : TagLib::RIFF::Info::StringHandler
{
    // TagLib keeps just the pointer, so the handler must live as long as files may be read;
    // riffTexts does.
    RiffTexts() { TagLib::RIFF::Info::Tag::setStringHandler(this); }
    TagLib::String parse(const TagLib::ByteVector& data) const override
    {
        const std::string text(data.begin(), std::find(data.begin(), data.end(), '\0'));
        return TagLib::String(Utf8FromWide(Media::ReadText(text)), TagLib::String::UTF8);
    }
};
const RiffTexts riffTexts;

// TagLib makes tables at its first use, without a lock. So that is here, while the library is loaded; the end of the
// process then also destroys them after our work.
template <class Tag> bool UseTables()
{
    Tag tag;
    tag.setTitle("text");
    return tag.setProperties(tag.properties()).isEmpty();
}
const bool hasTables =
    UseTables<TagLib::ID3v2::Tag>() && UseTables<TagLib::MP4::Tag>() && UseTables<TagLib::ASF::Tag>();

using FilePtr = std::unique_ptr<TagLib::File>;

// Null for a file that TagLib would damage, or be damaged by: it doesn't know the large sizes of long WAVE files.
template <class File> FilePtr OpenFile(TagLib::IOStream* stream)
{
    if constexpr (std::is_base_of_v<TagLib::RIFF::File, File>)
    {
        if (stream->length() > long{UINT32_MAX} || stream->readBlock(4) == "RF64")
            return nullptr;
        stream->seek(0);
    }
    if constexpr (std::is_same_v<TagLib::MP4::File, File>)
    {
        // Asked before the file is made, since TagLib's constructor already reads the boxes.
        if (!HasSoundBoxes(*stream))
            return nullptr;
    }
    // Classes that want a frame factory for ID3 tags can't be made from the stream and a flag
    // alone. The false tells TagLib not to read the audio properties.
    if constexpr (std::is_constructible_v<File, TagLib::IOStream*, bool>)
        return std::make_unique<File>(stream, false);
    else
        return std::make_unique<File>(stream, TagLib::ID3v2::FrameFactory::instance(), false);
}

struct FormatRow
{
    const wchar_t* container;
    const wchar_t* stream; // format of the first one; null: any
    FilePtr (*open)(TagLib::IOStream* stream);
};
// An Ogg file also needs a row for the format of its first stream; with another one in front, such
// as a video, it has no tags here.
constexpr FormatRow Formats[] = {
    {L"MP3", nullptr, OpenFile<TagLib::MPEG::File>},          {L"MPEG4", nullptr, OpenFile<TagLib::MP4::File>},
    {L"MOV", nullptr, OpenFile<TagLib::MP4::File>},           {L"3GPP", nullptr, OpenFile<TagLib::MP4::File>},
    {L"3GPP2", nullptr, OpenFile<TagLib::MP4::File>},         {L"FLAC", nullptr, OpenFile<TagLib::FLAC::File>},
    {L"OGG", L"VORBIS", OpenFile<TagLib::Ogg::Vorbis::File>}, {L"OGG", L"OPUS", OpenFile<TagLib::Ogg::Opus::File>},
    {L"OGG", L"SPEEX", OpenFile<TagLib::Ogg::Speex::File>},   {L"OGG", L"FLAC", OpenFile<TagLib::Ogg::FLAC::File>},
    {L"WAVE", nullptr, OpenFile<TagLib::RIFF::WAV::File>},    {L"AIFF", nullptr, OpenFile<TagLib::RIFF::AIFF::File>},
    {L"ASF", nullptr, OpenFile<TagLib::ASF::File>},           {L"APE", nullptr, OpenFile<TagLib::APE::File>},
    {L"MATROSKA", nullptr, OpenFile<MatroskaFile>},           {L"AVI", nullptr, OpenFile<AviFile>},
};

// ID3 tags in the version that all players read, unless the file has a newer one already. They are never
// unsynchronised.
TagLib::ID3v2::Version GetVersion(const TagLib::ID3v2::Tag* tag, bool exists)
{
    // A tag of version 2.4 stays one; 2.2, 2.3 and files without a tag get 2.3.
    return exists && tag->header()->majorVersion() >= 4 ? TagLib::ID3v2::v4 : TagLib::ID3v2::v3;
}

// TagLib leaves the old one in the header.
void WriteAsfSize(TagLib::File& file)
{
    constexpr long SizeOffset = 40;
    const TagLib::ByteVector fileProperties("\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11\x8E\xE4\x00\xC0\x0C\x20\x53\x65", 16);
    const auto at = file.find(fileProperties);
    if (at < 0)
        return;
    // Runs after saving, when the length is final. The number has 64 bits, lowest byte first.
    file.seek(at + SizeOffset);
    file.writeBlock(TagLib::ByteVector::fromLongLong(file.length(), false));
}

bool Save(TagLib::File& file)
{
    using namespace TagLib;
    // MPEG, WAVE and AIFF take the version of the ID3 tag, for which the common save has no
    // parameter. StripNone keeps the kinds of tag that aren't written, and DoNotDuplicate keeps
    // ID3v1 and ID3v2 from being filled from each other.
    if (const auto mpeg = dynamic_cast<MPEG::File*>(&file))
        return mpeg->save(MPEG::File::AllTags, File::StripNone, GetVersion(mpeg->ID3v2Tag(), mpeg->hasID3v2Tag()),
                          File::DoNotDuplicate);
    if (const auto wave = dynamic_cast<RIFF::WAV::File*>(&file))
        return wave->save(RIFF::WAV::File::AllTags, File::StripNone, GetVersion(wave->ID3v2Tag(), wave->hasID3v2Tag()));
    if (const auto aiff = dynamic_cast<RIFF::AIFF::File*>(&file))
        return aiff->save(GetVersion(aiff->tag(), aiff->hasID3v2Tag()));
    if (!file.save())
        return false;
    if (dynamic_cast<ASF::File*>(&file))
        WriteAsfSize(file);
    return true;
}

// -------------------------------------------------------------------------------------------------------------- names
struct TagRow
{
    const wchar_t* name;
    const char* key; // TagLib's
    bool isNumber = false;
};
// Rows are compared with these by address and not by letters, so the table has to use the same
// constants.
constexpr const wchar_t *Track = L"TrackNumber", *TrackCount = L"NumberOfTracks";
constexpr TagRow Tags[] = {
    {L"Title", "TITLE"},
    {L"Creator", "ARTIST"},
    {L"Album", "ALBUM"},
    {L"AlbumArtist", "ALBUMARTIST"},
    {L"Genre", "GENRE"},
    {L"Composer", "COMPOSER"},
    {L"Comment", "COMMENT"},
    {Track, "TRACKNUMBER", true},
    {TrackCount, "TRACKNUMBER", true}, // "3/12"
    {L"ProductionYear", "DATE", true},
    {L"DiscNumber", "DISCNUMBER", true},
    {L"Director", "DIRECTOR"},
    {L"Producer", "PRODUCER"},
    {L"SubTitle", "SUBTITLE"},
    {L"Summary", "SUMMARY"},
    {L"Subject", "SUBJECT"},
    {L"Studio", "STUDIO"},
    {L"OfficialWWW", "OFFICIALWWW"},
    {L"ReleaseDate", "RELEASE_DATE"},
    {L"ReplayGainTrackGain", "REPLAYGAIN_TRACK_GAIN"},
    {L"ReplayGainTrackPeak", "REPLAYGAIN_TRACK_PEAK"},
    {L"ReplayGainAlbumGain", "REPLAYGAIN_ALBUM_GAIN"},
    {L"ReplayGainAlbumPeak", "REPLAYGAIN_ALBUM_PEAK"},
    {L"GracenoteFileID", "GRACENOTEFILEID"},
    {L"GracenoteExtData", "GRACENOTEEXTDATA"},
};

// MP4 and ASF take only names that TagLib knows as properties; the others stand beside them under their own names.
const std::string Mp4Name = "----:com.apple.iTunes:";

// Empty for other formats and for names that aren't there. contains comes first, for front of an
// empty list isn't allowed. Of several ASF attributes only the first is taken.
TagLib::StringList GetFreeText(const TagLib::File& file, const char* key)
{
    if (const auto mp4 = dynamic_cast<const TagLib::MP4::File*>(&file))
        return mp4->tag()->contains(Mp4Name + key) ? mp4->tag()->item(Mp4Name + key).toStringList()
                                                   : TagLib::StringList();
    const auto asf = dynamic_cast<const TagLib::ASF::File*>(&file);
    return asf && asf->tag()->contains(key) ? asf->tag()->attribute(key).front().toString() : TagLib::StringList();
}
// An empty list removes the entry. ASF gets several texts as one, joined by semicolons; other
// formats are left alone.
void SetFreeText(const TagLib::File& file, const char* key, const TagLib::StringList& texts)
{
    if (const auto mp4 = dynamic_cast<const TagLib::MP4::File*>(&file))
        texts.isEmpty() ? mp4->tag()->removeItem(Mp4Name + key) : mp4->tag()->setItem(Mp4Name + key, texts);
    if (const auto asf = dynamic_cast<const TagLib::ASF::File*>(&file))
        texts.isEmpty() ? asf->tag()->removeItem(key) : asf->tag()->setAttribute(key, texts.toString("; "));
}

TagLib::PropertyMap GetProperties(const TagLib::File& file)
{
    if (const auto movie = dynamic_cast<const MovieFile*>(&file))
        return movie->texts;
    TagLib::PropertyMap properties = file.properties();
    for (const TagRow& row : Tags)
    {
        // A text under its own name wins over a property with the same key.
        if (const TagLib::StringList texts = GetFreeText(file, row.key); !texts.isEmpty())
            properties.replace(row.key, texts);
    }
    return properties;
}
void SetProperties(TagLib::File& file, const TagLib::PropertyMap& properties)
{
    if (const auto movie = dynamic_cast<MovieFile*>(&file))
    {
        movie->texts = properties;
        return;
    }
    const TagLib::PropertyMap refused = file.setProperties(properties);
    for (const TagRow& row : Tags)
    {
        // Two cases: what TagLib refused is stored under its own name, and what is no longer
        // wanted is removed there, since refused has an empty list for it.
        if (refused.contains(row.key) || !properties.contains(row.key))
            SetFreeText(file, row.key, refused[row.key]);
    }
}

// Windows Media tells the size of a text in 16 bits.
std::wstring Shorten(const TagLib::File& file, const std::wstring& text)
{
    // 16,000 letters of four bytes are 64,000 bytes, below the 65,535 that 16 bits can tell.
    constexpr size_t LongestInAsf = 16'000; // a letter takes up to four bytes
    const size_t longest = dynamic_cast<const TagLib::ASF::File*>(&file) ? LongestInAsf : Media::LongestText;
    return text.substr(0, longest);
}

// Some writers put a value into two fields that have the same meaning.
TagLib::String JoinOnce(const TagLib::StringList& texts)
{
    TagLib::StringList once;
    for (const TagLib::String& text : texts)
    {
        if (!once.contains(text))
            once.append(text);
    }
    return once.toString("; ");
}

TagList GetTags(const TagLib::PropertyMap& properties)
{
    TagList tags;
    for (const TagRow& row : Tags)
    {
        std::wstring text = Media::ReadText(JoinOnce(properties[row.key]).to8Bit(true));
        // Leaves what follows the slash: "3/12" becomes "12". Without a slash the whole text goes:
        // for "3" it erases 0 + 1 letters. For an empty text size() - 1 wraps to the largest
        // number and the + 1 back to 0, so nothing is erased.
        if (row.name == TrackCount)
            text.erase(0, std::min(text.find(L'/'), text.size() - 1) + 1);
        if (row.isNumber)
            text = Media::ReadNumber(row.name, text);
        if (!text.empty())
            tags[row.name] = text;
    }
    return tags;
}

// Runs something on the tags of a file whose format has them.
template <class Function> HRESULT UseTags(IStream* stream, const Media::MediaFacts& facts, const Function& function)
{
    const auto format = std::ranges::find_if(Formats, [&](const FormatRow& row) {
        return facts.container == row.container &&
               (!row.stream || (!facts.streams.empty() && facts.streams[0].format == row.stream));
    });
    if (format == std::end(Formats) || facts.hasEndlessTexts) // TagLib copies them many times
        return HRESULT_FROM_WIN32(ERROR_UNSUPPORTED_TYPE);
    const WorkInProgress work;
    if (work.IsTooLate())
        return E_ABORT;
    // Stands outside the lambda, since it has to outlive the TagLib file and still know the
    // changes afterwards.
    StreamFile bytes(stream);
    const HRESULT hr = Guarded([&] {
        const FilePtr file = format->open(&bytes);
        return !file             ? HRESULT_FROM_WIN32(ERROR_UNSUPPORTED_TYPE)
               : file->isValid() ? function(*file)
                                 : HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
    });
    // Any failure takes back all changes, even where the stream did its work and only the function
    // failed. Restoring needs memory, so it is guarded, too. Only when it fails is the file
    // reported as damaged.
    if ((FAILED(hr) || FAILED(bytes.Result())) && FAILED(Guarded([&] { return bytes.Restore(); })))
        return KAMETADATA_E_FILE_DAMAGED;
    // The stream's own failure comes first: TagLib may have reported success in spite of it.
    return FAILED(bytes.Result()) ? bytes.Result() : hr;
}
} // namespace

HRESULT ReadFacts(IStream* stream, Media::MediaFacts* facts)
{
    return Guarded([&] {
        HRESULT hr = Media::ProbeStream(stream, facts);
        ULARGE_INTEGER start{};
        // The place is noted after probing and set again at the end, since the reader and TagLib
        // move it.
        if (SUCCEEDED(hr))
            hr = stream->Seek({0}, STREAM_SEEK_CUR, &start);
        if (FAILED(hr))
            return hr;
        // Clients ask several times, and a tag may have megabytes of pictures.
        CComPtr<IByteReader> reader;
        const auto identity =
            SUCCEEDED(Media::CreateStreamReader(stream, &reader)) ? Media::IdentifyFile(reader) : std::nullopt;
        const std::shared_ptr<Media::KnownFile> known = identity ? Media::FindKnownFile(*identity) : nullptr;
        // Tags that can't be read don't make ReadFacts fail: the facts then keep what probing
        // found. Only a successful reading is kept for the file, so after a failure the next call
        // tries again. What TagLib finds takes the place of a probed tag of the same name.
        if (const auto tags = known ? known->GetAllTags() : std::nullopt)
            facts->tags = *tags;
        else if (SUCCEEDED(UseTags(stream, *facts,
                                   [&](const TagLib::File& file) {
                                       for (auto& [name, text] : GetTags(GetProperties(file)))
                                           facts->tags[name] = text;
                                       return S_OK;
                                   })) &&
                 known)
            known->KeepAllTags(facts->tags);
        return stream->Seek({static_cast<LONGLONG>(start.QuadPart)}, STREAM_SEEK_SET, nullptr);
    });
}

HRESULT WriteTags(IStream* stream, const TagList& tags)
{
    return Guarded([&] {
        Media::MediaFacts facts;
        const HRESULT hr = ReadFacts(stream, &facts);
        return FAILED(hr) ? hr : UseTags(stream, facts, [&](TagLib::File& file) {
            // What the file has, with the given tags laid over it: names that aren't given keep
            // their text, and an empty text removes the tag. Names without a row in Tags change
            // nothing.
            TagList wanted = facts.tags;
            for (const auto& [name, text] : tags)
                wanted[name] = text;
            TagLib::PropertyMap properties = GetProperties(file);
            bool isChanged = false;
            for (const TagRow& row : Tags)
            {
                // Only what differs: a tag can hold more than its value here, such as a whole date.
                std::wstring text = Shorten(file, wanted[row.name]);
                if (text == facts.tags[row.name])
                    continue;
                // Both share one field, so a change of either writes both: track 3 of 12 gives
                // "3/12", a count alone "0/12", a track alone "3".
                if (row.name == Track || row.name == TrackCount)
                {
                    const std::wstring& count = wanted[TrackCount];
                    text = wanted[Track];
                    if (!count.empty())
                        text = (text.empty() ? L"0" : text) + L"/" + count;
                }
                if (text.empty())
                    properties.erase(row.key);
                else
                    properties.replace(row.key, TagLib::String(Utf8FromWide(text), TagLib::String::UTF8));
                isChanged = true;
            }
            if (!isChanged)
                return S_OK;
            SetProperties(file, properties);
            // false becomes a failure, upon which UseTags takes back what was written so far.
            return Save(file) ? S_OK : STG_E_CANTSAVE;
        });
    });
}

bool IsNumberTag(const std::wstring& name)
{
    const auto row = std::ranges::find(Tags, name, &TagRow::name);
    return row != std::end(Tags) && row->isNumber;
}
} // namespace Services
