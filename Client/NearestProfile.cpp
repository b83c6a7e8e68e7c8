#include "NearestProfile.h"

#include "Failure.h"
#include "Properties.h"

#include <KMTProfileProperties.h>
#include <KMTProfileValues.h>

#include <algorithm>
#include <cwchar>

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
Settings RankValues(const std::wstring& name, Settings values, double wanted)
{
    std::ranges::stable_sort(values, {}, [&](const std::wstring& text) {
        const double value = std::wcstod(text.c_str(), nullptr);
        return std::pair(value < wanted, std::abs(value - wanted));
    });
    for (std::wstring& value : values)
        value.insert(0, name + L"=");
    return values;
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
    const Settings ranked = RankValues(KMTAudioProperty::Bitrate, GetAllowedValues(sound, KMTAudioProperty::Bitrate, true),
                                       static_cast<double>(wanted));
    if (wanted > 0 && !ranked.empty())
        SetProperty(profile, ranked.front());
}

// Discs have few rates. Empty when there is nothing to choose.
Settings ChooseFrameRate(const ProfileMaker& make, IKMTranscoderProfileGeneric* usual, const Settings& settings)
{
    const std::wstring name = KMTVideoProperty::FrameRate;
    CComPtr<IKMProfilePropertyContainer> picture;
    if (FindSetting(settings, name) || FAILED(usual->GetVideoStreamProperties(0, &picture)) || !picture)
        return {};
    const double rate = std::wcstod(ReadProperty(usual, name).c_str(), nullptr);
    for (const std::wstring& choice : RankValues(name, GetAllowedValues(picture, name), rate))
    {
        if (TryChoices(make, {choice}, settings))
            return {choice};
    }
    return {};
}

// Without the ways of coding that a codec has: "Encoding.Audio.Aac" of "Encoding.Audio.Aac.LowComplexity".
std::wstring GetCodec(const std::wstring& encoding)
{
    return encoding.substr(0, encoding.find(L'.', std::wstring_view(L"Encoding.Audio.").size()));
}
} // namespace

ProfilePtr MakeNearestProfile(const ProfileMaker& make, const SourceFacts& source, const Settings& wanted)
{
    const ProfilePtr plain = make({});
    const auto usual = GetSound(plain);
    const Settings settings = WithBitrateMode(usual, wanted);
    const Settings frameRate = ChooseFrameRate(make, plain, settings);
    ProfilePtr profile = frameRate.empty() ? make(settings) : TryChoices(make, frameRate, settings);
    std::vector<Settings> lists;
    if (!frameRate.empty())
        lists.push_back(frameRate);
    for (const auto& [name, ofSource] : {std::pair<std::wstring, LONG>{KMTAudioProperty::Channels, source.channels},
                                         {KMTAudioProperty::SampleRate, source.sampleRate},
                                         {KMTAudioProperty::BitsPerSample, source.bitsPerSample}})
    {
        const bool canChoose = !GetAllowedValues(GetSound(profile), name, true).empty(); // not where sound is copied
        if (!FindSetting(settings, name) && ofSource > 0 && canChoose)
            lists.push_back(RankValues(name, GetAllowedValues(usual, name), ofSource));
    }
    const std::wstring name = KMTAudioProperty::Encoding, encoding = ReadProperty(plain, name);
    const auto findWith = [&](const Settings& encodings) {
        std::vector<Settings> all = lists;
        if (!encodings.empty())
            all.push_back(encodings);
        const ProfilePtr found = FindBest(make, all, settings);
        if (found)
            profile = found;
        return found != nullptr;
    };
    if (FindSetting(settings, name))
        findWith({});
    else
    {
        // This way of coding, the usual one in films, has no high bitrates for two channels.
        const bool needsOther =
            FindSetting(settings, KMTAudioProperty::Bitrate) && encoding == KMTAudioEncoding::AacHighEfficiency;
        findWith(needsOther ? Settings{name + L"=" + encoding, name + L"=" + KMTAudioEncoding::AacLowComplexity}
                            : Settings{});
        if (GetCodec(ReadProperty(profile, name)) != GetCodec(encoding))
        {
            for (const std::wstring& other : GetAllowedValues(usual, name)) // by name: AC-3 before PCM
                if (findWith({name + L"=" + other}))
                    break;
        }
    }
    if (!FindSetting(settings, KMTAudioProperty::Bitrate))
        RestoreBitrate(profile, GetNumber(usual, KMTAudioProperty::Bitrate));
    return profile;
}

std::wstring GetSideEffects(IKMTranscoderProfileGeneric* usual, IKMTranscoderProfileGeneric* profile,
                            const Settings& settings)
{
    const bool hasSide =
        FindSetting(settings, KMTVideoProperty::Width) || FindSetting(settings, KMTVideoProperty::Height);
    const double channels[] = {std::wcstod(ReadProperty(usual, KMTAudioProperty::Channels).c_str(), nullptr),
                               std::wcstod(ReadProperty(profile, KMTAudioProperty::Channels).c_str(), nullptr)};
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
            (isSide && hasSide)) // the other side follows
            continue;
        // Fewer channels need less.
        if (name == KMTAudioProperty::Bitrate && std::wcstod(after.c_str(), nullptr) * channels[0] >=
                                                     std::wcstod(before.c_str(), nullptr) * channels[1])
            continue;
        effects += (effects.empty() ? L"" : L", ") + name + L"=" + after;
    }
    return effects;
}
