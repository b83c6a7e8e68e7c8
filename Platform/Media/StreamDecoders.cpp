#include "StreamDecoders.h"

#include "SoundChain.h"
#include "SoundFrames.h"

#include <algorithm>
#include <cmath>

extern "C"
{
#include <libavutil/cpu.h>
}

namespace Media
{
namespace
{
constexpr size_t LargestGroup = 8 << 20; // in bytes
constexpr size_t MostIncomplete = 250;   // pictures. Some streams have no keyframes

// The depth that the stream names; lossy codecs have none.
int GetBits(const AVCodecParameters& parameters)
{
    const AVCodecDescriptor* codec = avcodec_descriptor_get(parameters.codec_id);
    if (!codec || codec->props & AV_CODEC_PROP_LOSSY)
        return 16;
    const int bits = parameters.bits_per_raw_sample ? parameters.bits_per_raw_sample : parameters.bits_per_coded_sample;
    return bits <= 0 ? 16 : std::min((bits + 7) / 8 * 8, 32);
}

bool IsOnItsSide(const MediaStream& stream)
{
    const VIDEOINFOHEADER2* info = stream.type.VideoInfo2();
    return info && stream.parameters->width != stream.parameters->height &&
           info->bmiHeader.biWidth == stream.parameters->height && info->bmiHeader.biHeight == stream.parameters->width;
}
} // namespace

bool StreamDecoder::CanDecode(const AVCodecParameters& parameters, AVMediaType kind)
{
    return parameters.codec_type == kind && avcodec_find_decoder(parameters.codec_id);
}

StreamDecoder::StreamDecoder(const MediaStream& stream, Receiver deliver)
    : m_stream(stream), m_deliver(std::move(deliver))
{
    const AVCodec* codec = avcodec_find_decoder(stream.parameters->codec_id);
    m_codec = NewCodec(codec);
    Check(avcodec_parameters_to_context(m_codec.get(), stream.parameters.Get()));
    m_codec->pkt_timebase = stream.timeBase; // for cutting what the encoder put in front and behind
    // Each thread holds pictures of its own, and what comes behind needs a processor too. Sound takes so little
    // time that more threads only wait for each other.
    const bool isSound = stream.parameters->codec_type == AVMEDIA_TYPE_AUDIO;
    m_codec->thread_count = isSound || stream.IsSlow() ? 1 : std::clamp(av_cpu_count() - 1, 1, 15);
    m_memory.Serve(*m_codec);
    Check(OpenCodec(m_codec.get(), codec));
}

HRESULT StreamDecoder::Put(MediaUnit unit)
{
    m_hasData = true;
    m_pause = unit.packet && IsEmpty(*unit.packet) ? unit.Start() : NoMediaTime;
    if (unit.packet && IsEmpty(*unit.packet))
        return m_pause == NoMediaTime ? S_OK : OnPause();
    if (unit.Start() != NoMediaTime)
        m_latestPut = unit.Start();
    if (unit.frame)
        return Give(std::move(unit.frame), unit.timeBase);
    if (av_cmp_q(unit.timeBase, m_stream.timeBase) != 0)
    {
        av_packet_rescale_ts(unit.packet.get(), unit.timeBase, m_stream.timeBase);
        unit.packet->time_base = m_stream.timeBase;
    }
    return Decode(*unit.packet);
}

HRESULT StreamDecoder::End()
{
    const HRESULT hr = Send(nullptr);
    return hr == S_OK ? GiveRest() : hr;
}

HRESULT StreamDecoder::Send(const AVPacket* packet, bool* isRefused)
{
    for (;;)
    {
        const int sent = avcodec_send_packet(m_codec.get(), packet);
        if (isRefused)
            *isRefused = sent < 0 && sent != AVERROR(EAGAIN);
        HRESULT hr = S_OK;
        while (hr == S_OK)
        {
            FramePtr frame = NewFrame();
            const int received = avcodec_receive_frame(m_codec.get(), frame.get());
            if (received == AVERROR(EAGAIN) || received == AVERROR_EOF)
                break;
            if (received == AVERROR(ENOMEM))
                return E_OUTOFMEMORY;
            if (received < 0) // a damaged piece: go on behind it
                continue;
            frame->pts = frame->best_effort_timestamp;
            hr = Give(std::move(frame), m_stream.timeBase);
        }
        if (sent != AVERROR(EAGAIN) || hr != S_OK)
            return sent == AVERROR(ENOMEM) || m_memory.HasLacked() ? E_OUTOFMEMORY : hr;
    }
}

// ----------------------------------------------------------------------------------------------------------- sound
MediaStream SoundDecoder::GetOutput(const MediaStream& stream)
{
    const AVCodecParameters& parameters = *stream.parameters;
    const AVChannelLayout& layout = parameters.ch_layout;
    const uint64_t mask = layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0;
    return PcmStream(parameters.sample_rate, layout.nb_channels, GetBits(parameters), false, mask);
}

// Phones put several frames into a packet.
HRESULT SoundDecoder::Decode(const AVPacket& packet)
{
    const std::vector<PacketPtr> frames = CutFrames(*m_codec, packet);
    if (frames.empty())
        return Send(&packet);
    HRESULT hr = S_OK;
    for (auto frame = frames.begin(); frame != frames.end() && hr == S_OK; ++frame)
    {
        bool isRefused = false;
        hr = Send(frame->get(), &isRefused);
        const int pause = isRefused && hr == S_OK ? GetPause(*m_codec) : 0;
        if (!pause)
            continue;
        FramePtr silence = NewSilence(m_codec->sample_fmt, m_codec->sample_rate, m_codec->ch_layout, pause);
        silence->pts = (*frame)->pts;
        hr = Give(std::move(silence), m_stream.timeBase);
    }
    return hr;
}

// Many containers count in milliseconds: the samples follow each other without the gaps that their times would
// show.
HRESULT SoundDecoder::Give(FramePtr frame, AVRational timeBase)
{
    if (frame->sample_rate <= 0)
        return S_OK;
    const AVRational samples{1, frame->sample_rate};
    const bool hasNext = m_next != AV_NOPTS_VALUE && m_rate == frame->sample_rate;
    if (frame->pts != AV_NOPTS_VALUE)
    {
        const int64_t told = av_rescale_q(frame->pts, timeBase, samples);
        frame->pts = hasNext && std::abs(told - m_next) <= frame->sample_rate / 500 ? m_next : told;
    }
    else if (hasNext)
        frame->pts = m_next;
    else // without a time it would count as a part of every range
        frame->pts = FromMediaTime(m_latestPut == NoMediaTime ? m_fileStart : m_latestPut, samples);
    Duration(*frame) = frame->nb_samples;
    m_rate = frame->sample_rate;
    m_next = frame->pts + frame->nb_samples;
    return m_deliver(std::move(frame), samples);
}

// Whoever waits for the sound gets silence.
HRESULT SoundDecoder::OnPause()
{
    HRESULT hr = S_OK;
    while (hr == S_OK && m_next != AV_NOPTS_VALUE)
    {
        const AVRational samples{1, m_rate};
        const int64_t left = FromMediaTime(m_pause, samples) - m_next;
        if (left <= 0)
            break;
        FramePtr silence = NewSilence(m_codec->sample_fmt, m_rate, m_codec->ch_layout,
                                      static_cast<int>(std::min<int64_t>(left, m_rate)));
        silence->pts = m_next;
        hr = Give(std::move(silence), samples);
    }
    return hr;
}

// -------------------------------------------------------------------------------------------------------- pictures
PictureDecoder::PictureDecoder(const MediaStream& stream, Receiver deliver, bool isUpright)
    : StreamDecoder(stream, std::move(deliver)), m_isUpright(isUpright), m_frameRate(stream.frameRate),
      m_aspect(stream.parameters->sample_aspect_ratio), m_firstAspect(stream.firstAspect)
{
    constexpr int Finest = 90'000;
    if (m_frameRate.num <= 0 || m_frameRate.den <= 0 || m_frameRate.num > INT_MAX / 4)
        return;
    const int fields = 2 * m_frameRate.num, parts = std::max(1, Finest / fields);
    m_ticks = {1, fields * parts};
    m_field = int64_t{m_frameRate.den} * parts;
}

// The splitter's type tells the upright size, the stream the stored one.
MediaStream PictureDecoder::GetOutput(const MediaStream& stream, bool isUpright)
{
    const AVCodecParameters& parameters = *stream.parameters;
    int width = parameters.width, height = parameters.height;
    AVRational aspect = parameters.sample_aspect_ratio;
    const bool isTurned = isUpright && IsOnItsSide(stream);
    if (isTurned)
    {
        std::swap(width, height);
        aspect = av_inv_q(aspect);
    }
    DWORD interlace = 0;
    if (parameters.field_order > AV_FIELD_PROGRESSIVE && !isTurned)
    {
        const bool topFirst = parameters.field_order == AV_FIELD_TT || parameters.field_order == AV_FIELD_TB;
        interlace = AMINTERLACE_IsInterlaced | (topFirst ? AMINTERLACE_Field1First : 0);
    }
    MediaStream decoded = VideoStream(width, height, aspect, stream.frameRate, interlace);
    decoded.averageRate = stream.averageRate;
    CopyColors(parameters, *decoded.parameters);
    // Players go by the size where nobody tells the colours: it is the stored one that counts.
    if (width != parameters.width && parameters.color_space == AVCOL_SPC_UNSPECIFIED)
    {
        const PictureColors usual = GetUsualColors(parameters.width, parameters.height);
        decoded.parameters->color_primaries = usual.primaries;
        decoded.parameters->color_trc = usual.transfer;
        decoded.parameters->color_space = usual.matrix;
    }
    return decoded;
}

HRESULT PictureDecoder::Decode(const AVPacket& packet)
{
    // Other decoders wait for a keyframe themselves. That of HEVC makes up what a recording lacks at its beginning.
    if (!m_isIncomplete)
        m_isIncomplete = m_codec->codec_id == AV_CODEC_ID_HEVC && !(packet.flags & AV_PKT_FLAG_KEY);
    const size_t bytes = m_groupBytes + static_cast<size_t>(packet.size);
    const bool waitsInVain = *m_isIncomplete && (m_group.size() >= MostIncomplete || bytes > LargestGroup);
    const HRESULT hr = waitsInVain ? TakeIncomplete() : m_isDrained ? GoOn() : S_OK;
    if (hr != S_OK)
        return hr;
    Keep(packet);
    return Send(&packet);
}

void PictureDecoder::Keep(const AVPacket& packet)
{
    if (packet.flags & AV_PKT_FLAG_KEY)
    {
        m_groupBefore = std::exchange(m_group, {});
        m_groupBytes = 0;
    }
    m_groupBytes += static_cast<size_t>(packet.size);
    if (m_groupBytes > LargestGroup)
        m_group.clear();
    else if (PacketPtr& kept = m_group.emplace_back(av_packet_clone(&packet)); !kept)
        throw std::bad_alloc();
}

HRESULT PictureDecoder::GoOn()
{
    m_isDrained = false;
    avcodec_flush_buffers(m_codec.get());
    m_given = m_latest;
    HRESULT hr = S_OK;
    for (const std::vector<PacketPtr>* const group : {&m_groupBefore, &m_group})
        for (size_t i = 0; hr == S_OK && i < group->size(); ++i)
            hr = Send((*group)[i].get());
    return hr;
}

// No keyframe has come: what there is, is better than nothing.
HRESULT PictureDecoder::TakeIncomplete()
{
    m_isIncomplete = false;
    return GoOn();
}

HRESULT PictureDecoder::Give(FramePtr frame, AVRational timeBase)
{
    // Behind a pause, or the end of a range, others are missing before it.
    if (m_pause != NoMediaTime && ToMediaTime(frame->pts, timeBase) >= m_pause)
        return S_OK;
    if (m_isIncomplete == true && !IsKeyFrame(*frame))
        return S_OK;
    m_isIncomplete = false;
    if (frame->pts != AV_NOPTS_VALUE && frame->pts <= m_given) // decoded once more
        return S_OK;
    m_latest = std::max(m_latest, frame->pts);
    // Some containers give times to a part of the pictures only, bare streams to none.
    if (frame->pts == AV_NOPTS_VALUE)
        frame->pts = m_next == AV_NOPTS_VALUE ? FromMediaTime(m_fileStart, timeBase) : m_next;
    if (Duration(*frame) <= 0)
        Duration(*frame) = FromMediaTime(m_stream.GuessLength(), timeBase);
    return Show(std::move(frame), timeBase);
}

HRESULT PictureDecoder::Show(FramePtr frame, AVRational timeBase)
{
    m_next = frame->pts + Duration(*frame);
    if (m_ticks.num)
        EvenTimes(*frame, std::exchange(timeBase, m_ticks));
    // The container's word on the aspect counts, until the pictures change theirs.
    if (!m_chain && (!m_firstAspect.num || av_cmp_q(frame->sample_aspect_ratio, m_aspect) == 0))
        m_firstAspect = frame->sample_aspect_ratio;
    if (m_aspect.num > 0 && av_cmp_q(frame->sample_aspect_ratio, m_firstAspect) == 0)
        frame->sample_aspect_ratio = m_aspect;
    if (!m_chain)
    {
        PictureSteps steps;
        const AVFrameSideData* const matrix = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_DISPLAYMATRIX);
        if (matrix && m_isUpright)
            steps.Orient(matrix->data);
        // Damaged files, and recordings of several parts, may begin in another size or shape than was told.
        const PictureFormat told = GetPictureFormat(GetOutput(m_stream, m_isUpright));
        int width = frame->width, height = frame->height;
        AVRational aspect = frame->sample_aspect_ratio.num > 0 ? frame->sample_aspect_ratio : AVRational{1, 1};
        if (steps.rotation % 180 != 0 && width != height)
        {
            std::swap(width, height);
            std::swap(aspect.num, aspect.den);
        }
        if (width != told.width || height != told.height || av_cmp_q(aspect, told.pixelAspect) != 0)
            steps.KeepSize(told);
        m_chain = std::make_unique<PictureChain>(steps);
    }
    const HRESULT hr = m_chain->Put(frame.get(), timeBase);
    return SUCCEEDED(hr) ? GiveReady() : hr;
}

