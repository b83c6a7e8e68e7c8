/*
 * Decides how a track of the source is carried over. FindCodec walks a table of codecs; a row is
 * taken when its role, code and object type suit the track and its fill function finds what the
 * codec needs in the sample entry. Sound that no row takes falls back to one general row, while
 * pictures then get none. The other functions tell where copying may begin, whether one sample
 * description is enough and which stretch of the media an edit list shows. They keep no state, and
 * ForgetPriming alone changes the track.
 */
#include "Mp4/KM4FCopiedTracks.h"

#include "Mp4/KM4FBitReader.h"

#include <algorithm>

namespace
{

// The params get a pointer into the descriptor's own bytes, not a copy, so the track has to
// outlive them.
bool FillDecoderInfo(const KM4FTrack* source, KM4FTrackParams& params)
{
    const KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(source);
    if (!descriptor || descriptor->decoderInfo.empty())
        return false;
    params.decoderInfo = descriptor->decoderInfo.data();
    params.decoderInfoLength = static_cast<uint32_t>(descriptor->decoderInfo.size());
    params.profileAndLevel = 15;
    return true;
}

// Without a palette the player has one.
bool FillSubpicture(const KM4FTrack* source, KM4FTrackParams& params)
{
    FillDecoderInfo(source, params);
    return true;
}

bool FillAnySound(const KM4FTrack* source, KM4FTrackParams& params)
{
    params.soundSource = source;
    return true;
}

bool FillNothing(const KM4FTrack*, KM4FTrackParams&)
{
    return true;
}

// AudioEntry is used without a check: FindCodec runs a fill only after Fits has found the role,
// and the audio role means that there is such an entry. The same goes for the visual entries
// below.
bool FillPcm(const KM4FTrack* source, KM4FTrackParams& params)
{
    params.sampleSize = AudioEntry(source)->sampleSize;
    return SampleTable(source)->packet.frames && (params.sampleSize == 8 || params.sampleSize == 16);
}

bool FillAvc(const KM4FTrack* source, KM4FTrackParams& params)
{
    const KM4FAvcConfig* avcC = VisualEntry(source)->avcC.get();
    if (!avcC)
        return false;
    params.lengthSizeMinusOne = avcC->lengthSizeMinusOne;
    params.spsCount = avcC->spsCount;
    params.sps = avcC->Sps().data();
    params.spsLength = avcC->spsLength;
    params.ppsCount = avcC->ppsCount;
    params.pps = avcC->Pps().data();
    params.ppsLength = static_cast<uint32_t>(avcC->Pps().size());
    return true;
}

bool FillVc1(const KM4FTrack* source, KM4FTrackParams& params)
{
    params.vc1 = VisualEntry(source)->dvc1.get();
    return params.vc1 != nullptr;
}

bool FillH263(const KM4FTrack* source, KM4FTrackParams& params)
{
    const KM4FH263Config* d263 = VisualEntry(source)->d263.get();
    params.h263 = d263 ? *d263 : KM4FH263Config{};
    return d263 != nullptr;
}

template <int Variant> bool FillMotionJpeg(const KM4FTrack* source, KM4FTrackParams& params)
{
    params.variant = Variant;
    if (const KM4FFieldInfo* fiel = VisualEntry(source)->fiel.get())
    {
        params.interlaced = fiel->fieldCount == 2;
        // Ordering 1 sets both flags, 14 only the first, 9 only the second, any other value
        // neither. Without the box none of the three fields is touched.
        params.flagA = fiel->fieldOrdering == 1 || fiel->fieldOrdering == 14;
        params.flagB = fiel->fieldOrdering == 1 || fiel->fieldOrdering == 9;
    }
    return true;
}

// Mode 2 takes two values from dawp, the other modes the whole damr record. The wrong one of the
// two boxes doesn't count.
template <int Mode> bool FillAmr(const KM4FTrack* source, KM4FTrackParams& params)
{
    const KM4FAudioSampleEntry& entry = *AudioEntry(source);
    params.variant = Mode;
    if (Mode == 2 && entry.dawp)
    {
        params.amr.vendor = entry.dawp->vendor;
        params.amr.decoderVersion = entry.dawp->decoderVersion;
    }
    else if (Mode != 2 && entry.damr)
        params.amr = *entry.damr;
    return Mode == 2 ? entry.dawp != nullptr : entry.damr != nullptr;
}

bool FillAc3(const KM4FTrack* source, KM4FTrackParams& params)
{
    const KM4FAc3Config* dac3 = AudioEntry(source)->dac3.get();
    params.ac3 = dac3 ? *dac3 : KM4FAc3Config{};
    return dac3 != nullptr;
}

bool FillSyncframeAc3(const KM4FTrack*, KM4FTrackParams& params)
{
    params.variant = 1; // the record itself was read from the first sample
    return true;
}

bool FillEac3(const KM4FTrack* source, KM4FTrackParams& params)
{
    params.eac3 = AudioEntry(source)->dec3.get();
    return params.eac3 != nullptr;
}

// Rows that share a code are told apart by the object type, as mp4a with 64 and with 107. The last
// row has no code and so takes any track of the subpicture role.
constexpr KM4FCopiedCodec kCopied[] = {
    {FourCC("mp4v"), 32, KM4FCopiedRole::Video, KM4FCodecMpeg4Visual, FillDecoderInfo},
    {FourCC("mp4a"), 64, KM4FCopiedRole::Audio, KM4FCodecMpeg4Audio, FillDecoderInfo},
    {FourCC("mp4a"), 107, KM4FCopiedRole::Audio, KM4FCodecMpegAudio, FillNothing},
    {FourCC("twos"), 0, KM4FCopiedRole::Audio, KM4FCodecPcm, FillPcm},
    {FourCC("avc1"), 0, KM4FCopiedRole::Video, KM4FCodecAvc, FillAvc},
    {FourCC("vc-1"), 0, KM4FCopiedRole::Video, KM4FCodecVc1, FillVc1},
    {FourCC("jpeg"), 0, KM4FCopiedRole::Video, KM4FCodecMotionJpeg, FillMotionJpeg<0>},
    {FourCC("mjpa"), 0, KM4FCopiedRole::Video, KM4FCodecMotionJpeg, FillMotionJpeg<1>},
    {FourCC("mjpb"), 0, KM4FCopiedRole::Video, KM4FCodecMotionJpeg, FillMotionJpeg<2>},
    {FourCC("samr"), 0, KM4FCopiedRole::Audio, KM4FCodecAmr, FillAmr<0>},
    {FourCC("sawb"), 0, KM4FCopiedRole::Audio, KM4FCodecAmr, FillAmr<1>},
    {FourCC("sawp"), 0, KM4FCopiedRole::Audio, KM4FCodecAmr, FillAmr<2>},
    {FourCC("ac-3"), 0, KM4FCopiedRole::Audio, KM4FCodecAc3, FillAc3},
    {FourCC("sac3"), 0, KM4FCopiedRole::Audio, KM4FCodecAc3, FillSyncframeAc3},
    {FourCC("ec-3"), 0, KM4FCopiedRole::Audio, KM4FCodecEac3, FillEac3},
    {FourCC("s263"), 0, KM4FCopiedRole::Video, KM4FCodecH263, FillH263},
    {0, 0, KM4FCopiedRole::Subpicture, KM4FCodecSubpicture, FillSubpicture},
};

constexpr KM4FCopiedCodec kAnySound = {0, 0, KM4FCopiedRole::Audio, KM4FCodecAnySound, FillAnySound};
// What encrypted sound needs stands outside of its entry.
constexpr uint32_t kEncryptedSound[] = {FourCC("enca"), FourCC("drms")};
// Sound that can't start at every sample.
constexpr uint32_t kSoundWithMarks[] = {FourCC("mlpa"), FourCC("ac-4"), FourCC("mha1"),
                                        FourCC("mha2"), FourCC("mhm1"), FourCC("mhm2")};

// Told by the kind of the entries: their codes alone may be those of another kind.
std::optional<KM4FCopiedRole> FindRole(const KM4FTrackInfo& info)
{
    if (VisualEntry(info.track) && info.handlerKind != KM4FHandlerAuxiliary)
        return KM4FCopiedRole::Video;
    if (AudioEntry(info.track))
        return KM4FCopiedRole::Audio;
    if (info.handlerKind == KM4FHandlerSubpicture)
        return KM4FCopiedRole::Subpicture;
    return std::nullopt;
}

// A track without a role equals no row's role and so fits nothing.
bool Fits(const KM4FCopiedCodec& codec, const KM4FTrackInfo& info)
{
    return codec.role == FindRole(info) && (!codec.fourcc || codec.fourcc == info.fourcc);
}

// What a decoder is set up with, as a view into the entry. The first source found wins; sound
// without a descriptor gives all the bytes of its entry. Entries with none of these give an empty
// span and so compare as equal.
std::span<const uint8_t> DecoderSetup(const KM4FTrack* track, uint32_t entryIndex)
{
    if (const KM4FVisualSampleEntry* entry = VisualEntry(track, entryIndex); entry && entry->avcC)
        return entry->avcC->parameterSets;
    if (const KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(track, entryIndex))
        return descriptor->decoderInfo;
    if (const KM4FAudioSampleEntry* entry = AudioEntry(track, entryIndex))
        return entry->bytes;
    return {};
}

} // namespace

