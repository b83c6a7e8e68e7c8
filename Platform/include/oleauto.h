// Automation: BSTR, VARIANT and the interfaces around them.
#pragma once

#include <objbase.h>

// A text with its length in bytes in front of it: 4 bytes a character, the terminator isn't counted. Null is a text
// too.
using BSTR = wchar_t*;
BSTR SysAllocString(const OLECHAR* text);
// The length counts characters, and the text may contain zeros; a search for the terminator would
// cut such a text short.
BSTR SysAllocStringLen(const OLECHAR* text, UINT length);
BSTR SysAllocStringByteLen(const char* bytes, UINT size);
void SysFreeString(BSTR text);
UINT SysStringLen(BSTR text);
// In bytes: "abc" gives 12 here and 3 from SysStringLen.
UINT SysStringByteLen(BSTR text);
// All four are success codes and VARCMP_LT equals S_OK, so a result is compared with VARCMP_EQ; a
// test against S_OK would find the smaller text, not the equal one.
enum : HRESULT
{
    VARCMP_LT = 0,
    VARCMP_EQ = 1,
    VARCMP_GT = 2,
    VARCMP_NULL = 3,
};
HRESULT VarBstrCmp(BSTR a, BSTR b, LCID locale, ULONG flags);

using VARTYPE = uint16_t;
enum : VARTYPE
{
    VT_EMPTY = 0,
    VT_NULL = 1,
    VT_I2 = 2,
    VT_I4 = 3,
    VT_R4 = 4,
    VT_R8 = 5,
    VT_BSTR = 8,
    VT_DISPATCH = 9,
    VT_BOOL = 11,
    VT_UNKNOWN = 13,
    VT_UI1 = 17,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
    VT_INT = 22,
    VT_UINT = 23,
    VT_PTR = 26,
    // Combined with an element type: an array of bytes is VT_ARRAY | VT_UI1, 0x2011.
    VT_ARRAY = 0x2000,
    VT_BYREF = 0x4000,
};

struct SAFEARRAYBOUND
{
    // The valid indices run from lLbound to lLbound + cElements - 1; with 0 elements there are
    // none.
    ULONG cElements;
    LONG lLbound;
};
// One dimension, plain bytes: copied and freed with its VARIANT.
struct SAFEARRAY
{
    VARTYPE type;
    ULONG cbElements;
    SAFEARRAYBOUND rgsabound[1];
    void* pvData;
};
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, LONG lowerBound, ULONG count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** out);

struct IDispatch;
struct VARIANT
{
    VARTYPE vt;
    WORD wReserved1, wReserved2, wReserved3;
    union {
        LONGLONG llVal; // first: an empty VARIANT is all zeros
        int16_t iVal;
        LONG lVal;
        FLOAT fltVal;
        double dblVal;
        BSTR bstrVal;
        IDispatch* pdispVal;
        VARIANT_BOOL boolVal;
        IUnknown* punkVal;
        BYTE bVal;
        ULONG ulVal;
        ULONGLONG ullVal;
        INT intVal;
        UINT uintVal;
        void* byref;
        SAFEARRAY* parray;
    };
};
// vt and the three reserved words take 8 bytes, the union another 8.
static_assert(sizeof(VARIANT) == 16);

// Makes the name of a member usable as in the platform's headers.
#define V_VT(v) ((v)->vt)

// For memory that holds nothing yet. VariantClear frees what vt names, so on memory that wasn't
// initialised it could free a stray pointer.
void VariantInit(VARIANT* value);
HRESULT VariantClear(VARIANT* value);
// The target is cleared first, so it must be initialised too.
HRESULT VariantCopy(VARIANT* target, const VARIANT* source);
#define VARIANT_ALPHABOOL 2
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, WORD flags, VARTYPE type);
HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, LCID locale, WORD flags, VARTYPE type);

using DISPID = LONG;
#define DISPATCH_METHOD 1
struct DISPPARAMS
{
    // f(a, b, c) arrives with c in rgvarg[0] and a in rgvarg[2].
    VARIANT* rgvarg; // last argument first
    DISPID* rgdispidNamedArgs;
    UINT cArgs, cNamedArgs;
};
struct EXCEPINFO
{
    WORD wCode;
    // Filled by the object that is called, freed by the caller of Invoke.
    BSTR bstrSource, bstrDescription;
    SCODE scode;
};
struct ITypeInfo;
struct IDispatch : IUnknown
{
    static constexpr IID iid = "{00020400-0000-0000-C000-000000000046}"_guid;
    virtual HRESULT GetTypeInfoCount(UINT* count) = 0;
    virtual HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** out) = 0;
    virtual HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) = 0;
    virtual HRESULT Invoke(DISPID member, REFIID id, LCID locale, WORD flags, DISPPARAMS* parameters, VARIANT* result,
                           EXCEPINFO* exception, UINT* badArgument) = 0;
};

struct IErrorLog;
struct IPropertyBag : IUnknown
{
    static constexpr IID iid = "{55272A00-42CB-11CE-8135-00AA004BB851}"_guid;
    // On entry vt of the value names the type wanted; VT_EMPTY leaves the choice to the bag.
    virtual HRESULT Read(LPCOLESTR name, VARIANT* value, IErrorLog* log) = 0;
    virtual HRESULT Write(LPCOLESTR name, VARIANT* value) = 0;
};
