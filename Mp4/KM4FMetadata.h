// Texts and pictures that describe a movie, and its chapters.
#pragma once

#include "Mp4/KM4FMovie.h"

enum KM4FMetadataKind : uint32_t
{
    KM4FMetadataItunes = 0, // the only kind that is written back
    KM4FMetadata3gpp = 1,
    KM4FMetadataTags = 2,
    KM4FMetadataQuickTime = 3,
};

enum : uint32_t
{
    KM4FMetadataRaw = 2,      // values are kept as they are, without an added terminating zero
    KM4FMetadataFreeform = 4, // an iTunes item with a name of its own
    KM4FMetadataKeys = 8,     // from the moov-level "meta" box
};

struct KM4FMetadataValue
{
    std::vector<uint8_t> bytes;
    uint32_t attribute = 0; // of pictures: 2 front cover, 4 back cover, 8 booklet, 16 other
};

struct KM4FMetadataItem
{
    uint32_t kind = KM4FMetadataItunes;
    uint32_t flags = 0;
    std::string key; // at most 255 bytes
    uint32_t parameter = 0;
    std::vector<KM4FMetadataValue> values;
};

// An item that is there already stays as it is; that is no error.
KM4FError AddMetadataItem(KM4FMovie* movie, const char* key, uint32_t kind, uint32_t parameter, uint32_t flags);
KM4FError AddMetadataValue(KM4FMovie* movie, const char* key, uint32_t kind, const void* bytes, uint32_t length,
                           uint32_t attribute);
KM4FMetadataItem* FindMetadataItem(KM4FMovie* movie, const char* key, uint32_t kind, uint32_t* index);
void FreeMetadataItems(KM4FMovie& movie);

KM4FError AddChapter(KM4FMovie* movie, uint64_t startTime, const char* title);
KM4FError GetChapter(KM4FMovie* movie, uint32_t index, KM4FChapter* chapter);

// A "udta" box beside the moov joins the one inside it.
KM4FError MergeFileLevelUdta(KM4FMovie& movie, const KM4FBoxHeader& header);
