// Turns the value names of profiles into what encoders and filters take.
//
// Both kinds of names are known: those of generic profiles ("BitrateMode.Variable") and those of typed ones ("vbr").
#pragma once

#include <KavoFilters.h>

// The MPEG encoder's settings.
enum KDxStreamTypes : LONG
{
    KDX_TYPE_MPEG1 = 1,
    KDX_TYPE_VCD = 2,
    KDX_TYPE_MPEG2 = 3,
    KDX_TYPE_SVCD = 4,
    KDX_TYPE_DVD = 5,
    KDX_TYPE_HD_DVD = 6,
    KDX_TYPE_BD_HDMV = 7,
    KDX_TYPE_BD_SESF = 8,
    KDX_TYPE_BD_CSESF = 9,
    KDX_TYPE_TTS = 13, // no profile names it
};
enum KDxStreamFormats : LONG
{
    KDX_FORMAT_PAL = 1,
    KDX_FORMAT_NTSC = 2,
};
enum KDxAspectRatio : LONG
{
    KDX_ASPECT_RATIO_4_3 = 2,
    KDX_ASPECT_RATIO_16_9 = 3,
    KDX_ASPECT_RATIO_AUTOMATIC = 99,
};
enum KDxCodingComplexity : LONG
{
    KDX_COMPLEXITY_HIGHEST = 0,
    KDX_COMPLEXITY_HIGH = 1,
    KDX_COMPLEXITY_MIDDLE = 2,
    KDX_COMPLEXITY_LOW = 3,
    KDX_COMPLEXITY_LOWEST = 4,
};
enum KDxAudioCodingTypes : LONG
{
    KDX_MPEG_AUDIO = 0,
    KDX_AC3_AUDIO = 1,
    KDX_LPCM_AUDIO = 2,
};
enum MpegVersion : LONG
{
    MpegVersion_1 = 1,
    MpegVersion_2 = 2,
};

// The MP3 HD encoder has its own codes.
enum Mp3HdBitrateMode : LONG
{
    Mp3HdBitrate_Constant = 0,
    Mp3HdBitrate_Variable = 1,
    Mp3HdBitrate_Average = 2,
};

namespace GraphBuilders
{
// Windows Media rate control.
enum WmEncodingBitrateMode : LONG
{
    cbr = 0,
    cbr_2pass = 1,
    qb = 2,                  // variable, by quality
    vbr_max_bitrate = 3,     // variable, constrained by a peak
    vbr_average_bitrate = 4, // variable, unconstrained
};
} // namespace GraphBuilders

namespace Dictionary
{
// Codecs of the MP4/AVC/HEVC encoder.
enum KD_AudioType : LONG
{
    KD_Audio_MP3 = 0,
    KD_Audio_AMR = 1,
    KD_Audio_AAC = 2,
    KD_Audio_AC3 = 3,
    KD_Audio_MP2 = 4,
};
enum KD_VideoType : LONG
{
    KD_Video_MPEG4 = 0,
    KD_Video_AVC = 1,
    KD_Video_H263 = 2,
    KD_Video_HEVC = 3,
};

// The names of one enumeration; with GUID: device conformance templates and the audio subtypes they stand for.
template <class T> class CKMTDictionary
{
public:
    // A name that isn't known, or null, gives the default name's value; in most dictionaries that is the name that
    // sorts first. Letter case counts.
    static T Lookup(const wchar_t* name);
};
} // namespace Dictionary
