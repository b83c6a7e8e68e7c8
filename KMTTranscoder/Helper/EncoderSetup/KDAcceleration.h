// Around the encoder: hardware acceleration, cropping, and the files of two-pass encoding.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <KavoEncoder.h>

#include <string>
#include <utility>
#include <vector>

namespace KDHelper
{
// The encoder's names of accelerations and the HardwareAcceleration values of profiles. False without a match; the
// output stays as it is then.
bool AccelerationNameToValue(const std::wstring& name, std::wstring& value);
bool AccelerationValueToName(const std::wstring& value, std::wstring& name);

// How large this machine's hardware encodes HEVC: 1 full HD, 2 Ultra HD 4K, 4 Ultra HD 8K, added up.
// vendor: 1 Intel, 2 NVIDIA, 4 ATI.
int GetHevcHardwareSizeSupport(int vendor);
// Adds what this machine has: HardwareAcceleration values and what the system tells of each ("1, UltraHD=1").
void GetHardwareAccelerationList(std::vector<std::pair<std::wstring, std::wstring>>& list);

// Writes to a working profile: an acceleration ("NVIDIA CUDA", "1"), and the part of the source's picture to encode, as
// edges in pixels.
HRESULT SetHWA(IUnknown* pKDProfile, BSTR key, BSTR value);
HRESULT SetCroppingRectangle(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, LONG top, LONG left,
                             LONG right, LONG bottom);

// The object has the parameter set that the encoder ran with.
void DeleteTwoPassFiles(IUnknown* pObject, unsigned videoStreamCount, unsigned audioStreamCount);
} // namespace KDHelper

// Not used by the engine.
HRESULT GetSubtitleOptionFromVariant(const VARIANT& value, IKMTranscoderOptionSubtitle** ppOption);
