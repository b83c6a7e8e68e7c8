// Metadata of files and streams, read and written through the metadata library.
//
// Every call uses a library handler of its own, so calls may run side by side.
#pragma once

#include "KMTTranscoder/Options/MetadataKeys.h"

#include <objbase.h>

#include <string>
#include <vector>

// The streams of a file by kind, each list in the order of the file; a missing text is empty.
struct StreamCountInfo
{
    ULONG videoStreamCount = 0;
    ULONG audioStreamCount = 0;
    ULONG subpictureStreamCount = 0; // pictures and text
    std::vector<std::wstring> audioLanguages;
    std::vector<std::wstring> subpictureLanguages;
    std::vector<std::wstring> videoFormats;
    std::vector<std::wstring> audioFormats;
};

namespace MetadataHelper
{
// What was read before a failure stays in the list and the record.
HRESULT ExtractMetadataFromFile(const wchar_t* strUri, MetadataList& metaDataList, StreamCountInfo& streamCount,
                                bool skipThoroughExtraction);
// Of the first audio stream that tells it; E_FAIL and 0 when none does.
HRESULT ExtractAudioDurationFromFilePrecise(const wchar_t* path, LONG* pMilliseconds);

// Put the values of the list into the tags; other tags stay. An empty list doesn't touch the target.
HRESULT WriteMetadataToFile(const wchar_t* path, const MetadataList& metaDataList);
HRESULT WriteMetadataToStream(IStream* pStream, const MetadataList& metaDataList);
} // namespace MetadataHelper
