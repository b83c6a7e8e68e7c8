/*
 * Sends log entries, profiling totals, watched values and questions to a COM service found in the
 * running object table, with a log file as the fallback for entries. Each thread looks for its
 * logger once, on first use, and keeps the result in thread-local variables; the loggers
 * themselves belong to a manager that is never destroyed. The free functions and scope objects
 * fetch the calling thread's logger and do nothing without one. Profile scopes add their times to
 * statistics shared by all threads, and a collector writes these out at growing intervals. The
 * rest turns values, error codes and system data into text for the log.
 */
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/LogToFile.h"
#include "Runtime/WatchedVariable.h"

#include <memory>
#include <mutex>
#include <set>
#include <tuple>
#include <vector>

namespace
{
using namespace KMRuntimeLogger;

// ------------------------------------------------------------------------------------------------ a thread's logger
using QuestionKey = std::tuple<LONG, std::wstring, std::wstring, LONG, std::wstring, std::wstring, std::wstring>;
// Remembered answers, shared by the loggers of all threads, so a question answered on one thread
// isn't asked again on another. The default answer isn't part of the key: the same question with a
// different default still gets the remembered answer.
struct AnswerCache
{
    std::map<QuestionKey, LONG> answers;
    std::mutex lock;
};

// Belongs to the thread that constructs it, because the thread id is taken in the constructor and
// stamped on later entries. Using it from another thread would log the wrong id. The interface
// pointers don't change after construction, so the methods read them without a lock.
class CKMRuntimeLoggerAPI : public IKMRuntimeLoggerAPI
{
public:
    explicit CKMRuntimeLoggerAPI(CLogToFile& file, AnswerCache& cache)
        : m_cache(cache), m_threadId(GetCurrentThreadId()), m_processId(GetCurrentProcessId())
    {
        LARGE_INTEGER frequency{};
        QueryPerformanceFrequency(&frequency);
        m_frequency = static_cast<uint64_t>(frequency.QuadPart);

        // The service registers under a file moniker with this name. If a step of the lookup
        // fails, service stays null and the log file is tried instead.
        CComPtr<IRunningObjectTable> table;
        CComPtr<IMoniker> moniker;
        CComPtr<IUnknown> service;
        if (SUCCEEDED(GetRunningObjectTable(0, &table)) && SUCCEEDED(CreateFileMoniker(L"KMRuntimeLogger", &moniker)) &&
            SUCCEEDED(table->GetObject(moniker, &service)) && service)
        {
            // The three interfaces are requested separately, so a service may support only some of
            // them. The methods test the pointer they need and not whether a service was found.
            service->QueryInterface(&m_pSink);
            service->QueryInterface(&m_pQuestion);
            service->QueryInterface(&m_pDump);
        }
        // The file replaces only the log sink. Questions and dumps have no file counterpart, so
        // those two pointers stay null when there is no service.
        if (!m_pSink && file.IsOpen())
            m_pSink = &file;
    }
    bool HasSink() const { return m_pSink != nullptr; }

