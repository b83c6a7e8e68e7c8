/*
 * Carries the bytes of a movie through a table of callbacks, backed either by C stdio or by a
 * memory buffer. The typed reads and writes end in ReadBytes and WriteBytes, which call the
 * stream's work callbacks and record a failure in its error flag. InitStream opens the file and
 * makes it the work target; KM4FMemoryRedirect exchanges that target for a memory buffer during
 * its lifetime. Numeric reads give 0 on failure, so callers tell a real 0 from an error by
 * HasStreamError. The remaining helpers code descriptor lengths and convert times and numbers.
 */
#include "Mp4/KM4FStream.h"

#include "Mp4/KM4FMovie.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>

namespace
{

FILE* AsFile(void* handle)
{
    return static_cast<FILE*>(handle);
}

KM4FError StdioOpen(const void* path, void** handle, uint32_t mode, void*)
{
    // Indexed by mode. The first two only read, the third creates or empties the file, and the
    // last needs an existing file and keeps its contents.
    static const char* const modes[] = {"rb", "rb", "wb", "r+b"};
    if (!path || !handle || mode >= std::size(modes))
        return KM4F_BadArgument;
    *handle = std::fopen(static_cast<const char*>(path), modes[mode]);
    return *handle ? KM4F_Ok : KM4F_IoError;
}

KM4FError StdioClose(void* handle, void*)
{
    if (!handle)
        return KM4F_BadArgument;
    // fclose writes out what stdio still buffers, so a full disk may show up only here. The handle
    // is gone even when this fails.
    return std::fclose(AsFile(handle)) ? KM4F_IoError : KM4F_Ok;
}

KM4FError StdioSeek(void* handle, const uint64_t* position, void*)
{
    // fseek takes a long, which has 32 bits on some platforms, so 0x7FFFFFFF is the highest
    // position accepted.
    if (!handle || !position || *position >= 0x80000000u)
        return KM4F_BadArgument;
    return std::fseek(AsFile(handle), static_cast<long>(*position), SEEK_SET) ? KM4F_IoError : KM4F_Ok;
}

KM4FError StdioTell(void* handle, uint64_t* position, void*)
{
    if (!handle || !position)
        return KM4F_BadArgument;
    const long now = std::ftell(AsFile(handle));
    *position = now < 0 ? 0 : static_cast<uint64_t>(now);
    return now < 0 ? KM4F_IoError : KM4F_Ok;
}

// Measures by moving to the end and back, so the caller's position survives. The size is stored
// only on success.
KM4FError StdioSize(void* handle, uint64_t* size, void*)
{
    if (!handle || !size)
        return KM4F_BadArgument;
    const long now = std::ftell(AsFile(handle));
    if (now < 0 || std::fseek(AsFile(handle), 0, SEEK_END))
        return KM4F_IoError;
    const long end = std::ftell(AsFile(handle));
    // The return to the old position comes before the test of end, so it is attempted even if
    // ftell failed.
    if (std::fseek(AsFile(handle), now, SEEK_SET) || end < 0)
        return KM4F_IoError;
    *size = static_cast<uint64_t>(end);
    return KM4F_Ok;
}

KM4FError StdioRead(void* handle, void* buffer, uint32_t count, void*)
{
    if (!handle || !buffer)
        return KM4F_BadArgument;
    // A short read is an error, though part of the buffer may have been filled and the file
    // position moved.
    return std::fread(buffer, 1, count, AsFile(handle)) == count ? KM4F_Ok : KM4F_IoError;
}

KM4FError StdioWrite(void* handle, const void* buffer, uint32_t count, void*)
{
    if (!handle || !buffer)
        return KM4F_BadArgument;
    return std::fwrite(buffer, 1, count, AsFile(handle)) == count ? KM4F_Ok : KM4F_IoError;
}

// A capacity of 0 marks a borrowed buffer, which is only read.
struct KM4FMemoryStream
{
    // Allocated with malloc and owned by the stream when capacity is nonzero; otherwise it belongs
    // to the caller and must outlive the stream.
    uint8_t* buffer;
    uint32_t capacity;
    uint32_t length;
    // Never exceeds length: MemorySeek clamps it, and reads and writes keep the order. MemoryRead
    // depends on this.
    uint32_t position;
};

// 262144 bytes. MemoryWrite doubles from here, so an owned capacity is this value times a power of
// two.
constexpr uint32_t kFirstCapacity = 0x40000;

KM4FMemoryStream* AsMemory(void* handle)
{
    return static_cast<KM4FMemoryStream*>(handle);
}

// The path argument is really a KM4FMemorySource here, and may be null when creating. Creating
// allocates a growable buffer; other modes borrow the source's bytes without copying them.
KM4FError MemoryOpen(const void* path, void** handle, uint32_t mode, void*)
{
    const auto* source = static_cast<const KM4FMemorySource*>(path);
    if (!handle || (mode != KM4FOpenCreate && !source))
        return KM4F_BadArgument;
    // Held by a unique_ptr so that the stream is freed if the buffer allocation below fails.
    auto stream = std::unique_ptr<KM4FMemoryStream>(new (std::nothrow) KM4FMemoryStream{});
    if (!stream)
        return KM4F_OutOfMemory;
    if (mode == KM4FOpenCreate)
    {
        stream->buffer = static_cast<uint8_t*>(std::malloc(kFirstCapacity));
        if (!stream->buffer)
            return KM4F_OutOfMemory;
        stream->capacity = kFirstCapacity;
    }
    else
    {
        // The const is dropped only to fit the shared field. The capacity stays 0, and MemoryWrite
        // refuses such a stream.
        stream->buffer = static_cast<uint8_t*>(const_cast<void*>(source->data));
        stream->length = source->length;
    }
    *handle = stream.release();
    return KM4F_Ok;
}

KM4FError MemoryClose(void* handle, void*)
{
    if (!handle)
        return KM4F_BadArgument;
    // A borrowed buffer has capacity 0 and is left to its owner.
    if (AsMemory(handle)->capacity)
        std::free(AsMemory(handle)->buffer);
    delete AsMemory(handle);
    return KM4F_Ok;
}

KM4FError MemorySeek(void* handle, const uint64_t* position, void*)
{
    if (!handle || !position)
        return KM4F_BadArgument;
    // A position past the end lands on the end without an error. The minimum is taken in 64 bits,
    // because narrowing first would turn 0x100000005 into 5.
    AsMemory(handle)->position = static_cast<uint32_t>(std::min<uint64_t>(*position, AsMemory(handle)->length));
    return KM4F_Ok;
}

KM4FError MemoryTell(void* handle, uint64_t* position, void*)
{
    if (!handle || !position)
        return KM4F_BadArgument;
    *position = AsMemory(handle)->position;
    return KM4F_Ok;
}

KM4FError MemorySize(void* handle, uint64_t* size, void*)
{
    if (!handle || !size)
        return KM4F_BadArgument;
    *size = AsMemory(handle)->length;
    return KM4F_Ok;
}

KM4FError MemoryRead(void* handle, void* buffer, uint32_t count, void*)
{
    if (!handle || !buffer)
        return KM4F_BadArgument;
    auto& stream = *AsMemory(handle);
    // A request for more than is left copies nothing and leaves the position where it was.
    if (count > stream.length - stream.position)
        return KM4F_IoError;
    if (count)
        std::memcpy(buffer, stream.buffer + stream.position, count);
    stream.position += count;
    return KM4F_Ok;
}

KM4FError MemoryWrite(void* handle, const void* buffer, uint32_t count, void*)
{
    if (!handle || !buffer || !AsMemory(handle)->capacity)
        return KM4F_BadArgument;
    auto& stream = *AsMemory(handle);
    // Added in 64 bits, since position plus count can pass the 32-bit range.
    const uint64_t needed = uint64_t{stream.position} + count;
    uint64_t capacity = stream.capacity;
    // A need of 600000 bytes takes the capacity from 262144 through 524288 to 1048576.
    while (capacity < needed)
        capacity *= 2;
    if (capacity != stream.capacity)
    {
        // Doubling reaches exactly 0x100000000 after 0x80000000, so a buffer can grow to 2 GiB at
        // most.
        if (capacity > UINT32_MAX)
            return KM4F_OutOfMemory;
        // The result goes to a separate pointer because a failed realloc leaves the old block
        // valid, and the stream must still own it.
        auto* grown = static_cast<uint8_t*>(std::realloc(stream.buffer, capacity));
        if (!grown)
            return KM4F_OutOfMemory;
        stream.buffer = grown;
        stream.capacity = static_cast<uint32_t>(capacity);
    }
    std::memcpy(stream.buffer + stream.position, buffer, count);
    stream.position += count;
    // Overwriting bytes after a seek back does not shorten the stream.
    stream.length = std::max(stream.length, stream.position);
    return KM4F_Ok;
}

// Only ever sets the flag. A later success does not clear it, so a run of reads can be checked
// once at its end; Seek, Skip, ClearStreamError and InitStream reset it.
KM4FError Note(KM4FStream* stream, KM4FError result)
{
    if (result)
        stream->error = 1;
    return result;
}

template <unsigned Count> uint64_t ReadBE(KM4FStream* stream)
{
    uint8_t bytes[Count] = {};
    return ReadBytes(stream, bytes, Count) ? 0 : LoadBE(bytes, Count);
}

template <unsigned Count> uint64_t ReadLE(KM4FStream* stream)
{
    uint8_t bytes[Count] = {};
    return ReadBytes(stream, bytes, Count) ? 0 : LoadLE(bytes, Count);
}

// Stores the low Count bytes, highest first, and drops the bits above them: three bytes of
// 0x12345678 come out as 34 56 78.
template <unsigned Count> KM4FError WriteBE(KM4FStream* stream, uint64_t value)
{
    uint8_t bytes[Count];
    // Fills from the last byte backwards, taking the lowest eight bits each time. The condition
    // tests i before lowering it, so the body runs from Count - 1 down to 0.
    for (unsigned i = Count; i--; value >>= 8)
        bytes[i] = static_cast<uint8_t>(value);
    return WriteBytes(stream, bytes, Count);
}

} // namespace

