/*
 * Ties box types to the records that hold them, and reads, sizes and writes whole levels of the
 * box tree from those tables. Each KM4FChildList pairs a function that finds the parent record
 * with rows giving type, identifier, slot and box functions. ParseChildren walks the boxes of a
 * parent, creates the record of each known one and calls its parse function; RecordsSize predicts
 * sizes, and WriteRecords writes in row order through BeginBox and EndBox, which corrects a
 * prediction that was off. Positions and errors live in the movie's stream, so the order of reads,
 * writes and seeks matters throughout. Headers of RIFF chunks are handled here as well.
 */
#include "Mp4/KM4FBoxes.h"

#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"
#include "Mp4/KM4FTracks.h"

#include <algorithm>

namespace
{

// Bound to their child lists at compile time. The lists are defined further down, which works
// because the header declares them extern.
constexpr KM4FBoxFunctions kEdtsBox = KM4FContainerBox<KM4FEdtsChildren>::Functions();
constexpr KM4FBoxFunctions kMdiaBox = KM4FContainerBox<KM4FMdiaChildren>::Functions();
constexpr KM4FBoxFunctions kMinfBox = KM4FContainerBox<KM4FMinfChildren>::Functions();
constexpr KM4FBoxFunctions kDinfBox = KM4FContainerBox<KM4FDinfChildren>::Functions();

// All three slot functions are null. Code that goes through a slot tests get first; CreateRecord
// does not, so its callers must.
constexpr KM4FSlot kNoRecord;

// The order of the rows is the order in which boxes are written.
constexpr KM4FBoxDescriptor kFileRows[] = {
    {FourCC("ftyp"), KM4FBox_ftyp, SlotOf<&KM4FRoot::ftyp>(), &KM4FFtypBox},
    {FourCC("uuid"), KM4FBox_PROF, SlotOf<&KM4FRoot::prof>(), &KM4FProfBox, KM4FProfUuid},
    {FourCC("moov"), KM4FBox_moov, SlotOf<&KM4FRoot::moov>(), &KM4FMoovBox},
    {FourCC("mdat"), KM4FBox_mdat, kNoRecord, &KM4FMdatBox},
    {FourCC("moof"), KM4FBox_moof, kNoRecord, &KM4FMoofBox},
};
// The slots cast the parent from void* to the class named in SlotOf, so rows of one table must
// share one owner, and the parent function of the list must return just that type. A uuid row
// matches only if its 16 bytes match as well.
constexpr KM4FBoxDescriptor kMoovRows[] = {
    {FourCC("mvhd"), KM4FBox_mvhd, SlotOf<&KM4FMoov::mvhd>(), &KM4FMvhdBox},
    {FourCC("iods"), KM4FBox_iods, SlotOf<&KM4FMoov::iods>(), &KM4FIodsBox},
    {FourCC("cmov"), KM4FBox_cmov, kNoRecord, &KM4FCmovBox},
    {FourCC("mvex"), KM4FBox_mvex, SlotOf<&KM4FMoov::mvex>(), &KM4FMvexBox},
    {FourCC("udta"), KM4FBox_udta, SlotOf<&KM4FMoov::udta>(), &KM4FUdtaBox},
    {FourCC("uuid"), KM4FBox_USMT, SlotOf<&KM4FMoov::usmt>(), &KM4FMovieUsmtBox, KM4FUsmtUuid},
    {FourCC("meta"), KM4FBox_meta, SlotOf<&KM4FMoov::meta>(), &KM4FQuickTimeMetaBox},
};
constexpr KM4FBoxDescriptor kTrakRows[] = {
    {FourCC("tkhd"), KM4FBox_tkhd, SlotOf<&KM4FTrack::tkhd>(), &KM4FTkhdBox},
    {FourCC("tref"), KM4FBox_tref, SlotOf<&KM4FTrack::tref>(), &KM4FTrefBox},
    {FourCC("edts"), KM4FBox_edts, SlotOf<&KM4FTrack::edts>(), &kEdtsBox},
    {FourCC("mdia"), KM4FBox_mdia, SlotOf<&KM4FTrack::mdia>(), &kMdiaBox},
    {FourCC("uuid"), KM4FBox_USMT, SlotOf<&KM4FTrack::usmt>(), &KM4FTrackUsmtBox, KM4FUsmtUuid},
};
constexpr KM4FBoxDescriptor kEdtsRows[] = {
    {FourCC("elst"), KM4FBox_elst, SlotOf<&KM4FEdits::elst>(), &KM4FElstBox},
};
constexpr KM4FBoxDescriptor kMdiaRows[] = {
    {FourCC("mdhd"), KM4FBox_mdhd, SlotOf<&KM4FMedia::mdhd>(), &KM4FMdhdBox},
    {FourCC("hdlr"), KM4FBox_hdlr, SlotOf<&KM4FMedia::hdlr>(), &KM4FHdlrBox},
    {FourCC("minf"), KM4FBox_minf, SlotOf<&KM4FMedia::minf>(), &kMinfBox},
};
constexpr KM4FBoxDescriptor kMinfRows[] = {
    {FourCC("vmhd"), KM4FBox_vmhd, SlotOf<&KM4FMediaInformation::vmhd>(), &KM4FVmhdBox},
    {FourCC("smhd"), KM4FBox_smhd, SlotOf<&KM4FMediaInformation::smhd>(), &KM4FSmhdBox},
    {FourCC("hmhd"), KM4FBox_hmhd, SlotOf<&KM4FMediaInformation::hmhd>(), &KM4FHmhdBox},
    {FourCC("nmhd"), KM4FBox_nmhd, SlotOf<&KM4FMediaInformation::nmhd>(), &KM4FNmhdBox},
    {FourCC("dinf"), KM4FBox_dinf, SlotOf<&KM4FMediaInformation::dinf>(), &kDinfBox},
    {FourCC("stbl"), KM4FBox_stbl, SlotOf<&KM4FMediaInformation::stbl>(), &KM4FStblBox},
};
constexpr KM4FBoxDescriptor kDinfRows[] = {
    {FourCC("dref"), KM4FBox_dref, SlotOf<&KM4FDataInformation::dref>(), &KM4FDrefBox},
};
// stsz and stz2 share one slot, and so do stco and co64. On reading, whichever of a pair comes
// first fills it and the other is passed over. On writing, both rows find the same record, and a
// row is left out only when its write function is null.
constexpr KM4FBoxDescriptor kStblRows[] = {
    {FourCC("stsd"), KM4FBox_stsd, SlotOf<&KM4FSampleTable::stsd>(), &KM4FStsdBox},
    {FourCC("stts"), KM4FBox_stts, SlotOf<&KM4FSampleTable::stts>(), &KM4FSttsBox},
    {FourCC("ctts"), KM4FBox_ctts, SlotOf<&KM4FSampleTable::ctts>(), &KM4FCttsBox},
    {FourCC("stsc"), KM4FBox_stsc, SlotOf<&KM4FSampleTable::stsc>(), &KM4FStscBox},
    {FourCC("stsz"), KM4FBox_stsz, SlotOf<&KM4FSampleTable::stsz>(), &KM4FStszBox},
    {FourCC("stz2"), KM4FBox_stz2, SlotOf<&KM4FSampleTable::stsz>(), &KM4FStz2Box},
    {FourCC("stco"), KM4FBox_stco, SlotOf<&KM4FSampleTable::stco>(), &KM4FStcoBox},
    {FourCC("co64"), KM4FBox_co64, SlotOf<&KM4FSampleTable::stco>(), &KM4FCo64Box},
    {FourCC("stss"), KM4FBox_stss, SlotOf<&KM4FSampleTable::stss>(), &KM4FStssBox},
};
constexpr KM4FBoxDescriptor kUdtaRows[] = {
    {FourCC("chpl"), KM4FBox_chpl, SlotOf<&KM4FUserData::chpl>(), &KM4FChplBox},
    {FourCC("tags"), KM4FBox_tags, kNoRecord, &KM4FTagsBox},
    {FourCC("meta"), KM4FBox_meta, SlotOf<&KM4FUserData::meta>(), &KM4FItunesMetaBox},
    {FourCC("kdrm"), KM4FBox_kdrm, SlotOf<&KM4FUserData::kdrm>(), &KM4FKdrmBox},
};
// Serves the track list and the movie list alike, as both hold their metadata in the same kind of
// record.
constexpr KM4FBoxDescriptor kUsmtRows[] = {
    {FourCC("MTDF"), KM4FBox_MTDF, SlotOf<&KM4FPspMetadata::mtdf>(), &KM4FMtdfBox},
    {FourCC("MTDT"), KM4FBox_MTDT, SlotOf<&KM4FPspMetadata::mtdt>(), &KM4FMtdtBox},
};

// Points into the constant tables, so the result stays valid for good; null when the list has no
// such row.
const KM4FBoxDescriptor* FindRow(const KM4FChildList& list, uint32_t id)
{
    const auto row = std::ranges::find(list.rows, id, &KM4FBoxDescriptor::id);
    return row == list.rows.end() ? nullptr : &*row;
}

// The record with an identifier below one of the lists.
void* FindRecord(std::initializer_list<const KM4FChildList*> lists, KM4FRoot* root, KM4FTrack* track, uint32_t id)
{
    // The first list with a fitting row that has a slot decides, even when the record is absent,
    // so the order of the lists counts. KM4FBox_meta has a row in moov and one in udta: with moov
    // listed first, its record is the answer.
    for (const KM4FChildList* list : lists)
        if (const KM4FBoxDescriptor* row = FindRow(*list, id); row && row->slot.get)
        {
            void* parent = list->parent(root, track);
            return parent ? row->slot.get(parent) : nullptr;
        }
    return nullptr;
}

} // namespace

