/*
 * Opens a movie by parsing or creating its tree of boxes, and on closing writes the tree back. The
 * tree under movie.root is shared by all steps, and tables of rows such as KM4FFileChildren and
 * KM4FMoovChildren steer how it is parsed, measured and written. The stream position is shared
 * too, so many steps depend on the seek or read before them. For a written movie KM4F_Finalize
 * completes the tracks first; then KM4F_Close puts the file-level boxes into movie.freeRegions,
 * the gaps around the media data.
 */
#include "Mp4/KM4FMovie.h"

#include "Mp4/KM4FAsf.h"
#include "Mp4/KM4FAvi.h"
#include "Mp4/KM4FConfig.h"
#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FMetadata.h"
#include "Mp4/KM4FSchema.h"

#include <zlib.h>

#include <algorithm>

KM4FMovie::KM4FMovie() = default;
KM4FMovie::~KM4FMovie() = default;

namespace
{

constexpr uint32_t kPspReserve = 148;

// A file counts as a box file if its first box is one of these; otherwise DetectAndParse tries the
// other formats.
constexpr uint32_t kFirstBoxes[] = {FourCC("ftyp"), FourCC("mdat"), FourCC("moov"), FourCC("wide"), FourCC("free"),
                                    FourCC("skip"), FourCC("moof"), FourCC("mfra"), FourCC("pnot"), FourCC("uuid")};

void AddFreeRegion(KM4FMovie& movie, uint64_t start)
{
    KM4FBoxHeader region;
    // End and size stay 0 because the region is open; they are filled in once it is known what
    // follows.
    SetBoxHeader(&region, FourCC("free"), nullptr, start, 0, 0);
    movie.freeRegions.push_back(region);
}

// ---- the "moov" box

KM4FError ParseTrakBox(KM4FMovie& movie, const KM4FBoxHeader& header, KM4FTrack*)
{
    // Called for the children of the moov that the table leaves over; other boxes than tracks are
    // ignored.
    if (header.type != FourCC("trak"))
        return KM4F_Ok;
    // The track needs its place in the tree before its children are parsed, since they are stored
    // in it. It is taken out again below if it turns out to be useless.
    KM4FTrack* track = InsertTrackSlot(movie, *movie.root, 0);
    // A damaged track is dropped; the movie opens without it.
    const KM4FError result = ParseChildren(movie, header, track, KM4FTrakChildren);
    const bool isLost = result || !track->tkhd;
    if (!isLost && Handler(track))
        return KM4F_Ok;
    // Reads the whole box once more to judge from its raw bytes whether something that could be
    // shown is lost.
    std::vector<uint8_t> bytes(header.end - header.start);
    KM4F_TRY(Seek(&movie, header.start));
    KM4F_TRY(ReadBytes(&movie, bytes.data(), static_cast<uint32_t>(bytes.size())));
    const bool isMissed = MayBeShown(bytes);
    movie.isDamaged |= isMissed;
    // A track with a tkhd but no handler stays if it may be shown, and ParseBoxFile then refuses
    // the movie. One that can't be shown is removed without marking the movie as damaged.
    if (isLost || !isMissed)
        RemoveTrack(movie, *movie.root, track);
    // Running out of memory says nothing about the file, so this alone is passed on.
    return result == KM4F_OutOfMemory ? result : KM4F_Ok;
}

KM4FError WriteMoovChildren(KM4FMovie& movie)
{
    KM4F_TRY(WriteChildren(movie, nullptr, KM4FMoovChildren));
    KM4FMoov& moov = *movie.root->moov;
    for (const auto& track : moov.tracks)
        if (HandlerKind(track.get()))
            KM4F_TRY(WriteBox(movie, FourCC("trak"), nullptr, ChildrenSize(movie, track.get(), KM4FTrakChildren),
                              [&] { return WriteChildren(movie, track.get(), KM4FTrakChildren); }));
    if (moov.usmt)
        KM4F_TRY(WriteBox(movie, FourCC("uuid"), &KM4FUsmtUuid, ChildrenSize(movie, nullptr, KM4FMovieUsmtChildren),
                          [&] { return WriteChildren(movie, nullptr, KM4FMovieUsmtChildren); }));
    if (moov.udta)
        KM4F_TRY(WriteBox(movie, FourCC("udta"), nullptr, ChildrenSize(movie, nullptr, KM4FUdtaChildren),
                          [&] { return WriteChildren(movie, nullptr, KM4FUdtaChildren); }));
    return KM4F_Ok;
}

// The whole content of the moov, built in memory so that a file sees one large write.
KM4FError BuildMoov(KM4FMovie& movie, std::vector<uint8_t>& content)
{
    // Until this object goes out of scope, writes and reads of the movie go to memory; WriteMoov
    // relies on the file being back in place after the call.
    KM4FMemoryRedirect memory(movie);
    KM4F_TRY(memory.Result());
    KM4F_TRY(WriteMoovChildren(movie));
    // The length comes from what was really written, not from MoovSize.
    content.resize(GetStreamSize(&movie));
    KM4F_TRY(Seek(&movie, 0));
    return ReadBytes(&movie, content.data(), static_cast<uint32_t>(content.size()));
}

KM4FError WriteMoov(KM4FMovie& movie, const KM4FPlace&, void*)
{
    std::vector<uint8_t> content;
    KM4F_TRY(BuildMoov(movie, content));
    return WriteBytes(&movie, content.data(), static_cast<uint32_t>(content.size()));
}

uint64_t MoovSize(KM4FMovie& movie, const KM4FPlace&, void* record)
{
    uint64_t size = ChildrenSize(movie, nullptr, KM4FMoovChildren);
    for (const auto& track : static_cast<KM4FMoov*>(record)->tracks)
        if (HandlerKind(track.get()))
            size += ChildrenSize(movie, track.get(), KM4FTrakChildren) + 8;
    return size;
}

// ---- compressed headers

KM4FError Inflate(KM4FMovie& movie, const KM4FBoxHeader& box, std::unique_ptr<uint8_t[]>& header, uint32_t& size)
{
    KM4FFieldReader io(movie, box.end);
    std::vector<uint8_t> packed;
    // The box starts with the unpacked size, and the packed bytes follow.
    io.U32(size);
    KM4F_TRY(io.Result());
    if (!io.Remaining())
        return KM4F_Malformed;
    io.Bytes(packed, io.Remaining());
    KM4F_TRY(io.Result());
    // No deflated stream grows more than this; a larger size is a lie that would only cost memory.
    if (size > packed.size() * uint64_t{1032} + 64)
        return KM4F_BadCompression;
    // The size is bounded by the test above: 100 packed bytes allow at most 103264. A size of 0
    // still gets one byte.
    header.reset(new uint8_t[size ? size : 1]);
    // Goes in as the room in the buffer and comes out as the bytes produced. Fewer than stated is
    // accepted, and size is then set to the real number.
    uLongf inflated = size;
    if (uncompress(header.get(), &inflated, packed.data(), packed.size()) != Z_OK)
        return KM4F_BadCompression;
    size = static_cast<uint32_t>(inflated);
    return KM4F_Ok;
}

KM4FError ParseCompressedMoov(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    // The unpacked moov is parsed by the same functions, so one that again holds a compressed moov
    // would nest without end.
    if (movie.inCompressedHeader)
        return KM4F_Malformed;
    KM4FBoxWalker children(movie, header.end);
    KM4FBoxHeader box;
    if (!children.Next(box) || box.type != FourCC("dcom"))
        return KM4F_Malformed;
    // The box must hold its 8 bytes of header and the four of the method; the read relies on the
    // stream standing right behind the header.
    if (box.size < 12 || ReadU32BE(&movie) != FourCC("zlib"))
        return KM4F_UnknownCompression;
    if (!children.Next(box) || box.type != FourCC("cmvd"))
        return KM4F_Malformed;
    std::unique_ptr<uint8_t[]> inflated;
    uint32_t size = 0;
    KM4F_TRY(Inflate(movie, box, inflated, size));

    // Declared after the buffer, so it is destroyed before it and the movie doesn't read from
    // freed memory.
    KM4FMemoryRedirect memory(movie, inflated.get(), size);
    KM4F_TRY(memory.Result());
    if (ReadBoxHeader(&movie, &box) || box.type != FourCC("moov") || box.end > size)
        return KM4F_Malformed;
    // The moov being parsed is replaced by a new one, and its metadata goes too, so that nothing
    // read before the compressed box is mixed with the unpacked content. Pointers to the old moov
    // are invalid from here on.
    KM4F_TRY(DestroyChildBox(movie, nullptr, KM4FFileChildren, KM4FBox_moov));
    FreeMetadataItems(movie);
    KM4F_TRY(CreateChildBox(movie, nullptr, KM4FFileChildren, KM4FBox_moov));
    movie.inCompressedHeader = true;
    // The result is held back so that the flag is cleared after a failure as well.
    const KM4FError result = ParseMoov(movie, box);
    movie.inCompressedHeader = false;
    return result;
}

// ---- "ftyp"

template <class Io> void FileTypeFields(Io& io, KM4FFileType& r)
{
    io.U32(r.majorBrand);
    io.U32(r.minorVersion);
    uint64_t count = r.compatibleBrands.size();
    // The file has no count of brands; they fill the rest of the box. A box of 24 bytes has 8 of
    // header and 8 of fields, which leaves 8 for 2 brands.
    if constexpr (Io::reading)
        count = io.Remaining() / 4;
    io.Entries(r.compatibleBrands, count, 4, [](auto& entry, uint32_t& brand) { entry.U32(brand); });
}

KM4FError ParseFileType(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    KM4FFieldReader io(movie, header.end);
    FileTypeFields(io, *static_cast<KM4FFileType*>(record));
    // The "ftyp" stays as it is in an updated file, so the region that may be overwritten starts
    // right behind it.
    if (movie.mode == KM4FOpenUpdate && !movie.freeRegions.empty())
        movie.freeRegions.back().start = header.end;
    return io.Result();
}

uint64_t FileTypeSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    // Content alone: two words and 4 for a brand. The 8 bytes of the box header are left to the
    // caller.
    return 8 + 4 * static_cast<KM4FFileType*>(record)->compatibleBrands.size();
}