KM4FAc3Config Ac3FromSyncframe(std::span<const uint8_t> frame)
{
    // Eight bytes are enough: the longest path, acmod 7, reads 32 + 8 + 8 + 3 + 4 + 1 = 56 bits.
    KM4FHeaderBits header(frame.data(), static_cast<uint32_t>(std::min<size_t>(frame.size(), 8)), false);
    const auto bits = [&header](uint32_t count) { return static_cast<uint8_t>(header.Bits(count)); };
    KM4FAc3Config config;
    header.Bits(32); // syncword, crc1
    config.fscod = bits(2);
    // Two neighbouring size codes share a bit rate: 28 and 29 both give 14.
    config.bitRateCode = bits(6) / 2;
    config.bsid = bits(5);
    config.bsmod = bits(3);
    config.acmod = bits(3);
    // These fields exist for some channel layouts only and have to be skipped, or lfeon would be
    // read from the wrong bit: acmod 7 skips four bits, 2 skips two and 1 none.
    if (config.acmod & 1 && config.acmod != 1)
        bits(2); // cmixlev
    if (config.acmod & 4)
        bits(2); // surmixlev
    if (config.acmod == 2)
        bits(2); // dsurmod
    config.lfeon = bits(1);
    return config;
}

bool IsCopied(const KM4FTrackInfo& info)
{
    if (FindRole(info) == KM4FCopiedRole::Audio)
        return std::ranges::find(kEncryptedSound, info.fourcc) == std::end(kEncryptedSound);
    // Role and code decide here and no fill is run: avc1 without its avcC passes, though FindCodec
    // then returns null for it.
    return std::ranges::any_of(kCopied, [&](const KM4FCopiedCodec& codec) { return Fits(codec, info); });
}

