/*
 * Adds a track to a movie and fills its first sample entry for one codec. The codec ID selects a
 * row of a table, which gives the handler kind for the empty track and the function that completes
 * it. Size, placement, pixel shape and colours are set before that function runs, so a builder can
 * check or adjust them. If the builder fails, the track is taken out again and the next track ID
 * is recomputed.
 */
#include "Mp4/KM4FTrackParams.h"

#include "Mp4/KM4FBitReader.h"
#include "Mp4/KM4FPsp.h"

#include <algorithm>

namespace
{

// Values for the ES descriptor: first stream types, then object types. Those for subpictures lie
// in the ranges that MPEG-4 leaves to private use.
enum : uint8_t
{
    kVisualStream = 4,
    kAudioStream = 5,
    kSubpictureStream = 0x38,

    kObjectMpeg4Visual = 0x20,
    kObjectMpeg4Audio = 0x40,
    kObjectMpeg1Video = 0x6A,
    kObjectMpegAudio = 0x6B,
    kObjectSubpicture = 0xE0,
};

// What a builder gets to work with. It only refers to the movie, track and parameters, so it must
// not outlive the call in AddTrackOfCodec.
struct KM4FNewTrack
{
    KM4FMovie& movie;
    KM4FTrack* track;
    const KM4FTrackParams& params;

