#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

HRESULT COptionKavoDigitalExtraProfile::LoadProfiles(const std::source_location& caller)
{
    CComBSTR path;
    VARIANT_BOOL useOnly = VARIANT_FALSE;
    KM_TRY(GetText(m_bstrExtraProfilePath, &path));
    KM_TRY(GetUseOnlyExtraProfile(&useOnly));
    if (IsEmptyString(path))
        return S_OK;
    return KMRuntimeLogger::CheckCall(KDHelper::GetKDProfiles().LoadProfilesFromFile(path, useOnly == VARIANT_FALSE),
                                      L"KDHelper::GetKDProfiles().LoadProfilesFromFile(m_bstrExtraProfilePath, "
                                      L"m_bUseOnlyExtraProfile != VARIANT_FALSE ? false : true)",
                                      caller);
}

HRESULT COptionKavoDigitalExtraProfile::GetExtraProfilePath(BSTR* pPath)
{
    const ObjectLock lock(this);
    return m_bstrExtraProfilePath ? m_bstrExtraProfilePath.CopyTo(pPath) : E_POINTER;
}

HRESULT COptionKavoDigitalExtraProfile::SetExtraProfilePath(BSTR path)
try
{
    KM_LOG(Info, L"Extra profile path: %s", KMRuntimeLogger::TextOrNull(path));
    const HRESULT hr = SetTextOrEmpty(m_bstrExtraProfilePath, path);
    if (FAILED(hr))
        return hr;
    if (IsEmptyString(path))
    {
        KDHelper::GetKDProfiles().Init();
        return S_OK;
    }
    return LoadProfiles();
}
KM_END_METHOD

HRESULT COptionKavoDigitalExtraProfile::SetUseOnlyExtraProfile(VARIANT_BOOL onlyExtra)
try
{
    Set(m_bUseOnlyExtraProfile, onlyExtra);
    return LoadProfiles();
}
KM_END_METHOD