// The params are a trial, dropped after each row; a caller that wants them has to run the fill of
// the returned row again. A row whose fill fails doesn't end the search. The result points to
// static data. Encrypted sound would get kAnySound, so IsCopied has to be asked as well.
const KM4FCopiedCodec* FindCodec(const KM4FTrackInfo& info)
{
    for (const KM4FCopiedCodec& row : kCopied)
        if (KM4FTrackParams params;
            Fits(row, info) && (!row.objectType || row.objectType == info.objectType) && row.fill(info.track, params))
            return &row;
    return FindRole(info) == KM4FCopiedRole::Audio ? &kAnySound : nullptr;
}

bool StartsAtAnySample(const KM4FTrackInfo& info)
{
    if (FindRole(info) != KM4FCopiedRole::Audio ||
        std::ranges::find(kSoundWithMarks, info.fourcc) != std::end(kSoundWithMarks))
        return false;
    const KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(info.track);
    if (!descriptor || descriptor->decoderInfo.size() < 2)
        return true;
    constexpr uint32_t usac = 0x7CA; // 31, and 10 of those behind it
    // The shift keeps the top 11 bits: the bytes F9 40 give 0x7CA and so can't start anywhere, 12
    // 10 give 0x90 and can.
    return (descriptor->decoderInfo[0] << 8 | descriptor->decoderInfo[1]) >> 5 != usac;
}

