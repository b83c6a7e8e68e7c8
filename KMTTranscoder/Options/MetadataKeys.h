// Metadata as a list by key, its other forms, and what the same value is called where it comes from.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <map>
#include <span>
#include <string>

using MetadataList = std::map<std::wstring, CComVariant>;

// A value that files carry as a tag: it is read from sources and written to targets.
struct MetadataKey
{
    const wchar_t* systemKey;
    const wchar_t* libraryKey; // of the metadata library
    const wchar_t* cdRipKey;   // empty: discs don't have it
    bool isNumber;
    bool isEditable; // by clients
};
std::span<const MetadataKey> GetMetadataKeyTable();

// Whether clients can edit a key, in whichever of its forms; false for keys that the table lacks.
bool MapMetadataKey(const std::wstring& key);
void CopyEditableMetadata(const MetadataList& source, MetadataList& target);
// Renames the keys of the metadata library and of discs to the engine's own.
void TranslateMetadataKeys(MetadataList& list);

// Both add to the list; entries before a failure stay.
HRESULT PropertyContainerToMap(IKMCFPropertyView* view, MetadataList& list);
HRESULT PropertyCollectionToMap(IKMCFPropertyCollection* collection, MetadataList& list);
HRESULT CreatePropertyCollectionFromMap(const MetadataList& list, IKMCFPropertyCollection** out);
HRESULT MapToPropertyCollection(const MetadataList& list, IKMCFPropertyView** out);
