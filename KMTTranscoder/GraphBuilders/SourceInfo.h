// What a source tells of itself.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoServices.h>

#include <optional>

namespace GraphBuilders
{
// Neither video, image nor audio when there is no source, or when it doesn't tell.
CObjectMediaType GetSourceMediaType(IKMRTTObjectInfo* pObjectInfo);
// The first stream of this type, such as "VIDEO"; E_FAIL when there is none.
HRESULT FindStreamByType(IKMDSObjectMetaData* pMetaData, const wchar_t* wszStreamType, IKMCFPropertyHolder** ppStream);
// The first stream of type "VIDEO", else of type "IMAGE".
HRESULT FindPictureStream(IKMDSObjectMetaData* pMetaData, IKMCFPropertyHolder** ppStream);

// By the general metadata; nothing when they don't tell, or tell nonsense.
struct StatedDuration
{
    double seconds;
    bool isPrecise; // else whole seconds
};
std::optional<StatedDuration> GetStatedDuration(IKMRTTObjectInfo* pObjectInfo);
} // namespace GraphBuilders
