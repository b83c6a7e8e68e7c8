// The stream below every movie: callbacks of the caller, a sticky error flag, and the typed fields of MP4 and RIFF.
#pragma once

#include "Mp4/KM4FTypes.h"

#include <string>
#include <vector>

struct KM4FMovie;
struct KM4FOpenParams;

struct KM4FStream
{
    uint32_t mode = 0;
    uint32_t error = 0; // sticky: set by every failing call, cleared by a seek
    void* user = nullptr;
    KM4FIoCallbacks file{};
    void* fileHandle = nullptr;
    // What reads and writes go through: the file, or memory while a movie header is parsed or built.
    KM4FIoCallbacks work{};
    void* workHandle = nullptr;
    std::string creator;
    uint32_t noBuffer = 0;
};

// The caller's table when it has all that the mode needs, else the stdio table as a whole.
const KM4FIoCallbacks& UsableCallbacks(const KM4FIoCallbacks& io, bool isWritten);

KM4FError InitStream(KM4FStream* stream, const KM4FOpenParams* params, uint32_t mode);
KM4FError CloseStream(KM4FStream* stream);

uint64_t Tell(KM4FStream* stream);
uint64_t GetStreamSize(KM4FStream* stream);
KM4FError Seek(KM4FStream* stream, uint64_t position);
KM4FError Skip(KM4FStream* stream, uint32_t count);
bool HasStreamError(const KM4FStream* stream);
void ClearStreamError(KM4FStream* stream);

// A failed read yields 0 and sets the sticky flag.
KM4FError ReadBytes(KM4FStream* stream, void* buffer, uint32_t count);
uint8_t ReadU8(KM4FStream* stream);
uint16_t ReadU16BE(KM4FStream* stream);
uint16_t ReadU16LE(KM4FStream* stream);
uint32_t ReadU24BE(KM4FStream* stream);
uint32_t ReadU32BE(KM4FStream* stream);
uint32_t ReadU32LE(KM4FStream* stream);
uint64_t ReadU64BE(KM4FStream* stream);
uint64_t ReadU64LE(KM4FStream* stream);

KM4FError WriteBytes(KM4FStream* stream, const void* buffer, uint32_t count);
KM4FError WriteU8(KM4FStream* stream, uint8_t value);
KM4FError WriteU16BE(KM4FStream* stream, uint16_t value);
KM4FError WriteU24BE(KM4FStream* stream, uint32_t value);
KM4FError WriteU32BE(KM4FStream* stream, uint32_t value);
KM4FError WriteU64BE(KM4FStream* stream, uint64_t value);

// Reads like the functions above, but from memory, and without a check of its own.
inline uint64_t LoadBE(const uint8_t* bytes, unsigned count)
{
    uint64_t value = 0;
    for (unsigned i = 0; i < count; ++i)
        value = value << 8 | bytes[i];
    return value;
}

inline uint64_t LoadLE(const uint8_t* bytes, unsigned count)
{
    uint64_t value = 0;
    while (count--)
        value = value << 8 | bytes[count];
    return value;
}

// The stdio callbacks used when the caller has none, and callbacks over memory: the path of the latter is a
// KM4FMemorySource, which mode 2 ignores (it starts an empty buffer that grows).
extern const KM4FIoCallbacks KM4FStdioCallbacks;
extern const KM4FIoCallbacks KM4FMemoryCallbacks;

struct KM4FMemorySource
{
    const void* data;
    uint32_t length;
};

// Points the working set of a stream to memory, and back again when it goes out of scope.
class KM4FMemoryRedirect
{
public:
    explicit KM4FMemoryRedirect(KM4FStream& stream);                           // an empty buffer to write
    KM4FMemoryRedirect(KM4FStream& stream, const void* data, uint32_t length); // read only, not copied
    ~KM4FMemoryRedirect();
    KM4FMemoryRedirect(const KM4FMemoryRedirect&) = delete;
    KM4FMemoryRedirect& operator=(const KM4FMemoryRedirect&) = delete;

    KM4FError Result() const { return m_result; }

private:
    KM4FStream& m_stream;
    KM4FIoCallbacks m_work;
    void* m_workHandle;
    KM4FError m_result;
};

// Length of an MPEG-4 descriptor: seven bits a byte, at most four bytes. A movie that was read with four-byte lengths
// is written with them.
uint32_t ReadDescriptorLength(KM4FMovie* movie);
KM4FError WriteDescriptorLength(KM4FMovie* movie, uint32_t value);
uint32_t DescriptorLengthSize(uint64_t value);
uint32_t EncodeDescriptorLength(const KM4FMovie& movie, uint32_t value, uint8_t (&bytes)[4]); // the bytes used

bool IsPrintableFourCC(uint32_t value);
uint64_t CurrentTime1904();
uint32_t DoubleToU32(double value);

// value x to / from, truncated. A zero divisor yields all ones.
uint64_t Rescale(uint64_t value, uint64_t from, uint64_t to);
