/*
 * Turns the headers and indexes of an AVI file into a movie whose tracks tell where the samples
 * lie. AviReader walks the header list, makes a track for each audio, video or interleaved stream,
 * and fills the sample tables from an index in the stream's own list, from the idx1 chunk, or from
 * a pass over the movi lists if the caller wants no index. These sources meet in AddSample. The
 * readers share the movie's stream position and the stream slots, so headers must come before
 * samples, and durations are settled after both.
 */
#include "Mp4/KM4FAvi.h"

#include "Mp4/KM4FAviKeyFrames.h"
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FLittleEndian.h"

#include <algorithm>

namespace
{

// Two hex digits in a chunk name could number streams up to 255. StreamOf refuses 64 and above,
// and ParseAviHeaderList stops when the slots are used up.
constexpr unsigned kMaxStreams = 64;
constexpr unsigned kMaxIndexDepth = 4;

enum : uint32_t
{
    kStreamDisabled = 1,
    kIndexKeyFrame = 0x10,
    kIndexNoTime = 0x100,
};

struct KM4FAviMainHeader
{
    uint32_t microSecPerFrame = 0;
    uint32_t maxBytesPerSec = 0;
    uint32_t paddingGranularity = 0;
    uint32_t flags = 0;
    uint32_t totalFrames = 0;
    uint32_t initialFrames = 0;
    uint32_t streams = 0;
    uint32_t suggestedBufferSize = 0;
    uint32_t width = 0;
    uint32_t height = 0;
};

struct KM4FAviStream
{
    uint32_t type = 0;
    uint32_t handler = 0;
    uint32_t flags = 0;
    // One tick lasts scale / rate seconds: 1001 and 30000 make a frame of 1001/30000 s. rate
    // becomes the track's timescale.
    uint32_t scale = 0;
    uint32_t rate = 0;
    uint32_t start = 0;
    uint32_t length = 0;
    uint32_t sampleSize = 0;
    KM4FBitmapInfo bitmap;
    KM4FWaveFormat wave;
    std::string name;
    std::vector<uint8_t> privateBytes; // the whole "strf"
    // A result other than 0 means that the chunk is not a key frame. Without a probe, a scan takes
    // every chunk that isn't empty as one.
    KM4FAviKeyFrameProbe keyFrameProbe = nullptr;
    uint32_t unit = 0; // bytes that one tick of the stream's clock stands for; 0: a chunk is one tick