    // Both accessors dereference without a check. They rely on the codec table pairing the builder
    // with a handler kind that gave the track an entry of that sort.
    KM4FVisualSampleEntry& Visual() const { return *VisualEntry(track); }
    KM4FAudioSampleEntry& Audio() const { return *AudioEntry(track); }
};

// Stores a counted string: "HEVC Coding" becomes the byte 11 and then 11 characters, with no
// terminator. The name has to leave room for the count.
void SetCompressorName(KM4FVisualSampleEntry& entry, std::string_view name)
{
    entry.compressorName[0] = static_cast<uint8_t>(name.size());
    std::ranges::copy(name, entry.compressorName.begin() + 1);
}

// Replaces whatever the slot held, so references to an earlier record die here. Without a record
// the new one has its default values.
template <class Record> Record& Attach(std::unique_ptr<Record>& slot, const Record& record = {})
{
    slot = std::make_unique<Record>(record);
    return *slot;
}

// The configuration is copied, so the caller's bytes need to last only for the call. With hasInfo
// false it stays empty even when the parameters carry one.
void AttachDescriptor(std::unique_ptr<KM4FEsDescriptor>& slot, const KM4FTrackParams& params, uint32_t objectType,
                      uint32_t streamType, bool hasInfo = true)
{
    KM4FEsDescriptor& descriptor = Attach(slot);
    descriptor.objectType = objectType;
    descriptor.streamType = streamType;
    if (hasInfo && params.decoderInfo)
        descriptor.decoderInfo.assign(params.decoderInfo, params.decoderInfo + params.decoderInfoLength);
}

// A header without an aspect, or with a 0 in it, means square pixels.
template <class Info> void MakeAspectValid(Info& info)
{
    // One zero is enough to reset both, so 0:11 becomes 1:1. Later divisions by either number
    // depend on this.
    if (!info.aspectWidth || !info.aspectHeight)
        info.aspectWidth = info.aspectHeight = 1;
}

// Pictures whose pixels are not square are stretched by the track header, and say so in the entry.
void ApplyPixelAspect(const KM4FNewTrack& t, uint32_t w, uint32_t h)
{
    // Square pixels need neither stretching nor a pasp box.
    if (w == h)
        return;
    KM4FVisualSampleEntry& entry = t.Visual();
    // Placement from the caller already fixes the size on screen, so only the resolution in the
    // entry changes then.
    const auto stretch = [&](uint32_t& side, uint32_t pixels, uint32_t by, uint32_t to) {
        if (!t.params.placement)
            side = DoubleToU32(pixels * 65536.0 * by / to);
    };
    // The side whose pixels are longer grows and the other stays, so the picture is not shrunk.
    // With 8:9 pixels a height of 480 becomes 480 x 9 / 8 = 540, times 65536 in the header.
    if (w > h)
    {
        stretch(t.track->tkhd->width, t.params.width, w, h);
        // The product is formed in 64 bits because a fixed point resolution times the aspect can
        // pass 32.
        entry.verticalResolution = static_cast<uint32_t>(uint64_t{w} * entry.horizontalResolution / h);
    }
    else
    {
        stretch(t.track->tkhd->height, t.params.height, h, w);
        entry.horizontalResolution = static_cast<uint32_t>(uint64_t{h} * entry.verticalResolution / w);
    }
    // A pasp from the caller was attached before the builder ran and must not be overwritten by
    // the one derived from the codec header.
    if (!t.params.pixelAspect && !(t.movie.flags & KM4FMovieNoPixelAspect))
        Attach(entry.pasp, {w, h});
}

// ---- what a movie for the PSP has besides

void AddPspMetadata(const KM4FNewTrack& t)
{
    // An edit list that is already there is kept.
    if (!t.track->edts)
        ShowMedia(t.track, 0, 0);
    t.track->usmt = std::make_unique<KM4FPspMetadata>();
    t.track->usmt->mtdt = std::make_unique<KM4FMtdt>();
    KM4FMtdtEntry* entry = AddMtdtEntry(t.track->usmt->mtdt.get());
    static constexpr uint8_t data[8] = {0, 0, 0, 1};
    entry->type = 10;
    SetMtdtEntryData(entry, data, sizeof data);
}

// Has to come after the entry's fourcc and size are set, since the profile is filled from them and
// not from the parameters.
KM4FError AddPspVideo(const KM4FNewTrack& t, uint32_t profileWord, uint32_t w, uint32_t h)
{
    KM4FPspVideoProfile* profile = AddProfileVideoEntry(t.movie.root->prof.get());
    if (!profile)
        return KM4F_OutOfMemory;
    profile->trackId = t.track->tkhd->trackId;
    profile->codec = t.Visual().fourcc;
    profile->profileWord = profileWord;
    // Width goes in the upper half: 480 x 272 gives 0x01E00110.
    profile->frameSize = uint32_t{t.Visual().width} << 16 | t.Visual().height;
    // The mask keeps a height above 16 bits from spilling into the half that holds the width.
    profile->pixelAspect = w << 16 | (h & 0xFFFF);
    AddPspMetadata(t);
    return KM4F_Ok;
}

KM4FError AddPspAudio(const KM4FNewTrack& t)
{
    KM4FPspAudioProfile* profile = AddProfileAudioEntry(t.movie.root->prof.get());
    if (!profile)
        return KM4F_OutOfMemory;
    // The first five bits of an MPEG-4 audio configuration are its object type. A first byte of
    // 0x12 gives 2, and with a profile and level of 0x29 the codec word is 0x0229. Without a
    // configuration the type counts as 0.
    const uint32_t objectType = t.params.decoderInfo && t.params.decoderInfoLength ? t.params.decoderInfo[0] >> 3 : 0;
    profile->trackId = t.track->tkhd->trackId;
    profile->codec = t.Audio().fourcc;
    profile->codecWord = objectType * 256 + t.params.profileAndLevel;
    profile->sampleRate = t.params.sampleRate;
    profile->channelCount = t.params.channelCount;
    AddPspMetadata(t);
    return KM4F_Ok;
}

// ---- one function for each codec

KM4FError BuildMpeg4Visual(const KM4FNewTrack& t)
{
    // The header is parsed even for a plain movie, because the pixel shape comes from it. A null
    // pointer is passed on with length 0, whatever length the caller gave.
    KM4FMpeg4VisualInfo info;
    KM4F_TRY(
        ParseMpeg4VisualHeader(&info, t.params.decoderInfo, t.params.decoderInfo ? t.params.decoderInfoLength : 0));
    MakeAspectValid(info);
    KM4FVisualSampleEntry& entry = t.Visual();
    entry.fourcc = FourCC("mp4v");
    ApplyPixelAspect(t, info.aspectWidth, info.aspectHeight);
    AttachDescriptor(entry.esds, t.params, kObjectMpeg4Visual, kVisualStream);
    // The edits below work on the descriptor's copy, so the caller's buffer stays untouched.
    // Stripping comes first, and the profile change then sees the shortened size.
    std::vector<uint8_t>& config = entry.esds->decoderInfo;
    if (t.movie.flags & (KM4FMoviePsp | KM4FMovieStripUserData))
        config.resize(StripMpeg4UserData(static_cast<uint32_t>(config.size()), config.data()));
    if (t.movie.flags & KM4FMovieSimpleProfile)
        ForceMpeg4SimpleProfileLevel1(config.data(), static_cast<uint32_t>(config.size()));
    if (t.movie.flags & KM4FMoviePsp)
        return AddPspVideo(t, uint32_t{info.objectType} * 256 + info.profileAndLevel, info.aspectWidth,
                           info.aspectHeight);
    return KM4F_Ok;
}

// Reads the profile, level and pixel shape from the first SPS, while the configuration record
// receives the full runs of parameter sets. The PPS is parsed for PSP movies only.
KM4FError BuildAvc(const KM4FNewTrack& t)
{
    const KM4FTrackParams& p = t.params;
    // The first parameter set of each kind, behind its length and the NAL unit header.
    const auto first = [](const uint8_t* sets, uint32_t length) -> KM4FNalUnit {
        // The 16-bit length counts the NAL header byte. For 00 19 67 64 ... the size is 25, and
        // the result starts at 64 and spans 24 bytes. A length that runs past the buffer, or a
        // length of 0, gives an empty unit.
        const uint64_t size = sets && length >= 2 ? LoadBE(sets, 2) : 0;
        return size && size <= length - 2 ? KM4FNalUnit(sets + 3, size - 1) : KM4FNalUnit();
    };
    // Three bytes are the least that can hold profile, constraints and level.
    const KM4FNalUnit sps = first(p.sps, p.spsLength);
    if (sps.size() < 3 || !p.pps)
        return KM4F_BadArgument;
    KM4FAvcSpsInfo info;
    KM4F_TRY(ParseAvcSps(&info, sps.data(), static_cast<uint32_t>(sps.size())));
    MakeAspectValid(info);
    KM4FVisualSampleEntry& entry = t.Visual();
    entry.fourcc = FourCC("avc1");
    SetCompressorName(entry, "AVC Coding");
    ApplyPixelAspect(t, info.aspectWidth, info.aspectHeight);
    KM4FAvcConfig& config = Attach(entry.avcC);
    config.profile = info.profile;
    config.compatibility = info.constraints;
    config.level = info.level;
    config.lengthSizeMinusOne = p.lengthSizeMinusOne;
    config.spsCount = p.spsCount;
    config.ppsCount = p.ppsCount;
    KM4F_TRY(SetAvcParameterSets(&t.movie, t.track, 0, p.sps, p.spsLength, p.pps, p.ppsLength));
    if (t.movie.flags & KM4FMovieIpod)
        Attach(entry.ipod);
    // The btrt record is attached with default values here and gets its numbers from
    // ComputeBitrates when the movie is finished. PSP movies carry their rates in the profile
    // entry instead.
    if (!(t.movie.flags & KM4FMoviePsp))
    {
        Attach(entry.btrt);
        return KM4F_Ok;
    }
    const KM4FNalUnit pps = first(p.pps, p.ppsLength);
    uint8_t entropy = 0;
    KM4F_TRY(ParseAvcPpsEntropyFlag(&entropy, pps.data(), static_cast<uint32_t>(pps.size())));
    // From the top byte down: entropy flag, profile, constraints, level. Flag 1, profile 100, no
    // constraints and level 30 make 0x0164001E.
    return AddPspVideo(
        t, uint32_t{entropy} << 24 | uint32_t{info.profile} << 16 | uint32_t{info.constraints} << 8 | info.level,
        info.aspectWidth, info.aspectHeight);
}

KM4FError BuildH263(const KM4FNewTrack& t)
{
    t.Visual().fourcc = FourCC("s263");
    Attach(t.Visual().d263, t.params.h263);
    return KM4F_Ok;
}

// A track that depends on at least one other becomes "m4ae", otherwise "mp4a". The entry's sample
// rate is not set here, as BuildTrack has already derived it from the timescale.
KM4FError BuildMpeg4Audio(const KM4FNewTrack& t)
{
    KM4FAudioSampleEntry& entry = t.Audio();
    const bool isExtension = t.params.referenceKind == KM4FReferenceDepends && t.params.referenceCount;
    entry.fourcc = isExtension ? FourCC("m4ae") : FourCC("mp4a");
    entry.channelCount = t.params.channelCount;
    AttachDescriptor(entry.esds, t.params, kObjectMpeg4Audio, kAudioStream);
    return t.movie.flags & KM4FMoviePsp ? AddPspAudio(t) : KM4F_Ok;
}

// The variant is the index of the fourcc and also decides the record: 2 takes a dawp with vendor
// and version only, 0 and 1 take the whole AMR configuration as damr.
KM4FError BuildAmr(const KM4FNewTrack& t)
{
    static constexpr uint32_t types[] = {FourCC("samr"), FourCC("sawb"), FourCC("sawp")};
    const KM4FAmrConfig& amr = t.params.amr;
    if (t.params.variant < 0 || t.params.variant > 2)
        return KM4F_BadArgument;
    t.Audio().fourcc = types[t.params.variant];
    if (t.params.variant == 2)
        Attach(t.Audio().dawp, {amr.vendor, amr.decoderVersion});
    else
        Attach(t.Audio().damr, amr);
    return KM4F_Ok;
}

// The generic entry has no picture size, so it stands in the track header alone, where
// AddTrackOfCodec puts it.
KM4FError BuildSubpicture(const KM4FNewTrack& t)
{
    KM4FGenericSampleEntry& entry = *GenericEntry(t.track);
    entry.fourcc = FourCC("mp4s");
    AttachDescriptor(entry.esds, t.params, kObjectSubpicture, kSubpictureStream);
    return KM4F_Ok;
}

// Variant 0 stores the full record under "ac-3". Any other value selects "sac3".
KM4FError BuildAc3(const KM4FNewTrack& t)
{
    KM4FAudioSampleEntry& entry = t.Audio();
    if (!t.params.variant)
    {
        entry.fourcc = FourCC("ac-3");
        Attach(entry.dac3, t.params.ac3);
        return KM4F_Ok;
    }
    entry.fourcc = FourCC("sac3");
    entry.channelCount = t.params.channelCount;
    Attach(entry.dac3).bsid = t.params.ac3.bsid; // all that this form of the record holds
    return KM4F_Ok;
}

KM4FError BuildVc1(const KM4FNewTrack& t)
{
    // Profile 12 must bring its header, because KM4F_GetTrackInfo hands that header out as the
    // configuration. Other profiles pass with an empty one.
    if (!t.params.vc1 || (t.params.vc1->profile == 12 && t.params.vc1->header.empty()))
        return KM4F_BadArgument;
    t.Visual().fourcc = FourCC("vc-1");
    Attach(t.Visual().dvc1, *t.params.vc1);
    return KM4F_Ok;
}

KM4FError BuildMpegAudio(const KM4FNewTrack& t)
{
    t.Audio().fourcc = FourCC("mp4a");
    t.Audio().channelCount = t.params.channelCount;
    // MPEG audio frames each carry their own header, so no configuration goes into the descriptor.
    AttachDescriptor(t.Audio().esds, t.params, kObjectMpegAudio, kAudioStream, false);
    return KM4F_Ok;
}

KM4FError BuildMotionJpeg(const KM4FNewTrack& t)
{
    static constexpr std::pair<uint32_t, std::string_view> variants[] = {
        {FourCC("jpeg"), "Motion JPEG"}, {FourCC("mjpa"), "Motion JPEG A"}, {FourCC("mjpb"), "Motion JPEG B"}};
    const KM4FTrackParams& p = t.params;
    if (p.variant < 0 || p.variant > 2)
        return KM4F_BadArgument;
    t.Visual().fourcc = variants[p.variant].first;
    SetCompressorName(t.Visual(), variants[p.variant].second);
    // Progressive pictures have one field and order 0. Interlaced ones have two, with the order
    // taken from the flags: both set give 1, only flagA 14, only flagB 9, neither 6.
    KM4FFieldInfo& fields = Attach(t.Visual().fiel, {1, 0});
    if (p.interlaced)
        fields = {2, static_cast<uint8_t>(p.flagA ? (p.flagB ? 1 : 14) : (p.flagB ? 9 : 6))};
    return KM4F_Ok;
}

KM4FError BuildPcm(const KM4FNewTrack& t)
{
    t.Audio().fourcc = FourCC("twos");
    t.Audio().sampleSize = t.params.sampleSize;
    t.Audio().channelCount = t.params.channelCount;
    return KM4F_Ok;
}

// Copies the entry of another track as raw bytes along with the parsed fields. The source must
// have been read with at least the eight bytes that reach past the data reference index.
KM4FError BuildAnySound(const KM4FNewTrack& t)
{
    constexpr size_t dataReference = 6; // its index
    const KM4FAudioSampleEntry* source = AudioEntry(t.params.soundSource);
    if (!source || source->bytes.size() < dataReference + 2)
        return KM4F_BadArgument;
    KM4FAudioSampleEntry& entry = t.Audio();
    entry.fourcc = source->fourcc;
    entry.version = source->version;
    entry.channelCount = source->channelCount;
    entry.sampleSize = source->sampleSize;
    entry.sampleRate = source->sampleRate;
    entry.extension = source->extension;
    entry.bytes = source->bytes;
    // The index is a big-endian 16-bit number. It becomes 1, since the source's index means
    // nothing in the new track, whose own data reference was added by BuildTrack.
    entry.bytes[dataReference] = 0;
    entry.bytes[dataReference + 1] = 1;
    entry.isVerbatim = true;
    // How a sound entry is laid out depends on the version of its table as well, so that has to
    // come along.
    SampleDescriptions(t.track)->version = SampleDescriptions(t.params.soundSource)->version;
    SampleTable(t.track)->packet = SampleTable(t.params.soundSource)->packet;
    return KM4F_Ok;
}

KM4FError BuildEac3(const KM4FNewTrack& t)
{
    if (!t.params.eac3)
        return KM4F_BadArgument;
    t.Audio().fourcc = FourCC("ec-3");
    Attach(t.Audio().dec3, *t.params.eac3);
    return KM4F_Ok;
}

KM4FError BuildMpeg1Video(const KM4FNewTrack& t)
{
    t.Visual().fourcc = FourCC("mp4v");
    AttachDescriptor(t.Visual().esds, t.params, kObjectMpeg1Video, kVisualStream);
    return KM4F_Ok;
}

KM4FError BuildMpeg2Video(const KM4FNewTrack& t)
{
    // Simple, main, SNR, spatial, high: the profile counts down while the object type counts up.
    const uint8_t profile = t.params.profileAndLevel >> 4;
    uint32_t objectType = 0;
    // Main profile at main level is 0x48: its upper four bits are 4, which gives object type 0x61.
    // The two 4:2:2 values have 8 there, fall outside this range and are compared whole.
    if (profile >= 1 && profile <= 5)
        objectType = 0x65 - profile;
    else if (t.params.profileAndLevel == 0x82 || t.params.profileAndLevel == 0x85)
        objectType = 0x65; // 4:2:2
    else
        return KM4F_Unsupported;
    t.Visual().fourcc = FourCC("mp4v");
    AttachDescriptor(t.Visual().esds, t.params, objectType, kVisualStream);
    return KM4F_Ok;
}

KM4FError BuildDts(const KM4FNewTrack& t)
{
    static constexpr uint32_t types[] = {FourCC("dtsc"), FourCC("dtsh"), FourCC("dtsl"), FourCC("dtse")};
    if (t.params.variant < 0 || t.params.variant > 3 || !t.params.dts)
        return KM4F_BadArgument;
    t.Audio().fourcc = types[t.params.variant];
    t.Audio().channelCount = t.params.channelCount;
    Attach(t.Audio().ddts, *t.params.dts);
    // A failure to set the name counts as a failed build, so the track is dropped.
    return SetHandlerName(t.track, "Audio Track");
}

KM4FError BuildAlac(const KM4FNewTrack& t)
{
    // Up to two channels need no layout, and one that is given is then ignored. Above two it is
    // required and stored as chan.
    if (!t.params.alac || (t.params.channelCount > 2 && !t.params.channelLayout))
        return KM4F_BadArgument;
    t.Audio().fourcc = FourCC("alac");
    t.Audio().channelCount = t.params.channelCount;
    Attach(t.Audio().alac, *t.params.alac);
    if (t.params.channelCount > 2)
        Attach(t.Audio().chan, *t.params.channelLayout);
    return SetHandlerName(t.track, "Audio Track");
}

KM4FError BuildHevc(const KM4FNewTrack& t)
{
    t.Visual().fourcc = FourCC("hvc1");
    SetCompressorName(t.Visual(), "HEVC Coding");
    // The record is filled in place after it was attached. If that fails, it goes away together
    // with the track.
    return FillHevcConfig(&Attach(t.Visual().hvcC), t.params.lengthSizeMinusOne, t.params.hevcVps, t.params.hevcSps,
                          t.params.hevcPps);
}

// The entry gets a font table with one font, whose ID is 1.
KM4FError BuildTimedText(const KM4FNewTrack& t)
{
    KM4FTextSampleEntry& entry = *TextEntry(t.track);
    entry.fourcc = FourCC("tx3g");
    entry.displayFlags = 1;
    Attach(entry.ftab, {{{1, ""}}});
    return KM4F_Ok;
}

// The handler kind must suit the builder, as it decides which sort of sample entry exists when the
// builder dereferences it.
struct KM4FCodecRow
{
    int32_t codecId;
    uint32_t handlerKind;
    KM4FError (*build)(const KM4FNewTrack& track);
};

// Searched by codec ID rather than indexed, because the IDs jump from 16 to 1280 and 4096. The
// order of rows is free, but an ID may appear only once.
constexpr KM4FCodecRow kCodecs[] = {
    {KM4FCodecMpeg4Visual, KM4FHandlerVideo, BuildMpeg4Visual},
    {KM4FCodecAvc, KM4FHandlerVideo, BuildAvc},
    {KM4FCodecH263, KM4FHandlerVideo, BuildH263},
    {KM4FCodecMpeg4Audio, KM4FHandlerSound, BuildMpeg4Audio},
    {KM4FCodecAmr, KM4FHandlerSound, BuildAmr},
    {KM4FCodecSubpicture, KM4FHandlerSubpicture, BuildSubpicture},
    {KM4FCodecAc3, KM4FHandlerSound, BuildAc3},
    {KM4FCodecVc1, KM4FHandlerVideo, BuildVc1},
    {KM4FCodecMpegAudio, KM4FHandlerSound, BuildMpegAudio},
    {KM4FCodecMotionJpeg, KM4FHandlerVideo, BuildMotionJpeg},
    {KM4FCodecPcm, KM4FHandlerSound, BuildPcm},
    {KM4FCodecEac3, KM4FHandlerSound, BuildEac3},
    {KM4FCodecMpeg1Video, KM4FHandlerVideo, BuildMpeg1Video},
    {KM4FCodecMpeg2Video, KM4FHandlerVideo, BuildMpeg2Video},
    {KM4FCodecDts, KM4FHandlerSound, BuildDts},
    {KM4FCodecAlac, KM4FHandlerSound, BuildAlac},
    {KM4FCodecHevc, KM4FHandlerVideo, BuildHevc},
    {KM4FCodecTimedText, KM4FHandlerText, BuildTimedText},
    {KM4FCodecAnySound, KM4FHandlerSound, BuildAnySound},
};

} // namespace

