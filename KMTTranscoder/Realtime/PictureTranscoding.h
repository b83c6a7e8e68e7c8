// What a realtime profile means for a still picture, and the picture made by it.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTProfiles.h"

#include <vector>

namespace PictureTranscoding
{
bool CanCreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile);
// Settles size and colour depth.
HRESULT ModifyProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile);
HRESULT Transcode(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pValidProfile, std::vector<BYTE>& bytes);
} // namespace PictureTranscoding
