#include "PictureEncoder.h"

#include "Windows/ThreadLocale.h"

#include <WorkInProgress.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <future>
#include <map>
#include <thread>

namespace Media
{
namespace
{
// What an encoder is told in words of its own, all in one option.
struct EncoderWords
{
    const char* option;
    const char* always = nullptr;
    const char* threads = nullptr; // how many, beside those that count pictures
    bool needsFirstField = false;  // the library tells it too late for the header of the pictures
    bool hasPasses = false;        // and their file; else they are the library's options
};
constexpr EncoderWords X264Words{.option = "x264-params", .needsFirstField = true};
constexpr EncoderWords X265Words{
    .option = "x265-params", .always = "log-level=none", .threads = "pools", .hasPasses = true};

// How a codec is asked for what the settings say.
struct CodecRow
{
    AVCodecID codec;
    const char* library;
    const EncoderWords* words; // null: it knows the library's options alone
    const char* rateFactor;    // the option for a quality; null: a quantiser for all pictures
    double qualities[6];       // 1 to 6
    int sizeStep;              // pictures are multiples of it
    int fieldRows;             // pictures with fields are read up to a multiple of it; 0: the codec has no fields
    AVPixelFormat pixelFormat = AV_PIX_FMT_YUV420P;
    int mostReferences = 16, mostThreads = 64; // the encoder refuses more
    const char* header = nullptr;              // the library's filter that changes it; null: it tells no rate
    int ticks = 1;                             // of a picture, as the header counts
};
constexpr CodecRow Codecs[] = {
    {AV_CODEC_ID_H264,
     "libx264",
     &X264Words,
     "crf",
     {33, 30, 27, 24, 21, 18},
     2,
     1,
     AV_PIX_FMT_YUV420P,
     16,
     64,
     "h264_metadata",
     2},
    {AV_CODEC_ID_HEVC,
     "libx265",
     &X265Words,
     "crf",
     {37, 34, 31, 28, 25, 22},
     2,
     0,
     AV_PIX_FMT_YUV420P,
     6,
     16,
     "hevc_metadata"},
    {AV_CODEC_ID_MPEG4, "mpeg4", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 1},
    {AV_CODEC_ID_H263P, "h263p", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 4, 0},
    {AV_CODEC_ID_MPEG1VIDEO, "mpeg1video", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 0},
    {AV_CODEC_ID_MPEG2VIDEO, "mpeg2video", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 32},
    {AV_CODEC_ID_FLV1, "flv", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 0},
    {AV_CODEC_ID_WMV2, "wmv2", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 0},
    {AV_CODEC_ID_MJPEG, "mjpeg", nullptr, nullptr, {16, 11, 7, 5, 3, 2}, 2, 0, AV_PIX_FMT_YUVJ420P},
};
const CodecRow* FindRow(AVCodecID codec)
{
    const auto* row = std::ranges::find(Codecs, codec, &CodecRow::codec);
    return row == std::end(Codecs) ? nullptr : row;
}

constexpr int64_t FinestTick = 90000;
constexpr AVRational FewestPictures{1, 1}; // a second: some refuse one that has the bits of more than that

// Times fall on whole ticks at a known rate, and other times are near enough to one.
AVRational GetTimeBase(AVRational rate, bool hasFixedRate)
{
    if (hasFixedRate)
        return rate.num > 0 && rate.den > 0 ? av_inv_q(rate) : AVRational{1, 25};
    if (rate.num <= 0 || rate.den <= 0 || rate.num > FinestTick)
        return {1, static_cast<int>(FinestTick)};
    int ticks = rate.num;
    while (ticks * 2 <= FinestTick)
        ticks *= 2;
    return {1, ticks};
}

void AddOptions(const std::string& text, Dictionary& options)
{
    // One option may come more than once: its flags add up.
    Check(av_dict_parse_string(&options, text.c_str(), "=", ":", AV_DICT_APPEND));
}
// A value inside of "name=value:name=value".
std::string Escape(const std::string& value)
{
    std::string escaped;
    for (const char c : value)
        escaped += (strchr("\\:'=", c) ? "\\" : "") + std::string(1, c);
    return escaped;
}

void SetFormat(AVCodecContext& context, const PictureFormat& format)
{
    context.width = format.width;
    context.height = format.height;
    context.pix_fmt = format.pixelFormat;
    context.sample_aspect_ratio = format.pixelAspect;
    context.color_range = format.pixelFormat == AV_PIX_FMT_YUVJ420P ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    context.color_primaries = format.colors.primaries;
    context.color_trc = format.colors.transfer;
    context.colorspace = format.colors.matrix;
    context.framerate = format.frameRate.num > 0 ? format.GetEncodedRate() : AVRational{25, 1};
}

void SetStructure(AVCodecContext& context, Dictionary& options, const CodecRow& row,
                  const PictureEncoderSettings& settings, AVFieldOrder fieldOrder)
{
    context.thread_count = std::min(settings.threads, row.mostThreads);
    context.gop_size = settings.longestGop;
    context.max_b_frames = settings.longestBRun;
    if (settings.shortestGop)
        context.keyint_min = settings.shortestGop;
    // These encoders begin a group at every change of the scene, however short the last one was.
    if (!row.words && settings.shortestGop > 1)
        options.Set("sc_threshold", int64_t{INT_MAX});
    if (settings.references)
        context.refs = std::min(settings.references, row.mostReferences);
    if (settings.codesFields)
        context.flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    context.field_order = settings.codesFields ? fieldOrder : AV_FIELD_PROGRESSIVE;
    if (!settings.repeatsHeaders)
        context.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
}

// isNumbered: the encoder reckons with a picture in each place of the film.
void SetBitrate(AVCodecContext& context, const PictureEncoderSettings& settings, bool isNumbered, bool isUneven)
{
    const auto limit = [&](int seconds) {
        return static_cast<int>(std::min<int64_t>(seconds * settings.bitrate, INT_MAX));
    };
    context.bit_rate = settings.bitrate;
    if (isNumbered && isUneven) // a limit would take the bits of empty places away
        context.bit_rate_tolerance = limit(1);
    else if (settings.isConstant)
    {
        context.rc_max_rate = settings.bitrate;
        context.rc_buffer_size = limit(1);
    }
    else if (isNumbered && !settings.pass) // else a short film gets several times as much
        context.rc_max_rate = context.rc_buffer_size = limit(2);
}
// rateFactor: the encoder's option for it, or null.
void SetQuality(AVCodecContext& context, Dictionary& options, double quality, const char* rateFactor)
{
    context.bit_rate = 0;
    if (rateFactor)
        options.Set(rateFactor, static_cast<int64_t>(quality));
    else
    {
        context.flags |= AV_CODEC_FLAG_QSCALE;
        context.global_quality = static_cast<int>(std::lround(quality * FF_QP2LAMBDA));
    }
}

// What only the usual encoder of a codec understands.
void SetWords(AVCodecContext& context, Dictionary& options, const EncoderWords* own,
              const PictureEncoderSettings& settings, AVFieldOrder fieldOrder)
{
    if (!own)
    {
        AddOptions(settings.options, options);
        return;
    }
    std::string words = settings.options;
    const auto add = [&](const std::string& more) { words += (words.empty() ? "" : ":") + more; };
    const std::string statistics = Utf8FromWide(settings.statistics);
    if (own->always)
        add(own->always);
    if (own->needsFirstField && settings.codesFields)
        add(fieldOrder == AV_FIELD_BB || fieldOrder == AV_FIELD_BT ? "bff=1" : "tff=1");
    if (own->threads && settings.threads)
        add(FormatNarrow("%s=%d", own->threads, settings.threads));
    if (settings.pass && own->hasPasses)
        add(FormatNarrow("pass=%d:stats=", settings.pass) + Escape(statistics));
    else if (settings.pass)
    {
        context.flags |= settings.pass == 1 ? AV_CODEC_FLAG_PASS1 : AV_CODEC_FLAG_PASS2;
        options.Set("stats", statistics.c_str());
    }
    options.Set(own->option, words.c_str());
    options.Set("forced-idr", int64_t{1}); // players can begin at the keyframes that are asked for
}

// The encoder writes how fine its times are, and players take that for the film's rate. The filter corrects it: at once
// in a header that stands apart, else in the packets that have one.
HeaderFilterPtr SignalRate(AVCodecContext& context, const CodecRow& row, AVRational rate)
{
    const AVBitStreamFilter* const kind = row.header ? av_bsf_get_by_name(row.header) : nullptr;
    if (!kind)
        return nullptr;
    AVBSFContext* made = nullptr;
    Check(av_bsf_alloc(kind, &made));
    HeaderFilterPtr filter(made);
    Check(avcodec_parameters_from_context(filter->par_in, &context));
    Check(av_opt_set_q(filter->priv_data, "tick_rate", av_mul_q(rate, {row.ticks, 1}), 0));
    Check(av_bsf_init(filter.get()));
    if (context.extradata_size <= 0)
        return filter;
    std::swap(context.extradata, filter->par_out->extradata);
    std::swap(context.extradata_size, filter->par_out->extradata_size);
    return nullptr;
}

// Whether so many rows can be read of 4:2:0 planes, though the picture may have less.
bool HasRows(AVFrame& picture, int rows)
{
    for (int plane = 0; plane < 3; ++plane)
    {
        const AVBufferRef* const buffer = av_frame_get_plane_buffer(&picture, plane);
        const ptrdiff_t size = ptrdiff_t{picture.linesize[plane]} * (plane ? rows / 2 : rows);
        if (!buffer || picture.data[plane] + size > buffer->data + buffer->size)
            return false;
    }
    return true;
}
FramePtr CopyWithRows(const AVFrame& picture, int rows)
{
    FramePtr copy = NewFrame();
    copy->format = picture.format;
    copy->width = picture.width;
    copy->height = rows;
    Check(av_frame_get_buffer(copy.get(), 0));
    copy->height = picture.height;
    Check(av_frame_copy(copy.get(), &picture));
    Check(av_frame_copy_props(copy.get(), &picture));
    return copy;
}

// An encoder that is broken off first finishes the pictures that its threads work on. Nobody waits for that but the end
// of the process.
void FreeLater(CodecPtr codec)
{
    std::promise<void> noted;
    const std::future<void> isNoted = noted.get_future();
    std::thread([noted = std::move(noted), codec = std::move(codec)]() mutable {
        const WorkInProgress work;
        noted.set_value();
        codec.reset();
    }).detach();
    isNoted.wait();
}
} // namespace

// Two passes for encoders that go by a quantiser: the first one notes what each picture takes at a middling one, the
// second chooses the one at which all of them come to the bitrate, and corrects itself on the way.
class PassStatistics
{
public:
    static constexpr double FirstQuantiser = 5;

