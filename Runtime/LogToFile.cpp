/*
 * Appends log messages as text to a file whose path comes from the registry. The constructor reads
 * that path and opens the file once; without a path, or when the file can't be opened, the object
 * stays usable and Log does nothing. Log builds the whole text first and holds the lock only while
 * writing. It returns success whatever happens, so that logging can't make its caller fail.
 */
#include "Runtime/LogToFile.h"

#include <mutex>
#include <vector>

namespace
{
std::wstring ReadLogFilePath()
{
    HKEY key = nullptr;
    if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo\\KMRuntimeLogger", 0, KEY_QUERY_VALUE, &key) !=
        ERROR_SUCCESS)
        return {};
    std::wstring path;
    DWORD type = 0, size = 0;
    if (RegQueryValueExW(key, L"LogFile", nullptr, &type, nullptr, &size) == ERROR_SUCCESS && type == REG_SZ && size)
    {
        // The size is in bytes and the stored text may lack its terminator, so it's rounded up to
        // whole characters and one zero is added.
        std::vector<wchar_t> text((size + sizeof(wchar_t) - 1) / sizeof(wchar_t) + 1);
        if (RegQueryValueExW(key, L"LogFile", nullptr, &type, reinterpret_cast<BYTE*>(text.data()), &size) ==
            ERROR_SUCCESS)
            path = text.data();
    }
    RegCloseKey(key);
    return path;
}
} // namespace

CLogToFile::CLogToFile()
{
    if (const std::wstring path = ReadLogFilePath(); !path.empty())
        m_file = std::fopen(Utf8FromWide(path).c_str(), "abe");
}

CLogToFile::~CLogToFile()
{
    if (m_file)
        std::fclose(m_file);
}

HRESULT CLogToFile::QueryInterface(REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = id == IUnknown::iid || id == IKMRuntimeLogger::iid ? static_cast<IKMRuntimeLogger*>(this) : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
}

HRESULT CLogToFile::Log(LONG severity, BSTR category, LONG process, LONG thread, BSTR file, LONG line, BSTR function,
                        BSTR message)
try
{
    if (!m_file)
        return S_OK;
    const std::string text =
        Utf8FromWide(FormatText(L"SEV: %d, CAT: %s, PID: %d, TID: %d, FILE: %s, LINE: %d, FUNC: %s, MSG: %s\n",
                                severity, category, process, thread, file, line, function, message));
    const std::lock_guard lock(m_lock);
    std::fwrite(text.data(), 1, text.size(), m_file);
    // Flushing each time keeps finished lines from being lost in the buffer if the process
    // crashes.
    std::fflush(m_file);
    return S_OK;
}
catch (...)
{
    return S_OK;
}