KM4FError SetCompatibleBrands(KM4FFileType& ftyp, const uint32_t* brands, uint32_t count)
{
    // At least one brand is required, so creating a movie without any fails.
    if (!brands || !count)
        return KM4F_BadArgument;
    ftyp.compatibleBrands.assign(brands, brands + count);
    return KM4F_Ok;
}

// ---- opening

bool IsQuickTimeTrack(const KM4FTrack* track)
{
    const KM4FHandler* handler = Handler(track);
    const KM4FVisualSampleEntry* entry = VisualEntry(track);
    const KM4FMediaInformation* minf = MediaInformation(track);
    const KM4FDataReferences* dref = minf && minf->dinf ? minf->dinf->dref.get() : nullptr;
    // One of these marks is enough. The handler is used without a test, so the caller has to make
    // sure that the track has one.
    return handler->manufacturer == FourCC("appl") || handler->preDefined || (entry && entry->vendor) ||
           (dref && !dref->entries.empty() && dref->entries[0].kind == KM4FDataReferenceAlias);
}

// A box between fragments that is a damaged one, or stands there because the size of the box before it is wrong.
bool IsLostFragment(uint32_t type)
{
    constexpr uint32_t inFragments[] = {FourCC("mfhd"), FourCC("traf"), FourCC("tfhd"), FourCC("trun")};
    // A type of 0 isn't taken as a sign of damage; other types with unprintable characters are.
    return IsMisspelled(type, FourCC("moof")) || std::ranges::find(inFragments, type) != std::end(inFragments) ||
           (type && !IsPrintableFourCC(type));
}

