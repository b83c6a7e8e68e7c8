// The runtime logger: log lines, scopes, call statistics, and the checks that every method of the engine uses.
//
// Without a logger for the calling thread a site costs two thread-local reads: nothing is formatted. No site throws.
// Category, source file and function of a line come from the place of the call.
#pragma once

#include <windows.h>

#include <array>
#include <atomic>
#include <map>
#include <source_location>
#include <string>
#include <type_traits>
#include <typeinfo>
#include <utility>

enum class KMRuntimeLoggerSeverity : LONG
{
    Trace = 0,
    Info = 1,
    Warning = 2,
    Error = 3,
    Critical = 4,
};

namespace KMRuntimeLogger
{
using Severity = KMRuntimeLoggerSeverity;

// The logger of one thread.
class IKMRuntimeLoggerAPI
{
public:
    virtual void Log(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                     const wchar_t* function, const wchar_t* message) = 0;
    virtual void LogProfile(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                            const wchar_t* function, const wchar_t* profile, uint64_t calls, double unused,
                            double longest, double total) = 0; // seconds
    virtual void LogVariable(Severity severity, const wchar_t* category, DWORD process, DWORD thread,
                             const wchar_t* className, LONGLONG owner, const wchar_t* variable, const wchar_t* value,
                             bool alive) = 0;
    virtual LONG AskQuestion(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                             const wchar_t* function, const wchar_t* question, const wchar_t* second,
                             LONG defaultAnswer, bool remember) = 0;
    virtual void LogWithDump(Severity severity, const wchar_t* category, const wchar_t* file, LONG line,
                             const wchar_t* function, const wchar_t* message, DWORD thread) = 0; // 0: this thread
    virtual uint64_t GetFrequency() = 0;
    virtual LONGLONG GetCounter() = 0;
    virtual ~IKMRuntimeLoggerAPI() = default;
};

// The calling thread's logger; null when it has none. A thread looks for the logger service once.
IKMRuntimeLoggerAPI* GetRuntimeLoggerAPI() noexcept;
IKMRuntimeLoggerAPI* GetThreadLoggerAPI() noexcept;
bool IsLoggerAvailable() noexcept;

// ----------------------------------------------------------------------------------------------------------- texts
std::wstring HResultToString(HRESULT hr);
std::wstring DescribeGuid(const GUID& guid);

// The text of a value in a log line. Enumerations without a text of their own show their four bytes; give one its own
// by a function ToLogString beside the enumeration.
std::wstring ToLogString(LONG value);
std::wstring ToLogString(ULONG value);
std::wstring ToLogString(LONGLONG value);
std::wstring ToLogString(ULONGLONG value); // counts of lists
std::wstring ToLogString(double value);
std::wstring ToLogString(bool value);
std::wstring ToLogString(const GUID& value);
std::wstring ToLogString(const void* value);
std::wstring ToLogString(const wchar_t* value);
std::wstring ToLogString(const std::wstring& value);
std::wstring ToLogString(const std::array<BYTE, 4>& value);
template <class Enumeration>
requires(std::is_enum_v<Enumeration> && sizeof(Enumeration) == 4) std::wstring ToLogString(Enumeration value)
{
    std::array<BYTE, 4> bytes;
    std::memcpy(bytes.data(), &value, sizeof value);
    return ToLogString(bytes);
}

// "<null>" in place of a null text.
inline const wchar_t* TextOrNull(const wchar_t* text)
{
    return text ? text : L"<null>";
}

namespace Detail
{
// What the formatter takes for an argument: std::wstring and CComBSTR as their characters.
template <class T> decltype(auto) FormatArgument(const T& value)
{
    if constexpr (std::is_same_v<T, std::wstring> || std::is_same_v<T, std::string>)
        return value.c_str();
    else if constexpr (std::is_class_v<T>)
        return static_cast<const wchar_t*>(value);
    else
        return value;
}
} // namespace Detail

template <class... Arguments> std::wstring FormatString(const wchar_t* format, const Arguments&... arguments)
{
    return FormatText(format, Detail::FormatArgument(arguments)...);
}

// ------------------------------------------------------------------------------------------------------- log sites
// Where a log line comes from, as the log shows it: the place of a call, unless it was passed on by who asked for the
// work, or names another class.
class Location
{
public:
    static constexpr Location current(const std::source_location& place = std::source_location::current()) noexcept
    {
        return place;
    }
    constexpr Location(const std::source_location& place) noexcept : m_place(place) {}