const KM4FIoCallbacks KM4FStdioCallbacks = {StdioOpen, StdioClose, StdioSeek, StdioTell,
                                            StdioSize, StdioRead,  StdioWrite};
const KM4FIoCallbacks KM4FMemoryCallbacks = {MemoryOpen, MemoryClose, MemorySeek, MemoryTell,
                                             MemorySize, MemoryRead,  MemoryWrite};

// Takes the caller's set whole or not at all, because a handle from one set means nothing to the
// functions of another. A missing write function matters only if the stream is written.
const KM4FIoCallbacks& UsableCallbacks(const KM4FIoCallbacks& io, bool isWritten)
{
    const bool isComplete = io.open && io.close && io.seek && io.tell && io.size && io.read && (io.write || !isWritten);
    return isComplete ? io : KM4FStdioCallbacks;
}

// Opens the file with the chosen callbacks. If opening fails, the work target is not set, so the
// stream must not be used for reading or writing.
KM4FError InitStream(KM4FStream* stream, const KM4FOpenParams* params, uint32_t mode)
{
    if (!stream || !params)
        return KM4F_BadArgument;
    stream->mode = mode;
    stream->error = 0;
    stream->user = params->user;
    stream->noBuffer = params->noBuffer;
    stream->creator = params->creator ? params->creator : "km4f ";
    stream->file = UsableCallbacks(params->io, mode == KM4FOpenCreate || mode == KM4FOpenUpdate);
    const KM4FError result = stream->file.open(params->path, &stream->fileHandle, mode, stream->user);
    if (!result)
    {
        stream->work = stream->file;
        stream->workHandle = stream->fileHandle;
    }
    return result;
}

