#include "KMTTranscoder/System/Installation/RegistryKey.h"

#include <utility>

namespace
{
constexpr DWORD FullAccess = 0xF003F;

void Check(LONG error)
{
    if (error != ERROR_SUCCESS)
        throw CKavoSXSError(static_cast<DWORD>(error), CKavoSXSError::Registry);
}
} // namespace

std::wstring JoinRegistryPath(const std::wstring& a, const std::wstring& b)
{
    if (a.empty() || b.empty() || a.ends_with(L'\\') != b.starts_with(L'\\'))
        return a + b;
    return a.ends_with(L'\\') ? a + b.substr(1) : a + L'\\' + b;
}

RegistryKey& RegistryKey::operator=(const RegistryKey& other)
{
    std::wstring path = other.m_path;
    Close();
    m_path = std::move(path);
    m_root = other.m_root;
    m_access = other.m_access;
    return *this;
}

HKEY RegistryKey::GetRootHandle()
{
    if (m_rootHandle)
        return m_rootHandle;
    if (m_root == LocalMachine)
        m_rootHandle = HKEY_LOCAL_MACHINE;
    else if (m_root == ClassesRoot)
        m_rootHandle = HKEY_CLASSES_ROOT;
    else if (m_root == CurrentUser)
        Check(RegOpenCurrentUser(FullAccess, &m_rootHandle));
    else
        Check(ERROR_INVALID_ACCESS);
    return m_rootHandle;
}

void RegistryKey::Open()
{
    if (!m_key)
        Check(RegOpenKeyExW(GetRootHandle(), m_path.c_str(), 0, m_access, &m_key));
}

void RegistryKey::Create()
{
    if (!m_key)
        Check(RegCreateKeyExW(GetRootHandle(), m_path.c_str(), 0, nullptr, 0, m_access, nullptr, &m_key, nullptr));
}

std::wstring RegistryKey::QueryString(const wchar_t* name)
{
    Open();
    DWORD type = 0, size = 0;
    Check(RegQueryValueExW(m_key, name, nullptr, &type, nullptr, &size));
    // A stored text may lack its zero: there is one more behind it here.
    std::wstring text(size / sizeof(WCHAR) + 1, L'\0');
    Check(RegQueryValueExW(m_key, name, nullptr, &type, reinterpret_cast<BYTE*>(text.data()), &size));
    if (type != REG_SZ)
        Check(ERROR_DATATYPE_MISMATCH);
    return text.c_str();
}

void RegistryKey::SetString(const wchar_t* name, const std::wstring& text)
{
    Open();
    Check(RegSetValueExW(m_key, name, 0, REG_SZ, reinterpret_cast<const BYTE*>(text.c_str()),
                         static_cast<DWORD>((text.size() + 1) * sizeof(WCHAR))));
}

void RegistryKey::Close()
{
    for (HKEY* const handle : {&m_key, &m_rootHandle})
        if (*handle)
            RegCloseKey(std::exchange(*handle, nullptr));
    m_path.clear();
}

HRESULT RegistryKey::TryOpen()
{
    return SUCCEEDED(CatchSXSErrors([&] { Open(); })) ? S_OK : E_HANDLE;
}

HRESULT RegistryKey::TryCreate()
{
    return CatchSXSErrors([&] { Create(); });
}

HRESULT RegistryKey::TryQueryString(const wchar_t* name, std::wstring& text)
{
    return CatchSXSErrors([&] { text = QueryString(name); });
}

HRESULT RegistryKey::TrySetString(const wchar_t* name, const std::wstring& text)
{
    return CatchSXSErrors([&] { SetString(name, text); });
}

HRESULT RegistryKey::TrySubKey(const std::wstring& path, RegistryKey& key) const
{
    return CatchSXSErrors([&] { key = SubKey(path); });
}
