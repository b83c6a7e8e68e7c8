// The configuration boxes of sample entries, and the movie's initial object descriptor.
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

#include <algorithm>

// ---- video

// A run of parameter sets, appended to the buffer or taken from its part.
template <class Io>
static void ParameterSets(Io& io, uint32_t count, std::vector<uint8_t>& sets, std::span<const uint8_t> part)
{
    // Reading rebuilds the file form unit by unit; writing sends the part out whole, since it
    // already holds that form. When writing, the caller's count must match the units in the part.
    if constexpr (Io::reading)
        for (std::vector<uint8_t> unit; count && io.Good(); --count)
        {
            // A unit goes into the buffer with its length in front, high byte first. A 25-byte
            // unit adds 0x00, 0x19 and its 25 bytes, so the buffer grows by 27.
            uint16_t length = 0;
            io.U16(length);
            io.Bytes(unit, length);
            sets.push_back(static_cast<uint8_t>(length >> 8));
            sets.push_back(static_cast<uint8_t>(length));
            sets.insert(sets.end(), unit.begin(), unit.end());
        }
    else
    {
        // A non-zero count without bytes would announce sets that don't follow. A count of 0 with
        // an empty part passes.
        if (count && part.empty())
            io.Fail(KM4F_BadArgument);
        io.Bytes(part, part.size());
    }
}

// The two layouts differ only in the bytes with the length size and the SPS count, so isMvc picks
// that packing and the rest is shared.
template <class Io> static void ParameterSetConfig(Io& io, KM4FAvcConfig& r, bool isMvc)
{
    io.U8(r.configurationVersion);
    io.U8(r.profile);
    io.U8(r.compatibility);
    io.U8(r.level);
    if (isMvc)
    {
        io.Packed(KM4FBits{r.completeRepresentation, 1}, KM4FFixedBits{31, 5}, KM4FBits{r.lengthSizeMinusOne, 2});
        io.Packed(KM4FFixedBits{0, 1}, KM4FBits{r.spsCount, 7});
    }
    else
    {
        io.Packed(KM4FFixedBits{63, 6}, KM4FBits{r.lengthSizeMinusOne, 2});
        io.Packed(KM4FFixedBits{7, 3}, KM4FBits{r.spsCount, 5});
    }
    if constexpr (Io::reading)
    {
        // Both are reset together because the call below evaluates Sps() on a read too: a stale
        // spsLength on an emptied vector would make first() run past its end.
        r.parameterSets.clear();
        r.spsLength = 0;
    }
    // On a read the span is passed but not touched, which matters because the appends may
    // reallocate the vector under it.
    ParameterSets(io, r.spsCount, r.parameterSets, r.Sps());
    // So far the buffer holds nothing but SPS units, so its size is the border between Sps() and
    // Pps(). Taken after the PPS loop, it would count those as SPS too.
    if constexpr (Io::reading)
        r.spsLength = static_cast<uint32_t>(r.parameterSets.size());
    io.U8(r.ppsCount);
    ParameterSets(io, r.ppsCount, r.parameterSets, r.Pps());
}

template <class Io> static void Fields(Io& io, KM4FAvcConfig& r)
{
    ParameterSetConfig(io, r, false);
}

template <class Io> static void Fields(Io& io, KM4FMvcConfig& r)
{
    ParameterSetConfig(io, r, true);
}

template <class Io> static void Fields(Io& io, KM4FBitrateInfo& r)
{
    io.U32(r.bufferSize);
    io.U32(r.maxBitrate);
    io.U32(r.averageBitrate);
}

