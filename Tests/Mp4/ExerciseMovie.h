// Everything the library does with a file that somebody else made: opening it in every mode, reading, seeking,
// splitting, and writing it again in place. Shared by the tests of damaged files and the fuzzer.
#pragma once

#include "Mp4/KM4FMetadata.h"
#include "Mp4/MovieTools.h"

// Reads come from the bytes; what is written is dropped.
struct ReadOnlyInput
{
    std::string_view bytes;
    // Counts over all outputs together, not for one handle.
    uint64_t written = 0;

    // Each opening gets a place of its own in the same bytes, so several handles can read side by
    // side.
    struct Handle
    {
        uint64_t position = 0;
        uint64_t size = 0;
        bool isOutput = false;
    };
    static const KM4FIoCallbacks io;
};

// The functions stand in the order of the fields of KM4FIoCallbacks: open, close, set the
// position, get it, get the size, read, write. The name is ignored on opening, so any path leads
// to the same bytes.
inline const KM4FIoCallbacks ReadOnlyInput::io = {
    [](const void*, void** handle, uint32_t mode, void* user) -> KM4FError {
        const bool isOutput = mode == KM4FOpenCreate;
        *handle =
            new ReadOnlyInput::Handle{0, isOutput ? 0 : static_cast<ReadOnlyInput*>(user)->bytes.size(), isOutput};
        return KM4F_Ok;
    },
    [](void* handle, void*) -> KM4FError {
        delete static_cast<ReadOnlyInput::Handle*>(handle);
        return KM4F_Ok;
    },
    [](void* handle, const uint64_t* position, void*) -> KM4FError {
        static_cast<ReadOnlyInput::Handle*>(handle)->position = *position;
        return KM4F_Ok;
    },
    [](void* handle, uint64_t* position, void*) -> KM4FError {
        *position = static_cast<ReadOnlyInput::Handle*>(handle)->position;
        return KM4F_Ok;
    },
    [](void* handle, uint64_t* size, void*) -> KM4FError {
        *size = static_cast<ReadOnlyInput::Handle*>(handle)->size;
        return KM4F_Ok;
    },
    [](void* handle, void* buffer, uint32_t count, void* user) -> KM4FError {
        auto& [position, size, isOutput] = *static_cast<ReadOnlyInput::Handle*>(handle);
        // Compares with what is left instead of adding up, since position + count could overflow.
        // The position is checked first, or the subtraction would wrap.
        if (isOutput || position > size || count > size - position)
            return KM4F_IoError;
        std::memcpy(buffer, static_cast<ReadOnlyInput*>(user)->bytes.data() + position, count);
        position += count;
        return KM4F_Ok;
    },
    [](void* handle, const void*, uint32_t count, void* user) -> KM4FError {
        auto& [position, size, isOutput] = *static_cast<ReadOnlyInput::Handle*>(handle);
        // Position and size move as if the bytes had been kept, because the library may ask for
        // both after it wrote.
        position += count;
        size = std::max(size, position);
        static_cast<ReadOnlyInput*>(user)->written += count;
        return KM4F_Ok;
    }};

inline void ExerciseTracks(KM4FMovie* movie)
{
    KM4FTrackIterator tracks{movie, false, 0, 0};
    KM4FTrackInfo info;
    // An error in one track does not end the loop, only KM4F_End does.
    for (KM4FError result = KM4F_Ok; (result = KM4F_NextTrack(&tracks, &info)) != KM4F_End;)
    {
        if (result || movie->mode != KM4FOpenRead)
            continue;
        // The largest sample size comes from the file and may be a wild number. No sample can be
        // longer than the file, so that bounds the memory.
        std::string buffer(std::min<uint64_t>(info.maxSampleSize, movie->fileSize), '\0');
        KM4FReadSample sample;
        sample.buffer = buffer.data();
        sample.capacity = static_cast<uint32_t>(buffer.size());
        for (unsigned i = 0; i < 2000 && !KM4F_ReadSample(movie, info.trackId, &sample); ++i)
            ;
        // The start, the middle, the end, and a time far behind it.
        for (const uint64_t wanted : {uint64_t{0}, info.duration / 2, info.duration, UINT64_MAX})
        {
            uint32_t index = static_cast<uint32_t>(wanted);
            uint64_t time = wanted;
            uint64_t offset = 0;
            // The results are ignored, as an error is a fair answer here. Index and time go in by
            // address, and the second seek starts from whatever the first left in them.
            KM4F_SeekSample(movie, info.trackId, KM4FSeekByTime, &index, &time, 1, 0, &offset);
            KM4F_ReadSample(movie, info.trackId, &sample);
            KM4F_SeekSample(movie, info.trackId, KM4FSeekByIndex, &index, &time, 0, 1, &offset);
            KM4F_ReadSample(movie, info.trackId, &sample);
        }
    }
}

inline void ExerciseMovie(std::string_view bytes)
{
    ReadOnlyInput input{bytes};
    KM4FOpenParams params;
    params.io = ReadOnlyInput::io;
    params.user = &input;
    params.path = "";
    for (const uint32_t noIndex : {0, 1})
        for (const uint32_t mode : {KM4FOpenRead, KM4FOpenScan, KM4FOpenUpdate})
        {
            // Both switches change together, which makes six openings instead of twelve.
            params.avi.noIndex = params.noBuffer = noIndex;
            KM4FMovie* movie = nullptr;
            // A file that is refused has passed as well.
            if (KM4F_Open(&movie, &params, mode))
                continue;
            KM4FMovieInfo info;
            KM4F_GetMovieInfo(movie, &info);
            KM4FChapter chapter;
            for (uint32_t i = 0; !GetChapter(movie, i, &chapter); ++i)
                ;
            ExerciseTracks(movie);
            KM4F_Close(movie);
        }
    // Called once for the length and once for the name. The name is empty, and its length of 1 is
    // the closing zero.
    const auto name = [](void* buffer, uint32_t* size, void*) {
        if (size)
            *size = 1;
        else
            *static_cast<char*>(buffer) = '\0';
        return 1;
    };
    // By size this asks for about three parts. For files of less than three bytes it is 0, so that
    // limit gets its turn too.
    const uint64_t limit = bytes.size() / 3;
    for (const uint32_t mode : {KM4FSplitBySize, KM4FSplitByTime})
        KM4F_Remux("", name, nullptr, mode, &limit, 1, 0, 1, &ReadOnlyInput::io, &input);
}
