// The registry: one small text file for each user, read whole and replaced whole. A section for each key, a line for
// each value:
//
//     [HKCR\\CLSID\\{…}]
//     ThreadingModel=1:Free
//
// The number is the type; '\' escapes what would end a name or a line.
#include "Paths.h"

#include <PlatformSettings.h>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

// An open key is a name and what may be done with it; the key itself is looked up at every call.
struct PlatformKey
{
    // The full name with its root, such as HKCR\CLSID. A handle keeps only this text, so it stays
    // usable after the key is deleted; calls that need the key then find nothing.
    std::wstring path;
    // The rights asked for at opening. They are recorded without a check and looked at later
    // through AccessOf.
    DWORD access;
};

namespace
{
struct Value
{
    // RegSetValueExW lets only REG_SZ, REG_EXPAND_SZ and REG_DWORD through, but Load takes any
    // number it finds in the file.
    DWORD type;
    std::wstring text; // of a number: its digits
};
// Orders names without regard to case, so two spellings of a name share one entry. Writing through
// another spelling replaces the contents and keeps the spelling stored first.
struct IgnoreCase
{
    bool operator()(const std::wstring& a, const std::wstring& b) const { return _wcsicmp(a.c_str(), b.c_str()) < 0; }
};
using Values = std::map<std::wstring, Value, IgnoreCase>;
using Keys = std::map<std::wstring, Values, IgnoreCase>; // by full name, with the root in front

// RootName compares the number of a handle with these. Such a handle points to no PlatformKey, so
// it has to be tested here before it is dereferenced or deleted.
constexpr std::pair<uintptr_t, const wchar_t*> Roots[] = {
    {0x80000000u, L"HKCR"},
    {0x80000001u, L"HKCU"},
    {0x80000002u, L"HKLM"},
};

// Keeps the threads of this process apart. It is allocated once and not freed, so it can still be
// locked while static objects are being destroyed.
std::mutex& RegistryMutex()
{
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

// A path from the settings wins; the user's application data folder serves only when none is set.
std::string FilePath()
{
    std::wstring path = PlatformSettingsScope::Get().registryFile;
    if (path.empty() && SUCCEEDED(GetSpecialFolder(CSIDL_APPDATA, &path)))
        path += L"/Kavo/registry";
    return Utf8FromWide(path);
}

// Replaces what Load would take for structure: "a=b" becomes "a\eb". A colon can stay, because
// Load takes the first one after '=', and only the digits of the type stand between them. ']' can
// stay too, as a section line must also begin with '['.
std::wstring Escape(const std::wstring& text)
{
    std::wstring out;
    for (const wchar_t c : text)
        switch (c)
        {
        case '\n':
            out += L"\\n";
            break;
        case '\r':
            out += L"\\r";
            break;
        case '=':
            out += L"\\e";
            break;
        case '[':
            out += L"\\b";
            break;
        case '\\':
            out += L"\\\\";
            break;
        default:
            out += c;
        }
    return out;
}

std::wstring Unescape(const std::wstring& text)
{
    std::wstring out;
    for (size_t i = 0; i < text.size(); ++i)
    {
        // A backslash at the very end has nothing after it and is kept as it is. After any other
        // backslash, an unknown letter stands for itself, which also turns a doubled backslash
        // into one.
        if (text[i] != '\\' || i + 1 == text.size())
        {
            out += text[i];
            continue;
        }
        const wchar_t c = text[++i];
        out += c == 'n' ? L'\n' : c == 'r' ? L'\r' : c == 'e' ? L'=' : c == 'b' ? L'[' : c;
    }
    return out;
}

// Without a file there are no keys; one that can't be read is an error.
LONG Load(const std::string& path, Keys& keys)
{
    std::ifstream file(path, std::ios::binary);
    // Any error but a missing file must be reported: Change would otherwise save an empty registry
    // over one it couldn't open.
    if (!file.is_open())
        return static_cast<LONG>(errno == ENOENT ? DWORD{ERROR_SUCCESS} : ErrorFromErrno(errno));
    // The section being filled. Entries of a std::map stay where they are when others are added,
    // so the pointer remains valid.
    Values* values = nullptr;
    for (std::string narrow; std::getline(file, narrow);)
    {
        const std::wstring line = WideFromUtf8(narrow);
        if (line.starts_with(L'[') && line.ends_with(L']'))
        {
            // The lookup creates the key, so a section without values still counts as a key. A
            // repeated section adds to the earlier one.
            values = &keys[Unescape(line.substr(1, line.size() - 2))];
            continue;
        }
        // For "ThreadingModel=1:Free", equals is 14 and colon is 16: the type is 1 and the text
        // "Free". Later colons belong to the text. A line before the first section, or without
        // both signs, is skipped, and the next Save doesn't write it again.
        const size_t equals = line.find(L'=');
        const size_t colon = equals == line.npos ? line.npos : line.find(L':', equals);
        if (!values || colon == line.npos)
            continue;
        const DWORD type = static_cast<DWORD>(WideToInt64(line.c_str() + equals + 1));
        (*values)[Unescape(line.substr(0, equals))] = {type, Unescape(line.substr(colon + 1))};
    }
    // The loop ends at the end of the file and on a failed read alike; only bad() tells them
    // apart.
    return file.bad() ? ERROR_READ_FAULT : ERROR_SUCCESS;
}

// A new file takes the place of the old one, so a reader never sees half of it.
LONG Save(const std::string& path, const Keys& keys)
{
    std::ostringstream text;
    for (const auto& [name, values] : keys)
    {
        text << '[' << Utf8FromWide(Escape(name)) << "]\n";
        for (const auto& [valueName, value] : values)
            text << Utf8FromWide(Escape(valueName)) << '=' << value.type << ':' << Utf8FromWide(Escape(value.text))
                 << '\n';
    }
    // The new file lies in the same directory, so the rename stays within one file system and
    // replaces the old file in one step. The fixed name relies on Change letting in one writer at
    // a time.
    const std::string next = path + ".new";
    std::ofstream file(next, std::ios::binary | std::ios::trunc);
    file << text.str();
    file.close();
    // Closing has flushed the buffer, so the stream's state covers late write errors too. On
    // failure the old registry is still in place.
    if (!file || rename(next.c_str(), path.c_str()) != 0)
        return ERROR_ACCESS_DENIED;
    return ERROR_SUCCESS;
}

// Changes the file while no other process does; the change is kept when it returns success.
template <class Function> LONG Change(const Function& change)
{
    const std::lock_guard lock(RegistryMutex());
    const std::string path = FilePath();
    std::error_code error;
    // The error needs no check: without the directory, opening the lock file fails and is
    // reported.
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
    // The lock is on a file of its own because Save replaces the registry file. A lock on that one
    // would stay with the replaced file and not stop a process that opens the new one.
    const int guard = open((path + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (guard < 0)
        return static_cast<LONG>(ErrorFromErrno(errno));
    // A signal can interrupt the wait, which then starts again.
    while (flock(guard, LOCK_EX) != 0 && errno == EINTR)
        ;
    Keys keys;
    LONG result = Load(path, keys);
    // Each step runs only if the one before succeeded. When the callback returns an error, its
    // edits to the map are dropped and the file isn't touched.
    if (result == ERROR_SUCCESS)
        result = change(keys);
    if (result == ERROR_SUCCESS)
        result = Save(path, keys);
    // Closing releases the lock, so it must come after Save.
    close(guard);
    return result;
}

// Reads without the file lock, since Save swaps in complete files. The map ends with the call, so
// the callback must copy out what it needs.
template <class Function> LONG Look(const Function& look)
{
    const std::lock_guard lock(RegistryMutex());
    Keys keys;
    Load(FilePath(), keys);
    return look(keys);
}

const wchar_t* RootName(HKEY key)
{
    for (const auto& [root, name] : Roots)
        if (reinterpret_cast<uintptr_t>(key) == root)
            return name;
    return nullptr;
}

// The full name of a key below an open one; an empty text when the handle is none.
std::wstring FullName(HKEY key, LPCWSTR name)
{
    const wchar_t* root = RootName(key);
    std::wstring path = root ? root : key ? key->path : L"";
    std::wstring_view below = name ? name : L"";
    // Separators at both ends are dropped: "\CLSID\" below HKCR gives HKCR\CLSID. If nothing
    // remains, the name is that of the open key itself.
    while (below.starts_with(L'\\'))
        below.remove_prefix(1);
    while (below.ends_with(L'\\'))
        below.remove_suffix(1);
    if (!path.empty() && !below.empty())
        (path += L'\\') += below;
    return path;
}

// The roots were not opened with any rights, so they allow reading and writing; a null handle
// allows nothing.
DWORD AccessOf(HKEY key)
{
    return RootName(key) ? KEY_READ | KEY_WRITE : key ? key->access : 0;
}

bool IsRoot(const std::wstring& name)
{
    return name.find(L'\\') == name.npos;
}

// The separator must follow the parent's name directly: HKCR\CLSID\X is below HKCR\CLSID,
// HKCR\CLSID2 is not.
bool IsBelow(const std::wstring& name, const std::wstring& parent)
{
    return name.size() > parent.size() && name[parent.size()] == '\\' &&
           _wcsnicmp(name.c_str(), parent.c_str(), parent.size()) == 0;
}

bool Exists(const Keys& keys, const std::wstring& name)
{
    // Keys above a written one exist with it.
    return IsRoot(name) || std::ranges::any_of(keys, [&name](const auto& key) {
               return _wcsicmp(key.first.c_str(), name.c_str()) == 0 || IsBelow(key.first, name);
           });
}
} // namespace

LONG RegOpenKeyExW(HKEY key, LPCWSTR name, DWORD options, DWORD access, HKEY* out)
{
    if (!out)
        return ERROR_INVALID_PARAMETER;
    *out = nullptr;
    const std::wstring path = FullName(key, name);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    const bool exists = Look([&path](const Keys& keys) { return Exists(keys, path); });
    if (!exists)
        return ERROR_FILE_NOT_FOUND;
    *out = new PlatformKey{path, access};
    return ERROR_SUCCESS;
}

LONG RegCreateKeyExW(HKEY key, LPCWSTR name, DWORD reserved, LPWSTR className, DWORD options, DWORD access,
                     void* security, HKEY* out, DWORD* disposition)
{
    if (!out)
        return ERROR_INVALID_PARAMETER;
    *out = nullptr;
    const std::wstring path = FullName(key, name);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    // Looking first means that opening an existing key writes nothing and needs no right to create
    // subkeys.
    bool existed = Look([&path](const Keys& keys) { return Exists(keys, path); });
    if (!existed)
    {
        if (!(AccessOf(key) & KEY_CREATE_SUB_KEY))
            return ERROR_ACCESS_DENIED;
        const LONG error = Change([&](Keys& keys) {
            // Asked again under the file lock, because another process may have created the key
            // since the first look. The disposition then reports an existing key.
            existed = Exists(keys, path);
            keys[path];
            return ERROR_SUCCESS;
        });
        if (error != ERROR_SUCCESS)
            return error;
    }
    if (disposition)
        *disposition = existed ? REG_OPENED_EXISTING_KEY : REG_CREATED_NEW_KEY;
    *out = new PlatformKey{path, access};
    return ERROR_SUCCESS;
}

LONG RegQueryValueExW(HKEY key, LPCWSTR name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size)
{
    const std::wstring path = FullName(key, nullptr);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    if (data && !size)
        return ERROR_INVALID_PARAMETER;
    return Look([&](const Keys& keys) -> LONG {
        // Needs a section of the key's own. A key that exists only through its subkeys has no
        // values, so the answer is the same as for a missing one.
        const auto found = keys.find(path);
        if (found == keys.end())
            return ERROR_FILE_NOT_FOUND;
        const auto value = found->second.find(name ? name : L"");
        if (value == found->second.end())
            return ERROR_FILE_NOT_FOUND;
        const auto& [valueType, text] = value->second;
        const DWORD number = valueType == REG_DWORD ? static_cast<DWORD>(WideToInt64(text.c_str())) : 0;
        const void* bytes = valueType == REG_DWORD ? static_cast<const void*>(&number) : text.c_str();
        // The size is in bytes and includes the terminator: with a four-byte wchar_t, "Free" needs
        // (4 + 1) * 4 = 20.
        const DWORD needed =
            static_cast<DWORD>(valueType == REG_DWORD ? sizeof(number) : (text.size() + 1) * sizeof(wchar_t));
        if (type)
            *type = valueType;
        // Without a buffer the room counts as sufficient, so a call that only asks for type and
        // size succeeds. With a buffer that is too small, both are still filled in, but no data is
        // copied.
        const DWORD room = data ? *size : needed;
        if (size)
            *size = needed;
        if (room < needed)
            return ERROR_MORE_DATA;
        if (data)
            memcpy(data, bytes, needed);
        return ERROR_SUCCESS;
    });
}

LONG RegSetValueExW(HKEY key, LPCWSTR name, DWORD reserved, DWORD type, const BYTE* data, DWORD size)
{
    const std::wstring path = FullName(key, nullptr);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    if (!(AccessOf(key) & KEY_SET_VALUE))
        return ERROR_ACCESS_DENIED;
    const bool isText = type == REG_SZ || type == REG_EXPAND_SZ;
    // Text may be empty with null data; a number must be exactly four bytes.
    if ((!isText && (type != REG_DWORD || size != sizeof(DWORD))) || (size > 0 && !data))
        return ERROR_INVALID_PARAMETER;
    std::wstring text;
    if (isText)
    {
        text.resize(size / sizeof(wchar_t));
        memcpy(text.data(), data, text.size() * sizeof(wchar_t));
        // Cuts the text at its first null character. Callers may therefore count the terminator in
        // the size or leave it out.
        text.resize(wcsnlen(text.c_str(), text.size()));
    }
    else
    {
        DWORD number;
        memcpy(&number, data, sizeof(number));
        text = std::to_wstring(number);
    }
    return Change([&](Keys& keys) -> LONG {
        // The key may have been deleted since the handle was opened; setting a value doesn't bring
        // it back.
        if (!Exists(keys, path))
            return ERROR_FILE_NOT_FOUND;
        // A null name means the key's default value, stored under the empty name.
        keys[path][name ? name : L""] = {type, text};
        return ERROR_SUCCESS;
    });
}

LONG RegDeleteTreeW(HKEY key, LPCWSTR name)
{
    const std::wstring path = FullName(key, name);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    // Without a name only what is in the key goes.
    const bool whole = name && *name;
    return Change([&](Keys& keys) -> LONG {
        if (!Exists(keys, path))
            return ERROR_FILE_NOT_FOUND;
        std::erase_if(keys, [&path](const auto& entry) { return IsBelow(entry.first, path); });
        keys.erase(path);
        // The key was erased together with its values and is put back empty here.
        if (!whole)
            keys[path];
        // The key above stays, also when nothing else kept it.
        else if (const std::wstring parent = path.substr(0, path.rfind(L'\\')); !IsRoot(parent))
            keys[parent];
        return ERROR_SUCCESS;
    });
}

LONG RegDeleteValueW(HKEY key, LPCWSTR name)
{
    const std::wstring path = FullName(key, nullptr);
    if (path.empty())
        return ERROR_INVALID_HANDLE;
    if (!(AccessOf(key) & KEY_SET_VALUE))
        return ERROR_ACCESS_DENIED;
    return Change([&](Keys& keys) -> LONG {
        const auto found = keys.find(path);
        // erase returns how many values it removed. Zero becomes an error, which also spares
        // Change the saving.
        return found != keys.end() && found->second.erase(name ? name : L"") ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
    });
}

LONG RegCloseKey(HKEY key)
{
    if (!key)
        return ERROR_INVALID_HANDLE;
    // Only handles made by opening or creating a key own memory; closing a root does nothing.
    if (!RootName(key))
        delete key;
    return ERROR_SUCCESS;
}

LONG RegOpenCurrentUser(DWORD access, HKEY* out)
{
    return RegOpenKeyExW(HKEY_CURRENT_USER, nullptr, 0, access, out);
}
