/*
 * Moves the PSP-specific boxes between a movie file and their records. Each Fields template
 * describes one layout for both directions: a reader fills the record, a writer emits it, and
 * Io::reading marks the few steps that differ. The profile box holds a counted list of child
 * boxes, so it has its own parse, write and size functions, which must agree on the layout. Counts
 * and entry sizes are taken from the vectors when writing, so callers only grow those through the
 * Add functions and fill in the entries.
 */
#include "Mp4/KM4FPsp.h"

#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

template <class Io> static void Fields(Io& io, KM4FPspAudioProfile& r)
{
    io.FullBox(r);
    // The order of this list is the order in the file.
    for (uint32_t* word : {&r.trackId, &r.codec, &r.codecWord, &r.flagWord, &r.averageBitrate, &r.maximumBitrate,
                           &r.sampleRate, &r.channelCount})
        io.U32(*word);
}

template <class Io> static void Fields(Io& io, KM4FPspVideoProfile& r)
{
    io.FullBox(r);
    for (uint32_t* word : {&r.trackId, &r.codec, &r.profileWord, &r.flagWord, &r.averageBitrate, &r.maximumBitrate,
                           &r.averageFrameRate, &r.maximumFrameRate, &r.frameSize, &r.pixelAspect})
        io.U32(*word);
}

template <class Io> static void Fields(Io& io, KM4FKdrmRecord& r)
{
    // A writer thus stores 1 whatever was read earlier, while a reader replaces it with the file's
    // value.
    r.version = 1;
    io.U32(r.version);
    io.Bytes(r.bytes);
}

template <class Io> static void Fields(Io& io, KM4FMtdf& r)
{
    auto count = static_cast<uint16_t>(r.entries.size());
    io.U16(count);
    for (uint32_t i = 0; i < count && io.Good(); ++i)
    {
        // The vector grows one entry at a time, so a count larger than the box can hold ends at
        // the first failed read.
        if constexpr (Io::reading)
            r.entries.emplace_back();
        KM4FMtdfEntry& entry = r.entries[i];
        uint8_t unused = 0;
        // The size counts itself (2), type (4), language (2) and encoding (2), then the text:
        // "abc" with its zero gives 14.
        auto size = static_cast<uint16_t>(entry.data.size() + 10);
        io.U16(size);
        // Allows 1 to 32 bytes of text in both directions, so an entry with empty data can't be
        // written. The lower bound also keeps back() below valid.
        if (size < 11 || size > 42)
            return io.Fail(KM4F_Malformed);
        io.U32(entry.type);
        io.Language(unused, entry.language);
        io.U16(entry.encoding);
        io.Bytes(entry.data, size - 10u);
        // Ends the text even if the file didn't, at the cost of its last byte.
        if constexpr (Io::reading)
            if (io.Good())
                entry.data.back() = 0;
    }
}

template <class Io> static void Fields(Io& io, KM4FMtdt& r)
{
    auto count = static_cast<uint16_t>(r.entries.size());
    io.U16(count);
    for (uint32_t i = 0; i < count && io.Good(); ++i)
    {
        if constexpr (Io::reading)
            r.entries.emplace_back();
        KM4FMtdtEntry& entry = r.entries[i];
        auto size = static_cast<uint16_t>(entry.data.size() + 10);
        io.U16(size);
        // When writing, this is reached only if the 16-bit sum wrapped: 65526 bytes of data give
        // 0.
        if (size < 10)
            return io.Fail(Io::reading ? KM4F_Malformed : KM4F_Missing);
        io.U32(entry.type);
        io.Language(entry.languageFlag, entry.language);
        io.U16(entry.encoding);
        io.Bytes(entry.data, size - 10u);
    }
}

