#include "KMTTranscoder/Options/ItemTree.h"

#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/Foundation.h"

#include <KavoServices.h>
#include <comutils.h>

HRESULT GetMetaDataValue(IKMCFPropertyView* metaData, const wchar_t* key, BSTR* out)
try
{
    if (!metaData || !out)
        return E_POINTER;
    CComVariant value;
    const HRESULT hr = metaData->Read(CComBSTR(key), &value);
    return FAILED(hr) ? hr : CComUtils::VariantCopyTo(value, out);
}
KM_END_METHOD

HRESULT GetChildAt(IKMTranscoderItemConfigurator* item, LONG index, IKMTranscoderItemConfigurator** child)
{
    CComBSTR name;
    const HRESULT hr = item->GetChildName(index, &name);
    return SUCCEEDED(hr) ? item->GetChild(name, child) : hr;
}

void CountUsedStreams(IKMTranscoderItemConfigurator* item, LONG* video, LONG* audio)
{
    if (!item)
        return;
    CComPtr<IKMCFPropertyView> metaData;
    CComBSTR type;
    if (SUCCEEDED(item->GetItemMetaData(&metaData)) &&
        FAILED(GetMetaDataValue(metaData, KMT_METADATA_ITEM_TYPE, &type)))
        GetMetaDataValue(metaData, KMT_DVDITEM_METADATA_TYPE, &type);

    LONG use = 1;
    CComPtr<IKMTranscoderOptionUseItem> option;
    HRESULT hr = S_OK;
    if (SUCCEEDED(GetOptionById(item, KMT_OPTION_USEITEM, &option)))
        hr = option->GetUseItem(&use);
    if (use != 1)
        return;
    auto is = [&](const wchar_t* other) { return IsEqualString(type, other); };
    if (is(KMT_ITEM_TYPE_STREAMVIDEO) || is(KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO))
        ++*video;
    else if (is(KMT_ITEM_TYPE_STREAMAUDIO) || is(KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO))
        ++*audio;
    if (*video || *audio)
        return;

    LONG count = 0;
    if (SUCCEEDED(hr))
        hr = item->GetChildCount(&count);
    for (LONG i = 0; SUCCEEDED(hr) && i < count; ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> child;
        hr = GetChildAt(item, i, &child);
        if (SUCCEEDED(hr))
            CountUsedStreams(child, video, audio);
    }
}