KM4FError ParseBoxFile(KM4FMovie& movie)
{
    movie.kind = KM4FFileMp4;
    KM4FBoxHeader file;
    // A made-up box that spans the whole file, so that the file level can be parsed like the
    // children of any box.
    SetBoxHeader(&file, FourCC("mp4 "), nullptr, 0, movie.fileSize, movie.fileSize);
    const auto unknown = [](KM4FMovie& inMovie, const KM4FBoxHeader& header, KM4FTrack*) {
        const KM4FMoov* moov = inMovie.root->moov.get();
        // Depends on the order in the file: boxes before the moov aren't judged, because it isn't
        // known yet whether the movie is fragmented.
        inMovie.isDamaged |= moov && moov->mvex && IsLostFragment(header.type);
        return MergeFileLevelUdta(inMovie, header);
    };
    KM4F_TRY(ParseChildren(movie, file, nullptr, KM4FFileChildren, unknown));
    KM4FRoot& root = *movie.root;
    if (!root.moov)
        return KM4F_Missing;
    movie.isDamaged |= root.moov->mvex && Tell(&movie) != movie.fileSize; // fragments behind that aren't seen
    if (root.ftyp && root.ftyp->majorBrand == FourCC("qt  "))
        movie.kind = KM4FFileQuickTime;
    for (const auto& track : root.moov->tracks)
    {
        if (!Handler(track.get()))
            return KM4F_Missing;
        // One such track makes the whole movie a QuickTime one, whatever the brand says.
        if (IsQuickTimeTrack(track.get()))
            movie.kind = KM4FFileQuickTime;
        if (movie.mode != KM4FOpenScan)
            NormalizeCompositionOffsets(track.get());
    }
    KM4F_TRY(ComputeDurations(movie, root));
    if (movie.mode == KM4FOpenUpdate)
        SetNextTrackId(movie, root);
    return KM4F_Ok;
}

