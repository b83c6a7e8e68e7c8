// A box is described once: a function template Fields(io, record) names its fields in the order of the file, and one of
// three kinds of io reads, writes or measures them. Reading never passes the end of the box.
#pragma once

#include "Mp4/KM4FBoxes.h"

#include <algorithm>

// Neighbouring bit fields, first in the top bits. Fixed bits are written as given and dropped when read.
template <class T> struct KM4FBits
{
    T& value;
    unsigned width;
};
template <class T> KM4FBits(T&, unsigned) -> KM4FBits<T>;

struct KM4FFixedBits
{
    uint64_t value;
    unsigned width;
};

// Turns the named fields into plain numbers of a few bytes. The deriving class passes itself as Io
// and supplies the constant reading, with Load(bytes) where it is true or Store(value, bytes)
// where it is false; the constant settles which side is compiled.
template <class Io> class KM4FFieldBase
{
public:
    template <class T> void U8(T& value) { Number(value, 1); }
    template <class T> void U16(T& value) { Number(value, 2); }
    template <class T> void U24(T& value) { Number(value, 3); }
    template <class T> void U32(T& value) { Number(value, 4); }
    template <class T> void U64(T& value) { Number(value, 8); }
    // 64 bits in version 1 of a box, else 32.
    template <class T> void Wide(const KM4FFullBox& box, T& value) { Number(value, box.version == 1 ? 8 : 4); }

    // Has to come before any Wide of the same box, which goes by the version read here. When
    // writing, the version must already suit the values: one beyond 32 bits needs version 1.
    void FullBox(KM4FFullBox& box)
    {
        U8(box.version);
        U24(box.flags);
    }

    // The widths must add up to whole bytes, at most 8, with each single one below 64. Widths 3
    // and 5 with the values 5 and 9 give 5 << 5 | 9 = 0xA9, and reading takes them apart from the
    // top again. The fields come by value, yet KM4FBits holds a reference, so Unpack reaches the
    // caller's variables.
    template <class... Fields> void Packed(Fields... fields)
    {
        const unsigned width = (fields.width + ...);
        uint64_t word = 0;
        if constexpr (!Io::reading)
            ((word = word << fields.width | (static_cast<uint64_t>(fields.value) & Mask(fields.width))), ...);
        Number(word, width / 8);
        if constexpr (Io::reading)
        {
            unsigned left = width;
            (Unpack(fields, word, left), ...);
        }
    }

    // Three letters in a 16-bit word; the top bit is the caller's.
    void Language(uint8_t& flag, KM4FLanguage& language)
    {
        uint16_t word = 0;
        // Each letter keeps its low 5 bits, a being 1: eng becomes 5, 14, 7 and, with the flag 0,
        // the word 0x15C7. Reading adds 0x60 to get small letters back.
        if constexpr (!Io::reading)
            word = static_cast<uint16_t>(flag << 15 | (language[0] & 31) << 10 | (language[1] & 31) << 5 |
                                         (language[2] & 31));
        U16(word);
        if constexpr (Io::reading)
        {
            flag = static_cast<uint8_t>(word >> 15);
            for (unsigned i = 0; i < 3; ++i)
                language[i] = static_cast<char>((word >> (10 - 5 * i) & 31) + 0x60);
        }
    }

private:
    Io& Self() { return static_cast<Io&>(*this); }
    static constexpr uint64_t Mask(unsigned width) { return (uint64_t{1} << width) - 1; }

    template <class T> void Number(T& value, unsigned bytes)
    {
        if constexpr (Io::reading)
        {
            const uint64_t raw = Self().Load(bytes);
            // Signed fields narrower than their variable keep their sign.
            if constexpr (std::is_same_v<T, int64_t>)
                value = bytes == 4 ? static_cast<int32_t>(raw) : static_cast<int64_t>(raw);
            else
                value = static_cast<T>(raw);
        }
        else
            Self().Store(static_cast<uint64_t>(value), bytes);
    }

    // left counts the bits below the field and runs down across the fields of one word; fixed bits
    // lower it too, or the fields after them would be taken from the wrong place.
    template <class T> static void Unpack(KM4FBits<T> field, uint64_t word, unsigned& left)
    {
        left -= field.width;
        field.value = static_cast<T>(word >> left & Mask(field.width));
    }
    static void Unpack(KM4FFixedBits field, uint64_t, unsigned& left) { left -= field.width; }
};

// Reads fields out of memory whose size was checked.
class KM4FMemoryFields : public KM4FFieldBase<KM4FMemoryFields>
{
public:
    static constexpr bool reading = true;
    explicit KM4FMemoryFields(const uint8_t* bytes) : m_bytes(bytes) {}
    // Has no end to check against: the caller vouches for the bytes, as KM4FFieldReader::Entries
    // does by reading whole entries first.
    uint64_t Load(unsigned bytes)
    {
        const uint64_t value = LoadBE(m_bytes, bytes);
        m_bytes += bytes;
        return value;
    }

private:
    const uint8_t* m_bytes;
};

