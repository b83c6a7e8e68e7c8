// Headers of the movie, its tracks and their media; data references, edit lists and track references.
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"
#include "Mp4/KM4FTracks.h"

#include <algorithm>

namespace
{

// Pairs a four-character code in the file with the constant used in memory. KindOf and TypeOf
// search the same rows from either side.
struct NamedKind
{
    uint32_t type;
    uint32_t kind;
};

// The first row of a kind is the one that is written.
constexpr NamedKind kHandlers[] = {
    {FourCC("vide"), KM4FHandlerVideo},
    {FourCC("soun"), KM4FHandlerSound},
    {FourCC("hint"), KM4FHandlerHint},
    {FourCC("odsm"), KM4FHandlerObjectDescriptor},
    {FourCC("crsm"), KM4FHandlerClockReference},
    {FourCC("sdsm"), KM4FHandlerScene},
    {FourCC("m7sm"), KM4FHandlerMpeg7},
    {FourCC("ocsm"), KM4FHandlerContentInfo},
    {FourCC("ipsm"), KM4FHandlerIpmp},
    {FourCC("mjsm"), KM4FHandlerMpegJ},
    {FourCC("subp"), KM4FHandlerSubpicture},
    {FourCC("subt"), KM4FHandlerSubtitle},
    {FourCC("strx"), KM4FHandlerStreamingExtension},
    {FourCC("sbtl"), KM4FHandlerText},
    {FourCC("text"), KM4FHandlerText},
    {FourCC("auxv"), KM4FHandlerAuxiliary},
};
constexpr NamedKind kReferences[] = {
    {FourCC("hint"), KM4FReferenceHint},     {FourCC("cdsc"), KM4FReferenceDescription},
    {FourCC("dpnd"), KM4FReferenceDepends},  {FourCC("ipir"), KM4FReferenceIpi},
    {FourCC("mpod"), KM4FReferenceMpod},     {FourCC("sync"), KM4FReferenceSync},
    {FourCC("chap"), KM4FReferenceChapters},
};

// Gives 0 for a code without a row, so 0 must not be used as a kind in the tables. An unknown
// handler can be read this way, but has no code left to be written with.
uint32_t KindOf(std::span<const NamedKind> rows, uint32_t type)
{
    const auto row = std::ranges::find(rows, type, &NamedKind::type);
    return row == rows.end() ? 0 : row->kind;
}

// The first match decides: KM4FHandlerText gives sbtl, so a track that was read as text is written
// as sbtl. A result of 0 makes the writers fail with KM4F_Missing.
uint32_t TypeOf(std::span<const NamedKind> rows, uint32_t kind)
{
    const auto row = std::ranges::find(rows, kind, &NamedKind::kind);
    return row == rows.end() ? 0 : row->type;
}

bool IsShown(uint32_t handlerKind)
{
    return handlerKind == KM4FHandlerVideo || handlerKind == KM4FHandlerSound || handlerKind == KM4FHandlerSubpicture;
}

// Times and durations that outgrew 32 bits take the box to version 1; it never goes back.
template <class... Values> void FitVersion(KM4FFullBox& box, Values... values)
{
    // One value beyond the limit is enough. 4294967295 still fits version 0, while 4294967296
    // takes all times of the box to 64 bits.
    if (((values > UINT32_MAX) || ...))
        box.version = 1;
}

} // namespace

// One description serves both reading and writing, with Io::reading choosing at compile time. The
// order of the calls is the layout of the box, so moving a line changes the file format.
template <class Io> static void Fields(Io& io, KM4FMovieHeader& r)
{
    // Has to run before FullBox, which writes the version that the wide fields go by.
    if constexpr (!Io::reading)
        FitVersion(r, r.creationTime, r.modificationTime, r.duration);
    io.FullBox(r);
    io.Wide(r, r.creationTime);
    io.Wide(r, r.modificationTime);
    io.U32(r.timescale);
    io.Wide(r, r.duration);
    io.U32(r.rate);
    io.U16(r.volume);
    // Reserved bytes still have to be stepped over; without them the matrix would be read from the
    // wrong place.
    io.Zeros(10);
    for (uint32_t& cell : r.matrix)
        io.U32(cell);
    io.Zeros(24);
    io.U32(r.nextTrackId);
}

