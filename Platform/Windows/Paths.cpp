// Paths and URLs as texts; nothing here looks at the files.
#include "Paths.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cwctype>
#include <iterator>
#include <vector>

namespace
{
bool IsLetter(wchar_t c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool HasDrive(std::wstring_view path)
{
    return path.size() >= 2 && IsLetter(path[0]) && path[1] == ':';
}

size_t FileNameStart(std::wstring_view path)
{
    const size_t separator = path.find_last_of(IsWindowsForm(path) ? L"\\/:" : L"/");
    return separator == std::wstring_view::npos ? 0 : separator + 1;
}

// The length of the scheme, 0 when there is none. One letter is a drive.
size_t SchemeLength(std::wstring_view text)
{
    size_t length = 0;
    while (
        length < text.size() &&
        (IsLetter(text[length]) || (length > 0 && ((text[length] >= '0' && text[length] <= '9') ||
                                                   text[length] == '+' || text[length] == '-' || text[length] == '.'))))
        ++length;
    return length >= 2 && length < text.size() && text[length] == ':' ? length : 0;
}

bool HasScheme(std::wstring_view url, const wchar_t* scheme)
{
    const size_t length = SchemeLength(url);
    return length == wcslen(scheme) && _wcsnicmp(url.data(), scheme, length) == 0;
}

// Resolves "." and ".." in the part of a path behind its root. With a root, ".." at the top goes nowhere.
std::wstring ResolveDots(std::wstring_view path, wchar_t separator, bool rooted)
{
    std::vector<std::wstring_view> parts;
    bool endsWithSeparator = false;
    for (size_t start = 0; start <= path.size();)
    {
        const size_t end = std::min(path.find(separator, start), path.size());
        const std::wstring_view part = path.substr(start, end - start);
        start = end + 1;
        endsWithSeparator = part.empty() && end == path.size() && !path.empty();
        if (part.empty() || part == L".")
            continue;
        if (part != L"..")
            parts.push_back(part);
        else if (!parts.empty() && parts.back() != L"..")
            parts.pop_back();
        else if (!rooted)
            parts.push_back(part);
    }
    std::wstring out;
    for (const std::wstring_view part : parts)
        (out += part) += separator;
    if (!endsWithSeparator && !out.empty())
        out.pop_back();
    return out;
}

void AppendEscaped(std::wstring* url, wchar_t character)
{
    // One wide character holds one byte of UTF-8 when it is below 256.
    const std::string bytes =
        character < 0x100 ? std::string(1, static_cast<char>(character)) : Utf8FromWide({&character, 1});
    for (const char byte : bytes)
        *url += FormatText(L"%%%02X", static_cast<uint8_t>(byte));
}

int CopyPart(const std::wstring& part, wchar_t* out, size_t size)
{
    if (!out)
        return 0;
    if (part.size() >= size)
        return ERANGE;
    part.copy(out, part.size());
    out[part.size()] = 0;
    return 0;
}
} // namespace

bool IsWindowsForm(std::wstring_view path)
{
    return HasDrive(path) || path.starts_with(L"\\\\");
}

std::string NativePath(LPCWSTR path)
{
    if (path && *path && !IsWindowsForm(path))
        return Utf8FromWide(path);
    SetLastError(path && *path ? ERROR_PATH_NOT_FOUND : ERROR_INVALID_NAME);
    return {};
}

const wchar_t* PathFindFileNameW(const wchar_t* path)
{
    return path ? path + FileNameStart(path) : nullptr;
}

std::wstring PathRemoveExtension(std::wstring_view path)
{
    const size_t dot = path.rfind(L'.');
    return std::wstring(dot == path.npos || dot < FileNameStart(path) ? path : path.substr(0, dot));
}

PathParts SplitPath(std::wstring_view path)
{
    PathParts parts;
    if (HasDrive(path))
    {
        parts.drive = path.substr(0, 2);
        path.remove_prefix(2);
        const size_t separator = path.find_last_of(L"\\/");
        parts.folder = path.substr(0, separator == path.npos ? 0 : separator + 1);
    }
    else
        parts.folder = path.substr(0, FileNameStart(path));
    path.remove_prefix(parts.folder.size());
    const size_t dot = path.rfind(L'.');
    parts.title = path.substr(0, dot);
    if (dot != path.npos)
        parts.extension = path.substr(dot);
    return parts;
}

int _wsplitpath_s(const wchar_t* path, wchar_t* drive, size_t driveSize, wchar_t* folder, size_t folderSize,
                  wchar_t* title, size_t titleSize, wchar_t* extension, size_t extensionSize)
{
    if (!path)
        return EINVAL;
    const PathParts parts = SplitPath(path);
    const int errors[] = {CopyPart(parts.drive, drive, driveSize), CopyPart(parts.folder, folder, folderSize),
                          CopyPart(parts.title, title, titleSize), CopyPart(parts.extension, extension, extensionSize)};
    for (const int error : errors)
        if (error)
        {
            for (wchar_t* out : {driveSize ? drive : nullptr, folderSize ? folder : nullptr,
                                 titleSize ? title : nullptr, extensionSize ? extension : nullptr})
                if (out)
                    *out = 0;
            return error;
        }
    return 0;
}

int _wmakepath_s(wchar_t* path, size_t size, const wchar_t* drive, const wchar_t* folder, const wchar_t* title,
                 const wchar_t* extension)
{
    if (!path || size == 0)
        return EINVAL;
    std::wstring text;
    if (drive && *drive)
        text = {*drive, L':'};
    if (folder && *folder)
    {
        const bool windows = !text.empty() || IsWindowsForm(folder);
        text += folder;
        if (text.back() != '/' && !(windows && text.back() == '\\'))
            text += windows ? '\\' : '/';
    }
    text += title ? title : L"";
    if (extension && *extension)
        (text += *extension == '.' ? L"" : L".") += extension;
    *path = 0;
    return CopyPart(text, path, size);
}

std::wstring PathCanonicalize(std::wstring_view path)
{
    if (!IsWindowsForm(path))
    {
        const bool rooted = path.starts_with(L'/');
        return (rooted ? L"/" : L"") + ResolveDots(path, '/', rooted);
    }
    std::wstring text(path);
    for (wchar_t& c : text)
        c = c == '/' ? '\\' : c;
    constexpr size_t root = 2; // "C:" or the two separators
    const bool hasDrive = HasDrive(text);
    const bool rooted = !hasDrive || (text.size() > root && text[root] == '\\');
    return text.substr(0, root) + (hasDrive && rooted ? L"\\" : L"") +
           ResolveDots(std::wstring_view(text).substr(root), '\\', rooted);
}

BOOL PathIsUNCW(const wchar_t* path)
{
    return path && path[0] == '\\' && path[1] == '\\' && path[2] != 0 && path[2] != '?';
}

BOOL PathIsURLW(const wchar_t* text)
{
    return text && SchemeLength(text) > 0;
}

BOOL UrlIsW(const wchar_t* url, int kind)
{
    return url && kind == URLIS_FILEURL && HasScheme(url, L"file");
}

HRESULT UrlCreateFromPath(std::wstring_view path, std::wstring* url)
{
    if (!url)
        return E_POINTER;
    url->clear();
    if (path.empty())
        return E_INVALIDARG;
    if (SchemeLength(path) > 0)
    {
        *url = path;
        return S_FALSE;
    }
    const bool windows = IsWindowsForm(path);
    std::wstring out = path.starts_with(L"\\\\") ? L"file:" : windows ? L"file:///" : L"file://";
    const auto append = [&out, windows](wchar_t c) {
        if (windows && c == '\\')
            out += L'/';
        else if (c <= ' ' || c >= 0x7F || c == '%' || c == '#' || c == '?' || (!windows && (c == '\\' || c == '|')))
            AppendEscaped(&out, c);
        else
            out += c;
    };
    if (!windows && path[0] != '/')
    {
        for (const char byte : Utf8FromWide(GetWorkingFolder()))
            append(static_cast<uint8_t>(byte));
        if (!out.ends_with(L'/'))
            out += L'/';
    }
    for (const wchar_t c : path)
        append(c);
    *url = std::move(out);
    return S_OK;
}

HRESULT UrlCanonicalize(std::wstring_view url, std::wstring* out)
{
    if (!out)
        return E_POINTER;
    out->clear();
    const size_t scheme = SchemeLength(url);
    if (scheme == 0)
        return E_INVALIDARG;
    const size_t pathEnd = std::min(url.find_first_of(L"?#"), url.size());
    std::wstring text(url.substr(0, pathEnd));
    bool known = false;
    for (const wchar_t* name : {L"file", L"http", L"https", L"ftp"})
        known = known || HasScheme(url, name);
    if (known)
    {
        for (wchar_t& c : text)
            c = c == '\\' ? '/' : c;
        size_t path = scheme + 1;
        if (std::wstring_view(text).substr(path).starts_with(L"//"))
            path = text.find(L'/', path + 2);
        if (path < text.size() && text[path] == '/')
            text = text.substr(0, path + 1) + ResolveDots(std::wstring_view(text).substr(path + 1), '/', true);
    }
    *out = text.append(url.substr(pathEnd));
    return S_OK;
}

HRESULT PathCreateFromUrl(std::wstring_view url, std::wstring* path)
{
    if (!path)
        return E_POINTER;
    path->clear();
    if (!HasScheme(url, L"file"))
        return E_INVALIDARG;
    url.remove_prefix(5);
    std::wstring host;
    if (url.starts_with(L"//"))
    {
        url.remove_prefix(2);
        host = url.substr(0, url.find(L'/'));
        url.remove_prefix(host.size());
        if (_wcsicmp(host.c_str(), L"localhost") == 0 || host == L"127.0.0.1")
            host.clear();
    }
    std::wstring text;
    for (size_t i = 0; i < url.size(); ++i)
    {
        const wchar_t* end = nullptr;
        const std::wstring digits(url.substr(i + (url[i] == '%'), 2));
        const int64_t byte = url[i] == '%' && digits.size() == 2 && iswxdigit(static_cast<wint_t>(digits[0]))
                                 ? WideToInt64(digits.c_str(), &end, 16)
                                 : 0;
        if (end != digits.c_str() + 2)
        {
            text += url[i];
            continue;
        }
        if (byte == 0)
            return E_INVALIDARG; // would cut the path
        text += static_cast<wchar_t>(byte);
        i += 2;
    }
    const bool hasDrive = text.starts_with(L'/') && HasDrive(std::wstring_view(text).substr(1));
    if (hasDrive)
        text.erase(0, 1);
    if (!host.empty() || hasDrive)
        for (wchar_t& c : text)
            c = c == '/' ? '\\' : c;
    *path = host.empty() ? text : L"\\\\" + host + text;
    return S_OK;
}

HRESULT ResolveFileUrl(const std::wstring& text, std::wstring* path)
{
    if (!UrlIsW(text.c_str(), URLIS_FILEURL))
    {
        *path = text;
        return S_OK;
    }
    // The system's function gives a character for each byte.
    std::wstring url, decoded;
    for (const char byte : Utf8FromWide(text))
        url += static_cast<uint8_t>(byte);
    const HRESULT hr = PathCreateFromUrl(url, &decoded);
    *path = WideFromUtf8(std::string(decoded.begin(), decoded.end()));
    return hr;
}

uint32_t PlatformInetAddr(const char* text)
{
    return text ? inet_addr(text) : INADDR_NONE;
}
