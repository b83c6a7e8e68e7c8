// Feeds random files to the library. Not part of the usual build: scripts/fuzz-mp4 builds and runs it.
#include "Mp4/ExerciseMovie.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    ExerciseMovie({reinterpret_cast<const char*>(data), size});
    return 0;
}