// Reads the movie's stream from where it stands. The first error stays: after it nothing more is
// read and numbers come out as 0, so a description needn't test each field and one look at Result
// is enough. Loops and allocations that go by a number from the file should still ask Fits or
// Good.
class KM4FFieldReader : public KM4FFieldBase<KM4FFieldReader>
{
public:
    static constexpr bool reading = true;
    KM4FMovie& movie;
    const KM4FPlace place;

    KM4FFieldReader(KM4FMovie& movie, uint64_t end, const KM4FPlace& place = {})
        : movie(movie), place(place), m_position(::Tell(&movie)), m_end(end)
    {
    }

    uint64_t Position() const { return m_position; }
    uint64_t End() const { return m_end; }
    // A position behind the end counts as nothing left, where a plain subtraction would wrap to a
    // huge number.
    uint64_t Remaining() const { return m_position < m_end ? m_end - m_position : 0; }
    // Everything that was asked for was there, so far.
    bool Good() const { return !m_error; }
    KM4FError Result() const { return m_error; }
    void Fail(KM4FError error)
    {
        if (!m_error)
            m_error = error;
    }
    // Asked before anything is allocated for a count or a length that the file gives.
    bool Fits(uint64_t count, uint64_t width = 1)
    {
        // Dividing can't overflow as count * width could: with 20 bytes left and width 8, 2
        // entries fit and 3 don't. A refusal is also recorded as the error, so this is more than a
        // question.
        if (count > Remaining() / width)
            Fail(KM4F_Malformed);
        return Good();
    }

    uint64_t Load(unsigned bytes)
    {
        uint8_t buffer[8] = {};
        return Raw(buffer, bytes) ? LoadBE(buffer, bytes) : 0;
    }

    // Skips the bytes; whether they are zero isn't looked at.
    void Zeros(unsigned bytes)
    {
        uint8_t buffer[32];
        for (; bytes && Good(); bytes -= std::min(bytes, 32u))
            Raw(buffer, std::min(bytes, 32u));
    }

    uint32_t DescriptorLength()
    {
        if (!Fits(1))
            return 0;
        const uint32_t length = ReadDescriptorLength(&movie);
        // The length takes a varying number of bytes, so the position is asked of the stream
        // again.
        m_position = ::Tell(&movie);
        return length;
    }

    // Strings and byte vectors of a given length.
    template <class Container> void Bytes(Container& bytes, uint64_t length)
    {
        bytes.clear();
        if (length > UINT32_MAX || !Fits(length))
            return Fail(KM4F_Malformed);
        bytes.resize(length);
        if (length)
            Raw(bytes.data(), static_cast<uint32_t>(length));
    }
    template <size_t Size> void Bytes(std::array<uint8_t, Size>& bytes) { Raw(bytes.data(), Size); }

    // The entries follow each other, each width bytes wide; the function gets an io and the entry.
    template <class Entry, class Function>
    void Entries(std::vector<Entry>& entries, uint64_t count, unsigned width, Function&& function)
    {
        entries.clear();
        if (!Fits(count, width))
            return;
        entries.resize(count);
        uint8_t block[4096];
        // Entries are read up to 4096 bytes at a time: with width 8, 1000 of them take two reads,
        // of 512 and 488. The width must be from 1 to 4096 for the loop to advance.
        const uint64_t inBlock = sizeof block / width;
        for (uint64_t done = 0; done < count;)
        {
            const uint64_t now = std::min(inBlock, count - done);
            // On failure the vector keeps its full count, with the entries not reached left as
            // resize made them.
            if (!Raw(block, static_cast<uint32_t>(now * width)))
                return;
            for (uint64_t i = 0; i < now; ++i)
            {
                // The function gets this small io, not the reader, so it can name fields but has
                // no movie, place or Remaining. It should take exactly width bytes, since the next
                // entry starts at the next multiple.
                KM4FMemoryFields fields(block + i * width);
                function(fields, entries[done + i]);
            }
            done += now;
        }
    }
    template <class Entry, class Function> void Table(std::vector<Entry>& entries, unsigned width, Function&& function)
    {
        uint32_t count = 0;
        U32(count);
        Entries(entries, count, width, function);
    }

    bool Raw(void* buffer, uint32_t bytes)
    {
        if (!Fits(bytes))
            return false;
        if (ReadBytes(&movie, buffer, bytes))
            Fail(KM4F_IoError);
        m_position += bytes;
        return Good();
    }

    void MoveTo(uint64_t position)
    {
        if (!Good())
            return;
        if (Seek(&movie, position))
            Fail(KM4F_IoError);
        m_position = position;
    }

private:
    uint64_t m_position;
    uint64_t m_end;
    KM4FError m_error = KM4F_Ok;
};