    KM4FTrack* track = nullptr;
    uint64_t indexedBytes = 0;
};

void ReadAviMainHeader(std::span<const uint8_t> bytes, KM4FAviMainHeader& header)
{
    KM4FLittleEndian fields(bytes);
    // The order of this list is the order of the fields in the file, so rearranging it would mix
    // up their values.
    for (uint32_t* field : {&header.microSecPerFrame, &header.maxBytesPerSec, &header.paddingGranularity, &header.flags,
                            &header.totalFrames, &header.initialFrames, &header.streams, &header.suggestedBufferSize,
                            &header.width, &header.height})
        *field = fields.U32();
}

void ReadAviStreamHeader(std::span<const uint8_t> bytes, KM4FAviStream& stream)
{
    KM4FLittleEndian fields(bytes);
    stream.type = fields.Code();
    stream.handler = fields.Code();
    stream.flags = fields.U32();
    fields.Skip(8); // priority, language, initial frames
    stream.scale = fields.U32();
    stream.rate = fields.U32();
    stream.start = fields.U32();
    stream.length = fields.U32();
    fields.Skip(8); // buffer size, quality
    // For video the stored size is ignored: 0 makes each chunk one tick, so a frame's byte count
    // can't change its duration.
    stream.sampleSize = stream.type == FourCC("vids") ? 0 : fields.U32();
}

// The chunks between the stream's position and an end, which may lie beyond the file.
class ChunkWalker
{
public:
    ChunkWalker(KM4FMovie& movie, uint64_t end) : m_movie(movie), m_end(end) {}
    // Skips the previous chunk by its remembered header, so a caller may read part of a chunk or
    // walk its children in between. The caller gets a copy, and changing its end doesn't move the
    // walk. False stands for the end and for a failed read alike.
    bool Next(KM4FBoxHeader& chunk)
    {
        if (m_started && SkipChunk(&m_movie, &m_last))
            return false;
        ClearStreamError(&m_movie);
        const uint64_t position = Tell(&m_movie);
        if (position >= m_end || position >= m_movie.fileSize || ReadChunkHeader(&m_movie, &m_last))
            return false;
        m_started = true;
        chunk = m_last;
        // The size counts the header itself, so this ends the walk at eight zero bytes instead of
        // stepping through padding.
        return chunk.type || chunk.size != 8;
    }

private:
    KM4FMovie& m_movie;
    uint64_t m_end;
    KM4FBoxHeader m_last;
    bool m_started = false;
};

class AviReader
{
public:
    AviReader(KM4FMovie& movie, const KM4FAviOptions& options) : m_movie(movie), m_options(options) {}
    KM4FError Open();

private:
    KM4FError ParseAviHeaderList(const KM4FBoxHeader& list);
    KM4FError ParseAviStreamList(const KM4FBoxHeader& list, uint32_t slot, bool& keep);
    KM4FError CreateAviTrack(KM4FAviStream& stream, uint32_t slot);
    KM4FError ReadAviIdx1(const KM4FBoxHeader& chunk, uint64_t moviStart);
    void CheckAviIdx1Base(const KM4FAviStream& stream, uint32_t slot, uint64_t moviStart);
    KM4FError ReadOpenDmlIndex(KM4FAviStream& stream, const KM4FBoxHeader& chunk, unsigned depth);
    KM4FError ScanAviMovi();
    KM4FError AddAviChunkSample(const KM4FBoxHeader& chunk);
    KM4FError AddSample(KM4FAviStream& stream, uint64_t offset, uint32_t size, bool isKey);
    void FixAviAudioDurations();

    KM4FError ReadPayload(const KM4FBoxHeader& chunk, uint64_t length, std::vector<uint8_t>& bytes);
    KM4FAviStream* StreamOf(uint32_t chunkType, uint32_t* slot = nullptr);
    bool IsScan() const { return m_movie.mode == KM4FOpenScan; }

