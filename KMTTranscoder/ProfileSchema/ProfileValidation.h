// Brings typed profiles into what their helpers allow. Both functions change the profile that they are given.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "Interfaces/KMTProfileHelpers.h"

// Repairs every setting that can be repaired; fails only when no helper of the kind takes the profile.
HRESULT ValidateEncoderProfile(IKMTranscoderProfile* pProfile, ProfileHelperKind kind, IKMTranscoderOptions* pOptions);
// Repairs the width, then the height.
HRESULT NormalizeTypedProfileResolution(IKMTranscoderProfile* pProfile);

HRESULT CreateProfileHelperFactory(IKMTProfileHelperFactory** ppFactory);
