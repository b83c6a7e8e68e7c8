// Sound tracks that begin long after the others.
#pragma once

#include "Library.h"

namespace Media
{
// Only the first seconds of a file are looked at when it is opened. What a transport stream then only names is found
// further on. The reader and the component are those that opened the file.
void DescribeLateSound(Input& file, IByteReader* reader, REFCLSID component);
} // namespace Media
