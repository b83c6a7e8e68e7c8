// Files in memory, boxes put together by hand, and movies to read and write in tests.
#pragma once

#include "Mp4/KM4FMovie.h"
#include "Mp4/KM4FRemux.h"
#include "Mp4/KM4FTrackParams.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

// The callbacks of the library over named strings. Every write can be made to fail from a number of bytes on.
struct MemoryFiles
{
    // Handles point straight at these strings. A map leaves its elements in place when others are
    // added, so opening a second file does not disturb the first.
    std::map<std::string, std::string> files;
    // Shared by all files, and used up by overwriting as well as by appending.
    uint64_t room = UINT64_MAX; // bytes that can still be written
    // Handles opened and not yet closed; 0 at the end of a test shows that none was leaked.
    int open = 0;

    std::string& operator[](const std::string& name) { return files[name]; }

    struct Handle
    {
        std::string* data;
        uint64_t position;
    };
    static Handle& At(void* handle) { return *static_cast<Handle*>(handle); }
    static MemoryFiles& Of(void* user) { return *static_cast<MemoryFiles*>(user); }

    static const KM4FIoCallbacks io;

    // The result points to this object and to the name, so both have to stay in place as long as
    // the library uses them. The other fields keep their defaults.
    KM4FOpenParams Params(const char* name)
    {
        KM4FOpenParams params;
        params.io = io;
        params.user = this;
        params.path = name;
        return params;
    }
};

// The entries are matched by position: open, close, set position, get position, size, read, write.
// They are defined after the class because their bodies need it complete.
inline const KM4FIoCallbacks MemoryFiles::io = {
    [](const void* path, void** handle, uint32_t mode, void* user) -> KM4FError {
        const std::string name = static_cast<const char*>(path);
        auto& files = MemoryFiles::Of(user).files;
        // Reading and updating need a file that is there; looking it up with [] would quietly
        // create an empty one.
        if (mode != KM4FOpenCreate && !files.contains(name))
            return KM4F_IoError;
        if (mode == KM4FOpenCreate)
            files[name].clear();
        *handle = new MemoryFiles::Handle{&files[name], 0};
        ++MemoryFiles::Of(user).open;
        return KM4F_Ok;
    },
    [](void* handle, void* user) -> KM4FError {
        delete &MemoryFiles::At(handle);
        --MemoryFiles::Of(user).open;
        return KM4F_Ok;
    },
    [](void* handle, const uint64_t* position, void*) -> KM4FError {
        // Not checked against the size: a read past the end fails when it is made, and a write
        // past the end fills the gap with zeros.
        MemoryFiles::At(handle).position = *position;
        return KM4F_Ok;
    },
    [](void* handle, uint64_t* position, void*) -> KM4FError {
        *position = MemoryFiles::At(handle).position;
        return KM4F_Ok;
    },
    [](void* handle, uint64_t* size, void*) -> KM4FError {
        *size = MemoryFiles::At(handle).data->size();
        return KM4F_Ok;
    },
    [](void* handle, void* buffer, uint32_t count, void*) -> KM4FError {
        auto& [data, position] = MemoryFiles::At(handle);
        // The position is tested first, because the subtraction would wrap around if it lay past
        // the end. A read gives all the bytes or fails and leaves the position alone.
        if (position > data->size() || count > data->size() - position)
            return KM4F_IoError;
        std::memcpy(buffer, data->data() + position, count);
        position += count;
        return KM4F_Ok;
    },
    [](void* handle, const void* buffer, uint32_t count, void* user) -> KM4FError {
        auto& [data, position] = MemoryFiles::At(handle);
        // A write that does not fit stores nothing and takes nothing from the room. With 100 bytes
        // of room, a write of 80 leaves 20; one of 24 then fails, but one of 20 would still
        // succeed.
        if (count > MemoryFiles::Of(user).room)
            return KM4F_IoError;
        MemoryFiles::Of(user).room -= count;
        // The string only grows, so writing over the middle of a file keeps what comes after.
        if (data->size() < position + count)
            data->resize(position + count);
        std::memcpy(data->data() + position, buffer, count);
        position += count;
        return KM4F_Ok;
    }};

struct MovieCloser
{
    // Drops the result of the close. A test that wants it releases the pointer and calls
    // KM4F_Close itself.
    void operator()(KM4FMovie* movie) const { KM4F_Close(movie); }
};
using MoviePtr = std::unique_ptr<KM4FMovie, MovieCloser>;

