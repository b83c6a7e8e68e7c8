// Code pages and numbers in texts.
#include "ThreadLocale.h"

#include <windows.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cwctype>
#include <iconv.h>
#include <stdlib.h>
#include <wchar.h>

namespace
{
// Stands for whatever can't be read or written as a character, in both directions. A wchar_t has
// 32 bits here and holds a whole character, so no surrogate pairs are made or joined.
constexpr wchar_t Replacement = 0xFFFD;

// Unicode ends at 0x10FFFF, and the surrogates 0xD800 to 0xDFFF are no characters of their own.
bool IsCharacter(uint32_t value)
{
    return value < 0x110000 && (value < 0xD800 || value > 0xDFFF);
}

// Takes one character from the front of the text; a byte that begins none gives the replacement character.
wchar_t TakeUtf8(std::string_view* text)
{
    // The bytes are compared as unsigned: a plain char may be negative from 0x80 on, and the range
    // tests below would fail.
    const auto byte = [text](size_t index) { return static_cast<uint8_t>((*text)[index]); };
    // The text must not be empty; the callers loop only while something is left.
    const uint8_t first = byte(0);
    // How many bytes follow the first. 0xC0 and 0xC1 could begin only overlong forms of ASCII,
    // 0xF5 and above lead beyond Unicode, and 0x80 to 0xBF belong inside a character; all of them
    // give -1.
    const int more = first < 0x80                    ? 0
                     : first >= 0xC2 && first < 0xE0 ? 1
                     : (first & 0xF0) == 0xE0        ? 2
                     : first >= 0xF0 && first < 0xF5 ? 3
                                                     : -1;
    // The mask leaves the payload of the lead byte: 0x1F, 0x0F or 0x07 for one, two or three more
    // bytes. E2 82 AC gives 2, then 0x82, then 0x20AC.
    uint32_t value = more <= 0 ? first : first & (0x3F >> more);
    size_t used = 1;
    // Stops at the first byte that doesn't continue the character and leaves it for the next call,
    // so a cut sequence doesn't swallow the character behind it.
    for (; static_cast<int>(used) <= more && used < text->size() && (byte(used) & 0xC0) == 0x80; ++used)
        value = value << 6 | (byte(used) & 0x3F);
    // False for -1 as well, because one byte is used by then.
    const bool whole = static_cast<int>(used) == more + 1;
    // Two-byte forms need no test here, as their overlong leads are refused above. E0 80 80 would
    // be a second spelling of null.
    const bool overlong = (more == 2 && value < 0x800) || (more == 3 && value < 0x10000);
    // At least one byte goes, so the loops of the callers come to an end.
    text->remove_prefix(used);
    return whole && !overlong && IsCharacter(value) ? static_cast<wchar_t>(value) : Replacement;
}

// Writes one to four bytes without a terminating null and returns their number; out must have room
// for four.
size_t PutUtf8(wchar_t character, char* out)
{
    const uint32_t value =
        IsCharacter(static_cast<uint32_t>(character)) ? static_cast<uint32_t>(character) : Replacement;
    if (value < 0x80)
    {
        out[0] = static_cast<char>(value);
        return 1;
    }
    // The bytes after the lead. 0x20AC has two: the lead is 0xE0 | 2, then come 0x82 and 0xAC.
    const size_t more = value < 0x800 ? 1 : value < 0x10000 ? 2 : 3;
    constexpr uint8_t leads[] = {0, 0xC0, 0xE0, 0xF0};
    out[0] = static_cast<char>(leads[more] | value >> (6 * more));
    for (size_t i = 1; i <= more; ++i)
        out[i] = static_cast<char>(0x80 | (value >> (6 * (more - i)) & 0x3F));
    return more + 1;
}

// Conversion between a code page other than UTF-8 and wide text, character by character.
class Converter
{
public:
    // iconv_open takes the target first. It reports failure as -1 and not as null, which is what
    // IsOpen tests.
    Converter(const char* to, const char* from) : m_handle(iconv_open(to, from)) {}
    ~Converter()
    {
        if (IsOpen())
            iconv_close(m_handle);
    }
    // A copy would close the same handle a second time.
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;
    bool IsOpen() const { return m_handle != reinterpret_cast<iconv_t>(-1); }

