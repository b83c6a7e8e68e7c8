#include "Mp4/KM4FCountingStream.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace
{

constexpr uint32_t kWriteBuffer = 256 << 10;
constexpr uint32_t kSmallestWindow = 16 << 10;
constexpr uint32_t kLargestWindow = 128 << 10;

// Part of the file in memory. Tracks are read side by side, each in a window of its own; a window that is read to its
// end is followed by a larger one, so that jumping about reads little that is not needed.
struct KM4FReadWindow
{
    uint64_t start = 0;
    uint32_t size = 0;
    uint64_t lastUse = 0;
    std::unique_ptr<uint8_t[]> data;

    bool Holds(uint64_t position) const { return position >= start && position < start + size; }
};

class KM4FCountingStream
{
public:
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
        if (result)
            m_target.io.close(m_handle, m_target.user);
        return result;
    }

    KM4FError Close()
    {
        if (!m_isForwarding)
            return KM4F_Ok;
        const KM4FError flushed = Flush();
        const KM4FError closed = m_target.io.close(m_handle, m_target.user);
        return flushed ? flushed : closed;
    }

    KM4FError SeekTo(uint64_t position)
    {
        m_position = std::min(position, m_size);
        return KM4F_Ok;
    }
    uint64_t Position() const { return m_position; }
    uint64_t Size() const { return m_size; }

    KM4FError Read(uint8_t* buffer, uint32_t count)
    {
        if (count > m_size - m_position)
            return KM4F_IoError;
        if (!m_isForwarding || !m_target.isReal)
        {
            m_position += count;
            return KM4F_Ok;
        }
        KM4F_TRY(Flush());
        while (count)
        {
            KM4FReadWindow* window = Find(m_position);
            if (!window && count >= kLargestWindow)
            {
                KM4F_TRY(ReadAt(m_position, buffer, count));
                m_position += count;
                return KM4F_Ok;
            }
            if (!window)
                KM4F_TRY(Fill(m_position, window));
            const uint64_t offset = m_position - window->start;
            const auto now = static_cast<uint32_t>(std::min<uint64_t>(count, window->size - offset));
            std::memcpy(buffer, window->data.get() + offset, now);
            window->lastUse = ++m_uses;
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
            if (m_position != m_pendingStart + m_pending.size() || m_pending.size() + uint64_t{count} > kWriteBuffer)
                KM4F_TRY(Flush());
            if (m_pending.empty())
                m_pendingStart = m_position;
            if (count >= kWriteBuffer)
                KM4F_TRY(WriteAt(m_position, buffer, count));
            else
                m_pending.insert(m_pending.end(), buffer, buffer + count);
        }
        m_position += count;
        m_size = std::max(m_size, m_position);
        return KM4F_Ok;
    }

private:
    KM4FError Flush()
    {
        if (m_pending.empty())
            return KM4F_Ok;
        const KM4FError result = WriteAt(m_pendingStart, m_pending.data(), static_cast<uint32_t>(m_pending.size()));
        m_pending.clear();
        return result;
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

    KM4FReadWindow* Find(uint64_t position)
    {
        const auto window = std::ranges::find_if(m_windows, [=](const auto& w) { return w.Holds(position); });
        return window == m_windows.end() ? nullptr : &*window;
    }

    KM4FError Fill(uint64_t position, KM4FReadWindow*& window)
    {
        // Going on behind a window; what another track has in between does not count as a jump.
        const auto previous = std::ranges::find_if(
            m_windows, [=](const auto& w) { return w.size && position - (w.start + w.size) < w.size; });
        uint32_t size = kSmallestWindow;
        if (previous != m_windows.end())
        {
            window = &*previous;
            size = std::min(previous->size * 2, kLargestWindow);
        }
        else
            window = &*std::ranges::min_element(m_windows, {}, &KM4FReadWindow::lastUse);
        if (!window->data)
            window->data = std::make_unique_for_overwrite<uint8_t[]>(kLargestWindow);
        size = static_cast<uint32_t>(std::min<uint64_t>(size, m_size - position));
        window->size = 0;
        KM4F_TRY(ReadAt(position, window->data.get(), size));
        window->start = position;
        window->size = size;
        return KM4F_Ok;
    }

    const KM4FCountingTarget& m_target;
    bool m_isForwarding = false;
    void* m_handle = nullptr;
    uint64_t m_size = 0;
    uint64_t m_position = 0;
    uint64_t m_filePosition = 0;    // of the caller's handle
    std::vector<uint8_t> m_pending; // written, but not handed on yet
    uint64_t m_pendingStart = 0;
    std::array<KM4FReadWindow, 8> m_windows;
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
    const std::unique_ptr<KM4FCountingStream> stream(AsStream(handle));
    return stream->Close();
}

} // namespace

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
