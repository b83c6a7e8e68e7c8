// The realtime transcoders that every registry begins with; each creator hands out a new object.
#pragma once

#include "Interfaces/KMTRealtime.h"

// For whatever a filter graph can decode.
HRESULT CreateTranscoderDirectShowDefault(IKMRTTTranscoder** ppTranscoder);
// For still pictures to BMP, PNG and JPEG.
HRESULT CreateTranscoderPictureGdiPlus(IKMRTTTranscoder** ppTranscoder);
