// Formats of decoded data in both languages.
#pragma once

#include "Media/LibraryStreams.h"

extern "C"
{
#include <libavutil/pixfmt.h>
#include <libavutil/samplefmt.h>
}

struct PixelLayout
{
    GUID subtype;
    AVPixelFormat format;
    WORD bits;
    DWORD compression; // as BITMAPINFOHEADER tells it
};
// Null when the pictures are of another kind.
const PixelLayout* FindPixelLayout(REFGUID subtype);

struct PcmFormat
{
    AVCodecID codec;
    AVSampleFormat format; // in frames: 24 bits stand in the upper part of 32
    WORD bits;
    bool isFloat;
};
const PcmFormat* FindPcmFormat(const CMediaType& type);

// In the first byte of what MP4 tells about a track of texts.
constexpr uint8_t SomeTextsForced = 0x40, AllTextsForced = 0x80;

// Whether coded streams have a subtype that others know too.
bool HasSubtype(AVCodecID codec);
// Of a file's stream; the library doesn't know all kinds of WebVTT.
AVCodecID GetCodec(const AVCodecParameters& parameters);
