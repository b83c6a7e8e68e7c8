// The schema of boxes: which box may hold which others, and the functions that read, size and write each of them.
#pragma once

#include "Mp4/KM4FMovie.h"

#include <span>

enum KM4FBoxId : uint32_t
{
    KM4FBox_ftyp = 1,
    KM4FBox_moov = 2,
    KM4FBox_moof = 3,
    KM4FBox_mdat = 5,
    KM4FBox_PROF = 8,
    KM4FBox_cmov = 128,
    KM4FBox_iods = 129,
    KM4FBox_mvhd = 130,
    KM4FBox_mvex = 132,
    KM4FBox_udta = 137,
    KM4FBox_USMT = 138,
    KM4FBox_tkhd = 256,
    KM4FBox_tref = 257,
    KM4FBox_edts = 258,
    KM4FBox_mdia = 259,
    KM4FBox_trex = 261,
    KM4FBox_MTDF = 265,
    KM4FBox_MTDT = 266,
    KM4FBox_chpl = 267,
    KM4FBox_tags = 268,
    KM4FBox_meta = 269,
    KM4FBox_kdrm = 270,
    KM4FBox_elst = 512,
    KM4FBox_mdhd = 513,
    KM4FBox_hdlr = 514,
    KM4FBox_minf = 515,
    KM4FBox_vmhd = 1024,
    KM4FBox_smhd = 1025,
    KM4FBox_hmhd = 1026,
    KM4FBox_nmhd = 1027,
    KM4FBox_dinf = 1035,
    KM4FBox_stbl = 1036,
    KM4FBox_dref = 2048,
    KM4FBox_stsd = 2049,
    KM4FBox_stts = 2050,
    KM4FBox_ctts = 2051,
    KM4FBox_stsc = 2052,
    KM4FBox_stsz = 2053,
    KM4FBox_stz2 = 2054,
    KM4FBox_stco = 2055,
    KM4FBox_co64 = 2056,
    KM4FBox_stss = 2057,
};

// Where a box stands: the track it belongs to (null at movie level) and the record that holds it.
struct KM4FPlace
{
    KM4FTrack* track = nullptr;
    void* parent = nullptr;
};

struct KM4FBoxFunctions
{
    void (*init)(void* record);
    // The stream stands behind the box header; it may be left anywhere.
    KM4FError (*parse)(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace& place, void* record);
    KM4FError (*write)(KM4FMovie& movie, const KM4FPlace& place, void* record);
    uint64_t (*size)(KM4FMovie& movie, const KM4FPlace& place, void* record); // without the box header

    constexpr KM4FBoxFunctions ReadOnly() const { return {init, parse, nullptr, nullptr}; }
    constexpr KM4FBoxFunctions WrittenByParent() const { return {init, parse, nullptr, size}; }
};

// The field of a parent's record that owns a child's record.
struct KM4FSlot
{
    void* (*get)(void* parent) = nullptr;
    void* (*create)(void* parent) = nullptr;
    void (*destroy)(void* parent) = nullptr;
};

namespace KM4FDetail
{
template <class> struct MemberOf;
template <class Owner, class Record> struct MemberOf<std::unique_ptr<Record> Owner::*>
{
    using OwnerType = Owner;
    using RecordType = Record;
};
} // namespace KM4FDetail

template <auto Member> constexpr KM4FSlot SlotOf()
{
    using Of = KM4FDetail::MemberOf<decltype(Member)>;
    using Owner = typename Of::OwnerType;
    using Record = typename Of::RecordType;
    return {[](void* parent) -> void* { return (static_cast<Owner*>(parent)->*Member).get(); },
            [](void* parent) -> void* {
                return ((static_cast<Owner*>(parent)->*Member) = std::make_unique<Record>()).get();
            },
            [](void* parent) { (static_cast<Owner*>(parent)->*Member).reset(); }};
}

struct KM4FBoxDescriptor
{
    uint32_t type;
    uint32_t id;
    KM4FSlot slot; // empty when the box has no record
    const KM4FBoxFunctions* functions;
    KM4FUuid uuid{};

    bool Matches(const KM4FBoxHeader& header) const
    {
        return type == header.type && (type != FourCC("uuid") || uuid == header.uuid);
    }
    // Bytes in front of the payload, as predicted: never the long form.
    uint64_t HeaderSize() const { return type == FourCC("uuid") ? 24 : 8; }
};

struct KM4FChildList
{
    void* (*parent)(KM4FRoot* root, KM4FTrack* track); // the record whose slots the rows fill
    std::span<const KM4FBoxDescriptor> rows;
};

