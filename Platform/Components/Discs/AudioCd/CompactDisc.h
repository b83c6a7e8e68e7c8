// A CD, in a drive or as an image: its tracks, its texts and its blocks.
#pragma once

#include <windows.h>

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace AudioCd
{
constexpr LONG BlockSize = 2352;
constexpr LONG BlocksPerSecond = 75;
constexpr HRESULT NoDisc = HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
constexpr HRESULT ReadFault = HRESULT_FROM_WIN32(ERROR_READ_FAULT);

struct CdText
{
    std::wstring title, performer, composer, genre;
};

struct Track
{
    LONG number = 0;
    bool isAudio = false;
    LONG first = 0, end = 0; // blocks; the end is the first one behind the track
    CdText text;
};

// Complete once it is opened. Any thread may read.
class CompactDisc
{
public:
    virtual ~CompactDisc() = default;
    // Fills the whole buffer with blocks, or fails.
    virtual HRESULT Read(LONG first, std::span<BYTE> blocks) = 0;

    CdText text;
    std::vector<Track> tracks;       // at least one, in the order of their blocks
    std::vector<std::wstring> files; // of an image
};

// Both throw when there is no disc that can be read.
std::shared_ptr<CompactDisc> OpenImage(const std::string& path); // the .cue or the .bin
std::shared_ptr<CompactDisc> OpenDrive(const std::string& device);
} // namespace AudioCd
