#include "ProgrammeReader.h"

#include "Media/LibraryIo.h"
#include "Media/PixelLimit.h"
#include "Media/SoundTimes.h"
#include "Media/SteadyPackets.h"
#include "Media/SubtitleText.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <span>

namespace Discs
{
namespace
{
// A subtitle that is on the screen at the start may have begun so long before.
constexpr Ticks SubtitleMargin = 8 * TicksPerSecond;
constexpr Ticks LeastPause = TicksPerSecond / 10; // of pictures
constexpr size_t MostAhead = 4000;                // packets: ten seconds of all that a disc can have
constexpr Ticks NtscField = 1501, NtscFrame = 3003;
constexpr AVRational NtscRate{30000, 1001}, FilmRate{24000, 1001};

struct BlockSource : IoSource
{
    int Read(uint8_t* data, int size) override
    {
        while (taken == block.size())
        {
            bool hasMore = false;
            if (SUCCEEDED(result))
                result = Guarded([&] { return hasMore = reader(block), S_OK; });
            taken = 0;
            if (!hasMore)
            {
                block.clear();
                return AVERROR_EOF;
            }
        }
        const size_t count = std::min(block.size() - taken, static_cast<size_t>(size));
        std::memcpy(data, block.data() + taken, count);
        taken += count;
        return static_cast<int>(count);
    }
    int64_t Seek(int64_t) override { return AVERROR(ESPIPE); }

    BlockReader reader;
    std::vector<uint8_t> block;
    size_t taken = 0;
    HRESULT result = S_OK; // libavformat takes a failure for the end
};

// What the tables say, for a stream that begins later.
CStreamParameters GetTableParameters(const Track& track)
{
    CStreamParameters parameters;
    parameters->codec_type = track.kind;
    parameters->codec_id = track.codec;
    parameters->width = track.width;
    parameters->height = track.height;
    parameters->sample_rate = track.sampleRate;
    parameters->bits_per_coded_sample = track.bits;
    if (track.channels)
        av_channel_layout_default(&parameters->ch_layout, track.channels);
    SetExtraData(*parameters, track.header.data(), track.header.size());
    return parameters;
}

bool IsDescribed(const AVCodecParameters& parameters)
{
    return parameters.codec_type == AVMEDIA_TYPE_VIDEO
               ? parameters.width > 0 && parameters.height > 0
               : parameters.sample_rate > 0 && parameters.ch_layout.nb_channels > 0;
}

// One decoder takes both; the library corrects its first guess among them as it reads.
bool IsSameCodec(AVCodecID first, AVCodecID second)
{
    const auto family = [](AVCodecID codec) {
        return codec == AV_CODEC_ID_MPEG1VIDEO ? AV_CODEC_ID_MPEG2VIDEO
               : codec == AV_CODEC_ID_MP3      ? AV_CODEC_ID_MP2
               : codec == AV_CODEC_ID_EAC3     ? AV_CODEC_ID_AC3
                                               : codec;
    };
    return family(first) == family(second);
}

// Else a packet can only be decoded behind those before it.
bool StandsAlone(AVCodecID codec)
{
    const AVCodecDescriptor* const descriptor = avcodec_descriptor_get(codec);
    return !descriptor || descriptor->props & AV_CODEC_PROP_INTRA_ONLY;
}

bool IsPicture(const MediaStream& stream)
{
    return stream.parameters->codec_type == AVMEDIA_TYPE_VIDEO;
}

bool HasThreeFields(const AVPacket& picture)
{
    return picture.duration > NtscFrame + NtscField / 2;
}

void Shift(AVPacket& packet, Ticks shift)
{
    for (int64_t* const time : {&packet.pts, &packet.dts})
        if (*time != AV_NOPTS_VALUE)
            *time += shift;
}
} // namespace

// Bytes of a piece, taken apart.
class PieceInput
{
public:
    PieceInput(const char* format, BlockReader reader)
    {
        auto source = std::make_unique<BlockSource>();
        source->reader = std::move(reader);
        m_source = source.get();
        m_io = OpenIo(std::move(source), false, false);
        AVFormatContext* context = avformat_alloc_context();
        Media::Check(context ? 0 : AVERROR(ENOMEM));
        context->pb = m_io.get();
        context->flags |= AVFMT_FLAG_GENPTS; // a DVD tells the time of one picture in each group
        context->correct_ts_overflow = 0;    // the tables count as the stream does
        context->max_analyze_duration = AV_TIME_BASE;
        const int code = avformat_open_input(&context, nullptr, av_find_input_format(format), nullptr);
        m_context.reset(context);
        CheckBytes();
        Media::Check(code);
        Media::FindStreamInfo(*context);
    }

