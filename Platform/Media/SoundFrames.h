// The frames of packets whose decoder takes only the first one.
#pragma once

#include "Media/LibraryTypes.h"

#include <vector>

namespace Media
{
// The first one has the packet's time. None: the decoder takes the whole packet.
std::vector<PacketPtr> CutFrames(const AVCodecContext& codec, const AVPacket& packet);
// So many samples of silence stand for a frame that the decoder refuses. 0: none.
int GetPause(const AVCodecContext& codec);
} // namespace Media
