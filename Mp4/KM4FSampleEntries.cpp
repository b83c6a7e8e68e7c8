// The "stsd" box: sample entries of every kind, and the configurations attached to them.
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

#include <algorithm>

namespace
{

// Extended boxes all have the type "uuid", so the row of this configuration carries these sixteen
// bytes as well, to tell it from other boxes of that type.
constexpr KM4FUuid kIpodUuid = {0x6B, 0x68, 0x40, 0xF2, 0x5F, 0x24, 0x4F, 0xC5,
                                0xBA, 0x39, 0xA5, 0x1B, 0xCF, 0x03, 0x23, 0xF3};

// Rows stand in the order in which the boxes are written.
using Visual = KM4FVisualSampleEntry;
// One table serves reading, adding by id, sizing and writing. A new row therefore takes part in
// all four, but its box counts as recognised only when its id is in kVisualRecognised too.
constexpr KM4FBoxDescriptor kVisualConfigs[] = {
    {FourCC("esds"), KM4FConfig_esds, SlotOf<&Visual::esds>(), &KM4FEsdsBox},
    {FourCC("avcC"), KM4FConfig_avcC, SlotOf<&Visual::avcC>(), &KM4FAvcCBox},
    {FourCC("dvc1"), KM4FConfig_dvc1, SlotOf<&Visual::dvc1>(), &KM4FDvc1Box},
    {FourCC("uuid"), KM4FConfig_ipod, SlotOf<&Visual::ipod>(), &KM4FIpodBox, kIpodUuid},
    {FourCC("btrt"), KM4FConfig_btrt, SlotOf<&Visual::btrt>(), &KM4FBtrtBox},
    {FourCC("d263"), KM4FConfig_d263, SlotOf<&Visual::d263>(), &KM4FD263Box},
    {FourCC("fiel"), KM4FConfig_fiel, SlotOf<&Visual::fiel>(), &KM4FFielBox},
    {FourCC("mvcC"), KM4FConfig_mvcC, SlotOf<&Visual::mvcC>(), &KM4FMvcCBox},
    {FourCC("pasp"), KM4FConfig_pasp, SlotOf<&Visual::pasp>(), &KM4FPaspBox},
    {FourCC("colr"), KM4FConfig_colr, SlotOf<&Visual::colr>(), &KM4FColrBox},
    {FourCC("hvcC"), KM4FConfig_hvcC, SlotOf<&Visual::hvcC>(), &KM4FHvcCBox},
};
// With one of these the entry's bytes need not be kept as they are.
constexpr uint32_t kVisualRecognised[] = {KM4FConfig_esds, KM4FConfig_avcC, KM4FConfig_dvc1, KM4FConfig_d263,
                                          KM4FConfig_fiel};

using Audio = KM4FAudioSampleEntry;
// The last three rows share one set of functions, so only their own ids and slots keep them apart.
constexpr KM4FBoxDescriptor kAudioConfigs[] = {
    {FourCC("esds"), KM4FConfig_esds, SlotOf<&Audio::esds>(), &KM4FEsdsBox},
    {FourCC("damr"), KM4FConfig_damr, SlotOf<&Audio::damr>(), &KM4FDamrBox},
    {FourCC("dawp"), KM4FConfig_dawp, SlotOf<&Audio::dawp>(), &KM4FDawpBox},
    {FourCC("dac3"), KM4FConfig_dac3, SlotOf<&Audio::dac3>(), &KM4FDac3Box},
    {FourCC("dec3"), KM4FConfig_dec3, SlotOf<&Audio::dec3>(), &KM4FDec3Box},
    {FourCC("ddts"), KM4FConfig_ddts, SlotOf<&Audio::ddts>(), &KM4FDdtsBox},
    {FourCC("alac"), KM4FConfig_alac, SlotOf<&Audio::alac>(), &KM4FAlacBox},
    {FourCC("chan"), KM4FConfig_chan, SlotOf<&Audio::chan>(), &KM4FChanBox},
    {FourCC("enda"), KM4FConfig_enda, SlotOf<&Audio::enda>(), &KM4FEndaBox},
    {FourCC("devc"), KM4FConfig_devc, SlotOf<&Audio::devc>(), &KM4FEmptyConfigBox},
    {FourCC("dqcp"), KM4FConfig_dqcp, SlotOf<&Audio::dqcp>(), &KM4FEmptyConfigBox},
    {FourCC("dsmv"), KM4FConfig_dsmv, SlotOf<&Audio::dsmv>(), &KM4FEmptyConfigBox},
};
// This list works the other way round from kVisualRecognised: a new row in kAudioConfigs counts as
// recognised unless its id is added here.
constexpr uint32_t kAudioUnrecognised[] = {KM4FConfig_chan, KM4FConfig_devc, KM4FConfig_dqcp, KM4FConfig_dsmv};

// The parser of text entries passes KM4FConfig_ftab for whatever box matches here. A second row
// would need the id of the matched row instead, and the same holds for kGenericConfigs and its
// esds.
constexpr KM4FBoxDescriptor kTextConfigs[] = {
    {FourCC("ftab"), KM4FConfig_ftab, SlotOf<&KM4FTextSampleEntry::ftab>(), &KM4FFtabBox},
};
constexpr KM4FBoxDescriptor kGenericConfigs[] = {
    {FourCC("esds"), KM4FConfig_esds, SlotOf<&KM4FGenericSampleEntry::esds>(), &KM4FEsdsBox},
};

// Tracks without a known handler get their kind from the first entry.
constexpr std::pair<uint32_t, uint32_t> kKindsByFourcc[] = {
    {FourCC("mp4v"), KM4FHandlerVideo}, {FourCC("avc1"), KM4FHandlerVideo}, {FourCC("vc-1"), KM4FHandlerVideo},
    {FourCC("s263"), KM4FHandlerVideo}, {FourCC("mp4a"), KM4FHandlerSound}, {FourCC("m4ae"), KM4FHandlerSound},
    {FourCC("samr"), KM4FHandlerSound}, {FourCC("sawb"), KM4FHandlerSound}, {FourCC("sawp"), KM4FHandlerSound},
    {FourCC("sac3"), KM4FHandlerSound}, {FourCC("twos"), KM4FHandlerSound}, {FourCC("ac-3"), KM4FHandlerSound},
    {FourCC("ec-3"), KM4FHandlerSound}, {FourCC("dtsc"), KM4FHandlerSound}, {FourCC("dtsh"), KM4FHandlerSound},
    {FourCC("dtsl"), KM4FHandlerSound}, {FourCC("dtse"), KM4FHandlerSound}, {FourCC("alac"), KM4FHandlerSound},
    {FourCC("tx3g"), KM4FHandlerText},
};

template <class Entry> bool Contains(const Entry& ids, uint32_t id)
{
    return std::ranges::find(ids, id) != std::end(ids);
}

// Searches by id, for callers that name a configuration. MatchConfig does the same for a box met
// in a file. Both give null when no row fits.
const KM4FBoxDescriptor* FindConfig(std::span<const KM4FBoxDescriptor> rows, uint32_t id)
{
    const auto row = std::ranges::find(rows, id, &KM4FBoxDescriptor::id);
    return row == rows.end() ? nullptr : &*row;
}

// The void pointer loses the type of the entry, so the rows must be those of the entry's own kind
// or the slot is looked for in the wrong type. A null entry is an expected input: the public
// functions pass on what VisualEntry and its siblings return, so an index out of range ends here
// as KM4F_BadArgument.
KM4FError AddConfig(std::span<const KM4FBoxDescriptor> rows, void* entry, uint32_t id)
{
    const KM4FBoxDescriptor* row = FindConfig(rows, id);
    if (!entry || !row)
        return KM4F_BadArgument;
    // These two are replaced instead of kept: the old record goes before the new one is made.
    // Pointers to the old one must not be used afterwards.
    if (id == KM4FConfig_pasp || id == KM4FConfig_colr)
        row->slot.destroy(entry);
    void* record = nullptr;
    return CreateRecord(*row, entry, &record);
}

// Attaches the record of a box to an entry and reads it.
KM4FError ParseConfig(KM4FMovie& movie, const KM4FBoxHeader& box, std::span<const KM4FBoxDescriptor> rows,
                      const KM4FPlace& place, uint32_t id)
{
    // This call also does the checking for the next line, which dereferences the row without a
    // test. The record is attached before it is read, so it stays on the entry even when its
    // parser fails.
    KM4F_TRY(AddConfig(rows, place.parent, id));
    const KM4FBoxDescriptor& row = *FindConfig(rows, id);
    return row.functions->parse(movie, box, place, row.slot.get(place.parent));
}

const KM4FBoxDescriptor* MatchConfig(std::span<const KM4FBoxDescriptor> rows, const KM4FBoxHeader& box)
{
    const auto row = std::ranges::find_if(rows, [&](const auto& row) { return row.Matches(box); });
    return row == rows.end() ? nullptr : &*row;
}

// Moves the file position to the start and reads up to the end. A caller that wants to parse the
// same bytes afterwards has to seek back, as the parser of sound entries does.
KM4FError KeepExtraBytes(KM4FMovie& movie, uint64_t start, uint64_t end, std::vector<uint8_t>& extra)
{
    KM4F_TRY(Seek(&movie, start));
    KM4FFieldReader io(movie, end);
    io.Bytes(extra, io.Remaining());
    return io.Result();
}

// Every entry begins with these 8 bytes. Reader, writer and sizer all run through the same field
// functions, so the order of the calls is the layout in the file, and a changed line changes all
// three together.
template <class Io> void EntryStart(Io& io, KM4FSampleEntry& r)
{
    io.Zeros(6);
    io.U16(r.dataReferenceIndex);
}

template <class Io> void EntryFields(Io& io, KM4FVisualSampleEntry& r)
{
    EntryStart(io, r);
    io.U16(r.version);
    io.U16(r.revisionLevel);
    io.U32(r.vendor);
    io.U32(r.temporalQuality);
    io.U32(r.spatialQuality);
    io.U16(r.width);
    io.U16(r.height);
    io.U32(r.horizontalResolution);
    io.U32(r.verticalResolution);
    io.U32(r.dataSize);
    io.U16(r.frameCount);
    io.Bytes(r.compressorName);
    io.U16(r.depth);
    io.U16(r.colorTableId);
}

// The common 8 bytes and these 20 make 28. What QuickTime may add behind them is not listed here,
// which is why entries that have it are written from their copied bytes.
template <class Io> void EntryFields(Io& io, KM4FAudioSampleEntry& r)
{
    EntryStart(io, r);
    io.U16(r.version);
    io.U16(r.revisionLevel);
    io.U32(r.vendor);
    io.U16(r.channelCount);
    io.U16(r.sampleSize);
    io.U16(r.compressionId);
    io.U16(r.packetSize);
    io.U32(r.sampleRate);
}

template <class Io> void EntryFields(Io& io, KM4FTextSampleEntry& r)
{
    EntryStart(io, r);
    // Other types stop after the common 8 bytes, and for "text" ParseQuickTimeText goes on from
    // there. With tx3g the fields add 30 bytes, 38 in all.
    if (r.fourcc != FourCC("tx3g"))
        return;
    io.U32(r.displayFlags);
    io.U8(r.horizontalJustification);
    io.U8(r.verticalJustification);
    io.Bytes(r.backgroundColor);
    io.U16(r.boxTop);
    io.U16(r.boxLeft);
    io.U16(r.boxBottom);
    io.U16(r.boxRight);
    io.U16(r.startChar);
    io.U16(r.endChar);
    io.U16(r.fontId);
    io.U8(r.faceStyleFlags);
    io.U8(r.fontSize);
    io.Bytes(r.textColor);
}

template <class Io> void EntryFields(Io& io, KM4FGenericSampleEntry& r)
{
    EntryStart(io, r);
}

KM4FError ParseEntry(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack* track, KM4FVisualSampleEntry& entry)
{
    const KM4FPlace place{track, &entry};
    KM4FFieldReader io(movie, header.end, place);
    EntryFields(io, entry);
    KM4F_TRY(io.Result());
    bool recognised = false;
    // The walker is given an end but no start: it goes on from the file position, so it has to be
    // made after the fixed fields are read.
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
        if (const KM4FBoxDescriptor* row = MatchConfig(kVisualConfigs, box))
        {
            // The shift drops the last character, so "nclc" and "nclx" both count as numbers. Once
            // they are there, a later colr box is passed over; if a profile came first, AddConfig
            // replaces it. Numbers thus win in either order.
            if (row->id == KM4FConfig_colr && entry.colr && entry.colr->kind >> 8 == FourCC("ncl ") >> 8)
                continue; // a profile beside the numbers
            KM4F_TRY(ParseConfig(movie, box, kVisualConfigs, place, row->id));
            recognised |= Contains(kVisualRecognised, row->id);
        }
    // Boxes such as pasp or btrt alone do not make an entry recognised. An entry with hvcC keeps
    // its extra bytes even when a recognised box stands beside it.
    return recognised && !entry.hvcC ? KM4F_Ok : KeepExtraBytes(movie, io.Position(), header.end, entry.extra);
}

// A file without a file type box counts as QuickTime too, as the format is older than that box.
// The answer is only right once ftyp has been read, so it has to come before the sample entries.
bool IsQuickTime(const KM4FMovie& movie)
{
    const KM4FFileType* ftyp = movie.root ? movie.root->ftyp.get() : nullptr;
    return !ftyp || ftyp->majorBrand == FourCC("qt  ") || Contains(ftyp->compatibleBrands, FourCC("qt  "));
}

// What QuickTime puts between the fields and the children of a sound description.
void ParseSoundExtension(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FFieldReader& io,
                         KM4FAudioSampleEntry& entry)
{
    if (entry.version == 0 && entry.compressionId == 65534 && header.size >= 64)
    {
        // Some files have the extension but say version 0: then no box type stands where the first child's would.
        const uint64_t here = io.Position();
        uint32_t type = 0;
        // A child box would have its size in the first four bytes and its type in the next four.
        // In the extension those next four are extension[1]: a value of 2 reads as 00 00 00 02,
        // which is no printable type, so the version becomes 1. Moving back lets the same bytes be
        // read again, as extension or as child.
        io.Zeros(4);
        io.U32(type);
        io.MoveTo(here);
        if (!IsPrintableFourCC(type))
            entry.version = 1;
    }
    if (entry.version == 1)
    {
        for (uint32_t& field : entry.extension)
            io.U32(field);
        // The second word counts bytes and sampleSize counts bits: 2 gives 16.
        entry.sampleSize = static_cast<uint16_t>(entry.extension[1] * 8);
        // EntryFields knows nothing of the extension, so the entry is written from its copied
        // bytes. Later changes to its fields or configurations do not reach the written file.
        entry.isVerbatim = true;
    }
    else if (entry.version == 2)
    {
        uint32_t structSize = 0;
        uint64_t rate = 0;
        uint32_t channels = 0;
        uint32_t bits = 0;
        io.U32(structSize);
        // The size counts from the start of the entry's box: 8 bytes of header, 28 of fields and
        // the 36 read here make 72, the least that can be right. With 80, the MoveTo below skips 8
        // more bytes to reach the first child.
        if (structSize < 72)
            return io.Fail(KM4F_Malformed);
        io.U64(rate);
        io.U32(channels);
        io.Zeros(4);
        io.U32(bits);
        // The words are stored in reverse, so that extension[0] and extension[1] hold samples and
        // bytes per packet, as they do for version 1.
        io.U32(entry.extension[2]);
        io.U32(entry.extension[1]);
        io.U32(entry.extension[0]);
        double rateValue = 0;
        static_assert(sizeof rateValue == sizeof rate);
        // The rate is a 64-bit floating-point number that was read as an integer. Its bits are
        // copied, as a cast would convert the value: 0x40E7700000000000 is 48000.0.
        std::memcpy(&rateValue, &rate, sizeof rate);
        entry.sampleRate = DoubleToU32(rateValue);
        entry.channelCount = static_cast<uint16_t>(channels);
        entry.sampleSize = static_cast<uint16_t>(bits);
        entry.extension[3] = bits;
        entry.isVerbatim = true;
        // Keeps the jump below from leaving the entry.
        if (structSize > header.size)
            return io.Fail(KM4F_Malformed);
        io.MoveTo(header.start + structSize);
    }
}

KM4FError ParseEntry(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack* track, KM4FAudioSampleEntry& entry)
{
    const KM4FPlace place{track, &entry};
    const uint64_t start = Tell(&movie);
    // Whether the copy is needed shows only when the extension is parsed, so all bytes are taken
    // first and the file position is then set back for the fields.
    KM4F_TRY(KeepExtraBytes(movie, start, header.end, entry.bytes));
    KM4F_TRY(Seek(&movie, start));
    KM4FFieldReader io(movie, header.end, place);
    EntryFields(io, entry);
    // Outside QuickTime a version above 0 does not announce these extra words, and reading them
    // would swallow the first child box.
    if (io.Good() && IsQuickTime(movie))
        ParseSoundExtension(movie, header, io, entry);
    KM4F_TRY(io.Result());

    // Only the first two characters of "ms" types are compared; the last two may be anything. Such
    // entries have their configuration in a child box with the same type as the entry, and its
    // payload is stored as the decoder info of an esds record made for it.
    const bool hasOwnConfig = entry.fourcc >> 16 == FourCC("ms  ") >> 16 || entry.fourcc == FourCC(".mp3");
    bool recognised = false;
    KM4FBoxWalker children(movie, header.end);
    KM4FBoxHeader box;
    while (children.Next(box))
    {
        if (box.type == FourCC("wave"))
        {
            // The boxes inside "wave" then come up in this same loop, as if they were direct
            // children of the entry.
            children.Enter();
            continue;
        }
        if (hasOwnConfig && box.type == entry.fourcc)
        {
            KM4F_TRY(AddConfig(kAudioConfigs, &entry, KM4FConfig_esds));
            KM4FFieldReader payload(movie, box.end);
            payload.Bytes(entry.esds->decoderInfo, payload.Remaining());
            KM4F_TRY(payload.Result());
            recognised = true;
            continue;
        }
        const KM4FBoxDescriptor* row = MatchConfig(kAudioConfigs, box);
        // A chan box counts only behind an alac box that was already read, and only the first one
        // is taken.
        if (!row || (row->id == KM4FConfig_chan && (!entry.alac || entry.chan)))
            continue;
        KM4F_TRY(ParseConfig(movie, box, kAudioConfigs, place, row->id));
        recognised |= !Contains(kAudioUnrecognised, row->id);
    }
    // Where the size of the entry is wrong, its copy would be a part that no player opens.
    movie.isDamaged |= box.end > header.end && (box.type == FourCC("wave") || MatchConfig(kAudioConfigs, box));
    return recognised || hasOwnConfig ? KM4F_Ok : KeepExtraBytes(movie, io.Position(), header.end, entry.extra);
}

// QuickTime stores the same members in other widths than tx3g, such as 32 bits for the
// justification and 16 for the face style, so the two layouts cannot share EntryFields.
void ParseQuickTimeText(KM4FFieldReader& io, KM4FTextSampleEntry& entry)
{
    // QuickTime colours have three 16-bit parts and no fourth one; the last byte of the array is
    // left as it was.
    const auto color = [&io](std::array<uint8_t, 4>& rgba) {
        for (unsigned i = 0; i < 3; ++i)
            io.U16(rgba[i]);
    };
    io.U32(entry.displayFlags);
    io.U32(entry.horizontalJustification);
    color(entry.backgroundColor);
    io.U16(entry.boxTop);
    io.U16(entry.boxLeft);
    io.U16(entry.boxBottom);
    io.U16(entry.boxRight);
    io.Zeros(8);
    io.U16(entry.fontId);
    io.U16(entry.faceStyleFlags);
    io.Zeros(3);
    color(entry.textColor);
    // The font name is optional. It is one length byte and then that many characters, such as 5
    // and "Times". If it is absent or empty, no font table is made; otherwise the table gets one
    // font under the entry's own fontId, so that the id can be resolved.
    if (!io.Remaining() || !io.Good())
        return;
    uint8_t length = 0;
    io.U8(length);
    if (!length)
        return;
    entry.ftab = std::make_unique<KM4FFontTable>();
    KM4FFont& font = entry.ftab->fonts.emplace_back();
    font.fontId = entry.fontId;
    io.Bytes(font.name, length);
}

KM4FError ParseEntry(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack* track, KM4FTextSampleEntry& entry)
{
    const KM4FPlace place{track, &entry};
    KM4FFieldReader io(movie, header.end, place);
    EntryFields(io, entry);
    if (entry.fourcc == FourCC("text"))
    {
        ParseQuickTimeText(io, entry);
        return io.Result();
    }
    // Any other type in a text track is an error, which also ends the reading of the whole stsd
    // box.
    if (entry.fourcc != FourCC("tx3g"))
        return KM4F_Malformed;
    KM4F_TRY(io.Result());
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
        if (MatchConfig(kTextConfigs, box))
            KM4F_TRY(ParseConfig(movie, box, kTextConfigs, place, KM4FConfig_ftab));
    return KM4F_Ok;
}

KM4FError ParseEntry(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack* track, KM4FGenericSampleEntry& entry)
{
    const KM4FPlace place{track, &entry};
    KM4FFieldReader io(movie, header.end, place);
    EntryFields(io, entry);
    KM4F_TRY(io.Result());
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
        if (MatchConfig(kGenericConfigs, box))
            KM4F_TRY(ParseConfig(movie, box, kGenericConfigs, place, KM4FConfig_esds));
    return KM4F_Ok;
}

// Calls the function with the array that a handler kind uses, and its configurations. Hint tracks have none.
template <class Function> void WithEntries(KM4FSampleDescriptions& stsd, uint32_t handlerKind, Function&& function)
{
    switch (handlerKind)
    {
    case KM4FHandlerVideo:
    case KM4FHandlerInterleaved:
    case KM4FHandlerAuxiliary:
        return function(stsd.visual, std::span(kVisualConfigs));
    case KM4FHandlerSound:
        return function(stsd.audio, std::span(kAudioConfigs));
    case KM4FHandlerText:
        return function(stsd.text, std::span(kTextConfigs));
    case KM4FHandlerHint:
        return;
    default:
        return function(stsd.generic, std::span(kGenericConfigs));
    }
}

KM4FError ParseSampleDescriptions(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record)
{
    auto& stsd = *static_cast<KM4FSampleDescriptions*>(record);
    KM4FFieldReader io(movie, header.end, place);
    uint32_t count = 0;
    io.FullBox(stsd);
    io.U32(count);
    KM4F_TRY(io.Result());
    uint32_t kind = HandlerKind(place.track);
    KM4FError result = KM4F_Ok;
    KM4FBoxWalker entries(movie, header.end);
    // Stops at the declared count, at the first error or where the boxes end, whichever comes
    // first. entryCount counts the entries met: if the file declares 3 and holds 2, it is 2, and
    // that number is written later.
    for (KM4FBoxHeader box; count && !result && entries.Next(box); --count)
    {
        // Decided once, by the first entry; later ones go into the same array whatever their type.
        // If the first type is not in the table, the track is left without entries, which is no
        // error.
        if (!kind)
        {
            const auto row = std::ranges::find(kKindsByFourcc, box.type, &std::pair<uint32_t, uint32_t>::first);
            if (row == std::end(kKindsByFourcc))
                return KM4F_Ok;
            kind = row->second;
        }
        ++stsd.entryCount;
        WithEntries(stsd, kind, [&](auto& array, auto) {
            // The type has to be set before parsing, as the sound and text parsers choose their
            // layout by it.
            array.emplace_back().fourcc = box.type;
            result = ParseEntry(movie, box, place.track, array.back());
        });
    }
    return result;
}

uint32_t WrittenKind(const KM4FSampleDescriptions& stsd, const KM4FTrack* track)
{
    // Only read tracks without a known handler have entries that their handler does not tell.
    if (HandlerKind(track))
        return HandlerKind(track);
    // kKindsByFourcc yields only these three kinds, so the generic array need not be tested. With
    // no entries at all the choice does not matter, as there is nothing to go through.
    return !stsd.visual.empty() ? KM4FHandlerVideo : !stsd.audio.empty() ? KM4FHandlerSound : KM4FHandlerText;
}

// Gives the size without the 8 bytes of the box header. It has to take the same branch as
// WriteSampleDescriptions, since the size is handed to WriteBox along with the function that
// writes the content.
template <class Entry>
uint64_t EntrySize(KM4FMovie& movie, KM4FTrack* track, Entry& entry, std::span<const KM4FBoxDescriptor> configs)
{
    if constexpr (requires { entry.isVerbatim; })
        if (entry.isVerbatim)
            return entry.bytes.size();
    const KM4FPlace place{track, &entry};
    KM4FFieldSizer io(movie, place);
    EntryFields(io, entry);
    return io.Size() + RecordsSize(movie, place, configs);
}

KM4FError WriteSampleDescriptions(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& stsd = *static_cast<KM4FSampleDescriptions*>(record);
    KM4FFieldWriter io(movie, place);
    io.FullBox(stsd);
    io.U32(stsd.entryCount);
    KM4FError result = io.Result();
    WithEntries(stsd, WrittenKind(stsd, place.track), [&](auto& array, auto configs) {
        for (auto& entry : array)
        {
            // A return leaves only the lambda, so the error is kept outside it and no further
            // entry is written.
            if (result)
                return;
            result = WriteBox(movie, entry.fourcc, nullptr, EntrySize(movie, place.track, entry, configs), [&] {
                const KM4FPlace inside{place.track, &entry};
                KM4FFieldWriter fields(movie, inside);
                if constexpr (requires { entry.isVerbatim; })
                    if (entry.isVerbatim)
                    {
                        fields.Bytes(entry.bytes, entry.bytes.size());
                        return fields.Result();
                    }
                EntryFields(fields, entry);
                return fields.Result() ? fields.Result() : WriteRecords(movie, inside, configs);
            });
        }
    });
    return result;
}

uint64_t SampleDescriptionsSize(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& stsd = *static_cast<KM4FSampleDescriptions*>(record);
    // Version, flags and entry count take 8 bytes, and each entry adds 8 for its header. One sound
    // entry with 28 bytes of fields and 51 of configurations gives 8 + 8 + 79 = 95.
    uint64_t size = 8;
    WithEntries(stsd, WrittenKind(stsd, place.track), [&](auto& array, auto configs) {
        for (auto& entry : array)
            size += 8 + EntrySize(movie, place.track, entry, configs);
    });
    return size;
}

// The pointer leads into the vector, so adding or removing entries can make it invalid. Indexes
// start at 0.
template <class Entry> Entry* EntryAt(std::vector<Entry>& entries, uint32_t index)
{
    return index < entries.size() ? &entries[index] : nullptr;
}

} // namespace

