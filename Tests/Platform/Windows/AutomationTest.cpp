/*
 * Checks strings, variants and the CComUtils copy helpers against fixed results, down to byte
 * lengths, error codes and reference counts. Conversions are driven by a table, whose failing rows
 * also prove that the target stays as it was. A COM object without behaviour of its own makes
 * visible when variants and pointers take or drop a reference, while strings and arrays have to be
 * duplicated instead.
 */
#include <comutils.h>

#include <gtest/gtest.h>

#include <cmath>

namespace
{
// Serves as something to be counted: a variant needs an IDispatch to hold, and the tests read
// m_dwRef without calling its methods.
struct Counted : CComObjectRootEx<CComMultiThreadModel>, IDispatch
{
    BEGIN_COM_MAP(Counted)
    COM_INTERFACE_ENTRY(IDispatch)
    END_COM_MAP()
    HRESULT GetTypeInfoCount(UINT*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(UINT, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(REFIID, LPOLESTR*, UINT, LCID, DISPID*) override { return E_NOTIMPL; }
    HRESULT Invoke(DISPID, REFIID, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, UINT*) override { return E_NOTIMPL; }
};

// Stores the value as a 64-bit integer and then changes the tag alone, which gives types that no
// constructor offers, such as VT_NULL or VT_PTR. Don't use it for types that own something, as the
// destructor would try to free the number.
CComVariant Typed(VARTYPE type, LONGLONG value)
{
    CComVariant variant(value);
    variant.vt = type;
    return variant;
}
} // namespace

TEST(Bstr, KeepsItsLengthInBytes)
{
    const BSTR text = SysAllocString(L"aü");
    EXPECT_EQ(SysStringLen(text), 2u);
    // wchar_t has four bytes here, so two characters make 8.
    EXPECT_EQ(SysStringByteLen(text), 8u);
    SysFreeString(text);
    const BSTR bytes = SysAllocStringByteLen("abcde", 5);
    EXPECT_EQ(SysStringByteLen(bytes), 5u);
    // The length in characters is rounded down: 5 bytes hold one whole character of four.
    EXPECT_EQ(SysStringLen(bytes), 1u);
    CComBSTR owner, copy;
    // The string now belongs to owner, which is why bytes is not freed by hand.
    owner.Attach(bytes);
    EXPECT_EQ(owner.CopyTo(&copy), S_OK);
    // Copying by characters would lose the fifth byte. The three zeros after it are compared too.
    EXPECT_EQ(memcmp(copy.m_str, "abcde\0\0\0", 8), 0);
    EXPECT_EQ(SysAllocString(nullptr), nullptr);
    EXPECT_EQ(SysStringLen(nullptr), 0u);
    SysFreeString(nullptr);
    // With the length given, the zero in the middle counts as a character and does not end the
    // text.
    const BSTR withZero = SysAllocStringLen(L"a\0b", 3);
    EXPECT_EQ(SysStringLen(withZero), 3u);
    SysFreeString(withZero);
}

TEST(Bstr, IsComparedByCharacter)
{
    const auto compare = [](const wchar_t* a, const wchar_t* b) {
        return VarBstrCmp(CComBSTR(a), CComBSTR(b), LOCALE_USER_DEFAULT, 0);
    };
    // A null BSTR stands for the empty text, so the two are equal.
    EXPECT_EQ(compare(nullptr, L""), VARCMP_EQ);
    EXPECT_EQ(compare(L"a", L"A"), VARCMP_GT);
    EXPECT_EQ(compare(L"a", L"ab"), VARCMP_LT);
}

TEST(Variant, ChangesItsType)
{
    const CComVariant null = Typed(VT_NULL, 0);
    struct Case
    {
        CComVariant from;
        VARTYPE type;
        CComVariant to; // or VT_ERROR's place: the failure in lVal
        HRESULT hr = S_OK;
        WORD flags = 0;
    };
    // Halves go to the even neighbour: 2.5 gives 2, 3.5 gives 4 and -2.5 gives -2, for numbers and
    // texts alike. True is -1 as a number. Text may have blanks around it, but a rest such as the
    // x in "12x" is a mismatch, while a number too large for the type is an overflow.
    const Case cases[] = {
        {2.5, VT_I4, 2},
        {3.5, VT_I4, 4},
        {-2.5, VT_I8, LONGLONG{-2}},
        {3e9, VT_I4, {}, DISP_E_OVERFLOW},
        {3e9, VT_UI4, 3000000000u},
        {std::nan(""), VT_I4, {}, DISP_E_OVERFLOW},
        {-1, VT_UI4, {}, DISP_E_OVERFLOW},
        {40000, VT_I2, {}, DISP_E_OVERFLOW},
        {5, VT_BOOL, true},
        {true, VT_I4, -1},
        {INT64_MAX, VT_R8, 9223372036854775807.0},
        {LONGLONG{7}, VT_INT, Typed(VT_INT, 7)},
        {L" -12 ", VT_I4, -12},
        {L"12x", VT_I4, {}, DISP_E_TYPEMISMATCH},
        {L"abc", VT_R8, {}, DISP_E_TYPEMISMATCH},
        {L"", VT_I4, {}, DISP_E_TYPEMISMATCH},
        {L"0x10", VT_I4, {}, DISP_E_TYPEMISMATCH},
        {L"9223372036854775807", VT_I8, INT64_MAX},
        {L"9223372036854775808", VT_I8, {}, DISP_E_OVERFLOW},
        {L"0.1", VT_R8, 0.1},
        {L"1e400", VT_R8, {}, DISP_E_OVERFLOW},
        {L"2.5", VT_I4, 2},
        {L"True", VT_BOOL, true},
        {L"-1", VT_BOOL, true},
        {L"0", VT_BOOL, false},
        {-7, VT_BSTR, L"-7"},
        {0.1, VT_BSTR, L"0.1"},
        {1.0, VT_BSTR, L"1"},
        {true, VT_BSTR, L"-1"},
        {true, VT_BSTR, L"True", S_OK, VARIANT_ALPHABOOL},
        {false, VT_BSTR, L"False", S_OK, VARIANT_ALPHABOOL},
        {{}, VT_I4, 0},
        {{}, VT_BSTR, L""},
        {null, VT_I4, {}, DISP_E_TYPEMISMATCH},
        {null, VT_BSTR, {}, DISP_E_TYPEMISMATCH},
        {static_cast<IUnknown*>(nullptr), VT_I4, {}, DISP_E_TYPEMISMATCH},
        {1, VT_UNKNOWN, {}, DISP_E_TYPEMISMATCH},
        {Typed(VT_PTR, 8), VT_I8, {}, DISP_E_TYPEMISMATCH},
    };
    for (size_t i = 0; i < std::size(cases); ++i)
    {
        const Case& c = cases[i];
        // A value that no row expects, so that a failed conversion which still wrote to its target
        // is noticed.
        CComVariant out(4711);
        EXPECT_EQ(VariantChangeTypeEx(&out, &c.from, LOCALE_USER_DEFAULT, c.flags, c.type), c.hr) << i;
        if (FAILED(c.hr))
        {
            EXPECT_TRUE(out.vt == VT_I4 && out.lVal == 4711) << i; // untouched
            continue;
        }
        EXPECT_EQ(out.vt, c.to.vt) << i;
        // Equal strings lie at different addresses and are compared by content. For the other
        // types llVal takes in all eight bytes, so doubles have to match bit for bit.
        if (out.vt == VT_BSTR)
            EXPECT_EQ(CComBSTR(out.bstrVal), CComBSTR(c.to.bstrVal)) << i;
        else
            EXPECT_EQ(out.llVal, c.to.llVal) << i;
    }
}

TEST(Variant, ChangesInPlace)
{
    CComVariant value(L"12");
    // Source and target are the same variant here, so the old text must be read before it is
    // freed.
    EXPECT_EQ(value.ChangeType(VT_I4), S_OK);
    EXPECT_EQ(value.lVal, 12);
    EXPECT_EQ(value.ChangeType(VT_BSTR), S_OK);
    EXPECT_STREQ(value.bstrVal, L"12");
}

TEST(Variant, CountsObjectsAndCopiesTheRest)
{
    CComObject<Counted>* object = nullptr;
    ASSERT_EQ(CComUtils::CreateComObject(&object), S_OK);
    {
        CComVariant holder(object), copy(holder), other;
        // One reference is the test's own, from CreateComObject, and one belongs to each of the
        // two variants.
        EXPECT_EQ(object->m_dwRef, 3);
        EXPECT_EQ(VariantChangeType(&other, &copy, 0, VT_DISPATCH), S_OK);
        EXPECT_EQ(object->m_dwRef, 4);
        CComPtr<IDispatch> found;
        EXPECT_EQ(CComUtils::CopyVariantToComPointer(&other, &found), S_OK);
        EXPECT_EQ(CComUtils::VariantCopyTo(other, &found), S_OK);
        // The second copy into found replaces the first and has to release it, so two calls add
        // one reference: 4 becomes 5.
        EXPECT_EQ(object->m_dwRef, 5);
    }
    // Everything in the block has let go; the Release below gives back the test's own reference
    // and ends the object.
    EXPECT_EQ(object->m_dwRef, 1);
    object->Release();

    CComVariant text(L"text"), array;
    CComVariant copy(text);
    // Each variant frees its own string, and further down its own array, so sharing the pointer
    // would free it twice.
    EXPECT_NE(copy.bstrVal, text.bstrVal);
    array.vt = VT_ARRAY | VT_UI1;
    array.parray = SafeArrayCreateVector(VT_UI1, 0, 3);
    copy = array;
    EXPECT_NE(copy.parray, array.parray);
    EXPECT_EQ(copy.parray->rgsabound[0].cElements, 3u);
}

TEST(VariantCopyTo, ConvertsOrLeavesTheTargetAlone)
{
    LONG number = 5;
    EXPECT_EQ(CComUtils::VariantCopyTo(CComVariant(L"17"), &number), S_OK);
    EXPECT_EQ(number, 17);
    EXPECT_EQ(CComUtils::VariantCopyTo(CComVariant(L"x"), &number), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(number, 17);
    CComBSTR text;
    EXPECT_EQ(CComUtils::VariantCopyTo(CComVariant(true), &text), S_OK);
    // Unlike the plain conversion to VT_BSTR in the table above, which gives "-1", this helper
    // writes the word.
    EXPECT_STREQ(text, L"True");
    EXPECT_EQ(CComUtils::VariantCopyTo(CComVariant(1), static_cast<LONG*>(nullptr)), E_INVALIDARG);
    CComPtr<IDispatch> object;
    // The temporary lives until the end of the full expression, so its address is valid during the
    // call. A number is not converted to an object.
    EXPECT_EQ(CComUtils::CopyVariantToComPointer(&static_cast<const VARIANT&>(CComVariant(1)), &object), E_FAIL);
}
