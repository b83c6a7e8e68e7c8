/*
 * Collects the texts, pictures and chapters of a movie from several box layouts, and writes the
 * iTunes items and the chapters back. The parsers first register an item with AddMetadataItem and
 * then append values with AddValue, which refuses a key that isn't registered. Items sit in
 * movie.metadata, and movie.metadataIndex maps kind and folded key to a position there, so the two
 * must change together and items can't be reordered or removed singly. Damaged metadata is mostly
 * skipped rather than reported, so that the movie still opens. The size functions must count
 * exactly what the write functions put out.
 */
#include "Mp4/KM4FMetadata.h"

#include "Mp4/KM4FFields.h"
#include "Mp4/KM4FSchema.h"

#include <algorithm>

namespace
{

// Limit in bytes for item keys and chapter titles. The length of a title is stored in one byte, so
// a larger limit couldn't be written.
constexpr size_t kMaxText = 255;

// Codes of boxes, a blank between them. Those in the second list have the byte A9 in front.
constexpr std::string_view k3gppBoxes = "titl dscp cprt perf auth gnre rtng clsf kywd loci albm yrrc ID32";
constexpr std::string_view kQuickTimeTexts =
    "arg ark cok com cpy day dir ed1 ed2 ed3 ed4 ed5 ed6 ed7 ed8 ed9 fmt inf isr lab lal mak mal nak nam pdk phg prd "
    "prf "
    "prk prl req snk snm src swf swk swr wrt ART alb cmt gen grp lyr mod too trk xyz";
// Codes have four characters here, so "ptv " brings its own blank before the separating one. With
// one blank less, IsListed would lose its step for the codes behind it.
constexpr std::string_view kQuickTimeAtoms = "AllF hinf hnti name LOOP ptv  SelO WLOC";

// Steps through the list by the length of the code plus one blank, so a match can't begin in the
// middle of an entry. This needs a list whose entries are as long as the code asked for. The last
// entry has no blank behind it, hence the clamp on the step.
bool IsListed(std::string_view list, std::string_view code)
{
    for (; list.size() >= code.size(); list.remove_prefix(std::min(list.size(), code.size() + 1)))
        if (list.starts_with(code))
            return true;
    return false;
}

// Highest byte first, as the code stands in the file: 0x7469746C gives "titl".
std::string TypeText(uint32_t type)
{
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += static_cast<char>(type >> shift);
    return text;
}

// Kind and folded key of an item: what makes it the same item.
std::string IndexKey(const char* key, uint32_t kind)
{
    // The kind goes in front as one byte, so the same key under two kinds makes two items.
    std::string folded(1, static_cast<char>(kind));
    // The kind already counts as one byte, so up to 255 bytes of the key follow. Just A to Z are
    // folded: "TITL" and "titl" are one item, and so are keys that differ behind byte 255.
    for (; *key && folded.size() <= kMaxText; ++key)
        folded += *key >= 'A' && *key <= 'Z' ? static_cast<char>(*key + 32) : *key;
    return folded;
}

KM4FMoov* MoovOf(KM4FMovie* movie)
{
    return movie->root ? movie->root->moov.get() : nullptr;
}

// Returns the record in the slot and creates it if the slot is empty, so a second box of a kind
// adds to the first instead of replacing it.
template <class Record> Record& Make(std::unique_ptr<Record>& slot)
{
    if (!slot)
        slot = std::make_unique<Record>();
    return *slot;
}

KM4FError AddValue(KM4FMovie& movie, const std::string& key, uint32_t kind, std::vector<uint8_t> bytes,
                   uint32_t attribute)
{
    // The flags looked at below are those of the registered item, which may stem from an earlier
    // box with the same key.
    KM4FMetadataItem* item = FindMetadataItem(&movie, key.c_str(), kind, nullptr);
    if (!item)
        return KM4F_Missing;
    // The last byte is overwritten, not appended, so the length handed in has to include the
    // terminator: "abc" comes as four bytes.
    if (!(item->flags & KM4FMetadataRaw) && !bytes.empty())
        bytes.back() = 0;
    item->values.push_back({std::move(bytes), attribute});
    return KM4F_Ok;
}

// The rest of a box as one raw value.
KM4FError AddWholeBox(KM4FMovie& movie, KM4FFieldReader& io, const std::string& key, uint32_t kind, uint32_t parameter)
{
    std::vector<uint8_t> bytes;
    io.Bytes(bytes, io.Remaining());
    // The bytes are read before the item is registered, so a box that is cut short leaves no empty
    // item behind, and the open goes on.
    if (!io.Good())
        return KM4F_Ok;
    // A repeated box finds its item already there; its bytes then become one more value, and the
    // first parameter stays.
    KM4F_TRY(AddMetadataItem(&movie, key.c_str(), kind, parameter, KM4FMetadataRaw));
    return AddValue(movie, key, kind, std::move(bytes), 0);
}

KM4FError ParseUserDataBox(KM4FMovie& movie, const KM4FBoxHeader& box, KM4FTrack*)
{
    KM4FFieldReader io(movie, box.end);
    const std::string code = TypeText(box.type);
    if (IsListed(k3gppBoxes, code))
    {
        uint32_t versionAndFlags = 0;
        // These boxes start with a word of version and flags. It is kept as the parameter of the
        // item, and the value begins behind it. The QuickTime boxes below have no such head, so
        // their whole content is the value.
        io.U32(versionAndFlags);
        return AddWholeBox(movie, io, code, KM4FMetadata3gpp, versionAndFlags);
    }
    // The A9 byte is cut off because the list holds the three characters behind it. A box in
    // neither list is passed over without an error.
    if (code[0] == '\xA9' ? IsListed(kQuickTimeTexts, code.substr(1)) : IsListed(kQuickTimeAtoms, code))
        return AddWholeBox(movie, io, code, KM4FMetadataQuickTime, 0);
    return KM4F_Ok;
}

KM4FError ParseUdta(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void* record)
{
    auto& udta = *static_cast<KM4FUserData*>(record);
    // A udta beside the moov comes through here with the same record, so start and size belong to
    // the box parsed last, while the items of both are kept.
    udta.start = header.start;
    udta.size = header.size;
    return ParseChildren(movie, header, nullptr, KM4FUdtaChildren, ParseUserDataBox);
}

// ---- iTunes list

std::string ReadText(KM4FMovie& movie, const KM4FBoxHeader& box)
{
    std::string text;
    KM4FFieldReader io(movie, box.end);
    // Passes over version and flags, which stand before the text.
    io.Zeros(4);
    io.Bytes(text, io.Remaining());
    return text;
}

// Takes an item in one of two forms: "data" boxes directly, where the box type is the key, or
// "mean" and "name" first, where the key is the text of "name". An item that fits neither is
// dropped, and its neighbours are still read.
void ParseListItem(KM4FMovie& movie, const KM4FBoxHeader& item)
{
    std::string key = TypeText(item.type);
    uint32_t flags = KM4FMetadataRaw;
    KM4FBoxWalker children(movie, item.end);
    KM4FBoxHeader box;
    if (!children.Next(box))
        return;
    if (box.type == FourCC("mean"))
    {
        // WriteItem puts out this one domain, so an item of another domain would come back under
        // the wrong one and is left out.
        if (ReadText(movie, box) != "com.apple.iTunes" || !children.Next(box) || box.type != FourCC("name"))
            return;
        // Going through c_str cuts the name at its first zero byte, so the key is the same text
        // that AddMetadataItem sees in its C string.
        key = ReadText(movie, box).c_str();
        flags |= KM4FMetadataFreeform;
        if (key.empty() || !children.Next(box))
            return;
    }
    bool added = false;
    // Several "data" boxes in a row are several values of one item; the first box of another type
    // ends the item.
    for (bool more = true; more && box.type == FourCC("data"); more = children.Next(box))
    {
        uint32_t type = 0;
        std::vector<uint8_t> value;
        KM4FFieldReader io(movie, box.end);
        io.U32(type);
        io.Zeros(4); // locale
        if (!io.Good())
            return;
        // The item is registered with the type of its first "data" box. Later boxes may state
        // another type, but there is one parameter per item, and WriteItem gives it to all the
        // values.
        if (!added && AddMetadataItem(&movie, key.c_str(), KM4FMetadataItunes, type, flags))
            return;
        added = true;
        io.Bytes(value, io.Remaining());
        if (io.Good() && !value.empty())
            AddValue(movie, key, KM4FMetadataItunes, std::move(value), 0);
    }
}

KM4FError ParseItunesMeta(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    KM4FFieldReader io(movie, header.end);
    // The children start behind the version and flags, and the walker goes on from where the
    // stream stands, so these four bytes must be consumed first.
    io.Zeros(4);
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader list; io.Good() && children.Next(list);)
        if (list.type == FourCC("ilst"))
        {
            KM4FBoxWalker items(movie, list.end);
            for (KM4FBoxHeader item; items.Next(item);)
                ParseListItem(movie, item);
        }
    return KM4F_Ok;
}

