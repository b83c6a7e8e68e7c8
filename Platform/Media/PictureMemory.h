// Memory for the pictures of a decoder. The library's own is cleared by hand, which makes the system find every page at
// once, for one picture after the other: that takes longer than to decode them.
#pragma once

#include "Media/LibrarySamples.h"

#include <array>
#include <atomic>
#include <mutex>

struct AVCodecContext;

namespace Media
{
// Outlives the decoder; pictures outlive both.
class PictureMemory
{
public:
    PictureMemory() = default;
    PictureMemory(const PictureMemory&) = delete;
    PictureMemory& operator=(const PictureMemory&) = delete;
    ~PictureMemory() { av_buffer_pool_uninit(&m_pool); }

    void Serve(AVCodecContext& decoder);           // before it is opened
    bool HasLacked() const { return m_hasLacked; } // many decoders leave out the picture, and don't tell

private:
    int Give(AVCodecContext& decoder, AVFrame& frame);
    int Prepare(AVCodecContext& decoder, const AVFrame& frame);

    std::atomic<bool> m_hasLacked = false;
    std::mutex m_lock; // guards what follows
    AVBufferPool* m_pool = nullptr;
    int m_width = 0, m_height = 0, m_format = -1; // for which the pool is
    std::array<int, 4> m_strides{};
    std::array<size_t, 4> m_sizes{};
};
} // namespace Media
