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

// Whether coded streams have a subtype that others know too.
bool HasSubtype(AVCodecID codec);
