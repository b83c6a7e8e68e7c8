// Hardware acceleration of the encoder, its crop rectangle, and the files of two-pass encoding.
#pragma once

#include <string>

namespace KDHelper
{
// The encoder's names of accelerations and the HardwareAcceleration values of profiles. False without a match; the
// output stays as it is then.
bool AccelerationNameToValue(const std::wstring& name, std::wstring& value);
bool AccelerationValueToName(const std::wstring& value, std::wstring& name);
} // namespace KDHelper
