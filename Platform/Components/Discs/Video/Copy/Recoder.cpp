#include "Recoder.h"

#include "Media/LibraryVersions.h"

#include <algorithm>
#include <cmath>

extern "C"
{
#include <libavutil/cpu.h>
}

namespace Discs
{
namespace
{
constexpr int MostBPictures = 4, LargestQuantiser = 31, MostPixels = 720 * 576, MostThreads = 8;

// By CopySettings::Mode.
constexpr struct
{
    int noiseReduction, trellis, macroblockChoice;
} Modes[] = {
    {0, 0, FF_MB_DECISION_SIMPLE}, {500, 0, FF_MB_DECISION_SIMPLE}, {4000, 0, FF_MB_DECISION_SIMPLE},
    {0, 1, FF_MB_DECISION_SIMPLE}, {0, 1, FF_MB_DECISION_RD},
};

// Decoder and encoder take turns, and each shares a picture out in slices.
int GetThreadCount(const CopySettings& settings)
{
    return std::min(settings.threads ? static_cast<int>(settings.threads) : av_cpu_count(), MostThreads);
}

// Those of the source, in the order of showing. But the encoder lets the B-pictures in front of an I-picture lean on
// the group before; where they mustn't, the group begins with its I-picture.
std::vector<AVPictureType> ChooseTypes(const CodedPictures& source, bool hasGroupBefore)
{
    std::vector<AVPictureType> types;
    int waiting = 0; // B-pictures at the end
    for (const size_t index : source.shown)
    {
        const CodedPicture& picture = source.pictures[index];
        const bool standsAlone = picture.isGroupClosed || (index == 0 && !hasGroupBefore) || waiting > MostBPictures;
        types.push_back(picture.type);
        if (picture.beginsGroup && standsAlone && waiting > 0)
        {
            types.back() = AV_PICTURE_TYPE_P;
            *(types.end() - 1 - waiting) = AV_PICTURE_TYPE_I;
        }
        waiting = picture.type == AV_PICTURE_TYPE_B ? waiting + 1 : 0;
    }
    for (AVPictureType& type : types)
    {
        if (type == AV_PICTURE_TYPE_B && waiting == MostBPictures)
            type = AV_PICTURE_TYPE_P;
        waiting = type == AV_PICTURE_TYPE_B ? waiting + 1 : 0;
    }
    return types;
}

// A copy has one time for each group, which doesn't tell of pictures that are missing.
bool LacksPictures(const CodedPictures& source)
{
    int next = source.pictures[source.shown[0]].number;
    return !std::ranges::all_of(source.shown, [&](size_t index) {
        const int number = source.pictures[index].number;
        const bool follows = number == next || number == 0;
        next = number + 1;
        return follows;
    });
}

// How long the pictures are shown that come before that place in the order of showing.
Ticks GetTimeBefore(const CodedPictures& source, size_t place)
{
    Ticks fields = 0;
    for (size_t i = 0; i < place; ++i)
        fields += source.pictures[source.shown[i]].GetFieldCount();
    return fields * (source.isPal ? 3600 : 3003) / 2;
}

// For the I- or P-picture that is stored next. It is decoded when the one before it comes on the screen.
void AddStamp(UnitInWork& unit, size_t place)
{
    const CodedPictures& source = unit.source;
    const size_t count = unit.made.pictures.size();
    const size_t placeInSource = std::ranges::find(source.shown, size_t{0}) - source.shown.begin();
    const Ticks start = unit.packs.GetShownTime() - GetTimeBefore(source, placeInSource);
    unit.made.stamps.push_back({unit.made.stream.size(), start + GetTimeBefore(source, place),
                                count ? start + GetTimeBefore(source, count - 1) : unit.packs.GetDecodedTime()});
}
} // namespace

Recoder::Recoder(const CopySettings& settings) : m_settings(settings)
{
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_MPEG2VIDEO);
    m_decoder = Media::NewCodec(codec);
    m_decoder->flags |= AV_CODEC_FLAG_LOW_DELAY; // each picture comes at once, so in the order of storing
    m_decoder->max_pixels = 2 * MostPixels;      // it counts padding
    m_decoder->thread_count = GetThreadCount(settings);
    Media::Check(Media::OpenCodec(m_decoder.get(), codec));
}

// In the order of storing; none unless all are sound.
std::vector<FramePtr> Recoder::Decode(ByteView stream, const CodedPictures& coded)
{
    std::vector<FramePtr> frames;
    bool isDamaged = coded.pictures.empty();
    for (size_t i = 0; i < coded.pictures.size() && !isDamaged; ++i)
    {
        const ByteView bytes = stream.subspan(coded.pictures[i].begin, coded.pictures[i].end - coded.pictures[i].begin);
        const PacketPtr packet = Media::NewPacket();
        Media::Check(av_new_packet(packet.get(), static_cast<int>(bytes.size())));
        std::ranges::copy(bytes, packet->data);
        FramePtr frame = Media::NewFrame();
        // The decoder's count of damaged blocks goes by whole frames: to it every pair of fields is damaged.
        m_decoder->err_recognition = coded.pictures[i].isFieldPair ? 0 : AV_EF_EXPLODE;
        int code = avcodec_send_packet(m_decoder.get(), packet.get());
        if (code >= 0)
            code = avcodec_receive_frame(m_decoder.get(), frame.get());
        if (code == AVERROR(EAGAIN)) // it leans on a picture that the decoder hasn't got
            continue;
        isDamaged = code < 0 || frame->decode_error_flags || frame->format != AV_PIX_FMT_YUV420P || frame->width % 16 ||
                    frame->height % 16 ||
                    (!frames.empty() && (frame->width != frames[0]->width || frame->height != frames[0]->height ||
                                         coded.pictures[i].isMpeg2 != coded.pictures[0].isMpeg2));
        frames.push_back(std::move(frame));
    }
    if (isDamaged)
        avcodec_flush_buffers(m_decoder.get());
    if (isDamaged || frames.size() != coded.pictures.size())
        frames.clear();
    return frames;
}

