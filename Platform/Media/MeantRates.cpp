/*
 * Settles the frame rate of each film stream and writes it to r_frame_rate. A told rate within
 * 0.01 percent of a usual one is replaced by its exact fraction. If the rate still looks doubtful,
 * the file is opened a second time, the steps between its first pictures are measured, and the
 * rate is derived from the steps near the median. Streams with too few, even or damaged steps keep
 * what they have.
 */
#include "MeantRates.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

namespace Media
{
namespace
{
constexpr AVRational UsualRates[] = {{10, 1},       {12, 1}, {25, 2},       {15, 1},       {20, 1},
                                     {24000, 1001}, {24, 1}, {25, 1},       {30000, 1001}, {30, 1},
                                     {48, 1},       {50, 1}, {60000, 1001}, {60, 1},       {120, 1}};
constexpr int FewestPictures = 20, MostPictures = 300, MostPackets = 20'000; // to be looked at
constexpr double SlowestRate = 5, HighestRate = 240; // slideshows have none, and neither have damaged times

AVRational FindUsualRate(double rate, double tolerance)
{
    const auto distance = [&](AVRational usual) { return std::abs(av_q2d(usual) / rate - 1); };
    const AVRational nearest = std::ranges::min(UsualRates, {}, distance);
    // The tolerance is a share of the rate, not pictures per second. A numerator of 0 means that
    // none is near enough, so callers test num.
    return distance(nearest) < tolerance ? nearest : AVRational{0, 1};
}

bool IsUncertain(const AVStream& stream, double rate)
{
    if (rate <= SlowestRate) // a slideshow, or a film that pauses
        return stream.r_frame_rate.den > 0 && av_q2d(stream.r_frame_rate) > rate * 1.05;
    const bool isTooSlow = stream.avg_frame_rate.den > 0 && av_q2d(stream.avg_frame_rate) > 1.05 * rate;
    return isTooSlow || !FindUsualRate(rate, 0.001).num;
}

// The times from one picture to the next, the shortest first.
std::vector<int64_t> ReadSteps(Input& file, int index)
{
    std::vector<int64_t> times;
    int packets = 0;
    // Packets of other streams count towards the limit as well, so a stream with few pictures
    // can't make it read on and on.
    for (PacketPtr packet = NewPacket();
         times.size() < MostPictures && ++packets < MostPackets && file.Read(packet.get()) == S_OK;
         av_packet_unref(packet.get()))
    {
        if (packet->stream_index == index && packet->pts != AV_NOPTS_VALUE)
            times.push_back(packet->pts);
    }
    // Packets come in decoding order, so their times must be sorted before they are subtracted.
    std::ranges::sort(times);
    // Backwards, so that each time is reduced by a predecessor that is still a time: 0, 40, 80
    // becomes 0, 40, 40, and the leading one, no step, is dropped.
    for (size_t i = times.size(); i-- > 1;)
        times[i] -= times[i - 1];
    if (!times.empty())
        times.erase(times.begin());
    std::ranges::sort(times);
    return times;
}
// Pauses don't count, and neither do pictures that came at nearly the same time.
double GetUsualStep(const std::vector<int64_t>& steps)
{
    const int64_t middle = steps[steps.size() / 2];
    // With a median of 40 ticks, only steps of 21 to 59 are averaged.
    const auto begin = std::ranges::upper_bound(steps, middle / 2),
               end = std::ranges::lower_bound(steps, 3 * middle / 2);
    return static_cast<double>(std::accumulate(begin, end, int64_t{0})) / static_cast<double>(end - begin);
}
} // namespace

void FindMeantRates(Input& file, IByteReader* reader, REFCLSID component)
{
    for (AVStream* const stream : std::span(file->streams, file->nb_streams))
    {
        if (!IsFilm(*stream))
            continue;
        const double told = av_q2d(av_guess_frame_rate(file.Context(), stream, nullptr));
        if (const AVRational exact = FindUsualRate(told, 0.0001); exact.num) // 19001/317 stands for 60000/1001
            stream->r_frame_rate = exact;
        Input again;
        if (!IsUncertain(*stream, told) || FAILED(again.Open(reader, component)))
            continue;
        const std::vector<int64_t> steps = ReadSteps(again, stream->index);
        if (steps.size() < FewestPictures || steps.front() <= 0 || steps.front() == steps.back()) // it is even
            continue;
        // In milliseconds, 30 pictures per second give steps of 33 and 34.
        const bool isRounded = steps.back() - steps.front() == 1; // an even rate, in ticks that don't fit it
        const double rate = 1 / (GetUsualStep(steps) * av_q2d(stream->time_base));
        if (rate <= SlowestRate)
            continue;
        // Failing a usual rate, uneven steps at 37.3 per second give 38, but 37.05 gives 37.
        if (const AVRational meant = FindUsualRate(rate, isRounded ? 0.002 : 0.05); meant.num)
            stream->r_frame_rate = meant;
        else if (!isRounded && rate < HighestRate) // every picture has a place then
            stream->r_frame_rate = {static_cast<int>(std::ceil(rate - 0.1)), 1};
    }
}
} // namespace Media
