// BSTR and VARIANT.
#include <atlbase.h>
#include <comutils.h>

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <locale>

// ----------------------------------------------------------------------------------------------------------- BSTR
namespace
{
// Eight bytes rather than four also keep the text on an eight-byte boundary within the block from
// calloc.
constexpr size_t PrefixSize = 8; // the length stands in the last four bytes

// Gives a reference, so Allocate writes the length through it too. The text must not be null and
// must come from Allocate, as the four bytes before it are touched.
uint32_t& ByteLength(BSTR text)
{
    return reinterpret_cast<uint32_t*>(text)[-1];
}

// Gives zeroed memory, so the terminator is already there and callers only copy the content. The
// result points behind the prefix: only SysFreeString may release it, not free.
BSTR Allocate(size_t size)
{
    // The length must fit its 32-bit field, and the margin keeps the rounding and the additions
    // below from wrapping where size_t has 32 bits too.
    if (size > std::numeric_limits<uint32_t>::max() - 64)
        return nullptr;
    // Room for a terminator behind a length that isn't a multiple of a character.
    const size_t whole = (size + sizeof(OLECHAR) - 1) / sizeof(OLECHAR) * sizeof(OLECHAR);
    // With four-byte characters, a size of 5 is rounded to 8, and the block takes 8 + 8 + 4 = 20
    // bytes.
    char* memory = static_cast<char*>(calloc(1, PrefixSize + whole + sizeof(OLECHAR)));
    if (!memory)
        return nullptr;
    const BSTR text = reinterpret_cast<BSTR>(memory + PrefixSize);
    ByteLength(text) = static_cast<uint32_t>(size);
    return text;
}
} // namespace

BSTR SysAllocStringByteLen(const char* bytes, UINT size)
{
    const BSTR text = Allocate(size);
    // Without source bytes the string keeps its full length and stays zeroed, for the caller to
    // fill.
    if (text && bytes)
        memcpy(text, bytes, size);
    return text;
}

BSTR SysAllocStringLen(const OLECHAR* text, UINT length)
{
    // Widened before the multiplication; a 32-bit product could wrap to a small size and pass the
    // limit in Allocate.
    const size_t size = size_t{length} * sizeof(OLECHAR);
    const BSTR copy = Allocate(size);
    if (copy && text)
        memcpy(copy, text, size);
    return copy;
}

BSTR SysAllocString(const OLECHAR* text)
{
    return text ? SysAllocStringLen(text, static_cast<UINT>(wcslen(text))) : nullptr;
}

void SysFreeString(BSTR text)
{
    // Steps back over the prefix to the address calloc gave; null is allowed.
    if (text)
        free(reinterpret_cast<char*>(text) - PrefixSize);
}

UINT SysStringByteLen(BSTR text)
{
    return text ? ByteLength(text) : 0;
}

UINT SysStringLen(BSTR text)
{
    // Rounds down: with four-byte characters, a string of 5 bytes has length 1. Null has length 0.
    return SysStringByteLen(text) / sizeof(OLECHAR);
}

HRESULT VarBstrCmp(BSTR a, BSTR b, LCID locale, ULONG flags)
{
    // Null compares equal to the empty string. The length comes from the prefix, so characters
    // behind an embedded zero count as well.
    const auto view = [](BSTR text) { return std::wstring_view(text ? text : L"", SysStringLen(text)); };
    const int order = view(a).compare(view(b));
    return order < 0 ? VARCMP_LT : order > 0 ? VARCMP_GT : VARCMP_EQ;
}

// ---------------------------------------------------------------------------------------------------------- arrays
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, LONG lowerBound, ULONG count)
{
    const ULONG size = type == VT_UI1                     ? 1
                       : type == VT_I2 || type == VT_BOOL ? 2
                       : type == VT_I4 || type == VT_UI4  ? 4
                                                          : 8;
    // Held by a unique_ptr so that the header is freed if the allocation of the data fails.
    auto array = std::make_unique<SAFEARRAY>(SAFEARRAY{type, size, {{count, lowerBound}}, nullptr});
    // An empty array still gets room for one element, so a null pvData can only mean that memory
    // ran out.
    array->pvData = calloc(count ? count : 1, size);
    return array->pvData ? array.release() : nullptr;
}

HRESULT SafeArrayDestroy(SAFEARRAY* array)
{
    // Mirrors SafeArrayCreateVector: the data comes from calloc, the header from new.
    if (array)
        free(array->pvData);
    delete array;
    return S_OK;
}

HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    // A null array has a null copy, and that is a success.
    if (!array)
        return S_OK;
    *out = SafeArrayCreateVector(array->type, array->rgsabound[0].lLbound, array->rgsabound[0].cElements);
    if (!*out)
        return E_OUTOFMEMORY;
    // Widened first, so that the byte count of a large array doesn't wrap at 32 bits.
    memcpy((*out)->pvData, array->pvData, size_t{array->rgsabound[0].cElements} * array->cbElements);
    return S_OK;
}

// --------------------------------------------------------------------------------------------------------- VARIANT
namespace
{
// Both types keep a counted reference in punkVal, so clearing, copying and converting treat them
// alike.
bool HoldsObject(VARTYPE type)
{
    return type == VT_UNKNOWN || type == VT_DISPATCH;
}

// Wide enough for every integer and every double.
using Number = long double;
// Guards the range checks in WriteInteger. With the 53 digits of a double, the largest unsigned
// 64-bit value, 2^64 - 1, would become 2^64, and a number just out of range would pass.
static_assert(std::numeric_limits<Number>::digits >= 64);

// One row for each type that counts as a number. Convert reads with the row of the source and
// writes with the row of the target, so a new type needs one row and not a function for each pair.
struct NumericType
{
    VARTYPE type;
    Number (*read)(const VARIANT& value);
    bool (*write)(VARIANT* value, Number number); // false: out of range
};

// Also serves boolVal, where VARIANT_TRUE is -1: True converted to VT_I4 gives -1, not 1.
template <auto Member> Number ReadMember(const VARIANT& value)
{
    return value.*Member;
}
template <auto Member> bool WriteInteger(VARIANT* value, Number number)
{
    using Type = std::remove_cvref_t<decltype(value->*Member)>;
    // So 2.5 becomes 2 and 3.5 becomes 4, under the default rounding mode.
    const Number rounded = std::nearbyint(number); // half to even
    // Tested after rounding: 32767.4 fits a 16-bit member, 32767.5 becomes 32768 and doesn't.
    // Written as a negation so that NaN, which fails each comparison, is refused before the cast.
    if (!(rounded >= std::numeric_limits<Type>::min() && rounded <= std::numeric_limits<Type>::max()))
        return false;
    value->*Member = static_cast<Type>(rounded);
    return true;
}
template <auto Member> bool WriteReal(VARIANT* value, Number number)
{
    using Type = std::remove_cvref_t<decltype(value->*Member)>;
    // Infinity and NaN pass, as both real types can hold them; only a finite number beyond the
    // largest value, such as 1e39 for a float, is out of range.
    if (std::isfinite(number) && std::fabs(number) > std::numeric_limits<Type>::max())
        return false;
    value->*Member = static_cast<Type>(number);
    return true;
}
bool WriteBool(VARIANT* value, Number number)
{
    // Anything but zero is true, 0.25 included; there is no rounding first.
    value->boolVal = number != 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return true;
}

// VT_BSTR, VT_EMPTY and the object types have no row; Convert handles them apart.
constexpr NumericType NumericTypes[] = {
    {VT_I2, ReadMember<&VARIANT::iVal>, WriteInteger<&VARIANT::iVal>},
    {VT_I4, ReadMember<&VARIANT::lVal>, WriteInteger<&VARIANT::lVal>},
    {VT_INT, ReadMember<&VARIANT::intVal>, WriteInteger<&VARIANT::intVal>},
    {VT_I8, ReadMember<&VARIANT::llVal>, WriteInteger<&VARIANT::llVal>},
    {VT_UI1, ReadMember<&VARIANT::bVal>, WriteInteger<&VARIANT::bVal>},
    {VT_UI4, ReadMember<&VARIANT::ulVal>, WriteInteger<&VARIANT::ulVal>},
    {VT_UINT, ReadMember<&VARIANT::uintVal>, WriteInteger<&VARIANT::uintVal>},
    {VT_UI8, ReadMember<&VARIANT::ullVal>, WriteInteger<&VARIANT::ullVal>},
    {VT_R4, ReadMember<&VARIANT::fltVal>, WriteReal<&VARIANT::fltVal>},
    {VT_R8, ReadMember<&VARIANT::dblVal>, WriteReal<&VARIANT::dblVal>},
    {VT_BOOL, ReadMember<&VARIANT::boolVal>, WriteBool},
};

const NumericType* FindNumericType(VARTYPE type)
{
    for (const NumericType& row : NumericTypes)
        if (row.type == type)
            return &row;
    return nullptr;
}

// The whole text must be a number; blanks may stand around it.
HRESULT ParseNumber(BSTR text, VARTYPE target, Number* out)
{
    // A null string is read as an empty one, which is no number and ends in DISP_E_TYPEMISMATCH.
    std::wstring_view wide(text ? text : L"", SysStringLen(text));
    // The classic locale keeps the result independent of the locale the process has set.
    while (!wide.empty() && std::isspace(wide.front(), std::locale::classic()))
        wide.remove_prefix(1);
    while (!wide.empty() && std::isspace(wide.back(), std::locale::classic()))
        wide.remove_suffix(1);
    // The words count only for a Boolean target; other text falls through and is read as a number.
    // The sizes are compared first, so that the comparison can't run past the end of the view.
    if (target == VT_BOOL)
        for (const bool value : {false, true})
            if (const std::wstring word = value ? L"True" : L"False";
                wide.size() == word.size() && _wcsnicmp(wide.data(), word.c_str(), word.size()) == 0)
            {
                *out = value;
                return S_OK;
            }
    // std::from_chars takes no leading plus. "+5" becomes "5", while "+-5" keeps its plus and
    // fails below instead of passing as -5.
    if (wide.starts_with(L'+') && wide.size() > 1 && wide[1] != '-')
        wide.remove_prefix(1);
    // Keeps out "inf" and "nan", which from_chars would accept, and leaves only ASCII, so
    // narrowing to char loses nothing.
    if (wide.empty() || wide.find_first_not_of(L"0123456789.eE+-") != wide.npos)
        return DISP_E_TYPEMISMATCH;
    const std::string digits(wide.begin(), wide.end());
    std::from_chars_result result;
    if (target == VT_R8 || target == VT_R4) // rounded once, to the type itself
    {
        double value = 0;
        result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
        *out = value;
    }
    else
        result = std::from_chars(digits.data(), digits.data() + digits.size(), *out);
    // Text left over is an error: "1.5e" stops behind 1.5, and "1-2" stops behind 1.
    if (result.ec == std::errc::invalid_argument || result.ptr != digits.data() + digits.size())
        return DISP_E_TYPEMISMATCH;
    // The text was a well-formed number but out of range for the type it was read into.
    return result.ec == std::errc() ? S_OK : DISP_E_OVERFLOW;
}

// The type must have a row in NumericTypes, since the default case uses the result of the search
// unchecked; Convert makes sure of it.
std::wstring TextOf(const VARIANT& value, WORD flags)
{
    switch (value.vt)
    {
    case VT_R8:
        return DoubleToWide(value.dblVal);
    case VT_R4: {
        // Written from the float itself: 0.1f gives "0.1", while widened to double first it would
        // give 0.10000000149011612.
        char digits[40];
        const auto end = std::to_chars(digits, std::end(digits), value.fltVal);
        return {digits, end.ptr};
    }
    // Apart from the other integers, because values from 2^63 up don't fit the long long of the
    // default case.
    case VT_UI8:
        return std::to_wstring(value.ullVal);
    case VT_BOOL:
        if (flags & VARIANT_ALPHABOOL)
            return value.boolVal ? L"True" : L"False";
        return value.boolVal ? L"-1" : L"0";
    default:
        return std::to_wstring(static_cast<long long>(FindNumericType(value.vt)->read(value)));
    }
}

// Fills an empty VARIANT.
HRESULT Convert(VARIANT* target, const VARIANT& source, WORD flags, VARTYPE type)
{
    // Comes first, so a type without any conversion can still be copied to itself.
    if (source.vt == type)
        return VariantCopy(target, &source);
    if (HoldsObject(source.vt) && HoldsObject(type))
    {
        // A null object converts to a null object of the other type. Otherwise QueryInterface adds
        // the reference that the target then owns.
        if (source.punkVal &&
            FAILED(source.punkVal->QueryInterface(type == VT_DISPATCH ? IDispatch::iid : IUnknown::iid,
                                                  reinterpret_cast<void**>(&target->punkVal))))
            return DISP_E_TYPEMISMATCH;
        target->vt = type;
        return S_OK;
    }
    const NumericType* from = FindNumericType(source.vt);
    const NumericType* to = FindNumericType(type);
    // Must stand before the check of the target's row, as VT_BSTR has none. An empty source gives
    // an empty string.
    if (type == VT_BSTR && (from || source.vt == VT_EMPTY))
    {
        target->bstrVal = SysAllocString(from ? TextOf(source, flags).c_str() : L"");
        // The type is set only once the string exists, so a failure leaves the target empty.
        target->vt = target->bstrVal ? VT_BSTR : VT_EMPTY;
        return target->bstrVal ? S_OK : E_OUTOFMEMORY;
    }
    if (!to || (!from && source.vt != VT_BSTR && source.vt != VT_EMPTY))
        return DISP_E_TYPEMISMATCH;
    // An empty source counts as zero; for text, ParseNumber replaces the value.
    Number number = from ? from->read(source) : 0;
    const HRESULT hr = source.vt == VT_BSTR ? ParseNumber(source.bstrVal, type, &number) : S_OK;
    if (FAILED(hr))
        return hr;
    if (!to->write(target, number))
        return DISP_E_OVERFLOW;
    // Set last: after a failed write the target still says VT_EMPTY and owns nothing.
    target->vt = type;
    return S_OK;
}
} // namespace