// constinit guarantees that the lists are ready before any code runs, whatever the order of static
// initialisation. The parent functions look the record up at each call, since records come and go
// while a movie is read or edited.
constinit const KM4FChildList KM4FFileChildren = {[](KM4FRoot* root, KM4FTrack*) -> void* { return root; }, kFileRows};
constinit const KM4FChildList KM4FMoovChildren = {
    [](KM4FRoot* root, KM4FTrack*) -> void* { return root ? root->moov.get() : nullptr; }, kMoovRows};
constinit const KM4FChildList KM4FTrakChildren = {[](KM4FRoot*, KM4FTrack* track) -> void* { return track; },
                                                  kTrakRows};
constinit const KM4FChildList KM4FEdtsChildren = {
    [](KM4FRoot*, KM4FTrack* track) -> void* { return track ? track->edts.get() : nullptr; }, kEdtsRows};
constinit const KM4FChildList KM4FMdiaChildren = {
    [](KM4FRoot*, KM4FTrack* track) -> void* { return track ? track->mdia.get() : nullptr; }, kMdiaRows};
constinit const KM4FChildList KM4FMinfChildren = {
    [](KM4FRoot*, KM4FTrack* track) -> void* { return MediaInformation(track); }, kMinfRows};
constinit const KM4FChildList KM4FDinfChildren = {[](KM4FRoot*, KM4FTrack* track) -> void* {
                                                      const auto* minf = MediaInformation(track);
                                                      return minf ? minf->dinf.get() : nullptr;
                                                  },
                                                  kDinfRows};