// Writing and measuring share everything but the place where the bytes go.
template <class Io> class KM4FOutput : public KM4FFieldBase<Io>
{
public:
    static constexpr bool reading = false;
    KM4FMovie& movie;
    const KM4FPlace place;

    KM4FOutput(KM4FMovie& movie, const KM4FPlace& place) : movie(movie), place(place) {}

    KM4FError Result() const { return m_error; }
    bool Good() const { return !m_error; }
    void Fail(KM4FError error)
    {
        if (!m_error)
            m_error = error;
    }

    void Store(uint64_t value, unsigned bytes)
    {
        uint8_t buffer[8];
        // Big-endian, filled from the last byte: 0x0102 in 2 bytes gives 01 02.
        for (unsigned i = bytes; i--; value >>= 8)
            buffer[i] = static_cast<uint8_t>(value);
        Self().Raw(buffer, bytes);
    }
    void Zeros(unsigned bytes)
    {
        static const uint8_t zeros[32] = {};
        for (; bytes; bytes -= std::min(bytes, 32u))
            Self().Raw(zeros, std::min(bytes, 32u));
    }
    void DescriptorLength(uint64_t length)
    {
        uint8_t bytes[4];
        // Writer and sizer share this encoding, so both count the same number of bytes.
        Self().Raw(bytes, EncodeDescriptorLength(movie, static_cast<uint32_t>(length), bytes));
    }
    template <class Container> void Bytes(const Container& bytes, uint64_t length)
    {
        // The caller's length has to lie within the container.
        Self().Raw(bytes.data(), static_cast<uint32_t>(length));
    }
    template <size_t Size> void Bytes(const std::array<uint8_t, Size>& bytes) { Self().Raw(bytes.data(), Size); }

    template <class Entry, class Function>
    void Entries(std::vector<Entry>& entries, uint64_t, unsigned width, Function&& function)
    {
        // Measuring multiplies instead of visiting the entries, 1000 of width 8 adding 8000, so
        // width has to be what the function writes for each.
        if constexpr (Io::measuring)
            Self().Raw(nullptr, entries.size() * width);
        else
            for (Entry& entry : entries)
                function(Self(), entry);
    }
    template <class Entry, class Function> void Table(std::vector<Entry>& entries, unsigned width, Function&& function)
    {
        auto count = static_cast<uint32_t>(entries.size());
        this->U32(count);
        Entries(entries, count, width, function);
    }

private:
    Io& Self() { return static_cast<Io&>(*this); }
    KM4FError m_error = KM4F_Ok;
};

class KM4FFieldWriter : public KM4FOutput<KM4FFieldWriter>
{
public:
    static constexpr bool measuring = false;
    using KM4FOutput::KM4FOutput;
    void Raw(const void* bytes, uint64_t count)
    {
        if (count && Good())
            if (const KM4FError error = WriteBytes(&movie, bytes, static_cast<uint32_t>(count)))
                Fail(error);
    }
};

class KM4FFieldSizer : public KM4FOutput<KM4FFieldSizer>
{
public:
    static constexpr bool measuring = true;
    using KM4FOutput::KM4FOutput;
    // The bytes aren't looked at, so Entries may pass a null pointer.
    void Raw(const void*, uint64_t count) { m_size += count; }
    uint64_t Size() const { return m_size; }

private:
    uint64_t m_size = 0;
};

// The functions of a box whose record has a Fields(io, record).
template <class Record> struct KM4FDescribedBox
{
    static KM4FError Parse(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record)
    {
        KM4FFieldReader io(movie, header.end, place);
        Fields(io, *static_cast<Record*>(record));
        return io.Result();
    }
    static KM4FError Write(KM4FMovie& movie, const KM4FPlace& place, void* record)
    {
        KM4FFieldWriter io(movie, place);
        Fields(io, *static_cast<Record*>(record));
        return io.Result();
    }
    // Runs the same description as Write, so both see the same version and optional fields. Fields
    // gets a record that it could change; it must leave it alone while writing or measuring, or
    // the two could differ.
    static uint64_t Size(KM4FMovie& movie, const KM4FPlace& place, void* record)
    {
        KM4FFieldSizer io(movie, place);
        Fields(io, *static_cast<Record*>(record));
        return io.Size();
    }
    static constexpr KM4FBoxFunctions Functions(void (*init)(void*) = nullptr) { return {init, Parse, Write, Size}; }
};

// The functions of a box that only holds others.
template <const KM4FChildList& List> struct KM4FContainerBox
{
    // There is no record, so that pointer is ignored; the children are reached through the track
    // and List. As List is a template argument, the lambdas capture nothing and can serve as plain
    // function pointers.
    static constexpr KM4FBoxFunctions Functions()
    {
        return {nullptr,
                [](KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void*) {
                    return ParseChildren(movie, header, place.track, List);
                },
                [](KM4FMovie& movie, const KM4FPlace& place, void*) { return WriteChildren(movie, place.track, List); },
                [](KM4FMovie& movie, const KM4FPlace& place, void*) { return ChildrenSize(movie, place.track, List); }};
    }
};
