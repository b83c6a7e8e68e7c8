#include "MovieTags.h"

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
constexpr struct
{
    const char *key, *field;
} AviFields[] = {{"TITLE", "INAM"}, {"ARTIST", "IART"},  {"ALBUM", "IPRD"},      {"GENRE", "IGNR"},
                 {"DATE", "ICRD"},  {"COMMENT", "ICMT"}, {"TRACKNUMBER", "IPRT"}};

ByteVector MakeChunk(const char* name, const ByteVector& data)
{
    ByteVector chunk = ByteVector(name, 4) + ByteVector::fromUInt(data.size(), false) + data;
    if (data.size() % 2)
        chunk.append('\0');
    return chunk;
}
} // namespace

AviFile::AviFile(TagLib::IOStream* stream, bool) : MovieFile(stream)
{
    constexpr int MaxChunks = 100;
    long at = 12;
    for (int i = 0; i < MaxChunks && !m_end; ++i)
    {
        seek(at);
        const ByteVector header = readBlock(12);
        if (header.size() < 12)
            break;
        const long size = header.toUInt(4, false);
        const bool isList = header.startsWith("LIST"), isInfo = isList && header.containsAt("INFO", 8);
        if (isList && header.containsAt("movi", 8))
            m_end = at;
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

bool AviFile::save()
{
    const auto room = static_cast<unsigned>(m_end - m_begin);
    ByteVector chunk;
    TagLib::RIFF::Info::Tag info;
    for (const auto& row : AviFields)
    {
        info.setFieldText(row.field, texts[row.key].toString("; "));
        const ByteVector longer = MakeChunk("LIST", info.render());
        if (longer.size() + 8 <= room)
            chunk = longer;
        else
            info.removeField(row.field); // the others may fit
    }
    if (room < chunk.size() + 8)
        return false;
    Write(m_begin, chunk + MakeChunk("JUNK", ByteVector(room - chunk.size() - 8, '\0')));
    return true;
}

// ---------------------------------------------------------------------------------------------------------- Matroska
namespace
{
enum Id : unsigned
{
    Ebml = 0x1A45DFA3,
    Segment = 0x18538067,
    SeekHead = 0x114D9B74,
    Seek = 0x4DBB,
    SeekId = 0x53AB,
    SeekPosition = 0x53AC,
    Void = 0xEC,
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
} MatroskaNames[] = {{"ALBUMARTIST", "ALBUM_ARTIST"}, {"TRACKNUMBER", "PART_NUMBER"}};

ByteVector MakeNumber(unsigned long long value, unsigned size)
{
    return ByteVector::fromLongLong(static_cast<long long>(value)).mid(8 - size);
}
// The size of an element in 8 bytes; the first one says so.
ByteVector MakeSize(unsigned long long size)
{
    return MakeNumber(size | 1ULL << 56, 8);
}
ByteVector MakeElement(Id id, const ByteVector& data)
{
    const unsigned idSize = id > 0xFFFFFF ? 4 : id > 0xFF ? 2 : 1;
    return MakeNumber(id, idSize) + MakeSize(data.size()) + data;
}
// Fills a gap of at least 2 bytes.
ByteVector MakeVoid(unsigned size)
{
    return size >= 9 ? MakeElement(Void, ByteVector(size - 9, '\0'))
                     : MakeNumber(Void, 1) + MakeNumber(0x80 | (size - 2), 1) + ByteVector(size - 2, '\0');
}
} // namespace

// Elements end within their parent; a size that is left open belongs to a broadcast, not to a file.
MatroskaFile::Element MatroskaFile::ReadElement(long at, long limit)
{
    const ByteVector bytes = ReadBytes(at, std::min(at + 12, limit));
    const auto length = [&](unsigned offset) {
        unsigned count = 1;
        for (unsigned char first = offset < bytes.size() ? bytes[offset] : 0; count <= 8 && !(first & 0x80);
             first <<= 1)
            ++count;
        return count;
    };
    const unsigned idSize = length(0), sizeSize = length(idSize);
    if (idSize > 4 || sizeSize > 8 || idSize + sizeSize > bytes.size())
        return {};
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
    for (long at = parent.data; at < parent.end && children.size() < MaxChildren; at = children.back().end)
    {
        const Element child = ReadElement(at, parent.end);
        if (!child.id)
            break;
        children.push_back(child);
    }
    return children;
}

ByteVector MatroskaFile::ReadBytes(long from, long to)
{
    seek(from);
    return readBlock(static_cast<unsigned long>(std::clamp(to - from, 0L, MaxBytes)));
}

MatroskaFile::MatroskaFile(TagLib::IOStream* stream, bool) : MovieFile(stream)
{
    const long size = length();
    m_segment = ReadElement(ReadElement(0, size).end, size);
    const Element contents = ReadElement(m_segment.data, m_segment.end), gap = ReadElement(contents.end, m_segment.end);
    m_contentsBegin = contents.begin;
    m_contentsEnd = gap.id == Void ? gap.end : contents.end;
    setValid(m_segment.id == Segment && m_segment.end == size && m_segment.data - m_segment.begin == 12 &&
             contents.id == SeekHead && m_contentsEnd - m_contentsBegin <= MaxBytes);
    if (!isValid())
        return;
    for (const Element& entry : ReadChildren(contents))
    {
        unsigned id = 0;
        long position = 0;
        for (const Element& field : ReadChildren(entry))
        {
            const ByteVector number = ReadBytes(field.data, std::min(field.end, field.data + 8));
            if (field.id == SeekId)
                id = number.toUInt(0, number.size());
            if (field.id == SeekPosition)
                position = static_cast<long>((ByteVector(8 - number.size(), '\0') + number).toLongLong());
        }
        const Element tags = id == Tags && position >= 0 && position < size
                                 ? ReadElement(m_segment.data + position, m_segment.end)
                                 : Element{};
        if (tags.id == Tags)
            ReadTags(tags);
        else if (entry.id == Seek)
            m_contents.append(ReadBytes(entry.begin, entry.end));
    }
}

// Tags of the whole film become texts; those of single tracks or chapters are kept as they are.
void MatroskaFile::ReadTags(const Element& tags)
{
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

bool MatroskaFile::save()
{
    ByteVector tag = MakeElement(Targets, {});
    for (const auto& [key, values] : texts)
    {
        String name = key;
        for (const auto& row : MatroskaNames)
            if (name == row.key)
                name = row.name;
        tag.append(MakeElement(SimpleTag, MakeElement(TagName, name.data(String::UTF8)) +
                                              MakeElement(TagString, values.toString("; ").data(String::UTF8))));
    }
    const ByteVector tags = MakeElement(Tags, texts.isEmpty() ? m_otherTags : m_otherTags + MakeElement(Tag, tag));
    const ByteVector entry =
        MakeElement(SeekId, MakeNumber(Tags, 4)) +
        MakeElement(SeekPosition, MakeNumber(static_cast<unsigned long long>(m_segment.end - m_segment.data), 8));
    ByteVector contents = MakeElement(SeekHead, m_contents + MakeElement(Seek, entry));
    const long gap = m_contentsEnd - m_contentsBegin - long{contents.size()};
    if (gap < 0 || gap == 1)
        return false;
    if (gap > 0)
        contents.append(MakeVoid(static_cast<unsigned>(gap)));

    Write(m_segment.end, tags);
    Write(m_contentsBegin, contents);
    Write(m_segment.begin + 4, MakeSize(static_cast<unsigned long long>(m_segment.end - m_segment.data) + tags.size()));
    for (const Element& old : m_oldTags)
        Write(old.begin, MakeVoid(static_cast<unsigned>(old.end - old.begin)));
    return true;
}
} // namespace Services
