// The steps that MPEG files and realtime MPEG streams are built with. They log their failures as those of `build`.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/KMRuntimeLogger.h"

namespace GraphBuilders
{
struct MpegBitrates
{
    LONG average, peak;
};
inline constexpr LONG UnlimitedMpegBitrate = 40'000'000;
// The peak of a profile that sets no limit: it goes by size and rate. pVideoPin: gives a side that the profile leaves
// open.
LONG GetUnlimitedPeak(const CProfileWrapper& profileWrapper, IPin* pVideoPin = nullptr);
// Lowers a peak to what the profile's kind of disc delivers beside the sound.
LONG FitPeakToDisc(const CProfileWrapper& profileWrapper, LONG peak, LONG soundBitrate);

// The encoders take YV12: moves the pin behind a converter where it needs one.
HRESULT EnsureVideoMediaSubType(IGraphBuilder* pGraph, CComPtr<IPin>& pVPin, const KMRuntimeLogger::Location& build);
HRESULT AddSoundEncoder(const CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, IPin* pAudioInputPin,
                        CComPtr<IPin>& pAudioOutputPin, const KMRuntimeLogger::Location& build);
// level: of MPEG-2; 0 leaves it to the encoder.
HRESULT ConfigureMpegEncoder(const CProfileWrapper& profileWrapper, MpegBitrates bitrates, LONG level,
                             IBaseFilter* pEncoder, const KMRuntimeLogger::Location& build);
HRESULT ConfigureMpegMuxer(const CProfileWrapper& profileWrapper, MpegBitrates bitrates, IBaseFilter* pMuxer,
                           const KMRuntimeLogger::Location& build);
// pAudioOutputPin: null without sound.
HRESULT ConnectMuxerAndWriter(IGraphBuilder* pGraph, IBaseFilter* pMpegVideoEncoder, IPin* pAudioOutputPin,
                              IBaseFilter* pMpegMuxer, IBaseFilter** ppSinkFilter,
                              const KMRuntimeLogger::Location& build);
} // namespace GraphBuilders
