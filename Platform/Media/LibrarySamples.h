// What flows between our own media filters: a sample carries the codec library's reference-counted frame or packet; any
// other filter sees ordinary bytes in it.
#pragma once

#include "Media/LibraryVersions.h"

#include <streams.h>

struct AvDeleter
{
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVCodecParameters* parameters) const { avcodec_parameters_free(&parameters); }
};
using FramePtr = std::unique_ptr<AVFrame, AvDeleter>;
using PacketPtr = std::unique_ptr<AVPacket, AvDeleter>;

inline constexpr AVRational MediaTimeBase{1, 10'000'000}; // 100 ns
inline constexpr REFERENCE_TIME NoMediaTime = AV_NOPTS_VALUE;
REFERENCE_TIME ToMediaTime(int64_t value, AVRational timeBase);
int64_t FromMediaTime(REFERENCE_TIME time, AVRational timeBase);
// The result code for a failure of the codec library; S_FALSE for its end of file.
HRESULT HResultFromAv(int error);

// One decoded frame or one coded packet. Times count from the start of the segment, as sample times do; what lies
// before it (negative times) is there for decoders only.
struct MediaUnit
{
    FramePtr frame;
    PacketPtr packet; // the other one is null
    AVRational timeBase = MediaTimeBase;

    MediaUnit() = default;
    MediaUnit(FramePtr data, AVRational base) : frame(std::move(data)), timeBase(base) {}
    MediaUnit(PacketPtr data, AVRational base) : packet(std::move(data)), timeBase(base) {}
    explicit operator bool() const { return frame || packet; }
    REFERENCE_TIME Start() const; // 100 ns; NoMediaTime: unknown
    REFERENCE_TIME End() const;   // the start, when the duration isn't known
    size_t Size() const;          // bytes it holds in memory
};

// On samples of our filters. Frame and packet are shared: take a reference, never write into them.
struct ILibrarySample : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A1}"_guid;
    virtual const AVFrame* GetFrame() = 0;
    virtual const AVPacket* GetPacket() = 0; // one of the two is null
    virtual AVRational GetTimeBase() = 0;
};
// The type says how the bytes look for other filters: pictures of its subtype, PCM of its format.
HRESULT CreateLibrarySample(MediaUnit unit, const CMediaType& type, IMediaSample** out);
// The unit of any sample: shared with one of ours, copied from bytes else. Decoded data always come as a frame, also
// where a splitter hands out PCM packets.
HRESULT GetSampleUnit(IMediaSample* sample, const CMediaType& type, MediaUnit* out);
// A frame as the bytes that its type promises: interleaved PCM, or a picture without gaps between its lines.
HRESULT GetFrameBytes(const AVFrame& frame, const CMediaType& type, PacketPtr* out);