// Size of the whole "hdlr" box that WriteItunesMeta puts out: 8 of header, then 8 zeros, 8
// characters and 10 zeros.
constexpr uint32_t kListHandlerSize = 34;

uint64_t ValueSize(const KM4FMetadataItem& item, const KM4FMetadataValue& value)
{
    // The zero that ends a text is kept in memory but not written, so "abc" with its terminator
    // counts as 3. An empty value has no terminator to take off.
    const bool hasTerminator = !(item.flags & KM4FMetadataRaw) && !value.bytes.empty();
    return value.bytes.size() - hasTerminator;
}

uint64_t ItemSize(const KM4FMetadataItem& item)
{
    // The header takes 8. A freeform item adds a "mean" box of 28 (8 header, 4 version and flags,
    // 16 characters) and a "name" box of 12 plus the key.
    uint64_t size = 8 + (item.flags & KM4FMetadataFreeform ? 28 + 12 + item.key.size() : 0);
    for (const KM4FMetadataValue& value : item.values)
        size += 16 + ValueSize(item, value);
    return size;
}

uint64_t ItunesItemsSize(const KM4FMovie& movie)
{
    uint64_t size = 0;
    for (const KM4FMetadataItem& item : movie.metadata)
        size += item.kind == KM4FMetadataItunes ? ItemSize(item) : 0;
    return size;
}

