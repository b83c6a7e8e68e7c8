// A copy of a DVD that fits a size. It has the source's units with smaller pictures and the source's tables with new
// addresses, so menus, angles, sound and subtitles stay as they are.
#pragma once

#include "../DvdDisc.h"
#include "../DvdWorker.h"
#include "CopySettings.h"

namespace Discs
{
// The folder of a path or file URL; VIDEODVD_E_BAD_TARGET unless it can take a copy of the disc.
std::filesystem::path FindCopyTarget(const DvdDisc& disc, const wchar_t* uri);
// Makes VIDEO_TS in the folder, or leaves nothing there.
void CopyDvd(const DvdDisc& disc, const std::filesystem::path& folder, const CopySettings& settings,
             const Checkpoint& checkpoint);
} // namespace Discs