    void Log(Severity severity, const wchar_t* category, const wchar_t* file, LONG line, const wchar_t* function,
             const wchar_t* message) override
    {
        if (m_pSink)
            m_pSink->Log(static_cast<LONG>(severity), CComBSTR(category), Id(m_processId), Id(m_threadId),
                         CComBSTR(file), line, CComBSTR(function), CComBSTR(message));
    }
    // Passes no thread id, unlike Log, since the totals of a profile are summed over the threads
    // that ran through it.
    void LogProfile(Severity severity, const wchar_t* category, const wchar_t* file, LONG line, const wchar_t* function,
                    const wchar_t* profile, uint64_t calls, double unused, double longest, double total) override
    {
        if (m_pSink)
            m_pSink->LogProfile(static_cast<LONG>(severity), CComBSTR(category), Id(m_processId), CComBSTR(file), line,
                                CComBSTR(function), CComBSTR(profile), calls, unused, longest, total);
    }
    // Takes the process and thread ids from the caller and not from the members, so the entry
    // names the thread that reports the value.
    void LogVariable(Severity severity, const wchar_t* category, DWORD process, DWORD thread, const wchar_t* className,
                     LONGLONG owner, const wchar_t* variable, const wchar_t* value, bool alive) override
    {
        if (m_pSink)
            m_pSink->LogVariable(static_cast<LONG>(severity), CComBSTR(category), Id(process), Id(thread),
                                 CComBSTR(className), owner, CComBSTR(variable), CComBSTR(value),
                                 alive ? VARIANT_TRUE : VARIANT_FALSE);
    }
    LONG AskQuestion(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                     const wchar_t* function, const wchar_t* question, const wchar_t* second, LONG defaultAnswer,
                     bool remember) override
    {
        if (!m_pQuestion)
        {
            // With no one to ask, the question still leaves a trace in the log and the caller goes
            // on with its default. This happens before the cache is touched, so the default isn't
            // remembered.
            Log(severity, category, file, line, function,
                (std::wstring(L"Cannot ask question: ") + TextOrNull(question)).c_str());
            return defaultAnswer;
        }
        // A std::wstring can't be built from a null pointer, so null becomes empty text. Null and
        // empty therefore give the same key.
        const auto text = [](const wchar_t* value) { return std::wstring(value ? value : L""); };
        const QuestionKey key(static_cast<LONG>(severity), text(category), text(file), line, text(function),
                              text(question), text(second));
        if (remember)
        {
            // The lock covers only the lookup and is released before the question is asked. A
            // question that waits for its answer must not block other threads that use the cache.
            const std::lock_guard lock(m_cache.lock);
            if (const auto found = m_cache.answers.find(key); found != m_cache.answers.end())
                return found->second;
        }
        // Starts as the default, so a call that fails without writing an answer still returns a
        // usable value.
        LONG answer = defaultAnswer;
        m_pQuestion->AskQuestion(static_cast<LONG>(severity), CComBSTR(category), Id(m_processId), Id(m_threadId),
                                 CComBSTR(file), line, CComBSTR(function), CComBSTR(question), CComBSTR(second),
                                 defaultAnswer, &answer);
        if (remember)
        {
            const std::lock_guard lock(m_cache.lock);
            // emplace doesn't overwrite. If two threads ask the same question at once, both get
            // asked, the cache keeps the answer stored first, and each thread returns the one it
            // was given.
            m_cache.answers.emplace(key, answer);
        }
        return answer;
    }
    void LogWithDump(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                     const wchar_t* function, const wchar_t* message, DWORD thread) override
    {
        // Zero stands for the logger's own thread.
        if (thread == 0)
            thread = m_threadId;
        // Without the dump interface the message still goes to the normal sink, with a note at its
        // end so that a reader doesn't search for a dump.
        if (m_pDump)
            m_pDump->LogWithDump(static_cast<LONG>(severity), CComBSTR(category), Id(m_processId), Id(thread),
                                 CComBSTR(file), line, CComBSTR(function), CComBSTR(message));
        else if (m_pSink)
            m_pSink->Log(static_cast<LONG>(severity), CComBSTR(category), Id(m_processId), Id(thread), CComBSTR(file),
                         line, CComBSTR(function),
                         CComBSTR(std::wstring(message ? message : L"") + L" <a dump could not be created>"));
    }
    uint64_t GetFrequency() override { return m_frequency; }
    LONGLONG GetCounter() override { return QueryCounter(); }

private:
    // The interfaces take ids as LONG. The bits are kept, so an id above 0x7FFFFFFF shows up as a
    // negative number and converts back unchanged.
    static LONG Id(DWORD id) { return static_cast<LONG>(id); }

    AnswerCache& m_cache;
    // References that are kept until the process ends; the file sink isn't counted.
    IKMRuntimeLogger* m_pSink = nullptr;
    IKMRuntimeLoggerQuestion* m_pQuestion = nullptr;
    IKMRuntimeLoggerDump* m_pDump = nullptr;
    DWORD m_threadId, m_processId;
    uint64_t m_frequency = 0;
};

// The calling thread's logger, and whether it looked for one.
thread_local IKMRuntimeLoggerAPI* t_logger = nullptr;
thread_local bool t_attempted = false;

// Owns the loggers of all threads. It lives until the process ends, because other static objects log in their
// destructors.
struct CRuntimeLoggerTLSManager
{
    CLogToFile file;
    AnswerCache cache;
    std::vector<std::unique_ptr<IKMRuntimeLoggerAPI>> loggers;
    // Guards the list of loggers and is also held while a logger is built, so threads look for the
    // service one after another.
    std::mutex lock;