uint64_t ItunesMetaSize(KM4FMovie& movie, const KM4FPlace&, void*)
{
    const uint64_t items = ItunesItemsSize(movie);
    // Version and flags, the handler box, the header of "ilst" and the items: one item of 29 bytes
    // gives 4 + 34 + 8 + 29 = 75. Without items it is 0, in step with WriteItunesMeta, which then
    // writes nothing.
    return items ? 4 + kListHandlerSize + 8 + items : 0;
}

KM4FError WriteItem(KM4FMovie& movie, const KM4FMetadataItem& item)
{
    // Writes a text behind four zero bytes of version and flags; ItemSize counts these in its 28
    // and 12.
    const auto text = [&movie](uint32_t type, const std::string& value) {
        return WriteBox(movie, type, nullptr, 4 + value.size(), [&] {
            KM4F_TRY(WriteU32BE(&movie, 0));
            return WriteBytes(&movie, value.data(), static_cast<uint32_t>(value.size()));
        });
    };
    const bool freeform = item.flags & KM4FMetadataFreeform;
    std::string type = item.key;
    // A box type has four bytes: a longer key is cut and a shorter one filled with zeros. A
    // freeform item doesn't use this and writes its full key in "name".
    type.resize(4);
    return WriteBox(movie, freeform ? FourCC("----") : FourCC(type), nullptr, ItemSize(item) - 8, [&] {
        if (freeform)
        {
            KM4F_TRY(text(FourCC("mean"), "com.apple.iTunes"));
            KM4F_TRY(text(FourCC("name"), item.key));
        }
        for (const KM4FMetadataValue& value : item.values)
            KM4F_TRY(WriteBox(movie, FourCC("data"), nullptr, 8 + ValueSize(item, value), [&] {
                KM4FFieldWriter io(movie, {});
                uint32_t parameter = item.parameter;
                io.U32(parameter);
                io.Zeros(4);
                io.Bytes(value.bytes, ValueSize(item, value));
                return io.Result();
            }));
        return KM4FError{KM4F_Ok};
    });
}

