// Which films tell the colours of their pictures, and what becomes of those in the others.
#pragma once

#include "PictureChain.h"

namespace Media
{
// In a film that can't tell its colours players take some for granted, so the pictures change to those. container: the
// library's name. result: of the steps so far; gets the colours of the film.
void SetFilmColors(AVCodecID codec, std::string_view container, const PictureFormat& source, PictureSteps& steps,
                   PictureFormat& result);
} // namespace Media
