// The encoder factories of realtime streams, and what they share.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

#include <algorithm>
#include <initializer_list>

namespace GraphBuilders
{
// The makers that the dispatcher calls, once for each profile name.
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryAacRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryLpcmRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryWaveRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryMp3Realtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryWindowsMediaRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryMpegRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryMpeg4psRealtime();
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> CreateEncoderGraphFactoryFLVRealtime();

// Of a value in a profile, where 0 means the usual one.
struct Limits
{
    LONG usual, least, most;
    LONG Fit(LONG value) const { return value == 0 ? usual : std::clamp(value, least, most); }
    bool Holds(LONG value) const { return least <= value && value <= most; }
};

// Fails for a profile that is not a realtime one.
HRESULT GetRealtimeName(IKMTranscoderProfile* pProfile, CComBSTR& bstrName);
// False also for null and for other profiles.
bool HasRealtimeName(IKMTranscoderProfile* pProfile, std::initializer_list<const wchar_t*> names);

// A transport stream muxer writes packets of 192 bytes when the profile asks for them.
void ApplyTtsMode(IUnknown* pMuxer, IKMTranscoderProfile* pProfile);
} // namespace GraphBuilders