constinit const KM4FBoxFunctions KM4FStsdBox = {nullptr, ParseSampleDescriptions, WriteSampleDescriptions,
                                                SampleDescriptionsSize};

KM4FSampleDescriptions* SampleDescriptions(const KM4FTrack* track)
{
    const KM4FSampleTable* table = SampleTable(track);
    return table ? table->stsd.get() : nullptr;
}

KM4FVisualSampleEntry* VisualEntry(const KM4FTrack* track, uint32_t index)
{
    auto* stsd = SampleDescriptions(track);
    return stsd ? EntryAt(stsd->visual, index) : nullptr;
}

KM4FAudioSampleEntry* AudioEntry(const KM4FTrack* track, uint32_t index)
{
    auto* stsd = SampleDescriptions(track);
    return stsd ? EntryAt(stsd->audio, index) : nullptr;
}

KM4FTextSampleEntry* TextEntry(const KM4FTrack* track, uint32_t index)
{
    auto* stsd = SampleDescriptions(track);
    return stsd ? EntryAt(stsd->text, index) : nullptr;
}

KM4FGenericSampleEntry* GenericEntry(const KM4FTrack* track, uint32_t index)
{
    auto* stsd = SampleDescriptions(track);
    return stsd ? EntryAt(stsd->generic, index) : nullptr;
}