template <class Io> static void Fields(Io& io, KM4FVc1Config& r)
{
    // The profile comes first because it selects what follows: 0 and 4 take the long group, 12 the
    // short one, and with another value the record ends after this byte.
    io.Packed(KM4FBits{r.profile, 4}, KM4FBits{r.level, 3}, KM4FFixedBits{0, 1});
    if (r.profile == 0 || r.profile == 4)
    {
        io.Packed(KM4FBits{r.structProfile, 4}, KM4FBits{r.frmrtqPostproc, 3}, KM4FBits{r.bitrtqPostproc, 5},
                  KM4FBits{r.loopFilter, 1}, KM4FFixedBits{0, 1}, KM4FBits{r.multires, 1}, KM4FFixedBits{1, 1},
                  KM4FBits{r.fastUvmc, 1}, KM4FBits{r.extendedMv, 1}, KM4FBits{r.dquant, 2}, KM4FBits{r.vsTransform, 1},
                  KM4FFixedBits{0, 1}, KM4FBits{r.overlap, 1}, KM4FBits{r.syncMarker, 1}, KM4FBits{r.rangeRed, 1},
                  KM4FBits{r.maxBFrames, 3}, KM4FBits{r.quantizer, 2}, KM4FBits{r.finterpFlag, 1}, KM4FFixedBits{1, 1});
        io.Packed(KM4FBits{r.structLevel, 3}, KM4FBits{r.cbr, 1}, KM4FFixedBits{0, 4});
        io.U24(r.hrdBuffer);
        io.U32(r.hrdRate);
        io.U32(r.frameRate);
    }
    else if (r.profile == 12)
    {
        io.Packed(KM4FBits{r.structLevel, 3}, KM4FBits{r.cbr, 1}, KM4FFixedBits{0, 6}, KM4FBits{r.noInterlace, 1},
                  KM4FBits{r.noMultipleSequence, 1}, KM4FBits{r.noMultipleEntry, 1}, KM4FBits{r.noSliceCode, 1},
                  KM4FBits{r.noBFrame, 1}, KM4FFixedBits{0, 1});
        io.U32(r.frameRate);
        // The header has no length of its own in the file. It runs to the end of the box, so it
        // must stay the last field.
        if constexpr (Io::reading)
            io.Bytes(r.header, io.Remaining());
        else
        {
            if (r.header.empty())
                io.Fail(KM4F_Missing);
            io.Bytes(r.header, r.header.size());
        }
    }
}

template <class Io> static void Fields(Io& io, KM4FH263Config& r)
{
    io.U32(r.vendor);
    io.U8(r.decoderVersion);
    io.U8(r.level);
    io.U8(r.profile);
}

template <class Io> static void Fields(Io& io, KM4FFieldInfo& r)
{
    io.U8(r.fieldCount);
    io.U8(r.fieldOrdering);
}

template <class Io> static void Fields(Io& io, KM4FPixelAspect& r)
{
    io.U32(r.hSpacing);
    io.U32(r.vSpacing);
}

template <class Io> static void Fields(Io& io, KM4FColours& r)
{
    uint64_t length = r.bytes.size();
    io.U32(r.kind);
    if constexpr (Io::reading)
        length = io.Remaining();
    io.Bytes(r.bytes, length);
}

template <class Io> static void Fields(Io& io, KM4FIpodConfig& r)
{
    io.U32(r.value);
}

// ---- audio and text

template <class Io> static void Fields(Io& io, KM4FAc3Config& r)
{
    // The entry's fourcc decides which of two layouts the box has. The parent must therefore be a
    // KM4FAudioSampleEntry, which the cast doesn't check, and its fourcc must be set before this
    // runs.
    auto& entry = *static_cast<KM4FAudioSampleEntry*>(io.place.parent);
    if (entry.fourcc == FourCC("sac3"))
    {
        // Writing puts out version 1; a version that is read is dropped without a comparison. This
        // layout leaves the entry's channelCount alone.
        uint8_t version = 1;
        io.U8(version);
        io.Packed(KM4FFixedBits{0, 3}, KM4FBits{r.bsid, 5});
        return;
    }
    io.Packed(KM4FBits{r.fscod, 2}, KM4FBits{r.bsid, 5}, KM4FBits{r.bsmod, 3}, KM4FBits{r.acmod, 3},
              KM4FBits{r.lfeon, 1}, KM4FBits{r.bitRateCode, 5}, KM4FFixedBits{0, 5});
    if constexpr (Io::reading)
    {
        // Main channels by acmod, to which lfeon adds one: acmod 7 with lfeon 1 gives 5 + 1 = 6.
        // As acmod is read from 3 bits, it stays within the eight elements.
        static constexpr uint8_t channels[8] = {2, 1, 2, 3, 3, 4, 4, 5};
        if (io.Good())
            entry.channelCount = static_cast<uint16_t>(channels[r.acmod] + r.lfeon);
    }
}

