#include "NearestProfile.h"

#include "Failure.h"
#include "Properties.h"

#include <KMTProfileProperties.h>
#include <KMTProfileValues.h>

#include <algorithm>
#include <cmath>

namespace
{
using Settings = std::vector<std::wstring>;
using ProfilePtr = CComPtr<IKMTranscoderProfileGeneric>;

// Settings for the values of a list, the best one first: more than is wanted loses nothing, less does.
Settings RankValues(const std::wstring& name, Settings values, double wanted)
{
    std::ranges::stable_sort(values, {}, [&](const std::wstring& text) {
        const double value = WideToDouble(text.c_str());
        return std::pair(value < wanted, std::abs(value - wanted));
    });
    for (std::wstring& value : values)
        value.insert(0, name + L"=");
    return values;
}

Settings Join(Settings choices, const Settings& settings)
{
    choices.insert(choices.end(), settings.begin(), settings.end());
    return choices;
}

// Null: the choices don't go with each other, or with the settings.
ProfilePtr TryChoices(const ProfileMaker& make, const Settings& choices, const Settings& settings)
try
{
    return make(Join(choices, settings));
}
catch (const Failure&)
{
    return nullptr;
}

// Takes the first one that goes with what was chosen before it, and with the settings. There may be none.
void Choose(const ProfileMaker& make, const std::vector<Settings>& choices, const Settings& settings, Settings& chosen)
{
    for (const Settings& choice : choices)
    {
        Settings more = Join(chosen, choice);
        if (!TryChoices(make, more, settings))
            continue;
        chosen = std::move(more);
        return;
    }
}

// A variable bitrate leaves none to choose: who names one means a constant one, or with two passes an average one. The
// mode comes first, for the bitrate depends on it.
Settings WithBitrateMode(IKMTranscoderProfileGeneric* usual, Settings settings)
{
    const std::wstring name = KMTAudioProperty::BitrateMode;
    if (!FindSetting(settings, KMTAudioProperty::Bitrate) || ReadProperty(usual, name).empty())
        return settings;
    const std::wstring* const mode = FindSetting(settings, name);
    const std::wstring* const passes = FindSetting(settings, KMTAudioProperty::EncodingPass);
    const bool hasTwoPasses = passes && passes->ends_with(L"=2");
    settings.insert(settings.begin(),
                    mode ? *mode : name + L"=" + (hasTwoPasses ? KMTBitrateMode::Average : KMTBitrateMode::Constant));
    return settings;
}

// Where a new profile's bitrate doesn't go with the sound, the profile falls to the lowest one that does.
void RestoreBitrate(IKMTranscoderProfileGeneric* profile, double ofStereo)
{
    const double wanted = ofStereo * std::max(2.0, ReadNumber(profile, KMTAudioProperty::Channels)) / 2;
    const Settings ranked =
        RankValues(KMTAudioProperty::Bitrate, GetAllowedValues(profile, KMTAudioProperty::Bitrate, true), wanted);
    if (wanted > 0 && !ranked.empty())
        SetProperty(profile, ranked.front());
}

// Without the ways of coding that a codec has: "Encoding.Audio.Aac" of "Encoding.Audio.Aac.LowComplexity".
std::wstring GetCodec(const std::wstring& encoding)
{
    return encoding.substr(0, encoding.find(L'.', std::wstring_view(L"Encoding.Audio.").size()));
}

ProfilePtr FindNearestProfile(const ProfileMaker& make, const SourceFacts& source, const Settings& wanted)
{
    const ProfilePtr usual = make({});
    const Settings settings = WithBitrateMode(usual, wanted);
    // What is chosen earlier matters more. First comes what all else depends on.
    Settings chosen;
    for (const wchar_t* const name : {KMTGeneralProperty::KDProfileType, KMTVideoProperty::Encoding})
    {
        if (const std::wstring* const setting = FindSetting(settings, name))
            chosen.push_back(*setting);
    }
    // What goes wrong now does so with any choice, but a bitrate may need another way of coding.
    if (!FindSetting(settings, KMTAudioProperty::Bitrate))
        make(Join(chosen, settings));
    // besides: ways to make it possible.
    const auto choose = [&](const std::wstring& name, double value, const Settings& besides = {}) {
        const std::wstring* const setting = FindSetting(settings, name);
        std::vector<Settings> choices;
        for (const std::wstring& choice :
             setting ? Settings{*setting} : RankValues(name, GetAllowedValues(usual, name), value))
        {
            for (const std::wstring& beside : besides)
                choices.push_back({choice, beside});
            if (besides.empty())
                choices.push_back({choice});
        }
        if (setting || value > 0)
            Choose(make, choices, settings, chosen);
    };
    choose(KMTVideoProperty::FrameRate, ReadNumber(usual, KMTVideoProperty::FrameRate));

    const std::wstring encoding = std::wstring(KMTAudioProperty::Encoding) + L"=",
                       usualOne = ReadProperty(usual, KMTAudioProperty::Encoding);
    Settings ways;
    if (!FindSetting(settings, KMTAudioProperty::Encoding))
    {
        const ProfilePtr profile = TryChoices(make, chosen, settings);
        if (profile && GetCodec(ReadProperty(profile, KMTAudioProperty::Encoding)) != GetCodec(usualOne))
        {
            std::vector<Settings> choices{{encoding + usualOne}};
            for (const std::wstring& other : GetAllowedValues(usual, KMTAudioProperty::Encoding))
                choices.push_back({encoding + other}); // by name: AC-3 before PCM
            Choose(make, choices, settings, chosen);
        }
        // This way of coding, the usual one in films, has no high bitrates for two channels.
        else if (FindSetting(settings, KMTAudioProperty::Bitrate) && usualOne == KMTAudioEncoding::AacHighEfficiency)
            ways = {encoding + usualOne, encoding + KMTAudioEncoding::AacLowComplexity};
    }
    choose(KMTAudioProperty::Channels, source.channels, ways);
    choose(KMTAudioProperty::SampleRate, source.sampleRate);
    choose(KMTAudioProperty::BitsPerSample, source.bitsPerSample);

    const ProfilePtr profile = make(Join(chosen, settings)); // tells what is wrong with the settings
    if (!FindSetting(settings, KMTAudioProperty::Bitrate))
        RestoreBitrate(profile, ReadNumber(usual, KMTAudioProperty::Bitrate));
    return profile;
}

// What one of the settings could be instead; empty when there is nothing, or only 0.
std::wstring GetPossibleValues(const ProfileMaker& find, Settings settings, const std::wstring& changed)
{
    std::erase(settings, changed);
    const ProfilePtr profile = TryChoices(find, settings, {});
    if (!profile)
        return {};
    const std::wstring name = NameOf(changed);
    const auto isPossible = [&](const std::wstring& value) {
        return TryChoices(find, settings, {name + L"=" + value}) != nullptr;
    };
    if (const Settings values = GetAllowedValues(profile, name); !values.empty())
    {
        std::wstring text;
        for (const std::wstring& value : values)
        {
            if (isPossible(value))
                text += (text.empty() ? L"" : L", ") + value;
        }
        return text;
    }
    LONGLONG possible = WideToInt64(ReadProperty(profile, name).c_str());
    if (!isPossible(std::to_wstring(possible))) // what a profile begins with needs not be one of its choices
        return {};
    LONGLONG impossible = WideToInt64(changed.c_str() + name.size() + 1);
    const bool isTooMuch = impossible > possible;
    while (std::abs(impossible - possible) > 1)
    {
        const LONGLONG middle = possible + (impossible - possible) / 2;
        (isPossible(std::to_wstring(middle)) ? possible : impossible) = middle;
    }
    return possible ? std::to_wstring(possible) + (isTooMuch ? L" at most" : L" at least") : L"";
}

// Which setting is the first that doesn't go with those before it, and what would.
std::wstring DescribeConflict(const ProfileMaker& find, const Settings& settings)
{
    Settings others;
    while (TryChoices(find, others, {settings[others.size()]}))
        others.push_back(settings[others.size()]);
    const std::wstring wrong = settings[others.size()];
    Settings changeable{wrong};
    std::wstring text = wrong + L": not possible with what else is set";
    try
    {
        find({wrong});
        const auto other =
            std::ranges::find_if(others, [&](const auto& one) { return !TryChoices(find, {one}, {wrong}); });
        if (other != others.end())
        {
            changeable.push_back(*other);
            text = *other + L" doesn't go with " + wrong;
        }
    }
    catch (const Conflict& alone)
    {
        text = WideFromUtf8(alone.what());
    }
    others.push_back(wrong);
    for (const std::wstring& setting : changeable)
    {
        if (const std::wstring values = GetPossibleValues(find, others, setting); !values.empty())
            return text + L"; " + NameOf(setting) + L" can be " + values;
    }
    return text;
}
} // namespace

