#include "KMTTranscoder/Helper/EncoderCapabilities/SystemInformation.h"

#include "Runtime/KMRuntimeLogger.h"

#include <KavoServices.h>
#include <atlbase.h>

HRESULT ReadSystemInformation(SystemEntries& entries)
{
    CComPtr<ISystemInformation> pInformation;
    CComPtr<IEnumSystemInformationEntries> pEntries;
    KM_TRY(pInformation.CoCreateInstance(CLSID_SystemInformation));
    KM_TRY(pInformation->GetEntries(&pEntries));
    if (!pEntries)
        return E_POINTER;
    ULONG fetched = 0;
    for (KDSystemInformationEntry entry{}; pEntries->Next(1, &entry, &fetched) == S_OK; entry = {})
        entries.emplace_back(entry.name ? entry.name : L"", entry.value ? entry.value : L"");
    return S_OK;
}