constinit const KM4FChildList KM4FStblChildren = {
    [](KM4FRoot*, KM4FTrack* track) -> void* { return SampleTable(track); }, kStblRows};
// udta hangs below moov, so both steps are tested; a movie without moov has no parent here, which
// callers see as null.
constinit const KM4FChildList KM4FUdtaChildren = {
    [](KM4FRoot* root, KM4FTrack*) -> void* { return root && root->moov ? root->moov->udta.get() : nullptr; },
    kUdtaRows};
constinit const KM4FChildList KM4FTrackUsmtChildren = {
    [](KM4FRoot*, KM4FTrack* track) -> void* { return track ? track->usmt.get() : nullptr; }, kUsmtRows};
constinit const KM4FChildList KM4FMovieUsmtChildren = {
    [](KM4FRoot* root, KM4FTrack*) -> void* { return root && root->moov ? root->moov->usmt.get() : nullptr; },
    kUsmtRows};

// On success the stream stands at the payload. The fields are filled in even when the result is
// KM4F_Malformed.
KM4FError ReadBoxHeader(KM4FMovie* movie, KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    *header = {};
    header->start = Tell(movie);
    uint64_t headerSize = 8;
    uint64_t size = ReadU32BE(movie);
    header->type = ReadU32BE(movie);
    // A size of 0 means up to the end of the stream. The maximum keeps the difference from
    // wrapping if the position lies behind that end.
    if (size == 0)
        size = std::max(GetStreamSize(movie), header->start) - header->start;
    else if (size == 1)
    {
        size = ReadU64BE(movie);
        headerSize += 8;
    }
    header->size = size;
    header->end = header->start + size;
    if (header->type == FourCC("uuid"))
    {
        ReadBytes(movie, header->uuid.data(), 16);
        headerSize += 16;
    }
    // Comes before the plausibility test, because after a failed read the size means nothing.
    if (HasStreamError(movie))
        return KM4F_IoError;
    // A box must at least hold its own header, which is 32 bytes for a uuid box with a 64-bit
    // size. The second test catches a huge size that makes the end wrap around.
    return size < headerSize || header->end < header->start ? KM4F_Malformed : KM4F_Ok;
}

