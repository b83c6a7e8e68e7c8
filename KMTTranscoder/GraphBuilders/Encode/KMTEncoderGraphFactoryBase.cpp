#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

#include "Runtime/Foundation.h"

bool CKMTEncoderGraphFactoryBase::IsMyType(const wchar_t* wszProfileType) const
{
    return IsEqualString(wszProfileType, m_wszKey);
}

bool CKMTEncoderGraphFactoryBase::CanCreateEncoderGraph(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                                                        const wchar_t* wszProfileType, CProfileWrapper&)
{
    return pObjectInfo && IsMyType(wszProfileType);
}

bool CKMTEncoderGraphFactoryBase::CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                                                     const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile)
{
    return pObjectInfo && pProfile && IsMyType(wszProfileType);
}

HRESULT CKMTEncoderGraphFactoryBase::ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                                     const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile)
{
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    if (!IsMyType(wszProfileType))
        return E_INVALIDARG;
    if (!CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile))
        return E_FAIL;
    return ValidateSettings(pOptions, pObjectInfo, pProfile);
}

HRESULT CKMTEncoderGraphFactoryBase::ValidateSettings(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo*,
                                                      IKMTranscoderProfile* pProfile)
{
    return ValidateEncoderProfile(pProfile, m_kind, pOptions);
}
