// Members that report their value to the logger service: when they are made, whenever they change, and at the end.
#pragma once

#include "Runtime/KMRuntimeLogger.h"

namespace KMRuntimeLogger
{
// Description and reports; the value stands in the template below.
class CWatchedVariableBase
{
protected:
    CWatchedVariableBase(const wchar_t* name, Severity severity, const wchar_t* category, const void* owner,
                         const wchar_t* className)
        : m_severity(severity), m_category(category ? category : L""), m_name(name ? name : L""),
          m_className(className ? className : L""), m_owner(reinterpret_cast<intptr_t>(owner))
    {
    }
    void Report(const std::wstring& value, bool alive) const;

private:
    Severity m_severity;
    const wchar_t *m_category, *m_name, *m_className; // texts that outlive the variable
    LONGLONG m_owner;
};

// No lock of its own: the owner's lock covers assignments.
template <class T> class CRuntimeLoggerWatchedVariable : private CWatchedVariableBase
{
public:
    CRuntimeLoggerWatchedVariable(T value, const wchar_t* name, Severity severity, const wchar_t* category,
                                  const void* owner, const wchar_t* className)
        : CWatchedVariableBase(name, severity, category, owner, className), m_value(value)
    {
        ReportChange();
    }
    ~CRuntimeLoggerWatchedVariable() { Send(false); }
    CRuntimeLoggerWatchedVariable(const CRuntimeLoggerWatchedVariable&) = delete;
    CRuntimeLoggerWatchedVariable& operator=(const CRuntimeLoggerWatchedVariable&) = delete;

    operator const T&() const { return m_value; }
    const T& Get() const { return m_value; }
    CRuntimeLoggerWatchedVariable& operator=(const T& value)
    {
        if (!(m_value == value))
        {
            m_value = value;
            ReportChange();
        }
        return *this;
    }
    CRuntimeLoggerWatchedVariable& operator+=(const T& addend) requires(!std::is_same_v<T, bool> &&
                                                                        requires(T a, T b) { a + b; })
    {
        return *this = static_cast<T>(m_value + addend);
    }
    void ReportChange() const noexcept { Send(true); }

private:
    void Send(bool alive) const noexcept
    {
        if (!IsLoggerAvailable())
            return;
        try
        {
            Report(ToLogString(m_value), alive);
        }
        catch (...)
        {
        }
    }

    T m_value;
};

// Reports that an object lives, and that it is gone. A last member: CObjectLifetime m_lifetime{this, L"CMyClass"};
class CObjectLifetime : public CRuntimeLoggerWatchedVariable<LONG>
{
public:
    CObjectLifetime(const void* owner, const wchar_t* className, const wchar_t* category = L"KMTTranscoder",
                    Severity severity = Severity::Info)
        : CRuntimeLoggerWatchedVariable<LONG>(0, L"", severity, category, owner, className)
    {
    }
};
} // namespace KMRuntimeLogger
