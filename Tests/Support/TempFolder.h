// A folder of its own for a test, removed with everything in it.
#pragma once

#include <windows.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdlib.h>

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
    // The full path of a name in the folder, as the engine takes it.
    std::wstring operator/(std::wstring_view name) const
    {
        return WideFromUtf8(m_path.native()) + L"/" + std::wstring(name);
    }
    std::wstring Write(std::wstring_view name, std::string_view bytes) const
    {
        const std::wstring path = *this / name;
        std::ofstream(Utf8FromWide(path), std::ios::binary) << bytes;
        return path;
    }
    static std::string Read(const std::wstring& path)
    {
        std::ifstream file(Utf8FromWide(path), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    std::filesystem::path m_path;
};
