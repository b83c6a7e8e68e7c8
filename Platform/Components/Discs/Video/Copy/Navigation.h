// The navigation pack that begins each unit.
#pragma once

#include "Buffer.h"
#include "CopySettings.h"
#include "SectorMap.h"

namespace Discs
{
// Gives a source's pack the addresses of the copy, and takes out what the settings don't keep.
void PatchNavigation(std::span<uint8_t> pack, const SectorMap& map, const CopySettings& settings);
// The unit's pack in which one of its first three I- and P-pictures ends, counted as in the source.
void SetReferenceEnd(std::span<uint8_t> pack, size_t index, uint32_t end);
} // namespace Discs
