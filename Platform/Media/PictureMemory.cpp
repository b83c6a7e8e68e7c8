/*
 * Feeds a video decoder with picture buffers from a pool of its own. Serve hooks the decoder's
 * buffer callback, Give cuts one pooled buffer into planes for each picture, and Prepare makes a
 * new pool when size or format differ from the last. The lock spans both the comparison and the
 * taking, so no thread draws from a pool that another is replacing.
 */
#include "PictureMemory.h"

#include "LibraryVersions.h"

#include <algorithm>
#include <numeric>

#include <sys/mman.h>

extern "C"
{
#include <libavutil/imgutils.h>
}

namespace Media
{
namespace
{
constexpr size_t LargePage = 2 << 20;
constexpr size_t Margin = 128; // behind each plane: decoders read and write a little beyond it

uintptr_t RoundUp(uintptr_t value, size_t step)
{
    return (value + step - 1) / step * step;
}

// The system clears it page by page when it is used, and gives large pages where it can.
AVBufferRef* Allocate(size_t size)
{
    // One large page more than asked, so that an aligned start lies within. From 0x300000 the
    // start moves to 0x400000; the 1 MiB before it and the 1 MiB behind the end go back.
    void* const found = mmap(nullptr, size + LargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (found == MAP_FAILED)
        return nullptr;
    const auto begin = reinterpret_cast<uintptr_t>(found), aligned = RoundUp(begin, LargePage);
    if (aligned > begin)
        munmap(found, aligned - begin);
    if (aligned < begin + LargePage)
        munmap(reinterpret_cast<void*>(aligned + size), begin + LargePage - aligned);
    auto* const data = reinterpret_cast<uint8_t*>(aligned);
    madvise(data, size, MADV_HUGEPAGE);
    // The size travels in the opaque pointer, since munmap needs it and the callback gets nothing
    // else.
    const auto release = [](void* mapped, uint8_t* start) { munmap(start, reinterpret_cast<size_t>(mapped)); };
    AVBufferRef* const buffer = av_buffer_create(data, size, release, reinterpret_cast<void*>(size), 0);
    if (!buffer)
        munmap(data, size);
    return buffer;
}
} // namespace

void PictureMemory::Serve(AVCodecContext& decoder)
{
    if (decoder.codec_type != AVMEDIA_TYPE_VIDEO || !(decoder.codec->capabilities & AV_CODEC_CAP_DR1))
        return;
    decoder.opaque = this;
    decoder.get_buffer2 = [](AVCodecContext* self, AVFrame* frame, int) {
        auto& memory = *static_cast<PictureMemory*>(self->opaque);
        const int code = memory.Give(*self, *frame);
        if (code == AVERROR(ENOMEM))
            memory.m_hasLacked = true;
        return code;
    };
    LetCallFromThreads(decoder);
}

int PictureMemory::Give(AVCodecContext& decoder, AVFrame& frame)
{
    const std::lock_guard lock(m_lock);
    if (frame.width != m_width || frame.height != m_height || frame.format != m_format)
    {
        // A failure leaves m_format at -1, so the next picture prepares again.
        const int code = Prepare(decoder, frame);
        if (code < 0)
            return code;
    }
    frame.buf[0] = av_buffer_pool_get(m_pool);
    if (!frame.buf[0])
        return AVERROR(ENOMEM);
    // The planes lie behind each other in one buffer; buf[0] alone keeps them alive.
    uint8_t* at = frame.buf[0]->data;
    for (size_t plane = 0; plane < m_sizes.size(); ++plane)
    {
        frame.linesize[plane] = m_strides[plane];
        frame.data[plane] = m_sizes[plane] ? at : nullptr;
        at += m_sizes[plane];
    }
    frame.extended_data = frame.data;
    return 0;
}

// As the library does it.
int PictureMemory::Prepare(AVCodecContext& decoder, const AVFrame& frame)
{
    // Pictures still in use keep the old pool's memory until they are released.
    av_buffer_pool_uninit(&m_pool);
    m_format = -1;
    const auto format = static_cast<AVPixelFormat>(frame.format);
    int width = frame.width, height = frame.height, alignments[AV_NUM_DATA_POINTERS];
    avcodec_align_dimensions2(&decoder, &width, &height, alignments);
    // Adds the lowest set bit until all strides fit: 1928, 1936, 1952, 1984, 2048.
    for (bool isAligned = false; !isAligned; width += width & ~(width - 1))
    {
        const int code = av_image_fill_linesizes(m_strides.data(), format, width);
        if (code < 0)
            return code;
        isAligned = true;
        for (size_t plane = 0; plane < m_strides.size(); ++plane)
            isAligned &= m_strides[plane] % alignments[plane] == 0;
    }
    const std::array<ptrdiff_t, 4> strides{m_strides[0], m_strides[1], m_strides[2], m_strides[3]};
    const int code = av_image_fill_plane_sizes(m_sizes.data(), format, height, strides.data());
    if (code < 0)
        return code;
    // 1000 bytes become 1152, so the next plane starts on a multiple of 128 again. Absent planes
    // stay 0.
    for (size_t& size : m_sizes)
        size = size ? RoundUp(size + Margin, Margin) : 0;
    // Whole pages, because Allocate unmaps what lies behind the end.
    m_pool = av_buffer_pool_init(RoundUp(std::accumulate(m_sizes.begin(), m_sizes.end(), size_t{0}), 4096), Allocate);
    if (!m_pool)
        return AVERROR(ENOMEM);
    m_width = frame.width;
    m_height = frame.height;
    m_format = frame.format;
    return 0;
}
} // namespace Media
