/*
 * Reads the headers of an ASF file and describes its streams as the tracks of an MP4 movie.
 * OpenAsfMovie walks the top-level objects: the header object fills the movie header and makes
 * tracks for audio and video streams, and the data object gives the number and position of the
 * packets. File properties have to come before the streams, and the streams before their extended
 * properties, because each step uses what an earlier one stored in m_file or in the tracks.
 * IsAsfFile looks at one object header only.
 */
#include "Mp4/KM4FAsf.h"

#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FLittleEndian.h"

#include <algorithm>

namespace
{

// As in the file: the first three parts little-endian.
using Guid = std::array<uint8_t, 16>;

// The last eight bytes are written from the highest down, unlike the parts before them.
// ASF_Header_Object becomes 30 26 B2 75, 8E 66, CF 11, A6 D9 00 AA 00 62 CE 6C, so the bytes that
// TakeGuid copies from the file can be compared as they are.
constexpr Guid MakeGuid(uint32_t data1, uint16_t data2, uint16_t data3, uint64_t data4)
{
    Guid guid{};
    for (unsigned i = 0; i < 4; ++i)
        guid[i] = static_cast<uint8_t>(data1 >> 8 * i);
    for (unsigned i = 0; i < 2; ++i)
    {
        guid[4 + i] = static_cast<uint8_t>(data2 >> 8 * i);
        guid[6 + i] = static_cast<uint8_t>(data3 >> 8 * i);
    }
    for (unsigned i = 0; i < 8; ++i)
        guid[8 + i] = static_cast<uint8_t>(data4 >> (56 - 8 * i));
    return guid;
}

constexpr Guid ASF_Header_Object = MakeGuid(0x75B22630, 0x668E, 0x11CF, 0xA6D900AA0062CE6C);
constexpr Guid ASF_Data_Object = MakeGuid(0x75B22636, 0x668E, 0x11CF, 0xA6D900AA0062CE6C);
constexpr Guid ASF_File_Properties_Object = MakeGuid(0x8CABDCA1, 0xA947, 0x11CF, 0x8EE400C00C205365);
constexpr Guid ASF_Stream_Properties_Object = MakeGuid(0xB7DC0791, 0xA9B7, 0x11CF, 0x8EE600C00C205365);
constexpr Guid ASF_Header_Extension_Object = MakeGuid(0x5FBF03B5, 0xA92E, 0x11CF, 0x8EE300C00C205365);
constexpr Guid ASF_Extended_Stream_Properties_Object = MakeGuid(0x14E6A5CB, 0xC672, 0x4332, 0x8399A96952065B5A);
constexpr Guid ASF_Audio_Media = MakeGuid(0xF8699E40, 0x5B4D, 0x11CF, 0xA8FD00805F5C442B);
constexpr Guid ASF_Video_Media = MakeGuid(0xBC19EFC0, 0x5B4D, 0x11CF, 0xA8FD00805F5C442B);
constexpr Guid ASF_Binary_Media = MakeGuid(0x3AFB65E2, 0x47EF, 0x40F2, 0xAC2C70A90D71D343);
constexpr Guid kBinaryAudio = MakeGuid(0x31178C9D, 0x03E1, 0x4528, 0xB5823DF9DB22F503);
constexpr Guid kAc3Subtype = MakeGuid(0xE06D802C, 0xDB46, 0x11CF, 0xB4D100805F6CBBEA);

constexpr uint32_t kBroadcast = 1;
constexpr uint64_t kObjectHeaderSize = 24;
constexpr uint64_t kStreamPropertiesSize = 54; // without the data of its type

struct AsfObject
{
    Guid type{};
    uint64_t start = 0;
    uint64_t size = 0;
};

struct KM4FAsfFileInfo
{
    uint64_t creationDate = 0; // 100 ns since 1601
    // In 100 ns too, and with the preroll included.
    uint64_t playDuration = 0;
    uint64_t preroll = 0; // ms
    uint32_t flags = 0;
    uint32_t maximumBitrate = 0;