template <class Io> static void Fields(Io& io, KM4FEac3Config& r)
{
    io.Packed(KM4FBits{r.dataRate, 13}, KM4FBits{r.independentCount, 3});
    // The stored count is one less than the number of substreams, hence <=: a 0 still handles one.
    // A record to be written must keep it within 7, the last index of the array.
    for (uint32_t i = 0; i <= r.independentCount; ++i)
    {
        KM4FEac3Substream& s = r.substreams[i];
        // The last of the 24 bits is the top bit of the channel locations when there are any.
        uint8_t low = static_cast<uint8_t>(s.channelLocation);
        // With dependent substreams the location has 9 bits: 0x105 splits into top 1 and low 5,
        // and a read joins them again as 1 << 8 | 5. Without them it is a single bit, and no extra
        // byte follows.
        uint8_t top = static_cast<uint8_t>(s.dependentCount ? s.channelLocation >> 8 : s.channelLocation);
        io.Packed(KM4FBits{s.fscod, 2}, KM4FBits{s.bsid, 5}, KM4FBits{s.reserved1, 1}, KM4FBits{s.asvc, 1},
                  KM4FBits{s.bsmod, 3}, KM4FBits{s.acmod, 3}, KM4FBits{s.lfeon, 1}, KM4FBits{s.reserved3, 3},
                  KM4FBits{s.dependentCount, 4}, KM4FBits{top, 1});
        if (s.dependentCount)
            io.U8(low);
        if constexpr (Io::reading)
            s.channelLocation = static_cast<uint16_t>(s.dependentCount ? top << 8 | low : top);
    }
}

template <class Io> static void Fields(Io& io, KM4FDtsConfig& r)
{
    io.U32(r.samplingFrequency);
    io.U32(r.maxBitrate);
    io.U32(r.averageBitrate);
    io.U8(r.pcmSampleDepth);
    io.Packed(KM4FBits{r.frameDuration, 2}, KM4FBits{r.streamConstruction, 5}, KM4FBits{r.coreLfePresent, 1});
    io.Packed(KM4FBits{r.coreLayout, 6}, KM4FBits{r.coreSize, 14}, KM4FBits{r.stereoDownmix, 1},
              KM4FBits{r.representationType, 3});
    io.U16(r.channelLayout);
    io.Packed(KM4FBits{r.multiAssetFlag, 1}, KM4FBits{r.lbrDurationMod, 1}, KM4FBits{r.closingBits, 6});
}

// Version and flags, which these boxes must have as 0.
template <class Io> static void ZeroVersion(Io& io)
{
    uint32_t versionAndFlags = 0;
    // Writing puts out the local 0, so the test below matters for reading.
    io.U32(versionAndFlags);
    if (versionAndFlags)
        io.Fail(KM4F_Malformed);
}

template <class Io> static void Fields(Io& io, KM4FAlacConfig& r)
{
    ZeroVersion(io);
    io.U32(r.frameLength);
    io.U8(r.compatibleVersion);
    io.U8(r.bitDepth);
    io.U8(r.pb);
    io.U8(r.mb);
    io.U8(r.kb);
    io.U8(r.channelCount);
    io.U16(r.maxRun);
    io.U32(r.maxFrameBytes);
    io.U32(r.averageBitrate);
    io.U32(r.sampleRate);
}

