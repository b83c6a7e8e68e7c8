/*
 * Recognises a realtime profile by its name and hands its packet setting to a muxer; the name test
 * is built on the name query, so a profile that fails the query simply doesn't match.
 */
#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <algorithm>

HRESULT GraphBuilders::GetRealtimeName(IKMTranscoderProfile* pProfile, CComBSTR& bstrName)
{
    if (!pProfile)
        return E_POINTER;
    CComPtr<IKMTranscoderProfileRealTime> pRealtime;
    KM_TRY(pProfile->QueryInterface(&pRealtime));
    return pRealtime->GetProfileName(&bstrName);
}

bool GraphBuilders::HasRealtimeName(IKMTranscoderProfile* pProfile, std::initializer_list<const wchar_t*> names)
{
    CComBSTR bstrName;
    return SUCCEEDED(GetRealtimeName(pProfile, bstrName)) &&
           std::ranges::any_of(names, [&](const wchar_t* name) { return IsEqualString(bstrName, name); });
}

void GraphBuilders::ApplyTtsMode(IUnknown* pMuxer, IKMTranscoderProfile* pProfile)
{
    // The mode is only switched on here: a muxer without the interface, or a profile that doesn't
    // ask, leaves it as it was.
    if (const CComQIPtr<IKaTSMuxer> pSettings(pMuxer); pSettings && CProfileWrapper(pProfile).GetTtsMode())
        pSettings->SetTtsMode(1);
}
