// The log of the GPU check: Kavo/KMTTranscoder/KMTTranscoder.log in the application-data folder, in UTF-8. It begins
// anew whenever the library is loaded. Without the folder "Kavo" there is none.
#pragma once

#include <comutils.h>

#include <mutex>
#include <source_location>

// The mutex guards the file, a line at a time.
class GpuCheckLog
{
public:
    enum Level
    {
        Info,
        Warning,
        Error,
    };

    GpuCheckLog();

    void LogInfo(const wchar_t* text) { WriteLine(Info, text); }
    void LogError(const char* utf8) { WriteLine(Error, WideFromUtf8(utf8)); }
    template <class... Arguments> void LogInfoFormat(const wchar_t* format, Arguments... arguments)
    {
        LogFormat(Info, format, arguments...);
    }
    void LogFormat(int level, const wchar_t* format, ...); // cut to fit 1024 characters
    void LogFailure(HRESULT hr, const wchar_t* function,
                    const std::source_location& location = std::source_location::current());

private:
    void WriteLine(int level, const std::wstring& text);

    std::mutex m_mutex;
    CAutoHandle m_file; // null: nothing is written
};

extern GpuCheckLog g_gpuCheckLog;
