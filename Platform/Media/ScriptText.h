// The texts of subtitle scripts: words between blocks of tags such as "{\an7\i1}". The library's decoders make them of
// all kinds of texts, and its encoders take them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Media
{
// Without drawings. Empty: only blanks are left. hasComments: whether braces without a tag are comments; else they are
// read.
std::string GetReadable(std::string_view text, bool hasComments);
std::string RemoveTags(std::string_view readable);

// Puts readable texts one below the other, with their styles as the library's encoders need them.
class StyledText
{
public:
    // That of MP4 forgets with each change what was on before, and takes nothing back with "\r". That of SubRip ends
    // with a style whatever began after it.
    enum class Encoder
    {
        Mp4,
        SubRip
    };
    // hasSizes: those of the letters are meant for any film.
    StyledText(Encoder encoder, bool hasSizes) : m_encoder(encoder), m_hasSizes(hasSizes) {}

    void Add(std::string_view readable, std::string_view style); // style: the name of its own
    bool IsFull() const;                                         // takes no more
    std::string Get() const;                                     // at most as long as MP4 can hold it

private:
    struct Tag // "\i1"
    {
        std::string_view name;
        std::string value;
        bool operator==(const Tag&) const = default;
    };
    void Write(std::string_view part);
    void ReadTags(std::string_view block, std::string_view ownStyle);
    void WriteTags();

    const Encoder m_encoder;
    const bool m_hasSizes;
    std::string m_text, m_style;
    std::vector<Tag> m_wanted, m_written; // on top of the style, in the order in which they began
    bool m_isAnew = false;                // the style itself must be written
};
} // namespace Media