// Many containers count in milliseconds: a picture that is off by no more than that stands where the rate has it.
// Fields are counted, for a film on television shows every second picture for three of them.
void PictureDecoder::EvenTimes(AVFrame& frame, AVRational timeBase)
{
    const auto even = [&](int64_t length) {
        const int64_t whole = (length + m_field / 2) / m_field * m_field;
        return whole > 0 && std::abs(whole - length) <= av_rescale_q(1, {1, 900}, m_ticks) ? whole : length;
    };
    frame.pts = av_rescale_q(frame.pts, timeBase, m_ticks);
    if (m_latestShown != AV_NOPTS_VALUE)
        frame.pts = m_latestShown + even(frame.pts - m_latestShown);
    m_latestShown = frame.pts;
    Duration(frame) = even(av_rescale_q(Duration(frame), timeBase, m_ticks));
}

HRESULT PictureDecoder::GiveRest()
{
    if (m_isIncomplete == true)
    {
        const HRESULT hr = TakeIncomplete();
        return hr == S_OK ? End() : hr;
    }
    // Damaged pieces are left out, but a film without any picture is none.
    if (!m_chain)
        return HasData() ? HRESULT_FROM_WIN32(ERROR_INVALID_DATA) : S_OK;
    HRESULT hr = m_chain->Put(nullptr, MediaTimeBase);
    if (SUCCEEDED(hr))
        hr = GiveReady();
    if (hr != S_OK || !m_standing)
        return hr;
    const int64_t length = FromMediaTime(m_pause, m_standing.timeBase) - m_standing.frame->pts;
    if (m_pause != NoMediaTime && 2 * length > 3 * Duration(*m_standing.frame)) // else it is but rounded
        Duration(*m_standing.frame) = length;
    else if (m_isRest)
        return S_OK;
    return GiveStanding();
}

