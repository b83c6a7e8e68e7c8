#include "Components/Services/Properties.h"

#include <gtest/gtest.h>

namespace
{
CComPtr<IKMCFPropertyHolder> MakeHolder()
{
    CComPtr<IKMCFPropertyHolder> holder;
    EXPECT_EQ(Services::CreatePropertyHolder(&holder), S_OK);
    return holder;
}

TEST(PropertyHolder, BothFacesTellTheSame)
{
    const auto holder = MakeHolder();
    const CComQIPtr<IKMCFTypedContainer> typed(holder);
    ASSERT_TRUE(typed);
    const CComBSTR length(L"length"), size(L"size");

    // Written typed, read as a value.
    EXPECT_EQ(typed->SetDimension(size, 720, 576), S_OK);
    CComPtr<IKMCFPropertyValue> value, width;
    EXPECT_EQ(holder->GetValue(size, &value), S_OK);
    const CComQIPtr<IKMCFPropertyValueDimension> dimension(value);
    ASSERT_TRUE(dimension);
    CComPtr<IKMCFPropertyType> type;
    CComBSTR typeName;
    EXPECT_EQ(dimension->GetType(&type), S_OK);
    EXPECT_EQ(type->GetTypeName(&typeName), S_OK);
    EXPECT_STREQ(typeName, L"KMCF.PVT.Dimension");
    EXPECT_EQ(dimension->GetSubValue(CComBSTR(L"Width"), &width), S_OK);
    LONG number = 0;
    EXPECT_EQ(CComQIPtr<IKMCFPropertyValueLong>(width)->GetValue(&number), S_OK);
    EXPECT_EQ(number, 720);

    // Written as a value, read typed; the holder keeps a copy.
    EXPECT_EQ(holder->CreateValue(CComBSTR(L"KMCF.PVT.Double"), &value), S_OK);
    const CComQIPtr<IKMCFPropertyValueDouble> real(value);
    ASSERT_TRUE(real);
    real->SetValue(12.5);
    EXPECT_EQ(holder->SetValue(length, value), S_OK);
    real->SetValue(99);
    double seconds = 0;
    EXPECT_EQ(typed->GetDouble(length, &seconds), S_OK);
    EXPECT_EQ(seconds, 12.5);

    // What is absent or of another type.
    EXPECT_EQ(typed->GetLong(length, &number), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(holder->GetValue(CComBSTR(L"LENGTH"), &value), S_OK);
    EXPECT_FALSE(value);
    EXPECT_LT(holder->CreateValue(CComBSTR(L"KMCF.PVT.Other"), &value), 0);
}

TEST(PropertyCollection, KeepsTheOrderInWhichNamesCame)
{
    const auto holder = MakeHolder();
    for (const auto& [name, value] : std::initializer_list<std::pair<const wchar_t*, Services::PropertyValue>>{
             {L"z", 1}, {L"a", L"text"}, {L"m", 0.5}, {L"z", 2}})
        EXPECT_EQ(Services::SetProperty(holder, name, value), S_OK);
    CComPtr<IKMCFPropertyCollection> collection;
    CComPtr<IKMCFPropertyView> view;
    CComPtr<IKMCFPropertyViewEnumerator> entries;
    ASSERT_EQ(holder->GetPropertyCollection(&collection), S_OK);
    ASSERT_EQ(collection->GetView(&view), S_OK);
    ASSERT_EQ(view->GetEnumerator(&entries), S_OK);

    std::wstring seen;
    VARIANT_BOOL current = VARIANT_FALSE;
    CComBSTR name;
    EXPECT_LT(entries->GetName(&name), 0); // before the first
    while (entries->Next(&current) == S_OK && current)
    {
        CComVariant value;
        EXPECT_EQ(entries->GetName(&name), S_OK);
        EXPECT_EQ(entries->GetValue(&value), S_OK);
        EXPECT_EQ(value.ChangeType(VT_BSTR), S_OK);
        seen += name.Text() + L"=" + value.bstrVal + L" ";
    }
    EXPECT_EQ(seen, L"z=2 a=text m=0.5 ");
    CComVariant missing;
    EXPECT_LT(view->Read(CComBSTR(L"none"), &missing), 0);
}

TEST(StringList, GivesItsTextsThroughTheConstantView)
{
    CComPtr<IKMCFStringList> list;
    CComPtr<IKMCFConstStringList> view;
    ASSERT_EQ(list.CoCreateInstance(CLSID_KMCFStringList), S_OK);
    ASSERT_EQ(list->GetConstAccessor(&view), S_OK);
    list->Add(CComBSTR(L"one"));
    list->Add(nullptr);
    LONG count = 0;
    CComBSTR text;
    EXPECT_EQ(view->GetCount(&count), S_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(view->GetItem(0, &text), S_OK);
    EXPECT_STREQ(text, L"one");
    EXPECT_LT(view->GetItem(2, &text), 0);
}
} // namespace
