// Profile files, whose format stands at IKMTranscoderOptionKavoDigitalExtraProfile. Without a group it is the null one.
// Texts name codecs and components, so they stay. Thus a file can neither make anybody walk a huge list nor bring in a
// key that the encoder keeps for itself, such as the name of a temporary file.
#include "Profile.h"

#include "Media/Library.h"

#include <charconv>

namespace Encoder
{
namespace
{
constexpr size_t LargestFile = 1 << 20;
constexpr size_t MostProfiles = 256;
constexpr HRESULT BadFormat = MakeHResult(0x8007000B); // ERROR_BAD_FORMAT

HRESULT ReadText(const std::wstring& path, std::string* text)
{
    CComPtr<IStream> stream;
    HRESULT hr = Media::OpenFileStream(path, &stream);
    char buffer[4096];
    ULONG read = 1;
    while (SUCCEEDED(hr) && read)
    {
        hr = stream->Read(buffer, sizeof buffer, &read);
        if (FAILED(hr))
            return hr;
        text->append(buffer, read);
        if (text->size() > LargestFile)
            return BadFormat;
    }
    return hr;
}

std::string_view Trim(std::string_view text)
{
    constexpr std::string_view blanks = " \t\r";
    const size_t start = text.find_first_not_of(blanks);
    return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(blanks) - start + 1);
}

bool ReadGuid(std::string_view text, GUID* out)
{
    return SUCCEEDED(CLSIDFromString(WideFromUtf8(text).c_str(), out)) && *out != GUID_NULL;
}

// False for a value that doesn't suit the key.
bool ChangeNumber(IParamSet* set, std::string_view name, std::string_view text)
{
    const size_t blank = name.find_first_of(" \t");
    const std::string key(Trim(blank == name.npos ? name : name.substr(blank)));
    const std::string group(blank == name.npos ? "" : name.substr(0, blank));
    const char* const groupOrNull = blank == name.npos ? nullptr : group.c_str();
    CComVariant value;
    if (set->GetValue(key.c_str(), &value, groupOrNull) != S_OK || value.vt == VT_BSTR)
        return true;
    LONG number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || (number < 0 && value.vt != VT_INT))
        return false;
    if (key.find(".count") != key.npos && number > value.lVal)
        return false;
    SetNumber(set, key, groupOrNull, number, value.vt);
    return true;
}

// One section. Its first lines name the profile, in any order; what they change comes behind them.
struct Section
{
    GUID id{};
    std::wstring name;
    ProfilePtr profile;

    bool Take(std::string_view key, std::string_view value)
    {
        if (key == "id")
            return ReadGuid(value, &id);
        if (key == "name")
            return !(name = WideFromUtf8(value)).empty();
        if (key != "base")
            return profile && ChangeNumber(profile->Set(), key, value);
        GUID base{};
        if (ReadGuid(value, &base))
            profile = MakeShippedProfile(base);
        return profile;
    }
    bool Finish()
    {
        if (!profile || id == GUID_NULL || name.empty())
            return false;
        profile->id = id;
        profile->name = name;
        return true;
    }
};
} // namespace

HRESULT ReadProfileFile(const std::wstring& path, std::vector<ProfilePtr>* profiles)
{
    profiles->clear();
    std::string text;
    const HRESULT hr = ReadText(path, &text);
    if (FAILED(hr))
        return hr;
    std::vector<Section> sections;
    for (std::string_view rest = text; !rest.empty();)
    {
        const size_t end = rest.find('\n');
        const std::string_view line = Trim(rest.substr(0, end));
        rest = end == rest.npos ? std::string_view() : rest.substr(end + 1);
        const size_t equals = line.find('=');
        if (line.empty() || line.front() == '#')
            continue;
        if (line == "[profile]")
        {
            if (sections.size() == MostProfiles)
                return BadFormat;
            sections.emplace_back();
        }
        else if (sections.empty() || equals == line.npos ||
                 !sections.back().Take(Trim(line.substr(0, equals)), Trim(line.substr(equals + 1))))
            return BadFormat;
    }
    std::vector<ProfilePtr> read;
    for (Section& section : sections)
    {
        if (!section.Finish())
            return BadFormat;
        read.push_back(section.profile);
    }
    if (read.empty())
        return BadFormat;
    profiles->swap(read);
    return S_OK;
}
} // namespace Encoder
