// How large a realtime stream will be, told before any byte of it is made.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTProfiles.h"

struct EstimatedSource
{
    IKMRTTObjectInfo* pObjectInfo;
    LONGLONG durationMS;
    bool hasVideo, hasAudio;
};
// In bytes. E_POINTER for a profile that is not a realtime one.
HRESULT EstimateStreamSize(IKMTranscoderProfile* pProfile, const EstimatedSource& source, LONGLONG& size);
