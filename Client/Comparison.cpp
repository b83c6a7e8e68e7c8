#include "Comparison.h"

#include "Properties.h"

#include <KMTProfileProperties.h>

#include <algorithm>

namespace
{
// Of the longest picture or sound among those that the target has too: the first ones of each kind.
double GetLength(const SourceFacts& facts, const SourceFacts& target)
{
    double longest = 0;
    for (const auto kind : {&SourceFacts::pictureSeconds, &SourceFacts::soundSeconds})
    {
        for (size_t i = 0; i < std::min((facts.*kind).size(), (target.*kind).size()); ++i)
            longest = std::max(longest, (facts.*kind)[i]);
    }
    return longest;
}

// Most files that were cut off, as by a broken download, still tell their whole length. Some films tell no other than
// that of all their streams: there the last subtitle counts too.
void ReportEarlyEnd(const Arguments& arguments, const SourceFacts& source, const SourceFacts& target)
{
    const auto [from, to] = arguments.range.value_or(std::pair(0.0, -1.0));
    const double length = GetLength(source, target), whole = to < 0 ? length : std::min(to, length);
    const double end = from + GetLength(target, target), latest = std::max(end, from + target.seconds);
    if (source.isCutOff && end > from && (to < 0 || to - latest > 0.5))
        Tell(arguments.input + FormatText(L": ends at %.1f s, where it was cut off", end));
    constexpr double WrongClock = 360'000; // a film that says so lasts no hundred hours
    if (!source.tellsLength || length > WrongClock || end <= from ||
        whole - latest <= std::max(0.5, 0.01 * (whole - from)))
        return;
    // Files of sound alone have no room for the gaps that lossy sound may have, as in films that fall silent.
    if (!source.bitsPerSample && target.pictureSeconds.empty())
        Tell(arguments.input +
             FormatText(L": there is sound for %.1f s of %.1f s; it pauses, or the source was cut off", end - from,
                        whole - from));
    else
        Tell(arguments.input + FormatText(L": ends at %.1f s of %.1f s", end, length));
}

// A film goes on without the sound that nobody can decode. Its pictures show how long it really is.
void ReportLostSound(const Arguments& arguments, const SourceFacts& source, const SourceFacts& target)
{
    if (arguments.range || source.soundSeconds.empty() || target.pictureSeconds.empty())
        return;
    const double whole = std::min(source.soundSeconds[0], target.pictureSeconds[0]);
    const double kept = target.soundSeconds.empty() ? 0 : target.soundSeconds[0];
    if (whole - kept > std::max(1.0, 0.5 * whole))
        Tell(arguments.input + FormatText(L": there is sound for %.1f s of %.1f s", kept, whole));
}

// What the target's format has no room for. Of sound, who takes a lossless format expects to lose nothing.
void ReportLimits(const Arguments& arguments, const SourceFacts& source, SourceFacts target)
{
    const auto tell = [&](const std::wstring& loss) { Tell(arguments.input + L": " + loss); };
    for (const auto& [setting, fact, unit] :
         {std::tuple(KMTAudioProperty::Channels, &SourceFacts::channels, L"channels"),
          {KMTAudioProperty::SampleRate, &SourceFacts::sampleRate, L"Hz"},
          {KMTAudioProperty::BitsPerSample, &SourceFacts::bitsPerSample, L"bits"}})
    {
        if (target.bitsPerSample > 0 && target.*fact < source.*fact && !FindSetting(arguments.settings, setting))
            tell(FormatText(L"%d %s become %d", source.*fact, unit, target.*fact));
    }
    std::wstring formats, missing;
    const auto add = [](const std::wstring& what, std::wstring& list) { list += (list.empty() ? L"" : L", ") + what; };
    for (const std::wstring& format : source.subtitles)
    {
        const auto kept = std::ranges::find(target.subtitles, format);
        const bool mayHaveNone = arguments.range && format == L"VOBSUB"; // then MP4 has no track of them
        if (kept != target.subtitles.end())
            target.subtitles.erase(kept);
        else if (!mayHaveNone && !target.pictureSeconds.empty())
            add(format, formats);
    }
    if (!formats.empty())
        add(L"subtitles (" + formats + L")", missing);
    if (source.hasChapters && !target.hasChapters && !arguments.range) // there may be none in a range
        add(L"chapters", missing);
    if (source.hasCover && !target.hasCover)
        add(L"cover art", missing);
    if (!missing.empty())
        tell(L"left out: " + missing);
}
} // namespace

void ReportLosses(const Arguments& arguments, const SourceFacts& source, const SourceFacts& target)
{
    ReportEarlyEnd(arguments, source, target);
    ReportLostSound(arguments, source, target);
    ReportLimits(arguments, source, target);
}
