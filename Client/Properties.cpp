/*
 * Reads and writes the properties of a transcoder profile by name, with values as text. A name is
 * looked up in the general section, then in those of the first video and the first audio stream;
 * the first section that has it serves. ApplySettings sends its settings through SetProperty in
 * their order and reads the earlier ones back after each, since setting one property can change
 * another. What a property takes comes from its restriction, which also words the message for a
 * refused value.
 */
#include "Properties.h"

#include <KMTProfileProperties.h>
#include <KMTProfileValues.h>
#include <comutils.h>

#include <algorithm>
#include <map>

namespace
{
std::wstring Text(CComVariant value)
{
    return SUCCEEDED(value.ChangeType(VT_BSTR)) && value.bstrVal ? value.bstrVal : L"";
}

// Null where there are no such properties.
CComPtr<IKMProfilePropertyValues> GetRestriction(IKMProfilePropertyContainer* properties, BSTR name,
                                                 bool besideOtherSettings)
{
    CComPtr<IKMProfilePropertyValues> values;
    if (!properties)
        return values;
    // The effective restriction counts in what else is set, the schema's is that of the property
    // alone. Callers test the pointer, not the result.
    besideOtherSettings ? properties->GetEffectiveRestriction(name, &values)
                        : properties->GetSchemaRestriction(name, &values);
    return values;
}

// Empty for a restriction that is no list.
std::vector<CComVariant> GetList(IKMProfilePropertyValues* values)
{
    CComBSTR kind;
    CComPtr<IKMVariantList> list;
    LONG count = 0;
    if (!values || FAILED(values->GetRestrictionType(&kind)) || kind != KMTRestrictionType::List ||
        FAILED(values->GetValueList(&list)) || FAILED(list->GetCount(&count)))
        return {};
    std::vector<CComVariant> items(static_cast<size_t>(count));
    for (LONG i = 0; i < count; ++i)
        list->GetItem(i, &items[static_cast<size_t>(i)]);
    return items;
}

// Also a marker: DescribeProperties compares with it to leave out properties that have no values
// to offer, so both must use this constant.
constexpr std::wstring_view NoValue = L"nothing";

// What a property can be set to, for the message about a refused value.
std::wstring AllowedValues(IKMProfilePropertyContainer* properties, BSTR name, bool besideOtherSettings = false)
{
    const CComPtr<IKMProfilePropertyValues> values = GetRestriction(properties, name, besideOtherSettings);
    CComBSTR kind;
    if (!values || FAILED(values->GetRestrictionType(&kind)))
        return std::wstring(NoValue);
    if (kind == KMTRestrictionType::Range)
    {
        CComVariant minimum, maximum;
        values->GetMinimum(&minimum);
        values->GetMaximum(&maximum);
        return Text(minimum) + L" to " + Text(maximum);
    }
    if (kind == KMTRestrictionType::Infinite)
        return L"any value of its type";
    std::wstring text;
    for (const CComVariant& value : GetList(values))
        text += (text.empty() ? L"" : L", ") + Text(value);
    return text.empty() ? std::wstring(NoValue) : text;
}

std::vector<CComPtr<IKMProfilePropertyContainer>> GetSections(IKMTranscoderProfileGeneric* profile)
{
    std::vector<CComPtr<IKMProfilePropertyContainer>> sections(3);
    profile->GetGeneralProperties(&sections[0]);
    profile->GetVideoStreamProperties(0, &sections[1]);
    profile->GetAudioStreamProperties(0, &sections[2]);
    // A profile without pictures leaves its slot null, and callers use the pointers untested, so
    // null ones have to go. The rest keep their order, which decides where FindSection looks
    // first.
    std::erase(sections, nullptr);
    return sections;
}

// Null: no section has the property.
CComPtr<IKMProfilePropertyContainer> FindSection(IKMTranscoderProfileGeneric* profile, const std::wstring& name)
{
    const auto sections = GetSections(profile);
    const auto found = std::ranges::find_if(sections, [&](IKMProfilePropertyContainer* section) {
        VARIANT_BOOL has = VARIANT_FALSE;
        return SUCCEEDED(section->HasProperty(CComBSTR(name), &has)) && has;
    });
    return found == sections.end() ? nullptr : *found;
}

bool IsSettable(IKMProfilePropertyContainer* section, BSTR name)
{
    VARIANT_BOOL readOnly = VARIANT_FALSE;
    // A query that fails counts as settable; SetProperty then leaves the decision to SetValue.
    return FAILED(section->IsReadOnly(name, &readOnly)) || !readOnly;
}

// A line for each property that can be set.
std::wstring DescribeProperties(IKMTranscoderProfileGeneric* profile)
{
    std::wstring text;
    for (const auto& section : GetSections(profile))
    {
        LONG count = 0;
        section->GetCount(&count);
        for (LONG i = 0; i < count; ++i)
        {
            CComBSTR name;
            section->GetName(i, &name);
            const std::wstring allowed = AllowedValues(section, name);
            if (IsSettable(section, name) && allowed != NoValue)
                text += name.Text() + L": " + allowed + L"\n";
        }
    }
    return text;
}

// What decides the container: the encoder's profile, and of MPEG whether the stream is one for Blu-ray discs.
std::pair<std::wstring, bool> GetContainer(IKMTranscoderProfileGeneric* profile)
{
    return {ReadProperty(profile, KMTGeneralProperty::KDProfileType),
            ReadProperty(profile, KMTVideoProperty::Encoding) == KMTVideoEncoding::BdHdmv};
}
} // namespace