    uint64_t CreationTime() const
    {
        // MP4 counts seconds from 1904, and this is the distance: 110667 days of 86400 seconds. An
        // earlier date, or none, gives 0 instead of wrapping around.
        constexpr uint64_t from1601To1904 = 9561628800;
        const uint64_t seconds = creationDate / 10000000;
        return seconds - std::min(seconds, from1601To1904);
    }
    uint64_t Milliseconds() const
    {
        // A playDuration of 100000000 is 10000 ms, and a preroll of 3000 leaves 7000. A preroll
        // longer than the whole gives 0.
        const uint64_t played = playDuration / 10000;
        return played - std::min(played, preroll);
    }
};

struct KM4FAsfStreamInfo
{
    Guid type{};
    uint16_t flags = 0;
    KM4FBitmapInfo bitmap;
    KM4FWaveFormat wave;
    std::vector<uint8_t> privateBytes;
};

Guid TakeGuid(KM4FLittleEndian& fields)
{
    Guid guid{};
    std::ranges::copy(fields.Take(guid.size()), guid.begin());
    return guid;
}

KM4FError ReadAsfObjectHeader(KM4FMovie& movie, AsfObject& object)
{
    uint8_t bytes[kObjectHeaderSize] = {};
    object.start = Tell(&movie);
    if (ReadBytes(&movie, bytes, sizeof bytes))
        return KM4F_IoError;
    KM4FLittleEndian fields(bytes);
    object.type = TakeGuid(fields);
    object.size = fields.U64();
    // The size includes the header. Refusing less than 24 keeps the subtraction in ReadObjectBody
    // from wrapping around, and makes sure that the walk from object to object moves forward.
    return object.size < kObjectHeaderSize ? KM4F_Malformed : KM4F_Ok;
}

// What follows an object's header, as far as the file has it.
KM4FError ReadObjectBody(KM4FMovie& movie, const AsfObject& object, std::vector<uint8_t>& body)
{
    // Has to follow ReadAsfObjectHeader directly, as the bytes are read from where the stream
    // stands. The length is cut at the end of the file: an object at 100 with size 1000 in a file
    // of 500 bytes gives 376 bytes, not 976.
    const uint64_t position = object.start + kObjectHeaderSize;
    const uint64_t length =
        std::min(object.size - kObjectHeaderSize, movie.fileSize - std::min(position, movie.fileSize));
    if (length > UINT32_MAX)
        return KM4F_Malformed;
    body.resize(length);
    return length ? ReadBytes(&movie, body.data(), static_cast<uint32_t>(length)) : KM4F_Ok;
}

class AsfReader
{
public:
    explicit AsfReader(KM4FMovie& movie) : m_movie(movie) {}
    KM4FError Open();

private:
    KM4FError ParseAsfHeaderObject();
    KM4FError ParseFileProperties(std::span<const uint8_t> body);
    KM4FError ParseStreamProperties(std::span<const uint8_t> body);
    KM4FError ParseHeaderExtension(std::span<const uint8_t> body);
    KM4FError ParseExtendedStream(std::span<const uint8_t> body);
    KM4FError ParseEmbeddedStream(KM4FLittleEndian fields);
    KM4FError CreateAsfTrack(const KM4FAsfStreamInfo& stream);

    // Calls the function with the body of every header object of a type; the first only, or all.
    template <class Function>
    KM4FError ForObjects(uint64_t start, uint32_t count, const Guid& type, bool all, Function&& function)
    {
        // Each search starts over at the first header object, so the order of the searches decides
        // what is parsed first, not the order in the file.
        KM4F_TRY(Seek(&m_movie, start));
        AsfObject object;
        for (; count && !ReadAsfObjectHeader(m_movie, object); --count)
        {
            if (object.type == type)
            {
                std::vector<uint8_t> body;
                KM4F_TRY(ReadObjectBody(m_movie, object, body));
                KM4F_TRY(function(body));
                if (!all)
                    return KM4F_Ok;
            }
            // The count comes from the file and may promise too much. A sum that wraps around or a
            // seek that fails therefore ends the search without an error, and what was found so
            // far stays.
            if (object.start + object.size < object.start || Seek(&m_movie, object.start + object.size))
                return KM4F_Ok;
        }
        ClearStreamError(&m_movie);
        return KM4F_Ok;
    }

