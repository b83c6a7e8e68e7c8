#include "HelperClient.h"

#include <sstream>

namespace
{
std::vector<std::pair<std::string, std::wstring>> Split(const std::string& assignments)
{
    std::vector<std::pair<std::string, std::wstring>> pairs;
    std::istringstream words(assignments);
    for (std::string word; words >> word;)
        pairs.emplace_back(word.substr(0, word.find('=')), WideFromUtf8(word.substr(word.find('=') + 1)));
    return pairs;
}

void AddProperties(IKMTranscoderProfileHelper* helper, const std::string& prefix,
                   std::vector<HelperClient::Property>& all)
{
    LONG count = 0;
    EXPECT_EQ(helper->GetPropertyCount(&count), S_OK);
    for (LONG i = 0; i < count; ++i)
    {
        HelperClient::Property property = {helper};
        EXPECT_EQ(helper->GetPropertyName(i, &property.name), S_OK);
        EXPECT_EQ(helper->GetPropertyInfo(property.name, &property.type, &property.kind), S_OK);
        property.path = prefix + Utf8FromWide(property.name.Text());
        all.push_back(property);
    }
}

CComVariant GetListed(const HelperClient::Property& property, LONG index)
{
    CComBSTR text;
    LONG whole = 0;
    double number = 0;
    GUID id{};
    IKMTranscoderProfileHelper& helper = *property.helper;
    const HelperValueType type = property.type;
    const HRESULT hr = type == HelperValueType_String   ? helper.GetStringValue(property.name, index, &text)
                       : type == HelperValueType_Long   ? helper.GetLongValue(property.name, index, &whole)
                       : type == HelperValueType_Double ? helper.GetDoubleValue(property.name, index, &number)
                                                        : helper.GetGuidValue(property.name, index, &id);
    EXPECT_EQ(hr, S_OK) << property.path;
    return type == HelperValueType_String   ? CComVariant(text)
           : type == HelperValueType_Long   ? CComVariant(whole)
           : type == HelperValueType_Double ? CComVariant(number)
                                            : CComVariant(GuidToText(id).c_str());
}
} // namespace

CComPtr<IKMTProfileHelperFactory> HelperFactory()
{
    CComPtr<IKMTProfileHelperFactory> factory;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMTProfileHelperFactory), S_OK);
    return factory;
}

std::vector<std::pair<std::wstring, ProfileHelperKind>> AllHelperTypes()
{
    std::vector<std::pair<std::wstring, ProfileHelperKind>> types;
    const auto factory = HelperFactory();
    ProfileHelperKind kind{};
    CComBSTR key;
    for (LONG i = 0; factory->GetKind(i, &kind) == S_OK; ++i)
        for (LONG j = 0; factory->GetProfileTypeKey(kind, j, &key) == S_OK; ++j)
            types.emplace_back(key.Text(), kind);
    types.emplace_back(KMT_PROFILETYPE_VIDEO_FLV, AudioVideo);
    return types;
}

std::string Show(const VARIANT& value)
{
    CComVariant text;
    EXPECT_EQ(text.ChangeType(VT_BSTR, &value), S_OK);
    return Utf8FromWide(CComBSTR(text.bstrVal).Text());
}

std::vector<CComVariant> HelperClient::Property::Offers() const
{
    std::vector<CComVariant> offers;
    LONG count = 0, whole[3]{};
    double number[3]{};
    HelperBoolMode mode{};
    HRESULT hr = S_OK;
    if (kind == HelperRestrictionKind_List)
    {
        hr = helper->GetValueCount(name, &count);
        for (LONG i = 0; i < count; ++i)
            offers.push_back(GetListed(*this, i));
    }
    else if (kind == HelperRestrictionKind_Range && type == HelperValueType_Long)
    {
        hr = helper->GetLongRange(name, whole, whole + 1, whole + 2);
        offers = {whole[0], whole[1]};
    }
    else if (kind == HelperRestrictionKind_Range)
    {
        hr = helper->GetDoubleRange(name, number, number + 1, number + 2);
        offers = {number[0], number[1]};
    }
    else if (kind == HelperRestrictionKind_Boolean)
    {
        hr = helper->GetBoolMode(name, &mode);
        if (mode != HelperBoolMode_TrueOnly)
            offers.emplace_back(false);
        if (mode != HelperBoolMode_FalseOnly)
            offers.emplace_back(true);
    }
    EXPECT_EQ(hr, S_OK) << path;
    return offers;
}

std::vector<std::string> HelperClient::Property::Dependencies() const
{
    std::vector<std::string> names;
    LONG count = 0;
    CComBSTR dependency;
    EXPECT_EQ(helper->GetDependencyCount(name, &count), S_OK);
    for (LONG i = 0; helper->GetDependencyName(name, i, &dependency) == S_OK; ++i)
        names.push_back(Utf8FromWide(dependency.Text()));
    EXPECT_EQ(std::ssize(names), count);
    return names;
}

HelperClient::HelperClient(const std::wstring& type, ProfileHelperKind kind)
{
    EXPECT_EQ(HelperFactory()->CreateHelper(CComBSTR(type), kind, &helper), S_OK);
}

std::vector<HelperClient::Property> HelperClient::Properties() const
{
    std::vector<Property> all;
    AddProperties(helper, "", all);
    CComBSTR key;
    for (LONG i = 0; helper->GetExtensionKey(i, &key) == S_OK; ++i)
    {
        const std::string name = Utf8FromWide(key.Text().substr(0, key.Text().find(L"..")));
        CComPtr<IKMTranscoderProfileHelper> extension;
        if (helper->GetExtensionHelper(key, &extension) == S_OK)
            AddProperties(extension, name.substr(name.rfind('.') + 1) + "/", all);
    }
    return all;
}

HelperClient::Property HelperClient::Find(const std::string& path) const
{
    for (const Property& property : Properties())
    {
        if (property.path == path)
            return property;
    }
    throw std::invalid_argument(path);
}

void HelperClient::Set(const Settings& settings) const
{
    for (const auto& [path, text] : Split(settings))
    {
        const Property property = Find(path);
        CComVariant value(text.c_str());
        EXPECT_EQ(property.helper->SetValue(property.name, &value, VARIANT_FALSE), S_OK) << path << " of " << settings;
    }
}

std::string HelperClient::Get(const std::string& path) const
{
    const Property property = Find(path);
    CComVariant value;
    return property.helper->GetValue(property.name, &value) == S_OK ? Show(value) : "refused";
}

std::string HelperClient::Offers(const std::string& path) const
{
    std::string text;
    for (const CComVariant& value : Find(path).Offers())
        text += (text.empty() ? "" : " ") + Show(value);
    return text;
}

CComPtr<IKMTranscoderProfile> HelperClient::Profile() const
{
    CComPtr<IKMTranscoderProfile> profile;
    EXPECT_EQ(helper->GetProfile(&profile), S_OK);
    return profile;
}

CComPtr<IKMTranscoderProfile> ProfileWith(const wchar_t* type, const std::string& elements)
{
    std::wstring xml = TypedProfiles::Save(TypedProfiles::Create(type));
    for (const auto& [element, text] : Split(elements))
    {
        const size_t begin = xml.find(L'>', xml.find(L"<" + WideFromUtf8(element) + L">")) + 1;
        EXPECT_NE(begin, 0u) << element;
        xml.replace(begin, xml.find(L'<', begin) - begin, text);
    }
    CComPtr<IKMTranscoderProfile> profile;
    EXPECT_EQ(TypedProfiles::Read(type, xml, profile), S_OK) << elements;
    return profile;
}