// Reading fills just one of the four arrays, so for a read track the index means the same entry
// whichever array is tested first.
KM4FSampleEntry* AnyEntry(const KM4FTrack* track, uint32_t index)
{
    if (auto* entry = VisualEntry(track, index))
        return entry;
    if (auto* entry = AudioEntry(track, index))
        return entry;
    if (auto* entry = TextEntry(track, index))
        return entry;
    return GenericEntry(track, index);
}

// Appends an empty entry, whose fourcc the caller still has to set. The kind should agree with the
// track's handler: writing picks the array by the handler, and an entry in another array would be
// counted but not written. Without an stsd record nothing happens.
void PrepareSampleDescriptions(KM4FTrack* track, uint32_t handlerKind)
{
    auto* stsd = SampleDescriptions(track);
    if (!stsd)
        return;
    ++stsd->entryCount;
    WithEntries(*stsd, handlerKind, [](auto& array, auto) { array.emplace_back(); });
}

KM4FError AddVisualEntryConfig(KM4FMovie*, KM4FTrack* track, uint32_t index, uint32_t id)
{
    return AddConfig(kVisualConfigs, VisualEntry(track, index), id);
}

KM4FError AddAudioEntryConfig(KM4FMovie*, KM4FTrack* track, uint32_t index, uint32_t id)
{
    return AddConfig(kAudioConfigs, AudioEntry(track, index), id);
}

