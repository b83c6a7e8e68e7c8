// How AVI and ASF files describe their streams, and tracks made from that.
#pragma once

#include "Mp4/KM4FRecords.h"

struct KM4FBitmapInfo
{
    uint32_t size = 0;
    uint32_t width = 0;
    uint32_t height = 0; // without the sign that tells the order of the lines
    uint16_t planes = 0;
    uint16_t bitCount = 0;
    uint32_t compression = 0; // first character in the top byte
    uint32_t imageSize = 0;
    uint32_t xPelsPerMeter = 0;
    uint32_t yPelsPerMeter = 0;
    uint32_t colorsUsed = 0;
    uint32_t colorsImportant = 0;
};

struct KM4FWaveFormat
{
    uint16_t formatTag = 0;
    uint16_t channels = 0;
    uint32_t samplesPerSec = 0;
    uint32_t averageBytesPerSec = 0;
    uint16_t blockAlign = 0;
    uint16_t bitsPerSample = 0;
    uint16_t extraSize = 0;
};

// Both fill the first sample entry of a new track; its ES descriptor gets the private bytes of the codec.
void DescribeSound(KM4FTrack* track, const KM4FWaveFormat& format, const std::vector<uint8_t>& privateBytes);
void DescribePicture(KM4FTrack* track, uint32_t fourcc, uint32_t width, uint32_t height, uint16_t depth,
                     const std::vector<uint8_t>& privateBytes);
