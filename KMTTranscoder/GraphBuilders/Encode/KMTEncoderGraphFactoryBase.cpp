/*
 * Matches a profile type with the factory's key and brings profiles to valid settings for the
 * encoder factories derived from this base. ValidateProfile makes the checks and then calls
 * ValidateSettings, which a derived class can extend. TakeValidCopy swaps the task's profile for a
 * clone first, so corrections don't reach the original.
 */
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

bool CKMTEncoderGraphFactoryBase::IsMyType(const wchar_t* wszProfileType) const
{
    return IsEqualString(wszProfileType, m_wszKey);
}

bool CKMTEncoderGraphFactoryBase::CanCreateEncoderGraph(const GraphTask& task)
{
    return task.pObjectInfo && IsMyType(task.wszProfileType);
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
    // Not a repetition: an override may ask for more than the base does, such as a source with
    // video.
    if (!CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile))
        return E_FAIL;
    return ValidateSettings(pOptions, pObjectInfo, pProfile);
}

HRESULT CKMTEncoderGraphFactoryBase::ValidateSettings(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo*,
                                                      IKMTranscoderProfile* pProfile)
{
    return ValidateEncoderProfile(pProfile, m_kind, pOptions);
}

HRESULT GraphBuilders::TakeValidCopy(IKMTEncoderGraphFactory& factory, const GraphTask& task)
{
    const CComPtr<IKMTranscoderProfile> pProfile = task.profileWrapper.GetOldProfile();
    if (!pProfile)
        return S_OK;
    CComPtr<IKMTranscoderProfile> pCopy;
    KM_TRY(pProfile->CloneProfile(&pCopy));
    // Set before validation, so the wrapper holds the clone even if validation then fails.
    task.profileWrapper.SetOldProfile(pCopy);
    return factory.ValidateProfile(task.pOptions, task.pObjectInfo, task.wszProfileType, pCopy);
}
