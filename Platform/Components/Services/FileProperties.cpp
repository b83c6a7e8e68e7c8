/*
 * Turns what a probe found into lists of named values, one for the whole file and one for each
 * stream. DescribeFile goes through the facts once, and its helpers put the common prefix before
 * each name. They leave out empty texts and lengths that aren't positive, so readers must expect
 * names to be missing.
 */
#include "FileProperties.h"

#include "Tags.h"

namespace Services
{
namespace
{
void Set(PropertyList& list, const std::wstring& name, PropertyValue value)
{
    list.Set(MetaDataPrefix + name, std::move(value));
}
void SetText(PropertyList& list, const std::wstring& name, const std::wstring& text)
{
    if (!text.empty())
        Set(list, name, text);
}
void SetDuration(PropertyList& list, LONGLONG duration)
{
    if (duration <= 0)
        return;
    // 125'600'000 units of 100 ns are 12.56 seconds: Duration becomes 13, DurationPrecise stays
    // 12.56. The limit comes before the cast, because a double beyond the range of LONG has no
    // defined result.
    const double seconds = static_cast<double>(duration) / 1e7;
    Set(list, L"Duration", static_cast<LONG>(std::min(seconds + 0.5, 2147483647.0)));
    Set(list, L"DurationPrecise", seconds);
}
} // namespace

FileProperties DescribeFile(const Media::MediaFacts& facts)
{
    FileProperties file;
    SetText(file.general, L"ContainerFormat", facts.container);
    SetDuration(file.general, facts.duration);
    for (const auto& [name, isSo] : {std::pair{L"TellsLength", facts.tellsLength},
                                     {L"IsCutOff", facts.isCutOff},
                                     {L"HasChapters", !facts.chapters.empty()},
                                     {L"HasCoverArt", !facts.pictures.empty()}})
    {
        // A flag is either 1 or absent, never 0.
        if (isSo)
            Set(file.general, name, LONG{1});
    }
    SetText(file.general, L"UnreadSubtitles", facts.unreadSubtitles);
    for (const auto& [name, text] : facts.tags)
    {
        // Stored as LONG, so that Fill in the metadata library passes it on with SetInt32 and not
        // as text.
        if (IsNumberTag(name))
            Set(file.general, name, static_cast<LONG>(WideToInt64(text.c_str())));
        else
            SetText(file.general, name, text);
    }
    for (const Media::StreamFacts& stream : facts.streams)
    {
        PropertyList& list = file.streams.emplace_back();
        Set(list, L"StreamType", Media::GetStreamKindName(stream.kind));
        SetText(list, L"StreamFormat", stream.format);
        SetText(list, L"StreamLanguage", stream.language);
        // The number the probe gave, which needn't be the position in file.streams.
        Set(list, L"OriginalStreamNumber", LONG{stream.index});
        if (stream.width > 0 && stream.height > 0)
            Set(list, L"Resolution", SIZE{stream.width, stream.height});
        if (stream.aspect > 0)
            Set(list, L"AspectRatio", stream.aspect);
        for (const auto& [name, number] : {std::pair{L"SampleRate", stream.sampleRate},
                                           {L"Channels", stream.channels},
                                           {L"BitsPerSample", stream.bitsPerSample}})
        {
            if (number > 0)
                Set(list, name, number);
        }
        SetDuration(list, stream.duration);
    }
    return file;
}
} // namespace Services
