/*
 * Reads what a source's object information and metadata say about it, without opening the source.
 * The stream searches hand out a reference to the matching stream's properties, while media type
 * and duration are returned by value. Missing information shows as an untouched media type, a
 * failure code or an empty optional, so callers have to test for it.
 */
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"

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
    for (LONG i = 0; i < count && SUCCEEDED(pMetaData->GetStreamMetaData(i, &pStream)); ++i)
    {
        if (CKMCFPropertyAccessor(pStream).GetString(L"KMDS.MetaData.StreamType") == wszStreamType)
            return pStream.CopyTo(ppStream);
    }
    return E_FAIL;
}

HRESULT GraphBuilders::FindPictureStream(IKMDSObjectMetaData* pMetaData, IKMCFPropertyHolder** ppStream)
{
    // The failure of the first search is dropped, and the second one's result counts. With a video
    // and an image stream the video wins, whatever their order.
    return SUCCEEDED(FindStreamByType(pMetaData, L"VIDEO", ppStream)) ? S_OK
                                                                      : FindStreamByType(pMetaData, L"IMAGE", ppStream);
}

std::optional<GraphBuilders::StatedDuration> GraphBuilders::GetStatedDuration(IKMRTTObjectInfo* pObjectInfo)
{
    constexpr wchar_t preciseKey[] = L"KMDS.MetaData.DurationPrecise", wholeKey[] = L"KMDS.MetaData.Duration";
    constexpr double longest = 1e8; // seconds: three years
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pGeneral;
    if (!pObjectInfo || FAILED(pObjectInfo->get_ObjectMetaData(&pMetaData)) || !pMetaData ||
        FAILED(pMetaData->GetGeneralMetaData(&pGeneral)))
        return std::nullopt;
    const CKMCFPropertyAccessor general(pGeneral);
    // The precise value wins if both exist. If it is present but out of range, the whole seconds
    // aren't tried instead.
    const bool isPrecise = general.HasProperty(preciseKey);
    if (!isPrecise && !general.HasProperty(wholeKey))
        return std::nullopt;
    const double seconds = isPrecise ? general.GetDouble(preciseKey) : general.GetLong(wholeKey);
    // Zero is a valid duration, while -1 gives nothing. A value that isn't a number fails both
    // comparisons and gives nothing too.
    return seconds >= 0 && seconds <= longest ? std::optional(StatedDuration{seconds, isPrecise}) : std::nullopt;
}
