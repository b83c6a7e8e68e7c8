/*
 * Finds hardware encoders by trial: the codec and the suffix of an acceleration make a library
 * name, such as "h264_nvenc" for "avc" with "_nvenc", and an encoder of that name is opened once
 * at the size in question. The answer is kept for the life of the process.
 */
#include "Accelerations.h"

#include "Media/Library.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <tuple>

namespace Encoder
{
namespace
{
bool CanOpen(const std::string& name, int width, int height)
{
    const AVCodec* const codec = avcodec_find_encoder_by_name(name.c_str());
    if (!codec)
        return false;
    const Media::CodecPtr context = Media::NewCodec(codec);
    context->width = width;
    context->height = height;
    context->pix_fmt = AV_PIX_FMT_NV12;
    context->time_base = {1, 25};
    context->framerate = {25, 1};
    context->bit_rate = 4000000;
    return Media::OpenCodec(context.get(), codec) >= 0;
}
} // namespace

const Acceleration* FindAcceleration(const std::wstring& name)
{
    const auto found = std::ranges::find(Accelerations, name, &Acceleration::name);
    return found == std::end(Accelerations) ? nullptr : found;
}

bool CanAccelerate(const Acceleration& acceleration, const std::string& codec, int width, int height)
{
    const char* const library = codec == "avc" ? "h264" : codec == "hevc" ? "hevc" : nullptr;
    if (!library || !*acceleration.suffix)
        return false;
    static std::mutex lock;
    static std::map<std::tuple<std::string, int, int>, bool> answers;
    const std::string name = std::string(library) + acceleration.suffix;
    // Held during the trial as well, so a second caller with the same question waits for the
    // answer instead of reading the provisional false.
    const std::lock_guard guard(lock);
    const auto [answer, isNew] = answers.try_emplace({name, width, height}, false);
    if (isNew)
        answer->second = CanOpen(name, width, height);
    return answer->second;
}
} // namespace Encoder