// Clears the handles even if closing failed, so a second call does nothing and succeeds. A
// redirect has to end before this, since its buffer is reached only through workHandle.
KM4FError CloseStream(KM4FStream* stream)
{
    if (!stream)
        return KM4F_BadArgument;
    KM4FError result = KM4F_Ok;
    if (stream->file.close && stream->fileHandle)
        result = stream->file.close(stream->fileHandle, stream->user);
    stream->fileHandle = stream->workHandle = nullptr;
    stream->creator.clear();
    return result;
}

// Returns 0 for failure as well as for the start of the stream; the error flag tells them apart.
uint64_t Tell(KM4FStream* stream)
{
    uint64_t position = 0;
    if (!stream || Note(stream, stream->work.tell(stream->workHandle, &position, stream->user)))
        return 0;
    return position;
}

uint64_t GetStreamSize(KM4FStream* stream)
{
    uint64_t size = 0;
    if (!stream || Note(stream, stream->work.size(stream->workHandle, &size, stream->user)))
        return 0;
    return size;
}

// Forgets earlier errors before moving, so a caller who needs them has to check the flag first.
KM4FError Seek(KM4FStream* stream, uint64_t position)
{
    if (!stream)
        return KM4F_BadArgument;
    stream->error = 0;
    return Note(stream, stream->work.seek(stream->workHandle, &position, stream->user));
}

