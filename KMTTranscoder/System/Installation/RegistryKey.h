// A key of the registry that opens when it is needed. One thread at a time.
#pragma once

#include "KMTTranscoder/System/Installation/KavoSXSError.h"

std::wstring JoinRegistryPath(const std::wstring& a, const std::wstring& b);

class RegistryKey
{
public:
    enum Root : LONG
    {
        NoRoot = 0,
        LocalMachine = 1,
        CurrentUser = 2,
        ClassesRoot = 3,
    };
    static constexpr DWORD DefaultAccess = 0xE003D; // all but KEY_SET_VALUE and deleting

    RegistryKey() = default;
    RegistryKey(Root root, std::wstring path, DWORD access = DefaultAccess)
        : m_path(std::move(path)), m_access(access), m_root(root)
    {
    }
    // A copy isn't open.
    RegistryKey(const RegistryKey& other) : RegistryKey(other.m_root, other.m_path, other.m_access) {}
    RegistryKey& operator=(const RegistryKey& other);
    ~RegistryKey() { Close(); }

    const std::wstring& GetPath() const { return m_path; }

    void Open();
    void Create();
    std::wstring QueryString(const wchar_t* name);
    void SetString(const wchar_t* name, const std::wstring& text);
    RegistryKey SubKey(const std::wstring& path) const { return {m_root, JoinRegistryPath(m_path, path), m_access}; }
    void Close(); // and forgets the path

    HRESULT TryOpen(); // E_HANDLE for every failure
    HRESULT TryCreate();
    HRESULT TryQueryString(const wchar_t* name, std::wstring& text);
    HRESULT TrySetString(const wchar_t* name, const std::wstring& text);
    HRESULT TrySubKey(const std::wstring& path, RegistryKey& key) const;

private:
    HKEY GetRootHandle();

    std::wstring m_path;
    HKEY m_key = nullptr;
    DWORD m_access = DefaultAccess;
    Root m_root = NoRoot;
    HKEY m_rootHandle = nullptr;
};
