// The log file that stands in for the logger service: one line for each message, UTF-8.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <cstdio>

// Its path is the text value "LogFile" under HKEY_LOCAL_MACHINE\SOFTWARE\Kavo\KMRuntimeLogger; without it nothing is
// written. Reference counts have no meaning: its owner keeps it. One lock covers a whole line.
class CLogToFile : public IKMRuntimeLogger
{
public:
    CLogToFile();
    ~CLogToFile();
    CLogToFile(const CLogToFile&) = delete;
    CLogToFile& operator=(const CLogToFile&) = delete;
    bool IsOpen() const { return m_file != nullptr; }

    using IUnknown::QueryInterface;
    HRESULT QueryInterface(REFIID id, void** out) override;
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 2; }

    HRESULT Log(LONG severity, BSTR category, LONG process, LONG thread, BSTR file, LONG line, BSTR function,
                BSTR message) override;
    // Statistics and variables reach only the service.
    HRESULT LogProfile(LONG severity, BSTR category, LONG process, BSTR file, LONG line, BSTR function, BSTR profile,
                       ULONGLONG calls, double first, double longest, double total) override
    {
        return S_OK;
    }
    HRESULT LogVariable(LONG severity, BSTR category, LONG process, LONG thread, BSTR className, LONGLONG owner,
                        BSTR variable, BSTR value, VARIANT_BOOL alive) override
    {
        return S_OK;
    }

private:
    FILE* m_file = nullptr;
    CComCriticalSection m_lock;
};