// Moves forward without reading. In a memory stream a skip past the end stops at the end and still
// succeeds, so success does not prove that the bytes were there.
KM4FError Skip(KM4FStream* stream, uint32_t count)
{
    ClearStreamError(stream);
    const uint64_t position = Tell(stream);
    if (HasStreamError(stream))
        return KM4F_IoError;
    return Seek(stream, position + count);
}

bool HasStreamError(const KM4FStream* stream)
{
    return stream && stream->error;
}

void ClearStreamError(KM4FStream* stream)
{
    if (stream)
        stream->error = 0;
}

KM4FError ReadBytes(KM4FStream* stream, void* buffer, uint32_t count)
{
    if (!stream)
        return KM4F_BadArgument;
    return Note(stream, stream->work.read(stream->workHandle, buffer, count, stream->user));
}

uint8_t ReadU8(KM4FStream* stream)
{
    return static_cast<uint8_t>(ReadBE<1>(stream));
}

uint16_t ReadU16BE(KM4FStream* stream)
{
    return static_cast<uint16_t>(ReadBE<2>(stream));
}

uint16_t ReadU16LE(KM4FStream* stream)
{
    return static_cast<uint16_t>(ReadLE<2>(stream));
}

uint32_t ReadU24BE(KM4FStream* stream)
{
    return static_cast<uint32_t>(ReadBE<3>(stream));
}

uint32_t ReadU32BE(KM4FStream* stream)
{
    return static_cast<uint32_t>(ReadBE<4>(stream));
}

uint32_t ReadU32LE(KM4FStream* stream)
{
    return static_cast<uint32_t>(ReadLE<4>(stream));
}

uint64_t ReadU64BE(KM4FStream* stream)
{
    return ReadBE<8>(stream);
}

uint64_t ReadU64LE(KM4FStream* stream)
{
    return ReadLE<8>(stream);
}

KM4FError WriteBytes(KM4FStream* stream, const void* buffer, uint32_t count)
{
    if (!stream)
        return KM4F_BadArgument;
    return Note(stream, stream->work.write(stream->workHandle, buffer, count, stream->user));
}

KM4FError WriteU8(KM4FStream* stream, uint8_t value)
{
    return WriteBE<1>(stream, value);
}

KM4FError WriteU16BE(KM4FStream* stream, uint16_t value)
{
    return WriteBE<2>(stream, value);
}

KM4FError WriteU24BE(KM4FStream* stream, uint32_t value)
{
    return WriteBE<3>(stream, value);
}

KM4FError WriteU32BE(KM4FStream* stream, uint32_t value)
{
    return WriteBE<4>(stream, value);
}

KM4FError WriteU64BE(KM4FStream* stream, uint64_t value)
{
    return WriteBE<8>(stream, value);
}

// Sends later output to a new memory buffer and remembers the previous target. If the allocation
// fails, the stream stays as it was and m_result holds the error.
KM4FMemoryRedirect::KM4FMemoryRedirect(KM4FStream& stream)
    : m_stream(stream), m_work(stream.work), m_workHandle(stream.workHandle)
{
    void* handle = nullptr;
    m_result = MemoryOpen(nullptr, &handle, KM4FOpenCreate, nullptr);
    if (!m_result)
    {
        m_stream.work = KM4FMemoryCallbacks;
        m_stream.workHandle = handle;
    }
}

KM4FMemoryRedirect::KM4FMemoryRedirect(KM4FStream& stream, const void* data, uint32_t length)
    : m_stream(stream), m_work(stream.work), m_workHandle(stream.workHandle)
{
    // This record may be local because MemoryOpen copies the pointer and length from it. The data
    // itself has to outlive the redirect.
    const KM4FMemorySource source{data, length};
    void* handle = nullptr;
    m_result = MemoryOpen(&source, &handle, KM4FOpenRead, nullptr);
    if (!m_result)
    {
        m_stream.work = KM4FMemoryCallbacks;
        m_stream.workHandle = handle;
    }
}

