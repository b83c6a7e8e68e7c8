/*
 * Sets up a file item for splitting; unlike the conversion item it has no stream nodes and no
 * profile, only a limit and output targets.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFileSplit.h"

#include "KMTTranscoder/Options/ValueOptions.h"

HRESULT CKMItemConfiguratorFileSplit::Initialize(BSTR bstrUri)
{
    StreamCountInfo streams;
    KM_TRY(ReadSource(bstrUri, streams));

    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionSplitLimit>(KMT_OPTION_SPLITLIMIT));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    return AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM);
}
