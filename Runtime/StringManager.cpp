/*
 * Holds one text in up to three forms and converts between them on demand. A getter returns its
 * form if it is present, else it makes one and hands it to Install, so threads that ask at once
 * get the same pointer. The wide form is the hub: the other two are made from it, and slices and
 * sums are cut from it. A new text goes through Clear, which frees the pointers given out before.
 */
#include "Runtime/StringManager.h"

#include <algorithm>
#include <cwchar>
#include <memory>
#include <new>

namespace
{
// A copy of the characters with a terminator; the caller owns it.
template <class Char> Char* Duplicate(std::basic_string_view<Char> text)
{
    // The view may lack a terminator, so there is room for one more. Clear frees with delete[],
    // which is why this must be new[].
    auto* const copy = new Char[text.size() + 1];
    std::copy(text.begin(), text.end(), copy);
    copy[text.size()] = 0;
    return copy;
}

// Puts a form in its place unless another thread was first; the loser's is freed.
template <class Form, class Free> Form Install(std::atomic<Form>& place, Form made, Free free)
{
    // The exchange works only while the place is null. When it fails, it writes the winner's
    // pointer into present, and the loser returns that.
    Form present = nullptr;
    if (place.compare_exchange_strong(present, made))
        return made;
    free(made);
    return present;
}
} // namespace

template <UINT CodePage>
CStringManager<CodePage>::CStringManager(const wchar_t* text)
    : m_wide(text ? Duplicate(std::wstring_view(text)) : nullptr)
{
}

template <UINT CodePage>
CStringManager<CodePage>::CStringManager(const char* text)
    : m_narrow(text ? Duplicate(std::string_view(text)) : nullptr)
{
}

// The copy gets a wide form only, made in the other holder first if that had just a narrow one. A
// holder without any form is copied as an empty text.
template <UINT CodePage>
CStringManager<CodePage>::CStringManager(const CStringManager& other) : CStringManager(other.GetWideString())
{
}

template <UINT CodePage>
CStringManager<CodePage>::CStringManager(CStringManager&& other) noexcept
    : m_wide(other.m_wide.exchange(nullptr)), m_narrow(other.m_narrow.exchange(nullptr)),
      m_bstr(other.m_bstr.exchange(nullptr))
{
}

template <UINT CodePage> CStringManager<CodePage>& CStringManager<CodePage>::operator=(const CStringManager& other)
{
    // Assigning a holder to itself keeps its forms, so pointers already given out stay good.
    if (this != &other)
        SetString(other.GetWideString());
    return *this;
}

template <UINT CodePage> void CStringManager<CodePage>::SetString(const wchar_t* text)
{
    wchar_t* const copy = text ? Duplicate(std::wstring_view(text)) : nullptr; // the text may be the holder's own
    // Narrow and BSTR must go too: their getters look at their own form first and would still
    // return the old text.
    Clear();
    m_wide = copy;
}

template <UINT CodePage> void CStringManager<CodePage>::AssignGuid(REFGUID guid)
{
    SetString(GuidToText(guid).c_str());
}

template <UINT CodePage> void CStringManager<CodePage>::Format(const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::wstring text = FormatTextV(format, arguments);
    va_end(arguments);
    // The text is complete before the old one is freed, so the arguments may point into this
    // holder.
    SetString(text.c_str());
}

template <UINT CodePage> void CStringManager<CodePage>::Clear()
{
    delete[] m_wide.exchange(nullptr);
    delete[] m_narrow.exchange(nullptr);
    SysFreeString(m_bstr.exchange(nullptr));
}

template <UINT CodePage> const wchar_t* CStringManager<CodePage>::GetWideString() const
{
    if (const wchar_t* const present = m_wide)
        return present;
    std::unique_ptr<wchar_t[]> made;
    if (const char* const narrow = m_narrow)
    {
        // With -1 the size counts the terminator: "abc" gives 4. A failed conversion gives 0,
        // raised to 1, and the zeroed buffer is then an empty text.
        const int size = std::max(MultiByteToWideChar(CodePage, 0, narrow, -1, nullptr, 0), 1);
        made = std::make_unique<wchar_t[]>(static_cast<size_t>(size));
        MultiByteToWideChar(CodePage, 0, narrow, -1, made.get(), size);
    }
    else
        made = std::make_unique<wchar_t[]>(1);
    return Install(m_wide, made.release(), [](wchar_t* text) { delete[] text; });
}

