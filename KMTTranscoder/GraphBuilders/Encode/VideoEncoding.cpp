/*
 * Supplies what the encoder factories of films need before they build: the source's media type,
 * its picture stream and a profile that they may work on. The stream lookups walk the metadata by
 * index, and the one for pictures is up to two such walks. TakeValidCopy swaps the profile inside
 * the wrapper, so what reads the wrapper afterwards sees the copy.
 */
#include "KMTTranscoder/GraphBuilders/Encode/VideoEncoding.h"

#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/KMRuntimeLogger.h"

CObjectMediaType GraphBuilders::GetSourceMediaType(IKMRTTObjectInfo* pObjectInfo)
{
    CComBSTR bstrMediaType;
    CObjectMediaType mediaType;
    if (pObjectInfo && SUCCEEDED(pObjectInfo->get_MediaType(&bstrMediaType)))
        mediaType.Deserialize(bstrMediaType);
    return mediaType;
}

HRESULT GraphBuilders::FindStreamByType(IKMDSObjectMetaData* pMetaData, const wchar_t* wszStreamType,
                                        IKMCFPropertyHolder** ppStream)
{
    KM_OUT(ppStream);
    if (!pMetaData)
        return E_POINTER;
    LONG count = 0;
    if (FAILED(pMetaData->GetStreamCount(&count)))
        return E_FAIL;
    CComPtr<IKMCFPropertyHolder> pStream;
    // A stream that can't be read ends the search, even when a later one would match.
    for (LONG i = 0; i < count && SUCCEEDED(pMetaData->GetStreamMetaData(i, &pStream)); ++i)
    {
        if (CKMCFPropertyAccessor(pStream).GetString(L"KMDS.MetaData.StreamType") == wszStreamType)
            return pStream.CopyTo(ppStream);
    }
    return E_FAIL;
}

HRESULT GraphBuilders::FindPictureStream(IKMDSObjectMetaData* pMetaData, IKMCFPropertyHolder** ppStream)
{
    // The kind counts before the position: with an IMAGE stream at 0 and a VIDEO stream at 1, the
    // second is returned.
    return SUCCEEDED(FindStreamByType(pMetaData, L"VIDEO", ppStream)) ? S_OK
                                                                      : FindStreamByType(pMetaData, L"IMAGE", ppStream);
}

HRESULT GraphBuilders::TakeValidCopy(IKMTEncoderGraphFactory& factory, IKMTranscoderOptions* pOptions,
                                     IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                                     CProfileWrapper& profileWrapper)
{
    const CComPtr<IKMTranscoderProfile> pProfile = profileWrapper.GetOldProfile();
    if (!pProfile)
        return S_OK;
    CComPtr<IKMTranscoderProfile> pCopy;
    KM_TRY(pProfile->CloneProfile(&pCopy));
    // The swap comes before the validation, so after a failed one the wrapper holds the copy.
    profileWrapper.SetOldProfile(pCopy);
    return factory.ValidateProfile(pOptions, pObjectInfo, wszProfileType, pCopy);
}
