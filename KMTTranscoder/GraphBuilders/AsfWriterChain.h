// The encoder part of a Windows Media stream, made from plain settings rather than from an encoder profile.
#pragma once

#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

#include <dshow.h>

namespace GraphBuilders
{
struct AsfWriterSettings
{
    bool hasVideo = false;
    LONG videoBitrate = 0, width = 0, height = 0;
    double frameRate = 0; // 0 or less: 25
    bool hasAudio = false;
    LONG audioBitrate = 0; // the nearest format is taken
    WmEncodingBitrateMode audioMode = cbr;
    bool hasIndex = false;
    double quality = 0; // 0 to 1, of pictures and sound
    bool isLive = false;
    LONG sampleRate = 0, channels = 0; // 0 or less: 44100 Hz, two
    bool isAdvancedProfile = false;
    LONG passes = 1;
    WmEncodingBitrateMode videoMode = cbr;
};

// Deinterlacer, resizer and ASF writer behind the pins, of which one may be null. The writer has no sink yet.
HRESULT BuildEncoderGraphWmAsfWriter(IGraphBuilder* pGraph, IPin* pAudioPin, IPin* pVideoPin,
                                     IBaseFilter** ppWmAsfWriter, const AsfWriterSettings& settings);
HRESULT ConfigureAsfWriter(IBaseFilter* pWmAsfWriter, const AsfWriterSettings& settings);
} // namespace GraphBuilders
