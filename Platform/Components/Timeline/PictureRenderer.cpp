// Each picture shows what the timeline has at the middle of its time.
#include "GroupRenderer.h"

#include <cstring>
#include <deque>
#include <optional>
#include <utility>

namespace Media::Editing
{
namespace
{
PictureSteps GetSteps(const PictureFormat& source, const PictureFormat& output)
{
    PictureSteps steps;
    steps.KeepSize(output);
    steps.deinterlace = KaDeinterlace_InterpolateAdaptive;
    steps.fromColors = GetSourceColors(source);
    steps.toColors = output.colors;
    return steps;
}

FramePtr NewBlackPicture(const PictureFormat& format)
{
    FramePtr picture = NewFrame();
    picture->format = AV_PIX_FMT_YUV420P;
    picture->width = format.width;
    picture->height = format.height;
    Check(av_frame_get_buffer(picture.get(), 0));
    for (int plane = 0; plane < 3; ++plane)
        std::memset(picture->data[plane], plane ? 128 : 16,
                    static_cast<size_t>(picture->linesize[plane]) *
                        static_cast<size_t>(format.height >> (plane ? 1 : 0)));
    return picture;
}

// The finished pictures of one clip. Only those of the file that are shown pass the chain, each of them once.
class ClipPictures
{
public:
    using FileTime = std::function<REFERENCE_TIME(int64_t number)>; // that a picture of the timeline shows

    ClipPictures(ClipReader& reader, const PictureFormat& output, FileTime fileTime, int64_t first, int64_t end)
        : m_reader(reader), m_fileTime(std::move(fileTime)), m_number(first), m_end(end),
          m_chain(GetSteps(GetPictureFormat(reader.GetPictureStream()), output)), m_shown(reader.Read()),
          m_following(reader.Read())
    {
    }

    const AVFrame& Next()
    {
        if (m_repeats == 0)
        {
            HRESULT hr = S_OK;
            while ((hr = m_chain.Take(&m_finished)) == S_FALSE)
                Feed();
            ThrowIfFailed(hr);
            m_repeats = m_counts.front();
            m_counts.pop_front();
        }
        --m_repeats;
        return *m_finished;
    }

private:
    // A picture that stands for hours is counted in pieces.
    static constexpr int MostRepeats = 1000;

    // Both times were rounded.
    bool IsFollowingDue() const { return m_following && m_following.Start() <= m_fileTime(m_number) + 2; }
    void Feed()
    {
        if (m_number == m_end) // the deinterlacer holds the last one back
            return ThrowIfFailed(std::exchange(m_isClosed, true) ? E_UNEXPECTED : m_chain.Put(nullptr, MediaTimeBase));
        while (IsFollowingDue())
            m_shown = std::exchange(m_following, m_reader.Read());
        AVFrame& picture = *m_shown.frame;
        picture.pts = m_number;
        Duration(picture) = 1;
        ThrowIfFailed(m_chain.Put(&picture, {1, 25}));
        int count = 1;
        for (++m_number; m_number < m_end && count < MostRepeats && !IsFollowingDue(); ++m_number)
            ++count;
        m_counts.push_back(count);
    }

    ClipReader& m_reader;
    const FileTime m_fileTime;
    int64_t m_number; // the next one that the chain needs a picture for
    const int64_t m_end;
    PictureChain m_chain;
    bool m_isClosed = false;
    MediaUnit m_shown, m_following; // of the file
    std::deque<int> m_counts;       // how often each picture in the chain is shown
    FramePtr m_finished;
    int m_repeats = 0; // that are left of it
};

// Pictures count from the start of the run.
class PictureRenderer : public GroupRenderer
{
public:
    PictureRenderer(const Group& group, const MediaStream& output, Rendering& rendering)
        : GroupRenderer(group, rendering, 0), m_output(GetPictureFormat(output))
    {
    }

private:
    // The number of middles that lie before the time.
    int64_t ToUnit(REFERENCE_TIME time) const override
    {
        const AVRational rate = m_output.frameRate;
        return av_rescale_rnd(2 * (time - m_rendering.start), rate.num, rate.den * Second, AV_ROUND_UP) / 2;
    }
    REFERENCE_TIME ToTime(int64_t number) const override { return AfterHalves(2 * number); }
    REFERENCE_TIME AfterHalves(int64_t halves) const
    {
        return m_rendering.start + av_rescale(halves, m_output.frameRate.den * Second / 2, m_output.frameRate.num);
    }

    void BeginPart(const Clip* clip, ClipReader* reader, int64_t first, int64_t end) override
    {
        m_pictures.reset();
        if (clip)
        {
            const auto fileTime = [this, clip](int64_t number) {
                return clip->in + AfterHalves(2 * number + 1) - clip->place;
            };
            m_pictures.emplace(*reader, m_output, fileTime, first, end);
        }
        else if (!m_black)
            m_black = NewBlackPicture(m_output);
    }
    MediaUnit RenderPart(int64_t& number, int64_t) override
    {
        FramePtr picture = NewFrame();
        Check(av_frame_ref(picture.get(), m_pictures ? &m_pictures->Next() : m_black.get()));
        picture->pts = ToTime(number);
        Duration(*picture) = ToTime(++number) - picture->pts;
        picture->pict_type = AV_PICTURE_TYPE_NONE;
        picture->sample_aspect_ratio = m_output.pixelAspect;
        picture->color_range = AVCOL_RANGE_MPEG;
        picture->color_primaries = m_output.colors.primaries;
        picture->color_trc = m_output.colors.transfer;
        picture->colorspace = m_output.colors.matrix;
        picture->chroma_location = AVCHROMA_LOC_LEFT;
        picture->repeat_pict = 0;
        SetFields(*picture, false, false);
        return {std::move(picture), MediaTimeBase};
    }

    const PictureFormat m_output;
    std::optional<ClipPictures> m_pictures; // none in a gap
    FramePtr m_black;
};
} // namespace

// The project's shape stays, whatever the size is.
MediaStream DescribePictures(const Group& group, const GroupFormat& output)
{
    const AVRational pixel = av_div_q({group.format.width, group.format.height}, {output.width, output.height});
    MediaStream stream = VideoStream(output.width, output.height, pixel, output.frameRate);
    const PictureColors colors = GetUsualColors(output.width, output.height);
    stream.parameters->color_primaries = colors.primaries;
    stream.parameters->color_trc = colors.transfer;
    stream.parameters->color_space = colors.matrix;
    return stream;
}

std::unique_ptr<GroupRenderer> NewPictureRenderer(const Group& group, const MediaStream& output, Rendering& rendering)
{
    return std::make_unique<PictureRenderer>(group, output, rendering);
}
} // namespace Media::Editing