KM4FError AddTextEntryConfig(KM4FMovie*, KM4FTrack* track, uint32_t index, uint32_t id)
{
    return AddConfig(kTextConfigs, TextEntry(track, index), id);
}

KM4FError AddGenericEntryConfig(KM4FMovie*, KM4FTrack* track, uint32_t index, uint32_t id)
{
    return AddConfig(kGenericConfigs, GenericEntry(track, index), id);
}

// The result tells only that entry and id were found, not whether the entry had such a record.
KM4FError RemoveVisualEntryConfig(KM4FMovie*, KM4FTrack* track, uint32_t index, uint32_t id)
{
    KM4FVisualSampleEntry* entry = VisualEntry(track, index);
    const KM4FBoxDescriptor* row = FindConfig(kVisualConfigs, id);
    if (!entry || !row)
        return KM4F_BadArgument;
    row->slot.destroy(entry);
    return KM4F_Ok;
}

// The first array that has the index decides: a visual entry without esds gives null, and the
// others are not tried. Text entries have no esds and are left out. The entry goes on owning the
// descriptor.
KM4FEsDescriptor* GetEntryEsDescriptor(const KM4FTrack* track, uint32_t index)
{
    if (auto* entry = VisualEntry(track, index))
        return entry->esds.get();
    if (auto* entry = AudioEntry(track, index))
        return entry->esds.get();
    auto* entry = GenericEntry(track, index);
    return entry ? entry->esds.get() : nullptr;
}

