/*
 * Reads and rewrites the tags of AVI and Matroska films in place. Each constructor walks the
 * structure of its container, fills `texts`, remembers where tags may be written and marks the
 * file invalid if that layout doesn't suit. `save` relies on those remembered positions, so it
 * belongs after a constructor that left the file valid. It first builds the new bytes in memory,
 * fitting them into the space in front of the pictures and padding what remains, and then writes.
 * What needs more space goes to the end of the file, and the size field at the start is updated to
 * cover it.
 */
#include "MovieTags.h"

#include "Media/Probe.h"

#include <infotag.h>

#include <algorithm>

namespace Services
{
using TagLib::ByteVector;
using TagLib::String;

constexpr long MaxBytes = 1 << 20; // of all tags

void MovieFile::Write(long at, const ByteVector& bytes)
{
    seek(at);
    writeBlock(bytes);
}

// --------------------------------------------------------------------------------------------------------------- AVI
namespace
{
// Texts claim the room in this order when saving, so the earlier rows are the likelier ones to
// stay in front of the pictures.
constexpr struct
{
    const char *key, *field;
} AviFields[] = {{"TITLE", "INAM"}, {"ARTIST", "IART"},  {"ALBUM", "IPRD"},      {"GENRE", "IGNR"},
                 {"DATE", "ICRD"},  {"COMMENT", "ICMT"}, {"TRACKNUMBER", "IPRT"}};

// The name must have 4 characters. The size is little-endian and leaves out the padding byte that
// keeps the next chunk at an even position: 5 bytes of data give a size of 5 but a chunk of 8 + 5
// + 1 = 14 bytes.
ByteVector MakeChunk(const char* name, const ByteVector& data)
{
    ByteVector chunk = ByteVector(name, 4) + ByteVector::fromUInt(data.size(), false) + data;
    if (data.size() % 2)
        chunk.append('\0');
    return chunk;
}
} // namespace

// Looks at no more than `MaxChunks` chunks at the top level, starting at 12, behind the RIFF
// header. Reading goes on after the pictures, because a list of texts may follow them.
AviFile::AviFile(TagLib::IOStream* stream, bool) : MovieFile(stream)
{
    constexpr int MaxChunks = 100;
    seek(4);
    if (8 + long{readBlock(4).toUInt(false)} == length()) // the pictures of longer films come in several such parts
        m_rest = length();
    long at = 12;
    for (int i = 0; i < MaxChunks; ++i)
    {
        seek(at);
        const ByteVector header = readBlock(12);
        if (header.size() < 12)
            break;
        const long size = header.toUInt(4, false);
        const bool isList = header.startsWith("LIST"), isInfo = isList && header.containsAt("INFO", 8);
        // The room is the unbroken run of JUNK and INFO chunks right before the pictures; another
        // chunk in between sets `m_begin` back to 0. With JUNK at 5000 and the pictures at 6000 it
        // has 1000 bytes. Behind the pictures, an INFO list that ends exactly where the file does
        // moves `m_rest` to its start, so that `save` replaces it instead of adding a second one.
        if (isList && header.containsAt("movi", 8))
            m_end = at;
        else if (m_end)
            m_rest = isInfo && at + 8 + size == m_rest ? at : m_rest;
        else if (!isInfo && !header.startsWith("JUNK"))
            m_begin = 0;
        else if (!m_begin)
            m_begin = at;
        if (isInfo)
        {
            seek(at + 8);
            const TagLib::RIFF::Info::Tag info(readBlock(std::min(size, MaxBytes)));
            for (const auto& row : AviFields)
                if (const String text = info.fieldText(row.field); !text.isEmpty())
                    texts.replace(row.key, text);
        }
        at += 8 + size + size % 2;
    }
    setValid(m_begin && m_end);
}

// Texts that don't fit into the room go to the end of the file. If `m_rest` is 0 or the file would
// outgrow the 32-bit size field, they are left out and the call still succeeds.
bool AviFile::save()
{
    const auto room = static_cast<unsigned>(m_end - m_begin);
    const auto makeList = [](const ByteVector& fields) {
        return fields.isEmpty() ? fields : MakeChunk("LIST", ByteVector("INFO", 4) + fields);
    };
    ByteVector fields, others;
    for (const auto& row : AviFields)
    {
        const std::string text = Media::WriteText(WideFromUtf8(texts[row.key].toString("; ").to8Bit(true)));
        if (text.empty())
            continue;
        // The zero at the end of the text counts as data: "Rock" has 5 bytes and becomes a chunk
        // of 14.
        const ByteVector field = MakeChunk(row.field, {text.c_str(), static_cast<unsigned>(text.size() + 1)});
        (makeList(fields + field).size() + 8 > room ? others : fields).append(field);
    }
    const ByteVector list = makeList(fields), rest = makeList(others);
    if (room < list.size() + 8)
        return false;
    // The JUNK chunk fills the room to the last byte, so the pictures stay where the index expects
    // them. Its header is the 8 that is reserved above: in a room of 1000, a list of 200 leaves
    // 792 zeros.
    Write(m_begin, list + MakeChunk("JUNK", ByteVector(room - list.size() - 8, '\0')));
    if (m_rest && m_rest + long{rest.size()} <= long{UINT32_MAX})
    {
        // Replaces everything from `m_rest` on, so an earlier list disappears even if `rest` is
        // empty. The size at 4 has to be written afterwards, as it depends on the new length.
        insert(rest, m_rest, static_cast<unsigned long>(length() - m_rest));
        Write(4, ByteVector::fromUInt(static_cast<unsigned>(length() - 8), false));
    }
    return true;
}

// ---------------------------------------------------------------------------------------------------------- Matroska
namespace
{
// The ids include the bits that mark their length, just as they stand in the file, so
// `ReadElement` can compare them and `MakeElement` can write them unchanged.
enum Id : unsigned
{
    Ebml = 0x1A45DFA3,
    Segment = 0x18538067,
    SeekHead = 0x114D9B74,
    Seek = 0x4DBB,
    SeekId = 0x53AB,
    SeekPosition = 0x53AC,
    Void = 0xEC,
    Checksum = 0xBF,
    Info = 0x1549A966,
    Title = 0x7BA9,
    Cluster = 0x1F43B675,
    Tags = 0x1254C367,
    Tag = 0x7373,
    Targets = 0x63C0,
    TargetTypeValue = 0x68CA,
    TargetType = 0x63CA,
    SimpleTag = 0x67C8,
    TagName = 0x45A3,
    TagString = 0x4487,
};

// What other writers call them; the rest has the same name.
constexpr struct
{
    const char *key, *name;
} MatroskaNames[] = {{"ALBUMARTIST", "ALBUM_ARTIST"}, {"DATE", "DATE_RELEASED"}, {"TRACKNUMBER", "PART_NUMBER"}};

// The lowest `size` bytes, big-endian; higher ones are cut off.
ByteVector MakeNumber(unsigned long long value, unsigned size)
{
    return ByteVector::fromLongLong(static_cast<long long>(value)).mid(8 - size);
}
// The size of an element in 8 bytes; the first one says so.
ByteVector MakeSize(unsigned long long size)
{
    // 1000 becomes 01 00 00 00 00 00 03 E8. As the width is fixed, `save` can overwrite the size
    // of the segment without moving anything.
    return MakeNumber(size | 1ULL << 56, 8);
}
ByteVector MakeElement(unsigned id, const ByteVector& data)
{
    // 0x7F would give the byte 0xFF, which stands for an unknown size. So 126 is written as FE,
    // and 127 takes the 8-byte form.
    constexpr unsigned LargestShort = 0x7E;
    const unsigned idSize = id > 0xFFFFFF ? 4 : id > 0xFF ? 2 : 1;
    return MakeNumber(id, idSize) +
           (data.size() <= LargestShort ? MakeNumber(0x80 | data.size(), 1) : MakeSize(data.size())) + data;
}
// Fills a gap of at least 2 bytes.
ByteVector MakeVoid(unsigned size)
{
    // From 9 bytes on there is space for the long size: 1 + 8 + the rest. Below that the short one
    // is used, so 5 becomes EC 83 00 00 00. A single byte can't hold both id and size, which is
    // why `save` treats a gap of 1 as no fit.
    return size >= 9 ? MakeNumber(Void, 1) + MakeSize(size - 9) + ByteVector(size - 9, '\0')
                     : MakeNumber(Void, 1) + MakeNumber(0x80 | (size - 2), 1) + ByteVector(size - 2, '\0');
}
// Position and id have fixed widths, so an entry takes 21 bytes whatever its values: 3 for its own
// header, 7 for the id and 11 for the position. `MakeHead` needs this to know the size of the list
// before the positions.
ByteVector MakeEntry(unsigned id, long position)
{
    return MakeElement(Seek, MakeElement(SeekId, MakeNumber(id, 4)) +
                                 MakeElement(SeekPosition, MakeNumber(static_cast<unsigned long long>(position), 8)));
}
} // namespace

// Elements end within their parent; a size that is left open belongs to a broadcast, not to a file.
MatroskaFile::Element MatroskaFile::ReadElement(long at, long limit)
{
    // An id has up to 4 bytes and a size up to 8, so 12 are enough for any header.
    const ByteVector bytes = ReadBytes(at, std::min(at + 12, limit));
    const auto length = [&](unsigned offset) {
        // The place of the first set bit is the length: 0x1A gives 4, 0x80 gives 1. A zero or
        // absent byte gives 9, which the check below refuses.
        unsigned count = 1;
        for (unsigned char first = offset < bytes.size() ? bytes[offset] : 0; count <= 8 && !(first & 0x80);
             first <<= 1)
            ++count;
        return count;
    };
    const unsigned idSize = length(0), sizeSize = length(idSize);
    if (idSize > 4 || sizeSize > 8 || idSize + sizeSize > bytes.size())
        return {};
    // Removes the length mark: 40 02 has two bytes, the mask is 0x3FFF and the size 2. All ones
    // mean an unknown size.
    const auto mask = (1ULL << 7 * sizeSize) - 1;
    const auto size =
        static_cast<unsigned long long>((ByteVector(8 - sizeSize, '\0') + bytes.mid(idSize, sizeSize)).toLongLong()) &
        mask;
    const long data = at + static_cast<long>(idSize + sizeSize);
    if (size == mask || size > static_cast<unsigned long long>(limit - data))
        return {};
    return {bytes.toUInt(0, idSize), at, data, data + static_cast<long>(size)};
}

std::vector<MatroskaFile::Element> MatroskaFile::ReadChildren(const Element& parent)
{
    constexpr size_t MaxChildren = 1000;
    std::vector<Element> children;
    // An element has at least two bytes of header, so each round moves forward. The first
    // unreadable child ends the list, and those before it are kept.
    for (long at = parent.data; at < parent.end && children.size() < MaxChildren; at = children.back().end)
    {
        const Element child = ReadElement(at, parent.end);
        if (!child.id)
            break;
        children.push_back(child);
    }
    return children;
}

// Cuts off silently after `MaxBytes`. `save` and `ReadTags` refuse larger heads and tags, so what
// they copy is whole.
ByteVector MatroskaFile::ReadBytes(long from, long to)
{
    seek(from);
    return readBlock(static_cast<unsigned long>(std::clamp(to - from, 0L, MaxBytes)));
}

MatroskaFile::MatroskaFile(TagLib::IOStream* stream, bool) : MovieFile(stream)
{
    const long size = length();
    // The segment follows the first element. If that can't be read, its end is 0 and the same
    // bytes fail again, which leaves the id at 0.
    m_segment = ReadElement(ReadElement(0, size).end, size);
    const Element contents = ReadElement(m_segment.data, m_segment.end);
    // `save` appends at the end of the segment, so this must be the end of the file, too. The 12
    // bytes are an id of 4 and a size of 8, the only form that `MakeSize` can overwrite.
    setValid(m_segment.id == Segment && m_segment.end == size && m_segment.data - m_segment.begin == 12 &&
             contents.id == SeekHead);
    if (!isValid())
        return;
    String title;
    for (const Element& entry : ReadChildren(contents))
    {
        long position = 0;
        for (const Element& field : ReadChildren(entry))
        {
            const ByteVector number = ReadBytes(field.data, std::min(field.end, field.data + 8));
            if (field.id == SeekPosition)
                position = static_cast<long>((ByteVector(8 - number.size(), '\0') + number).toLongLong());
        }
        if (entry.id != Seek || position <= 0 || position >= size)
            continue;
        // Positions count from the data of the segment, not from the start of the file. An element
        // that can't be read has `begin` 0, and `MakeHead` drops it later.
        const Element element = ReadElement(m_segment.data + position, m_segment.end);
        if (element.id == Tags)
            ReadTags(element);
        else
            m_contents.push_back(element);
        if (element.id == Info)
            for (const Element& field : ReadChildren(element))
                if (field.id == Title)
                    title = String(ReadBytes(field.data, field.end), String::UTF8);
    }
    // The title in the tags goes first, as the one here may have been shortened by `save`.
    if (!title.isEmpty() && !texts.contains("TITLE"))
        texts.replace("TITLE", title);
}

// Tags of the whole film become texts; those of single tracks or chapters are kept as they are.
void MatroskaFile::ReadTags(const Element& tags)
{
    // The list of contents may name the same tags twice; reading them again would count their
    // bytes and copy `m_otherTags` double.
    if (std::ranges::find(m_oldTags, tags.begin, &Element::begin) != m_oldTags.end())
        return;
    m_oldTags.push_back(tags);
    m_tagBytes += tags.end - tags.begin;
    setValid(isValid() && m_tagBytes <= MaxBytes);
    if (!isValid())
        return;
    for (const Element& tag : ReadChildren(tags))
    {
        if (tag.id != Tag)
            continue;
        const std::vector<Element> parts = ReadChildren(tag);
        // Anything in the targets besides the two kinds of level, such as the number of a track,
        // ties the tag to a part. Missing or empty targets mean the whole film.
        const bool isOfPart = std::ranges::any_of(parts, [&](const Element& part) {
            return part.id == Targets && std::ranges::any_of(ReadChildren(part), [](const Element& target) {
                       return target.id != TargetType && target.id != TargetTypeValue;
                   });
        });
        if (isOfPart)
            m_otherTags.append(ReadBytes(tag.begin, tag.end));
        for (const Element& part : parts)
        {
            if (part.id != SimpleTag || isOfPart)
                continue;
            String name, text;
            for (const Element& field : ReadChildren(part))
                if (field.id == TagName || field.id == TagString)
                    (field.id == TagName ? name : text) = String(ReadBytes(field.data, field.end), String::UTF8);
            for (const auto& row : MatroskaNames)
                if (name == row.name)
                    name = row.key;
            if (!name.isEmpty())
                texts.replace(name, text);
        }
    }
}

// Starts with the untouched tags of parts and adds one tag for the whole film, if there are texts.
// The names are turned back by the same table that `ReadTags` uses.
ByteVector MatroskaFile::MakeTags(bool withTitle)
{
    constexpr unsigned Song = 30; // or a chapter; without it players take the title for that of an album
    ByteVector tag;
    for (const auto& [key, values] : texts)
    {
        if (key == "TITLE" && !withTitle)
            continue;
        String name = key;
        for (const auto& row : MatroskaNames)
            if (name == row.key)
                name = row.name;
        tag.append(MakeElement(SimpleTag, MakeElement(TagName, name.data(String::UTF8)) +
                                              MakeElement(TagString, values.toString("; ").data(String::UTF8))));
    }
    ByteVector tags = m_otherTags;
    if (!tag.isEmpty())
        tags.append(MakeElement(Tag, MakeElement(Targets, MakeElement(TargetTypeValue, MakeNumber(Song, 1))) + tag));
    return MakeElement(Tags, tags);
}

bool MatroskaFile::save()
{
    // Collects what stands before the first cluster. This stretch is rebuilt in exactly its old
    // length, so the clusters keep their positions.
    std::vector<Element> head;
    long headEnd = m_segment.data;
    for (Element element = ReadElement(headEnd, m_segment.end); element.id && element.id != Cluster;
         element = ReadElement(headEnd, m_segment.end))
    {
        head.push_back(element);
        headEnd = element.end;
    }
    const long room = headEnd - m_segment.data;
    if (room > MaxBytes)
        return false;
    String title = texts["TITLE"].toString("; ");
    ByteVector written = MakeHead(head, headEnd, title);
    const auto getGap = [&] { return room - long{written.size()}; };
    // Shortens the title until the head fits or leaves a gap that a Void can fill. A character
    // takes up to 4 bytes in UTF-8, so a quarter of the excess goes at a time: 40 bytes too many
    // cost 10 characters, and then it is measured again.
    for (; (getGap() < 0 || getGap() == 1) && !title.isEmpty(); written = MakeHead(head, headEnd, title))
        title =
            title.substr(0, title.size() - static_cast<unsigned>(std::clamp(-getGap() / 4, 1L, long{title.size()})));
    if (getGap() < 0 || getGap() == 1)
        return false;
    if (getGap() > 0)
        written.append(MakeVoid(static_cast<unsigned>(getGap())));

    // Only a shortened title is written to the tags in full as well. This and `MakeHead` still
    // read or use the old state, so they come before the first write.
    const ByteVector tags = MakeTags(title != texts["TITLE"].toString("; ")); // players show both titles
    Write(m_segment.end, tags);
    Write(m_segment.data, written);
    Write(m_segment.begin + 4, MakeSize(static_cast<unsigned long long>(m_segment.end - m_segment.data) + tags.size()));
    // Old tags in the head are already gone, since `MakeHead` leaves them out. Those further back
    // become a Void of the same length, as nothing behind them may move.
    for (const Element& old : m_oldTags)
        if (old.begin >= headEnd)
            Write(old.begin, MakeVoid(static_cast<unsigned>(old.end - old.begin)));
    return true;
}

// What stands in front of the pictures, with the list of contents. Old tags leave their room to the title.
ByteVector MatroskaFile::MakeHead(const std::vector<Element>& head, long headEnd, const String& title)
{
    std::vector<Element> parts;
    std::ranges::copy_if(head, std::back_inserter(parts), [&](const Element& part) {
        return part.id != SeekHead && part.id != Void &&
               std::ranges::find(m_oldTags, part.begin, &Element::begin) == m_oldTags.end();
    });
    std::vector<Element> behind;
    std::ranges::copy_if(m_contents, std::back_inserter(behind),
                         [&](const Element& part) { return part.begin >= headEnd; });

    // One entry more than there are elements, for the new tags, which will start at the present
    // end of the segment.
    const auto count = static_cast<unsigned>(parts.size() + behind.size() + 1);
    ByteVector entries = MakeEntry(Tags, m_segment.end - m_segment.data), written;
    // The list comes first, so its own length is the position of the first part. With 5 entries it
    // is 4 + 1 + 105 = 110; from 7 entries on the size field takes 8 bytes.
    const long begin = MakeElement(SeekHead, ByteVector(count * entries.size(), '\0')).size();
    for (const Element& part : parts)
    {
        entries.append(MakeEntry(part.id, begin + written.size()));
        if (part.id != Info)
        {
            written.append(ReadBytes(part.begin, part.end));
            continue;
        }
        // Info is put together anew because its title changes. The old checksum would no longer
        // match, so it is left out.
        ByteVector info;
        for (const Element& field : ReadChildren(part))
            if (field.id != Checksum && field.id != Void && field.id != Title)
                info.append(ReadBytes(field.begin, field.end));
        if (!title.isEmpty())
            info.append(MakeElement(Title, title.data(String::UTF8)));
        written.append(MakeElement(Info, info));
    }
    for (const Element& part : behind)
        entries.append(MakeEntry(part.id, part.begin - m_segment.data));
    return MakeElement(SeekHead, entries) + written;
}
} // namespace Services