    static CRuntimeLoggerTLSManager& Get()
    {
        static auto* const manager = new CRuntimeLoggerTLSManager;
        return *manager;
    }
};

std::wstring Formatted(const wchar_t* format, auto... values)
{
    return FormatText(format, values...);
}
} // namespace

namespace KMRuntimeLogger
{
IKMRuntimeLoggerAPI* GetRuntimeLoggerAPI() noexcept
{
    if (t_logger || t_attempted)
        return t_logger;
    // Set before the search, so a search that fails or throws isn't repeated on this thread. It
    // also makes a nested call during the search return null at once, where it would otherwise try
    // to take the manager's lock a second time.
    t_attempted = true;
    try
    {
        auto& manager = CRuntimeLoggerTLSManager::Get();
        const std::lock_guard lock(manager.lock);
        auto logger = std::make_unique<CKMRuntimeLoggerAPI>(manager.file, manager.cache);
        if (logger->HasSink())
        {
            // Stored first and published second: if push_back throws, t_logger stays null. The
            // vector may move its unique_ptrs when it grows, but the loggers stay where they are,
            // so the raw pointers held by other threads remain valid.
            manager.loggers.push_back(std::move(logger));
            t_logger = manager.loggers.back().get();
        }
    }
    catch (...)
    {
    }
    return t_logger;
}

IKMRuntimeLoggerAPI* GetThreadLoggerAPI() noexcept
{
    // Answers from the thread-local variables once the search has been made, whether it found a
    // logger or not.
    return t_logger || t_attempted ? t_logger : GetRuntimeLoggerAPI();
}

bool IsLoggerAvailable() noexcept
{
    return GetThreadLoggerAPI() != nullptr;
}

LONGLONG QueryCounter() noexcept
{
    // A failed query gives 0, so callers can subtract two readings without checking for an error.
    LARGE_INTEGER counter{};
    return QueryPerformanceCounter(&counter) ? counter.QuadPart : 0;
}

// ----------------------------------------------------------------------------------------------------------- texts
std::wstring HResultToString(HRESULT hr)
{
    wchar_t* message = nullptr;
    // With FORMAT_MESSAGE_ALLOCATE_BUFFER the system allocates the text and writes its address
    // through the pointer argument, hence the cast; LocalFree must release it.
    // FORMAT_MESSAGE_IGNORE_INSERTS is needed because a message may hold placeholders such as %1
    // and no arguments are passed.
    const DWORD length = FormatMessageW(
        FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_IGNORE_INSERTS | FORMAT_MESSAGE_FROM_SYSTEM, nullptr,
        static_cast<DWORD>(hr), LOCALE_USER_DEFAULT, reinterpret_cast<wchar_t*>(&message), 0, nullptr);
    if (!length || !message)
        return Formatted(L"%08X <no error message>", hr);
    std::wstring text(message, length);
    LocalFree(message);
    if (text.size() > 2) // the line break
        text.resize(text.size() - 2);
    return text;
}

std::wstring DescribeGuid(const GUID& guid)
{
    return GuidToText(guid);
}

std::wstring ToLogString(LONG value)
{
    // Hexadecimal and decimal side by side: -1 becomes "0xFFFFFFFF / -1".
    return Formatted(L"0x%08X / %d", value, value);
}
std::wstring ToLogString(ULONG value)
{
    return Formatted(L"0x%08X / %u", value, value);
}
std::wstring ToLogString(LONGLONG value)
{
    return Formatted(L"0x%016I64X / %I64d", value, value);
}
std::wstring ToLogString(ULONGLONG value)
{
    // Values that fit in 32 bits use the short form: 255 gives "0x000000FF / 255", and only from
    // 0x100000000 on are 16 hex digits written. The signed 64-bit overload has no such case and
    // writes 16 digits for 255 too.
    return value <= 0xFFFFFFFF ? ToLogString(static_cast<ULONG>(value))
                               : Formatted(L"0x%016I64X / %I64u", value, value);
}
std::wstring ToLogString(double value)
{
    // %A shows the stored value exactly in hexadecimal, while %f rounds to six decimals. Two
    // doubles that look equal in the second part can still differ in the first.
    return Formatted(L"%A / %f", value, value);
}
std::wstring ToLogString(bool value)
{
    return value ? L"true" : L"false";
}
std::wstring ToLogString(const GUID& value)
{
    return DescribeGuid(value);
}
std::wstring ToLogString(const void* value)
{
    return value ? Formatted(L"0x%p", value) : L"<null>";
}
std::wstring ToLogString(const wchar_t* value)
{
    return value ? value : L"";
}
std::wstring ToLogString(const std::wstring& value)
{
    return value;
}
std::wstring ToLogString(const std::array<BYTE, 4>& value)
{
    return Formatted(L"%02X %02X %02X %02X", value[0], value[1], value[2], value[3]);
}

// ------------------------------------------------------------------------------------------------------- log sites
void Log(Severity severity, const Location& location, const wchar_t* message) noexcept
try
{
    // The location's texts may need memory and so may throw. The handler around the body drops
    // such an entry, because an exception leaving a noexcept function would end the process.
    if (IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI())
        logger->Log(severity, location.GetCategory(), location.GetFile().c_str(), location.GetLine(),
                    location.GetFunction().c_str(), message);
}
catch (...)
{
}

// The log writes the class id of an own class as __uuidof(Class).
static std::wstring LoggedCall(const wchar_t* text)
{
    // Only the first match is changed: "p.CoCreateInstance(CLSID_Foo, nullptr)" becomes
    // "p.CoCreateInstance(__uuidof(Foo), nullptr)". Text without the pattern is returned as it
    // came.
    constexpr std::wstring_view classId = L".CoCreateInstance(CLSID_", logged = L".CoCreateInstance(__uuidof(";
    std::wstring call(text);
    if (const size_t at = call.find(classId); at != std::wstring::npos)
    {
        call.replace(at, classId.size(), logged);
        // Closes the added parenthesis right after the class name, at the first comma or
        // parenthesis behind it. If neither follows, find_first_of returns npos, and std::min
        // turns that into the end of the text, where insert is still valid.
        call.insert(std::min(call.find_first_of(L",)", at + logged.size()), call.size()), L")");
    }
    return call;
}

void LogFailedCall(HRESULT hr, const wchar_t* kind, const wchar_t* text, const Location& location) noexcept
{
    // Tested first so that without a logger the system message isn't looked up and no text is
    // built.
    if (IsLoggerAvailable())
        LogSite(Severity::Error, location, [&] {
            return FormatString(L"ERROR: hr=0x%08X (\"%s\"), from %s %s", hr, HResultToString(hr), kind,
                                LoggedCall(text));
        });
}

void LogFailedCheck(const wchar_t* before, const wchar_t* text, const wchar_t* after, const Location& location) noexcept
{
    if (IsLoggerAvailable())
        LogSite(Severity::Error, location, [&] { return FormatString(L"ERROR: %s%s%s", before, text, after); });
}

// ---------------------------------------------------------------------------------------------------------- scopes
CRuntimeLoggerScope::CRuntimeLoggerScope(Severity severity, const wchar_t* message, const Location& location) noexcept
    : m_severity(severity), m_message(message), m_location(location)
{
    if (IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI())
    {
        Log(m_severity, m_location, m_message);
        // Read after the entry is written, so the time spent on logging the entry itself isn't
        // counted.
        m_start = logger->GetCounter();
    }
}

CRuntimeLoggerScope::~CRuntimeLoggerScope()
{
    if (IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI())
        LogSite(m_severity, m_location, [&] {
            // Ticks divided by ticks per second: 25,000,000 ticks at a frequency of 10,000,000
            // give 2.5, written as 2.5000.
            const double seconds =
                static_cast<double>(logger->GetCounter() - m_start) / static_cast<double>(logger->GetFrequency());
            return FormatString(L"%s LEAVING... TIME: %8.4f", m_message, seconds);
        });
}

// Keeps the pointer and reads the HRESULT again on exit, so phr must not be null and its variable
// must outlive the scope. The state on entry is saved to tell a new failure from an old one.
CRuntimeLoggerHResultScope::CRuntimeLoggerHResultScope(const HRESULT* phr, const wchar_t* expression, Severity severity,
                                                       const Location& location) noexcept
    : m_phr(phr), m_expression(expression), m_severity(severity), m_location(location), m_failedBefore(FAILED(*phr))
{
}

CRuntimeLoggerHResultScope::~CRuntimeLoggerHResultScope()
{
    // Reports only a change from success to failure within the scope. With nested scopes on one
    // HRESULT, a scope entered after the failure stays silent.
    if (m_failedBefore || SUCCEEDED(*m_phr) || !IsLoggerAvailable())
        return;
    LogSite(m_severity, m_location, [&] {
        std::wstring where = m_location.GetFunction() + L" failed on exit scope";
        if (m_expression && *m_expression)
            where += std::wstring(L" (") + m_expression + L")";
        return FormatString(L"%s: HRESULT 0x%08x (\"%s\")", where, *m_phr, HResultToString(*m_phr));
    });
}

// ------------------------------------------------------------------------------------------------------ statistics
namespace
{
// Lives until the process ends, with the statistics that it owns.
class CKMRuntimeLoggerProfilesCollector : public IKMRuntimeLoggerProfilesCollector
{
public:
    void Register(CRuntimeLoggerProfile* profile) override
    {
        const std::lock_guard lock(m_lock);
        m_profiles.insert(profile);
    }
    void Unregister(CRuntimeLoggerProfile* profile) override
    {
        const std::lock_guard lock(m_lock);
        m_profiles.erase(profile);
    }
    // Counts the exits of all places together: each dump waits for one exit more than the one before.
    void OnProfileScopeExit() override
    {
        // The threshold starts at 0 and grows by one per dump. With one thread, the dumps come at
        // exits 1, 2, 4, 7 and 11, so they get rarer the longer the program runs.
        if (++m_exits < m_threshold)
            return;
        ++m_threshold;
        m_exits = 0;
        DumpProfiles();
    }
    void DumpProfiles() override
    {
        // Fetched before m_lock is taken, because the first call on a thread may search for the
        // service under the manager's lock.
        IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI();
        if (!logger)
            return;
        const std::lock_guard lock(m_lock);
        for (const CRuntimeLoggerProfile* profile : m_profiles)
            profile->Dump(*logger);
    }

private:
    std::set<CRuntimeLoggerProfile*> m_profiles;
    // Recursive, since it is held while the sink is called: a thread that comes back to the
    // collector from there must not block on itself.
    std::recursive_mutex m_lock;
    std::atomic<LONG> m_exits{0}, m_threshold{0};
};

// A marker with all bits set, distinct from null, which means that the slot hasn't been decided
// yet. It must never be dereferenced; the profile scope turns it into null before use.
CRuntimeLoggerProfile* const NotProfiled = reinterpret_cast<CRuntimeLoggerProfile*>(~uintptr_t{0});
std::atomic<IKMRuntimeLoggerProfilesCollector*> g_collector{nullptr};
// Two separate locks, because a profile is created under g_profileLock and its constructor may
// take g_collectorLock. A single std::mutex for both would deadlock there.
std::mutex g_collectorLock, g_profileLock;
} // namespace

IKMRuntimeLoggerProfilesCollector* GetProfilesCollector() noexcept
try
{
    // Without a logger no collector is made and the result is null, but a later call tries again.
    // The pointer is tested once more under the lock so that two threads can't create two
    // collectors.
    if (!g_collector && IsLoggerAvailable())
    {
        const std::lock_guard lock(g_collectorLock);
        if (!g_collector)
            g_collector = new CKMRuntimeLoggerProfilesCollector;
    }
    return g_collector;
}
catch (...)
{
    return nullptr;
}

// The name falls back on the function, so the class must declare m_function before m_name.
// Registration comes last, because another thread may dump the profile as soon as the collector
// knows it.
CRuntimeLoggerProfile::CRuntimeLoggerProfile(const wchar_t* name, const Location& location)
    : m_file(location.GetFile()), m_function(location.GetFunction()), m_name(name ? name : m_function),
      m_line(location.GetLine())
{
    if (auto* const collector = GetProfilesCollector())
        collector->Register(this);
}

CRuntimeLoggerProfile::~CRuntimeLoggerProfile()
{
    // Reads the pointer directly, as GetProfilesCollector could create a collector just to
    // unregister from it. Erasing a profile that was never registered does nothing.
    if (auto* const collector = g_collector.load())
        collector->Unregister(this);
}

void CRuntimeLoggerProfile::Add(LONGLONG ticks) noexcept
{
    ++m_calls;
    m_total += ticks;
    // Raises the maximum without a lock. A failed exchange reloads longest: if 40 is stored, ticks
    // is 70 and another thread stores 90 first, the exchange fails, longest becomes 90 and the
    // loop ends.
    for (LONGLONG longest = m_longest; ticks > longest && !m_longest.compare_exchange_weak(longest, ticks);)
    {
    }
}

void CRuntimeLoggerProfile::Dump(IKMRuntimeLoggerAPI& logger) const
{
    // Guards the divisions below against a frequency of zero; the times are then plain ticks.
    const double frequency = logger.GetFrequency() ? static_cast<double>(logger.GetFrequency()) : 1.0;
    logger.LogProfile(Severity::Trace, L"PROFILE", m_file.c_str(), m_line, m_function.c_str(), m_name.c_str(), m_calls,
                      0.0, static_cast<double>(m_longest) / frequency, static_cast<double>(m_total) / frequency);
}

CRuntimeLoggerProfileScope::CRuntimeLoggerProfileScope(ProfileSlot& slot, const wchar_t* name,
                                                       const Location& location) noexcept
    : m_profile(slot)
{
    if (!m_profile)
    {
        try
        {
            const std::lock_guard lock(g_profileLock);
            // Tested again under the lock, since another thread may have filled the slot
            // meanwhile. The first decision is final for this place: once marked NotProfiled, it
            // isn't measured even if a logger turns up later. If creation throws, the slot stays
            // empty and the next scope tries again.
            if (!slot)
                slot = IsLoggerAvailable() ? new CRuntimeLoggerProfile(name, location) : NotProfiled;
            m_profile = slot;
        }
        catch (...)
        {
        }
    }
    if (m_profile == NotProfiled)
        m_profile = nullptr;
    // Started last, so waiting for the lock and creating the profile don't count as time in the
    // scope.
    if (m_profile)
        m_start = QueryCounter();
}

CRuntimeLoggerProfileScope::~CRuntimeLoggerProfileScope()
{
    if (!m_profile)
        return;
    // The counter is read before the collector is called, so a dump triggered by this exit doesn't
    // lengthen the measured time. The dump already includes this call.
    m_profile->Add(QueryCounter() - m_start);
    try
    {
        if (auto* const collector = GetProfilesCollector())
            collector->OnProfileScopeExit();
    }
    catch (...)
    {
    }
}

// ------------------------------------------------------------------------------------------------ watched variables
void CWatchedVariableBase::Report(const std::wstring& value, bool alive) const
{
    if (IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI())
        logger->LogVariable(m_severity, m_category, GetCurrentProcessId(), GetCurrentThreadId(), m_className, m_owner,
                            m_name, value.c_str(), alive);
}
} // namespace KMRuntimeLogger