// RIFF puts the type first and a little-endian size without the 8 header bytes second. Adding them
// here makes size count from start, as it does for boxes; the sum is 64-bit and cannot wrap.
KM4FError ReadChunkHeader(KM4FMovie* movie, KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    *header = {};
    header->start = Tell(movie);
    header->type = ReadU32BE(movie);
    header->size = uint64_t{ReadU32LE(movie)} + 8;
    // A list is known by the type behind its size, which replaces LIST. The stream then stands 12
    // bytes behind the start, not 8, while size still covers the whole list.
    if (header->type == FourCC("LIST"))
        header->type = ReadU32BE(movie);
    header->end = header->start + header->size;
    return HasStreamError(movie) ? KM4F_IoError : KM4F_Ok;
}

// Refuses a box that does not end behind its start, as a loop of skips would never get on.
KM4FError SkipBox(KM4FMovie* movie, const KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    return header->end <= header->start ? KM4F_Malformed : Seek(movie, header->end);
}

KM4FError SkipChunk(KM4FMovie* movie, const KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    // Eight zero bytes are no chunk. Without this, a run of zeros would be walked through in steps
    // of 8 as empty chunks.
    if (!header->type && header->size == 8)
        return KM4F_Malformed;
    // Chunks are padded to an even length, but the pad byte is not in the size: a payload of 5
    // gives size 13 and a skip to start + 14.
    return Seek(movie, header->start + header->size + (header->size & 1));
}

// Needs type and size set beforehand, the size with the header included; start and end are worked
// out here. The size also settles whether the header takes the short or the long form: EndBox can
// correct the number afterwards but does not move the payload.
KM4FError BeginBox(KM4FMovie* movie, KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    header->start = Tell(movie);
    header->end = header->start + header->size;
    const bool isLong = header->size > UINT32_MAX;
    KM4F_TRY(WriteU32BE(movie, isLong ? 1 : static_cast<uint32_t>(header->size)));
    KM4F_TRY(WriteU32BE(movie, header->type));
    if (isLong)
        KM4F_TRY(WriteU64BE(movie, header->size));
    if (header->type == FourCC("uuid"))
        KM4F_TRY(WriteBytes(movie, header->uuid.data(), 16));
    return KM4F_Ok;
}

// Must be called with the stream right behind the payload, since its position is taken as the end
// of the box. If that is where BeginBox expected it, nothing is written again.
KM4FError EndBox(KM4FMovie* movie, KM4FBoxHeader* header)
{
    if (!movie || !header)
        return KM4F_BadArgument;
    const uint64_t position = Tell(movie);
    if (HasStreamError(movie))
        return KM4F_IoError;
    if (position == header->end)
        return KM4F_Ok;
    header->end = position;
    header->size = position - header->start;
    KM4F_TRY(Seek(movie, header->start));
    if (header->size <= UINT32_MAX)
        KM4F_TRY(WriteU32BE(movie, static_cast<uint32_t>(header->size)));
    else
    {
        KM4F_TRY(WriteU32BE(movie, 1));
        KM4F_TRY(Seek(movie, header->start + 8));
        KM4F_TRY(WriteU64BE(movie, header->size));
    }
    // Back behind the payload, so that the next box follows there rather than overwriting this
    // one.
    return Seek(movie, position);
}

// A null uuid leaves 16 zero bytes. Callers about to write may pass 0 for start and end, as
// BeginBox sets both.
void SetBoxHeader(KM4FBoxHeader* header, uint32_t type, const KM4FUuid* uuid, uint64_t start, uint64_t end,
                  uint64_t size)
{
    *header = {start, end, size, type, uuid ? *uuid : KM4FUuid{}};
}