KM4FError DetectAndParse(KM4FMovie& movie, const KM4FOpenParams& params)
{
    movie.fileSize = GetStreamSize(&movie);
    movie.root = std::make_unique<KM4FRoot>();
    KM4FBoxHeader header;
    ReadBoxHeader(&movie, &header);
    KM4F_TRY(Seek(&movie, 0));
    if (std::ranges::find(kFirstBoxes, header.type) != std::end(kFirstBoxes))
        return ParseBoxFile(movie);
    if (movie.mode == KM4FOpenUpdate)
        return KM4F_Unsupported; // only box files can be written

    KM4FBoxHeader chunk;
    ReadChunkHeader(&movie, &chunk);
    // Relies on the stream standing behind the chunk header: the word that follows "RIFF" and its
    // size names the form.
    const uint32_t form = ReadU32BE(&movie);
    KM4F_TRY(Seek(&movie, 0));
    if (chunk.type == FourCC("RIFF") && form == FourCC("AVI "))
    {
        movie.kind = KM4FFileAvi;
        return OpenAviMovie(movie, params);
    }
    // ASF files are opened for scanning alone; in read mode they end as unsupported.
    if (movie.mode == KM4FOpenScan && IsAsfFile(movie))
    {
        movie.kind = KM4FFileAsf;
        return OpenAsfMovie(movie);
    }
    return KM4F_Unsupported;
}

KM4FError CreateReadCursors(KM4FMovie& movie)
{
    for (const auto& track : movie.root->moov->tracks)
    {
        // Tables that say nothing are dropped before the cursor is made, so that it is set up on
        // the tables that remain.
        DropTrivialCompositionOffsets(movie, track.get());
        DropTrivialSyncSamples(movie, track.get());
        track->cursor = std::make_unique<KM4FTrackReadIndex>();
        uint32_t index = 0;
        uint64_t time = 0;
        // Puts the cursor on the first sample. Just a missing part or a lack of memory stops the
        // open.
        const KM4FError result =
            KM4F_SeekSample(&movie, track->tkhd->trackId, KM4FSeekByIndex, &index, &time, 1, 1, nullptr);
        if (result == KM4F_Missing || result == KM4F_OutOfMemory)
            return result;
        // Tables that do not belong together leave the cursor where reading says so.
    }
    return KM4F_Ok;
}