extern const KM4FChildList KM4FFileChildren;
extern const KM4FChildList KM4FMoovChildren;
extern const KM4FChildList KM4FTrakChildren;
extern const KM4FChildList KM4FEdtsChildren;
extern const KM4FChildList KM4FMdiaChildren;
extern const KM4FChildList KM4FMinfChildren;
extern const KM4FChildList KM4FDinfChildren;
extern const KM4FChildList KM4FStblChildren;
extern const KM4FChildList KM4FUdtaChildren;
extern const KM4FChildList KM4FTrackUsmtChildren;
extern const KM4FChildList KM4FMovieUsmtChildren;

inline constexpr KM4FUuid KM4FProfUuid = {0x50, 0x52, 0x4F, 0x46, 0x21, 0xD2, 0x4F, 0xCE,
                                          0xBB, 0x88, 0x69, 0x5C, 0xFA, 0xC9, 0xC7, 0x40};
inline constexpr KM4FUuid KM4FUsmtUuid = {0x55, 0x53, 0x4D, 0x54, 0x21, 0xD2, 0x4F, 0xCE,
                                          0xBB, 0x88, 0x69, 0x5C, 0xFA, 0xC9, 0xC7, 0x40};

using KM4FUnknownBox = KM4FError (*)(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack* track);

KM4FError ReadBoxHeader(KM4FMovie* movie, KM4FBoxHeader* header);
KM4FError ReadChunkHeader(KM4FMovie* movie, KM4FBoxHeader* header);
KM4FError SkipBox(KM4FMovie* movie, const KM4FBoxHeader* header);
KM4FError SkipChunk(KM4FMovie* movie, const KM4FBoxHeader* header);
KM4FError BeginBox(KM4FMovie* movie, KM4FBoxHeader* header);
KM4FError EndBox(KM4FMovie* movie, KM4FBoxHeader* header);
void SetBoxHeader(KM4FBoxHeader* header, uint32_t type, const KM4FUuid* uuid, uint64_t start, uint64_t end,
                  uint64_t size);
KM4FError WriteFreeBox(KM4FMovie* movie, const KM4FBoxHeader* region);

KM4FError CreateChildBox(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list, uint32_t id);
KM4FError DestroyChildBox(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list, uint32_t id);
void DestroyChildren(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list);

// Reads the children up to the end of the parent. Damage ends the reading, not the open: what was read so far stays.
KM4FError ParseChildren(KM4FMovie& movie, const KM4FBoxHeader& parent, KM4FTrack* track, const KM4FChildList& list,
                        KM4FUnknownBox unknown = nullptr);
uint64_t ChildrenSize(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list);
KM4FError WriteChildren(KM4FMovie& movie, KM4FTrack* track, const KM4FChildList& list);

// The same for any record with slots, as sample entries are.
KM4FError CreateRecord(const KM4FBoxDescriptor& row, void* parent, void** record);
uint64_t RecordsSize(KM4FMovie& movie, const KM4FPlace& place, std::span<const KM4FBoxDescriptor> rows);
KM4FError WriteRecords(KM4FMovie& movie, const KM4FPlace& place, std::span<const KM4FBoxDescriptor> rows);

// One box with a known payload size, written by a function (movie) -> KM4FError.
template <class Payload>
KM4FError WriteBox(KM4FMovie& movie, uint32_t type, const KM4FUuid* uuid, uint64_t payloadSize, Payload&& payload)
{
    KM4FBoxHeader header;
    SetBoxHeader(&header, type, uuid, 0, 0, payloadSize + (uuid ? 24 : 8));
    KM4F_TRY(BeginBox(&movie, &header));
    KM4F_TRY(payload());
    return EndBox(&movie, &header);
}

// The record of a box of the schema, null when it is absent.
void* KM4F_GetMovieBox(KM4FRoot* root, uint32_t id);
void* KM4F_GetTrackBox(KM4FTrack* track, uint32_t id);

// Whether a box has the name but for one byte, which is damaged then.
constexpr bool IsMisspelled(uint32_t type, uint32_t name)
{
    const uint32_t difference = type ^ name;
    return difference && (!(difference & 0x00FFFFFF) || !(difference & 0xFF00FFFF) || !(difference & 0xFFFF00FF) ||
                          !(difference & 0xFFFFFF00));
}

// The boxes between the stream's position and an end: each is bounded by the end, and left behind by the next step.
class KM4FBoxWalker
{
public:
    KM4FBoxWalker(KM4FMovie& movie, uint64_t end) : m_movie(movie), m_end(end) {}
    // False at the end, or at a box that cannot be read or does not fit.
    bool Next(KM4FBoxHeader& box);
    // Whether the boxes so far are all.
    bool IsAtEnd() const { return m_next >= m_end; }
    // Goes on with what the box handed out last holds, instead of passing over it.
    void Enter() { m_next = 0; }

private:
    KM4FMovie& m_movie;
    uint64_t m_end;
    uint64_t m_next = 0; // end of the box handed out last; 0 at first
};