// Unlike in the movie and media headers, the id and four reserved bytes stand between the times
// and the duration.
template <class Io> static void Fields(Io& io, KM4FTrackHeader& r)
{
    if constexpr (!Io::reading)
        FitVersion(r, r.creationTime, r.modificationTime, r.duration);
    io.FullBox(r);
    io.Wide(r, r.creationTime);
    io.Wide(r, r.modificationTime);
    io.U32(r.trackId);
    io.Zeros(4);
    io.Wide(r, r.duration);
    io.Zeros(8);
    io.U16(r.layer);
    io.U16(r.alternateGroup);
    io.U16(r.volume);
    io.Zeros(2);
    for (uint32_t& cell : r.matrix)
        io.U32(cell);
    io.U32(r.width);
    io.U32(r.height);
}

template <class Io> static void Fields(Io& io, KM4FMediaHeader& r)
{
    if constexpr (!Io::reading)
        FitVersion(r, r.creationTime, r.modificationTime, r.duration);
    io.FullBox(r);
    io.Wide(r, r.creationTime);
    io.Wide(r, r.modificationTime);
    io.U32(r.timescale);
    io.Wide(r, r.duration);
    // The language shares its 16 bits with a pad bit, which is taken out here and not kept.
    uint8_t unused = 0;
    io.Language(unused, r.language);
    io.Zeros(2);
}

template <class Io> static void Fields(Io& io, KM4FVideoMediaHeader& r)
{
    io.FullBox(r);
    io.U16(r.graphicsMode);
    for (uint16_t& colour : r.opColor)
        io.U16(colour);
}

template <class Io> static void Fields(Io& io, KM4FSoundMediaHeader& r)
{
    io.FullBox(r);
    io.U16(r.balance);
    io.Zeros(2);
}

template <class Io> static void Fields(Io& io, KM4FHintMediaHeader& r)
{
    io.FullBox(r);
    io.U16(r.maxPduSize);
    io.U16(r.averagePduSize);
    io.U32(r.maxBitrate);
    io.U32(r.averageBitrate);
    io.Zeros(4);
}

template <class Io> static void Fields(Io& io, KM4FNullMediaHeader& r)
{
    io.FullBox(r);
}

// Reading and writing are separate because the name comes in two forms but is written in one,
// ending in a zero.
template <class Io> static void Fields(Io& io, KM4FHandler& r)
{
    io.FullBox(r);
    if constexpr (Io::reading)
    {
        uint32_t type = 0;
        io.U32(r.preDefined);
        io.U32(type);
        r.kind = KindOf(kHandlers, type);
        io.U32(r.manufacturer);
        io.Zeros(8);
        // The name may be missing altogether; then r.name stays unset and no name is written
        // later.
        if (!io.Good() || !io.Remaining())
            return;
        // The byte left out is the closing zero of a plain string or the count in front of a
        // counted one. With 10 bytes left, at most 9 belong to the name, even if the count says
        // 200.
        uint64_t length = io.Remaining() - 1;
        // QuickTime counts its strings; it shows by either word.
        if (r.manufacturer == FourCC("appl") || r.preDefined)
        {
            uint8_t counted = 0;
            io.U8(counted);
            length = std::min<uint64_t>(counted, length);
        }
        std::string name;
        io.Bytes(name, length);
        // Cuts the name at its first zero, as bytes behind it may be padding.
        name.resize(std::strlen(name.c_str()));
        r.name = std::move(name);
    }
    else
    {
        // A kind without a row, such as the 0 of an unknown handler, cannot be written.
        uint32_t type = TypeOf(kHandlers, r.kind);
        if (!type)
            io.Fail(KM4F_Missing);
        // The first word is written as 0, and the manufacturer falls within the 12 zeros after the
        // type. That matches the plain string below: with either word kept, reading would take the
        // name's first letter for a count.
        io.Zeros(4);
        io.U32(type);
        io.Zeros(12);
        if (r.name)
            io.Bytes(*r.name, r.name->size() + 1);
    }
}

