// Tracks that begin long after the others. Only the first seconds of a file, and its end, are looked at when it is
// opened. On a server, where each place costs a request and every opening searches anew, hardly more is searched.
#pragma once

#include "Library.h"

namespace Media
{
// Of sound that a transport stream only names. The reader and the component are those that opened the file.
void DescribeLateSound(Input& file, IByteReader* reader, REFCLSID component);

// Program streams name no tracks: the library knows those that it has met. Lets it meet more, which come behind the
// others by their ids, and goes back to the beginning. The same file always gets the same tracks,
// so a search that is interrupted fails: E_ABORT.
HRESULT FindLateTracks(Input& file, IByteReader* reader);
} // namespace Media
