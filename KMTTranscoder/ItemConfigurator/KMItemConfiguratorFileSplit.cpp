#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFileSplit.h"

#include "KMTTranscoder/Options/ValueOptions.h"
#include "Runtime/Foundation.h"

HRESULT CKMItemConfiguratorFileSplitRoot::Initialize()
try
{
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_ROOT);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorFileSplitRoot::AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri)
try
{
    return bstrUri ? AddChild<CKMItemConfiguratorFileSplit>(lInsertBefore, L"File %d", bstrUri) : E_POINTER;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorFileSplit::Initialize(BSTR bstrUri)
{
    StreamCountInfo streams;
    KM_TRY(ReadSource(bstrUri, streams));

    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionSplitLimit>(KMT_OPTION_SPLITLIMIT));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    return AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM);
}
