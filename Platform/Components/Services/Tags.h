// Tags of media files, read and written by TagLib.
#pragma once

#include "Media/Probe.h"

namespace Services
{
using Media::TagList;

// What the probe tells, with all tags that the file has.
HRESULT ReadFacts(IStream* file, Media::MediaFacts* facts);

// An empty text takes a tag away; what isn't named, or is in the file already, stays as it is, and so do pictures.
// Names that are no tags are passed over. Fails where the format has no tags that players know, and leaves the file
// untouched.
HRESULT WriteTags(IStream* file, const TagList& tags);
bool IsNumberTag(const std::wstring& name);
} // namespace Services