template <UINT CodePage> const char* CStringManager<CodePage>::GetNarrowString() const
{
    if (const char* const present = m_narrow)
        return present;
    // Goes through the wide form, which is made and kept as well if it was missing.
    const wchar_t* const wide = GetWideString();
    const int size = std::max(WideCharToMultiByte(CodePage, 0, wide, -1, nullptr, 0, nullptr, nullptr), 1);
    auto made = std::make_unique<char[]>(static_cast<size_t>(size));
    WideCharToMultiByte(CodePage, 0, wide, -1, made.get(), size, nullptr, nullptr);
    return Install(m_narrow, made.release(), [](char* text) { delete[] text; });
}

template <UINT CodePage> BSTR CStringManager<CodePage>::ToBSTR() const
{
    if (const BSTR present = m_bstr)
        return present;
    const BSTR made = SysAllocString(GetWideString());
    // The source is never null here, so a null result means that memory ran out.
    if (!made)
        throw std::bad_alloc();
    return Install(m_bstr, made, &SysFreeString);
}

template <UINT CodePage> ULONG CStringManager<CodePage>::GetLength() const
{
    return static_cast<ULONG>(std::wcslen(GetWideString()));
}

// Takes a view that needn't end in a terminator, which the public constructors can't. The holder
// is new, so there is nothing to free first.
template <UINT CodePage> CStringManager<CodePage> CStringManager<CodePage>::FromText(std::wstring_view text)
{
    CStringManager holder;
    holder.m_wide = Duplicate(text);
    return holder;
}

template <UINT CodePage> CStringManager<CodePage> CStringManager<CodePage>::Left(ULONG count) const
{
    return FromText(std::wstring_view(GetWideString()).substr(0, count));
}

template <UINT CodePage> CStringManager<CodePage> CStringManager<CodePage>::Right(ULONG count) const
{
    const std::wstring_view text = GetWideString();
    // The minimum keeps the subtraction from wrapping: of "abc", 2 gives "bc" and 5 the whole
    // text.
    return FromText(text.substr(text.size() - std::min<size_t>(count, text.size())));
}

template <UINT CodePage> CStringManager<CodePage> CStringManager<CodePage>::Mid(ULONG start, ULONG count) const
{
    const std::wstring_view text = GetWideString();
    // Compares with what is left instead of adding start and count, which could wrap. Of "abcd", 2
    // and 2 give "cd", 2 and 3 nothing.
    if (text.empty() || start > text.size() || count > text.size() - start)
        return {};
    return FromText(text.substr(start, count));
}

template <UINT CodePage> CStringManager<CodePage> CStringManager<CodePage>::operator+(const CStringManager& other) const
{
    return FromText(std::wstring(GetWideString()) + other.GetWideString());
}

// The members are defined in this file alone, so another code page needs a line here and its
// extern twin in the header.
template class CStringManager<65001>;
template class CStringManager<0>;

HRESULT CopyStringToBSTR(BSTR* out, const wchar_t* text)
{
    if (!out)
        return E_POINTER;
    *out = SysAllocString(text);
    return S_OK;
}

void CStringTokenizer::Tokenize(const wchar_t* text, const wchar_t* delimiters)
{
    if (!text)
        return;
    // Earlier pieces are dropped. Each delimiter opens one more piece, so there is always one more
    // than delimiters; without a set the whole text is one piece.
    m_pieces.assign(1, {});
    for (; *text; ++text)
        if (delimiters && std::wcschr(delimiters, *text))
            m_pieces.emplace_back();
        else
            m_pieces.back() += *text;
}