std::wstring NameOf(const std::wstring& setting)
{
    // The first equals sign divides: "A=B=C" gives "A". Without one, find returns npos and the
    // whole text comes back.
    return setting.substr(0, setting.find(L'='));
}

std::wstring ReadProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& name)
{
    const auto section = FindSection(profile, name);
    CComVariant value;
    return section && SUCCEEDED(section->GetValue(CComBSTR(name), &value)) ? Text(value) : L"";
}

double ReadNumber(IKMTranscoderProfileGeneric* profile, const std::wstring& name)
{
    return WideToDouble(ReadProperty(profile, name).c_str());
}

void SetProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& setting)
{
    const size_t equals = setting.find(L'=');
    if (equals == std::wstring::npos)
        throw Failure{L"--set takes PROPERTY=VALUE, not " + setting};
    const CComBSTR name(setting.substr(0, equals));
    const auto section = FindSection(profile, name.Text());
    if (!section)
        throw Failure{name.Text() + L": no such property; those above can be set", DescribeProperties(profile)};
    if (!IsSettable(section, name))
        throw Failure{name.Text() + L" can't be set"};
    CComBSTR type;
    section->GetValueType(name, &type);
    CComVariant value(setting.substr(equals + 1).c_str());
    // Int64 and Double values are converted before they go in, other types go as text. With "abc"
    // for an Int64, ChangeType fails and SetValue isn't called.
    const VARTYPE wanted = type == KMTValueType::Int64 ? VT_I8 : type == KMTValueType::Double ? VT_R8 : VT_BSTR;
    if (SUCCEEDED(value.ChangeType(wanted)) && SUCCEEDED(section->SetValue(name, value)))
        return;
    // A value that only the other settings rule out is stored all the same.
    CComVariant stored;
    // Compared as texts, because the stored variant may have another type. If the value was stored
    // despite the refusal, the limits beside the other settings explain it; if not, those of the
    // property alone do.
    const bool ruledOut = SUCCEEDED(section->GetValue(name, &stored)) && Text(stored) == Text(value);
    const std::vector<CComVariant> allowed = GetList(GetRestriction(section, name, ruledOut));
    // A value that stands in the list but was refused mustn't be answered with that same list. For
    // a range GetList is empty, so the message below names the bounds.
    if (std::ranges::any_of(allowed, [&](const auto& other) { return Text(other) == Text(value); }))
        throw Failure{setting + L": not possible with what else is set, or in this format"};
    throw Failure{setting + L": not possible; allowed are " + AllowedValues(section, name, ruledOut)};
}

