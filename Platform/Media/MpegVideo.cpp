#include "MpegVideo.h"

#include <algorithm>

namespace Media
{
namespace
{
struct Level
{
    int number; // lower for more
    int width, height, rate;
    int64_t pixelRate, bitrate;
    int bufferBits;
};
constexpr Level Levels[] = {{10, 352, 288, 30, 3'041'280, 4'000'000, 475'136},       // Low
                            {8, 720, 576, 30, 10'368'000, 15'000'000, 1'835'008},    // Main
                            {6, 1440, 1152, 60, 47'001'600, 60'000'000, 7'340'032},  // High 1440
                            {4, 1920, 1152, 60, 62'668'800, 80'000'000, 9'781'248}}; // High
constexpr const Level &Main = Levels[1], &High = Levels[3];

// Of MPEG-1 with constrained parameters, as on a Video CD.
constexpr int ConstrainedBufferBits = 327'680;
constexpr int64_t ConstrainedBitrate = 1'856'000;
constexpr int BufferUnit = 16'384;
} // namespace

int GetMpegLevel(int width, int height, AVRational rate, int64_t peakBitrate, int askedLevel)
{
    const double pictures = av_q2d(rate);
    for (const Level& level : Levels)
    {
        if (level.number <= (askedLevel > 0 ? askedLevel : Main.number) && width <= level.width &&
            height <= level.height && pictures <= level.rate && peakBitrate <= level.bitrate &&
            pictures * width * height <= static_cast<double>(level.pixelRate))
            return level.number;
    }
    return High.number;
}

int GetMpegBufferBits(const AVCodecParameters& stream)
{
    const bool isMpeg1 = stream.codec_id == AV_CODEC_ID_MPEG1VIDEO;
    if (isMpeg1 && stream.bit_rate <= ConstrainedBitrate)
        return ConstrainedBufferBits;
    const Level* const level = std::ranges::find(Levels, stream.level, &Level::number);
    const int most = isMpeg1 || level == std::end(Levels) ? Main.bufferBits : level->bufferBits;
    // Muxers send a picture 0.7 s before its time at the earliest: a buffer that fills more slowly would run empty.
    const int64_t filledInTime = stream.bit_rate * 65 / 100 / BufferUnit * BufferUnit;
    return static_cast<int>(std::clamp<int64_t>(filledInTime, ConstrainedBufferBits, most));
}
} // namespace Media
