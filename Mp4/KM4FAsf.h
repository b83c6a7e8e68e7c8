// Headers of ASF files as a movie: tracks without samples.
#pragma once

#include "Mp4/KM4FMovie.h"

bool IsAsfFile(KM4FMovie& movie); // leaves the stream at its start
KM4FError OpenAsfMovie(KM4FMovie& movie);
