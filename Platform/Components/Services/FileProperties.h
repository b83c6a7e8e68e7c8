// What the probe found in a file, under the names of the metadata services. One listing for all of them.
#pragma once

#include "Properties.h"

#include "Media/Probe.h"

namespace Services
{
inline constexpr wchar_t MetaDataPrefix[] = L"KMDS.MetaData.";

using PropertyList = NamedValues<PropertyValue>;
struct FileProperties
{
    PropertyList general;
    std::vector<PropertyList> streams;
};
FileProperties DescribeFile(const Media::MediaFacts& facts);

HRESULT CreateObjectMetaData(const Media::MediaFacts& facts, IKMDSObjectMetaData** out);
} // namespace Services