template <class Io> static void Fields(Io& io, KM4FChannelLayout& r)
{
    ZeroVersion(io);
    io.U32(r.layoutTag);
    io.U32(r.channelBitmap);
    io.U32(r.descriptionCount);
}

template <class Io> static void Fields(Io& io, KM4FAmrConfig& r)
{
    io.U32(r.vendor);
    io.U8(r.decoderVersion);
    io.U16(r.modeSet);
    io.U8(r.modeChangePeriod);
    io.U8(r.framesPerSample);
}

template <class Io> static void Fields(Io& io, KM4FAmrWbpConfig& r)
{
    io.U32(r.vendor);
    io.U8(r.decoderVersion);
}

template <class Io> static void Fields(Io& io, KM4FEndianConfig& r)
{
    io.U16(r.value);
}

template <class Io> static void Fields(Io&, KM4FEmptyConfig&) {}

template <class Io> static void Fields(Io& io, KM4FFontTable& r)
{
    // On a read, fonts must be empty at the start: the loop appends an element and then addresses
    // it by i, and the two agree only when counting from 0.
    auto count = static_cast<uint16_t>(r.fonts.size());
    io.U16(count);
    for (uint32_t i = 0; i < count && io.Good(); ++i)
    {
        if constexpr (Io::reading)
            r.fonts.emplace_back();
        KM4FFont& font = r.fonts[i];
        // The file has one byte for the length, so a longer name is cut: of 300 bytes, 255 are
        // written.
        auto length = static_cast<uint8_t>(std::min<size_t>(font.name.size(), 255));
        io.U16(font.fontId);
        io.U8(length);
        io.Bytes(font.name, length);
    }
}

// ---- descriptors

enum : uint8_t
{
    // Tag bytes that open a descriptor, each followed by its length. 4 and 6 lie inside 3, 5
    // inside 4, and 14 inside 16.
    kEsTag = 3,
    kDecoderConfigTag = 4,
    kDecoderInfoTag = 5,
    kSlConfigTag = 6,
    kEsIdIncTag = 14,
    kMp4IodTag = 16,
};

// Takes the explicit form (0) or a preset (1 or 2). Fields that the chosen form doesn't set keep
// what the record had, so it should come in with its defaults.
static void ParseSlConfig(KM4FFieldReader& io, KM4FEsDescriptor& r)
{
    io.U8(r.predefined);
    if (r.predefined == 0)
    {
        io.Packed(KM4FBits{r.useAccessUnitStartFlag, 1}, KM4FBits{r.useAccessUnitEndFlag, 1},
                  KM4FBits{r.useRandomAccessPointFlag, 1}, KM4FBits{r.hasRandomAccessUnitsOnlyFlag, 1},
                  KM4FBits{r.usePaddingFlag, 1}, KM4FBits{r.useTimeStampsFlag, 1}, KM4FBits{r.useIdleFlag, 1},
                  KM4FBits{r.durationFlag, 1});
        io.U32(r.timeStampResolution);
        io.U32(r.ocrResolution);
        io.U8(r.timeStampLength);
        io.U8(r.ocrLength);
        io.U8(r.auLength);
        io.U8(r.instantBitrateLength);
        io.Packed(KM4FBits{r.degradationPriorityLength, 4}, KM4FBits{r.auSeqNumLength, 5},
                  KM4FBits{r.packetSeqNumLength, 5}, KM4FBits{r.closingBits, 2});
    }
    else if (r.predefined == 1)
    {
        // This preset leaves useTimeStampsFlag at its default 0, so the test at the end reads two
        // start times of 32 / 8 = 4 bytes.
        r.timeStampResolution = 1000;
        r.timeStampLength = 32;
    }
    else if (r.predefined == 2)
        r.useTimeStampsFlag = 1;
    if (r.durationFlag)
    {
        io.U32(r.timeScale);
        io.U16(r.accessUnitDuration);
        io.U16(r.compositionUnitDuration);
    }
    const uint8_t length = r.timeStampLength;
    // Lengths count bits, and only these four become loads, of 1, 2, 4 or 8 bytes. With another
    // length, or with the flag set as in preset 2, both start times stay as they were.
    if (!r.useTimeStampsFlag && (length == 8 || length == 16 || length == 32 || length == 64))
    {
        r.startDecodingTimeStamp = io.Load(length / 8);
        r.startCompositionTimeStamp = io.Load(length / 8);
    }
}

