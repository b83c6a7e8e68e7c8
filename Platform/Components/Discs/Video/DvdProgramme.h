// What some cells of a DVD play.
#pragma once

#include "DvdDisc.h"

namespace Discs
{
// The picture, then the sounds and the subtitles that the first cell's chain offers. From the tables alone.
std::vector<Track> GetTracks(const DvdCells& cells);
// Reads the first and last navigation pack of each cell. The programme keeps the disc.
Programme GetProgramme(std::shared_ptr<const DvdDisc> disc, const DvdTitleSet& set, const DvdCells& cells);
} // namespace Discs
