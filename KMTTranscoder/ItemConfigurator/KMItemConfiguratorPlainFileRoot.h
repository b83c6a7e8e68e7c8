// The root of a transcoder that takes files without converting them: it has items and no options.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "Runtime/Foundation.h"

template <class Item> class CKMItemConfiguratorPlainFileRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorPlainFileRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize()
    try
    {
        SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_ROOT);
        return S_OK;
    }
    KM_END_METHOD

    // Reads the file; -1 adds it at the end. A file that has nothing for the item is refused.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri)
    try
    {
        return bstrUri ? AddChild<Item>(lInsertBefore, L"File %d", bstrUri) : E_POINTER;
    }
    KM_END_METHOD
};
