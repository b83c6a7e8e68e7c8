/*
 * Lets libavformat read and write through an IoSource. OpenIo hands the source to a new
 * AVIOContext as its opaque pointer; three callbacks lead from there to Read, Write, and Seek or
 * GetSize, and IoDeleter frees context and source together. ByteReaderSource serves an IByteReader
 * this way: its position says where the next read begins, and SetReader puts another reader under
 * it without moving that position.
 */
#include "Media/LibraryIo.h"

#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <cstdio>

void IoDeleter::operator()(AVIOContext* io) const
{
    if (!io)
        return;
    delete static_cast<IoSource*>(io->opaque);
    // The library may have replaced the buffer that OpenIo allocated, so the one to free is taken
    // from the context.
    av_freep(&io->buffer);
    avio_context_free(&io);
}

static IoSource& GetSource(void* opaque)
{
    return *static_cast<IoSource*>(opaque);
}

bool IsLocal(IByteReader* reader)
{
    FileIdentity identity;
    return SUCCEEDED(reader->GetIdentity(&identity));
}

IoPtr OpenIo(std::unique_ptr<IoSource> source, bool writes, bool seekable)
{
    constexpr int bufferSize = 0x10000;
    const auto buffer = static_cast<unsigned char*>(av_malloc(bufferSize));
    if (!buffer)
        AtlThrow(E_OUTOFMEMORY);
    // The context keeps a plain pointer, so until IoPtr holds a context the failure path below
    // must delete the source by hand.
    IoSource* state = source.release();
    IoPtr io(avio_alloc_context(
        buffer, bufferSize, writes, state,
        [](void* opaque, uint8_t* data, int size) {
            const CClientLocale locale;
            return GetSource(opaque).Read(data, size);
        },
        [](void* opaque, Media::WrittenBytes data, int size) {
            const CClientLocale locale;
            return GetSource(opaque).Write(data, size);
        },
        [](void* opaque, int64_t offset, int whence) -> int64_t {
            const CClientLocale locale;
            IoSource& from = GetSource(opaque);
            // A question for the size comes through the seek callback too and must leave the
            // position alone.
            if (whence & AVSEEK_SIZE)
                return from.GetSize();
            whence &= ~AVSEEK_FORCE;
            // Seek takes positions from the start: -10 from SEEK_END in 1000 bytes becomes 990. A
            // failed GetSize is negative and goes back as the error.
            const int64_t base = whence == SEEK_CUR ? from.position : whence == SEEK_END ? from.GetSize() : 0;
            if (base < 0)
                return base;
            return offset + base < 0 ? AVERROR(EINVAL) : from.Seek(offset + base);
        }));
    if (!io)
    {
        av_free(buffer);
        delete state;
        AtlThrow(E_OUTOFMEMORY);
    }
    io->seekable = seekable ? AVIO_SEEKABLE_NORMAL : 0;
    return io;
}

namespace
{
struct ByteReaderSource : IoSource
{
    ByteReaderSource(IByteReader* bytes, std::vector<ByteRange> zeros) : reader(bytes), hidden(std::move(zeros)) {}
    int Read(uint8_t* data, int size) override
    {
        ULONG read = 0;
        const HRESULT hr = reader->ReadAt(position, data, static_cast<ULONG>(size), &read);
        if (FAILED(hr))
            return hr == E_ABORT ? AVERROR_EXIT : AVERROR(EIO);
        for (const auto& [begin, end] : hidden)
        {
            // Cuts the range to what was just read: 50 bytes from position 100 and a range from
            // 120 to 130 give zeros in data[20] to data[29]. A range outside fills nothing.
            const int64_t from = std::clamp<int64_t>(begin - position, 0, read);
            std::fill(data + from, data + std::clamp<int64_t>(end - position, from, read), uint8_t{0});
        }
        position += read;
        return read ? static_cast<int>(read) : AVERROR_EOF;
    }
    int64_t Seek(int64_t to) override { return position = to; }
    int64_t GetSize() override
    {
        LONGLONG length = 0;
        return SUCCEEDED(reader->GetLength(&length)) ? length : AVERROR(ENOSYS);
    }

    IByteReader* reader;
    std::vector<ByteRange> hidden;
};
} // namespace

IoPtr OpenReaderIo(IByteReader* reader, std::vector<ByteRange> hidden)
{
    return OpenIo(std::make_unique<ByteReaderSource>(reader, std::move(hidden)), false, true);
}

void SetReader(AVIOContext& io, IByteReader* reader)
{
    // The cast holds only for a context made by OpenReaderIo.
    static_cast<ByteReaderSource&>(GetSource(io.opaque)).reader = reader;
}
