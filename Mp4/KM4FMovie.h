// Opening, creating, updating and closing a movie.
#pragma once

#include "Mp4/KM4FRecords.h"
#include "Mp4/KM4FStream.h"

#include <new>
#include <unordered_map>

enum KM4FFileKind : uint32_t
{
    KM4FFileMp4 = 1,
    KM4FFileQuickTime = 2,
    KM4FFileAvi = 3,
    KM4FFileAsf = 4,
};

enum KM4FMovieFlags : uint32_t
{
    KM4FMoviePsp = 0x1,
    KM4FMovieKdrm = 0x2,
    KM4FMovieStripUserData = 0x10,
    KM4FMovieSimpleProfile = 0x20,
    KM4FMovieIpod = 0x40,
    KM4FMovieLongDescriptors = 0x100,
    KM4FMovieNoPixelAspect = 0x200,
};

struct KM4FAviOptions
{
    uint32_t noIndex = 0; // find the samples by walking the media data
    KM4FProgressCallback progress = nullptr;
    void* user = nullptr;
};

struct KM4FOpenParams
{
    KM4FIoCallbacks io{}; // stdio when incomplete
    const void* path = nullptr;
    uint32_t noBuffer = 0;
    // a new movie only
    uint32_t majorBrand = 0;
    uint32_t minorVersion = 0;
    uint32_t compatibleBrandCount = 0;
    const uint32_t* compatibleBrands = nullptr;
    uint32_t timescale = 0;
    uint32_t flags = 0;
    uint32_t reserveSize = 0;
    uint64_t expectedMediaSize = 0;
    const char* creator = nullptr;
    uint32_t samplesPerChunk = 0;
    void* user = nullptr;
    KM4FAviOptions avi;
};

struct KM4FMetadataItem;

struct KM4FAsfState
{
    uint64_t playDuration = 0; // 100 ns
    uint64_t preroll = 0;      // ms
    uint32_t maximumBitrate = 0;
    uint32_t flags = 0;
    uint32_t packetSize = 0;
    uint64_t packetCount = 0;
    uint64_t firstPacket = 0;
};

struct KM4FMovie : KM4FStream
{
    KM4FMovie();
    ~KM4FMovie();

    uint32_t chunkTrackId = 0; // the chunk being filled
    uint32_t chunkSamples = 0;
    bool modified = false;
    std::vector<KM4FBoxHeader> freeRegions;
    KM4FBoxHeader mediaData;
    uint64_t expectedMediaSize = 0;
    uint32_t kind = 0;
    uint32_t flags = 0;
    uint32_t samplesPerChunk = 16;
    KM4FAsfState asf;
    std::unique_ptr<KM4FRoot> root;
    std::vector<KM4FMetadataItem> metadata;
    std::unordered_map<std::string, uint32_t> metadataIndex; // by kind and key
    bool finalized = false;
    uint64_t fileSize = 0; // no track of a movie that is read can have more samples than this
    uint64_t fragmentSamples = 0;
    bool inCompressedHeader = false;
    bool isDamaged = false; // some of what is seen or heard could not be read
};

struct KM4FMovieSize
{
    uint32_t fileTypeSize = 0;
    uint32_t boxesSize = 0;
    uint64_t mediaSize = 0;
};

struct KM4FTrackCount
{
    uint32_t count = 0;
    uint32_t firstId = 0;
};

struct KM4FMovieInfo
{
    KM4FRoot* root = nullptr;
    uint32_t timescale = 0;
    uint64_t duration = 0;
    uint32_t kind = 0;
    uint32_t flags = 0;
    uint32_t trackCount = 0;
    KM4FTrackCount video;
    KM4FTrackCount audio;
    KM4FTrackCount subpicture;
    KM4FTrackCount subtitle;
    KM4FTrackCount text;
};

KM4FError KM4F_Open(KM4FMovie** movie, const KM4FOpenParams* params, uint32_t mode);
KM4FError KM4F_Finalize(KM4FMovie* movie);
KM4FError KM4F_Close(KM4FMovie* movie); // the movie is gone afterwards, whatever the result

enum : uint32_t
{
    KM4FSizeOfBoxes = 1,
    KM4FSizeOfMedia = 2,
};
KM4FError KM4F_GetMovieSize(KM4FMovie* movie, KM4FMovieSize* size, uint32_t what);
KM4FError KM4F_GetMovieInfo(KM4FMovie* movie, KM4FMovieInfo* info);

// Parses a moov whose header was just read; also used for the one inside a compressed header.
KM4FError ParseMoov(KM4FMovie& movie, const KM4FBoxHeader& header);

// Memory that runs out is a result like any other: no exception leaves the library.
template <class Work> KM4FError WithoutExceptions(Work&& work) noexcept
{
    try
    {
        return work();
    }
    catch (const std::exception&)
    {
        return KM4F_OutOfMemory;
    }
}
