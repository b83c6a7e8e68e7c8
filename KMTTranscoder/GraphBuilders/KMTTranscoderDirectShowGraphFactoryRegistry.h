// The process-wide registry of graph factories.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTOptions.h"
#include "Interfaces/KMTProfiles.h"

class CKMTTranscoderDirectShowGraphFactoryRegistry
{
public:
    // Every successful Get needs its Release; the last one deletes the registry.
    static HRESULT GetTranscoderDirectShowGraphFactoryRegistry(CKMTTranscoderDirectShowGraphFactoryRegistry** out);
    static void ReleaseTranscoderDirectShowGraphFactoryRegistry();

    // A copy of the profile with what the source and the encoder can't do changed.
    HRESULT CreateValidProfileFromProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                          IKMTranscoderProfile* pProfile, IKMTranscoderProfile** ppValidProfile);
};
