#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

HRESULT COptionKavoDigitalExtraProfile::LoadProfiles(const std::source_location& caller)
{
    return KMRuntimeLogger::CheckCall(
        KDHelper::GetKDProfiles().LoadProfilesFromFile(m_bstrExtraProfilePath, m_bUseOnlyExtraProfile == VARIANT_FALSE),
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
    m_bUseOnlyExtraProfile = onlyExtra;
    if (IsEmptyString(m_bstrExtraProfilePath))
        return S_OK;
    return LoadProfiles();
}
KM_END_METHOD
