/*
 * Walks the boxes of an MP4 file and tells whether their sizes, counts and nesting fit the file.
 * CheckBoxes goes over the boxes of one level and hands each to CheckContent, which goes down by
 * calling CheckBoxes for the parents it knows; CheckTag looks at the values inside the entries of
 * ilst. They share one count of boxes, and the first box that doesn't fit ends the walk with
 * false.
 */
#include "TagLimits.h"

#include <tbytevector.h>

#include <algorithm>
#include <span>

namespace Services
{
namespace
{
using TagLib::ByteVector;

class BoxCheck
{
public:
    explicit BoxCheck(TagLib::IOStream& file) : m_file(file), m_length(file.length()) {}
    bool CheckFile() { return CheckBoxes(0, 0, m_length); }

private:
    ByteVector Read(long at, unsigned long size)
    {
        m_file.seek(at);
        return m_file.readBlock(size);
    }
    bool CheckBoxes(int depth, long at, long end, bool areTags = false);
    bool CheckContent(int depth, const ByteVector& name, long at, long end);
    bool CheckTag(long at, long end);

    // MostBoxes is for the whole file, not for each parent.
    static constexpr int MostNested = 12, MostBoxes = 200'000;
    static constexpr long HeaderSize = 8, LongHeaderSize = 16, Largest = 1L << 60;
    TagLib::IOStream& m_file;
    const long m_length;
    int m_count = 0;
};

// They fill their parent. Only the pictures and sound at the end of a file may be cut off.
bool BoxCheck::CheckBoxes(int depth, long at, long end, bool areTags)
{
    // At the top up to seven stray bytes at the end are let pass; inside a parent they fail below,
    // where no size is both at least 8 and within them.
    while (depth > 0 ? at < end : at + HeaderSize <= end)
    {
        const ByteVector header = Read(at, LongHeaderSize), name = header.mid(4, 4);
        const bool isLong = header.toUInt(0U) == 1;
        // A size of 1 means that the real one follows the name in 64 bits; 0 means up to the end
        // of the file.
        const long told = isLong ? header.toLongLong(8U) : header.toUInt(0U), size = told ? told : m_length - at;
        const long headerSize = isLong ? LongHeaderSize : HeaderSize;
        if (depth == 0 && size > end - at)
            return name == "mdat" && size < Largest;
        if (++m_count > MostBoxes || size < headerSize || size > end - at ||
            (areTags && !CheckTag(at + HeaderSize, at + size)) ||
            !CheckContent(depth, name, at + headerSize, at + size))
            return false;
        at += size;
    }
    return true;
}

bool IsOneOf(std::span<const char* const> names, const ByteVector& name)
{
    return std::ranges::any_of(names, [&](const char* each) { return name == each; });
}

bool BoxCheck::CheckContent(int depth, const ByteVector& name, long at, long end)
{
    constexpr const char *Parents[] = {"moov", "udta", "mdia", "meta", "ilst", "stbl",
                                       "minf", "moof", "traf", "trak", "stsd"},
                         *FirstInPlainMeta[] = {"hdlr", "ilst", "mhdr", "ctry", "lang"};
    // The count stands behind version and flags: 48 bytes of content have room for 10 offsets of 4
    // bytes or 5 of 8.
    if (name == "stco" || name == "co64")
        return long{Read(at + 4, 4).toUInt()} <= (end - at - 8) / (name == "stco" ? 4 : 8);
    if (!IsOneOf(Parents, name))
        return true;
    // Version, flags and the number of entries stand before the first child.
    if (name == "stsd")
        at += 8;
    else if (name == "meta" && !IsOneOf(FirstInPlainMeta, Read(at + 4, 4)))
        at += 4; // version and flags
    return at <= end && depth < MostNested && CheckBoxes(depth + 1, at, end, name == "ilst");
}

// Of a value that is shorter than its header, TagLib takes all that follows, for each one anew.
bool BoxCheck::CheckTag(long at, long end)
{
    constexpr unsigned Smallest = 12, ValueHeaderSize = 16;
    while (at < end)
    {
        const ByteVector header = Read(at, HeaderSize);
        const unsigned size = header.toUInt();
        if (size < Smallest)
            break; // so does TagLib
        if (size < ValueHeaderSize && header.containsAt("data", 4))
            return false;
        at += size;
    }
    return true;
}
} // namespace

bool HasSoundBoxes(TagLib::IOStream& file)
{
    return BoxCheck(file).CheckFile();
}
} // namespace Services
