#include "ContainerSearch.h"

#include <string>

namespace Media
{
namespace
{
constexpr ULONG SearchedBytes = 1 << 20;

std::string ReadBytes(IByteReader* bytes, int64_t position, ULONG size)
{
    std::string data(size, '\0');
    ULONG read = 0;
    data.resize(SUCCEEDED(bytes->ReadAt(position, data.data(), size, &read)) ? read : 0);
    return data;
}

int64_t SkipId3Tags(IByteReader* bytes)
{
    constexpr int MostTags = 16, HeaderSize = 10, HasFooter = 0x10;
    int64_t position = 0;
    for (int i = 0; i < MostTags; ++i)
    {
        const std::string header = ReadBytes(bytes, position, HeaderSize);
        if (header.size() < HeaderSize || !header.starts_with("ID3"))
            break;
        int size = 0;
        for (const char digit : header.substr(6))
            size = size << 7 | (digit & 0x7F);
        position += HeaderSize + size + (header[5] & HasFooter ? HeaderSize : 0);
    }
    return position;
}

// The mark, followed by the head of the stream's description.
size_t FindFlac(std::string_view data)
{
    constexpr std::string_view Mark = "fLaC", Size{"\0\0\x22", 3};
    size_t at = data.find(Mark);
    while (at != data.npos && !(at + 8 <= data.size() && !(data[at + 4] & 0x7F) && data.substr(at + 5, 3) == Size))
        at = data.find(Mark, at + 1);
    return at;
}

const AVInputFormat* Recognise(std::string data)
{
    const int size = static_cast<int>(data.size());
    data.append(AVPROBE_PADDING_SIZE, '\0');
    const AVProbeData probe{"", reinterpret_cast<unsigned char*>(data.data()), size, nullptr};
    int toBeat = AVPROBE_SCORE_RETRY - 1;
    return av_probe_input_format2(&probe, 1, &toBeat);
}
} // namespace

FoundContainer SearchContainer(AVIOContext* io, IByteReader* bytes)
{
    // The library doesn't know small ones that have a preview behind their end.
    if (ReadBytes(bytes, 0, 3) == "\xFF\xD8\xFF")
        return {av_find_input_format("jpeg_pipe")};
    const AVInputFormat* guess = nullptr;
    const int score = av_probe_input_buffer2(io, &guess, "", nullptr, 0, 0);
    if (guess && std::string_view(guess->name) == "apng") // a photo for us: its first picture, which any reader shows
        return {av_find_input_format("png_pipe")};
    if (score >= AVPROBE_SCORE_EXTENSION)
        return {guess};
    // The library looks at the first megabyte, and takes all for MP3 that has nothing but a tag there.
    const int64_t behindTags = SkipId3Tags(bytes);
    std::string data = ReadBytes(bytes, behindTags, SearchedBytes);
    if (const size_t flac = FindFlac(data); flac != data.npos)
        return {av_find_input_format("flac"), flac ? behindTags + static_cast<int64_t>(flac) : 0};
    const AVInputFormat* const behind = behindTags ? Recognise(std::move(data)) : nullptr;
    return {behind ? behind : guess};
}
} // namespace Media