KM4FError CreateMovieTree(KM4FMovie& movie, const KM4FOpenParams& params)
{
    movie.flags = params.flags;
    movie.kind = KM4FFileMp4;
    movie.root = std::make_unique<KM4FRoot>();
    // Parents come before children: mvhd below needs the moov, and kdrm needs the udta.
    for (const uint32_t box : {KM4FBox_ftyp, KM4FBox_moov})
        KM4F_TRY(CreateChildBox(movie, nullptr, KM4FFileChildren, box));
    KM4FFileType& ftyp = *movie.root->ftyp;
    ftyp.majorBrand = params.majorBrand;
    ftyp.minorVersion = params.minorVersion;
    KM4F_TRY(SetCompatibleBrands(ftyp, params.compatibleBrands, params.compatibleBrandCount));
    KM4F_TRY(CreateChildBox(movie, nullptr, KM4FMoovChildren, KM4FBox_mvhd));
    movie.root->moov->mvhd->timescale = params.timescale;
    if (movie.flags & KM4FMoviePsp)
        KM4F_TRY(CreateChildBox(movie, nullptr, KM4FFileChildren, KM4FBox_PROF));
    if (movie.flags & KM4FMovieKdrm)
    {
        KM4F_TRY(CreateChildBox(movie, nullptr, KM4FMoovChildren, KM4FBox_udta));
        KM4F_TRY(CreateChildBox(movie, nullptr, KM4FUdtaChildren, KM4FBox_kdrm));
    }
    return KM4F_Ok;
}

KM4FError WriteFileStart(KM4FMovie& movie, const KM4FOpenParams& params)
{
    KM4FFileType& ftyp = *movie.root->ftyp;
    // The "ftyp" gets its final place now. Its table entry has no write function, so
    // WriteFileLevelBoxes doesn't write it a second time.
    KM4F_TRY(WriteBox(movie, FourCC("ftyp"), nullptr, FileTypeSize(movie, {}, &ftyp), [&] {
        KM4FFieldWriter io(movie, {});
        FileTypeFields(io, ftyp);
        return io.Result();
    }));
    movie.expectedMediaSize = params.expectedMediaSize;
    // OpenByMode has added this region before the call; it now starts behind the "ftyp".
    KM4FBoxHeader& region = movie.freeRegions.front();
    region.start = Tell(&movie);
    const bool isPsp = movie.flags & KM4FMoviePsp;
    const uint32_t reserve = isPsp ? std::max(params.reserveSize, kPspReserve) : params.reserveSize;
    // A "free" box has a header of 8 bytes, so a reserve below 9 would give no room and is left
    // out. The region then stays open.
    if (reserve < 9)
        return KM4F_Ok;
    region.end = region.start + reserve;
    region.size = reserve;
    return WriteFreeBox(&movie, &region);
}

KM4FError OpenByMode(KM4FMovie& movie, const KM4FOpenParams& params)
{
    switch (movie.mode)
    {
    case KM4FOpenRead:
        KM4F_TRY(DetectAndParse(movie, params));
        return CreateReadCursors(movie);
    case KM4FOpenScan:
        return DetectAndParse(movie, params);
    case KM4FOpenCreate:
        AddFreeRegion(movie, Tell(&movie));
        KM4F_TRY(CreateMovieTree(movie, params));
        return WriteFileStart(movie, params);
    // KM4F_Open refuses larger modes, so this is KM4FOpenUpdate. The region has to exist before
    // parsing because ParseFileType moves its start.
    default: {
        AddFreeRegion(movie, Tell(&movie));
        KM4F_TRY(DetectAndParse(movie, params));
        // New samples overwrite the old header, so what cannot be written again is refused while the file is whole.
        std::vector<uint8_t> content;
        // A trial run: the content is thrown away, and just the error counts.
        KM4F_TRY(BuildMoov(movie, content));
        return Seek(&movie, movie.freeRegions.back().start);
    }
    }
}