// Gives an empty pointer if the library hands out no movie; the error then goes to result, which
// is set on success as well.
inline MoviePtr OpenMovie(MemoryFiles& files, const char* name, uint32_t mode = KM4FOpenRead,
                          KM4FError* result = nullptr)
{
    const KM4FOpenParams params = files.Params(name);
    KM4FMovie* movie = nullptr;
    const KM4FError error = KM4F_Open(&movie, &params, mode);
    if (result)
        *result = error;
    return MoviePtr(movie);
}

inline KM4FOpenParams NewMovieParams(MemoryFiles& files, const char* name)
{
    // Static because the params only hold a pointer to the brands, which must outlive this call.
    static constexpr uint32_t brands[] = {FourCC("isom"), FourCC("avc1")};
    KM4FOpenParams params = files.Params(name);
    params.majorBrand = FourCC("isom");
    params.minorVersion = 512;
    params.compatibleBrands = brands;
    params.compatibleBrandCount = 2;
    params.timescale = 1000;
    return params;
}

inline MoviePtr CreateMovie(const KM4FOpenParams& params)
{
    // The error is dropped here, so a failure shows only as an empty pointer.
    KM4FMovie* movie = nullptr;
    KM4F_Open(&movie, &params, KM4FOpenCreate);
    return MoviePtr(movie);
}

// ---- bytes

inline std::string Big(uint64_t value, unsigned bytes)
{
    // Filled from the last byte backwards with the low 8 bits each time: 500 in 4 bytes becomes 00
    // 00 01 F4. Bits that do not fit are lost, more than 8 bytes get zeros in front, and 0 bytes
    // give an empty string.
    std::string text(bytes, '\0');
    for (unsigned i = bytes; i--; value >>= 8)
        text[i] = static_cast<char>(value);
    return text;
}

inline std::string Little(uint64_t value, unsigned bytes)
{
    std::string text = Big(value, bytes);
    std::reverse(text.begin(), text.end());
    return text;
}

inline std::string Box(const char* type, const std::string& payload)
{
    // The size includes the 8 bytes of size and type, so "short" in a tkhd gives 13. The type must
    // have four characters for the size to be right.
    return Big(payload.size() + 8, 4) + type + payload;
}

inline std::string Chunk(const char* type, const std::string& payload)
{
    // Unlike in a box, the size counts only the payload. An odd payload gets a zero byte that is
    // not counted: 5 bytes are stored as 5 plus one of padding.
    return type + Little(payload.size(), 4) + payload + std::string(payload.size() & 1, '\0');
}

inline std::string List(const char* type, const std::string& chunks)
{
    // The size covers the 4-byte list type and the chunks, but not "LIST" and the size itself.
    return "LIST" + Little(chunks.size() + 4, 4) + type + chunks;
}

inline std::string FromHex(std::string_view hex)
{
    std::string bytes;
    // Spaces may stand between bytes but not inside one, since two digits are taken at a time.
    // Anything that is not hex makes stoi throw.
    for (size_t i = 0; i < hex.size(); ++i)
        if (hex[i] != ' ')
        {
            bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
            ++i;
        }
    return bytes;
}

// ---- movies

// 320 x 240 at 25 pictures a second, main profile, square pixels.
inline const std::string kSps = FromHex("674d400d e8a0a0fc b8088000 01f48000 4e2007");
inline const std::string kPps = FromHex("68ebef20");
// The track params take each parameter set with a 2-byte length in front. These follow the plain
// sets because they are built from them at start-up.
inline const std::string kSpsBlock = Big(kSps.size(), 2) + kSps;
inline const std::string kPpsBlock = Big(kPps.size(), 2) + kPps;
inline const std::string kAacConfig = FromHex("1190");

inline const uint8_t* Bytes(const std::string& text)
{
    // The pointer is good only while the string lives unchanged, so a temporary must not be passed
    // if the pointer is kept.
    return reinterpret_cast<const uint8_t*>(text.data());
}