// The esds record must exist already, made by reading or by one of the Add functions. The bytes
// are copied, and a length of 0 empties the info.
KM4FError SetDecoderSpecificInfo(KM4FMovie*, KM4FTrack* track, uint32_t index, const uint8_t* bytes, uint32_t length)
{
    KM4FEsDescriptor* descriptor = GetEntryEsDescriptor(track, index);
    if (!descriptor || !bytes)
        return KM4F_BadArgument;
    descriptor->decoderInfo.assign(bytes, bytes + length);
    return KM4F_Ok;
}

KM4FError RemoveSampleEntry(KM4FMovie*, KM4FTrack* track, uint32_t index)
{
    auto* stsd = SampleDescriptions(track);
    // Tested against the count and not the array, because hint tracks count entries that no array
    // holds; for them only the count goes down. Entries behind the removed one move up: without
    // entry 1, entry 2 becomes entry 1. Whatever refers to entries by index is not adjusted here.
    if (!stsd || index >= stsd->entryCount)
        return KM4F_BadArgument;
    WithEntries(*stsd, WrittenKind(*stsd, track), [index](auto& array, auto) {
        if (index < array.size())
            array.erase(array.begin() + index);
    });
    --stsd->entryCount;
    return KM4F_Ok;
}

KM4FError SetAvcParameterSets(KM4FMovie*, KM4FTrack* track, uint32_t index, const uint8_t* sps, uint32_t spsLength,
                              const uint8_t* pps, uint32_t ppsLength)
{
    KM4FVisualSampleEntry* entry = VisualEntry(track, index);
    if (!entry || !entry->avcC || !sps || !pps)
        return KM4F_BadArgument;
    // Both sets lie in one buffer, and spsLength marks the border: 25 and 4 bytes give 29, with
    // the second set starting at 25. The buffer is built apart from the old one, so the arguments
    // may even point into the sets being replaced.
    std::vector<uint8_t> sets(sps, sps + spsLength);
    sets.insert(sets.end(), pps, pps + ppsLength);
    entry->avcC->parameterSets = std::move(sets);
    entry->avcC->spsLength = spsLength;
    return KM4F_Ok;
}