// A picture that stands for long is given out for the time up to here.
HRESULT PictureDecoder::OnPause()
{
    if (m_group.empty())
        return S_OK;
    HRESULT hr = m_isDrained ? GoOn() : S_OK; // the pause before may have kept some back
    if (hr == S_OK)
        hr = Send(nullptr);
    m_isDrained = true;
    if (hr != S_OK || !m_standing || m_pause - m_standing.Start() < FilmPace::LongStand)
        return hr;
    MediaUnit rest(FramePtr(av_frame_clone(m_standing.frame.get())), m_standing.timeBase);
    if (!rest)
        throw std::bad_alloc();
    rest.frame->pts = FromMediaTime(m_pause, rest.timeBase);
    Duration(*m_standing.frame) = rest.frame->pts - m_standing.frame->pts;
    const HRESULT given = GiveStanding();
    m_standing = std::move(rest);
    m_isRest = true;
    return given;
}

HRESULT PictureDecoder::GiveStanding()
{
    MediaUnit standing = std::exchange(m_standing, {});
    return standing ? m_deliver(std::move(standing.frame), standing.timeBase) : S_OK;
}

HRESULT PictureDecoder::GiveReady()
{
    FramePtr picture;
    HRESULT taken = S_OK;
    while ((taken = m_chain->Take(&picture)) == S_OK)
    {
        av_frame_remove_side_data(picture.get(), AV_FRAME_DATA_DISPLAYMATRIX);
        MediaUnit next(std::move(picture), m_chain->TimeBase());
        if (m_standing && av_cmp_q(m_standing.timeBase, next.timeBase) == 0 && next.frame->pts > m_standing.frame->pts)
            Duration(*m_standing.frame) = next.frame->pts - m_standing.frame->pts;
        else if (m_isRest) // nothing is left of it
            m_standing = {};
        const HRESULT hr = GiveStanding();
        if (hr != S_OK)
            return hr;
        m_standing = std::move(next);
        m_isRest = false;
    }
    return FAILED(taken) ? taken : S_OK;
}
} // namespace Media
