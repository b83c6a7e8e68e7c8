// Pictures into coded packets. Takes what a PictureChain gives; the settings say what the client wants, and what a
// codec can't do is left out.
#pragma once

#include "PictureChain.h"

#include <map>

extern "C"
{
#include <libavcodec/bsf.h>
}

namespace Media
{
struct PictureEncoderSettings
{
    AVCodecID codec = AV_CODEC_ID_H264;
    std::string library; // one certain encoder of the codec; empty: the usual one

    int64_t bitrate = 0; // bit/s on average; 0: by quality
    bool isConstant = false;
    int quality = 4; // 1 worst to 6 best

    int longestGop = 250, shortestGop = 0; // 0: the encoder's choice
    REFERENCE_TIME keySpacing = 0;         // longest time from one keyframe to the next, at any rate; 0: none
    int longestBRun = 0;                   // B-frames in a row
    int references = 0;                    // 0: the encoder's choice
    int threads = 0;                       // 0: as many as help
    bool codesFields = false;              // pictures are interlaced and stay so
    bool hasFixedRate = false;             // times count pictures, at the rate of the format
    bool repeatsHeaders = false;           // in front of every keyframe, rather than once for the stream
    std::string options;                   // "name=value:name=value" in the words of the encoder

    int pass = 0;            // 1 or 2 of two passes
    std::wstring statistics; // the file between them
};

using HeaderFilterPtr = std::unique_ptr<AVBSFContext, LibraryDeleter<av_bsf_free>>;

// Put a picture, then take packets until there is none. One thread at a time.
class PictureEncoder
{
public:
    PictureEncoder();
    ~PictureEncoder();

    // format: the pictures that will come. See SetNeeds and GetSizeStep.
    HRESULT Open(const PictureEncoderSettings& settings, const PictureFormat& format);
    // The frame's type is what the picture becomes; NONE leaves it to the encoder. Null: the end.
    HRESULT Put(const AVFrame* frame, AVRational timeBase);
    HRESULT Take(PacketPtr* packet);                   // S_FALSE: none now
    AVRational TimeBase() const { return m_timeBase; } // of the packets
    const AVCodecContext& Codec() const { return *m_codec; }
    bool IsOpen() const { return m_codec != nullptr; }
    void Close();

    // What pictures must be like for a codec: their format, and progressive where it has no fields.
    static void SetNeeds(AVCodecID codec, PictureSteps& steps);
    static int GetSizeStep(AVCodecID codec); // width and height are multiples of it

private:
    int64_t GetTime(int64_t time, AVRational timeBase) const;
    bool IsKeyDue(int64_t time);
    int64_t GetNumberedTime(int64_t number) const;
    HRESULT Receive(PacketPtr* packet);

    CodecPtr m_codec;
    bool m_hasPasses = false;
    bool m_hasEnded = false;  // it got the last picture
    HeaderFilterPtr m_header; // for the packets that have one; null: it stands apart, or is right
    int m_rows = 0;           // that it reads of a picture, where that may be more than there are
    AVRational m_timeBase{1, 25};
    int64_t m_last = AV_NOPTS_VALUE; // time of the latest picture
    int64_t m_lastDts = INT64_MIN;   // of the latest packet
    int64_t m_duration = 0;          // of one picture
    int64_t m_keySpacing = 0, m_lastKey = 0;
    // Some codecs reckon with one picture a tick: they get numbers, and their packets get the times back. Where
    // pictures come unevenly, these are the places in an even film, by which the bits are shared out.
    bool m_isNumbered = false, m_isUneven = false;
    int64_t m_first = 0;                                // time of place 0
    std::map<int64_t, int64_t> m_times;                 // of the latest numbers
    std::map<int64_t, int64_t> m_lengths;               // of the pictures inside the encoder, by their times
    std::unique_ptr<class PassStatistics> m_statistics; // null: one pass, or the encoder has its own
};
} // namespace Media