// Frees the memory stream and restores the saved target. Nested redirects must end in reverse
// order, as each restores what it found; anything wanted from the buffer has to be taken before.
KM4FMemoryRedirect::~KM4FMemoryRedirect()
{
    // A constructor that failed changed nothing in the stream, so there is nothing to undo.
    if (m_result)
        return;
    MemoryClose(m_stream.workHandle, nullptr);
    m_stream.work = m_work;
    m_stream.workHandle = m_workHandle;
}

// Reads up to four bytes of seven bits each, highest first, where a set top bit means another byte
// follows. Bytes 81 00 give 128, and 80 80 80 05 give 5. A failed read counts as 0 and ends the
// loop.
uint32_t ReadDescriptorLength(KM4FMovie* movie)
{
    uint32_t value = 0;
    for (unsigned i = 0; i < 4; ++i)
    {
        const uint8_t byte = ReadU8(movie);
        value = value << 7 | (byte & 0x7F);
        // Reaching a fourth byte marks the movie as using the long form, and
        // EncodeDescriptorLength then writes four bytes even for small values.
        if (i == 3 && movie)
            movie->flags |= KM4FMovieLongDescriptors;
        if (!(byte & 0x80))
            break;
    }
    return value;
}

// The value 200 becomes 81 48, or 80 80 81 48 in the long form. The return value is the number of
// bytes used, and the rest of the array is left unset.
uint32_t EncodeDescriptorLength(const KM4FMovie& movie, uint32_t value, uint8_t (&bytes)[4])
{
    const uint32_t count = movie.flags & KM4FMovieLongDescriptors ? 4 : DescriptorLengthSize(value);
    for (uint32_t i = 0; i < count; ++i)
        bytes[i] = static_cast<uint8_t>((value >> 7 * (count - 1 - i) & 0x7F) | (i + 1 < count ? 0x80 : 0));
    return count;
}

KM4FError WriteDescriptorLength(KM4FMovie* movie, uint32_t value)
{
    if (!movie)
        return KM4F_BadArgument;
    uint8_t bytes[4];
    return WriteBytes(movie, bytes, EncodeDescriptorLength(*movie, value, bytes));
}

// 127 needs one byte, 128 two and 16384 three. The count stops at four, which hold 28 bits.
uint32_t DescriptorLengthSize(uint64_t value)
{
    uint32_t count = 1;
    while (count < 4 && value >> 7 * count)
        ++count;
    return count;
}

bool IsPrintableFourCC(uint32_t value)
{
    for (unsigned shift = 0; shift < 32; shift += 8)
    {
        const auto c = static_cast<uint8_t>(value >> shift);
        if (c != ' ' && !(c >= '0' && c <= '9') && !(c >= 'a' && c <= 'z') && !(c >= 'A' && c <= 'Z'))
            return false;
    }
    return true;
}

uint64_t CurrentTime1904()
{
    // The constant is the number of seconds from the start of 1904 to the start of 1970. The sum
    // is made in 64 bits so that it cannot wrap.
    return uint64_t{static_cast<uint32_t>(std::time(nullptr))} + 2082844800u;
}

// Truncates by taking the bits apart, so no input is an invalid conversion. The sign is ignored:
// -3.7 gives 3. Values below 1 in size, those from 2 to the power 32 up, infinities and NaN give
// 0.
uint32_t DoubleToU32(double value)
{
    const auto bits = std::bit_cast<uint64_t>(value);
    const int exponent = static_cast<int>(bits >> 52 & 0x7FF) - 1023;
    if (exponent < 0 || exponent > 31)
        return 0;
    // Puts back the leading 1 that the format leaves out, then shifts the fraction away. For 5.5
    // the exponent is 2, and a shift by 50 leaves 5.
    return static_cast<uint32_t>(((bits & 0xFFFFFFFFFFFFFu) | 1ull << 52) >> (52 - exponent));
}

// The product is formed in 128 bits, so large times do not overflow before the division, which
// rounds down: 1000 from 44100 to 600 gives 13. A from of 0 gives UINT64_MAX instead of dividing
// by zero.
uint64_t Rescale(uint64_t value, uint64_t from, uint64_t to)
{
    return from ? static_cast<uint64_t>(static_cast<unsigned __int128>(value) * to / from) : UINT64_MAX;
}