    // The output for one character at the front of the input, which is taken away; false: there was none.
    bool Take(const char** input, size_t* left, char* out, size_t* outSize)
    {
        // Offers one byte, then two, and so on, until iconv accepts them as a character. Any error
        // but an incomplete character ends the search.
        for (size_t size = 1; size <= *left && size <= 8; ++size)
        {
            char* from = const_cast<char*>(*input);
            size_t fromLeft = size;
            char* to = out;
            // outSize is the room in bytes when the call begins and the number of bytes written
            // when it succeeds.
            size_t toLeft = *outSize;
            // Puts the converter into its initial state, so that nothing of a failed shorter try
            // or an earlier character gets into this one.
            iconv(m_handle, nullptr, nullptr, nullptr, nullptr);
            const size_t result = iconv(m_handle, &from, &fromLeft, &to, &toLeft);
            if (result == static_cast<size_t>(-1) && errno == EINVAL)
                continue; // the character isn't complete
            if (result == static_cast<size_t>(-1))
                break;
            iconv(m_handle, nullptr, nullptr, &to, &toLeft); // Hebrew letters wait for the signs that may follow
            *input += size;
            *left -= size;
            *outSize -= toLeft;
            return true;
        }
        // Input and sizes are untouched here; the caller decides what to skip and what to write
        // instead.
        return false;
    }

private:
    iconv_t m_handle;
};

// The default pages of the process and the thread count as UTF-8, so they are converted by the
// functions above and not by iconv.
bool IsUtf8(UINT codePage)
{
    return codePage == CP_ACP || codePage == CP_THREAD_ACP || codePage == CP_UTF8;
}

// The name under which iconv is asked for a code page, such as CP1252 for 1252. An empty name
// means that the page isn't supported, and both conversions then fail with
// ERROR_INVALID_PARAMETER.
std::string CodePageName(UINT codePage)
{
    switch (codePage)
    {
    case 20866:
        return "KOI8-R";
    case 28592:
        return "ISO-8859-2";
    case 51932:
        return "EUC-JP";
    case 54936:
        return "GB18030";
    case 866:
    case 874:
    case 932:
    case 936:
    case 949:
    case 950:
        return "CP" + std::to_string(codePage);
    default:
        return codePage >= 1250 && codePage <= 1257 ? "CP" + std::to_string(codePage) : std::string();
    }
}

// Gathers output characters of one or more units; a bounded buffer never takes a part of one.
template <class Unit> class Output
{
public:
    // A size of 0 means that the caller only asks for the length: nothing is stored, and the
    // buffer may be null.
    Output(Unit* buffer, int size) : m_buffer(buffer), m_size(size > 0 ? static_cast<size_t>(size) : 0) {}
    void Put(const Unit* units, size_t count)
    {
        // Once full, it stays full, or a shorter character could land behind a gap. With room for
        // 3 and characters of 2 units, the second one needs 4 and closes the buffer.
        m_full = m_full || (m_size > 0 && m_count + count > m_size);
        if (m_size > 0 && !m_full)
            std::copy_n(units, count, m_buffer + m_count);
        m_count += count;
    }
    // The number of units put, or 0 with the last error set. What had fitted before stays in the
    // buffer.
    int Result() const
    {
        if (m_full || m_count > INT_MAX)
        {
            SetLastError(ERROR_INSUFFICIENT_BUFFER);
            return 0;
        }
        return static_cast<int>(m_count);
    }

private:
    Unit* m_buffer;
    size_t m_size;
    size_t m_count = 0;
    bool m_full = false;
};

// A length of -1 means that the text ends with a null; 0 and other negative lengths are refused.
// The output may be null only together with a size of 0.
template <class Source, class Target>
bool CheckConversion(const Source* text, int length, const Target* out, int outLength)
{
    if (text && length != 0 && length >= -1 && outLength >= 0 && (out || outLength == 0))
        return true;
    SetLastError(ERROR_INVALID_PARAMETER);
    return false;
}
} // namespace

std::wstring WideFromUtf8(std::string_view text)
{
    std::wstring out;
    // Enough for all of it, because each character takes at least one byte.
    out.reserve(text.size());
    while (!text.empty())
        out += TakeUtf8(&text);
    return out;
}

std::string Utf8FromWide(std::wstring_view text)
{
    std::string out;
    out.reserve(text.size());
    for (const wchar_t character : text)
    {
        char bytes[4];
        // The order of evaluation doesn't matter: append reads the bytes after PutUtf8 has filled
        // them.
        out.append(bytes, PutUtf8(character, bytes));
    }
    return out;
}

int MultiByteToWideChar(UINT codePage, DWORD flags, const char* text, int length, wchar_t* out, int outLength)
{
    if (!CheckConversion(text, length, out, outLength))
        return 0;
    // With length -1 the null is converted and counted, too; with a given length the output gets
    // no null of its own.
    std::string_view rest(text, length < 0 ? strlen(text) + 1 : static_cast<size_t>(length));
    Output output(out, outLength);
    if (IsUtf8(codePage))
    {
        while (!rest.empty())
        {
            const wchar_t character = TakeUtf8(&rest);
            output.Put(&character, 1);
        }
        return output.Result();
    }
    Converter converter("WCHAR_T", CodePageName(codePage).c_str());
    // The name is tested as well as the handle, since iconv_open may accept an empty name.
    if (CodePageName(codePage).empty() || !converter.IsOpen())
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const char* input = rest.data();
    size_t left = rest.size();
    while (left > 0)
    {
        wchar_t characters[4] = {Replacement};
        // iconv counts bytes, so the size is divided by that of wchar_t further down.
        size_t size = sizeof(characters);
        if (!converter.Take(&input, &left, reinterpret_cast<char*>(characters), &size))
        {
            // One byte that begins no character is skipped and replaced, and reading goes on with
            // the next.
            size = sizeof(wchar_t);
            characters[0] = Replacement;
            ++input;
            --left;
        }
        output.Put(characters, size / sizeof(wchar_t));
    }
    return output.Result();
}