// An empty list is refused on writing. The times are checked against different limits, since the
// media time is signed and may be -1 for an empty edit, which fits either version.
template <class Io> static void Fields(Io& io, KM4FEditList& r)
{
    if constexpr (!Io::reading)
    {
        if (r.entries.empty())
            io.Fail(KM4F_Missing);
        for (const KM4FEdit& edit : r.entries)
            if (edit.segmentDuration > UINT32_MAX || edit.mediaTime > INT32_MAX)
                r.version = 1;
    }
    io.FullBox(r);
    auto count = static_cast<uint32_t>(r.entries.size());
    io.U32(count);
    // Two times of 8 or 4 bytes each and two rates of 2 bytes: 20 or 12.
    const unsigned width = r.version == 1 ? 20 : 12;
    // The count from the file is held to what the box can contain: with 60 bytes left and a width
    // of 12, a count of 1000 becomes 5.
    if constexpr (Io::reading)
        count = static_cast<uint32_t>(std::min<uint64_t>(count, io.Remaining() / width));
    io.Entries(r.entries, count, width, [&r](auto& entry, KM4FEdit& edit) {
        entry.Wide(r, edit.segmentDuration);
        entry.Wide(r, edit.mediaTime);
        entry.U16(edit.rateInteger);
        entry.U16(edit.rateFraction);
    });
}

