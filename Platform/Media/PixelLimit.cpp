#include "PixelLimit.h"

#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <span>
#include <vector>

extern "C"
{
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace Media
{
namespace
{
bool IsBeyondLimit(int width, int height)
{
    return int64_t{width} * height > MostPixels;
}

bool IsParsedAsBeyondLimit(const AVStream* stream)
{
    const AVCodecParserContext* const parser = av_stream_get_parser(stream);
    return parser && IsBeyondLimit(parser->width, parser->height);
}

// The search decodes pictures, and takes a limit only for the streams that are known before it. Program streams and FLV
// show theirs on the way: there it ends at the first picture that is too large.
struct Search
{
    static int MustEnd(void* self)
    {
        const auto& [file, knownStreams, outer] = *static_cast<const Search*>(self);
        return std::ranges::any_of(std::span(file.streams, file.nb_streams).subspan(knownStreams),
                                   IsParsedAsBeyondLimit) ||
               (outer.callback && outer.callback(outer.opaque));
    }

    const AVFormatContext& file;
    unsigned knownStreams;
    AVIOInterruptCB outer;
};
} // namespace

int FindStreamInfo(AVFormatContext& file)
{
    std::vector<AVDictionary*> options(file.nb_streams);
    for (AVDictionary*& ofStream : options)
        av_dict_set_int(&ofStream, "max_pixels", MostPixels, 0);
    const CPlainLocale locale;
    Search search{file, file.nb_streams, file.interrupt_callback};
    file.interrupt_callback = {Search::MustEnd, &search};
    const int code = avformat_find_stream_info(&file, options.data());
    file.interrupt_callback = search.outer;
    for (AVDictionary*& ofStream : options)
        av_dict_free(&ofStream);

    for (const AVStream* const stream : std::span(file.streams, file.nb_streams))
    {
        AVCodecParameters& parameters = *stream->codecpar;
        if (IsBeyondLimit(parameters.width, parameters.height))
            parameters.width = parameters.height = 0;
    }
    return code;
}
} // namespace Media
