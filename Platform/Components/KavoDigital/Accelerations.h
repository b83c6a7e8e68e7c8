// The video encoders of graphics hardware, by the names that the encoder component gives them.
#pragma once

#include <string>
#include <vector>

namespace Encoder
{
struct Acceleration
{
    const wchar_t* name;
    const char* suffix; // of the codec library's encoders, as in "h264_nvenc"; empty: software
};
inline constexpr Acceleration Accelerations[] = {
    {L"Kavo Digital", ""},
    {L"NVIDIA CUDA", "_nvenc"},
    {L"INTEL MSDK", "_qsv"},
    {L"ATI Stream", "_amf"},
};

// Null for a name that isn't in the table.
const Acceleration* FindAcceleration(const std::wstring& name);

// Whether this machine really encodes a codec ("avc", "hevc") with it at this size. Tried once for each.
bool CanAccelerate(const Acceleration& acceleration, const std::string& codec, int width = 1920, int height = 1080);
} // namespace Encoder
