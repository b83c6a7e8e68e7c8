#include "SoundFormat.h"

#include "Failure.h"
#include "Properties.h"

#include <KMTProfileProperties.h>
#include <KMTProfileValues.h>

#include <algorithm>

namespace
{
using Settings = std::vector<std::wstring>;
using ProfilePtr = CComPtr<IKMTranscoderProfileGeneric>;

CComPtr<IKMProfilePropertyContainer> GetSound(IKMTranscoderProfileGeneric* profile)
{
    CComPtr<IKMProfilePropertyContainer> sound;
    Check(profile->GetAudioStreamProperties(0, &sound), L"the format has no sound");
    return sound;
}

// Settings for the values of a list, the best one first: more than is wanted loses nothing, less does.
Settings RankValues(const std::wstring& name, std::vector<LONGLONG> values, LONGLONG wanted)
{
    std::ranges::sort(values, {}, [&](LONGLONG value) { return std::pair(value < wanted, std::abs(value - wanted)); });
    Settings ranked;
    for (const LONGLONG value : values)
        ranked.push_back(name + L"=" + std::to_wstring(value));
    return ranked;
}

// Null: the choices don't go with each other, or with the settings.
ProfilePtr TryChoices(const ProfileMaker& make, const Settings& choices, const Settings& settings)
try
{
    Settings all = choices;
    all.insert(all.end(), settings.begin(), settings.end());
    return make(all);
}
catch (const Failure&)
{
    return nullptr;
}

// Takes one of each list; the earlier lists matter more.
ProfilePtr FindBest(const ProfileMaker& make, const std::vector<Settings>& lists, const Settings& settings,
                    Settings chosen = {})
{
    if (chosen.size() == lists.size())
        return TryChoices(make, chosen, settings);
    for (const std::wstring& choice : lists[chosen.size()])
    {
        Settings more = chosen;
        more.push_back(choice);
        if (const ProfilePtr profile = FindBest(make, lists, settings, std::move(more)))
            return profile;
    }
    return nullptr;
}

// A variable bitrate leaves none to choose: who names one means a constant one, or with two passes an average one.
Settings WithBitrateMode(IKMProfilePropertyContainer* sound, Settings settings)
{
    VARIANT_BOOL hasModes = VARIANT_FALSE;
    if (!FindSetting(settings, KMTAudioProperty::Bitrate) || FindSetting(settings, KMTAudioProperty::BitrateMode) ||
        FAILED(sound->HasProperty(CComBSTR(KMTAudioProperty::BitrateMode), &hasModes)) || !hasModes)
        return settings;
    const std::wstring* const passes = FindSetting(settings, KMTAudioProperty::EncodingPass);
    const wchar_t* const mode = passes && passes->ends_with(L"=2") ? KMTBitrateMode::Average : KMTBitrateMode::Constant;
    settings.insert(settings.begin(), std::wstring(KMTAudioProperty::BitrateMode) + L"=" + mode);
    return settings;
}

// Where a new profile's bitrate doesn't go with the sound, the profile falls to the lowest one that does.
void RestoreBitrate(IKMTranscoderProfileGeneric* profile, LONGLONG ofStereo)
{
    const auto sound = GetSound(profile);
    const LONGLONG wanted = ofStereo * std::max<LONGLONG>(2, GetNumber(sound, KMTAudioProperty::Channels)) / 2;
    const Settings ranked =
        RankValues(KMTAudioProperty::Bitrate, GetAllowedNumbers(sound, KMTAudioProperty::Bitrate, true), wanted);
    if (wanted > 0 && !ranked.empty())
        SetProperty(profile, ranked.front());
}
} // namespace

ProfilePtr MakeProfileLikeSource(const ProfileMaker& make, const SourceFacts& source, const Settings& wanted)
{
    const ProfilePtr plain = make({});
    const auto usual = GetSound(plain);
    const Settings settings = WithBitrateMode(usual, wanted);
    std::vector<Settings> lists;
    for (const auto& [name, ofSource] : {std::pair<std::wstring, LONG>{KMTAudioProperty::Channels, source.channels},
                                         {KMTAudioProperty::SampleRate, source.sampleRate},
                                         {KMTAudioProperty::BitsPerSample, source.bitsPerSample}})
    {
        const std::vector<LONGLONG> allowed = GetAllowedNumbers(usual, name);
        if (const std::wstring* const setting = FindSetting(settings, name))
            lists.push_back({*setting});
        else if (ofSource > 0 && !allowed.empty())
            lists.push_back(RankValues(name, allowed, ofSource));
    }
    // This way of coding, the usual one in films, has no high bitrates for two channels.
    const std::wstring encoding = std::wstring(KMTAudioProperty::Encoding) + L"=";
    if (FindSetting(settings, KMTAudioProperty::Bitrate) && !FindSetting(settings, KMTAudioProperty::Encoding) &&
        ReadProperty(plain, KMTAudioProperty::Encoding) == KMTAudioEncoding::AacHighEfficiency)
        lists.push_back(
            {encoding + KMTAudioEncoding::AacHighEfficiency, encoding + KMTAudioEncoding::AacLowComplexity});
    const ProfilePtr profile = FindBest(make, lists, settings);
    if (!profile)
        return make(settings); // tells what is wrong with them
    if (!FindSetting(settings, KMTAudioProperty::Bitrate))
        RestoreBitrate(profile, GetNumber(usual, KMTAudioProperty::Bitrate));
    return profile;
}
