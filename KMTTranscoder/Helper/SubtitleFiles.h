// The files whose subtitles are drawn into an item's pictures.
#pragma once

#include "Interfaces/KMTOptions.h"

#include <atlbase.h>

#include <vector>

struct SubtitleFile
{
    CComBSTR path;
    LONGLONG begin = 0, end = 0;
    LONG delay = 0;
    double fromRate = 0, toRate = 0;
};

// What the option doesn't tell stays empty.
inline std::vector<SubtitleFile> ReadSubtitleFiles(IKMTranscoderOptionSubtitle* pOption)
{
    std::vector<SubtitleFile> files;
    LONG count = 0;
    pOption->GetSubtitleFileCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        SubtitleFile& file = files.emplace_back();
        pOption->GetSubtitleFile(i, &file.path, &file.begin, &file.end, &file.delay, &file.fromRate, &file.toRate);
    }
    return files;
}
