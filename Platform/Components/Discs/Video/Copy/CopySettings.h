// What a copy of a DVD is to be like. Interfaces/KMTProfileProperties.h tells the meanings.
#pragma once

#include <windows.h>
#include <oleauto.h>

#include <cstdint>

namespace Discs
{
struct CopySettings
{
    enum Focus
    {
        NoFocus,
        MainMovie,
        ExtraTitles,
    };
    enum Mode
    {
        Plain,
        Smooth,
        SmoothMax,
        Sharp,
        SharpMax,
    };
    static constexpr int64_t LargestVobFile = 1'073'739'776;

    // By the numbers of IKMVideoDvdConfig.
    HRESULT Set(LONG id, const VARIANT& value);

    int64_t threads = 0, qualityFocus = MainMovie, aecMode = Sharp;
    int64_t keepsProhibitions = 0, keepsLayerBreak = 0, keepsMenus = 0;
    int64_t targetSize = 4'675'430'400, splitSize = LargestVobFile;
};
} // namespace Discs
