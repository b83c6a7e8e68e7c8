// Questions to any tree of items, whatever kind of source it describes.
#pragma once

#include "Interfaces/KMTItems.h"

// One value of an item's metadata as text; the caller frees it.
HRESULT GetMetaDataValue(IKMCFPropertyView* metaData, const wchar_t* key, BSTR* out);

// By its place; the interface itself finds children only by name.
HRESULT GetChildAt(IKMTranscoderItemConfigurator* item, LONG index, IKMTranscoderItemConfigurator** child);