KM4FError WriteItunesMeta(KM4FMovie& movie, const KM4FPlace&, void*)
{
    const uint64_t size = ItunesItemsSize(movie);
    if (!size)
        return KM4F_Ok;
    KM4F_TRY(WriteU32BE(&movie, 0));
    // The content must come to 26 bytes; a change to the fields below needs the same change in
    // kListHandlerSize.
    KM4F_TRY(WriteBox(movie, FourCC("hdlr"), nullptr, kListHandlerSize - 8, [&] {
        KM4FFieldWriter io(movie, {});
        io.Zeros(8);
        io.Bytes(std::string("mdirappl"), 8);
        io.Zeros(10);
        return io.Result();
    }));
    return WriteBox(movie, FourCC("ilst"), nullptr, size, [&] {
        for (const KM4FMetadataItem& item : movie.metadata)
            if (item.kind == KM4FMetadataItunes)
                KM4F_TRY(WriteItem(movie, item));
        return KM4FError{KM4F_Ok};
    });
}

// ---- QuickTime metadata keys

bool IsMetadataHandler(KM4FFieldReader& io)
{
    uint32_t words[6] = {}; // version and flags, pre-defined, type, reserved
    for (uint32_t& word : words)
        io.U32(word);
    // The handler name that may follow isn't looked at.
    return io.Good() && !words[0] && !words[1] && words[2] == FourCC("mdta") && !words[3] && !words[4] && !words[5];
}

// False where the keys are malformed.
bool ParseKeys(KM4FMovie& movie, const KM4FBoxHeader& box, std::vector<std::string>& keys)
{
    KM4FFieldReader io(movie, box.end);
    uint32_t versionAndFlags = 0;
    uint32_t count = 0;
    io.U32(versionAndFlags);
    io.U32(count);
    if (versionAndFlags)
        return false;
    // The count comes from the file, so the loop also ends with the box. A list with fewer keys
    // than stated is accepted as far as it goes.
    for (; count && io.Good() && io.Remaining(); --count)
    {
        uint32_t size = 0;
        std::string key;
        io.U32(size);
        io.Zeros(4); // name space
        // The size includes itself and the name space, 8 bytes together. Anything smaller would
        // wrap around in the subtraction below.
        if (size < 8)
            return false;
        io.Bytes(key, size - 8);
        if (!io.Good())
            return false;
        key.resize(std::min(std::strlen(key.c_str()), kMaxText));
        // The result is ignored on purpose of the numbering: the values refer to a key by its
        // place in the list, so the key must be pushed even if its item couldn't be added.
        AddMetadataItem(&movie, key.c_str(), KM4FMetadataQuickTime, 0, KM4FMetadataRaw | KM4FMetadataKeys);
        keys.push_back(std::move(key));
    }
    return true;
}

void ParseKeyValues(KM4FMovie& movie, const KM4FBoxHeader& list, const std::vector<std::string>& keys)
{
    KM4FBoxWalker items(movie, list.end);
    for (KM4FBoxHeader item; items.Next(item);)
    {
        // The type of such an item is the number of its key, counted from 1: type 2 means keys[1].
        // With fewer than 17 bytes there is nothing behind the headers of the item and its "data"
        // box, 8 each.
        if (!item.type || item.type > keys.size() || item.size < 17)
            continue;
        KM4FBoxWalker children(movie, item.end);
        for (KM4FBoxHeader box; children.Next(box);)
        {
            if (box.type != FourCC("data"))
                continue;
            std::vector<uint8_t> value;
            KM4FFieldReader io(movie, box.end);
            io.Zeros(8); // type, locale
            io.Bytes(value, io.Remaining());
            if (io.Good())
                AddValue(movie, keys[item.type - 1], KM4FMetadataQuickTime, std::move(value), 0);
            // The first "data" box is the value; unlike in the iTunes list, further ones are not
            // read.
            break;
        }
    }
}

// Needs the boxes in the order "hdlr", "keys", "ilst", since the values mean nothing without the
// numbered keys and the keys nothing without the right handler. Any other order or a foreign
// handler ends the parsing without an error. The children start at once here, with no version and
// flags before them as in the iTunes box.
KM4FError ParseQuickTimeMeta(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    bool hasHandler = false;
    bool hasKeys = false;
    std::vector<std::string> keys;
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
    {
        KM4FFieldReader io(movie, box.end);
        if (box.type == FourCC("hdlr"))
        {
            if (!IsMetadataHandler(io))
                return KM4F_Ok;
            hasHandler = true;
        }
        else if (box.type == FourCC("keys"))
        {
            if (!hasHandler || !ParseKeys(movie, box, keys))
                return KM4F_Ok;
            hasKeys = true;
        }
        else if (box.type == FourCC("ilst"))
        {
            if (!hasKeys)
                return KM4F_Ok;
            ParseKeyValues(movie, box, keys);
        }
    }
    return KM4F_Ok;
}

