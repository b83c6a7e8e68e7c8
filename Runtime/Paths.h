// The questions about paths: everybody asks here, nobody looks at separators.
//
// Paths are native: '/' separates and a leading '/' is absolute. Texts that begin with a drive letter and colon or with
// two backslashes come from elsewhere; they can be taken apart ('\', '/' and the drive's ':' separate there), not
// opened.
#pragma once

#include <string>
#include <string_view>

namespace Paths
{
bool IsWindowsForm(std::wstring_view path);
bool IsAbsolute(std::wstring_view path); // native or Windows form

// Position of the last separator; npos when there is none.
size_t LastSeparator(std::wstring_view path);
std::wstring Folder(std::wstring_view path);    // up to and with the last separator; empty without one
std::wstring FileName(std::wstring_view path);  // behind the last separator
std::wstring Extension(std::wstring_view path); // of the file name, with its dot; empty without one
std::wstring WithoutExtension(std::wstring_view path);

bool EndsWithSeparator(std::wstring_view path);
std::wstring WithSeparator(std::wstring_view folder);                // an empty text stays empty
std::wstring Join(std::wstring_view folder, std::wstring_view name); // one separator between them
} // namespace Paths