inline KM4FTrackParams AvcParams(uint32_t timescale = 12800)
{
    KM4FTrackParams params;
    params.codecId = KM4FCodecAvc;
    params.width = 320;
    params.height = 240;
    // Stands for 4-byte lengths in front of the units in a sample.
    params.lengthSizeMinusOne = 3;
    params.spsCount = params.ppsCount = 1;
    // The params point into the global strings, so they can be returned and copied freely.
    params.sps = Bytes(kSpsBlock);
    params.spsLength = static_cast<uint32_t>(kSpsBlock.size());
    params.pps = Bytes(kPpsBlock);
    params.ppsLength = static_cast<uint32_t>(kPpsBlock.size());
    params.timescale = timescale;
    return params;
}

inline KM4FTrackParams AacParams(uint32_t timescale = 48000)
{
    KM4FTrackParams params;
    params.codecId = KM4FCodecMpeg4Audio;
    // One number is both sample rate and timescale, so a frame of 1024 samples lasts 1024 units at
    // every rate.
    params.sampleRate = timescale;
    params.channelCount = 2;
    params.decoderInfo = Bytes(kAacConfig);
    params.decoderInfoLength = static_cast<uint32_t>(kAacConfig.size());
    params.timescale = timescale;
    return params;
}

inline KM4FError Write(MoviePtr& movie, uint32_t track, const std::string& data, uint64_t time, uint32_t duration,
                       uint32_t offset = 0, bool sync = true)
{
    const KM4FWriteSample sample{data.data(), static_cast<uint32_t>(data.size()), time, duration, offset, sync};
    return KM4F_WriteSample(movie.get(), track, &sample);
}

struct ReadBack
{
    // Holds a copy of the bytes. The buffer pointer in the sample beside it refers to memory that
    // is gone once ReadAll has returned.
    std::string data;
    KM4FReadSample sample;
};

inline std::vector<ReadBack> ReadAll(KM4FMovie* movie, uint32_t track)
{
    std::vector<ReadBack> samples;
    // One buffer, as large as the largest sample of the track, serves for all reads.
    std::string buffer(MaxSampleSize(KM4F_FindTrack(movie->root.get(), track)), '\0');
    KM4FReadSample sample;
    sample.buffer = buffer.data();
    sample.capacity = static_cast<uint32_t>(buffer.size());
    // Any error ends the loop just as the end of the track does, so callers have to check the
    // number of samples.
    while (!KM4F_ReadSample(movie, track, &sample))
        samples.push_back({buffer.substr(0, sample.size), sample});
    return samples;
}

// Pictures in groups of ten (0.4 s), two of them reordered behind each; sound beside them. Each sample says which it
// is.
inline void WriteClip(MemoryFiles& files, const char* name, unsigned seconds, uint32_t sampleSize = 200)
{
    MoviePtr movie = CreateMovie(NewMovieParams(files, name));
    const KM4FTrackParams video = AvcParams();
    const KM4FTrackParams audio = AacParams();
    const uint32_t videoId = KM4F_AddTrack(movie.get(), &video);
    const uint32_t audioId = KM4F_AddTrack(movie.get(), &audio);
    // Picture 12 is "v12:" filled up with "v" to 200 + 12 % 7 = 205 bytes. The uneven lengths let
    // a mix-up of sizes show.
    const auto payload = [&](char kind, unsigned number) {
        std::string data = kind + std::to_string(number) + ":";
        data.resize(sampleSize + number % 7, kind);
        return data;
    };
    unsigned sound = 0;
    for (unsigned picture = 0; picture < seconds * 25; ++picture)
    {
        const unsigned inGroup = picture % 25;
        // In units of one picture. Pictures 0 to 4 are written in that order and shown at 1, 4, 2,
        // 3 and 7, so picture 1 appears after 2 and 3. The first picture's offset of 1 keeps shown
        // times from clashing. The pattern starts anew with each sync picture, every 25.
        const uint32_t offset = inGroup == 0 ? 1 : inGroup % 3 == 1 ? 3 : 0;
        Write(movie, videoId, payload('v', picture), picture * 512, 512, offset * 512, inGroup == 0);
        // Adds sound until it reaches the end of this picture: sound * 1024 / 48000 < (picture +
        // 1) / 25, multiplied out to stay in whole numbers. The first picture gets two frames, as
        // 1920 / 1024 is 1.875.
        for (; sound * 1024 * 25 < (picture + 1) * 48000; ++sound)
            Write(movie, audioId, payload('a', sound), sound * 1024, 1024);
    }
    movie.reset();
}
