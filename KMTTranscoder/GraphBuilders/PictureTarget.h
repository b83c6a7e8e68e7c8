// What size and shape the pictures of a job get, from its profile, its crop option and its source.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

namespace GraphBuilders
{
struct PictureShape
{
    LONG width = 0, height = 0;
    LONG aspectX = 0, aspectY = 0; // of the display
};

// In source pixels, inward from each edge.
struct CropMargins
{
    LONG top = 0, left = 0, bottom = 0, right = 0;
    bool IsNone() const { return !top && !left && !bottom && !right; }
};
HRESULT ReadCropMargins(IKMTranscoderOptions* pOptions, CropMargins& margins);
// What the margins leave of a picture.
RECT GetCropRectangle(const CropMargins& margins, LONG width, LONG height, KaFramePlacement placement);

// A size that the profile leaves open is fitted to the source. The wrapper then holds a copy of the profile with that
// size, so the client's stays open for the next file; only a realtime profile, which is its session's own, is changed.
HRESULT GetPictureTarget(CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, const PictureShape& source,
                         PictureShape& target);

// With the nearest display aspect that the target's stream can tell a player.
PictureShape GetPossibleShape(const CProfileWrapper& profileWrapper, const PictureShape& shape);
} // namespace GraphBuilders
