// The steps that source factories have in common. They log in the name of their caller.
#pragma once

#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "Runtime/KMRuntimeLogger.h"

namespace GraphBuilders
{
// What AddSourceFilter needs of an ordinary source.
struct OpenedSource
{
    CComBSTR bstrUri, bstrMediaType;
    CComPtr<IStream> pStream; // null: the source is opened by its URI
};
// objectName: how the log calls the object information.
HRESULT OpenSource(IKMRTTObjectInfo* pObjectInfo, const wchar_t* objectName, OpenedSource& source,
                   const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());

// The client's subtitle files become streams beside those of the source.
void AddExternalSubtitles(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, const PinList& videoPinList,
                          PinList& subpicturePinList);

// Empties the list when the profile could take pictures, but the item's option asks for its sound alone.
HRESULT ApplyAudioOnlyOption(IKMTranscoderOptions* pOptions, const CProfileWrapper& profileWrapper,
                             PinList& videoPinList,
                             const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
} // namespace GraphBuilders