void Recoder::OpenEncoder(const Format& format)
{
    const AVCodec* const codec = avcodec_find_encoder(format.isMpeg2 ? AV_CODEC_ID_MPEG2VIDEO : AV_CODEC_ID_MPEG1VIDEO);
    m_format = format;
    m_encoder = Media::NewCodec(codec);
    m_encoder->width = format.width;
    m_encoder->height = format.height;
    m_encoder->pix_fmt = AV_PIX_FMT_YUV420P;
    m_encoder->time_base = {1, 25}; // only its headers would tell
    m_encoder->flags |=
        AV_CODEC_FLAG_QSCALE | (format.hasFields ? AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME : 0);
    m_encoder->qmin = 1;
    m_encoder->qmax = LargestQuantiser;
    m_encoder->max_b_frames = MostBPictures;
    m_encoder->gop_size = 600;
    m_encoder->thread_count = GetThreadCount(m_settings);
    m_encoder->trellis = Modes[m_settings.aecMode].trellis;
    m_encoder->mb_decision = Modes[m_settings.aecMode].macroblockChoice;
    Media::Dictionary options;
    options.Set("noise_reduction", Modes[m_settings.aecMode].noiseReduction);
    options.Set("sc_threshold", 1'000'000'000);
    Media::Check(Media::OpenCodec(m_encoder.get(), codec, &options));
}

int Recoder::Quantise(double quantiser)
{
    const double wanted = std::clamp<double>(quantiser, 1, LargestQuantiser) + m_rounding;
    const int whole = std::clamp(static_cast<int>(std::lround(wanted)), 1, LargestQuantiser);
    m_rounding = wanted - whole;
    return whole;
}

void Recoder::Put(UnitInWork& unit, std::optional<double> coarseness)
{
    const Buffer stream = unit.packs.GetStream();
    const CodedPictures& source = unit.source = ReadPictures(stream);
    const std::vector<FramePtr> frames = Decode(stream, source);
    if (!coarseness || frames.empty() || (frames.size() == 1 && source.endsSequence) || LacksPictures(source))
    {
        Drain();
        unit.isDone = true;
        return;
    }
    // Once it has the tools for fields, it keeps them.
    const Format format{
        frames[0]->width, frames[0]->height, source.pictures[0].isMpeg2,
        source.pictures[0].isMpeg2 &&
            ((m_encoder && m_format.hasFields) || !std::ranges::all_of(source.pictures, &CodedPicture::isProgressive))};
    if (format != m_format)
        Drain();
    const std::vector<AVPictureType> types = ChooseTypes(source, m_encoder != nullptr);
    if (!m_encoder)
        OpenEncoder(format);

    unit.firstNumber = m_nextNumber;
    m_waiting.push_back(&unit);
    for (size_t place = 0; place < frames.size(); ++place)
    {
        const CodedPicture& picture = source.pictures[source.shown[place]];
        AVFrame& frame = *frames[source.shown[place]];
        while (frame.nb_side_data > 0)
            av_frame_remove_side_data(&frame, frame.side_data[0]->type);
        Media::SetFields(frame, !picture.isProgressive, picture.isTopFirst);
        frame.pts = m_nextNumber++;
        frame.pict_type = types[place];
        frame.quality = FF_QP2LAMBDA * Quantise(picture.quantiser * *coarseness);
        Encode(&frame);
    }
}

void Recoder::Drain()
{
    if (m_encoder)
        Encode(nullptr);
    m_encoder.reset();
    if (!m_waiting.empty())
        AtlThrow(E_UNEXPECTED);
}

void Recoder::Encode(const AVFrame* picture)
{
    Media::Check(avcodec_send_frame(m_encoder.get(), picture));
    const PacketPtr packet = Media::NewPacket();
    int code = 0;
    while ((code = avcodec_receive_packet(m_encoder.get(), packet.get())) >= 0)
        Take(*packet);
    if (code != AVERROR(EAGAIN) && code != AVERROR_EOF)
        Media::Check(code);
}

// A unit's last picture is no B-picture, so all its pictures come before those of the next.
void Recoder::Take(const AVPacket& packet)
{
    if (m_waiting.empty())
        AtlThrow(E_UNEXPECTED);
    UnitInWork& unit = *m_waiting.front();
    NewPictures& made = unit.made;
    const auto place = static_cast<size_t>(packet.pts - unit.firstNumber);
    const CodedPicture& picture = unit.source.pictures[unit.source.shown.at(place)];
    const CodedPicture& stored = unit.source.pictures[made.pictures.size()];
    // Readers find the time of a P-picture from those behind it, which the last one hasn't got.
    if (stored.beginsGroup || (unit.endsRun && place + 1 == unit.source.shown.size()))
        AddStamp(unit, place);
    Append(made.stream, stored.headers);
    AppendPicture(made.stream, {packet.data, static_cast<size_t>(packet.size)}, picture);
    const bool isLast = made.pictures.size() + 1 == unit.source.pictures.size();
    if (isLast && unit.source.endsSequence)
        AppendSequenceEnd(made.stream);
    made.pictures.push_back({made.stream.size(), packet.pts != packet.dts}); // only B-pictures are shown at once
    if (!isLast)
        return;
    unit.packs.Replace(unit.source, made);
    unit.isDone = unit.isEncoded = true;
    m_waiting.pop_front();
}
} // namespace Discs
