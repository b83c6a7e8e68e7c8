/*
 * Completes the streams of an opened MPEG file with tracks that show up far behind its beginning.
 * For transport streams a second input decodes sound at a few places. For program streams it reads
 * through PieceSource, which presents pieces of the file as one short stream and can take in more
 * of them on the way. What that finds is carried over to the caller's file by track id: a missing
 * track is created by reading the file where it was met, and afterwards the file goes back to its
 * start.
 */
#include "LateTracks.h"

#include <algorithm>
#include <map>
#include <span>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Media
{
namespace
{
// Broadcasts also name tracks that they never send, or that nobody can decode. So only some places are searched, the
// last one first: what begins late mostly goes on to the end.
constexpr int Places = 4, MostDecoded = 50;
constexpr int64_t BytesOfPlace = 1 << 20, Sector = 2048;

bool IsUnknown(const AVStream* stream)
{
    const AVCodecParameters& parameters = *stream->codecpar;
    return parameters.codec_type == AVMEDIA_TYPE_AUDIO && parameters.ch_layout.nb_channels == 0 &&
           avcodec_find_decoder(parameters.codec_id);
}

// A failed decoding is no error and leaves the track unknown, while Check throws where the
// parameters can't be copied. The frame itself is thrown away: what counts is what the decoder has
// set in its context.
void Describe(AVCodecParameters& sound, const AVPacket& packet)
{
    const AVCodec* const decoder = avcodec_find_decoder(sound.codec_id);
    const CodecPtr codec = NewCodec(decoder);
    Check(avcodec_parameters_to_context(codec.get(), &sound));
    if (OpenCodec(codec.get(), decoder) >= 0 && avcodec_send_packet(codec.get(), &packet) >= 0 &&
        avcodec_receive_frame(codec.get(), NewFrame().get()) >= 0)
        Check(avcodec_parameters_from_context(&sound, codec.get()));
}

// Pieces from all over a file, one behind the other.
struct PieceSource : IoSource
{
    // They begin with a sector: within a pack, pictures and subtitles may look like the head of another track.
    PieceSource(IByteReader* bytes, int64_t length)
        : reader(bytes), distance(std::max(Sector, length / Pieces / Sector * Sector)),
          pieceSize(std::min(distance, MostBytes)), lastPlace(std::max<int64_t>(0, length - pieceSize))
    {
        // 4 GB give pieces of 2 MB that begin 128 MB apart, so 64 MB are read. Up to 64 MB of file
        // the pieces lie side by side. Below 64 KB each has one sector, and one behind the end
        // reads as the end.
        for (int64_t i = 0; i < Pieces; ++i)
            places.push_back(distance * i);
    }
    int Read(uint8_t* data, int size) override
    {
        const auto piece = static_cast<size_t>(position / pieceSize);
        if (piece >= places.size())
            return AVERROR_EOF;
        // Not beyond the piece: the next byte of the joined stream may lie elsewhere in the file.
        const auto most = static_cast<ULONG>(std::min<int64_t>(size, pieceSize - position % pieceSize));
        ULONG read = 0;
        const HRESULT hr = piece == damaged ? E_FAIL : reader->ReadAt(GetPlace(position), data, most, &read);
        // Comes before the test for damage, or an interrupted read would turn into zeros.
        if (hr == E_ABORT)
            return AVERROR_EXIT;
        if (FAILED(hr)) // disks try such a place for seconds, so the rest of the piece reads as zeros
        {
            damaged = piece;
            read = most;
            std::fill_n(data, read, uint8_t{0});
        }
        position += read;
        return read ? static_cast<int>(read) : AVERROR_EOF;
    }
    int64_t Seek(int64_t to) override { return position = to; }
    int64_t GetPlace(int64_t at) const { return places[static_cast<size_t>(at / pieceSize)] + at % pieceSize; }
    // Puts a piece right behind the one that is being read. Earlier pieces keep their index, so
    // GetPlace still translates the positions of packets that were already delivered. A place in
    // the list isn't added twice, and with 64 pieces nothing more is added.
    void ReadNext(int64_t place)
    {
        place = std::clamp<int64_t>(place, 0, lastPlace);
        if (places.size() < MostPieces && std::ranges::find(places, place) == places.end())
            places.insert(places.begin() + std::min<ptrdiff_t>(position / pieceSize + 1, std::ssize(places)), place);
    }

    // Where people talk, a subtitle comes every few seconds; in some tracks only every minute.
    static constexpr int64_t Pieces = 32, MostPieces = 2 * Pieces, MostBytes = 2 << 20;
    IByteReader* const reader;
    const int64_t distance, pieceSize, lastPlace;
    std::vector<int64_t> places;
    size_t damaged = SIZE_MAX; // the latest such piece
};

AVStream* FindTrack(const Input& file, int id)
{
    const std::span streams(file->streams, file->nb_streams);
    const auto found = std::ranges::find(streams, id, &AVStream::id);
    return found == streams.end() ? nullptr : *found;
}

// The navigation packs of a DVD tell for each track of subtitles where the nearest one is: that of a track with few.
void FollowPointers(const AVPacket& navigation, const Input& file, PieceSource& pieces)
{
    constexpr int Size = 1998, Pointers = 1399, Tracks = 32, FirstId = 0x20;
    constexpr uint32_t IsBehind = 1U << 31, Nowhere = 0x3FFFFFFF;
    // Packet positions count within the joined pieces, but the pointers count from the pack's own
    // sector in the file.
    const int64_t place = pieces.GetPlace(navigation.pos) / Sector * Sector;
    for (int i = 0; i < Tracks && navigation.size == Size; ++i)
    {
        // The last of the 32 pointers ends at 1399 + 128 = 1527, within the packet. 0x80000064
        // means 100 sectors back, which is 204,800 bytes before the pack.
        const uint32_t pointer = AV_RB32(navigation.data + Pointers + 4 * i);
        const int64_t distance = Sector * (pointer & ~IsBehind);
        if (pointer && (pointer & Nowhere) != Nowhere && !FindTrack(file, FirstId + i))
            pieces.ReadNext(pointer & IsBehind ? place - distance : place + distance);
    }
}
} // namespace

void DescribeLateSound(Input& file, IByteReader* reader, REFCLSID component)
{
    const std::span<AVStream*> streams(file->streams, file->nb_streams);
    Input again;
    if (!av_match_name("mpegts", file->iformat->name) || std::ranges::none_of(streams, IsUnknown) ||
        FAILED(again.Open(reader, component)))
        return;
    const int64_t size = avio_size(again->pb);
    // Unless the reader is local, the loop begins and ends with the last place.
    const int firstPlace = IsLocal(reader) ? 1 : Places;
    for (int place = Places; place >= firstPlace && std::ranges::any_of(streams, IsUnknown); --place)
    {
        const int64_t end = size / Places * place, begin = std::max(end - BytesOfPlace, end - size / Places);
        int decoded = 0;
        if (av_seek_frame(again.Context(), -1, begin, AVSEEK_FLAG_BYTE) < 0)
            return;
        for (PacketPtr packet = NewPacket();
             decoded < MostDecoded && avio_tell(again->pb) < end && again.Read(packet.get()) == S_OK;
             av_packet_unref(packet.get()))
        {
            const auto index = static_cast<size_t>(packet->stream_index);
            if (index < streams.size() && IsUnknown(streams[index]))
            {
                Describe(*streams[index]->codecpar, *packet);
                ++decoded;
            }
        }
    }
}

HRESULT FindLateTracks(Input& file, IByteReader* reader)
{
    if (!av_match_name("mpeg", file->iformat->name) || !IsLocal(reader))
        return S_OK;
    auto source = std::make_unique<PieceSource>(reader, avio_size(file->pb));
    PieceSource& pieces = *source;
    Input found;
    const HRESULT hr = found.OpenLive(OpenIo(std::move(source), false, false), "mpeg", std::chrono::microseconds(1));
    // A file that can't be opened this way counts as one without late tracks.
    if (FAILED(hr))
        return hr == E_ABORT ? hr : S_OK;
    std::map<int, int64_t> places; // of the first packet, by the track's id
    int decoded = 0;
    for (PacketPtr packet = NewPacket(); found.Read(packet.get()) == S_OK; av_packet_unref(packet.get()))
    {
        AVStream& stream = *found->streams[packet->stream_index];
        if (packet->pos < 0)
            continue;
        places.try_emplace(stream.id, pieces.GetPlace(packet->pos));
        // Navigation packs are read to the end. Unknown sound is decoded until it is known, with
        // at most 49 tries for all tracks together. Any other track is discarded after its first
        // packet, as its place is noted by then.
        if (stream.codecpar->codec_id == AV_CODEC_ID_DVD_NAV)
            FollowPointers(*packet, found, pieces);
        else if (IsUnknown(&stream) && ++decoded < MostDecoded)
            Describe(*stream.codecpar, *packet);
        else
            stream.discard = AVDISCARD_ALL;
    }
    // The loop ends alike at the end of the pieces and at an interruption, so this tells them
    // apart.
    if (found.GetReadFailure() == E_ABORT)
        return E_ABORT;
    bool isElsewhere = false;
    for (const auto& [id, place] : places)
    {
        const AVCodecParameters& track = *FindTrack(found, id)->codecpar;
        if (track.codec_type != AVMEDIA_TYPE_AUDIO && track.codec_type != AVMEDIA_TYPE_SUBTITLE)
            continue;
        AVStream* stream = FindTrack(file, id);
        if (!stream)
        {
            isElsewhere = true;
            // The library adds a program stream's track when it meets a packet of it, so one read
            // at this place should do. If the track still isn't there, it is left out.
            av_seek_frame(file.Context(), -1, place, AVSEEK_FLAG_BYTE);
            file.Read(NewPacket().get());
            stream = FindTrack(file, id);
            if (!stream)
                continue;
            stream->start_time = AV_NOPTS_VALUE; // it got that of this packet
        }
        if (IsUnknown(stream))
            Check(avcodec_parameters_copy(stream->codecpar, &track));
    }
    if (isElsewhere)
        av_seek_frame(file.Context(), -1, 0, AVSEEK_FLAG_BYTE);
    return file.GetReadFailure() == E_ABORT ? E_ABORT : S_OK;
}
} // namespace Media