// Walks the nested descriptors in file order. A wrong tag on the first two is an error, but a
// different one after the decoder configuration just ends the parse. predefined then keeps its
// default 2, the form that WriteEsDescriptor can write.
static void ParseEsDescriptor(KM4FFieldReader& io, KM4FEsDescriptor& r)
{
    uint8_t tag = 0;
    io.FullBox(r);
    io.U8(tag);
    if (tag != kEsTag)
        return io.Fail(KM4F_Malformed);
    const uint32_t length = io.DescriptorLength();
    const uint64_t end = io.Position() + length;
    io.U16(r.esId);
    io.Packed(KM4FBits{r.streamDependenceFlag, 1}, KM4FBits{r.urlFlag, 1}, KM4FBits{r.ocrStreamFlag, 1},
              KM4FBits{r.streamPriority, 5});
    if (r.streamDependenceFlag)
        io.U16(r.dependsOnEsId);
    if (r.urlFlag)
    {
        uint8_t urlLength = 0;
        io.U8(urlLength);
        io.Bytes(r.url, urlLength);
    }
    if (r.ocrStreamFlag)
        io.U16(r.ocrEsId);

    io.U8(tag);
    if (tag != kDecoderConfigTag)
        return io.Fail(KM4F_Malformed);
    const uint32_t configLength = io.DescriptorLength();
    const uint64_t configEnd = io.Position() + configLength;
    io.U8(r.objectType);
    io.Packed(KM4FBits{r.streamType, 6}, KM4FBits{r.upStream, 1}, KM4FFixedBits{1, 1});
    io.U24(r.bufferSize);
    io.U32(r.maxBitrate);
    io.U32(r.averageBitrate);
    // The fixed fields take 1 + 1 + 3 + 4 + 4 = 13 bytes, so from 14 on there is room for at least
    // one more tag.
    if (configLength >= 14)
    {
        io.U8(tag);
        if (tag == kDecoderInfoTag)
            io.Bytes(r.decoderInfo, io.DescriptorLength());
    }
    // Lengths that overshoot the box are common and do no harm: nothing of use follows.
    if (!io.Good() || configEnd >= std::min(end, io.End()))
        return;
    // Jumps over whatever else the decoder configuration holds, such as a descriptor with another
    // tag left unread above. The test before ensures that the target lies ahead of the box's end.
    io.MoveTo(configEnd);
    io.U8(tag);
    if (tag != kSlConfigTag)
        return;
    io.DescriptorLength();
    if (io.Remaining())
        ParseSlConfig(io, r);
}