// ---- the "tags" box

void ParseTagEntries(KM4FMovie& movie, KM4FFieldReader& io)
{
    uint32_t count = 0;
    io.U32(count);
    for (; count && io.Good(); --count)
    {
        uint16_t flags = 0;
        uint8_t keyLength = 0;
        std::string key;
        io.U16(flags);
        io.U8(keyLength);
        io.Bytes(key, keyLength);
        // The flags of the item come straight from the file, so its raw bit decides what AddValue
        // does with the last byte. After a failure the place of the next entry is unknown, so the
        // rest is given up.
        if (!keyLength || !io.Good() || AddMetadataItem(&movie, key.c_str(), KM4FMetadataTags, 0, flags))
            return;
        uint16_t values = 0;
        io.U16(values);
        for (; values && io.Good(); --values)
        {
            uint32_t length = 0;
            std::vector<uint8_t> value;
            io.U32(length);
            io.Bytes(value, length);
            if (!io.Good())
                return;
            // Makes room for the terminator, because AddValue would otherwise overwrite the last
            // byte of the text. "abc" is kept as four bytes.
            value.push_back(0);
            AddValue(movie, key, KM4FMetadataTags, std::move(value), 0);
        }
    }
}

void AddPicture(KM4FMovie& movie, KM4FFieldReader& io, const char* key, uint64_t size, uint32_t attribute)
{
    std::vector<uint8_t> picture;
    io.Bytes(picture, size);
    // A picture that is cut short is dropped as a whole.
    if (io.Good())
        AddValue(movie, key, KM4FMetadataTags, std::move(picture), attribute);
}

void ParseCovers(KM4FMovie& movie, KM4FFieldReader& io)
{
    const uint64_t start = io.Position();
    uint32_t flags = 0;
    io.U32(flags);
    if (!io.Good())
        return;
    // The box has two forms: a head with flags and a count, or a bare picture. The first four
    // bytes of a JPEG or PNG read as a number far above 65535, for example 0xFFD8FFE0, which small
    // flags don't reach.
    const bool isPicture = flags >= 65536; // then there is no head
    if (AddMetadataItem(&movie, "covr", KM4FMetadataTags, isPicture ? 0 : flags, KM4FMetadataRaw))
        return;
    if (isPicture)
    {
        // The word read as flags was the beginning of the picture, so reading starts over from
        // there.
        io.MoveTo(start);
        return AddPicture(movie, io, "covr", io.Remaining(), 16);
    }
    // One attribute for the pictures of the box. The lowest of the bits 2, 4 and 8 wins, so flags
    // of 12 give 4; other flags that aren't zero give 16.
    const uint32_t attribute = flags & 2 ? 2 : flags & 4 ? 4 : flags & 8 ? 8 : flags ? 16 : 0;
    uint32_t count = 0;
    io.U32(count);
    for (; count && io.Good(); --count)
    {
        uint32_t size = 0;
        io.U32(size);
        AddPicture(movie, io, "covr", size, attribute);
    }
}

void ParseNamedPictures(KM4FMovie& movie, KM4FFieldReader& io)
{
    static constexpr std::pair<std::string_view, uint32_t> types[] = {
        {"front cover", 2}, {"back cover", 4}, {"booklet", 8}, {"other", 16}};
    uint32_t parameter = 0;
    uint32_t count = 0;
    io.U32(parameter);
    io.U32(count);
    if (!io.Good() || AddMetadataItem(&movie, "cvrx", KM4FMetadataTags, parameter, KM4FMetadataRaw))
        return;
    for (; count && io.Good(); --count)
    {
        uint16_t nameLength = 0;
        std::string name;
        uint32_t size = 0;
        io.U16(nameLength);
        io.Bytes(name, nameLength);
        // Two bytes between name and size are passed over.
        io.Zeros(2);
        io.U32(size);
        // The name is compared up to its first zero byte, so a stored terminator doesn't spoil the
        // match. Case counts, and an unknown name gets attribute 0, not the 16 of "other".
        const auto type =
            std::ranges::find(types, std::string_view(name.c_str()), &std::pair<std::string_view, uint32_t>::first);
        AddPicture(movie, io, "cvrx", size, type == std::end(types) ? 0 : type->second);
    }
}

