// BIN/CUE images: files of raw blocks, one for all tracks or one for each, and a sheet that says where the tracks
// begin.
//
// libcdio isn't asked here. It refuses sheets with a byte order mark, ignores the file that a sheet names, and opens
// sheets of several files, of other block sizes and of cut images with wrong tracks.
#include "Components/Discs/AudioCd/CompactDisc.h"

#include <atlbase.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <locale>
#include <mutex>
#include <sstream>

namespace AudioCd
{
namespace
{
namespace fs = std::filesystem;

constexpr std::uintmax_t MaxSheetSize = 1 << 20;
constexpr size_t MaxTracks = 99;

constexpr struct
{
    const char* keyword;
    std::wstring CdText::*field;
} TextLines[] = {
    {"TITLE", &CdText::title},
    {"PERFORMER", &CdText::performer},
    {"COMPOSER", &CdText::composer},
    {"GENRE", &CdText::genre},
};

void Require(bool holds)
{
    if (!holds)
        AtlThrow(NoDisc);
}

bool IsFile(const fs::path& path)
{
    std::error_code error;
    return fs::is_regular_file(path, error);
}

std::string Capitals(std::string text)
{
    std::ranges::transform(text, text.begin(), [](char c) { return std::toupper(c, std::locale::classic()); });
    return text;
}

fs::path WithExtension(fs::path path, const std::string& extension)
{
    return IsFile(path.replace_extension(extension)) ? path : path.replace_extension(Capitals(extension));
}

// A sheet doesn't name its encoding: what isn't UTF-8 is taken for Latin-1.
std::wstring Decode(const std::string& text)
{
    std::wstring wide = WideFromUtf8(text);
    if (Utf8FromWide(wide) == text)
        return wide;
    wide.clear();
    for (const unsigned char c : text)
        wide += c;
    return wide;
}

std::string TakeKeyword(std::istream& line)
{
    std::string word;
    line >> word;
    return Capitals(word);
}

// Up to the last quotation mark, for titles have some of their own; without any, one word.
std::wstring TakeText(std::istringstream& line)
{
    std::string text;
    std::getline(line >> std::ws, text, '\r');
    const bool isQuoted = text.starts_with('"');
    if (isQuoted)
        text.erase(0, 1);
    const size_t end = std::min(isQuoted ? text.rfind('"') : text.find_first_of(" \t"), text.size());
    line = std::istringstream(text.substr(std::min(end + 1, text.size())));
    return Decode(text.substr(0, end));
}

// "mm:ss:ff" as a block.
LONG TakeTime(std::istream& line)
{
    LONG minutes = -1, seconds = -1, frames = -1;
    char first = 0, second = 0;
    line >> minutes >> first >> seconds >> second >> frames;
    Require(line && first == ':' && second == ':' && minutes >= 0 && minutes < 10000 && seconds >= 0 && seconds < 60 &&
            frames >= 0 && frames < BlocksPerSecond);
    return (minutes * 60 + seconds) * BlocksPerSecond + frames;
}

class CueImage : public CompactDisc
{
public:
    explicit CueImage(const fs::path& path)
        : m_sheet(Capitals(path.extension()) == ".CUE" ? path : WithExtension(path, ".cue"))
    {
        Require(IsFile(path));
        files = {WideFromUtf8(fs::absolute(m_sheet).native())};
        ReadSheet();
        Require(path == m_sheet || IsPart(path));
        EndTracks();
    }

    HRESULT Read(LONG first, std::span<BYTE> blocks) override
    {
        const std::lock_guard lock(m_lock);
        for (Part& part : m_parts)
        {
            if (blocks.empty() || first >= part.end)
                continue;
            const size_t size = std::min(blocks.size(), static_cast<size_t>(part.end - first) * BlockSize);
            part.bytes.clear();
            part.bytes.seekg(std::streamoff{first - part.first} * BlockSize);
            if (!part.bytes.read(reinterpret_cast<char*>(blocks.data()), static_cast<std::streamsize>(size)))
                return ReadFault;
            blocks = blocks.subspan(size);
            first = part.end;
        }
        return blocks.empty() ? S_OK : ReadFault;
    }

private:
    static constexpr LONG Unknown = -1;

