#include "CodePages.h"

#include <windows.h>

#include <algorithm>
#include <memory>
#include <uchardet.h>

namespace Media
{
namespace
{
enum class Letters
{
    Foreign,
    CentralEuropean, // most of these and the next ones are those of ASCII
    Turkish
};
// By the names that the library gives. Where desktop systems had a kind of a standard with more letters, it is that
// one.
constexpr struct CodePage
{
    std::string_view name;
    UINT number;
    Letters letters = Letters::Foreign;
} CodePages[] = {
    {"WINDOWS-1250", 1250, Letters::CentralEuropean},
    {"ISO-8859-2", 28592, Letters::CentralEuropean},
    {"ISO-8859-16", 1250, Letters::CentralEuropean},
    {"ISO-8859-9", 1254, Letters::Turkish},
    {"WINDOWS-1251", 1251},
    {"KOI8-R", 20866},
    {"IBM866", 866},
    {"WINDOWS-1253", 1253},
    {"ISO-8859-7", 1253},
    {"WINDOWS-1255", 1255},
    {"ISO-8859-8", 1255},
    {"WINDOWS-1256", 1256},
    {"ISO-8859-6", 1256},
    {"TIS-620", 874},
    {"ISO-8859-11", 874},
    {"SHIFT_JIS", 932},
    {"EUC-JP", 51932},
    {"GB18030", 54936},
    {"BIG5", 950},
    {"UHC", 949},
    {"EUC-KR", 949},
};

const CodePage* Guess(std::string_view text)
{
    const std::unique_ptr<uchardet, decltype(&uchardet_delete)> detector(uchardet_new(), uchardet_delete);
    uchardet_handle_data(detector.get(), text.data(), text.size());
    uchardet_data_end(detector.get());
    const auto* const row = std::ranges::find(CodePages, uchardet_get_charset(detector.get()), &CodePage::name);
    return row == std::end(CodePages) ? nullptr : row;
}

// Some files are damaged in places.
bool IsMostlyUtf8(std::string_view text)
{
    const std::wstring wide = WideFromUtf8(text);
    const auto wrong = std::ranges::count(wide, L'\xFFFD');
    return wrong * 2 <= std::ranges::count_if(wide, [](wchar_t letter) { return letter > 0x7F; });
}

bool IsAscii(char letter)
{
    return static_cast<unsigned char>(letter) < 0x80;
}

// Western letters mostly stand alone among those of ASCII, unless one is drawn out.
bool HasForeignWords(std::string_view text)
{
    std::ptrdiff_t letters = 0, pairs = 0;
    for (size_t i = 0; i < text.size(); ++i)
    {
        letters += !IsAscii(text[i]);
        pairs += i > 0 && !IsAscii(text[i]) && !IsAscii(text[i - 1]) && text[i] != text[i - 1];
    }
    return pairs * 2 >= letters;
}

// The guess is often wrong for texts with few letters that count, but then it differs from part to part.
bool HasInAllParts(std::string_view text, Letters letters)
{
    constexpr size_t Parts = 6;
    for (size_t size = text.size() / Parts + 1; !text.empty(); text.remove_prefix(std::min(size, text.size())))
    {
        const CodePage* const part = Guess(text.substr(0, size));
        if (!part || part->letters != letters)
            return false;
    }
    return true;
}

// Lines end alike in all code pages.
template <class Take> void ForEachLine(std::string_view text, const Take& take)
{
    while (!text.empty())
    {
        const size_t size = std::min(text.find('\n'), text.size() - 1) + 1;
        take(text.substr(0, size), std::ranges::all_of(text.substr(0, size), IsAscii));
        text.remove_prefix(size);
    }
}
} // namespace

std::string ReadCodePage(std::string text)
{
    constexpr size_t Enough = 1 << 20;
    std::string foreign; // what isn't ASCII tells more without the rest
    ForEachLine(text, [&](std::string_view line, bool isAscii) {
        foreign += isAscii ? "" : line.substr(0, Enough - foreign.size());
    });
    if (foreign.find('\0') != foreign.npos || IsMostlyUtf8(foreign))
        return text;
    const CodePage* const page = Guess(foreign);
    if (!page ||
        !(page->letters == Letters::Foreign ? HasForeignWords(foreign) : HasInAllParts(foreign, page->letters)))
        return text;
    const auto convert = [&](std::string_view line) {
        std::wstring wide(line.size(), L'\0');
        const int size = static_cast<int>(line.size());
        wide.resize(static_cast<size_t>(MultiByteToWideChar(page->number, 0, line.data(), size, wide.data(), size)));
        return wide.empty() ? std::string(line) : Utf8FromWide(wide);
    };
    std::string utf8;
    ForEachLine(text,
                [&](std::string_view line, bool isAscii) { utf8 += isAscii ? std::string(line) : convert(line); });
    return utf8;
}
} // namespace Media
