#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include "Runtime/KMRuntimeLogger.h"

// The helpers that know what typed profiles allow aren't there yet.
HRESULT ValidateEncoderProfile(IKMTranscoderProfile* pProfile, ProfileHelperKind, IKMTranscoderOptions* pOptions)
{
    KM_CHECK_POINTER(pProfile);
    KM_CHECK_POINTER(pOptions);
    return E_NOTIMPL;
}