// ---- closing

// Puts the file-level boxes into the first free regions that have room for them, and covers what is left over.
KM4FError WriteFileLevelBoxes(KM4FMovie& movie)
{
    KM4FRoot& root = *movie.root;
    // Kept outside the loop over the regions, so the boxes keep the order of the table. One that
    // doesn't fit waits for the next region, and so do those behind it.
    auto row = KM4FFileChildren.rows.begin();
    const auto end = KM4FFileChildren.rows.end();
    for (size_t i = 0; i < movie.freeRegions.size(); ++i)
    {
        const KM4FBoxHeader& region = movie.freeRegions[i];
        const bool isLast = i + 1 == movie.freeRegions.size();
        KM4F_TRY(Seek(&movie, region.start));
        uint64_t position = region.start;
        for (; row != end; ++row)
        {
            // A row without a record or a write function has nothing to put out here.
            void* record = row->slot.get && row->functions->write ? row->slot.get(&root) : nullptr;
            if (!record)
                continue;
            const KM4FPlace place{nullptr, &root};
            const uint64_t size = row->functions->size(movie, place, record);
            const uint64_t total = size + row->HeaderSize();
            const uint64_t room = region.end - position;
            // What is left must be nothing or enough for the header of a "free" box. In a region
            // of 100 bytes a box of 92 or 100 fits, one of 95 doesn't. The last region can grow
            // with the file and takes whatever remains.
            if (!isLast && total + 8 > room && total != room)
                break;
            KM4F_TRY(WriteBox(movie, row->type, row->type == FourCC("uuid") ? &row->uuid : nullptr, size,
                              [&] { return row->functions->write(movie, place, record); }));
            position = Tell(&movie);
        }
        if (isLast)
        {
            // In an updated file old bytes may lie behind the new boxes. The maximum keeps the
            // subtraction from wrapping when the boxes reach past the former end.
            const uint64_t left = std::max(GetStreamSize(&movie), position) - position;
            KM4FBoxHeader rest;
            // Fewer than 8 leftover bytes can't hold a header, so the box is made 8 long and the
            // file grows a little: 3 left over means 5 more.
            SetBoxHeader(&rest, FourCC("free"), nullptr, position, 0, std::max<uint64_t>(left, 8));
            return left ? WriteFreeBox(&movie, &rest) : KM4F_Ok;
        }
        // Checks what was really written against the region before the rest is covered, as the
        // choice above went by the computed sizes.
        if (position > region.end || (position != region.end && region.end - position < 8))
            return KM4F_Missing;
        KM4FBoxHeader rest;
        SetBoxHeader(&rest, FourCC("free"), nullptr, position, region.end, region.end - position);
        if (rest.size)
            KM4F_TRY(WriteFreeBox(&movie, &rest));
    }
    return KM4F_Ok;
}

KM4FError FinishFile(KM4FMovie& movie)
{
    // The caller may have finalized the movie already, and a second call would fail with
    // KM4F_WrongState.
    if (!movie.finalized)
        KM4F_TRY(KM4F_Finalize(&movie));
    // With media data there are two places for the boxes: the gap in front of it and the open end
    // behind it. If "mdat" starts at 1032 and ends at 9000, the last region is closed at 1032 and
    // a new one starts at 9000. Without media data the one open region is enough.
    if (movie.mediaData.type == FourCC("mdat"))
    {
        KM4F_TRY(EndBox(&movie, &movie.mediaData));
        KM4FBoxHeader& last = movie.freeRegions.back();
        last.end = movie.mediaData.start;
        last.size = last.end - last.start;
        AddFreeRegion(movie, Tell(&movie));
    }
    return WriteFileLevelBoxes(movie);
}

} // namespace

