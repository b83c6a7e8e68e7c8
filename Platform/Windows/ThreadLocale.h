// Other libraries read and write numbers and letters by the thread's locale, which belongs to the client.
#pragma once

#include <clocale>
#include <locale.h>
#include <utility>

// Numbers have a point, and only ASCII's letters have another case.
inline locale_t GetPlainLocale()
{
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

// While it lives, this thread has the plain locale. It stands around calls of libraries, and around nothing that may
// call the client, except through a CClientLocale.
class CPlainLocale
{
public:
    CPlainLocale() : m_before(uselocale(GetPlainLocale())), m_client(t_client)
    {
        if (!t_client)
            t_client = m_before;
    }
    ~CPlainLocale()
    {
        uselocale(m_before);
        t_client = m_client;
    }
    CPlainLocale(const CPlainLocale&) = delete;
    CPlainLocale& operator=(const CPlainLocale&) = delete;

private:
    friend class CClientLocale;
    static inline thread_local locale_t t_client = nullptr; // null outside
    const locale_t m_before, m_client;
};

// Where a library calls back: the locale that the thread had before.
class CClientLocale
{
public:
    CClientLocale() : m_client(std::exchange(CPlainLocale::t_client, nullptr)), m_before(uselocale(m_client)) {}
    ~CClientLocale()
    {
        uselocale(m_before);
        CPlainLocale::t_client = m_client;
    }
    CClientLocale(const CClientLocale&) = delete;
    CClientLocale& operator=(const CClientLocale&) = delete;

private:
    const locale_t m_client, m_before; // uselocale changes nothing when it is given null
};