    PassStatistics(const std::string& path, int pass, int64_t bitrate, AVRational timeBase)
    {
        if (pass == 1)
        {
            m_out.imbue(std::locale::classic());
            m_out.open(path, std::ios::binary | std::ios::trunc);
            return;
        }
        std::ifstream in(path, std::ios::binary);
        in.imbue(std::locale::classic());
        int64_t length = 0, all = 0; // in ticks
        for (size_t number = 0, size = 0; in >> number >> size >> length && number < MostPictures; all += length)
        {
            m_sizes.resize(std::max(m_sizes.size(), number + 1));
            m_sizes[number] = static_cast<double>(size) * 8;
            m_left += m_sizes[number];
        }
        m_budget = static_cast<double>(bitrate) * static_cast<double>(all) * av_q2d(timeBase);
        m_last = GetQuantiser();
    }

    double Choose(int64_t number)
    {
        if (m_sizes.empty())
            return FirstQuantiser;
        const double chosen = m_last = std::clamp(GetQuantiser(), m_last / 1.1, m_last * 1.1);
        const double size = static_cast<size_t>(number) < m_sizes.size() ? m_sizes[static_cast<size_t>(number)] : 0;
        m_left -= size;
        m_budget -= size * FirstQuantiser / chosen;
        m_expected[number] = size * FirstQuantiser / chosen;
        return chosen;
    }
    HRESULT Note(int64_t number, int size, int64_t length)
    {
        if (m_out.is_open())
        {
            m_out << number << ' ' << size << ' ' << length << '\n';
            return m_out ? S_OK : HRESULT_FROM_WIN32(ERROR_WRITE_FAULT);
        }
        if (const auto expected = m_expected.extract(number))
            m_budget += expected.mapped() - size * 8.0;
        return S_OK;
    }

private:
    static constexpr size_t MostPictures = 100'000'000;

