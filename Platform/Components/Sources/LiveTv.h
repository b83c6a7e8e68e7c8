// The filters of live television, which the custom filter factory hands out.
#pragma once

#include <objbase.h>

namespace Media
{
// The subtype between the two. Its IByteReader has no length and ignores positions: a read gives the next bytes that
// come within a moment, which may be none. S_FALSE is the end.
inline constexpr GUID MEDIASUBTYPE_LiveTv = "{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E710}"_guid;

HRESULT CreateTvStreamSource(IUnknown** out);
HRESULT CreateTvDemultiplexer(IUnknown** out);
} // namespace Media