constinit const KM4FBoxFunctions KM4FFtypBox = {nullptr, ParseFileType, nullptr, FileTypeSize};
constinit const KM4FBoxFunctions KM4FCmovBox = {nullptr, ParseCompressedMoov, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FMoovBox = {
    nullptr,
    [](KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*) { return ParseMoov(movie, header); },
    WriteMoov, MoovSize};

KM4FError ParseMoov(KM4FMovie& movie, const KM4FBoxHeader& header)
{
    // Looks at the first child to see whether the moov is compressed, then goes back, since
    // parsing has to start at that child.
    const uint64_t start = Tell(&movie);
    KM4FBoxHeader first;
    const bool hasChild = start < header.end && !ReadBoxHeader(&movie, &first);
    KM4F_TRY(Seek(&movie, start));
    // An unpacked moov is in memory already, so buffering it again would gain nothing. A
    // compressed one is read directly, too, as its content gets a buffer of its own.
    const bool inMemory = movie.work.read == KM4FMemoryCallbacks.read;
    if (inMemory || movie.mode != KM4FOpenRead || movie.noBuffer || !hasChild || first.type == FourCC("cmov") ||
        header.size > UINT32_MAX)
        return ParseChildren(movie, header, nullptr, KM4FMoovChildren, ParseTrakBox);

    // One large read instead of thousands of small ones.
    const auto size = static_cast<uint32_t>(header.size);
    std::vector<uint8_t> buffer(size);
    // The buffer starts with the header of the moov, so the header is read again to get one that
    // counts from the start of the buffer. Positions noted while parsing from it count from there
    // as well, not from the start of the file.
    KM4F_TRY(Seek(&movie, header.start));
    KM4F_TRY(ReadBytes(&movie, buffer.data(), size));
    KM4FMemoryRedirect memory(movie, buffer.data(), size);
    KM4F_TRY(memory.Result());
    KM4FBoxHeader inBuffer;
    KM4F_TRY(ReadBoxHeader(&movie, &inBuffer));
    inBuffer.end = size;
    return ParseChildren(movie, inBuffer, nullptr, KM4FMoovChildren, ParseTrakBox);
}

KM4FError KM4F_Open(KM4FMovie** out, const KM4FOpenParams* params, uint32_t mode)
{
    if (!out || !params)
        return KM4F_BadArgument;
    *out = nullptr;
    if (mode > KM4FOpenUpdate)
        return KM4F_BadArgument;
    // Lives outside the wrapped function, so that the stream can still be closed if opening fails
    // halfway.
    std::unique_ptr<KM4FMovie> movie;
    const KM4FError result = WithoutExceptions([&]() -> KM4FError {
        movie = std::make_unique<KM4FMovie>();
        movie->samplesPerChunk = params->samplesPerChunk ? params->samplesPerChunk : 16;
        KM4F_TRY(InitStream(movie.get(), params, mode));
        return OpenByMode(*movie, *params);
    });
    // From here on the caller owns the movie and gives it back through KM4F_Close. After a failure
    // the caller gets null.
    if (!result)
        *out = movie.release();
    else if (movie)
        CloseStream(movie.get());
    return result;
}

KM4FError KM4F_Finalize(KM4FMovie* movie)
{
    if (!movie)
        return KM4F_BadArgument;
    if (movie->finalized || (movie->mode != KM4FOpenCreate && movie->mode != KM4FOpenUpdate))
        return KM4F_WrongState;
    return WithoutExceptions([&]() -> KM4FError {
        static constexpr uint32_t sound[] = {KM4FHandlerSound};
        static constexpr uint32_t subtitles[] = {KM4FHandlerSubpicture, KM4FHandlerSubtitle, KM4FHandlerText};
        // The open chunk has to be closed before the tracks are finished, so that its samples are
        // part of the tables.
        KM4F_TRY(CloseChunk(*movie));
        KM4F_TRY(FinishTracks(*movie, *movie->root));
        ApplyAlternateGroups(*movie, sound);
        // The three kinds of subtitle tracks are handed over as one set, apart from the sound
        // tracks.
        ApplyAlternateGroups(*movie, subtitles);
        // Set last: after a failure the movie doesn't count as finalized, and FinishFile tries
        // again on closing.
        movie->finalized = true;
        return KM4F_Ok;
    });
}

KM4FError KM4F_Close(KM4FMovie* movie)
{
    if (!movie)
        return KM4F_BadArgument;
    // Frees the movie on the way out, so the pointer is dead after the call even if an error is
    // returned.
    const std::unique_ptr<KM4FMovie> owner(movie);
    KM4FError result = KM4F_Ok;
    const bool isWritten = movie->mode == KM4FOpenCreate || movie->mode == KM4FOpenUpdate;
    if (isWritten)
        result = WithoutExceptions([&] { return FinishFile(*movie); });
    // The stream is closed even when writing has failed. The first error is the one reported, and
    // an error from closing counts just for written movies.
    const KM4FError closed = CloseStream(movie);
    return isWritten && !result ? closed : result;
}

KM4FError KM4F_GetMovieSize(KM4FMovie* movie, KM4FMovieSize* size, uint32_t what)
{
    if (!movie || !size)
        return KM4F_BadArgument;
    *size = {};
    if (!movie->root)
        return KM4F_Missing;
    KM4FRoot& root = *movie->root;
    if (what & KM4FSizeOfBoxes)
    {
        // FileTypeSize leaves out the box header, hence the 8.
        size->fileTypeSize = root.ftyp ? static_cast<uint32_t>(FileTypeSize(*movie, {}, root.ftyp.get()) + 8) : 0;
        size->boxesSize = static_cast<uint32_t>(ChildrenSize(*movie, nullptr, KM4FFileChildren));
    }
    if (what & KM4FSizeOfMedia && root.moov)
        for (const auto& track : root.moov->tracks)
            size->mediaSize += TotalSampleSize(track.get());
    return KM4F_Ok;
}

KM4FError KM4F_GetMovieInfo(KM4FMovie* movie, KM4FMovieInfo* info)
{
    if (!movie || !info)
        return KM4F_BadArgument;
    *info = {};
    const KM4FMoov* moov = movie->root ? movie->root->moov.get() : nullptr;
    if (!moov || !moov->mvhd)
        return KM4F_Missing;
    // Borrowed from the movie, so it is valid until the movie is closed.
    info->root = movie->root.get();
    info->timescale = moov->mvhd->timescale;
    info->duration = moov->mvhd->duration;
    info->kind = movie->kind;
    info->trackCount = static_cast<uint32_t>(moov->tracks.size());
    // Of the flags given on opening just this one is passed on; the others are derived below from
    // the brand and the boxes found.
    info->flags = movie->flags & KM4FMovieLongDescriptors;
    if (movie->root->ftyp && movie->root->ftyp->majorBrand == FourCC("MSNV"))
        info->flags |= KM4FMoviePsp;
    if (moov->udta && moov->udta->kdrm)
        info->flags |= KM4FMovieKdrm;
    for (const auto& track : moov->tracks)
    {
        KM4FTrackCount* count = nullptr;
        switch (HandlerKind(track.get()))
        {
        case KM4FHandlerVideo:
        case KM4FHandlerInterleaved:
            count = &info->video;
            if (const auto* entry = VisualEntry(track.get()); entry && entry->ipod)
                info->flags |= KM4FMovieIpod;
            break;
        case KM4FHandlerSound:
            count = &info->audio;
            break;
        case KM4FHandlerSubpicture:
            count = &info->subpicture;
            break;
        case KM4FHandlerSubtitle:
            count = &info->subtitle;
            break;
        case KM4FHandlerText:
            count = &info->text;
            break;
        default:
            // Tracks of other kinds show up in trackCount alone, so the counts by kind may add up
            // to less.
            continue;
        }
        // True for the first track of its kind, while the count is still 0. If that track has no
        // tkhd, firstId stays 0, even when later ones have an ID.
        if (!count->count++ && track->tkhd)
            count->firstId = track->tkhd->trackId;
    }
    return KM4F_Ok;
}