// Fills space with a free box as large as the region in total. Only the size of the region is
// used: the box goes where the stream stands, so the caller has to seek first. With a size of 8 it
// is a bare header.
KM4FError WriteFreeBox(KM4FMovie* movie, const KM4FBoxHeader* region)
{
    if (!movie || !region || region->size < 8)
        return KM4F_BadArgument;
    KM4FBoxHeader header;
    SetBoxHeader(&header, FourCC("free"), nullptr, 0, 0, region->size);
    KM4F_TRY(BeginBox(movie, &header));
    const uint64_t payload = header.size - (header.size > UINT32_MAX ? 16 : 8);
    // Whole copies of the creator text, a few thousand at a time.
    const std::string& text = movie->creator;
    // An empty text is replaced by a zero byte, since the loop would not end otherwise. A 10-byte
    // text is repeated 1639 times, giving 16390 bytes; a payload of 20000 is then written as 16390
    // and 3610.
    std::string block;
    while (block.size() < std::min<uint64_t>(payload, 0x4000))
        block += text.empty() ? std::string(1, '\0') : text;
    for (uint64_t left = payload; left;)
    {
        const auto now = static_cast<uint32_t>(std::min<uint64_t>(left, block.size()));
        KM4F_TRY(WriteBytes(movie, block.data(), now));
        left -= now;
    }
    return EndBox(movie, &header);
}

// The parent must exist, or the result is KM4F_Missing; it is not created on the way. A record
// already there is kept and reported as KM4F_AlreadyPresent, while a row without a slot succeeds
// with nothing to do.
KM4FError CreateChildBox(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list, uint32_t id)
{
    void* parent = list.parent(movie.root.get(), track);
    if (!parent)
        return KM4F_Missing;
    const KM4FBoxDescriptor* row = FindRow(list, id);
    if (!row)
        return KM4F_BadArgument;
    void* record = nullptr;
    return row->slot.get ? CreateRecord(*row, parent, &record) : KM4F_Ok;
}

// Removing a record that is absent succeeds too. Whatever the record owns goes with it, so
// pointers into it must not be used afterwards.
KM4FError DestroyChildBox(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list, uint32_t id)
{
    void* parent = list.parent(movie.root.get(), track);
    if (!parent)
        return KM4F_Missing;
    const KM4FBoxDescriptor* row = FindRow(list, id);
    if (!row)
        return KM4F_BadArgument;
    if (row->slot.get)
        row->slot.destroy(parent);
    return KM4F_Ok;
}

// Empties the slots but leaves the parent record itself in place.
void DestroyChildren(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list)
{
    if (void* parent = list.parent(movie.root.get(), track))
        for (const KM4FBoxDescriptor& row : list.rows)
            if (row.slot.get)
                row.slot.destroy(parent);
}

bool KM4FBoxWalker::Next(KM4FBoxHeader& box)
{
    // Seeks to the end noted for the last box, so it does not matter where its parser left the
    // stream. At first, and after Enter, m_next is 0 and the walk starts at the current position.
    if (m_next && Seek(&m_movie, m_next))
        return false;
    // A read that failed inside the last box must not keep its siblings from being read.
    ClearStreamError(&m_movie);
    const uint64_t position = Tell(&m_movie);
    if (HasStreamError(&m_movie) || position >= m_end || ReadBoxHeader(&m_movie, &box) || box.end > m_end)
        return false;
    // Set only for a box that was accepted. When the walk breaks off at a bad one, m_next stays
    // short of the end, which is how IsAtEnd tells damage from completion.
    m_next = box.end;
    return true;
}

