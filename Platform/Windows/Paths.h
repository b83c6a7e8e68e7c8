#pragma once

#include <windows.h>

// The name under which the system opens a path; empty, with a last error, for an empty text and for the forms of other
// systems ("C:\x", "\\server\x"), which name no file here.
std::string NativePath(LPCWSTR path);

// A text that begins with a drive letter and a colon or with "\\": '\', '/' and ':' separate in it.
bool IsWindowsForm(std::wstring_view path);

// The path that a file URL names, whose escapes are UTF-8; any other text stays as it is.
HRESULT ResolveFileUrl(const std::wstring& text, std::wstring* path);
