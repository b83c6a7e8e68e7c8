/*
 * Knows each tag under up to three names, the engine's own, the metadata library's and the disc's,
 * and moves metadata between COM property collections and a list by key. Reading goes from a
 * collection to its view, then through an enumerator into the list; writing fills a new collection
 * from the list and can hand out its view. Renaming and the check for editable keys are separate
 * steps that look up the same table, so reading a collection does neither. The table is constant
 * and nothing else is shared, so the functions depend only on their arguments.
 */
#include "KMTTranscoder/Options/MetadataKeys.h"

#include "Interfaces/KMTItems.h"
#include "Runtime/Foundation.h"

namespace
{
// The two flags are isNumber, then isEditable: "false, true" is a text that clients can edit. The
// duration is the one row that they can't. A missing disc name has to be L"" and not null, because
// FindKey reads its first character.
const MetadataKey MetadataKeyTable[] = {
    {KMT_METADATA_TITLE, L"KMDS.MetaData.Title", L"KMCdRip.MetaData.Title", false, true},
    {KMT_METADATA_ARTIST, L"KMDS.MetaData.Creator", L"KMCdRip.MetaData.Artist", false, true},
    {KMT_METADATA_ALBUM, L"KMDS.MetaData.Album", L"KMCdRip.MetaData.Album", false, true},
    {KMT_METADATA_GENRE, L"KMDS.MetaData.Genre", L"KMCdRip.MetaData.Genre", false, true},
    {KMT_METADATA_COMPOSER, L"KMDS.MetaData.Composer", L"KMCdRip.MetaData.Composer", false, true},
    {KMT_METADATA_COMMENT, L"KMDS.MetaData.Comment", L"", false, true},
    {KMT_METADATA_TRACKNUMBER, L"KMDS.MetaData.TrackNumber", L"KMCdRip.MetaData.TrackNumber", true, true},
    {KMT_METADATA_PRODUCTIONYEAR, L"KMDS.MetaData.ProductionYear", L"KMCdRip.MetaData.ProductionYear", true, true},
    {KMT_METADATA_DURATION, L"KMDS.MetaData.Duration", L"KMCdRip.MetaData.Duration", true, false},
    {KMT_METADATA_GRACENOTE_FILEID, L"KMDS.MetaData.GracenoteFileID", L"", false, true},
    {KMT_METADATA_GRACENOTE_EXTDATA, L"KMDS.MetaData.GracenoteExtData", L"", false, true},
    {KMT_METADATA_ALBUMARTIST, L"KMDS.MetaData.AlbumArtist", L"", false, true},
};

// The first row that has the key in one of its columns.
const MetadataKey* FindKey(const std::wstring& key, bool asSystemKey)
{
    // An empty disc name is skipped; otherwise an empty key would match the comment row, the first
    // one without a disc name.
    for (const MetadataKey& row : MetadataKeyTable)
        if ((asSystemKey && key == row.systemKey) || key == row.libraryKey || (*row.cdRipKey && key == row.cdRipKey))
            return &row;
    return nullptr;
}
} // namespace

std::span<const MetadataKey> GetMetadataKeyTable()
{
    return MetadataKeyTable;
}

bool MapMetadataKey(const std::wstring& key)
{
    const MetadataKey* row = FindKey(key, true);
    return row && row->isEditable;
}

void CopyEditableMetadata(const MetadataList& source, MetadataList& target)
{
    // A key is copied under the name it came with: KMCdRip.MetaData.Title passes the check and
    // keeps that name in the target. Entries that the target already has under other keys stay.
    for (const auto& [key, value] : source)
        if (MapMetadataKey(key))
            target[key] = value;
}

void TranslateMetadataKeys(MetadataList& list)
{
    MetadataList translated;
    for (auto& [key, value] : list)
    {
        // KMDS.MetaData.Creator becomes KMT_METADATA_ARTIST, for example. A key without a row
        // keeps its name, so nothing unknown is lost. If two keys lead to the same name, the later
        // one in map order wins: KMDS names sort behind KMCdRip names, so the library's value
        // replaces the disc's.
        const MetadataKey* row = FindKey(key, false);
        translated[row ? row->systemKey : key] = std::move(value);
    }
    list = std::move(translated);
}

HRESULT PropertyContainerToMap(IKMCFPropertyView* view, MetadataList& list)
try
{
    if (!view)
        return E_POINTER;
    CComPtr<IKMCFPropertyViewEnumerator> entries;
    HRESULT hr = view->GetEnumerator(&entries);
    if (FAILED(hr))
        return hr;
    if (!entries)
        return E_POINTER;
    VARIANT_BOOL current = VARIANT_FALSE;
    while (SUCCEEDED(hr) && entries->Next(&current) == S_OK && current)
    {
        // Both are declared inside the loop so that each round starts with empty ones; the getters
        // write through their address and wouldn't free an earlier value.
        CComBSTR name;
        CComVariant value;
        hr = entries->GetName(&name);
        if (SUCCEEDED(hr))
            hr = entries->GetValue(&value);
        // A name that occurs again replaces the earlier value, and an entry without a name goes
        // under the empty key.
        if (SUCCEEDED(hr))
            list[name ? name.m_str : L""] = std::move(value);
    }
    return hr;
}
KM_END_METHOD

HRESULT PropertyCollectionToMap(IKMCFPropertyCollection* collection, MetadataList& list)
{
    if (!collection)
        return E_POINTER;
    CComPtr<IKMCFPropertyView> view;
    const HRESULT hr = collection->GetView(&view);
    return FAILED(hr) ? hr : PropertyContainerToMap(view, list);
}

HRESULT CreatePropertyCollectionFromMap(const MetadataList& list, IKMCFPropertyCollection** out)
try
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CComPtr<IKMCFPropertyCollection> collection;
    HRESULT hr = collection.CoCreateInstance(CLSID_KMCFPropertyCollection);
    // The loop condition also covers a failed creation, so Add isn't called on a null collection.
    // An empty list gives an empty collection, not an error.
    for (auto entry = list.begin(); SUCCEEDED(hr) && entry != list.end(); ++entry)
        hr = collection->Add(CComBSTR(entry->first), entry->second);
    // A half-filled collection is released here and the caller's pointer stays null.
    if (FAILED(hr))
        return hr;
    *out = collection.Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT MapToPropertyCollection(const MetadataList& list, IKMCFPropertyView** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CComPtr<IKMCFPropertyCollection> collection;
    const HRESULT hr = CreatePropertyCollectionFromMap(list, &collection);
    return FAILED(hr) ? hr : collection->GetView(out);
}
