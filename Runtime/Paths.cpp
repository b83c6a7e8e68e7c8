/*
 * Takes paths apart and joins them as plain text, without asking the file system. LastSeparator
 * decides by the path's form which characters separate, and the functions for folder, file name
 * and extension rely on it, so Folder and FileName together give back the whole path.
 */
#include "Runtime/Paths.h"

namespace Paths
{
static bool HasDrive(std::wstring_view path)
{
    return path.size() >= 2 && path[1] == L':' &&
           ((path[0] >= L'A' && path[0] <= L'Z') || (path[0] >= L'a' && path[0] <= L'z'));
}

bool IsWindowsForm(std::wstring_view path)
{
    return HasDrive(path) || path.starts_with(L"\\\\");
}

bool IsAbsolute(std::wstring_view path)
{
    return path.starts_with(L'/') || IsWindowsForm(path);
}

size_t LastSeparator(std::wstring_view path)
{
    if (!IsWindowsForm(path))
        return path.rfind(L'/');
    const size_t separator = path.find_last_of(L"\\/");
    // Without a slash the drive's colon separates: "C:a.txt" has the folder "C:" and the file name
    // "a.txt".
    return separator == path.npos && HasDrive(path) ? 1 : separator;
}

// How many characters belong to the folder.
static size_t FolderLength(std::wstring_view path)
{
    return LastSeparator(path) + 1; // npos + 1 = 0
}

// Where the extension begins; the end when there is none.
static size_t ExtensionStart(std::wstring_view path)
{
    const size_t dot = path.rfind(L'.');
    // In "a.b/c" the dot belongs to the folder, so there is no extension.
    return dot == path.npos || dot < FolderLength(path) ? path.size() : dot;
}

std::wstring Folder(std::wstring_view path)
{
    return std::wstring(path.substr(0, FolderLength(path)));
}

std::wstring FileName(std::wstring_view path)
{
    return std::wstring(path.substr(FolderLength(path)));
}

std::wstring Extension(std::wstring_view path)
{
    return std::wstring(path.substr(ExtensionStart(path)));
}

std::wstring WithoutExtension(std::wstring_view path)
{
    return std::wstring(path.substr(0, ExtensionStart(path)));
}

bool EndsWithSeparator(std::wstring_view path)
{
    return !path.empty() && LastSeparator(path) == path.size() - 1;
}

std::wstring WithSeparator(std::wstring_view folder)
{
    std::wstring path(folder);
    // "C:" already ends with a separator, so joining it with "a" gives "C:a", still relative to
    // the drive's current folder.
    if (!folder.empty() && !EndsWithSeparator(folder))
        path += IsWindowsForm(folder) ? L'\\' : L'/';
    return path;
}

std::wstring Join(std::wstring_view folder, std::wstring_view name)
{
    // With an empty folder the slash stays, so an absolute name remains absolute.
    if (!folder.empty() && name.starts_with(L'/'))
        name.remove_prefix(1);
    return WithSeparator(folder).append(name);
}
} // namespace Paths