    KM4FMovie& m_movie;
    const KM4FAviOptions& m_options;
    KM4FAviMainHeader m_header;
    // Indexed by the number in the chunk names. An empty slot makes StreamOf pass over a stream's
    // chunks, which keeps idx1 and the scan from adding samples twice.
    std::array<std::unique_ptr<KM4FAviStream>, kMaxStreams> m_streams;
    // Both counters run over all streams together and are held against fileSize / 8, so a damaged
    // file can't make the tables grow without limit.
    uint64_t m_samples = 0;
    uint64_t m_indexEntries = 0;
};

int HexDigit(uint32_t c)
{
    c &= 0xFF;
    if (c >= '0' && c <= '9')
        return static_cast<int>(c - '0');
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? static_cast<int>(c - 'a' + 10) : -1;
}

// Needs mvhd to exist. Timescale 0 gives 0 and never reaches Rescale; 300300 ticks at 30000 become
// 6006 in a movie timescale of 600.
uint64_t ToMovieTime(const KM4FMovie& movie, uint64_t duration, uint32_t timescale)
{
    return timescale ? Rescale(duration, timescale, movie.root->moov->mvhd->timescale) : 0;
}

// The next bytes of a chunk, no more than the chunk and the file hold.
KM4FError AviReader::ReadPayload(const KM4FBoxHeader& chunk, uint64_t length, std::vector<uint8_t>& bytes)
{
    const uint64_t position = Tell(&m_movie);
    const uint64_t end = std::min(chunk.end, m_movie.fileSize);
    // The subtraction comes after the check of position, so it can't wrap. A length from the file
    // is tested here before resize allocates memory for it.
    if (position > end || length > end - position || length > UINT32_MAX)
        return KM4F_Malformed;
    bytes.resize(length);
    return length ? ReadBytes(&m_movie, bytes.data(), static_cast<uint32_t>(length)) : KM4F_Ok;
}

// The first two characters are the number in hex: '01wb' is stream 1, '1Awb' is 26. Names such as
// 'ix00' or 'rec ' don't start with two hex digits and give null, as does an empty slot; slot is
// written only on success.
KM4FAviStream* AviReader::StreamOf(uint32_t chunkType, uint32_t* slot)
{
    const int high = HexDigit(chunkType >> 24);
    const int low = HexDigit(chunkType >> 16);
    const int number = high * 16 + low;
    if (high < 0 || low < 0 || number >= static_cast<int>(kMaxStreams) || !m_streams[number])
        return nullptr;
    if (slot)
        *slot = static_cast<uint32_t>(number);
    return m_streams[number].get();
}

KM4FError AviReader::Open()
{
    KM4FBoxHeader riff;
    KM4F_TRY(ReadChunkHeader(&m_movie, &riff));
    if (riff.type != FourCC("RIFF") || ReadU32BE(&m_movie) != FourCC("AVI "))
        return KM4F_Unsupported;
    if (riff.end == 8)
        riff.end = m_movie.fileSize;
    KM4F_TRY(CreateChildBox(m_movie, nullptr, KM4FFileChildren, KM4FBox_moov));

    uint64_t moviStart = 0;
    ChunkWalker chunks(m_movie, riff.end);
    for (KM4FBoxHeader chunk; chunks.Next(chunk);)
    {
        // idx1 depends on what the other two leave behind: the streams from hdrl, without which
        // its entries are dropped, and the start of movi, from which its offsets are counted.
        if (chunk.type == FourCC("hdrl"))
            KM4F_TRY(ParseAviHeaderList(chunk));
        else if (chunk.type == FourCC("movi"))
            moviStart = chunk.start;
        else if (chunk.type == FourCC("idx1") && !IsScan() && !m_options.noIndex)
            KM4F_TRY(ReadAviIdx1(chunk, moviStart));
    }
    KM4FRoot& root = *m_movie.root;
    if (!root.moov->mvhd)
        return KM4F_Missing;
    if (!IsScan())
    {
        if (m_options.noIndex)
            KM4F_TRY(ScanAviMovi());
        if (std::ranges::none_of(root.moov->tracks, [](const auto& track) { return SampleCount(track.get()) != 0; }))
            return KM4F_NoIndex;
    }
    KM4F_TRY(ComputeDurations(m_movie, root));
    if (!IsScan())
    {
        FixAviAudioDurations();
        ComputeBitrates(m_movie, root);
    }
    SetNextTrackId(m_movie, root);
    for (const auto& track : root.moov->tracks)
        DropTrivialSyncSamples(m_movie, track.get());
    return KM4F_Ok;
}

// Every strl takes a slot, kept or not, because its place in this list is the number that chunk
// names refer to. Without that, later streams would get each other's samples.
KM4FError AviReader::ParseAviHeaderList(const KM4FBoxHeader& list)
{
    uint32_t slot = 0;
    ChunkWalker chunks(m_movie, list.end);
    for (KM4FBoxHeader chunk; slot < kMaxStreams && chunks.Next(chunk);)
    {
        // Only the first avih counts, and mvhd marks it as seen. A strl before it is malformed,
        // because track times are converted with mvhd's timescale.
        if (chunk.type == FourCC("avih") && !m_movie.root->moov->mvhd)
        {
            std::vector<uint8_t> bytes;
            KM4F_TRY(ReadPayload(chunk, std::min<uint64_t>(chunk.size - 8, 56), bytes));
            ReadAviMainHeader(bytes, m_header);
            KM4F_TRY(CreateChildBox(m_movie, nullptr, KM4FMoovChildren, KM4FBox_mvhd));
        }
        else if (chunk.type == FourCC("strl"))
        {
            if (!m_movie.root->moov->mvhd)
                return KM4F_Malformed;
            m_streams[slot] = std::make_unique<KM4FAviStream>();
            bool keep = false;
            KM4F_TRY(ParseAviStreamList(chunk, slot, keep));
            if (!keep)
                m_streams[slot].reset();
            ++slot;
        }
    }
    return KM4F_Ok;
}

// Relies on strh coming before strf, as the type decides how the format is read, and on both
// coming before indx, which makes the track from them. keep is true only if the samples are still
// to be found by idx1 or a scan; otherwise the caller empties the slot.
KM4FError AviReader::ParseAviStreamList(const KM4FBoxHeader& list, uint32_t slot, bool& keep)
{
    KM4FAviStream& stream = *m_streams[slot];
    bool hasIndex = false;
    ChunkWalker chunks(m_movie, list.end);
    for (KM4FBoxHeader chunk; chunks.Next(chunk);)
    {
        std::vector<uint8_t> bytes;
        if (chunk.type == FourCC("strh"))
        {
            KM4F_TRY(ReadPayload(chunk, std::min<uint64_t>(chunk.size - 8, 56), bytes));
            ReadAviStreamHeader(bytes, stream);
        }
        else if (chunk.type == FourCC("strf"))
        {
            KM4F_TRY(ReadPayload(chunk, chunk.size - 8, stream.privateBytes));
            KM4FLittleEndian fields(stream.privateBytes);
            if (stream.type == FourCC("vids"))
            {
                stream.bitmap = fields.ReadBitmapInfoHeader();
                stream.keyFrameProbe = FindAviKeyFrameProbe(stream.bitmap.compression);
            }
            else if (stream.type == FourCC("auds"))
                stream.wave = fields.ReadWaveFormatEx();
            else if (stream.type != FourCC("iavs"))
                return KM4F_Ok;
        }
        else if (chunk.type == FourCC("strn"))
        {
            KM4F_TRY(ReadPayload(chunk, chunk.size - 8, bytes));
            if (!bytes.empty())
            {
                // Ends the string inside the buffer even if the file has no terminator; four bytes
                // 'abcd' then give 'abc'.
                bytes.back() = 0;
                stream.name = reinterpret_cast<const char*>(bytes.data());
            }
        }
        else if (chunk.type == FourCC("indx") && !stream.track)
        {
            // The index needs a track to put its samples in. With noIndex, hasIndex stays false,
            // so the stream keeps its slot for ScanAviMovi.
            KM4F_TRY(CreateAviTrack(stream, slot));
            if (m_options.noIndex || !stream.track)
                continue;
            hasIndex = true;
            const KM4FError result = IsScan() ? KM4F_Ok : ReadOpenDmlIndex(stream, chunk, 0);
            // An index that fails halfway still serves with the samples it gave.
            if (result && !SampleCount(stream.track))
                return KM4F_NoIndex;
        }
    }
    if (!stream.track)
        KM4F_TRY(CreateAviTrack(stream, slot));
    // A stream with an index of its own has its samples already.
    keep = stream.track && !hasIndex;
    return KM4F_Ok;
}

// Durations count in steps of scale: length 300, scale 1001 and rate 30000 give 300300 ticks, or
// 10.01 seconds. For a stream of another kind it succeeds but leaves track null, which the callers
// check.
KM4FError AviReader::CreateAviTrack(KM4FAviStream& stream, uint32_t slot)
{
    const bool isVideo = stream.type == FourCC("vids");
    const bool isInterleaved = stream.type == FourCC("iavs");
    const bool isAudio = stream.type == FourCC("auds");
    if (!isVideo && !isInterleaved && !isAudio)
        return KM4F_Ok; // a stream without a header: no track
    const uint32_t kind = isVideo ? KM4FHandlerVideo : isAudio ? KM4FHandlerSound : KM4FHandlerInterleaved;
    KM4FTrack* track = KM4F_CreateTrack(&m_movie, m_movie.root.get(), kind, nullptr, stream.rate,
                                        stream.name.empty() ? nullptr : stream.name.c_str(), nullptr, slot + 1);
    if (!track)
        return KM4F_Missing;
    if (isAudio)
        DescribeSound(track, stream.wave, stream.privateBytes);
    else if (isVideo)
        DescribePicture(track, stream.bitmap.compression, stream.bitmap.width, stream.bitmap.height,
                        stream.bitmap.bitCount, stream.privateBytes);
    else
        DescribePicture(track, stream.handler, m_header.width, m_header.height, 24, stream.privateBytes);
    stream.unit = isAudio ? stream.wave.blockAlign : stream.sampleSize > INT32_MAX ? 0 : stream.sampleSize;
    if (stream.flags & kStreamDisabled)
        track->tkhd->flags &= ~1u;

    const uint64_t duration = uint64_t{stream.length} * stream.scale;
    MediaHeader(track)->duration = duration;
    ShowMedia(track, ToMovieTime(m_movie, uint64_t{stream.start} * stream.scale, stream.rate), 0,
              ToMovieTime(m_movie, duration, stream.rate));
    stream.track = track;
    // This one entry covers the whole track: from chunk 1 on, each chunk holds 1 sample with
    // description 1. AddSample must therefore add one offset for each size.
    return AppendSampleToChunk(track, 1, 1, 1);
}

KM4FError AviReader::AddSample(KM4FAviStream& stream, uint64_t offset, uint32_t size, bool isKey)
{
    // Every chunk has a header of 8 bytes, so the file says how many there can be.
    if (++m_samples > m_movie.fileSize / 8)
        return KM4F_Malformed;
    // Rounds up, so a partly filled block takes a full tick: 1000 bytes with unit 384 make 3
    // ticks. An empty chunk still takes one, which keeps later samples in time.
    const uint64_t ticks = stream.unit && size ? (uint64_t{size} + stream.unit - 1) / stream.unit : 1;
    KM4F_TRY(AppendChunkOffset(stream.track, offset));
    KM4F_TRY(AppendSampleSize(stream.track, size, 1));
    const KM4FSampleTable& table = *SampleTable(stream.track);
    AppendTimeToSample(table.stts.get(), 1,
                       static_cast<uint32_t>(std::min<uint64_t>(stream.scale * ticks, UINT32_MAX)));
    // The size has been appended by now, so the sample count is this sample's own number, counted
    // from 1; asking earlier would mark the one before.
    if (isKey && table.stss)
        return AppendSyncSample(stream.track, SampleCount(stream.track));
    return KM4F_Ok;
}

// An entry holds name, flags, offset and length, 16 bytes in all. Offsets are first taken to count
// from the list type, 8 bytes behind the start of movi, and they lead to a chunk header, which is
// 8 more: with movi at 2040, offset 4 puts the data at 2060.
KM4FError AviReader::ReadAviIdx1(const KM4FBoxHeader& chunk, uint64_t moviStart)
{
    std::vector<uint8_t> bytes;
    const uint64_t position = Tell(&m_movie);
    const uint64_t end = std::min(chunk.end, m_movie.fileSize);
    if (HasStreamError(&m_movie))
        return KM4F_IoError;
    KM4F_TRY(ReadPayload(chunk, end > position ? (end - position) / 16 * 16 : 0, bytes));
    const uint64_t base = moviStart + 16;
    const KM4FAviStream* first = nullptr;
    uint32_t firstSlot = 0;
    uint32_t firstOffset = 0;
    KM4FLittleEndian entries(bytes);
    while (entries.Left())
    {
        const uint32_t type = entries.Code();
        const uint32_t flags = entries.U32();
        const uint32_t offset = entries.U32();
        const uint32_t length = entries.U32();
        uint32_t slot = 0;
        KM4FAviStream* stream = StreamOf(type, &slot);
        if (!stream || HandlerKind(stream->track) == KM4FHandlerInterleaved)
            continue;
        stream->indexedBytes += length;
        if (!first)
        {
            first = stream;
            firstSlot = slot;
            firstOffset = offset;
        }
        if (!(flags & kIndexNoTime))
            KM4F_TRY(AddSample(*stream, offset + base, length, flags & kIndexKeyFrame));
    }
    // An offset from the start of the file can't lie before the list's content, so a small first
    // offset such as 4 settles the question without reading the file.
    if (first && firstOffset >= moviStart + 8)
        CheckAviIdx1Base(*first, firstSlot, moviStart);
    return KM4F_Ok;
}

// Offsets count from the list of chunks or from the start of the file; the header of the first chunk tells.
void AviReader::CheckAviIdx1Base(const KM4FAviStream& stream, uint32_t slot, uint64_t moviStart)
{
    const KM4FSampleTable& table = *SampleTable(stream.track);
    if (table.stco->entries.empty())
        return;
    // The table points behind the chunk header, so the name lies 8 bytes back. If stream number
    // and length agree there, the first assumption was right.
    Seek(&m_movie, table.stco->entries[0] - 8);
    const uint32_t type = ReadU32BE(&m_movie);
    const uint32_t length = ReadU32LE(&m_movie);
    const bool isRelative = !HasStreamError(&m_movie) &&
                            HexDigit(type >> 24) * 16 + HexDigit(type >> 16) == static_cast<int>(slot) &&
                            length == SampleSize(table.stsz.get(), 0);
    ClearStreamError(&m_movie);
    if (isRelative)
        return;
    // Leaves offset + 8, the data's place when offsets count from the start of the file: with movi
    // at 2040, offset 2052 was stored as 4108 and becomes 2060. std::min keeps small values from
    // wrapping below zero.
    for (const auto& track : m_movie.root->moov->tracks)
        for (uint64_t& offset : SampleTable(track.get())->stco->entries)
            offset -= std::min(offset, moviStart + 8);
}

// Type 0 is an index of indexes, followed recursively; type 1 lists samples. Unlike in idx1, these
// offsets lead to the data itself, so no header size is added. count * longsPerEntry * 4 stays
// below 2^50 and can't overflow.
KM4FError AviReader::ReadOpenDmlIndex(KM4FAviStream& stream, const KM4FBoxHeader& chunk, unsigned depth)
{
    std::vector<uint8_t> bytes;
    KM4F_TRY(ReadPayload(chunk, 24, bytes));
    KM4FLittleEndian head(bytes);
    const uint32_t longsPerEntry = head.U16();
    head.Skip(1);
    const uint32_t indexType = head.U8();
    const uint64_t count = head.U32();
    head.Skip(4);
    const uint64_t baseOffset = head.U64();
    if (indexType > 1)
        return KM4F_Ok;
    const bool isSuperIndex = indexType == 0;
    if (longsPerEntry < (isSuperIndex ? 4u : 2u) || depth == kMaxIndexDepth)
        return KM4F_Malformed;
    // Indexes that point at each other would have more entries than the file has room for.
    m_indexEntries += count;
    if (m_indexEntries > m_movie.fileSize / 8)
        return KM4F_Malformed;
    // All entries are in memory before the loop starts, because following an inner index moves the
    // stream away.
    KM4F_TRY(ReadPayload(chunk, count * longsPerEntry * 4, bytes));

    KM4FLittleEndian entries(bytes);
    for (uint64_t i = 0; i < count; ++i)
    {
        if (isSuperIndex)
        {
            const uint64_t offset = entries.U64();
            entries.Skip(uint64_t{longsPerEntry - 2} * 4);
            KM4FBoxHeader inner;
            KM4F_TRY(Seek(&m_movie, offset));
            KM4F_TRY(ReadChunkHeader(&m_movie, &inner));
            KM4F_TRY(ReadOpenDmlIndex(stream, inner, depth + 1));
        }
        else
        {
            const uint32_t offset = entries.U32();
            const uint32_t size = entries.U32();
            entries.Skip(uint64_t{longsPerEntry - 2} * 4);
            // The top bit of the size marks a chunk that is no key frame: 0x80000400 means 1024
            // bytes, not key.
            KM4F_TRY(AddSample(stream, baseOffset + offset, size & 0x7FFFFFFF, !(size >> 31)));
        }
    }
    return KM4F_Ok;
}

// Uses one walker for each level: RIFF, list, chunk and the chunks grouped in 'rec '. A foreign or
// cut chunk ends the scan with success, so the samples found so far are kept; Open checks
// afterwards that there are some. Only a false from progress gives KM4F_Refused.
KM4FError AviReader::ScanAviMovi()
{
    KM4F_TRY(Seek(&m_movie, 0));
    const uint64_t fileSize = m_movie.fileSize;
    ChunkWalker riffs(m_movie, fileSize);
    bool isFirst = true;
    for (KM4FBoxHeader riff; riffs.Next(riff); isFirst = false)
    {
        // Later RIFF chunks continue the file under the form 'AVIX'. Reading the form also brings
        // the stream to the first list inside, where the next walker starts.
        if (riff.type != FourCC("RIFF") || ReadU32BE(&m_movie) != (isFirst ? FourCC("AVI ") : FourCC("AVIX")))
            return KM4F_Ok;
        if (isFirst && riff.size == 8)
            riff.end = fileSize;
        ChunkWalker lists(m_movie, riff.end);
        for (KM4FBoxHeader list; lists.Next(list);)
        {
            if (list.type != FourCC("movi"))
                continue;
            ChunkWalker chunks(m_movie, list.end);
            for (KM4FBoxHeader chunk; chunks.Next(chunk);)
            {
                const auto perMille = static_cast<uint32_t>(Rescale(chunk.start, fileSize, 1000));
                if (m_options.progress && perMille && !m_options.progress(perMille, m_options.user))
                    return KM4F_Refused;
                if (chunk.type != FourCC("rec "))
                {
                    if (AddAviChunkSample(chunk))
                        return KM4F_Ok;
                    continue;
                }
                ChunkWalker grouped(m_movie, chunk.end);
                for (KM4FBoxHeader inner; grouped.Next(inner);)
                    if (AddAviChunkSample(inner))
                        return KM4F_Ok;
            }
        }
    }
    return KM4F_Ok;
}

KM4FError AviReader::AddAviChunkSample(const KM4FBoxHeader& chunk)
{
    // A chunk cut off by the end of the file is no sample, and this error makes ScanAviMovi stop
    // there.
    if (chunk.end > m_movie.fileSize)
        return KM4F_End;
    KM4FAviStream* stream = StreamOf(chunk.type);
    if (!stream)
        return KM4F_Ok;
    const uint64_t length = chunk.size - 8;
    bool isKey = length != 0;
    if (length && stream->keyFrameProbe)
    {
        std::vector<uint8_t> data;
        KM4F_TRY(ReadPayload(chunk, length, data));
        isKey = !stream->keyFrameProbe(data, stream->bitmap.bitCount);
    }
    return AddSample(*stream, chunk.start + 8, static_cast<uint32_t>(length), isKey);
}

// Headers of audio streams often tell too short a length; the indexed bytes, or the longest stream, know better.
void AviReader::FixAviAudioDurations()
{
    uint64_t longest = 0;
    for (const auto& stream : m_streams)
        if (stream && stream->track)
            if (const KM4FEdit* edit = FirstMediaEdit(stream->track))
                longest = std::max(longest, edit->segmentDuration);
    KM4FMovieHeader& mvhd = *m_movie.root->moov->mvhd;
    for (const auto& stream : m_streams)
    {
        if (!stream || !stream->indexedBytes || HandlerKind(stream->track) != KM4FHandlerSound)
            continue;
        const KM4FWaveFormat& wave = stream->wave;
        uint64_t duration = longest;
        if (wave.formatTag == 1 || wave.formatTag == 2 || wave.formatTag == 6 || wave.formatTag == 7)
        {
            // 16 bits, 2 channels and 44100 Hz give 176400 bytes per second, so 1764000 indexed
            // bytes last 10 seconds. With 4 bits the division gives 0, and the average from the
            // header is used instead.
            uint64_t bytesPerSecond = uint64_t{wave.bitsPerSample} / 8 * wave.channels * wave.samplesPerSec;
            if (!bytesPerSecond)
                bytesPerSecond = wave.averageBytesPerSec;
            duration = bytesPerSecond ? Rescale(stream->indexedBytes, bytesPerSecond, mvhd.timescale) : 0;
        }
        KM4FEdit* edit = FirstMediaEdit(stream->track);
        // Durations are only ever raised here; the track and movie headers are then brought in
        // line with the edit.
        if (edit && duration > edit->segmentDuration)
            edit->segmentDuration = duration;
        stream->track->tkhd->duration = TotalEditDuration(stream->track);
        mvhd.duration = std::max(mvhd.duration, stream->track->tkhd->duration);
    }
}

} // namespace

KM4FError OpenAviMovie(KM4FMovie& movie, const KM4FOpenParams& params)
{
    return AviReader(movie, params.avi).Open();
}
