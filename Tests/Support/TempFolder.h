// A folder of its own for a test, removed with everything in it.
#pragma once

#include <windows.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

// Empty when there is no such file.
inline std::string ReadBytes(const std::string& path)
{
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}
inline std::string ReadBytes(const std::wstring& path)
{
    return ReadBytes(Utf8FromWide(path));
}
// The names in a folder, sorted.
inline std::vector<std::string> NamesIn(const std::string& folder)
{
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

class TempFolder
{
public:
    TempFolder()
    {
        std::string name = Utf8FromWide(GetTempFolder()) + "kavo-test-XXXXXX";
        m_path = mkdtemp(name.data());
    }
    ~TempFolder()
    {
        std::error_code error;
        std::filesystem::remove_all(m_path, error);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& Path() const { return m_path; }
    std::string Path(const std::string& name) const { return m_path / name; }
    std::wstring WidePath(const std::string& name) const { return WideFromUtf8(Path(name)); }
    // The full path of a name in the folder, as the engine takes it.
    std::wstring operator/(std::wstring_view name) const
    {
        return WideFromUtf8(m_path.native()) + L"/" + std::wstring(name);
    }
    // Both give the path.
    std::string Write(const std::string& name, std::string_view bytes) const
    {
        std::ofstream(Path(name), std::ios::binary) << bytes;
        return Path(name);
    }
    std::wstring Write(std::wstring_view name, std::string_view bytes) const
    {
        return WideFromUtf8(Write(Utf8FromWide(name), bytes));
    }

private:
    std::filesystem::path m_path;
};