KM4FError ParseChildren(KM4FMovie& movie, const KM4FBoxHeader& parent, KM4FTrack* track, const KM4FChildList& list,
                        KM4FUnknownBox unknown)
{
    KM4FBoxWalker children(movie, parent.end);
    for (KM4FBoxHeader child; children.Next(child);)
    {
        // Takes the first row that fits, by type and, for uuid boxes, by their 16 bytes too.
        const auto row = std::ranges::find_if(list.rows, [&](const auto& row) { return row.Matches(child); });
        if (row == list.rows.end())
        {
            // Without a handler, unknown boxes are just passed over; the walker moves on by
            // itself.
            if (unknown)
                KM4F_TRY(unknown(movie, child, track));
            continue;
        }
        // Looked up again for every child: a compressed header replaces the whole moov record.
        void* record = list.parent(movie.root.get(), track);
        // Keeps the parent apart, because record is about to be replaced by the child's own
        // record.
        const KM4FPlace place{track, record};
        if (!record)
            return KM4F_Missing;
        if (row->slot.get)
        {
            if (row->slot.get(record))
                continue; // the first one wins
            // The record exists before it is parsed, so a failing parser leaves it in place with
            // what it had read.
            KM4F_TRY(CreateRecord(*row, place.parent, &record));
        }
        // For a row without a slot, record is still the parent, so such a parser works on the
        // parent's record directly.
        KM4F_TRY(row->functions->parse(movie, child, place, record));
    }
    return KM4F_Ok;
}

// A missing parent counts as 0 bytes here, whereas WriteChildren reports KM4F_Missing for it.
uint64_t ChildrenSize(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list)
{
    void* parent = list.parent(movie.root.get(), track);
    return parent ? RecordsSize(movie, {track, parent}, list.rows) : 0;
}

KM4FError WriteChildren(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list)
{
    void* parent = list.parent(movie.root.get(), track);
    return parent ? WriteRecords(movie, {track, parent}, list.rows) : KM4F_Missing;
}

KM4FError CreateRecord(const KM4FBoxDescriptor& row, void* parent, void** record)
{
    // Creating again would free the present record and lose its content, so it is left alone, and
    // the output pointer is not set.
    if (row.slot.get(parent))
        return KM4F_AlreadyPresent;
    *record = row.slot.create(parent);
    if (row.functions->init)
        row.functions->init(*record);
    return KM4F_Ok;
}

// Adds header and payload of each present record: a uuid box with a payload of 100 counts 124.
// Rows without a size function, such as those made by ReadOnly, add nothing.
uint64_t RecordsSize(KM4FMovie& movie, const KM4FPlace& place, std::span<const KM4FBoxDescriptor> rows)
{
    uint64_t total = 0;
    for (const KM4FBoxDescriptor& row : rows)
        if (void* record = row.slot.get && row.functions->size ? row.slot.get(place.parent) : nullptr)
            total += row.functions->size(movie, place, record) + row.HeaderSize();
    return total;
}

// Asks for a write function where RecordsSize asks for a size function. Boxes made by
// WrittenByParent are therefore counted there but not written here: the parent's own write
// function has to do it. A row with a write function needs a size function as well, as it is
// called unchecked.
KM4FError WriteRecords(KM4FMovie& movie, const KM4FPlace& place, std::span<const KM4FBoxDescriptor> rows)
{
    for (const KM4FBoxDescriptor& row : rows)
        if (void* record = row.slot.get && row.functions->write ? row.slot.get(place.parent) : nullptr)
            KM4F_TRY(WriteBox(movie, row.type, row.type == FourCC("uuid") ? &row.uuid : nullptr,
                              row.functions->size(movie, place, record),
                              [&] { return row.functions->write(movie, place, record); }));
    return KM4F_Ok;
}

// Needs no track, as these four lists find their parents from the root alone. Null comes back for
// an unknown identifier as well as for an absent box.
void* KM4F_GetMovieBox(KM4FRoot* root, uint32_t id)
{
    return FindRecord({&KM4FFileChildren, &KM4FMoovChildren, &KM4FUdtaChildren, &KM4FMovieUsmtChildren}, root, nullptr,
                      id);
}

void* KM4F_GetTrackBox(KM4FTrack* track, uint32_t id)
{
    // trex has no row in the track's lists. It is looked up from the movie by track number, which
    // takes both the link to moov and a tkhd.
    if (id == KM4FBox_trex)
        return track && track->moov && track->tkhd ? FindTrackExtends(track->moov, track->tkhd->trackId) : nullptr;
    // The root may be null here because the parent functions of these lists look only at the
    // track.
    return FindRecord({&KM4FTrakChildren, &KM4FEdtsChildren, &KM4FMdiaChildren, &KM4FMinfChildren, &KM4FDinfChildren,
                       &KM4FStblChildren, &KM4FTrackUsmtChildren},
                      nullptr, track, id);
}