    KM4FMovie& m_movie;
    KM4FAsfFileInfo m_file;
};

KM4FError AsfReader::Open()
{
    KM4F_TRY(CreateChildBox(m_movie, nullptr, KM4FFileChildren, KM4FBox_moov));
    AsfObject object;
    while (!ReadAsfObjectHeader(m_movie, object))
    {
        // Only the first header object counts: mvhd doubles as the mark that one was read. It has
        // to exist before the parsing, which writes times and the duration into it.
        if (object.type == ASF_Header_Object && !m_movie.root->moov->mvhd)
        {
            KM4F_TRY(CreateChildBox(m_movie, nullptr, KM4FMoovChildren, KM4FBox_mvhd));
            KM4F_TRY(ParseAsfHeaderObject());
        }
        else if (object.type == ASF_Data_Object)
        {
            uint8_t bytes[26] = {}; // file ID, number of packets, reserved
            ReadBytes(&m_movie, bytes, sizeof bytes);
            // The packet count lies behind the 16 bytes of the file ID. With 24 bytes of object
            // header and the 26 read here, the first packet starts 50 bytes into the object.
            m_movie.asf.packetCount = LoadLE(bytes + 16, 8);
            m_movie.asf.firstPacket = Tell(&m_movie);
        }
        const uint64_t end = object.start + object.size;
        if (end < object.start || end >= m_movie.fileSize || Seek(&m_movie, end))
            return KM4F_Ok;
    }
    // An object without a size ends the file, if the header was there.
    const bool isShort = !HasStreamError(&m_movie);
    // The error has to be asked for before it is cleared, since it tells a failed read from an
    // object whose size is too small. Only the latter is malformed, and only without mvhd.
    ClearStreamError(&m_movie);
    return isShort && !m_movie.root->moov->mvhd ? KM4F_Malformed : KM4F_Ok;
}

KM4FError AsfReader::ParseAsfHeaderObject()
{
    const uint32_t count = ReadU32LE(&m_movie);
    ReadU16LE(&m_movie); // reserved
    const uint64_t start = Tell(&m_movie);
    // Three searches over the same objects: m_file must be filled before CreateAsfTrack uses its
    // times and flags, and tracks must exist before ParseExtendedStream looks them up by number.
    KM4F_TRY(ForObjects(start, count, ASF_File_Properties_Object, false,
                        [this](auto& body) { return ParseFileProperties(body); }));
    KM4F_TRY(ForObjects(start, count, ASF_Stream_Properties_Object, true,
                        [this](auto& body) { return ParseStreamProperties(body); }));
    return ForObjects(start, count, ASF_Header_Extension_Object, false,
                      [this](auto& body) { return ParseHeaderExtension(body); });
}

KM4FError AsfReader::ParseFileProperties(std::span<const uint8_t> body)
{
    KM4FLittleEndian fields(body);
    fields.Skip(24); // file ID, file size
    m_file.creationDate = fields.U64();
    fields.Skip(8); // number of packets
    m_file.playDuration = fields.U64();
    fields.Skip(8); // send duration
    m_file.preroll = fields.U64();
    m_file.flags = fields.U32();
    const uint32_t smallestPacket = fields.U32();
    const uint32_t largestPacket = fields.U32();
    m_file.maximumBitrate = fields.U32();
    // A single packet size is kept for the whole file, so the two limits have to agree.
    if (smallestPacket != largestPacket)
        return KM4F_Unsupported;
    m_movie.asf.playDuration = m_file.playDuration;
    m_movie.asf.preroll = m_file.preroll;
    m_movie.asf.maximumBitrate = m_file.maximumBitrate;
    m_movie.asf.flags = m_file.flags;
    m_movie.asf.packetSize = largestPacket;
    KM4FMovieHeader& mvhd = *m_movie.root->moov->mvhd;
    mvhd.creationTime = mvhd.modificationTime = m_file.CreationTime();
    // The play duration isn't valid for a broadcast, so mvhd keeps the duration it was created
    // with.
    if (!(m_file.flags & kBroadcast))
        mvhd.duration = Rescale(m_file.Milliseconds(), 1000, mvhd.timescale);
    return KM4F_Ok;
}

KM4FError AsfReader::ParseStreamProperties(std::span<const uint8_t> body)
{
    KM4FLittleEndian fields(body);
    KM4FAsfStreamInfo stream;
    stream.type = TakeGuid(fields);
    fields.Skip(32); // error correction type, time offset, two lengths
    stream.flags = fields.U16();
    fields.Skip(4);
    std::span<const uint8_t> privateBytes;
    if (stream.type == ASF_Audio_Media)
    {
        stream.wave = fields.ReadWaveFormatEx();
        privateBytes = fields.Take(stream.wave.extraSize);
    }
    else if (stream.type == ASF_Video_Media)
    {
        fields.Skip(11); // encoded size, reserved flags, size of what follows
        stream.bitmap = fields.ReadBitmapInfoHeader();
        // The size covers the 40 bytes of the bitmap header itself: 44 means 4 private bytes, and
        // 40 or less means none.
        privateBytes = fields.Take(stream.bitmap.size > 40 ? stream.bitmap.size - 40 : 0);
    }
    else
        return KM4F_Ok;
    stream.privateBytes.assign(privateBytes.begin(), privateBytes.end());
    return CreateAsfTrack(stream);
}

KM4FError AsfReader::ParseHeaderExtension(std::span<const uint8_t> body)
{
    KM4FLittleEndian head(body);
    head.Skip(18); // reserved
    const uint32_t size = head.U32();
    KM4FLittleEndian objects(head.Take(size));
    while (objects.Left() >= kObjectHeaderSize)
    {
        const Guid type = TakeGuid(objects);
        const uint64_t objectSize = objects.U64();
        // A smaller size would wrap around in the subtraction below and ask for a huge piece.
        if (objectSize < kObjectHeaderSize)
            return KM4F_Malformed;
        const auto content = objects.Take(objectSize - kObjectHeaderSize);
        if (type == ASF_Extended_Stream_Properties_Object)
            KM4F_TRY(ParseExtendedStream(content));
    }
    return KM4F_Ok;
}

KM4FError AsfReader::ParseExtendedStream(std::span<const uint8_t> body)
{
    KM4FLittleEndian fields(body);
    fields.Skip(16); // start and end time
    const uint32_t bitrate = fields.U32();
    fields.Skip(8); // buffer size and fullness
    const uint32_t alternateBitrate = fields.U32();
    fields.Skip(8);
    const uint32_t largestObject = fields.U32();
    fields.Skip(4); // flags
    const uint16_t streamNumber = fields.U16();
    fields.Skip(10); // language, time per frame
    uint16_t nameCount = fields.U16();
    uint16_t extensionCount = fields.U16();
    // The counts come from the file, so both loops also stop when the data ends. A name is 2 bytes
    // of language, a length and the text.
    for (; nameCount && fields.Left(); --nameCount)
    {
        fields.Skip(2);
        fields.Skip(fields.U16());
    }
    for (; extensionCount && fields.Left(); --extensionCount)
    {
        fields.Skip(18);
        fields.Skip(fields.U32());
    }
    // At least 78 bytes, an object header and the fixed part of stream properties, must be left
    // for an embedded stream to be looked for.
    if (fields.Left() >= kObjectHeaderSize + kStreamPropertiesSize)
        KM4F_TRY(ParseEmbeddedStream(fields));
    // The track comes from the stream properties in the header or from the embedded ones just
    // read. These values replace the file's maximum bitrate that CreateAsfTrack put in.
    if (KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(KM4F_FindTrack(m_movie.root.get(), streamNumber)))
    {
        descriptor->averageBitrate = bitrate;
        descriptor->maxBitrate = alternateBitrate;
        descriptor->bufferSize = largestObject;
    }
    return KM4F_Ok;
}

// Sound of other kinds than the usual is wrapped as binary media.
KM4FError AsfReader::ParseEmbeddedStream(KM4FLittleEndian fields)
{
    const Guid type = TakeGuid(fields);
    fields.Skip(8);
    KM4FAsfStreamInfo stream;
    const Guid mediaType = TakeGuid(fields);
    fields.Skip(32);
    stream.flags = fields.U16();
    fields.Skip(4);
    // The order of the tests matters: TakeGuid runs only if the first two let it, and it takes 16
    // bytes, so that the subtype comes next.
    if (type != ASF_Stream_Properties_Object || mediaType != ASF_Binary_Media || TakeGuid(fields) != kBinaryAudio)
        return KM4F_Ok;
    const Guid subtype = TakeGuid(fields);
    fields.Skip(32); // how samples are laid out, format type and size
    stream.type = ASF_Audio_Media;
    stream.wave = fields.ReadWaveFormatEx();
    // The subtype decides only where the wave format has no tag of its own.
    if (!stream.wave.formatTag && subtype == kAc3Subtype)
        stream.wave.formatTag = 577;
    const auto privateBytes = fields.Take(stream.wave.extraSize);
    stream.privateBytes.assign(privateBytes.begin(), privateBytes.end());
    return CreateAsfTrack(stream);
}

KM4FError AsfReader::CreateAsfTrack(const KM4FAsfStreamInfo& stream)
{
    const bool isVideo = stream.type == ASF_Video_Media;
    // The low 7 bits hold the stream number, so flags of 0x8002 mean stream 2. The track is
    // created under this number, by which ParseExtendedStream finds it again.
    const uint32_t number = stream.flags & 0x7F;
    if (!number)
        return KM4F_BadArgument;
    KM4FTrack* track = KM4F_CreateTrack(&m_movie, m_movie.root.get(), isVideo ? KM4FHandlerVideo : KM4FHandlerSound,
                                        nullptr, 1000, isVideo ? "Video" : "Audio", nullptr, number);
    if (!track)
        return KM4F_Missing;
    if (isVideo)
        DescribePicture(track, stream.bitmap.compression, stream.bitmap.width, stream.bitmap.height,
                        stream.bitmap.bitCount, stream.privateBytes);
    else
        DescribeSound(track, stream.wave, stream.privateBytes);
    KM4FEsDescriptor& descriptor = *GetEntryEsDescriptor(track);
    descriptor.maxBitrate = descriptor.averageBitrate = m_file.maximumBitrate;
    KM4FMediaHeader& mdhd = *MediaHeader(track);
    mdhd.creationTime = mdhd.modificationTime = m_file.CreationTime();
    track->tkhd->creationTime = track->tkhd->modificationTime = m_file.CreationTime();
    if (!(m_file.flags & kBroadcast))
    {
        // The track counts in milliseconds, by the 1000 given to KM4F_CreateTrack, while tkhd
        // counts in the units of the movie header and has to be rescaled.
        mdhd.duration = m_file.Milliseconds();
        track->tkhd->duration = Rescale(mdhd.duration, 1000, m_movie.root->moov->mvhd->timescale);
    }
    return KM4F_Ok;
}

} // namespace

bool IsAsfFile(KM4FMovie& movie)
{
    AsfObject object;
    const bool isAsf = !ReadAsfObjectHeader(movie, object) && object.type == ASF_Header_Object;
    // Back to the start, because Open reads its first object from where the stream stands, without
    // a seek of its own.
    Seek(&movie, 0);
    return isAsf;
}

KM4FError OpenAsfMovie(KM4FMovie& movie)
{
    return AsfReader(movie).Open();
}