// ---------------------------------------------------------------------------------------------------- descriptions
void LogMissingDescription(const std::wstring& typeName, const std::wstring& key) noexcept
try
{
    if (IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI())
        logger->Log(Severity::Info, L"LOGGER_DESCRIPTIONS", L"KMRuntimeLoggerAPI", 65,
                    L"CDescriptions<struct _GUID,struct GUIDLess>::operator ()",
                    FormatString(L"Missing Description for %s: %s", typeName, key).c_str());
}
catch (...)
{
}

namespace
{
struct LongDescription
{
    // Unsigned, so that codes such as 0x80004005 can stand in the braces below; for a LONG that
    // would be a narrowing error. The constructor casts the key, which turns this one into
    // -2147467259, the value an HRESULT variable holds.
    uint32_t key;
    const wchar_t* name;
};
class CLongDescriptions : public CDescriptions<LONG, std::less<LONG>>
{
public:
    CLongDescriptions(const wchar_t* typeName, std::initializer_list<LongDescription> rows) : CDescriptions(typeName)
    {
        for (const LongDescription& row : rows)
            Insert(static_cast<LONG>(row.key), row.name);
    }
};
class CHresultDescriptions : public CLongDescriptions
{
public:
    using CLongDescriptions::CLongDescriptions;
    // Writes the system's message for the code, or the hexadecimal value if the system has none.
    std::wstring FormatKey(const LONG& key) const override { return HResultToString(key); }
};
} // namespace

