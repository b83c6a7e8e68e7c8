// What the kinds of MPEG streams and discs allow, for generic and typed profiles alike.
#pragma once

#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"
#include "KMTTranscoder/ProfileSchema/PictureLimits.h"

#include <vector>

struct MpegSize
{
    LONG width, height;
};
// The widest first; none for plain MPEG-1 and MPEG-2, which take GetMpegFreeSizes in either direction.
std::vector<MpegSize> GetMpegDiscSizes(KDxStreamTypes type, KDxStreamFormats format);
std::vector<LONG> GetMpegFreeSizes(); // begin with 0, the source's

inline bool IsMpegWide(LONG width)
{
    return width > 720;
}
// Without the automatic one.
std::vector<KDxAspectRatio> GetMpegAspectRatios(KDxStreamTypes type, LONG width);
bool CanMpegHaveSquarePixels(KDxStreamTypes type); // beside those
LongRange GetMpegGopRange(KDxStreamTypes type, KDxStreamFormats format);
bool IsMpegAudioCodingAllowed(KDxStreamTypes type, KDxAudioCodingTypes coding);
LONG GetMpegSampleRate(KDxStreamTypes type); // where nothing is set; DVDs and later discs allow no other
