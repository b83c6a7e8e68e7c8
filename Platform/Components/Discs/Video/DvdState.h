// The saved state of a DVD: the results of its analysis, a mark of the disc, and a check sum over both.
#pragma once

#include "DvdAnalysis.h"

namespace Discs
{
// Both begin at the stream's position.
void WriteState(IStream& stream, VideoDvdSerializationType type, const DvdDisc& disc, const DvdResults& results);
// To the stream's end. ERROR_INVALID_DATA for the state of another disc, and for a cut or damaged one.
DvdResults ReadState(IStream& stream, VideoDvdSerializationType type, const DvdDisc& disc);
} // namespace Discs