const CDescriptions<LONG, std::less<LONG>>& CDShowEventDescriptions()
{
    // Built on the first call, which the language makes safe across threads, and then shared by
    // reference.
    static const CLongDescriptions descriptions(L"DirectShowEventCode",
                                                {
                                                    {1, L"EC_COMPLETE"},
                                                    {2, L"EC_USERABORT"},
                                                    {3, L"EC_ERRORABORT"},
                                                    {10, L"EC_VIDEO_SIZE_CHANGED"},
                                                    {13, L"EC_CLOCK_CHANGED"},
                                                    {14, L"EC_PAUSED"},
                                                    {83, L"EC_VMR_RENDERDEVICE_SET"},
                                                    {0x8101, L"EC_FILE_CURRENT_AUDIO_STREAM_NUM"},
                                                    {0x8102, L"EC_FILE_CURRENT_SUBPIC_STREAM_NUM"},
                                                    {0x8103, L"EC_FILE_AUDIO_STREAM_INFO"},
                                                    {0x8104, L"EC_FILE_SUBPIC_STREAM_INFO"},
                                                    {0x8105, L"EC_FILE_CURRENT_VIDEO_STREAM_NUM"},
                                                    {0x8106, L"EC_FILE_VIDEO_STREAM_INFO"},
                                                    {0x8107, L"EC_FILE_STREAM_INFO_COMPLETED"},
                                                    {0x8108, L"EC_FILE_PROGRAM_INFO"},
                                                    {0x8109, L"EC_FILE_CURRENT_PROGRAM_NUM"},
                                                    {0x810A, L"EC_FILE_SCRAMBLED"},
                                                });
    return descriptions;
}