// Lengths precede contents in the file, so the sizes are computed first, from the inside out, and
// must match what is then put out. A new field has to be added in both places.
template <class Io> static void WriteEsDescriptor(Io& io, KM4FEsDescriptor& r)
{
    // Encodes into a scratch buffer just for the byte count; the real bytes come from
    // io.DescriptorLength.
    const auto lengthSize = [&io](uint64_t length) {
        uint8_t bytes[4];
        return EncodeDescriptorLength(io.movie, static_cast<uint32_t>(length), bytes);
    };
    const uint64_t info = r.decoderInfo.size();
    // With 2 info bytes and a one-byte length this makes 13 + 2 + 1 + 1 = 17, the last 1 being the
    // tag. Without info the inner descriptor is left out altogether.
    const uint64_t config = 13 + (info ? info + lengthSize(info) + 1 : 0);
    // The 6 covers esId (2), the flag byte, two inner tags and the one-byte SL body. Continuing
    // the example without optional fields: 17 + 1 + 1 + 6 = 25.
    const uint64_t length = config + lengthSize(config) + lengthSize(1) + 6 + (r.streamDependenceFlag ? 2 : 0) +
                            (r.urlFlag ? 1 + r.url.size() : 0) + (r.ocrStreamFlag ? 2 : 0);
    const auto tag = [&io](uint8_t value, uint64_t size) {
        io.U8(value);
        io.DescriptorLength(size);
    };
    io.FullBox(r);
    tag(kEsTag, length);
    io.U16(r.esId);
    io.Packed(KM4FBits{r.streamDependenceFlag, 1}, KM4FBits{r.urlFlag, 1}, KM4FBits{r.ocrStreamFlag, 1},
              KM4FBits{r.streamPriority, 5});
    if (r.streamDependenceFlag)
        io.U16(r.dependsOnEsId);
    if (r.urlFlag)
    {
        auto urlLength = static_cast<uint8_t>(r.url.size());
        io.U8(urlLength);
        io.Bytes(r.url, urlLength);
    }
    if (r.ocrStreamFlag)
        io.U16(r.ocrEsId);
    tag(kDecoderConfigTag, config);
    io.U8(r.objectType);
    io.Packed(KM4FBits{r.streamType, 6}, KM4FBits{r.upStream, 1}, KM4FFixedBits{1, 1});
    io.U24(r.bufferSize);
    io.U32(r.maxBitrate);
    io.U32(r.averageBitrate);
    if (info)
    {
        tag(kDecoderInfoTag, info);
        io.Bytes(r.decoderInfo, info);
    }
    if (r.predefined != 2)
        io.Fail(KM4F_Missing); // only this form is written
    tag(kSlConfigTag, 1);
    uint8_t predefined = 2;
    io.U8(predefined);
}

// A plain if would not do: ParseEsDescriptor takes a KM4FFieldReader, so the call must not be
// compiled for a writer.
template <class Io> static void Fields(Io& io, KM4FEsDescriptor& r)
{
    if constexpr (Io::reading)
        ParseEsDescriptor(io, r);
    else
        WriteEsDescriptor(io, r);
}

static void ParseIods(KM4FFieldReader& io, KM4FInitialObjectDescriptor& r)
{
    uint8_t tag = 0;
    io.FullBox(r);
    io.U8(tag);
    // Another tag or an empty descriptor is no error: the record simply keeps its defaults.
    if (tag != kMp4IodTag || !io.DescriptorLength())
        return;
    io.Packed(KM4FBits{r.objectDescriptorId, 10}, KM4FBits{r.urlFlag, 1}, KM4FBits{r.includeInlineProfileLevelFlag, 1},
              KM4FFixedBits{15, 4});
    if (r.urlFlag)
    {
        uint8_t urlLength = 0;
        io.U8(urlLength);
        io.Bytes(r.url, urlLength);
        return;
    }
    for (uint8_t* level : {&r.odProfileLevel, &r.sceneProfileLevel, &r.audioProfileLevel, &r.visualProfileLevel,
                           &r.graphicsProfileLevel})
        io.U8(*level);
    // Collects track ids until the box ends or another tag appears. An entry's length must be
    // exactly 4, the size of the id that U32 takes.
    while (io.Good() && io.Remaining())
    {
        io.U8(tag);
        if (tag != kEsIdIncTag)
            return;
        if (io.DescriptorLength() != 4)
            return io.Fail(KM4F_Malformed);
        io.U32(r.trackIds.emplace_back());
    }
}

