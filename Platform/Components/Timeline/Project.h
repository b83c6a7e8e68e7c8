// An edited project as a value, and its text. All times are in 100 ns.
#pragma once

#include "Media/Library.h"

#include <filesystem>
#include <vector>

namespace Media::Editing
{
constexpr REFERENCE_TIME Second = 10'000'000;

inline void ThrowIfFailed(HRESULT hr)
{
    if (FAILED(hr))
        AtlThrow(hr);
}

struct Clip
{
    std::wstring file;              // a full path
    REFERENCE_TIME in = 0, out = 0; // in the file
    REFERENCE_TIME place = 0;       // in the timeline

    REFERENCE_TIME End() const { return place + out - in; }
};

struct GroupFormat
{
    bool isVideo = false;
    int width = 0, height = 0;
    AVRational frameRate{0, 1};
    int sampleRate = 0, channels = 0, bits = 0;
};

struct Group
{
    GroupFormat format;
    std::vector<Clip> clips; // in the order of their places
};

struct Project
{
    std::vector<Group> groups;

    REFERENCE_TIME GetDuration() const;
};

// Never a device or a pipe, which could keep its reader waiting.
HRESULT OpenRegularFile(const std::wstring& path, IStream** stream);

// What is wrong with a text that is no project.
struct ProjectFault
{
    std::wstring text;
};

// Both throw, the first one also a ProjectFault. Relative names of files count from the folder.
Project ReadProject(IStream* stream, const std::filesystem::path& folder);
std::string WriteProject(const Project& project);
} // namespace Media::Editing
