// The accelerations of the encoder that this machine has.
#pragma once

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
} // namespace KDHelper