namespace
{

// The text in front of the first zero; what follows that zero stays in rest.
std::string CutText(std::string& rest)
{
    // Guarantees a zero to stop at. A text that lacks its own loses its last character: "abc"
    // gives "ab".
    if (!rest.empty())
        rest.back() = '\0';
    std::string text = rest.c_str();
    // Takes the zero away as well, so that the next call starts at the following text. An empty
    // rest stays empty.
    rest.erase(0, text.size() + 1);
    return text;
}

// Reads an entry by the type of its box. Any type other than the three named here leaves the kind
// as the new entry had it, and no text is read.
void ReadDataReference(KM4FMovie& movie, const KM4FBoxHeader& box, KM4FDataReference& entry)
{
    KM4FFieldReader io(movie, box.end);
    io.FullBox(entry);
    const bool isUrn = box.type == FourCC("urn ");
    if (box.type == FourCC("alis"))
        entry.kind = KM4FDataReferenceAlias;
    else if (isUrn)
        entry.kind = KM4FDataReferenceUrn;
    else if (box.type == FourCC("url "))
        entry.kind = KM4FDataReferenceUrl;
    // Flag 1 marks media in the same file, so such a url entry has no text. An urn entry is read
    // for text regardless of that flag.
    if (!isUrn && (entry.kind != KM4FDataReferenceUrl || entry.flags & 1))
        return;
    std::string text;
    io.Bytes(text, io.Remaining());
    if (text.empty())
        return;
    // An urn holds its name first and may have a location behind it, so the two cuts depend on
    // this order.
    if (isUrn)
        entry.name = CutText(text);
    if (!text.empty())
        entry.location = CutText(text);
}

// Size of an entry without its box header; it has to agree with what WriteDataReference writes.
// The flags take 4 bytes, so a url entry with flag 1 needs 4, and one with a location of 10
// characters needs 15.
uint64_t DataReferenceSize(const KM4FDataReference& entry)
{
    uint64_t size = 4;
    if (entry.kind == KM4FDataReferenceUrn)
        size += (entry.name ? entry.name->size() : 0) + 1;
    if (entry.location &&
        (entry.kind == KM4FDataReferenceUrn || (entry.kind == KM4FDataReferenceUrl && !(entry.flags & 1))))
        size += entry.location->size() + 1;
    return size;
}

// An alias can be read but not written. An urn must have a name, and a url needs a location unless
// flag 1 says that the media is in this file.
KM4FError WriteDataReference(KM4FMovie& movie, KM4FDataReference& entry)
{
    const bool isUrn = entry.kind == KM4FDataReferenceUrn;
    const bool selfContained = entry.flags & 1;
    if (!isUrn && entry.kind != KM4FDataReferenceUrl)
        return KM4F_Missing;
    if (isUrn ? !entry.name : !selfContained && !entry.location)
        return KM4F_Missing;
    return WriteBox(movie, isUrn ? FourCC("urn ") : FourCC("url "), nullptr, DataReferenceSize(entry), [&] {
        KM4FFieldWriter io(movie, {});
        io.FullBox(entry);
        if (isUrn)
            io.Bytes(*entry.name, entry.name->size() + 1);
        if (entry.location && (isUrn || !selfContained))
            io.Bytes(*entry.location, entry.location->size() + 1);
        return io.Result();
    });
}

KM4FError ParseDref(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    auto& dref = *static_cast<KM4FDataReferences*>(record);
    KM4FFieldReader io(movie, header.end);
    uint32_t count = 0;
    io.FullBox(dref);
    io.U32(count);
    if (!io.Good())
        return io.Result();
    KM4FBoxWalker entries(movie, header.end);
    // Stops at the count or at the end of the box, whichever comes first, so a count that is too
    // high adds no empty entries.
    for (KM4FBoxHeader box; count && entries.Next(box); --count)
        ReadDataReference(movie, box, dref.entries.emplace_back());
    return KM4F_Ok;
}

KM4FError WriteDref(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& dref = *static_cast<KM4FDataReferences*>(record);
    KM4FFieldWriter io(movie, place);
    auto count = static_cast<uint32_t>(dref.entries.size());
    io.FullBox(dref);
    io.U32(count);
    // After the first failure no further entries are written, and that error is the result.
    for (KM4FDataReference& entry : dref.entries)
        if (io.Good())
            io.Fail(WriteDataReference(movie, entry));
    return io.Result();
}

// Gives 0 for a list without entries. Otherwise 8 bytes for flags and count, and for each entry a
// box header of 8 and its content: one url entry with flag 1 makes 8 + 8 + 4 = 20.
uint64_t DrefSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    const auto& dref = *static_cast<KM4FDataReferences*>(record);
    uint64_t size = dref.entries.empty() ? 0 : 8;
    for (const KM4FDataReference& entry : dref.entries)
        size += 8 + DataReferenceSize(entry);
    return size;
}

// A track keeps one kind of reference: the first.
KM4FError ParseTref(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    auto& tref = *static_cast<KM4FTrackReference*>(record);
    KM4FBoxWalker references(movie, header.end);
    KM4FBoxHeader box;
    if (!references.Next(box))
        return KM4F_Ok;
    tref.kind = KindOf(kReferences, box.type);
    KM4FFieldReader io(movie, box.end);
    // A rest of fewer than four bytes is ignored: 10 bytes give two ids.
    io.Entries(tref.trackIds, io.Remaining() / 4, 4, [](auto& entry, uint32_t& id) { entry.U32(id); });
    return io.Result();
}

// Writes one child box whose type stands for the kind, with the ids as its content. A kind without
// a row ends in KM4F_Missing before anything is written.
KM4FError WriteTref(KM4FMovie& movie, const KM4FPlace&, void* record)
{
    auto& tref = *static_cast<KM4FTrackReference*>(record);
    const uint32_t type = TypeOf(kReferences, tref.kind);
    if (!type)
        return KM4F_Missing;
    return WriteBox(movie, type, nullptr, 4 * tref.trackIds.size(), [&] {
        KM4FFieldWriter io(movie, {});
        for (uint32_t& id : tref.trackIds)
            io.U32(id);
        return io.Result();
    });
}

