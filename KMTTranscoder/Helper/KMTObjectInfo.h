// The description of one source that the graph factories read.
#pragma once

#include "Interfaces/KMTItems.h"

// A new object, which also answers IKMRTTObjectInfoExtension. Everything but the output may be null or empty. What is
// missing is asked of the source; what the source can't tell
// stays empty.
HRESULT CreateObjectInfoFromSource(const wchar_t* wszSourceUri, IKMDSCreateStream* pCreateStream,
                                   IKMDSObjectMetaData* pObjectMetaData, const wchar_t* wszMediaType, LONG lSourceFlags,
                                   IKMRTTObjectInfo** ppObjectInfo);
