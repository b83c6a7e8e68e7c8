// What the pictures of a DVD's titles, angles and chapters are.
#pragma once

#include "DvdDisc.h"
#include "DvdWorker.h"

#include <KavoFilters.h>

#include <compare>

namespace Discs
{
struct DvdPlace
{
    int title = 0;   // its number
    int angle = 0;   // from 0
    int chapter = 0; // from 1; 0: all of them
    auto operator<=>(const DvdPlace&) const = default;
};
// What shows no picture is missing. The frame time is that of the disc's standard.
using DvdResults = std::map<DvdPlace, VideoAnalysisResults>;

// Fast: from some seconds of each chapter.
DvdResults AnalyseDvd(const std::shared_ptr<const DvdDisc>& disc, bool isFast, const Checkpoint& checkpoint);
} // namespace Discs
