/*
 * Two lookups over the item interfaces: metadata is read as a variant and copied out as text, and
 * a child's index is turned into its name, by which the child is then fetched.
 */
#include "KMTTranscoder/Options/ItemTree.h"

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