// An initial object descriptor is never written; its size still counts in predictions.
static uint64_t IodsSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    // Assumes one-byte lengths. Version and flags (4), tag, length and id bits (2) make 8; a URL's
    // length byte gives 9, or five levels give 13. Each track adds tag, length and a 32-bit id, so
    // two tracks make 13 + 12 = 25.
    const auto& r = *static_cast<KM4FInitialObjectDescriptor*>(record);
    return r.urlFlag ? 9 + r.url.size() : 13 + 6 * r.trackIds.size();
}

// Except for the last one, these tables are built from the Fields overload of their record type,
// so an edit there changes reading and, unless the table is read-only, writing as well.
constinit const KM4FBoxFunctions KM4FAvcCBox = KM4FDescribedBox<KM4FAvcConfig>::Functions();
constinit const KM4FBoxFunctions KM4FMvcCBox = KM4FDescribedBox<KM4FMvcConfig>::Functions();
constinit const KM4FBoxFunctions KM4FBtrtBox = KM4FDescribedBox<KM4FBitrateInfo>::Functions();
constinit const KM4FBoxFunctions KM4FDvc1Box = KM4FDescribedBox<KM4FVc1Config>::Functions();
constinit const KM4FBoxFunctions KM4FD263Box = KM4FDescribedBox<KM4FH263Config>::Functions();
constinit const KM4FBoxFunctions KM4FFielBox = KM4FDescribedBox<KM4FFieldInfo>::Functions();
constinit const KM4FBoxFunctions KM4FPaspBox = KM4FDescribedBox<KM4FPixelAspect>::Functions();
constinit const KM4FBoxFunctions KM4FColrBox = KM4FDescribedBox<KM4FColours>::Functions();
constinit const KM4FBoxFunctions KM4FIpodBox = KM4FDescribedBox<KM4FIpodConfig>::Functions();
constinit const KM4FBoxFunctions KM4FDac3Box = KM4FDescribedBox<KM4FAc3Config>::Functions();
constinit const KM4FBoxFunctions KM4FDec3Box = KM4FDescribedBox<KM4FEac3Config>::Functions();
constinit const KM4FBoxFunctions KM4FDdtsBox = KM4FDescribedBox<KM4FDtsConfig>::Functions();
constinit const KM4FBoxFunctions KM4FAlacBox = KM4FDescribedBox<KM4FAlacConfig>::Functions();
constinit const KM4FBoxFunctions KM4FChanBox = KM4FDescribedBox<KM4FChannelLayout>::Functions();
constinit const KM4FBoxFunctions KM4FDamrBox = KM4FDescribedBox<KM4FAmrConfig>::Functions();
constinit const KM4FBoxFunctions KM4FDawpBox = KM4FDescribedBox<KM4FAmrWbpConfig>::Functions();
constinit const KM4FBoxFunctions KM4FFtabBox = KM4FDescribedBox<KM4FFontTable>::Functions();
constinit const KM4FBoxFunctions KM4FEsdsBox = KM4FDescribedBox<KM4FEsDescriptor>::Functions();
// Read only: a written entry never has these.
constinit const KM4FBoxFunctions KM4FEndaBox = KM4FDescribedBox<KM4FEndianConfig>::Functions().ReadOnly();
constinit const KM4FBoxFunctions KM4FEmptyConfigBox = KM4FDescribedBox<KM4FEmptyConfig>::Functions().ReadOnly();
// This record has no Fields overload, so the table is filled by hand: ParseIods reads and IodsSize
// predicts the size.
constinit const KM4FBoxFunctions KM4FIodsBox = {
    nullptr,
    [](KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record) {
        // The reader ends at header.end, which is what stops the loop over Remaining() in
        // ParseIods.
        KM4FFieldReader io(movie, header.end, place);
        ParseIods(io, *static_cast<KM4FInitialObjectDescriptor*>(record));
        return io.Result();
    },
    nullptr, IodsSize};