namespace
{

// Sizes of whole boxes inside the profile box.
constexpr uint32_t kFileProfileSize = 20;
// 8 bytes of box header, 4 of version and flags, then ten words; the audio box has eight, hence
// 44. A field added to Fields must be added here too.
constexpr uint32_t kVideoProfileSize = 52;
constexpr uint32_t kAudioProfileSize = 44;

KM4FError ParseProfile(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    auto& profile = *static_cast<KM4FPspProfile*>(record);
    movie.flags |= KM4FMoviePsp;
    KM4FFieldReader io(movie, header.end);
    uint32_t count = 0;
    io.FullBox(profile);
    io.U32(count);
    KM4F_TRY(io.Result());
    KM4FBoxWalker children(movie, header.end);
    KM4FBoxHeader box;
    // The count includes the file profile, which must come first, so 0 is malformed.
    if (!count || !children.Next(box) || box.type != FourCC("FPRF"))
        return KM4F_Malformed;
    KM4FFieldReader file(movie, box.end);
    file.FullBox(profile.fileProfile);
    file.U32(profile.fileWord1);
    file.U32(profile.fileWord2);
    KM4F_TRY(file.Result());
    // A count of 3 allows two more boxes. Running out of children early is no error, and boxes of
    // other types are passed over.
    while (--count && children.Next(box))
    {
        KM4FFieldReader entry(movie, box.end);
        if (box.type == FourCC("APRF"))
            Fields(entry, profile.audio.emplace_back());
        else if (box.type == FourCC("VPRF"))
            Fields(entry, profile.video.emplace_back());
        KM4F_TRY(entry.Result());
    }
    return KM4F_Ok;
}

KM4FError WriteProfile(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& profile = *static_cast<KM4FPspProfile*>(record);
    KM4FFieldWriter io(movie, place);
    auto count = static_cast<uint32_t>(profile.video.size() + profile.audio.size() + 1);
    io.FullBox(profile);
    io.U32(count);
    KM4F_TRY(io.Result());
    KM4F_TRY(WriteBox(movie, FourCC("FPRF"), nullptr, kFileProfileSize - 8, [&] {
        KM4FFieldWriter file(movie, place);
        file.FullBox(profile.fileProfile);
        file.U32(profile.fileWord1);
        file.U32(profile.fileWord2);
        return file.Result();
    }));
    const auto write = [&](uint32_t type, uint32_t size, auto& entries) -> KM4FError {
        for (auto& entry : entries)
            KM4F_TRY(WriteBox(movie, type, nullptr, size - 8, [&] {
                KM4FFieldWriter fields(movie, place);
                Fields(fields, entry);
                return fields.Result();
            }));
        return KM4F_Ok;
    };
    KM4F_TRY(write(FourCC("VPRF"), kVideoProfileSize, profile.video));
    return write(FourCC("APRF"), kAudioProfileSize, profile.audio);
}

uint64_t ProfileSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    const auto& profile = *static_cast<KM4FPspProfile*>(record);
    // The leading 8 is version, flags and count; the profile box's own header is left out, though
    // the children's are included.
    return 8 + kFileProfileSize + kVideoProfileSize * profile.video.size() + kAudioProfileSize * profile.audio.size();
}

} // namespace

constinit const KM4FBoxFunctions KM4FProfBox = {nullptr, ParseProfile, WriteProfile, ProfileSize};
constinit const KM4FBoxFunctions KM4FTrackUsmtBox = KM4FContainerBox<KM4FTrackUsmtChildren>::Functions();
constinit const KM4FBoxFunctions KM4FMovieUsmtBox =
    KM4FContainerBox<KM4FMovieUsmtChildren>::Functions().WrittenByParent();
constinit const KM4FBoxFunctions KM4FMtdfBox = KM4FDescribedBox<KM4FMtdf>::Functions();
constinit const KM4FBoxFunctions KM4FMtdtBox = KM4FDescribedBox<KM4FMtdt>::Functions();
constinit const KM4FBoxFunctions KM4FKdrmBox = KM4FDescribedBox<KM4FKdrmRecord>::Functions();

KM4FPspAudioProfile* AddProfileAudioEntry(KM4FPspProfile* profile)
{
    // The pointer is good only until the next entry is added, which may move the vector's storage.
    return profile ? &profile->audio.emplace_back() : nullptr;
}

KM4FPspVideoProfile* AddProfileVideoEntry(KM4FPspProfile* profile)
{
    return profile ? &profile->video.emplace_back() : nullptr;
}

KM4FMtdtEntry* AddMtdtEntry(KM4FMtdt* list)
{
    return list ? &list->entries.emplace_back() : nullptr;
}

KM4FError SetMtdtEntryData(KM4FMtdtEntry* entry, const uint8_t* bytes, uint32_t length)
{
    // At most 65525 bytes, so that the size with its 10 bytes of fields still fits 16 bits. A
    // length of 0 is accepted, but not with null bytes.
    if (!entry || !bytes || length > UINT16_MAX - 10)
        return KM4F_BadArgument;
    entry->data.assign(bytes, bytes + length);
    return KM4F_Ok;
}
