/*
 * Writes encoder parameters through the KDHelper setters and reads them back, once for the stored
 * type and once for the fallback values. The helpers take a plain object and look for a parameter
 * set behind it: EncoderProfile holds a real one, ForgetfulSet is a misleading one, and a stream
 * has none at all. A getter that finds no usable value gives the default passed to it.
 */
#include "EncoderProfile.h"

using namespace KDHelper;

namespace
{
// Fills in a value and says that there is none.
class ForgetfulSet : public FakeObject<IParamSet, IObjectParamSet>
{
public:
    HRESULT GetValue(const char*, VARIANT* value, const char*) override
    {
        *value = {.vt = VT_INT, .intVal = 7};
        // S_FALSE counts as success for SUCCEEDED, so a getter that checks no further would return
        // this 7 instead of the default.
        return S_FALSE;
    }
    HRESULT SetValue(const char*, const VARIANT*, const char*) override { return E_FAIL; }
    HRESULT SetParamSet(IParamSet*, const char*) override { return E_NOTIMPL; }
    HRESULT GetParamSet(IParamSet** out, const char*) override { return CComPtr<IParamSet>(this).CopyTo(out); }
};
} // namespace

TEST(EncoderParameters, KeepTheTypeOfTheirSetter)
{
    const auto profile = Make<EncoderProfile>();
    const auto object = profile->GetUnknown();
    SetParamInt(object, -1, "int", "g");
    SetParamUInt(object, 1, "uint", "g");
    SetParamUnsigned(object, 1, "unsigned", "g");
    SetParamLong(object, 1, "long", "g");
    SetParamDouble(object, 1, "double", "g");
    SetParamInt64(object, 1, "int64", "g");
    SetParamString(object, {}, "string", "g");
    SetParamStringAt(object, L"x", "name", -1, "g");
    SetParamStringAt(object, L"x", "name", 0, "g", "avc");
    const std::pair<const char*, VARTYPE> types[] = {
        {"int", VT_INT},  {"uint", VT_UI4},    {"unsigned", VT_UINT}, {"long", VT_I4},         {"double", VT_R8},
        {"int64", VT_I8}, {"string", VT_BSTR}, {"name.-1", VT_BSTR},  {"name.avc.0", VT_BSTR},
    };
    for (const auto& [key, type] : types)
    {
        CComVariant value;
        // Reads from the set itself, since a getter of KDHelper could convert the value and hide a
        // wrong type.
        EXPECT_EQ(profile->set->GetValue(key, &value, "g"), S_OK) << key;
        EXPECT_EQ(value.vt, type) << key;
    }
}

TEST(EncoderParameters, GiveDefaultsForWhatIsNotThere)
{
    const auto profile = Make<EncoderProfile>();
    profile->Text("text", "g", L"12");
    profile->Text("word", "g", L"twelve");
    EXPECT_EQ(GetParamInt(profile->GetUnknown(), "text", "g", 5), 12);
    EXPECT_EQ(GetParamInt(profile->GetUnknown(), "word", "g", 5), 5);
    // Without its group the key is not found, although text exists in g.
    EXPECT_EQ(GetParamUInt(profile->GetUnknown(), "text", nullptr, 5), 5u);
    EXPECT_EQ(GetParamInt(Make<ForgetfulSet>()->GetUnknown(), "text", "g", 5), 5);
    CComPtr<IStream> other;
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &other), S_OK);
    SetParamInt(other, 1, "text", "g");
    EXPECT_EQ(GetParamString(other, "text", "g", L"none").Text(), L"none");
    EXPECT_EQ(GetParamInt(nullptr, "text", "g", 5), 5);
    // A missing part leaves no separator behind, and two missing parts give an empty key.
    EXPECT_EQ(MakeParamKey("constraints", nullptr) + MakeParamKey(nullptr, "avc") + MakeParamKey(nullptr, nullptr),
              "constraintsavc");
}
