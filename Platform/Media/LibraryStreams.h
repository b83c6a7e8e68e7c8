// What a stream is, for connections and for the codec library.
#pragma once

#include "Media/FilmPace.h"

// The library's description of a stream, as a value.
class CStreamParameters
{
public:
    CStreamParameters() : m_parameters(avcodec_parameters_alloc()) {}
    explicit CStreamParameters(const AVCodecParameters& other) : CStreamParameters()
    {
        avcodec_parameters_copy(m_parameters.get(), &other);
    }
    CStreamParameters(const CStreamParameters& other) : CStreamParameters(*other.m_parameters) {}
    CStreamParameters& operator=(const CStreamParameters& other)
    {
        avcodec_parameters_copy(m_parameters.get(), other.m_parameters.get());
        return *this;
    }
    AVCodecParameters* operator->() const { return m_parameters.get(); }
    AVCodecParameters& operator*() const { return *m_parameters; }
    AVCodecParameters* Get() const { return m_parameters.get(); }

private:
    std::unique_ptr<AVCodecParameters, AvDeleter> m_parameters;
};

// What the codec needs to know; in place of what is there.
void SetExtraData(AVCodecParameters& parameters, const void* data, size_t size);

// A stream in both languages: the media type for connections, the parameters for the codec library. Decoded video is
// AV_CODEC_ID_RAWVIDEO with its pixel format, decoded audio one of the PCM codecs.
struct MediaStream : FilmPace
{
    CMediaType type;
    CStreamParameters parameters;
    AVRational timeBase = MediaTimeBase;
    AVRational firstAspect{0, 1}; // of the pixels, as the film's first pictures tell it; 0: unknown
};
MediaStream StreamFromParameters(const AVCodecParameters& parameters, AVRational timeBase,
                                 AVRational frameRate = {0, 1});
MediaStream StreamFromType(const AM_MEDIA_TYPE& type);
bool HasPictures(const AM_MEDIA_TYPE& type); // decoded ones
// The common decoded formats. Video: YV12. Interlace flags: those of VIDEOINFOHEADER2.
MediaStream VideoStream(int width, int height, AVRational sampleAspect, AVRational frameRate, DWORD interlaceFlags = 0);
MediaStream PcmStream(int sampleRate, int channels, int bits, bool isFloat = false, uint64_t channelMask = 0);
void SetUsualLayout(AVChannelLayout* layout, int channels); // where nobody tells the speakers
// Bytes of a file that a muxer or packager makes.
MediaStream ByteStream(REFGUID subtype = GUID_NULL);

// On output pins of our filters.
struct ILibraryStream : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A2}"_guid;
    virtual HRESULT GetStream(MediaStream* stream) = 0;
};