    // The same method of another class: that of a table's row, or in a shared base Of(typeid(*this)), the object's own.
    constexpr Location Of(const wchar_t* className) const noexcept
    {
        Location named = *this;
        named.m_class = className;
        return named;
    }
    constexpr Location Of(const std::type_info& type) const noexcept
    {
        Location named = *this;
        named.m_type = &type;
        return named;
    }

    const wchar_t* GetCategory() const;
    std::wstring GetFile() const;     // "GraphBuilders\KMTTranscoderDirectShowDefault"
    std::wstring GetFunction() const; // class, two colons, method
    LONG GetLine() const { return static_cast<LONG>(m_place.line()); }

private:
    std::wstring GetFunctionInTree() const;

    std::source_location m_place;
    const wchar_t* m_class = nullptr;
    const std::type_info* m_type = nullptr;
};

void Log(Severity severity, const Location& location, const wchar_t* message) noexcept;

template <class MakeMessage>
void LogSite(Severity severity, const Location& location, MakeMessage&& makeMessage) noexcept
{
    try
    {
        Log(severity, location, std::forward<MakeMessage>(makeMessage)().c_str());
    }
    catch (...)
    {
    }
}

// KM_LOG(Info, L"Graph: %s", text); the arguments are evaluated only when somebody listens. This and the checks below
// have a second form that ends in _AT and logs at a location that was passed on.
#define KM_LOG(severity, ...) KM_LOG_AT(KMRuntimeLogger::Location::current(), severity, __VA_ARGS__)
#define KM_LOG_AT(location, severity, ...)                                                                             \
    (KMRuntimeLogger::IsLoggerAvailable()                                                                              \
         ? KMRuntimeLogger::LogSite(KMRuntimeLogger::Severity::severity, location,                                     \
                                    [&] { return KMRuntimeLogger::FormatString(__VA_ARGS__); })                        \
         : void())

void LogFailedCall(HRESULT hr, const wchar_t* kind, const wchar_t* text, const Location& location) noexcept;
void LogFailedCheck(const wchar_t* before, const wchar_t* text, const wchar_t* after,
                    const Location& location) noexcept;

// The result as it came, with a line "ERROR: hr=…, from call …" when it is a failure. For a quoted text that differs
// from the source; else use KM_CALL.
inline HRESULT CheckCall(HRESULT hr, const wchar_t* text, const Location& location = Location::current()) noexcept
{
    if (FAILED(hr))
        LogFailedCall(hr, L"call", text, location);
    return hr;
}
inline HRESULT CheckExpression(HRESULT hr, const wchar_t* text, const Location& location = Location::current()) noexcept
{
    if (FAILED(hr))
        LogFailedCall(hr, L"expression", text, location);
    return hr;
}

// An output pointer is null from the start, whatever the method does next.
template <class T> void ClearOutput(T* out)
{
    if constexpr (std::is_pointer_v<T>)
        *out = nullptr;
}

// The value of a call or expression, logged with its source text when it is a failure:
//     HRESULT hr = KM_CALL(pGraph->AddFilter(pFilter, name));
#define KM_CALL(...) KMRuntimeLogger::CheckCall((__VA_ARGS__), L"" #__VA_ARGS__)
#define KM_CALL_AT(location, ...) KMRuntimeLogger::CheckCall((__VA_ARGS__), L"" #__VA_ARGS__, location)
#define KM_EXPRESSION(...) KMRuntimeLogger::CheckExpression((__VA_ARGS__), L"" #__VA_ARGS__)

// The same, and the method ends with the failure.
#define KM_CHECK_CALL(...) KM_TRY(KMRuntimeLogger::CheckCall((__VA_ARGS__), L"" #__VA_ARGS__))
#define KM_CHECK_CALL_AT(location, ...) KM_TRY(KMRuntimeLogger::CheckCall((__VA_ARGS__), L"" #__VA_ARGS__, location))

// What the three checks below share.
#define KM_REFUSE_UNLESS(location, holds, result, before, text, after)                                                 \
    do                                                                                                                 \
    {                                                                                                                  \
        if (!(holds))                                                                                                  \
        {                                                                                                              \
            KMRuntimeLogger::LogFailedCheck(before, text, after, location);                                            \
            return result;                                                                                             \
        }                                                                                                              \
    } while (false)

// "ERROR: pointer pGraph is null", E_POINTER.
#define KM_CHECK_POINTER(pointer)                                                                                      \
    KM_REFUSE_UNLESS(KMRuntimeLogger::Location::current(), pointer, E_POINTER, L"pointer ", L"" #pointer, L" is null")
#define KM_CHECK_POINTER_AT(location, pointer)                                                                         \
    KM_REFUSE_UNLESS(location, pointer, E_POINTER, L"pointer ", L"" #pointer, L" is null")

// "ERROR: retval pointer ppNewPin is null", E_POINTER; an output that is itself a pointer is cleared.
#define KM_CHECK_RETVAL(out)                                                                                           \
    do                                                                                                                 \
    {                                                                                                                  \
        KM_REFUSE_UNLESS(KMRuntimeLogger::Location::current(), out, E_POINTER, L"retval pointer ", L"" #out,           \
                         L" is null");                                                                                 \
        KMRuntimeLogger::ClearOutput(out);                                                                             \
    } while (false)

// "ERROR: listPins.size() > 0 is false" and the given result.
#define KM_CHECK_CONDITION(condition, result)                                                                          \
    KM_REFUSE_UNLESS(KMRuntimeLogger::Location::current(), condition, result, L"", L"" #condition, L" is false")
#define KM_CHECK_CONDITION_AT(location, condition, result)                                                             \
    KM_REFUSE_UNLESS(location, condition, result, L"", L"" #condition, L" is false")

// For methods that don't log: an output pointer is checked and cleared, a failing call ends the method.
#define KM_OUT(out)                                                                                                    \
    do                                                                                                                 \
    {                                                                                                                  \
        if (!(out))                                                                                                    \
            return E_POINTER;                                                                                          \
        KMRuntimeLogger::ClearOutput(out);                                                                             \
    } while (false)
#define KM_TRY(...)                                                                                                    \
    do                                                                                                                 \
    {                                                                                                                  \
        if (const HRESULT hrTried = (__VA_ARGS__); FAILED(hrTried))                                                    \
            return hrTried;                                                                                            \
    } while (false)

// ---------------------------------------------------------------------------------------------------------- scopes
#define KM_JOIN_(a, b) a##b
#define KM_JOIN(a, b) KM_JOIN_(a, b)

// Logs the message, and at the end of the scope the message with the elapsed seconds. Texts given to scopes outlive
// them.
class CRuntimeLoggerScope
{
public:
    explicit CRuntimeLoggerScope(Severity severity = Severity::Trace, const wchar_t* message = L"",
                                 const Location& location = Location::current()) noexcept;
    explicit CRuntimeLoggerScope(const Location& location) noexcept
        : CRuntimeLoggerScope(Severity::Trace, L"", location)
    {
    }
    ~CRuntimeLoggerScope();
    CRuntimeLoggerScope(const CRuntimeLoggerScope&) = delete;
    CRuntimeLoggerScope& operator=(const CRuntimeLoggerScope&) = delete;

private:
    Severity m_severity;
    const wchar_t* m_message;
    Location m_location;
    LONGLONG m_start = 0;
};

// Logs a result that became a failure between here and the end of the scope.
class CRuntimeLoggerHResultScope
{
public:
    explicit CRuntimeLoggerHResultScope(const HRESULT* phr, const wchar_t* expression = L"",
                                        Severity severity = Severity::Error,
                                        const Location& location = Location::current()) noexcept;
    ~CRuntimeLoggerHResultScope();
    CRuntimeLoggerHResultScope(const CRuntimeLoggerHResultScope&) = delete;
    CRuntimeLoggerHResultScope& operator=(const CRuntimeLoggerHResultScope&) = delete;

private:
    const HRESULT* m_phr;
    const wchar_t* m_expression;
    Severity m_severity;
    Location m_location;
    bool m_failedBefore;
};

// KM_TRACE_SCOPE(); or with a message: KM_TRACE_SCOPE(KMRuntimeLogger::Severity::Info, L"message"); or at a location.
#define KM_TRACE_SCOPE(...)                                                                                            \
    const KMRuntimeLogger::CRuntimeLoggerScope KM_JOIN(traceScope, __LINE__)                                           \
    {                                                                                                                  \
        __VA_ARGS__                                                                                                    \
    }
// KM_HRESULT_SCOPE(&hr); or with a name: KM_HRESULT_SCOPE(&hr, L"name");
#define KM_HRESULT_SCOPE(...)                                                                                          \
    const KMRuntimeLogger::CRuntimeLoggerHResultScope KM_JOIN(hresultScope, __LINE__)                                  \
    {                                                                                                                  \
        __VA_ARGS__                                                                                                    \
    }

// The statistics of one profiled place.
class CRuntimeLoggerProfile
{
public:
    CRuntimeLoggerProfile(const wchar_t* name, const Location& location); // null name: the function
    ~CRuntimeLoggerProfile();
    CRuntimeLoggerProfile(const CRuntimeLoggerProfile&) = delete;
    CRuntimeLoggerProfile& operator=(const CRuntimeLoggerProfile&) = delete;

    void Add(LONGLONG ticks) noexcept;
    void Dump(IKMRuntimeLoggerAPI& logger) const;

private:
    std::wstring m_file, m_function, m_name;
    LONG m_line;
    std::atomic<uint64_t> m_calls{0};
    std::atomic<LONGLONG> m_total{0}, m_longest{0};
};

class IKMRuntimeLoggerProfilesCollector
{
public:
    virtual void Register(CRuntimeLoggerProfile* profile) = 0;
    virtual void Unregister(CRuntimeLoggerProfile* profile) = 0;
    virtual void OnProfileScopeExit() = 0;
    virtual void DumpProfiles() = 0;
    virtual ~IKMRuntimeLoggerProfilesCollector() = default;
};
IKMRuntimeLoggerProfilesCollector* GetProfilesCollector() noexcept; // null without a logger
LONGLONG QueryCounter() noexcept;

// The statistics of a place, made at its first call; a place first reached without a logger is never profiled.
using ProfileSlot = std::atomic<CRuntimeLoggerProfile*>;
class CRuntimeLoggerProfileScope
{
public:
    explicit CRuntimeLoggerProfileScope(ProfileSlot& slot, const wchar_t* name = nullptr,
                                        const Location& location = Location::current()) noexcept;
    ~CRuntimeLoggerProfileScope();
    CRuntimeLoggerProfileScope(const CRuntimeLoggerProfileScope&) = delete;
    CRuntimeLoggerProfileScope& operator=(const CRuntimeLoggerProfileScope&) = delete;

private:
    CRuntimeLoggerProfile* m_profile; // null: not profiled
    LONGLONG m_start = 0;
};

// KM_PROFILE_SCOPE(); or with a name: KM_PROFILE_SCOPE(L"Opening Source Stream");
#define KM_PROFILE_SCOPE(...)                                                                                          \
    static KMRuntimeLogger::ProfileSlot KM_JOIN(profileSlot, __LINE__);                                                \
    const KMRuntimeLogger::CRuntimeLoggerProfileScope KM_JOIN(profileScope, __LINE__)                                  \
    {                                                                                                                  \
        KM_JOIN(profileSlot, __LINE__) __VA_OPT__(, ) __VA_ARGS__                                                      \
    }

// The facts about this process and its system, as Info lines of the category. For clients: the engine calls it nowhere.
void LogProcessEnvironment(const wchar_t* category) noexcept;
} // namespace KMRuntimeLogger

// ---------------------------------------------------------------------------------------------------- descriptions
struct GUIDLess
{
    bool operator()(const GUID& a, const GUID& b) const { return a < b; }
};

void LogMissingDescription(const std::wstring& typeName, const std::wstring& key) noexcept;

// Names of keys: "key (name)", or the key alone and a line in the log when it has no name.
template <class Key, class Less> class CDescriptions
{
public:
    explicit CDescriptions(std::wstring typeName = L"<UnknownType>", bool lookup = true)
        : m_typeName(std::move(typeName)), m_lookup(lookup)
    {
    }
    virtual ~CDescriptions() = default;
    CDescriptions(const CDescriptions&) = delete;
    CDescriptions& operator=(const CDescriptions&) = delete;

    virtual std::wstring FormatKey(const Key& key) const { return KMRuntimeLogger::ToLogString(key); }

    void Insert(const Key& key, const wchar_t* name)
    {
        if (name)
            m_names.insert_or_assign(key, name);
    }
    std::wstring GetDescription(const Key& key) const
    {
        std::wstring text = FormatKey(key);
        if (!m_lookup)
            return text;
        if (const auto found = m_names.find(key); found != m_names.end())
            return text + L" (" + found->second + L")";
        LogMissingDescription(m_typeName, text);
        return text;
    }

private:
    std::map<Key, std::wstring, Less> m_names;
    std::wstring m_typeName;
    bool m_lookup;
};
const CDescriptions<LONG, std::less<LONG>>& CDShowEventDescriptions(); // for clients, as the next
const CDescriptions<LONG, std::less<LONG>>& CHresultEventDescriptions();
