// For readers of options that an item need not have.
#pragma once

#include "Interfaces/KMTOptions.h"

#include <atlbase.h>

// The option stays null, with S_OK, when there is none of this key; E_FAIL when its value is no object.
template <class T> HRESULT FindOption(IKMTranscoderOptions* pOptions, const wchar_t* key, CComPtr<T>& pOption)
{
    CComVariant value;
    if (!pOptions || FAILED(pOptions->GetOption(CComBSTR(key), &value)))
        return S_OK;
    if ((value.vt != VT_UNKNOWN && value.vt != VT_DISPATCH) || !value.punkVal)
        return E_FAIL;
    return value.punkVal->QueryInterface(&pOption);
}
