// The rate that a film of uneven pictures was meant to have: that of most of its pictures, not their average.
#pragma once

#include "Library.h"

namespace Media
{
// Corrects what the library tells of the streams' rates, where that is no usual one. Reads the file's beginning once
// more for it.
void FindMeantRates(Input& file, IByteReader* reader, REFCLSID component);
} // namespace Media
