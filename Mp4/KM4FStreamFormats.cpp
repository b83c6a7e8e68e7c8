/*
 * Fills the track header and first sample entry of an existing track from a stream description.
 * The entry pointers are used unchecked, so the track's handler must already be sound or video to
 * match.
 */
#include "Mp4/KM4FStreamFormats.h"

#include "Mp4/KM4FConfig.h"

void DescribeSound(KM4FTrack* track, const KM4FWaveFormat& format, const std::vector<uint8_t>& privateBytes)
{
    KM4FAudioSampleEntry& entry = *AudioEntry(track);
    entry.fourcc = format.formatTag;
    entry.version = 2;
    entry.channelCount = format.channels;
    entry.sampleSize = format.bitsPerSample;
    entry.sampleRate = format.samplesPerSec;
    entry.esds = std::make_unique<KM4FEsDescriptor>();
    entry.esds->decoderInfo = privateBytes;
}

void DescribePicture(KM4FTrack* track, uint32_t fourcc, uint32_t width, uint32_t height, uint16_t depth,
                     const std::vector<uint8_t>& privateBytes)
{
    // Track header sizes are 16.16 fixed point, so 320 becomes 0x01400000.
    track->tkhd->width = width << 16;
    track->tkhd->height = height << 16;
    KM4FVisualSampleEntry& entry = *VisualEntry(track);
    entry.fourcc = fourcc;
    entry.width = static_cast<uint16_t>(width);
    entry.height = static_cast<uint16_t>(height);
    entry.depth = depth;
    entry.esds = std::make_unique<KM4FEsDescriptor>();
    entry.esds->decoderInfo = privateBytes;
}
