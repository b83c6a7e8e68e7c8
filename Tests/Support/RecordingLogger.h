// A logger service that remembers what it is told, for tests of log lines.
#pragma once

#include "Runtime/KMRuntimeLogger.h"
#include "Support/Com.h"

#include <KavoServices.h>

#include <functional>
#include <mutex>
#include <thread>
#include <vector>

struct LogLine
{
    LONG severity;
    std::wstring category, file, function, message;
    LONG thread;
};

class RecordingService : public FakeObject<IKMRuntimeLogger, IKMRuntimeLoggerQuestion, IKMRuntimeLoggerDump>
{
public:
    HRESULT _InternalQueryInterface(REFIID id, void** out)
    {
        // Swapping the id for IID_NULL hides the question and dump interfaces, so a logger that
        // asks for them meets a service which takes lines alone. Set onlyLines before the logger
        // asks: an interface it already holds goes on working.
        return FakeObject::_InternalQueryInterface(
            onlyLines && id != IUnknown::iid && id != IKMRuntimeLogger::iid ? IID_NULL : id, out);
    }

    // A null BSTR stands for empty text, but a std::wstring can't be made from a null pointer.
    static std::wstring Plain(BSTR text) { return text ? text : L""; }

    HRESULT Log(LONG severity, BSTR category, LONG, LONG thread, BSTR file, LONG, BSTR function, BSTR message) override
    {
        const std::lock_guard guard(mutex);
        // The thread comes last here, unlike in the call, since the braces follow the order of
        // LogLine's fields.
        lines.push_back({severity, Plain(category), Plain(file), Plain(function), Plain(message), thread});
        return S_OK;
    }
    HRESULT LogProfile(LONG, BSTR, LONG, BSTR, LONG, BSTR, BSTR profile, ULONGLONG calls, double, double,
                       double) override
    {
        const std::lock_guard guard(mutex);
        profiles.emplace_back(Plain(profile), calls);
        return S_OK;
    }
    HRESULT LogVariable(LONG, BSTR, LONG, LONG, BSTR className, LONGLONG, BSTR variable, BSTR value,
                        VARIANT_BOOL alive) override
    {
        const std::lock_guard guard(mutex);
        // Reads like "Item.count=3", with " gone" behind it when alive is not VARIANT_TRUE.
        variables.push_back(Plain(className) + L"." + Plain(variable) + L"=" + Plain(value) +
                            (alive == VARIANT_TRUE ? L"" : L" gone"));
        return S_OK;
    }
    // Answers with the running number of the question, so the first gets 1 and the second 2.
    HRESULT AskQuestion(LONG, BSTR, LONG, LONG, BSTR, LONG, BSTR, BSTR, BSTR, LONG, LONG* answer) override
    {
        *answer = ++questions;
        return S_OK;
    }
    HRESULT LogWithDump(LONG severity, BSTR category, LONG, LONG thread, BSTR file, LONG, BSTR function,
                        BSTR message) override
    {
        const std::lock_guard guard(mutex);
        // Kept apart from lines, so Messages doesn't show them.
        dumps.push_back({severity, Plain(category), Plain(file), Plain(function), Plain(message), thread});
        return S_OK;
    }

    std::mutex mutex;
    std::vector<LogLine> lines, dumps;
    std::vector<std::pair<std::wstring, ULONGLONG>> profiles;
    std::vector<std::wstring> variables;
    LONG questions = 0;
    bool onlyLines = false; // takes neither questions nor dumps
};

// The service while the object lives. Each thread looks for a logger once, so what is to be recorded runs on a new one.
class RecordingLogger
{
public:
    RecordingLogger()
    {
        // Loggers keep their service for good, so it must not count for the module.
        CComObjectNoLock<RecordingService>* made = nullptr;
        EXPECT_EQ(CComObjectNoLock<RecordingService>::Construct(&made), S_OK);
        service = made;
        CComPtr<IMoniker> name;
        EXPECT_EQ(GetRunningObjectTable(0, &m_table), S_OK);
        EXPECT_EQ(CreateFileMoniker(L"KMRuntimeLogger", &name), S_OK);
        // Flags of 0 ask for a weak registration, so the table doesn't keep the object alive; the
        // service member does.
        EXPECT_EQ(m_table->Register(0, service->GetUnknown(), name, &m_cookie), S_OK);
    }
    ~RecordingLogger() { m_table->Revoke(m_cookie); }
    // A copy would revoke the same registration a second time.
    RecordingLogger(const RecordingLogger&) = delete;
    RecordingLogger& operator=(const RecordingLogger&) = delete;

    // Returns when the thread has ended, so a test can read what it recorded straight after.
    static void OnNewThread(const std::function<void()>& run) { std::thread(run).join(); }

    std::vector<std::wstring> Messages() const
    {
        std::vector<std::wstring> messages;
        // Reads without taking the mutex, so the threads that log must have ended; OnNewThread
        // sees to that for its own.
        for (const LogLine& line : service->lines)
            messages.push_back(line.message);
        return messages;
    }

    CComPtr<CComObjectNoLock<RecordingService>> service;

private:
    CComPtr<IRunningObjectTable> m_table;
    DWORD m_cookie = 0;
};
