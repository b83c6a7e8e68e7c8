// A text in up to three forms (wide, in a code page, BSTR), and the splitter of lists.
#pragma once

#include <oleauto.h>

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

// How components hand back a text.
class IKMStringReceiver
{
public:
    virtual ~IKMStringReceiver() = default;
    virtual void SetString(const wchar_t* text) = 0;
};

// Forms that are missing are made when they are asked for, also by several threads at once; everything else is for one
// thread at a time. The holder owns all three. 65001 is UTF-8, 0 the system's code page.
template <UINT CodePage> class CStringManager : public IKMStringReceiver
{
public:
    CStringManager() = default;
    CStringManager(const wchar_t* text);
    CStringManager(const std::wstring& text) : CStringManager(text.c_str()) {}
    explicit CStringManager(const char* text);
    CStringManager(const CStringManager& other);
    CStringManager(CStringManager&& other) noexcept;
    ~CStringManager() override { Clear(); }
    CStringManager& operator=(const CStringManager& other);

    void SetString(const wchar_t* text) override;
    void AssignGuid(REFGUID guid); // braces, upper case
    void Format(const wchar_t* format, ...);
    void Clear();

    const wchar_t* GetWideString() const; // never null
    const char* GetNarrowString() const;  // never null
    BSTR ToBSTR() const;                  // stays the holder's
    ULONG GetLength() const;

    CStringManager Left(ULONG count) const;
    CStringManager Right(ULONG count) const;
    CStringManager Mid(ULONG start, ULONG count) const; // empty when it would go past the end
    CStringManager operator+(const CStringManager& other) const;

private:
    static CStringManager FromText(std::wstring_view text);

    mutable std::atomic<wchar_t*> m_wide{nullptr};
    mutable std::atomic<char*> m_narrow{nullptr};
    mutable std::atomic<BSTR> m_bstr{nullptr};
};
extern template class CStringManager<65001>;
extern template class CStringManager<0>;

// E_POINTER for a null out; a null text gives a null BSTR.
HRESULT CopyStringToBSTR(BSTR* out, const wchar_t* text);

// Splits at every character of the set: "a,,b," has the pieces "a", "", "b" and "", an empty text one empty piece.
class CStringTokenizer
{
public:
    CStringTokenizer() = default;
    CStringTokenizer(const wchar_t* text, const wchar_t* delimiters) { Tokenize(text, delimiters); }
    void Tokenize(const wchar_t* text, const wchar_t* delimiters); // a null text changes nothing
    size_t GetCount() const { return m_pieces.size(); }
    const std::wstring& operator[](size_t index) const { return m_pieces[index]; }
    auto begin() const { return m_pieces.begin(); }
    auto end() const { return m_pieces.end(); }

private:
    std::vector<std::wstring> m_pieces;
};