KM4FError ParseTags(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    KM4FBoxWalker children(movie, header.end);
    for (KM4FBoxHeader box; children.Next(box);)
    {
        // The entry parsers report nothing; after a damaged box the walker still goes on to the
        // next one.
        KM4FFieldReader io(movie, box.end);
        if (box.type == FourCC("meta"))
            ParseTagEntries(movie, io);
        else if (box.type == FourCC("covr"))
            ParseCovers(movie, io);
        else if (box.type == FourCC("cvrx"))
            ParseNamedPictures(movie, io);
    }
    return KM4F_Ok;
}

// ---- chapters

KM4FError ParseChapters(KM4FMovie& movie, const KM4FBoxHeader& header, const KM4FPlace&, void*)
{
    KM4FFieldReader io(movie, header.end);
    KM4FFullBox box;
    uint32_t count = 0;
    // The version decides how Wide reads the start times below, so it has to be read first.
    io.U8(box.version);
    io.Zeros(4);
    io.U32(count);
    for (; count && io.Good(); --count)
    {
        uint64_t start = 0;
        uint8_t length = 0;
        std::string title;
        io.Wide(box, start);
        io.U8(length);
        io.Bytes(title, length);
        // A chapter that is cut short isn't added, and the loop ends with it. Chapters join those
        // the movie already has.
        if (io.Good())
            KM4F_TRY(AddChapter(&movie, start, title.c_str()));
    }
    return KM4F_Ok;
}

KM4FError WriteChapters(KM4FMovie& movie, const KM4FPlace& place, void* record)
{
    auto& list = *static_cast<KM4FChapterList*>(record);
    if (list.chapters.empty())
        return KM4F_Ok;
    KM4FFieldWriter io(movie, place);
    uint8_t version = 1;
    auto count = static_cast<uint32_t>(list.chapters.size());
    io.U8(version);
    io.Zeros(4);
    io.U32(count);
    for (KM4FChapter& chapter : list.chapters)
    {
        // AddChapter cuts titles to this length, but the list can be filled by other means. The
        // length byte would wrap, 256 becoming 0, and spoil the chapters behind it.
        if (chapter.title.size() > kMaxText)
            return KM4F_Missing;
        auto length = static_cast<uint8_t>(chapter.title.size());
        io.U64(chapter.startTime);
        io.U8(length);
        io.Bytes(chapter.title, length);
    }
    return io.Result();
}

uint64_t ChaptersSize(KM4FMovie&, const KM4FPlace&, void* record)
{
    const auto& list = *static_cast<KM4FChapterList*>(record);
    // The head takes 1 + 4 + 4 bytes, and a chapter 8 for the time, 1 for the length and its
    // title. Titles of 5 and 7 bytes give 9 + 14 + 16 = 39.
    uint64_t size = list.chapters.empty() ? 0 : 9;
    for (const KM4FChapter& chapter : list.chapters)
        size += 9 + chapter.title.size();
    return size;
}

} // namespace

// There is no write function here: WriteMoovChildren writes this box itself, behind the tracks.
constinit const KM4FBoxFunctions KM4FUdtaBox = {
    nullptr, ParseUdta, nullptr,
    [](KM4FMovie& movie, const KM4FPlace&, void*) { return ChildrenSize(movie, nullptr, KM4FUdtaChildren); }};