    // Null at the end.
    PacketPtr Read()
    {
        PacketPtr packet;
        return m_packets.Read(*m_context, &packet) == S_OK ? std::move(packet) : nullptr;
    }
    std::span<AVStream*> GetStreams() const { return {m_context->streams, m_context->nb_streams}; }

private:
    HRESULT ReadPacket(AVPacket* packet)
    {
        int code = 0;
        do
            code = av_read_frame(m_context.get(), packet);
        while (code == AVERROR(EAGAIN) || (code == AVERROR_INVALIDDATA && !m_io->eof_reached));
        if (code >= 0)
            return S_OK;
        CheckBytes();
        if (code != AVERROR_EOF && code != AVERROR_INVALIDDATA)
            Media::Check(code);
        return S_FALSE;
    }
    void CheckBytes() const
    {
        if (FAILED(m_source->result))
            AtlThrow(m_source->result);
    }

    Media::SteadyPackets m_packets{[this](AVPacket* packet) { return ReadPacket(packet); }};
    IoPtr m_io;
    BlockSource* m_source; // owned by m_io
    std::unique_ptr<AVFormatContext, Media::LibraryDeleter<avformat_close_input>> m_context;
};

ProgrammeReader::ProgrammeReader(Programme programme, const std::vector<size_t>& tracks)
    : m_programme(std::move(programme))
{
    if (m_programme.pieces.empty())
        AtlThrow(E_INVALIDARG);
    for (const size_t track : tracks)
        m_outputs.emplace_back().track = track;
    for (Output& output : m_outputs)
        output.stream.parameters = GetTableParameters(m_programme.tracks.at(output.track));
    Guarded([&] { return Describe(), S_OK; }); // what can't be read fails when it is due

    for (Output& output : m_outputs)
    {
        const Track& track = m_programme.tracks[output.track];
        AVCodecParameters& parameters = *output.stream.parameters;
        if (track.shape.num)
            parameters.sample_aspect_ratio = av_mul_q(track.shape, {parameters.height, parameters.width});
        output.stream = StreamFromParameters(parameters, TickBase, output.hasPulldown ? FilmRate : track.frameRate);
    }
}
ProgrammeReader::~ProgrammeReader() = default;

// The streams know more than the tables. It is the longest piece with a stream that tells: the first may be a maker's
// sign.
void ProgrammeReader::Describe()
{
    const auto getLength = [](const Output& output, const Piece& piece) {
        return piece.ids[output.track] < 0 ? 0 : piece.end - piece.begin;
    };
    std::set<std::pair<Ticks, const Piece*>> pieces; // the longest has the last word
    for (const Output& output : m_outputs)
    {
        const Piece& longest = *std::ranges::max_element(m_programme.pieces, {},
                                                         [&](const Piece& piece) { return getLength(output, piece); });
        pieces.emplace(getLength(output, longest), &longest);
    }
    for (const auto& [length, piece] : pieces)
        Describe(*piece);
}

void ProgrammeReader::Describe(const Piece& piece)
{
    PieceInput input(m_programme.format, piece.open(piece.begin, piece.begin + StorageMargin));
    for (const AVStream* stream : input.GetStreams())
    {
        const int index = FindOutput(piece, *stream);
        if (index >= 0 && IsDescribed(*stream->codecpar))
            m_outputs[index].stream.parameters = CStreamParameters(*stream->codecpar);
    }
    int pictures = 0, longPictures = 0;
    while (const PacketPtr packet = input.Read())
    {
        const int index = FindOutput(piece, *input.GetStreams()[packet->stream_index]);
        if (index < 0 || av_cmp_q(GetTrack(index).frameRate, NtscRate) != 0)
            continue;
        ++pictures;
        longPictures += HasThreeFields(*packet);
        m_outputs[index].hasPulldown = longPictures * 3 > pictures;
    }
}

int ProgrammeReader::FindOutput(const Piece& piece, const AVStream& stream) const
{
    const auto found = std::ranges::find_if(m_outputs, [&](const Output& output) {
        const Track& track = m_programme.tracks[output.track];
        // TrueHD shares its id with the same sound in AC-3.
        return piece.ids[output.track] == stream.id && track.kind == stream.codecpar->codec_type &&
               (track.codec != AV_CODEC_ID_TRUEHD || stream.codecpar->codec_id == track.codec);
    });
    return found == m_outputs.end() ? -1 : static_cast<int>(found - m_outputs.begin());
}

void ProgrammeReader::Seek(Ticks position)
{
    m_input.reset();
    m_position = position;
    m_ahead.clear();
    m_hasPicture = m_hasEnded = false;
    m_place = 0;
    for (m_piece = 0; m_piece < m_programme.pieces.size(); ++m_piece)
    {
        const Piece& piece = m_programme.pieces[m_piece];
        if (position < m_place + piece.end - piece.begin)
            break;
        m_place += piece.end - piece.begin;
    }
    for (Output& output : m_outputs)
        output.last = AV_NOPTS_VALUE;
}

void ProgrammeReader::OpenPiece()
{
    Ticks margin = StorageMargin;
    for (Output& output : m_outputs)
    {
        output.isPastPiece = false;
        output.pictureFlags = AV_PKT_FLAG_DISCARD;
        if (m_programme.tracks[output.track].kind == AVMEDIA_TYPE_SUBTITLE)
            margin = SubtitleMargin;
    }
    const Piece& piece = m_programme.pieces[m_piece];
    const Ticks from = piece.begin + std::max<Ticks>(0, m_position - m_place);
    m_input = std::make_unique<PieceInput>(m_programme.format, piece.open(from - margin, piece.end + StorageMargin));
    if (m_place == 0 && m_position <= 0)
        ShowStandingPicture();
}

// A programme may begin where the clock pauses: it then shows the picture before that.
void ProgrammeReader::ShowStandingPicture()
{
    const Piece& piece = m_programme.pieces[m_piece];
    AVPacket* latest = nullptr;
    Ticks next = piece.end;
    for (bool isPast = false; !isPast && m_ahead.size() < MostAhead;)
    {
        PacketPtr packet = m_input->Read();
        if (!packet)
            break;
        AVPacket& picture = *m_ahead.emplace_back(std::move(packet));
        const int index = FindOutput(piece, *m_input->GetStreams()[picture.stream_index]);
        if (index < 0 || !IsPicture(m_outputs[index].stream) || picture.pts == AV_NOPTS_VALUE)
            continue;
        isPast = picture.dts >= piece.begin; // as are all behind it
        if (picture.pts >= piece.begin)
            next = std::min(next, isPast ? picture.dts : picture.pts);
        else if (!latest || picture.pts > latest->pts)
            latest = &picture;
    }
    if (latest && next > latest->pts + LeastPause && next > piece.begin + LeastPause / 2)
        latest->pts = piece.begin;
}

// Null at its end.
PacketPtr ProgrammeReader::ReadPiece()
{
    if (m_ahead.empty())
        return m_input->Read();
    PacketPtr packet = std::move(m_ahead.front());
    m_ahead.pop_front();
    return packet;
}

PacketPtr ProgrammeReader::Read()
{
    while (m_piece < m_programme.pieces.size())
    {
        const Piece& piece = m_programme.pieces[m_piece];
        if (!m_input)
            OpenPiece();
        while (PacketPtr packet = ReadPiece())
        {
            const AVStream& stream = *m_input->GetStreams()[packet->stream_index];
            packet->stream_index = FindOutput(piece, stream);
            if (packet->stream_index < 0)
                continue;
            Output& output = m_outputs[packet->stream_index];
            if (!IsSameCodec(stream.codecpar->codec_id, output.stream.parameters->codec_id))
                ThrowDamaged(); // the decoder would leave this piece out
            Shift(*packet, m_place - piece.begin);
            if (Place(output, *packet))
                return packet;
        }
        m_input.reset();
        m_place += piece.end - piece.begin;
        ++m_piece;
    }
    const auto pictures = std::ranges::find_if(m_outputs, IsPicture, &Output::stream);
    if (pictures == m_outputs.end() || std::exchange(m_hasEnded, true))
        return nullptr;
    if (!m_hasPicture)
        ThrowDamaged();
    PacketPtr pause = Media::NewPacket();
    pause->stream_index = static_cast<int>(pictures - m_outputs.begin());
    pause->pts = pause->dts = m_place;
    return pause;
}

// False: nothing of the packet belongs to the piece.
bool ProgrammeReader::Place(Output& output, AVPacket& packet)
{
    const Piece& piece = m_programme.pieces[m_piece];
    const Ticks end = m_place + piece.end - piece.begin;
    const AVMediaType kind = output.stream.parameters->codec_type;
    if (kind == AVMEDIA_TYPE_VIDEO)
        return CutPicture(output, packet, end + piece.rest);
    if (packet.pts == AV_NOPTS_VALUE || packet.pts >= end)
        return false;
    return kind == AVMEDIA_TYPE_AUDIO ? CutSound(output, packet, end) : CutSubtitle(output, packet, end);
}

// A picture belongs where its middle is. One without a time, such as a second field, goes with the one before it.
bool ProgrammeReader::CutPicture(Output& output, AVPacket& packet, Ticks end)
{
    if (packet.dts != AV_NOPTS_VALUE)
        output.isPastPiece = packet.dts >= end;
    if (output.isPastPiece)
        return false;
    if (packet.pts != AV_NOPTS_VALUE)
    {
        const Ticks middle = packet.pts + packet.duration / 2;
        output.pictureFlags = middle >= m_place && middle < end ? 0 : AV_PKT_FLAG_DISCARD;
        // Pictures of two and of three fields take turns; the film had them evenly spaced.
        if (output.hasPulldown && !HasThreeFields(packet))
            packet.pts -= NtscField / 2;
    }
    packet.flags |= output.pictureFlags;
    m_hasPicture |= !output.pictureFlags;
    return true;
}

bool ProgrammeReader::CutSound(Output& output, AVPacket& packet, Ticks end) const
{
    const Ticks before = m_place - packet.pts, behind = packet.pts + packet.duration - end;
    // Decoders need a little of what lies before; at the programme's start they cut it off themselves.
    if (m_place > 0 && before >= std::max<Ticks>(packet.duration, 1))
    {
        packet.flags |= AV_PKT_FLAG_DISCARD;
        return !StandsAlone(output.stream.parameters->codec_id);
    }
    const auto samples = [&](Ticks time) {
        return static_cast<uint32_t>(
            av_rescale(std::max<Ticks>(0, time), output.stream.parameters->sample_rate, TicksPerSecond));
    };
    const uint32_t skipped = m_place > 0 ? samples(before) : 0;
    if (skipped || behind > 0)
        Media::CutSamples(packet, skipped, samples(behind));
    // The packets at a joint overlap; sound that is passed through must not go back in time, and what follows catches
    // up.
    if (output.last != AV_NOPTS_VALUE && packet.pts <= output.last)
        packet.pts = output.last + std::clamp<Ticks>(packet.duration / 2, 1, Millisecond);
    output.last = packet.dts = packet.pts;
    return true;
}

// One that began before the piece is shown for what is left of its time.
bool ProgrammeReader::CutSubtitle(const Output& output, AVPacket& packet, Ticks end) const
{
    Media::Subtitle subtitle;
    const bool isRead = Media::SubtitleText(*output.stream.parameters, TickBase).Decode(packet, subtitle);
    const Ticks shown = isRead ? subtitle.end_display_time * Millisecond : 0;
    if (shown <= 0 || subtitle.end_display_time == UINT32_MAX) // it doesn't tell its end
        return packet.pts >= m_place;
    const Ticks stop = std::min(packet.pts + shown, end);
    packet.pts = packet.dts = std::max(packet.pts, m_place);
    packet.duration = stop - packet.pts;
    return packet.duration > 0;
}
} // namespace Discs
