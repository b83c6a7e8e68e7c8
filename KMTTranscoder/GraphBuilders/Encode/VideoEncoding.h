// What the encoder factories of films share, for files and for realtime streams.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoServices.h>

namespace GraphBuilders
{
// Neither video, image nor audio when there is no source, or when it doesn't tell.
CObjectMediaType GetSourceMediaType(IKMRTTObjectInfo* pObjectInfo);
// The first stream of this type, such as "VIDEO"; E_FAIL when there is none.
HRESULT FindStreamByType(IKMDSObjectMetaData* pMetaData, const wchar_t* wszStreamType, IKMCFPropertyHolder** ppStream);
// The first stream of type "VIDEO", else of type "IMAGE".
HRESULT FindPictureStream(IKMDSObjectMetaData* pMetaData, IKMCFPropertyHolder** ppStream);
// The job goes on with a copy of a typed profile, which the factory has validated; the client's stays as it is.
HRESULT TakeValidCopy(IKMTEncoderGraphFactory& factory, IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                      const wchar_t* wszProfileType, CProfileWrapper& profileWrapper);
// H.263 from the first video pin and MP3 from the first audio pin, whichever there are, up to the writer.
HRESULT BuildFlvEncoderGraph(IGraphBuilder* pGraph, PinList& videoPinList, PinList& audioPinList,
                             CProfileWrapper& profileWrapper, IBaseFilter** ppSinkFilter);
} // namespace GraphBuilders