    double GetQuantiser() const
    {
        return m_budget > 0 ? std::clamp(FirstQuantiser * m_left / m_budget, 2.0, 31.0) : 31;
    }

    std::ofstream m_out;
    std::vector<double> m_sizes; // bits of each picture in the first pass
    double m_left = 0;           // the same of all that are still to come
    double m_budget = 0;         // bits for them
    double m_last = FirstQuantiser;
    std::map<int64_t, double> m_expected; // bits of those inside the encoder
};

PictureEncoder::PictureEncoder() = default;
PictureEncoder::~PictureEncoder() = default;

void PictureEncoder::SetNeeds(AVCodecID codec, PictureSteps& steps)
{
    const CodecRow* row = FindRow(codec);
    steps.pixelFormat = row ? row->pixelFormat : AV_PIX_FMT_YUV420P;
    if (row && !row->fieldRows && steps.deinterlace == KaDeinterlace_Weave)
        steps.deinterlace = KaDeinterlace_InterpolateAdaptive;
}
int PictureEncoder::GetSizeStep(AVCodecID codec)
{
    const CodecRow* row = FindRow(codec);
    return row ? row->sizeStep : 2;
}

void PictureEncoder::Close()
{
    if (m_codec && !m_hasEnded && !m_hasPasses) // those of a pass have files, which go next
        Guarded([this] {
            FreeLater(std::move(m_codec));
            return S_OK;
        });
    m_codec.reset();
    m_hasEnded = false;
    m_statistics.reset();
    m_last = AV_NOPTS_VALUE;
    m_lastDts = INT64_MIN;
    m_times.clear();
    m_lengths.clear();
}

HRESULT PictureEncoder::Open(const PictureEncoderSettings& settings, const PictureFormat& format)
{
    Close();
    return Guarded([&]() -> HRESULT {
        const CodecRow* const row = FindRow(settings.codec);
        if (!row || format.width <= 0 || format.height <= 0)
            return E_INVALIDARG;
        const bool isUsual = settings.library.empty() || settings.library == row->library;
        const AVCodec* const codec = avcodec_find_encoder_by_name(isUsual ? row->library : settings.library.c_str());
        if (!codec)
            return E_INVALIDARG;

        CodecPtr context = NewCodec(codec);
        Dictionary options;
        SetFormat(*context, format);
        const AVRational rate = context->framerate;
        m_isUneven = format.averageRate.num > 0;
        m_isNumbered = !row->words;
        if (m_isUneven && !m_isNumbered) // these share out the bits by the number of pictures
            context->framerate = format.averageRate;
        if (av_cmp_q(context->framerate, FewestPictures) < 0)
            context->framerate = FewestPictures;
        m_timeBase = context->time_base = GetTimeBase(format.frameRate, settings.hasFixedRate);
        if (m_isNumbered) // MPEG-4 takes no larger numbers
            av_reduce(&context->time_base.num, &context->time_base.den, context->framerate.den, context->framerate.num,
                      UINT16_MAX);
        m_rows = row->fieldRows && settings.codesFields ? FFALIGN(format.height, row->fieldRows) : 0;
        SetStructure(*context, options, *row, settings, format.fieldOrder);
        if (format.IsSlow())
            context->max_b_frames = 0; // players would wait for the slides behind
        if (settings.bitrate > 0)
            SetBitrate(*context, settings, m_isNumbered, m_isUneven);
        else
            SetQuality(*context, options, row->qualities[std::clamp(settings.quality, 1, 6) - 1],
                       isUsual ? row->rateFactor : nullptr);
        if (isUsual)
            SetWords(*context, options, row->words, settings, format.fieldOrder);
        if (settings.pass && m_isNumbered)
        {
            m_statistics = std::make_unique<PassStatistics>(Utf8FromWide(settings.statistics), settings.pass,
                                                            context->bit_rate, m_timeBase);
            context->flags |= AV_CODEC_FLAG_QSCALE;
        }
        if (const HRESULT hr = OpenEncoder(*context, *codec, &options); FAILED(hr))
        {
            Close();
            return hr;
        }
        if (settings.codec == AV_CODEC_ID_HEVC && context->max_b_frames)
            context->has_b_frames = 2; // this encoder doesn't tell
        m_header = SignalRate(*context, *row, rate);
        m_duration = std::max<int64_t>(1, av_rescale_q(1, av_inv_q(rate), m_timeBase));
        m_keySpacing = FromMediaTime(settings.keySpacing, m_timeBase);
        m_lastKey = 0;
        m_hasPasses = settings.pass != 0;
        m_codec = std::move(context);
        return S_OK;
    });
}

int64_t PictureEncoder::GetTime(int64_t time, AVRational timeBase) const
{
    if (time == AV_NOPTS_VALUE)
        return m_last == AV_NOPTS_VALUE ? 0 : m_last + m_duration;
    // The first picture of a range may have begun before it.
    return std::max<int64_t>(0, av_rescale_q(time, timeBase, m_timeBase));
}

// The next picture would be too late.
bool PictureEncoder::IsKeyDue(int64_t time)
{
    if (m_keySpacing <= 0 || time + m_duration - m_lastKey <= m_keySpacing)
        return false;
    m_lastKey = time;
    return true;
}

HRESULT PictureEncoder::Put(const AVFrame* frame, AVRational timeBase)
{
    return Guarded([&] {
        const CPlainLocale locale; // some note what they have done for another pass
        m_hasEnded = !frame;
        FramePtr picture;
        if (frame)
        {
            picture.reset(av_frame_clone(frame));
            if (!picture)
                throw std::bad_alloc();
            if (m_rows > picture->height && !HasRows(*picture, m_rows))
                picture = CopyWithRows(*picture, m_rows);
            picture->pts = GetTime(frame->pts, timeBase);
            if (m_last != AV_NOPTS_VALUE && picture->pts <= m_last) // two at one time: the first one stays
                return S_OK;
            m_last = picture->pts;
            const int64_t length = av_rescale_q(Duration(*frame), timeBase, m_timeBase);
            m_lengths[m_last] = length > 0 ? length : m_duration;
            if (m_isNumbered)
            {
                if (m_times.empty())
                    m_first = m_last;
                const int64_t place = m_isUneven ? av_rescale_q(m_last - m_first, m_timeBase, m_codec->time_base) : 0;
                picture->pts = m_times.empty() ? 0 : std::max(place, m_times.rbegin()->first + 1);
                m_times[picture->pts] = m_last;
            }
            if (IsKeyDue(m_last))
                picture->pict_type = AV_PICTURE_TYPE_I;
            ClearOpaque(*picture); // some keep it for each picture, and lose it at a failure
            picture->quality = m_codec->global_quality;
            if (m_statistics)
                picture->quality = static_cast<int>(std::lround(m_statistics->Choose(picture->pts) * FF_QP2LAMBDA));
        }
        Check(avcodec_send_frame(m_codec.get(), picture.get()));
        return S_OK;
    });
}

int64_t PictureEncoder::GetNumberedTime(int64_t number) const
{
    const auto next = m_times.upper_bound(number);
    return next == m_times.begin() ? next->second - (next->first - number) * m_duration : std::prev(next)->second;
}

HRESULT PictureEncoder::Receive(PacketPtr* packet)
{
    const CPlainLocale locale;
    PacketPtr received = NewPacket();
    const int code = avcodec_receive_packet(m_codec.get(), received.get());
    if (code == AVERROR(EAGAIN) || code == AVERROR_EOF)
        return S_FALSE;
    Check(code);
    if (m_header && received->flags & AV_PKT_FLAG_KEY)
    {
        Check(av_bsf_send_packet(m_header.get(), received.get()));
        Check(av_bsf_receive_packet(m_header.get(), received.get()));
    }
    const int64_t number = received->pts;
    if (m_isNumbered)
    {
        // Packets come in the order of their dts: what is older isn't asked for any more.
        const int64_t oldest = std::min(received->dts, m_times.rbegin()->first);
        received->pts = GetNumberedTime(received->pts);
        received->dts = GetNumberedTime(received->dts);
        m_times.erase(m_times.begin(), m_times.lower_bound(oldest));
    }
    // Pictures are sent before they are shown, by seconds where the first ones stand. In some containers the whole film
    // would begin that much later.
    if (m_lastDts == INT64_MIN)
        m_lastDts = received->pts - m_codec->has_b_frames * m_duration - 1;
    // Some make up a time where few pictures follow.
    received->dts = m_lastDts = std::max(std::min(received->dts, received->pts), m_lastDts + 1);
    const auto length = m_lengths.find(received->pts);
    received->duration = length == m_lengths.end() ? m_duration : length->second;
    m_lengths.erase(m_lengths.begin(), m_lengths.lower_bound(received->dts)); // what comes isn't older
    if (m_statistics)
    {
        const HRESULT hr = m_statistics->Note(number, received->size, received->duration);
        if (FAILED(hr))
            return hr;
    }
    *packet = std::move(received);
    return S_OK;
}

HRESULT PictureEncoder::Take(PacketPtr* packet)
{
    return Guarded([&] { return Receive(packet); });
}
} // namespace Media