bool NeedsSampleBefore(const KM4FTrackInfo& info)
{
    constexpr uint32_t vorbis = 0xDD;
    return FindRole(info) == KM4FCopiedRole::Audio && info.objectType == vorbis;
}

bool NeedsSeveralDescriptions(const KM4FTrack* track)
{
    const KM4FSampleToChunkTable* stsc = SampleTable(track)->stsc.get();
    return stsc && std::ranges::any_of(stsc->entries, [track](const KM4FChunkRun& run) {
               // The table counts from 1. Runs with the first description, or with one that has no
               // entry, don't matter, and another entry counts only if its setup differs from the
               // first one's.
               const uint32_t index = run.sampleDescriptionIndex - 1;
               return index && AnyEntry(track, index) &&
                      !std::ranges::equal(DecoderSetup(track, index), DecoderSetup(track, 0));
           });
}

// Works on the entry's bytes in place. DecoderSetup compares those same bytes, so
// NeedsSeveralDescriptions may answer differently afterwards.
void ForgetPriming(KM4FTrack* track)
{
    constexpr std::string_view box = "dOps";
    constexpr ptrdiff_t priming = 6; // behind the type, the version and the number of channels
    KM4FAudioSampleEntry* entry = AudioEntry(track);
    if (!entry || entry->fourcc != FourCC("Opus"))
        return;
    const auto found = std::search(entry->bytes.begin(), entry->bytes.end(), box.begin(), box.end());
    // When the box isn't found, found is the end and the distance 0, so this one check covers a
    // missing box as well as one cut off before its two bytes.
    if (entry->bytes.end() - found >= priming + 2)
        std::fill_n(found + priming, 2, uint8_t{0});
}

std::optional<KM4FStretch> FindShownStretch(const KM4FTrack* track)
{
    KM4FStretch shown;
    const KM4FEditList* edits = EditList(track);
    if (!edits)
        return shown;
    const uint64_t movieTimescale = track->moov->mvhd->timescale;
    bool isShowing = false;
    uint64_t gap = 0;
    // Empty edits before the first shown one add up to the delay, later ones to the gap. A gap
    // matters only when another edit with a duration follows, so empty edits at the end change
    // nothing.
    for (const KM4FEdit& edit : edits->entries)
        if (edit.mediaTime < 0)
            (isShowing ? gap : shown.delay) += edit.segmentDuration;
        else if (!isShowing)
        {
            isShowing = true;
            shown.mediaTime = static_cast<uint64_t>(edit.mediaTime);
            shown.duration = edit.segmentDuration;
        }
        else if (edit.segmentDuration)
        {
            // Each time is rounded to the movie's clock.
            const uint64_t end = Rescale(shown.duration, movieTimescale, MediaHeader(track)->timescale);
            // The tolerance in media ticks: with timescales of 600 and 48000 it is 160 + 1. After
            // a first edit from 0 that lasts 600 and so ends at 48000, the next may start from
            // 47839 to 48161.
            const uint64_t tick = Rescale(2, movieTimescale, MediaHeader(track)->timescale) + 1;
            const auto next = static_cast<uint64_t>(edit.mediaTime);
            if (gap || next + tick < shown.mediaTime + end || next > shown.mediaTime + end + tick)
                return std::nullopt;
            shown.duration += edit.segmentDuration;
        }
    return shown;
}
