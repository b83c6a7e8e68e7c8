// Subtitle files drawn into pictures.
#pragma once

#include "PictureChain.h"

namespace Media
{
struct SubtitleFile
{
    std::wstring path;               // a path or a file URL
    LONGLONG begin = 0, end = 0;     // milliseconds of the source, where it shows; end 0: open
    LONG delay = 0;                  // milliseconds
    double fromRate = 0, toRate = 0; // frame rates: the file's and the picture's; 0: they are the same
};
struct SubtitleFont
{
    std::wstring name = L"Arial";
    ULONG color = 0xFFFFFF; // 0x00RRGGBB
    double size = 35;       // lines of a picture that has 576; larger ones get larger letters
};

// Adds to the steps what draws the files on their results. start: the source time of pictures at time 0. A file that
// can't be read is a failure.
HRESULT AddSubtitles(const std::vector<SubtitleFile>& files, const SubtitleFont& font, REFERENCE_TIME start,
                     const PictureFormat& result, PictureSteps* steps);
} // namespace Media