KM4FError AddTrackOfCodec(KM4FMovie* movie, const KM4FTrackParams* params, uint32_t* trackId)
{
    if (!movie || !params || !trackId)
        return KM4F_BadArgument;
    *trackId = 0;
    const auto row = std::ranges::find(kCodecs, params->codecId, &KM4FCodecRow::codecId);
    if (row == std::end(kCodecs))
        return KM4F_BadArgument;
    // The arguments after params are placeholders, which KM4F_CreateTrack replaces with the values
    // in params. A null result has lost its reason, so a track ID already in use is also reported
    // as KM4F_Missing.
    KM4FTrack* track = KM4F_CreateTrack(movie, movie->root.get(), row->handlerKind, params, 0, nullptr, nullptr, 0);
    if (!track)
        return KM4F_Missing;
    // The steps sit in a lambda so that each early return reaches the one cleanup below.
    const KM4FError result = WithoutExceptions([&]() -> KM4FError {
        // Sizes in a placement are 16.16 already and are copied without a shift. Sound without a
        // placement gets no size.
        if (const KM4FTrackHeader* placement = params->placement)
        {
            track->tkhd->matrix = placement->matrix;
            track->tkhd->width = placement->width;
            track->tkhd->height = placement->height;
            track->tkhd->layer = placement->layer;
        }
        else if (row->handlerKind != KM4FHandlerSound)
        {
            track->tkhd->width = params->width << 16;
            track->tkhd->height = params->height << 16;
        }
        // The entry holds the coded size in whole pixels, even where a placement shows the picture
        // at another size.
        if (KM4FVisualSampleEntry* entry = VisualEntry(track))
        {
            entry->width = static_cast<uint16_t>(params->width);
            entry->height = static_cast<uint16_t>(params->height);
            if (params->pixelAspect)
                Attach(entry->pasp, *params->pixelAspect);
            if (params->colours)
                Attach(entry->colr, *params->colours);
        }
        return row->build({*movie, track, *params});
    });
    if (result)
    {
        RemoveTrack(*movie, *movie->root, track);
        // KM4F_CreateTrack has already counted this track. With tracks 1 and 2 present it raised
        // the next ID to 4, and this brings it back to 3.
        SetNextTrackId(*movie, *movie->root);
        return result;
    }
    *trackId = track->tkhd->trackId;
    return KM4F_Ok;
}

uint32_t KM4F_AddTrack(KM4FMovie* movie, const KM4FTrackParams* params)
{
    uint32_t trackId = 0;
    // AddTrackOfCodec does not look at the mode, so code that calls it directly has to make sure
    // the movie is being written.
    if (!movie || (movie->mode != KM4FOpenCreate && movie->mode != KM4FOpenUpdate))
        return 0;
    return AddTrackOfCodec(movie, params, &trackId) ? 0 : trackId;
}
