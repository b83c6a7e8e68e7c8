#include "KMTTranscoder/System/GpuCheck/GpuCheckLog.h"

#include "KMTTranscoder/System/SystemMessage.h"
#include "Runtime/Paths.h"

GpuCheckLog g_gpuCheckLog;

GpuCheckLog::GpuCheckLog()
{
    std::wstring applicationData;
    if (FAILED(GetSpecialFolder(CSIDL_APPDATA, &applicationData)))
        return;
    const std::wstring folder = Paths::Join(Paths::Join(applicationData, L"Kavo"), L"KMTTranscoder");
    CreateDirectoryW(folder.c_str(), nullptr);
    const HANDLE file = CreateFileW(Paths::Join(folder, L"KMTTranscoder.log").c_str(), GENERIC_WRITE,
                                    FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, CREATE_ALWAYS, 0, nullptr);
    if (file != INVALID_HANDLE_VALUE)
        m_file = file;
}

void GpuCheckLog::LogFormat(int level, const wchar_t* format, ...)
{
    wchar_t text[1024];
    va_list arguments;
    va_start(arguments, format);
    wvsprintfW(text, format, arguments);
    va_end(arguments);
    WriteLine(level, text);
}

void GpuCheckLog::LogFailure(HRESULT hr, const wchar_t* function, const std::source_location& location)
{
    LogFormat(Error, L"%s, %s, line(%d), ErrorCode: 0x%x, ErrorMessage: %s",
              Paths::FileName(WideFromUtf8(location.file_name())).c_str(), function, location.line(), hr,
              GetSystemMessage(static_cast<DWORD>(hr)).c_str());
}

void GpuCheckLog::WriteLine(int level, const std::wstring& text)
{
    constexpr const char* prefixes[] = {"[Info] ", "[Warning] ", "[Error] "};
    const std::string line = (level >= Info && level <= Error ? prefixes[level] : "") + Utf8FromWide(text) + '\n';
    const std::lock_guard lock(m_mutex);
    DWORD written = 0;
    if (m_file && !WriteFile(m_file, line.data(), static_cast<DWORD>(line.size()), &written, nullptr))
        m_file.Reset();
}
