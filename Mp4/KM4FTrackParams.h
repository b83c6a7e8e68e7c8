// Adding a track to a movie that is written.
#pragma once

#include "Mp4/KM4FConfig.h"

enum KM4FCodecId : int32_t
{
    KM4FCodecMpeg4Visual = 0,
    KM4FCodecAvc = 1,
    KM4FCodecH263 = 2,
    KM4FCodecMpeg4Audio = 3,
    KM4FCodecAmr = 4,
    KM4FCodecSubpicture = 5,
    KM4FCodecAc3 = 6,
    KM4FCodecVc1 = 7,
    KM4FCodecMpegAudio = 8,
    KM4FCodecMotionJpeg = 9,
    KM4FCodecPcm = 10,
    KM4FCodecEac3 = 11,
    KM4FCodecMpeg1Video = 12,
    KM4FCodecMpeg2Video = 13,
    KM4FCodecDts = 14,
    KM4FCodecAlac = 15,
    KM4FCodecHevc = 16,
    KM4FCodecTimedText = 1280,
    KM4FCodecAnySound = 4096, // whose sample entry is carried over as it stands
};

// Only the fields that belong to the codec are looked at.
struct KM4FTrackParams
{
    int32_t codecId = 0;

    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t sampleRate = 0;
    uint16_t channelCount = 0;
    const uint8_t* decoderInfo = nullptr;
    uint32_t decoderInfoLength = 0;
    int32_t variant = 0;         // AMR: mode; AC-3, Motion JPEG and DTS: which of their sample entries
    uint8_t profileAndLevel = 0; // MPEG-2 video, MPEG-4 audio
    uint8_t lengthSizeMinusOne = 0;
    // AVC: runs of {16-bit length, NAL unit}
    uint8_t spsCount = 0;
    const uint8_t* sps = nullptr;
    uint32_t spsLength = 0;
    uint8_t ppsCount = 0;
    const uint8_t* pps = nullptr;
    uint32_t ppsLength = 0;
    // HEVC: NAL units with their headers
    std::span<const KM4FNalUnit> hevcVps;
    std::span<const KM4FNalUnit> hevcSps;
    std::span<const KM4FNalUnit> hevcPps;
    // Motion JPEG
    uint8_t interlaced = 0;
    uint8_t flagA = 0;
    uint8_t flagB = 0;
    KM4FH263Config h263;
    KM4FAmrConfig amr;
    KM4FAc3Config ac3;
    const KM4FVc1Config* vc1 = nullptr;
    const KM4FEac3Config* eac3 = nullptr;
    const KM4FDtsConfig* dts = nullptr;
    const KM4FAlacConfig* alac = nullptr;
    const KM4FChannelLayout* channelLayout = nullptr;

    uint16_t sampleSize = 16;               // PCM: bits
    const KM4FTrack* soundSource = nullptr; // any sound: the track with the sample entry
    // Where the picture stands, its size there and its turn, the shape of its pixels and their colours. What isn't
    // given follows from the codec's configuration.
    const KM4FTrackHeader* placement = nullptr;
    const KM4FPixelAspect* pixelAspect = nullptr;
    const KM4FColours* colours = nullptr;

    uint32_t timescale = 0;
    KM4FLanguage language = KM4FUndefinedLanguage;
    const char* handlerName = nullptr;
    uint32_t trackId = 0; // 0: the next free one
    uint32_t referenceKind = KM4FReferenceNone;
    uint32_t referenceCount = 0;
    const uint32_t* referenceTrackIds = nullptr;
};

// The ID of the new track, 0 when it could not be added. Then the movie is as it was.
uint32_t KM4F_AddTrack(KM4FMovie* movie, const KM4FTrackParams* params);
// The same, with the reason.
KM4FError AddTrackOfCodec(KM4FMovie* movie, const KM4FTrackParams* params, uint32_t* trackId);
