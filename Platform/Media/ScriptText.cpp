#include "ScriptText.h"

#include <algorithm>
#include <cstdint>

namespace Media
{
namespace
{
enum class PartKind
{
    Tags,
    Break,
    Words // never empty
};

// Behind a brace that is to be read, a break or a blank looks like a tag.
bool BeginsTags(std::string_view rest, bool hasComments)
{
    if (hasComments)
        return rest.starts_with('{');
    return rest.starts_with("{\\") && rest.find_first_of("Nnh", 2) != 2;
}

// take(kind, part), in time that grows with the text.
template <class Take> void ForEachPart(std::string_view text, bool hasComments, const Take& take)
{
    const size_t lastBrace = text.rfind('}');
    for (size_t at = 0, end = 0; at < text.size(); at = end)
    {
        const std::string_view rest = text.substr(at), pair = rest.substr(0, 2);
        end = at + pair.size();
        if (pair == "\\N" || pair == "\\n")
            take(PartKind::Break, pair);
        else if (pair == "\\h")
            take(PartKind::Words, std::string_view(" "));
        else if (pair == "\\{" || pair == "\\}")
        {
            take(PartKind::Words, pair.substr(1));
            if (rest.starts_with("\\{{}")) // so newer decoders write it, for readers that don't know the first two
                end += 2;
        }
        else if (lastBrace != text.npos && at < lastBrace && BeginsTags(rest, hasComments))
        {
            end = text.find('}', at) + 1;
            take(PartKind::Tags, text.substr(at, end - at));
        }
        else
        {
            end = std::min(text.size(), text.find_first_of("{\\", at + 1));
            take(PartKind::Words, text.substr(at, end - at));
        }
    }
}

// Whether a block of tags leaves the text behind it a drawing.
bool BeginsDrawing(std::string_view tags, bool isDrawing)
{
    for (size_t at = 0; (at = tags.find("\\p", at)) != tags.npos;)
    {
        at += 2;
        if (at < tags.size() && tags[at] >= '0' && tags[at] <= '9')
            isDrawing = tags[at] != '0';
    }
    return isDrawing;
}

// Its first bytes, without a piece of a character at the end.
std::string_view Cut(std::string_view text, size_t length)
{
    while (length > 0 && length < text.size() && (text[length] & 0xC0) == 0x80)
        --length;
    return text.substr(0, length);
}

// What the encoders know; a longer name stands before its beginning.
constexpr struct TagRow
{
    std::string_view name, written;
    const char* valueBegins = "01"; // null: with anything
    bool isSwitch = false;
} Tags[] = {{"fn", "fn", nullptr},  {"fs", "fs", "0123456789"}, {"1c", "1c", "&"},      {"c", "1c", "&"},
            {"1a", "1a", "&"},      {"b", "b", "01", true},     {"i", "i", "01", true}, {"u", "u", "01", true},
            {"s", "s", "01", true}, {"an", "", "0123456789"},   {"a", "", "0123456789"}};
constexpr size_t LongestTag = 100, LongestText = UINT16_MAX;
} // namespace

std::string GetReadable(std::string_view text, bool hasComments)
{
    std::string readable;
    size_t length = 0; // of its words: no target takes more than the limit
    bool isDrawing = false, hasText = false;
    ForEachPart(text, hasComments, [&](PartKind kind, std::string_view part) {
        const bool isWords = kind == PartKind::Words;
        if (kind == PartKind::Tags)
            isDrawing = BeginsDrawing(part, isDrawing);
        if (length >= LongestText || (isDrawing && kind != PartKind::Tags))
            return;
        length += isWords ? part.size() : 0;
        hasText |= isWords && part.find_first_not_of(' ') != part.npos;
        readable += isWords && part[0] == '{' ? "\\" : "";
        readable += part;
    });
    return hasText ? readable : "";
}

std::string RemoveTags(std::string_view readable)
{
    std::string words;
    ForEachPart(readable, true, [&](PartKind kind, std::string_view part) {
        if (kind != PartKind::Tags)
            words += part;
    });
    return words;
}

void StyledText::Add(std::string_view readable, std::string_view style)
{
    // The encoder of SubRip begins with the first style itself.
    m_isAnew = !m_text.empty() || m_encoder == Encoder::Mp4;
    if (!m_text.empty())
        Write("\\N");
    m_style = style;
    m_wanted.clear();
    ForEachPart(readable, true, [&](PartKind kind, std::string_view part) {
        if (IsFull())
            return;
        if (kind == PartKind::Tags)
            return ReadTags(part, style);
        WriteTags();
        Write(part);
    });
}

void StyledText::Write(std::string_view part)
{
    // The encoders would take both for the beginning of a tag, unless another one stands between.
    if (m_text.ends_with('{') && part.starts_with('\\'))
        m_text += "{\\q}";
    m_text += part;
}

bool StyledText::IsFull() const
{
    return m_text.size() >= LongestText;
}

std::string StyledText::Get() const
{
    return std::string(Cut(m_text, LongestText));
}

void StyledText::ReadTags(std::string_view block, std::string_view ownStyle)
{
    for (size_t at = block.find('\\'), next = 0; at != block.npos; at = next)
    {
        next = block.find('\\', at + 1);
        const std::string_view tag = block.substr(at + 1, std::min(next, block.size() - 1) - at - 1);
        if (tag.size() > LongestTag)
            continue;
        if (tag.starts_with('r'))
        {
            m_style = tag.size() > 1 ? tag.substr(1) : ownStyle;
            m_wanted.clear();
            m_isAnew = true;
            continue;
        }
        const auto* const row = std::ranges::find_if(Tags, [&](const TagRow& known) {
            const std::string_view value = tag.substr(std::min(tag.size(), known.name.size()));
            return tag.starts_with(known.name) && !(known.isSwitch && value.size() > 1) &&
                   (value.empty() || !known.valueBegins ||
                    std::string_view(known.valueBegins).find(value[0]) != value.npos);
        });
        if (row == std::end(Tags) || (row->name == "fs" && !m_hasSizes))
            continue;
        const std::string_view value = tag.substr(row->name.size());
        if (row->written.empty()) // a place counts for the whole text
        {
            m_text += "{\\" + std::string(tag) + "}";
            continue;
        }
        const auto old = std::ranges::find(m_wanted, row->written, &Tag::name);
        if (old != m_wanted.end() && old->value == value)
            continue;
        if (old != m_wanted.end())
            m_wanted.erase(old);
        if (!value.empty())
            m_wanted.push_back({row->written, std::string(value)});
        m_isAnew |= value.empty() && row->isSwitch;
    }
}

void StyledText::WriteTags()
{
    if (!m_isAnew && m_wanted == m_written)
        return;
    const auto write = [this](std::string_view name, std::string_view value) {
        m_text += '\\';
        m_text += name;
        m_text += value;
    };
    auto kept = m_wanted.begin();
    m_text += '{';
    if (m_isAnew || m_encoder == Encoder::Mp4)
    {
        // The first of them may bring back what the file's default style has.
        if (m_encoder == Encoder::Mp4)
            m_text += "\\i0\\b0\\u0\\i0\\b0\\u0";
        write("r", m_style);
    }
    else
    {
        const auto [written, wanted] = std::ranges::mismatch(m_written, m_wanted);
        kept = wanted;
        for (auto last = m_written.end(); last != written;)
        {
            --last;
            write(last->name, last->name.size() == 1 ? "0" : "");
        }
    }
    for (; kept != m_wanted.end(); ++kept)
        write(kept->name, kept->value);
    m_text += '}';
    m_written = m_wanted;
    m_isAnew = false;
}
} // namespace Media