// Overwrites without releasing, so it also suits raw memory; a value that owns something needs
// VariantClear.
void VariantInit(VARIANT* value)
{
    *value = VARIANT{};
}

HRESULT VariantClear(VARIANT* value)
{
    if (!value)
        return E_INVALIDARG;
    // The value is emptied before its content is released, so code run by that release finds a
    // valid empty VARIANT and can't release the content twice.
    const VARIANT old = *value;
    VariantInit(value);
    if (old.vt == VT_BSTR)
        SysFreeString(old.bstrVal);
    else if (HoldsObject(old.vt) && old.punkVal)
        old.punkVal->Release();
    else if (old.vt & VT_ARRAY && !(old.vt & VT_BYREF))
        SafeArrayDestroy(old.parray);
    return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source)
{
    if (!target || !source)
        return E_INVALIDARG;
    if (target == source)
        return S_OK;
    // The copy is completed before the target is cleared. If memory runs out, the target keeps its
    // old value, and a source kept alive only by the target's content is still readable.
    VARIANT copy = *source;
    if (copy.vt == VT_BSTR && copy.bstrVal)
    {
        // Copied by bytes, which preserves an odd byte length and embedded zeros.
        copy.bstrVal =
            SysAllocStringByteLen(reinterpret_cast<const char*>(copy.bstrVal), SysStringByteLen(copy.bstrVal));
        if (!copy.bstrVal)
            return E_OUTOFMEMORY;
    }
    else if (HoldsObject(copy.vt) && copy.punkVal)
        copy.punkVal->AddRef();
    else if (copy.vt & VT_ARRAY && !(copy.vt & VT_BYREF))
    {
        const HRESULT hr = SafeArrayCopy(source->parray, &copy.parray);
        if (FAILED(hr))
            return hr;
    }
    VariantClear(target);
    *target = copy;
    return S_OK;
}

HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, LCID locale, WORD flags, VARTYPE type)
{
    if (!target || !source)
        return E_INVALIDARG;
    // Converted aside, so the target may be the source itself, and a failed conversion leaves it
    // unchanged.
    VARIANT changed{};
    const HRESULT hr = Convert(&changed, *source, flags, type);
    if (FAILED(hr))
        return hr;
    VariantClear(target);
    *target = changed;
    return S_OK;
}

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, WORD flags, VARTYPE type)
{
    return VariantChangeTypeEx(target, source, LOCALE_USER_DEFAULT, flags, type);
}

// -------------------------------------------------------------------------------------------------------- comutils
namespace
{
template <class T> HRESULT CopyOut(const VARIANT& value, VARTYPE type, LCID locale, T VARIANT::*member, T* out)
{
    if (!out)
        return E_INVALIDARG;
    // Frees what it holds on leaving.
    CComVariant changed;
    const HRESULT hr = value.vt == type ? VariantCopy(&changed, &value)
                                        : VariantChangeTypeEx(&changed, &value, locale, VARIANT_ALPHABOOL, type);
    if (FAILED(hr))
        return hr;
    *out = changed.*member;
    // Without this the destructor would free the string or release the object just handed out.
    changed.vt = VT_EMPTY; // the caller owns it now
    return S_OK;
}
} // namespace

HRESULT CComUtils::VariantCopyTo(const VARIANT& value, LONG* out, LCID locale)
{
    // Numbers are rounded half to even and text is parsed: " 12 " gives 12, "abc" gives
    // DISP_E_TYPEMISMATCH.
    return CopyOut(value, VT_I4, locale, &VARIANT::lVal, out);
}

HRESULT CComUtils::VariantCopyTo(const VARIANT& value, BSTR* out, LCID locale)
{
    // The caller frees the string with SysFreeString. A Boolean gives "True" or "False" here, not
    // "-1" or "0".
    return CopyOut(value, VT_BSTR, locale, &VARIANT::bstrVal, out);
}

HRESULT CComUtils::VariantCopyTo(const VARIANT& value, IUnknown** out, LCID locale)
{
    // The caller gets a reference to release; an object variant that holds null succeeds with
    // null.
    return CopyOut(value, VT_UNKNOWN, locale, &VARIANT::punkVal, out);
}