// Counts the child's header and 4 bytes for each id, so three ids make 20. An unknown kind, read
// as 0, counts as nothing.
uint64_t TrefSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    const auto& tref = *static_cast<KM4FTrackReference*>(record);
    return tref.kind ? 8 + 4 * tref.trackIds.size() : 0;
}

template <class Record> void StampTimes(void* record)
{
    auto& box = *static_cast<Record*>(record);
    box.creationTime = box.modificationTime = CurrentTime1904();
}

} // namespace

constinit const KM4FBoxFunctions KM4FMvhdBox =
    KM4FDescribedBox<KM4FMovieHeader>::Functions(StampTimes<KM4FMovieHeader>);
constinit const KM4FBoxFunctions KM4FTkhdBox = KM4FDescribedBox<KM4FTrackHeader>::Functions([](void* record) {
    static_cast<KM4FTrackHeader*>(record)->flags = 7; // enabled, in movie, in preview
    StampTimes<KM4FTrackHeader>(record);
});
constinit const KM4FBoxFunctions KM4FMdhdBox =
    KM4FDescribedBox<KM4FMediaHeader>::Functions(StampTimes<KM4FMediaHeader>);
constinit const KM4FBoxFunctions KM4FHdlrBox = KM4FDescribedBox<KM4FHandler>::Functions();
// The file format asks for a flag of 1 in this header.
constinit const KM4FBoxFunctions KM4FVmhdBox = KM4FDescribedBox<KM4FVideoMediaHeader>::Functions(
    [](void* record) { static_cast<KM4FVideoMediaHeader*>(record)->flags = 1; });
constinit const KM4FBoxFunctions KM4FSmhdBox = KM4FDescribedBox<KM4FSoundMediaHeader>::Functions();
constinit const KM4FBoxFunctions KM4FHmhdBox = KM4FDescribedBox<KM4FHintMediaHeader>::Functions();
constinit const KM4FBoxFunctions KM4FNmhdBox = KM4FDescribedBox<KM4FNullMediaHeader>::Functions();
constinit const KM4FBoxFunctions KM4FElstBox = KM4FDescribedBox<KM4FEditList>::Functions();
// These two contain boxes of their own, so they have functions written by hand instead of a field
// description.
constinit const KM4FBoxFunctions KM4FDrefBox = {nullptr, ParseDref, WriteDref, DrefSize};
constinit const KM4FBoxFunctions KM4FTrefBox = {nullptr, ParseTref, WriteTref, TrefSize};

// A known handler decides alone. Only if its kind is 0 do the media headers count, where either
// the video or the sound header is enough.
bool MayBeShown(const KM4FTrack* track)
{
    const KM4FMediaInformation* minf = MediaInformation(track);
    return HandlerKind(track) ? IsShown(HandlerKind(track)) : minf && (minf->vmhd || minf->smhd);
}

// Gives the same answer from raw bytes, by searching for box names without parsing the boxes
// around them.
bool MayBeShown(std::span<const uint8_t> bytes)
{
    const auto find = [bytes](std::string_view type) {
        return std::span(std::search(bytes.begin(), bytes.end(), type.begin(), type.end()), bytes.end());
    };
    // 4 bytes of name, 4 of version and flags and 4 of the pre-defined word stand in front of the
    // type.
    constexpr size_t typeAt = 12; // of the handler, behind its box's name
    const auto handler = find("hdlr");
    // Without a complete handler nothing can be ruled out, so the answer is yes.
    if (handler.size() < typeAt + 4)
        return true;
    const uint32_t kind = KindOf(kHandlers, static_cast<uint32_t>(LoadBE(handler.data() + typeAt, 4)));
    return kind ? IsShown(kind) : !find("vmhd").empty() || !find("smhd").empty();
}

KM4FError SetHandlerName(KM4FTrack* track, const char* name)
{
    KM4FHandler* handler = Handler(track);
    if (!handler)
        return KM4F_Missing;
    if (!name)
        return KM4F_BadArgument;
    handler->name = name;
    return KM4F_Ok;
}