constinit const KM4FBoxFunctions KM4FItunesMetaBox = {nullptr, ParseItunesMeta, WriteItunesMeta, ItunesMetaSize};
constinit const KM4FBoxFunctions KM4FQuickTimeMetaBox = {nullptr, ParseQuickTimeMeta, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FTagsBox = {nullptr, ParseTags, nullptr, nullptr};
constinit const KM4FBoxFunctions KM4FChplBox = {nullptr, ParseChapters, WriteChapters, ChaptersSize};

KM4FError MergeFileLevelUdta(KM4FMovie& movie, const KM4FBoxHeader& header)
{
    KM4FMoov* moov = MoovOf(&movie);
    // A udta that comes before the moov has nothing to join and is passed over, as are boxes of
    // other types.
    if (header.type != FourCC("udta") || !moov)
        return KM4F_Ok;
    return ParseUdta(movie, header, {}, &Make(moov->udta));
}

KM4FError AddMetadataItem(KM4FMovie* movie, const char* key, uint32_t kind, uint32_t parameter, uint32_t flags)
{
    if (!movie || !key || !movie->root)
        return KM4F_BadArgument;
    KM4FMoov* moov = MoovOf(movie);
    if (!moov)
        return KM4F_Missing;
    return WithoutExceptions([&]() -> KM4FError {
        // Creates the record of the box that the item belongs to, so that the box exists in the
        // tree when its size is asked for.
        if (kind == KM4FMetadataQuickTime && flags & KM4FMetadataKeys)
            Make(moov->meta);
        else
        {
            KM4FUserData& udta = Make(moov->udta);
            if (kind == KM4FMetadataItunes || kind == KM4FMetadataTags)
                Make(udta.meta);
        }
        // The index entry gets the position the item is about to take at the end of the list. For
        // a key that is already there nothing is changed, neither flags nor parameter.
        const auto [at, isNew] =
            movie->metadataIndex.try_emplace(IndexKey(key, kind), static_cast<uint32_t>(movie->metadata.size()));
        if (isNew)
            movie->metadata.push_back(
                {kind, flags, std::string(key, std::min(std::strlen(key), kMaxText)), parameter, {}});
        return KM4F_Ok;
    });
}

KM4FError AddMetadataValue(KM4FMovie* movie, const char* key, uint32_t kind, const void* bytes, uint32_t length,
                           uint32_t attribute)
{
    if (!movie || !key || !bytes)
        return KM4F_BadArgument;
    return WithoutExceptions([&]() -> KM4FError {
        const auto* first = static_cast<const uint8_t*>(bytes);
        return AddValue(*movie, key, kind, {first, first + length}, attribute);
    });
}

// The pointer leads into a vector, so it holds until the next new item is added or the items are
// freed. The index, which is set on success alone, stays valid when items are added.
KM4FMetadataItem* FindMetadataItem(KM4FMovie* movie, const char* key, uint32_t kind, uint32_t* index)
{
    if (!movie || !key)
        return nullptr;
    const auto at = movie->metadataIndex.find(IndexKey(key, kind));
    if (at == movie->metadataIndex.end())
        return nullptr;
    if (index)
        *index = at->second;
    return &movie->metadata[at->second];
}

void FreeMetadataItems(KM4FMovie& movie)
{
    // The index holds positions in the list, so clearing one without the other would leave entries
    // that lead nowhere.
    movie.metadata.clear();
    movie.metadataIndex.clear();
}

KM4FError AddChapter(KM4FMovie* movie, uint64_t startTime, const char* title)
{
    if (!movie)
        return KM4F_BadArgument;
    KM4FMoov* moov = MoovOf(movie);
    if (!moov)
        return KM4F_Missing;
    return WithoutExceptions([&]() -> KM4FError {
        const std::string_view text = title ? title : "";
        // Chapters stay in the order of the calls; they are not sorted by time. A null title
        // counts as an empty one.
        Make(Make(moov->udta).chpl).chapters.push_back({std::string(text.substr(0, kMaxText)), startTime});
        return KM4F_Ok;
    });
}

KM4FError GetChapter(KM4FMovie* movie, uint32_t index, KM4FChapter* chapter)
{
    if (!movie || !chapter)
        return KM4F_BadArgument;
    const KM4FMoov* moov = MoovOf(movie);
    const KM4FChapterList* list = moov && moov->udta ? moov->udta->chpl.get() : nullptr;
    // A movie without chapters gives the same result as an index behind the last one, so a caller
    // can count up from 0 until KM4F_End.
    if (!list || index >= list->chapters.size())
        return KM4F_End;
    // Copying the title may run out of memory, hence the wrapper.
    return WithoutExceptions([&]() -> KM4FError {
        *chapter = list->chapters[index];
        return KM4F_Ok;
    });
}
