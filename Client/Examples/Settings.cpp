// Settings: prints what a settings dialog would offer for each typed profile: its properties, their values, what they
// allow and what that depends on.
#include "../Failure.h"

#include <KMTProfileHelpers.h>
#include <UnfinishedFiles.h>
#include <comutils.h>

#include <cstdio>

namespace
{
// Takes the variant by value because ChangeType converts it in place. A value that has no form as
// text gives an empty string.
std::wstring Text(CComVariant value)
{
    return SUCCEEDED(value.ChangeType(VT_BSTR)) && value.bstrVal ? value.bstrVal : L"";
}

// Reads one allowed value with the call that fits its type. Other types, and typed calls that
// fail, end at GetStringValue, so the entry may still come out as text.
std::wstring ListEntry(IKMTranscoderProfileHelper* helper, BSTR name, HelperValueType type, LONG index)
{
    LONG whole = 0;
    double number = 0;
    GUID id{};
    CComBSTR text;
    if (type == HelperValueType_Long && SUCCEEDED(helper->GetLongValue(name, index, &whole)))
        return Text(whole);
    if (type == HelperValueType_Double && SUCCEEDED(helper->GetDoubleValue(name, index, &number)))
        return Text(number);
    if (type == HelperValueType_Guid && SUCCEEDED(helper->GetGuidValue(name, index, &id)))
        helper->GuidToString(id, &text);
    else
        helper->GetStringValue(name, index, &text);
    return text.Text();
}

// Describes what a property may be, by the kind of its restriction: a range as "1 to 5", a switch
// as "on, off" or "fixed", and the rest as a list of values. A range or switch that can't be read
// falls through to the list.
std::wstring Allowed(IKMTranscoderProfileHelper* helper, BSTR name)
{
    HelperValueType type{};
    HelperRestrictionKind kind{};
    Check(helper->GetPropertyInfo(name, &type, &kind), L"no such property");
    if (kind == HelperRestrictionKind_Range)
    {
        // The calls fill three numbers, of which the first two are printed as the ends of the
        // range.
        LONG whole[3]{};
        double number[3]{};
        if (type == HelperValueType_Long && SUCCEEDED(helper->GetLongRange(name, whole, whole + 1, whole + 2)))
            return Text(whole[0]) + L" to " + Text(whole[1]);
        // Also reached by a whole number whose own range call failed.
        if (SUCCEEDED(helper->GetDoubleRange(name, number, number + 1, number + 2)))
            return Text(number[0]) + L" to " + Text(number[1]);
    }
    HelperBoolMode mode{};
    if (kind == HelperRestrictionKind_Boolean && SUCCEEDED(helper->GetBoolMode(name, &mode)))
        return mode == HelperBoolMode_Any ? L"on, off" : L"fixed";
    std::wstring list;
    // Stays 0 if the count can't be read, which leaves the list empty.
    LONG count = 0;
    helper->GetValueCount(name, &count);
    for (LONG i = 0; i < count; ++i)
        list += (i ? L", " : L"") + ListEntry(helper, name, type, i);
    return list;
}

// Prints one helper: its key, a line for each property, then each supported extension by calling
// itself with two more spaces of indent. So the depth of the output follows the nesting of the
// extensions.
void Walk(IKMTranscoderProfileHelper* helper, const CComBSTR& key, int indent)
{
    // Cuts the key at its first "..", so "a..b" is printed as "a". Without one, find gives npos
    // and substr keeps the whole key. The empty string padded to indent makes the leading spaces.
    std::printf("%*s%s\n", indent, "", Utf8FromWide(key.Text().substr(0, key.Text().find(L".."))).c_str());
    LONG count = 0;
    helper->GetPropertyCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR name;
        CComVariant value;
        Check(helper->GetPropertyName(i, &name), L"no such property");
        helper->GetValue(name, &value); // puts right what isn't allowed
        std::wstring line = name.Text() + L" = " + Text(value) + L" (" + Allowed(helper, name) + L")";

        // A dialog asks again what is allowed whenever one of these is changed by SetValue.
        LONG dependencies = 0;
        helper->GetDependencyCount(name, &dependencies);
        for (LONG k = 0; k < dependencies; ++k)
        {
            CComBSTR other;
            helper->GetDependencyName(name, k, &other);
            // The first name is led in by " follows " and the others by commas, as in "x = 1 (1 to
            // 5) follows y, z".
            line += (k ? L", " : L" follows ") + other.Text();
        }
        std::printf("%*s%s\n", indent + 2, "", Utf8FromWide(line).c_str());
    }
    // From here on count is the number of extensions, no longer that of properties.
    helper->GetExtensionCount(&count);
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR extension;
        CComPtr<IKMTranscoderProfileHelper> child;
        VARIANT_BOOL isSupported = VARIANT_FALSE;
        helper->GetExtensionKey(i, &extension);
        helper->IsExtensionSupported(extension, &isSupported);
        // Extensions that aren't supported, or that give no helper, are passed over without a
        // message, as not every profile has them all.
        if (isSupported && SUCCEEDED(helper->GetExtensionHelper(extension, &child)) && child)
            Walk(child, extension, indent + 2);
    }
}
} // namespace

int main()
try
{
    CleanUpOnSignals();
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    CComPtr<IKMTProfileHelperFactory> factory;
    Check(factory.CoCreateInstance(CLSID_KMTProfileHelperFactory), L"the engine can't be loaded");
    // Each kind has its own numbering of types, so the count and the keys are asked for with the
    // same kind that the helper is then made for. A type without a helper ends the program.
    for (const ProfileHelperKind kind : {ProfileHelperKind_AudioOnly, ProfileHelperKind_AudioVideo})
    {
        LONG count = 0;
        Check(factory->GetProfileTypeCount(kind, &count), L"the engine lists no profiles");
        for (LONG i = 0; i < count; ++i)
        {
            CComBSTR type;
            CComPtr<IKMTranscoderProfileHelper> helper;
            Check(factory->GetProfileTypeKey(kind, i, &type), L"the engine lists no profiles");
            Check(factory->CreateHelper(type, kind, &helper), type.Text() + L" has no helper");
            Walk(helper, type, 0);
        }
    }
}
catch (const std::exception& failure)
{
    return Report(failure);
}