// The new entry is a url with flag 1, which needs no location and can be written as it is. The
// pointer leads into the list of the track's dref; null means that the track has no such box.
KM4FDataReference* AddDataReference(KM4FTrack* track)
{
    KM4FMediaInformation* minf = MediaInformation(track);
    if (!minf || !minf->dinf || !minf->dinf->dref)
        return nullptr;
    KM4FDataReference& entry = minf->dinf->dref->entries.emplace_back();
    entry.flags = 1;
    entry.kind = KM4FDataReferenceUrl;
    return &entry;
}

// The ids share the one kind of the tref, which SetTrackReferenceKind sets. Ids are not checked
// for duplicates.
KM4FError AddTrackReference(KM4FTrack* track, uint32_t trackId)
{
    if (!track || !track->tref)
        return KM4F_Missing;
    track->tref->trackIds.push_back(trackId);
    return KM4F_Ok;
}

KM4FError SetTrackReferenceKind(KM4FTrack* track, uint32_t kind)
{
    if (!track || !track->tref)
        return KM4F_Missing;
    track->tref->kind = kind;
    return KM4F_Ok;
}

KM4FError AppendEdit(KM4FTrack* track, uint64_t segmentDuration, int64_t mediaTime, int16_t rateInteger,
                     int16_t rateFraction)
{
    KM4FEditList* list = EditList(track);
    if (!list)
        return KM4F_Missing;
    list->entries.push_back({segmentDuration, mediaTime, rateInteger, rateFraction});
    return KM4F_Ok;
}

// Replaces any edits the track had, so the track must not be null. A delay becomes an empty edit
// with media time -1 in front: a delay of 500, media time 1024 and duration 9000 give {500, -1}
// and {9000, 1024}.
void ShowMedia(KM4FTrack* track, uint64_t delay, int64_t mediaTime, uint64_t duration)
{
    track->edts = std::make_unique<KM4FEdits>();
    track->edts->elst = std::make_unique<KM4FEditList>();
    if (delay)
        AppendEdit(track, delay, -1);
    AppendEdit(track, duration, mediaTime);
}

// Reads back the delay that ShowMedia puts in front. An empty edit further back is a gap and not a
// delay, so only the first entry is looked at.
uint64_t InitialDelay(const KM4FTrack* track)
{
    const KM4FEditList* list = EditList(track);
    return list && !list->entries.empty() && list->entries[0].mediaTime == -1 ? list->entries[0].segmentDuration : 0;
}

// Passes over empty edits; without an edit that shows media the result is 0, the start of the
// media.
uint64_t FirstMediaTime(const KM4FTrack* track)
{
    if (const KM4FEditList* list = EditList(track))
        for (const KM4FEdit& edit : list->entries)
            if (edit.mediaTime >= 0)
                return static_cast<uint64_t>(edit.mediaTime);
    return 0;
}

// Empty edits count too, so a delay is part of the total.
uint64_t TotalEditDuration(const KM4FTrack* track)
{
    uint64_t total = 0;
    if (const KM4FEditList* list = EditList(track))
        for (const KM4FEdit& edit : list->entries)
            total += edit.segmentDuration;
    return total;
}

// Lets the two setters below change the media edit in place while a delay in front of it keeps its
// values. Without such an edit it gives null, and the setters do nothing.
KM4FEdit* FirstMediaEdit(const KM4FTrack* track)
{
    if (KM4FEditList* list = EditList(track))
        for (KM4FEdit& edit : list->entries)
            if (edit.mediaTime != -1)
                return &edit;
    return nullptr;
}

void SetFirstEditDuration(KM4FTrack* track, uint64_t duration)
{
    if (KM4FEdit* edit = FirstMediaEdit(track))
        edit->segmentDuration = duration;
}

void SetFirstEditMediaTime(KM4FTrack* track, int64_t mediaTime)
{
    if (KM4FEdit* edit = FirstMediaEdit(track))
        edit->mediaTime = mediaTime;
}
