// The formatter behind every text. The native functions read these formats differently, so a format is taken apart
// here; only a single number is handed to them.
#include "ThreadLocale.h"

#include <windows.h>

#include <cstdio>

namespace
{
enum class Size
{
    Default,
    Narrow, // h
    Wide,   // l, w
    Long64, // ll, I64
};

// A negative width or precision has the meaning that printf gives to it in * arguments, so both
// can be handed on as they are.
struct Conversion
{
    std::string flags;
    int width = 0;      // negative: left-aligned
    int precision = -1; // -1: none
    Size size = Size::Default;
};

// The first snprintf() measures, the second writes. The %05d of a caller arrives with flags 0,
// width 5 and precision -1 and becomes %0*.*lld, which turns 42 into 00042.
template <class Number> std::string FormatNumber(const Conversion& conversion, const char* type, Number value)
{
    const std::string format = "%" + conversion.flags + "*.*" + type;
    const CPlainLocale locale;
    const int length = snprintf(nullptr, 0, format.c_str(), conversion.width, conversion.precision, value);
    std::string text(static_cast<size_t>(length < 0 ? 0 : length), 0);
    // The extra byte is for the terminator, which falls on the one the string keeps anyway.
    snprintf(text.data(), text.size() + 1, format.c_str(), conversion.width, conversion.precision, value);
    return text;
}

// The list comes by pointer, so that the argument read here is also used up for Format(). Without
// that the next conversion would read the wrong one.
template <class Char> std::basic_string<Char> TakeText(va_list* arguments, bool wide, int precision)
{
    const auto bounded = [precision](const auto* text) {
        using Source = std::remove_cvref_t<decltype(*text)>;
        size_t length = 0;
        // The precision is tested before the character, so a text without terminator can be
        // printed if the precision covers no more than its length.
        while ((precision < 0 || length < static_cast<size_t>(precision)) && text[length])
            ++length;
        return std::basic_string_view<Source>(text, length);
    };
    if (wide)
    {
        const wchar_t* text = va_arg(*arguments, const wchar_t*);
        const std::wstring_view view = bounded(text ? text : L"(null)");
        if constexpr (std::is_same_v<Char, wchar_t>)
            return std::wstring(view);
        else
            return Utf8FromWide(view);
    }
    const char* text = va_arg(*arguments, const char*);
    const std::string_view view = bounded(text ? text : "(null)");
    if constexpr (std::is_same_v<Char, wchar_t>)
        return WideFromUtf8(view);
    else
        return std::string(view);
}

template <class Char> std::basic_string<Char> Format(const Char* format, va_list original, bool floatingPoint = true)
{
    constexpr bool isWide = std::is_same_v<Char, wchar_t>;
    va_list arguments;
    // Reading goes through a copy, so the caller's own list stays where it was.
    va_copy(arguments, original);
    std::basic_string<Char> out;
    const auto appendPadded = [&out](const std::basic_string<Char>& text, int width) {
        // The sign picks the side: for abc, 6 puts three spaces in front and -6 puts them behind.
        // A text longer than the width isn't cut.
        const size_t wanted = static_cast<size_t>(width < 0 ? -width : width);
        const size_t fill = wanted > text.size() ? wanted - text.size() : 0;
        out.append(width < 0 ? 0 : fill, ' ').append(text).append(width < 0 ? fill : 0, ' ');
    };
    // Reads a number from the format, or from the next argument for *. With no digits it gives the
    // fallback, so a lone point means precision 0.
    const auto takeNumber = [&](int otherwise) {
        if (*format == '*')
        {
            ++format;
            return va_arg(arguments, int);
        }
        int number = otherwise;
        while (*format >= '0' && *format <= '9')
            number = (number < 0 ? 0 : number) * 10 + static_cast<int>(*format++ - '0');
        return number;
    };

    while (*format)
    {
        if (*format != '%')
        {
            out += *format++;
            continue;
        }
        ++format;
        Conversion conversion;
        while (*format == '-' || *format == '+' || *format == ' ' || *format == '#' || *format == '0')
            conversion.flags += static_cast<char>(*format++);
        conversion.width = takeNumber(0);
        if (conversion.flags.find('-') != std::string::npos && conversion.width > 0)
            conversion.width = -conversion.width;
        if (*format == '.')
        {
            ++format;
            conversion.precision = takeNumber(0);
        }
        // Prefixes are taken until none is left. A single l leaves numbers at 32 bits, as on
        // Windows, and matters for texts and characters; I32 is skipped.
        for (bool more = true; more;)
        {
            if (format[0] == 'I' && format[1] == '6' && format[2] == '4')
                conversion.size = Size::Long64, format += 3;
            else if (format[0] == 'I' && format[1] == '3' && format[2] == '2')
                format += 3;
            else if (format[0] == 'l' && format[1] == 'l')
                conversion.size = Size::Long64, format += 2;
            else if (format[0] == 'l' || format[0] == 'w')
                conversion.size = Size::Wide, ++format;
            else if (format[0] == 'h')
                conversion.size = Size::Narrow, ++format;
            else
                more = false;
        }

        std::string number;
        const Char type = *format;
        // A format that ends within a conversion, such as a last %5, gives nothing for it; the
        // loop is left here so that format isn't moved past its end.
        if (!type)
            break;
        ++format;
        switch (type)
        {
        case 's':
        case 'S': {
            // Without a prefix, s means the kind of the format itself and S the other one: in a
            // wide format s takes a wide text and S a narrow one. A prefix decides alone.
            const bool wide =
                conversion.size == Size::Default ? (type == 's') == isWide : conversion.size == Size::Wide;
            appendPadded(TakeText<Char>(&arguments, wide, conversion.precision), conversion.width);
            continue;
        }
        case 'c':
        case 'C': {
            const wchar_t character = static_cast<wchar_t>(va_arg(arguments, int));
            if constexpr (isWide)
                appendPadded(std::wstring(1, character), conversion.width);
            else if (type == 'C' || conversion.size == Size::Wide)
                appendPadded(Utf8FromWide({&character, 1}), conversion.width);
            else
                appendPadded(std::string(1, static_cast<char>(character)), conversion.width);
            continue;
        }
        case 'd':
        case 'i':
            // The argument must be read with the size it was passed in and is widened afterwards,
            // so one native format serves both.
            number = FormatNumber(conversion, "lld",
                                  conversion.size == Size::Long64 ? va_arg(arguments, long long)
                                                                  : static_cast<long long>(va_arg(arguments, int)));
            break;
        case 'u':
        case 'x':
        case 'X':
        case 'o': {
            const char native[] = {'l', 'l', static_cast<char>(type), 0};
            number = FormatNumber(conversion, native,
                                  conversion.size == Size::Long64
                                      ? va_arg(arguments, unsigned long long)
                                      : static_cast<unsigned long long>(va_arg(arguments, unsigned)));
            break;
        }
        case 'p':
            // Pointers come out as on 64-bit Windows, with 16 digits and no 0x: 0x1234 gives
            // 0000000000001234.
            conversion.precision = 16;
            number =
                FormatNumber(conversion, "llX",
                             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(va_arg(arguments, void*))));
            break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'a':
        case 'A':
            // Off for wvsprintfW(), where f is no conversion: the letter itself is put out and no
            // argument is read.
            if (floatingPoint)
            {
                const char native[] = {static_cast<char>(type), 0};
                number = FormatNumber(conversion, native, va_arg(arguments, double));
                break;
            }
            [[fallthrough]];
        default: // "%%" and what is no conversion: the character itself
            out += type;
            continue;
        }
        out.append(number.begin(), number.end());
    }
    va_end(arguments);
    return out;
}