const CDescriptions<LONG, std::less<LONG>>& CHresultEventDescriptions()
{
    static const CHresultDescriptions descriptions(L"HRESULT",
                                                   {
                                                       {0x80004005, L"E_FAIL (Generic error)"},
                                                       {0x8007000E, L"E_OUTOFMEMORY (Out of memory)"},
                                                       {0x8000FFFF, L"E_UNEXPECTED (Unexpected error)"},
                                                       {0x80070057, L"E_INVALIDARG (Invalid Argument)"},
                                                       {0x80004003, L"E_POINTER (Invalid pointer)"},
                                                       {0x8876017C, L"D3DERR_OUTOFVIDEOMEMORY (Out of video memory)"},
                                                   });
    return descriptions;
}

// ----------------------------------------------------------------------------------------------------- environment
namespace
{
enum : WORD
{
    PROCESSOR_ARCHITECTURE_INTEL = 0,
    PROCESSOR_ARCHITECTURE_IA64 = 6,
    PROCESSOR_ARCHITECTURE_AMD64 = 9,
};

struct SystemDescription
{
    std::wstring name, architecture;
};

// Returns an empty name for versions it doesn't list, such as 6.2 or a 5.x above 5.2.
std::wstring SystemName(const OSVERSIONINFOEXW& version, WORD architecture)
{
    const bool workstation = version.wProductType == 1;
    if (version.dwMajorVersion == 5)
        switch (version.dwMinorVersion)
        {
        case 0:
            return L"Windows 2000";
        case 1: {
            // The editions are tested independently, so more than one suffix can be added, in this
            // order.
            std::wstring name = L"Windows XP";
            if (GetSystemMetrics(SM_MEDIACENTER))
                name += L" MCE";
            if (GetSystemMetrics(SM_STARTER))
                name += L" Starter Edition";
            if (GetSystemMetrics(SM_TABLETPC))
                name += L" Tablet PC Edition";
            return name;
        }
        case 2:
            // Version 5.2 is shared by the x64 edition of XP and the 2003 servers, so the product
            // type and architecture must be tested before the server names.
            if (workstation && architecture == PROCESSOR_ARCHITECTURE_AMD64)
                return L"Windows XP Professional x64 Edition";
            if (!GetSystemMetrics(SM_SERVERR2))
                return L"Windows Server 2003";
            return version.wSuiteMask == 0x8000 ? L"Windows Home Server" : L"Windows Server 2003 R2";
        }
    if (version.dwMajorVersion == 6)
        switch (version.dwMinorVersion)
        {
        case 0:
            return workstation ? L"Windows Vista" : L"Windows Server 2008";
        case 1:
            return workstation ? L"Windows 7" : L"Windows Server 2008 R2";
        }
    return {};
}

SystemDescription DescribeSystem(const OSVERSIONINFOEXW& version, WORD architecture)
{
    SystemDescription system{SystemName(version, architecture), {}};
    switch (architecture)
    {
    case PROCESSOR_ARCHITECTURE_INTEL:
        system.name += L" (32bit)";
        system.architecture = L"x86";
        break;
    case PROCESSOR_ARCHITECTURE_AMD64:
        system.name += L" (64bit)";
        system.architecture = L"x64";
        break;
    case PROCESSOR_ARCHITECTURE_IA64:
        system.name += L" (64bit)";
        system.architecture = L"IA64";
        break;
    }
    if (system.name.empty())
        system.name = FormatString(L"Unknown (%d.%d)", version.dwMajorVersion, version.dwMinorVersion);
    return system;
}
} // namespace

