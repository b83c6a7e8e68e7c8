// AVI files as a movie: every chunk of the file is a sample in a chunk of its own.
#pragma once

#include "Mp4/KM4FMovie.h"

KM4FError OpenAviMovie(KM4FMovie& movie, const KM4FOpenParams& params);