ProfilePtr MakeNearestProfile(const ProfileMaker& make, const SourceFacts& source, const Settings& settings)
{
    const ProfileMaker find = [&](const Settings& some) { return FindNearestProfile(make, source, some); };
    try
    {
        return find(settings);
    }
    catch (const Conflict&)
    {
        throw Failure{DescribeConflict(find, settings)};
    }
}

std::wstring GetSideEffects(IKMTranscoderProfileGeneric* usual, IKMTranscoderProfileGeneric* profile,
                            const Settings& settings)
{
    const bool hasSide =
        FindSetting(settings, KMTVideoProperty::Width) || FindSetting(settings, KMTVideoProperty::Height);
    // Fewer channels need less.
    const bool hasBitrate =
        ReadNumber(profile, KMTAudioProperty::Bitrate) * ReadNumber(usual, KMTAudioProperty::Channels) >=
        ReadNumber(usual, KMTAudioProperty::Bitrate) * ReadNumber(profile, KMTAudioProperty::Channels);
    std::wstring effects;
    for (const std::wstring name :
         {KMTVideoProperty::Encoding, KMTVideoProperty::FrameRate, KMTVideoProperty::Width, KMTVideoProperty::Height,
          KMTAudioProperty::Encoding, KMTAudioProperty::Channels, KMTAudioProperty::SampleRate,
          KMTAudioProperty::BitsPerSample, KMTAudioProperty::Bitrate})
    {
        const std::wstring before = ReadProperty(usual, name), after = ReadProperty(profile, name);
        const auto isOpen = [](const std::wstring& value) { return value.empty() || value == L"0"; };
        const bool isSide = name == KMTVideoProperty::Width || name == KMTVideoProperty::Height;
        if (FindSetting(settings, name) || isOpen(before) || isOpen(after) || GetCodec(before) == GetCodec(after) ||
            (isSide && hasSide) || // the other side follows
            (name == KMTAudioProperty::Bitrate && hasBitrate))
            continue;
        effects += (effects.empty() ? L"" : L", ") + name + L"=" + after;
    }
    return effects;
}