void KMRuntimeLogger::LogProcessEnvironment(const wchar_t* category) noexcept
try
{
    IKMRuntimeLoggerAPI* const logger = GetThreadLoggerAPI();
    if (!logger)
        return;
    // Location::current() is a default argument, so it is evaluated anew at each call of log and
    // not once here.
    const auto log = [&](const std::wstring& message, Severity severity = Severity::Info,
                         const Location& location = Location::current()) {
        logger->Log(severity, category, L"KMRuntimeLoggerAPI", location.GetLine(),
                    L"KMRuntimeLogger::LogProcessEnvironment", message.c_str());
    };
    log(FormatString(L"Current Module FileName:\t  %s", GetModuleFileName(nullptr)));
    log(FormatString(L"Current Working Directory: %s", GetWorkingFolder()));
    log(FormatString(L"Current Commandline:\t\t  %s", GetCommandLineW()));

    OSVERSIONINFOEXW version{};
    // GetVersionExW reads the size to learn which structure it was given, so it must be set before
    // the call.
    version.dwOSVersionInfoSize = sizeof version;
    if (!GetVersionExW(&version))
        return log(L"GetVersioEx failed", Severity::Error);
    // Not every system has these two.
    const HMODULE kernel = LoadLibraryW(L"Kernel32.dll");
    // Looked up at run time: a direct import would keep the program from starting on a system that
    // lacks the function.
    const auto isWow64Process = reinterpret_cast<decltype(&IsWow64Process)>(GetProcAddress(kernel, "IsWow64Process"));
    const auto getNativeSystemInfo =
        reinterpret_cast<decltype(&GetNativeSystemInfo)>(GetProcAddress(kernel, "GetNativeSystemInfo"));
    SYSTEM_INFO info{};
    // In a 32-bit process on 64-bit Windows, GetSystemInfo reports x86, while GetNativeSystemInfo
    // reports the real processor. Such a process is therefore logged with a 64-bit system and
    // "Yes" for Wow64.
    getNativeSystemInfo ? getNativeSystemInfo(&info) : GetSystemInfo(&info);
    BOOL wow64 = FALSE;
    if (isWow64Process)
        isWow64Process(GetCurrentProcess(), &wow64);
    // Gives back the reference taken by LoadLibraryW. It comes after the last use of the two
    // function pointers.
    if (kernel)
        FreeLibrary(kernel);

    const SystemDescription system = DescribeSystem(version, info.wProcessorArchitecture);
    log(FormatString(L"Current OS:                %s", system.name));
    log(FormatString(L"Current OS Architecture:   %s", system.architecture));
    log(FormatString(L"Current OS Service Pack:   %s", *version.szCSDVersion ? version.szCSDVersion : L"none"));
    log(FormatString(L"Is Wow64 process:          %s", wow64 ? L"Yes" : L"No"));
}
catch (...)
{
}
