#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"

// There are no factories yet, so there is no registry to hand out.
HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::GetTranscoderDirectShowGraphFactoryRegistry(
    CKMTTranscoderDirectShowGraphFactoryRegistry** out)
{
    *out = nullptr;
    return E_NOTIMPL;
}

void CKMTTranscoderDirectShowGraphFactoryRegistry::ReleaseTranscoderDirectShowGraphFactoryRegistry() {}

HRESULT CKMTTranscoderDirectShowGraphFactoryRegistry::CreateValidProfileFromProfile(IKMTranscoderOptions*,
                                                                                    IKMRTTObjectInfo*,
                                                                                    IKMTranscoderProfile*,
                                                                                    IKMTranscoderProfile**)
{
    return E_NOTIMPL;
}
