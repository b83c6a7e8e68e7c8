/*
 * Stands between the movie code and the caller's io. Opening makes one stream object per handle,
 * which counts position and size itself. Small writes gather in one pending block that goes out
 * when it is full, when writing jumps elsewhere, and before a large write, a read or the close.
 * Small reads come from a cache of 16 blocks, where the one unused for longest makes room. For a
 * target that isn't real, just the two numbers move.
 */
#include "Mp4/KM4FCountingStream.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

namespace
{

// The file is read and written in blocks that stand at multiples of their size, from page-aligned memory: the system
// copies these fastest.
template <uint32_t Size> struct alignas(4096) KM4FBlock
{
    uint8_t bytes[Size];
};
constexpr uint32_t kWriteBlock = 512 << 10;
constexpr uint32_t kReadBlock = 256 << 10;

// Tracks are read side by side, sound ahead of the pictures: several blocks are in use at a time.
struct KM4FReadBlock
{
    // UINT64_MAX marks a block without valid data; real starts are multiples of kReadBlock and
    // can't equal it.
    uint64_t start = UINT64_MAX; // in the file
    uint64_t lastUse = 0;
    std::unique_ptr<KM4FBlock<kReadBlock>> data;
};

class KM4FCountingStream
{
public:
    // Keeps a reference, so the target has to outlive the stream.
    explicit KM4FCountingStream(const KM4FCountingTarget& target) : m_target(target) {}

    KM4FError Open(const void* path, uint32_t mode)
    {
        m_isForwarding = m_target.isReal;
        if (!m_isForwarding)
            return mode == KM4FOpenCreate ? KM4F_Ok : KM4F_BadArgument;
        KM4F_TRY(m_target.io.open(path, &m_handle, mode, m_target.user));
        if (mode == KM4FOpenCreate)
            return KM4F_Ok;
        const KM4FError result = m_target.io.size(m_handle, &m_size, m_target.user);
        // CountingOpen drops the stream after a failure without calling Close, so the handle is
        // given back here.
        if (result)
            m_target.io.close(m_handle, m_target.user);
        return result;
    }

    KM4FError Close()
    {
        if (!m_isForwarding)
            return KM4F_Ok;
        // The handle is closed even when flushing failed, and the earlier error is the one
        // reported.
        const KM4FError flushed = Flush();
        const KM4FError closed = m_target.io.close(m_handle, m_target.user);
        return flushed ? flushed : closed;
    }

    KM4FError SeekTo(uint64_t position)
    {
        // Clamped to the size: with 100 bytes, 150 becomes 100. So the position stays within the
        // file, and the subtraction in Read can't wrap.
        m_position = std::min(position, m_size);
        return KM4F_Ok;
    }
    uint64_t Position() const { return m_position; }
    uint64_t Size() const { return m_size; }

    KM4FError Read(uint8_t* buffer, uint32_t count)
    {
        if (count > m_size - m_position)
            return KM4F_IoError;
        // isReal is looked at again here, while m_isForwarding was set on opening: clearing isReal
        // while a file is open turns reads into mere counting, but writes still go to the file.
        if (!m_isForwarding || !m_target.isReal)
        {
            m_position += count;
            return KM4F_Ok;
        }
        KM4F_TRY(Flush());
        if (count >= kReadBlock)
        {
            KM4F_TRY(ReadAt(m_position, buffer, count));
            m_position += count;
            return KM4F_Ok;
        }
        while (count)
        {
            // A request may cross blocks: 10 bytes at 262140 take 4 from the end of the first
            // block and 6 from the start of the second.
            const auto offset = static_cast<uint32_t>(m_position % kReadBlock);
            const uint32_t now = std::min(count, kReadBlock - offset);
            KM4F_TRY(Load(m_position - offset));
            std::memcpy(buffer, m_block->data->bytes + offset, now);
            buffer += now;
            count -= now;
            m_position += now;
        }
        return KM4F_Ok;
    }

    KM4FError Write(const uint8_t* buffer, uint32_t count)
    {
        if (m_isForwarding)
        {
            // The pending bytes are one unbroken run; a write elsewhere sends them off and begins
            // a new run.
            if (m_position != m_pendingEnd)
            {
                KM4F_TRY(Flush());
                m_pendingStart = m_pendingEnd = m_position;
            }
            KM4F_TRY(count < kWriteBlock ? Append(buffer, count) : WriteThrough(buffer, count));
        }
        m_position += count;
        m_size = std::max(m_size, m_position);
        return KM4F_Ok;
    }

private:
    KM4FError Append(const uint8_t* buffer, uint32_t count)
    {
        if (!m_pending)
            m_pending = std::make_unique_for_overwrite<KM4FBlock<kWriteBlock>>();
        while (count)
        {
            // Bytes stand in the buffer where they stand in the file's block, and a run ends at
            // the block's boundary: 20 bytes at 524280 become 8, a flush, and 12 at offset 0.
            const auto offset = static_cast<uint32_t>(m_pendingEnd % kWriteBlock);
            const uint32_t now = std::min(count, kWriteBlock - offset);
            std::memcpy(m_pending->bytes + offset, buffer, now);
            buffer += now;
            count -= now;
            m_pendingEnd += now;
            if (offset + now == kWriteBlock)
                KM4F_TRY(Flush());
        }
        return KM4F_Ok;
    }

