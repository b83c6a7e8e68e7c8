// Where the packets of one encoder can follow those of another that was given the same sound.
#pragma once

#include "Library.h"

#include <optional>
#include <span>

namespace Media
{
// Both hold the same frames of the sound, and equally many. The result is the first frame to take from the later
// encoder: the last one that will do, for which it has had the longest lead-in. None: there is no clean joint.
using JoinFunction = std::optional<size_t>(std::span<AVPacket* const> earlier, std::span<AVPacket* const> later);

// Sequence and shape. None where the frame begins with another element, or its channels have windows of their own.
std::optional<unsigned> GetAacWindow(const AVPacket& frame);

JoinFunction JoinAac; // of one or two channels
JoinFunction JoinMp3; // changes the earlier frames in front of the joint
} // namespace Media