void ApplySettings(IKMTranscoderProfileGeneric* profile, const std::vector<std::wstring>& settings,
                   const std::wstring& output)
{
    std::map<std::wstring, std::wstring> applied; // as the profile has them
    for (const std::wstring& setting : settings)
    {
        const std::wstring name = NameOf(setting);
        const auto container = GetContainer(profile);
        SetProperty(profile, setting);
        // Read back and not taken from the setting, as the profile may write it otherwise, "2.50"
        // as "2.5" for instance. A name given twice replaces its entry, so the later value doesn't
        // clash with the earlier one.
        applied[name] = ReadProperty(profile, name);
        // The encoder's profile is the one setting that may change the container; with another,
        // the output would no longer be what its extension says.
        const bool keepsContainer = name == KMTGeneralProperty::KDProfileType || GetContainer(profile) == container;
        // After A=1 and B=2 both are read again; if A now reads 3, B is reported. The throw leaves
        // the profile as changed so far, so a caller that tries other settings needs a new one.
        if (!keepsContainer || std::ranges::any_of(applied, [&](const auto& other) {
                return ReadProperty(profile, other.first) != other.second;
            }))
            throw Conflict{setting + L": not possible in " + output};
    }
}

void AddSound(IKMTranscoderProfileGeneric* profile, IKMTranscoderProfileGeneric* model)
{
    CComPtr<IKMProfilePropertyContainer> from, to;
    LONG place = 0, count = 0;
    // The count before adding is the index of the new track: with one track there, place is 1.
    profile->GetAudioStreamCount(&place);
    profile->AddAudioStream();
    if (FAILED(model->GetAudioStreamProperties(0, &from)) || FAILED(profile->GetAudioStreamProperties(place, &to)))
        throw Failure{L"the format has no further sound track"};
    // What the others depend on comes first.
    std::vector<CComBSTR> names{KMTAudioProperty::Encoding, KMTAudioProperty::Channels, KMTAudioProperty::BitrateMode};
    // Appends all names of the model's track, so the three above come up again and are set a
    // second time.
    from->GetCount(&count);
    for (LONG i = 0; i < count; ++i)
        from->GetName(i, &names.emplace_back());
    for (const CComBSTR& name : names)
    {
        CComVariant value;
        if (SUCCEEDED(from->GetValue(name, &value)))
            to->SetValue(name, value);
    }
}

const std::wstring* FindSetting(const std::vector<std::wstring>& settings, const std::wstring& name)
{
    // Searches from the end: among A=1, B=2, A=3 the name A finds "A=3", the whole setting and not
    // its value alone. The pointer leads into the caller's vector and lasts while that stays
    // unchanged.
    const auto found =
        std::find_if(settings.rbegin(), settings.rend(), [&](const auto& setting) { return NameOf(setting) == name; });
    return found == settings.rend() ? nullptr : &*found;
}

LONGLONG GetLargestNumber(IKMTranscoderProfileGeneric* profile, const std::wstring& name)
{
    const auto values = GetRestriction(FindSection(profile, name), CComBSTR(name), true);
    CComVariant largest;
    return values && SUCCEEDED(values->GetMaximum(&largest)) ? WideToInt64(Text(largest).c_str()) : 0;
}

std::vector<std::wstring> GetAllowedValues(IKMTranscoderProfileGeneric* profile, const std::wstring& name,
                                           bool besideOtherSettings)
{
    std::vector<std::wstring> texts;
    for (const CComVariant& value :
         GetList(GetRestriction(FindSection(profile, name), CComBSTR(name), besideOtherSettings)))
        texts.push_back(Text(value));
    return texts;
}
