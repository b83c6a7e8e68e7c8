#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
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

std::optional<GraphBuilders::StatedDuration> GraphBuilders::GetStatedDuration(IKMRTTObjectInfo* pObjectInfo)
{
    constexpr wchar_t preciseKey[] = L"KMDS.MetaData.DurationPrecise", wholeKey[] = L"KMDS.MetaData.Duration";
    constexpr double longest = 1e8; // seconds: three years
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pGeneral;
    if (!pObjectInfo || FAILED(pObjectInfo->get_ObjectMetaData(&pMetaData)) || !pMetaData ||
        FAILED(pMetaData->GetGeneralMetaData(&pGeneral)))
        return std::nullopt;
    const CKMCFPropertyAccessor general(pGeneral);
    const bool isPrecise = general.HasProperty(preciseKey);
    if (!isPrecise && !general.HasProperty(wholeKey))
        return std::nullopt;
    const double seconds = isPrecise ? general.GetDouble(preciseKey) : general.GetLong(wholeKey);
    return seconds >= 0 && seconds <= longest ? std::optional(StatedDuration{seconds, isPrecise}) : std::nullopt;
}

void GraphBuilders::ApplyTtsMode(IUnknown* pMuxer, IKMTranscoderProfile* pProfile)
{
    if (const CComQIPtr<IKaTSMuxer> pSettings(pMuxer); pSettings && CProfileWrapper(pProfile).GetTtsMode())
        pSettings->SetTtsMode(1);
}
