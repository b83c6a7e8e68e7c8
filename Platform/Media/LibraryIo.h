// libavformat's reading and writing over our own bytes.
#pragma once

#include "Media/LibrarySamples.h"
#include "Windows/FileIdentity.h"

#include <vector>

// On the output pin of a file source. Any thread may read, one at a time.
struct IByteReader : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A3}"_guid;
    // Fewer bytes than asked for only at the end; S_FALSE and 0 behind it.
    virtual HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) = 0;
    virtual HRESULT GetLength(LONGLONG* length) = 0;
    // While it is on, reads end at once with E_ABORT, the one that is waiting too.
    virtual HRESULT SetInterrupted(BOOL interrupted) = 0;
    virtual HRESULT GetIdentity(FileIdentity*) { return E_NOTIMPL; } // a failure for what is no file
};

// Elsewhere each place in a file costs a request.
bool IsLocal(IByteReader* reader);

// What a context reads from or writes to. Results as the library's: a count or position, or AVERROR.
struct IoSource
{
    virtual ~IoSource() = default;
    virtual int Read(uint8_t*, int) { return AVERROR(ENOSYS); }
    virtual int Write(const uint8_t*, int) { return AVERROR(ENOSYS); }
    virtual int64_t Seek(int64_t position) = 0; // from the start
    virtual int64_t GetSize() { return AVERROR(ENOSYS); }

    int64_t position = 0;
};
struct IoDeleter
{
    void operator()(AVIOContext* io) const; // and its IoSource
};
using IoPtr = std::unique_ptr<AVIOContext, IoDeleter>;
// May throw.
IoPtr OpenIo(std::unique_ptr<IoSource> source, bool writes, bool seekable);
struct ByteRange
{
    int64_t begin = 0, end = 0;
};
// The bytes of a reader, seekable, with zeros in place of some. The reader must outlive it. Throws when there is no
// memory.
IoPtr OpenReaderIo(IByteReader* reader, std::vector<ByteRange> hidden = {});
// Goes on with another reader of the same bytes. Null: nothing is read until the next one comes.
void SetReader(AVIOContext& io, IByteReader* reader);