int CopyBounded(const std::wstring& text, wchar_t* buffer, size_t size)
{
    // Without this test size - 1 would wrap around at 0.
    if (!buffer || size == 0)
        return 0;
    // What doesn't fit is cut, and the result is the length that was kept: abcdef with size 4
    // gives abc and 3.
    const size_t length = text.copy(buffer, size - 1);
    buffer[length] = 0;
    return static_cast<int>(length);
}
} // namespace

std::wstring FormatTextV(const wchar_t* format, va_list arguments)
{
    return Format(format, arguments);
}

std::wstring FormatText(const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::wstring text = Format(format, arguments);
    va_end(arguments);
    return text;
}

std::string FormatNarrow(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::string text = Format(format, arguments);
    va_end(arguments);
    return text;
}

int FormatBufferV(wchar_t* buffer, size_t size, const wchar_t* format, va_list arguments)
{
    return CopyBounded(Format(format, arguments), buffer, size);
}

int FormatBuffer(wchar_t* buffer, size_t size, const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = FormatBufferV(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int wvsprintfW(wchar_t* buffer, const wchar_t* format, va_list arguments)
{
    // The caller gives no size, so the buffer must hold up to 1023 characters and the terminator,
    // unless the text is known to be shorter.
    constexpr size_t limit = 1024; // with the terminator
    return CopyBounded(Format(format, arguments, false), buffer, limit);
}