int WideCharToMultiByte(UINT codePage, DWORD flags, const wchar_t* text, int length, char* out, int outLength,
                        const char* defaultChar, BOOL* usedDefault)
{
    // Set before any check, so the caller finds a value even when the call fails.
    if (usedDefault)
        *usedDefault = FALSE;
    if (!CheckConversion(text, length, out, outLength))
        return 0;
    const std::wstring_view whole(text, length < 0 ? wcslen(text) + 1 : static_cast<size_t>(length));
    Output output(out, outLength);
    if (IsUtf8(codePage))
    {
        for (const wchar_t character : whole)
        {
            char bytes[4];
            output.Put(bytes, PutUtf8(character, bytes));
        }
        return output.Result();
    }
    Converter converter(CodePageName(codePage).c_str(), "WCHAR_T");
    if (CodePageName(codePage).empty() || !converter.IsOpen())
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    // A reference, because iconv reads the bytes of the character in place.
    for (const wchar_t& character : whole)
    {
        const char* input = reinterpret_cast<const char*>(&character);
        size_t left = sizeof(character);
        char bytes[8];
        size_t size = sizeof(bytes);
        if (converter.Take(&input, &left, bytes, &size))
            output.Put(bytes, size);
        else
        {
            // Put as one piece, so a default of several bytes is stored whole or not at all.
            const char* instead = defaultChar ? defaultChar : "?";
            output.Put(instead, strlen(instead));
            if (usedDefault)
                *usedDefault = TRUE;
        }
    }
    return output.Result();
}

// Gives -1, 0 or 1. Both texts end together when *a is null after equal letters, and the result is
// 0 then.
int _wcsnicmp(const wchar_t* a, const wchar_t* b, size_t count)
{
    // Only the letters of ASCII have another case in the C locale.
    const auto lower = [](wchar_t c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
    for (; count > 0; ++a, ++b, --count)
        if (lower(*a) != lower(*b) || !*a)
            return lower(*a) < lower(*b) ? -1 : lower(*a) > lower(*b);
    return 0;
}

int _wcsicmp(const wchar_t* a, const wchar_t* b)
{
    // The null at the end of a text stops the comparison long before this count.
    return _wcsnicmp(a, b, SIZE_MAX);
}

// The caller releases the copy with free.
wchar_t* _wcsdup(const wchar_t* text)
{
    return text ? wcsdup(text) : nullptr;
}

int _itow_s(int value, wchar_t* buffer, size_t size, int radix)
{
    if (!buffer || size == 0 || radix < 2 || radix > 36)
        return EINVAL;
    // Room for the 32 digits of radix 2. In radix 16, -1 is written as ffffffff.
    char digits[40];
    // A sign is written for decimal numbers only.
    const auto end = radix == 10 ? std::to_chars(digits, std::end(digits), value)
                                 : std::to_chars(digits, std::end(digits), static_cast<unsigned>(value), radix);
    const size_t length = static_cast<size_t>(end.ptr - digits);
    // If the digits don't fit, the caller gets an empty text and not a part of the number.
    buffer[0] = 0;
    // Equal is too long already, as the null needs a place: -12 takes a size of 4.
    if (length >= size)
        return ERANGE;
    std::copy_n(digits, length, buffer);
    buffer[length] = 0;
    return 0;
}

// If there is no number, end is set to the start of the text and the value is 0.
int64_t WideToInt64(const wchar_t* text, const wchar_t** end, int radix)
{
    wchar_t* stop = nullptr;
    const int64_t value = wcstoll(text, &stop, radix);
    if (end)
        *end = stop;
    return value;
}

double WideToDouble(const wchar_t* text, const wchar_t** end)
{
    wchar_t* stop = nullptr;
    // The thread's locale may want a comma in numbers, so the plain one is given explicitly.
    const double value = wcstod_l(text, &stop, GetPlainLocale());
    if (end)
        *end = stop;
    return value;
}

std::wstring DoubleToWide(double value)
{
    char digits[40];
    // to_chars knows no locale and writes the shortest digits that read back as the same value:
    // 0.1 stays 0.1.
    const auto end = std::to_chars(digits, std::end(digits), value);
    return {digits, end.ptr};
}