    KM4FError WriteThrough(const uint8_t* buffer, uint32_t count)
    {
        KM4F_TRY(Flush());
        // Puts the empty run behind these bytes, so that the next write in sequence isn't taken
        // for a jump.
        m_pendingStart = m_pendingEnd = m_position + count;
        return WriteAt(m_position, buffer, count);
    }

    KM4FError Flush()
    {
        // The run is emptied before it is written, so a failed piece isn't tried again on closing.
        // Empty runs return early, which also covers m_pending not being allocated yet.
        const uint64_t start = std::exchange(m_pendingStart, m_pendingEnd);
        if (start == m_pendingEnd)
            return KM4F_Ok;
        return WriteAt(start, m_pending->bytes + start % kWriteBlock, static_cast<uint32_t>(m_pendingEnd - start));
    }

    KM4FError MoveFile(uint64_t position)
    {
        return position == m_filePosition ? KM4F_Ok : m_target.io.seek(m_handle, &position, m_target.user);
    }

    KM4FError ReadAt(uint64_t position, uint8_t* buffer, uint32_t count)
    {
        const KM4FError moved = MoveFile(position);
        m_filePosition = UINT64_MAX; // unknown until all went well
        KM4F_TRY(moved);
        KM4F_TRY(m_target.io.read(m_handle, buffer, count, m_target.user));
        m_filePosition = position + count;
        return KM4F_Ok;
    }

    KM4FError WriteAt(uint64_t position, const uint8_t* buffer, uint32_t count)
    {
        const KM4FError moved = MoveFile(position);
        m_filePosition = UINT64_MAX;
        KM4F_TRY(moved);
        KM4F_TRY(m_target.io.write(m_handle, buffer, count, m_target.user));
        m_filePosition = position + count;
        return KM4F_Ok;
    }

    // Makes m_block the one that starts there.
    KM4FError Load(uint64_t start)
    {
        if (m_block && m_block->start == start)
            return KM4F_Ok;
        auto block = std::ranges::find(m_blocks, start, &KM4FReadBlock::start);
        if (block == m_blocks.end())
        {
            // Unused blocks have lastUse 0 and are taken first, since m_uses counts from 1.
            block = std::ranges::min_element(m_blocks, {}, &KM4FReadBlock::lastUse);
            if (!block->data)
                block->data = std::make_unique_for_overwrite<KM4FBlock<kReadBlock>>();
            block->start = UINT64_MAX; // until all went well
            // The last block of a file may be short: with 300000 bytes the one at 262144 has
            // 37856.
            const auto size = static_cast<uint32_t>(std::min<uint64_t>(kReadBlock, m_size - start));
            KM4F_TRY(ReadAt(start, block->data->bytes, size));
            block->start = start;
        }
        block->lastUse = ++m_uses;
        m_block = &*block;
        return KM4F_Ok;
    }

    const KM4FCountingTarget& m_target;
    bool m_isForwarding = false;
    void* m_handle = nullptr;
    uint64_t m_size = 0;
    uint64_t m_position = 0;
    uint64_t m_filePosition = 0;                       // of the caller's handle
    std::unique_ptr<KM4FBlock<kWriteBlock>> m_pending; // written, but not handed on yet
    uint64_t m_pendingStart = 0, m_pendingEnd = 0;
    std::array<KM4FReadBlock, 16> m_blocks;
    KM4FReadBlock* m_block = nullptr; // the last one used
    uint64_t m_uses = 0;
};

KM4FCountingStream* AsStream(void* handle)
{
    return static_cast<KM4FCountingStream*>(handle);
}

KM4FError CountingOpen(const void* path, void** handle, uint32_t mode, void* user)
{
    auto stream = std::make_unique<KM4FCountingStream>(*static_cast<const KM4FCountingTarget*>(user));
    KM4F_TRY(stream->Open(path, mode));
    *handle = stream.release();
    return KM4F_Ok;
}

KM4FError CountingClose(void* handle, void*)
{
    // Takes ownership back: the stream is gone after this call, whether or not closing went well.
    const std::unique_ptr<KM4FCountingStream> stream(AsStream(handle));
    return stream->Close();
}

} // namespace

// The order is that of the members of KM4FIoCallbacks. The user pointer matters on opening alone,
// as the stream holds the target from then on.
const KM4FIoCallbacks KM4FCountingCallbacks = {
    CountingOpen,
    CountingClose,
    [](void* handle, const uint64_t* position, void*) { return AsStream(handle)->SeekTo(*position); },
    [](void* handle, uint64_t* position, void*) -> KM4FError {
        *position = AsStream(handle)->Position();
        return KM4F_Ok;
    },
    [](void* handle, uint64_t* size, void*) -> KM4FError {
        *size = AsStream(handle)->Size();
        return KM4F_Ok;
    },
    [](void* handle, void* buffer, uint32_t count, void*) {
        return AsStream(handle)->Read(static_cast<uint8_t*>(buffer), count);
    },
    [](void* handle, const void* buffer, uint32_t count, void*) {
        return AsStream(handle)->Write(static_cast<const uint8_t*>(buffer), count);
    },
};