    // A file of the image, and its blocks on the disc.
    struct Part
    {
        fs::path path;
        LONG first, end;
        std::ifstream bytes;
    };

    void ReadSheet()
    {
        Require(IsFile(m_sheet) && fs::file_size(m_sheet) <= MaxSheetSize);
        std::ifstream sheet(m_sheet, std::ios::binary);
        for (std::string line; std::getline(sheet, line);)
        {
            constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
            ReadLine(std::istringstream(line.substr(line.starts_with(byteOrderMark) ? byteOrderMark.size() : 0)));
        }
        Require(!sheet.bad() && !tracks.empty());
    }

    // Remarks, flags, codes and the gaps that aren't in the image change nothing.
    void ReadLine(std::istringstream line)
    {
        const std::string keyword = TakeKeyword(line);
        if (keyword == "FILE")
            OpenPart(line);
        else if (keyword == "TRACK")
            ReadTrack(line);
        else if (keyword == "INDEX")
            ReadIndex(line);
        for (const auto& row : TextLines)
            if (keyword == row.keyword)
                (tracks.empty() ? text : tracks.back().text).*row.field = TakeText(line);
    }

    void OpenPart(std::istringstream& line)
    {
        const fs::path path = FindPart(TakeText(line));
        Require(TakeKeyword(line) == "BINARY" && IsFile(path) && !fs::equivalent(path, m_sheet) && !IsPart(path) &&
                m_parts.size() < MaxTracks);
        const std::uintmax_t size = fs::file_size(path), blocks = size / BlockSize;
        const LONG first = GetEnd();
        Require(size % BlockSize == 0 && blocks <= static_cast<std::uintmax_t>(INT32_MAX - first));
        m_parts.push_back({path, first, first + static_cast<LONG>(blocks), std::ifstream(path, std::ios::binary)});
        Require(m_parts.back().bytes.is_open());
        files.push_back(WideFromUtf8(fs::absolute(path).native()));
    }

    LONG GetEnd() const { return m_parts.empty() ? 0 : m_parts.back().end; }
    bool IsPart(const fs::path& path) const
    {
        return std::ranges::any_of(m_parts, [&](const Part& part) { return fs::equivalent(part.path, path); });
    }

    void ReadTrack(std::istream& line)
    {
        Track track{.first = Unknown, .end = Unknown};
        line >> track.number;
        const std::string mode = TakeKeyword(line);
        track.isAudio = mode == "AUDIO";
        Require(!m_parts.empty() && tracks.size() < MaxTracks && track.number > 0 &&
                (track.isAudio || mode.ends_with("/2352")));
        tracks.push_back(std::move(track));
    }

    // Counts from the beginning of its file. Index 1 begins a track. The pause in front of it, from index 0 on, is
    // heard with the track before, unless it leads to data.
    void ReadIndex(std::istream& line)
    {
        int index = -1;
        line >> index;
        const LONG time = TakeTime(line);
        Require(!tracks.empty() && time <= m_parts.back().end - m_parts.back().first);
        const LONG block = m_parts.back().first + time;
        Track& track = tracks.back();
        if (index == 1)
        {
            Require(track.first == Unknown);
            track.first = block;
        }
        else if (index == 0 && !track.isAudio && tracks.size() > 1)
            tracks[tracks.size() - 2].end = block;
    }

    // Always beside the sheet. When a sheet and its one file were renamed, the sheet still has the old name.
    fs::path FindPart(const std::wstring& name) const
    {
        const fs::path named = m_sheet.parent_path() / Utf8FromWide(name.substr(name.find_last_of(L"/\\") + 1));
        return IsFile(named) || !m_parts.empty() ? named : WithExtension(m_sheet, ".bin");
    }

    void EndTracks()
    {
        LONG next = GetEnd();
        for (auto track = tracks.rbegin(); track != tracks.rend(); next = track++->first)
        {
            if (track->end == Unknown)
                track->end = next;
            Require(track->first != Unknown && track->first < track->end && track->end <= next);
        }
    }

    const fs::path m_sheet;
    std::mutex m_lock; // of the files' positions
    std::vector<Part> m_parts;
};
} // namespace

std::shared_ptr<CompactDisc> OpenImage(const std::string& path)
{
    return std::make_shared<CueImage>(path);
}
} // namespace AudioCd
