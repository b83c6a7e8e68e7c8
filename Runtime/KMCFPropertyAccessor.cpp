#include "Runtime/KMCFPropertyAccessor.h"

#include <KavoServices.h>

namespace
{
constexpr wchar_t LongType[] = L"KMCF.PVT.Long";
constexpr wchar_t StringType[] = L"KMCF.PVT.String";
constexpr wchar_t DimensionType[] = L"KMCF.PVT.Dimension";

// What a value of interface T holds; a fresh Value when it is of another type.
template <class T, class Value> void Read(IKMCFPropertyValue* pValue, Value* value)
{
    if (const CComQIPtr<T> pTyped(pValue); !pTyped || FAILED(pTyped->GetValue(value)))
        *value = Value();
}

// A new value of a type that holds the given content; null when one of the steps fails.
template <class T, class Value>
CComPtr<IKMCFPropertyValue> MakeValue(const CKMCFPropertyAccessor& accessor, const wchar_t* type, Value content)
{
    CComPtr<IKMCFPropertyValue> pValue = accessor.CreateValue(type);
    const CComQIPtr<T> pTyped(pValue);
    return pTyped && SUCCEEDED(pTyped->SetValue(content)) ? pValue : nullptr;
}
} // namespace

CKMCFPropertyAccessor::CKMCFPropertyAccessor() = default;
CKMCFPropertyAccessor::CKMCFPropertyAccessor(IKMCFPropertyHolder* pHolder)
{
    Attach(pHolder);
}
CKMCFPropertyAccessor::~CKMCFPropertyAccessor() = default;

void CKMCFPropertyAccessor::Attach(IKMCFPropertyHolder* pHolder)
{
    m_pHolder = pHolder;
    m_pTypedContainer = CComQIPtr<IKMCFTypedContainer>(pHolder);
}

CComPtr<IKMCFPropertyValue> CKMCFPropertyAccessor::CreateValue(const wchar_t* type) const
{
    CComPtr<IKMCFPropertyValue> pValue;
    if (!m_pHolder || FAILED(m_pHolder->CreateValue(CComBSTR(type), &pValue)))
        return nullptr;
    return pValue;
}

CComPtr<IKMCFPropertyValue> CKMCFPropertyAccessor::GetValue(const wchar_t* name) const
{
    CComPtr<IKMCFPropertyValue> pValue;
    if (!m_pHolder || FAILED(m_pHolder->GetValue(CComBSTR(name), &pValue)))
        return nullptr;
    return pValue;
}

bool CKMCFPropertyAccessor::SetValue(const wchar_t* name, IKMCFPropertyValue* pValue)
{
    return m_pHolder && pValue && SUCCEEDED(m_pHolder->SetValue(CComBSTR(name), pValue));
}

bool CKMCFPropertyAccessor::HasProperty(const wchar_t* name) const
{
    if (!m_pTypedContainer)
        return GetValue(name) != nullptr;
    VARIANT_BOOL has = VARIANT_FALSE;
    return SUCCEEDED(m_pTypedContainer->HasProperty(CComBSTR(name), &has)) && has != VARIANT_FALSE;
}

std::wstring CKMCFPropertyAccessor::GetString(const wchar_t* name) const
{
    CComBSTR text;
    if (!m_pTypedContainer)
    {
        if (const CComQIPtr<IKMCFPropertyValueString> pValue(GetValue(name));
            !pValue || FAILED(pValue->GetValue(&text)))
            return {};
    }
    else if (FAILED(m_pTypedContainer->GetString(CComBSTR(name), &text)))
        return {};
    return text.Text();
}

LONG CKMCFPropertyAccessor::GetLong(const wchar_t* name) const
{
    LONG value = 0;
    if (!m_pTypedContainer)
        Read<IKMCFPropertyValueLong>(GetValue(name), &value);
    else if (FAILED(m_pTypedContainer->GetLong(CComBSTR(name), &value)))
        return 0;
    return value;
}

double CKMCFPropertyAccessor::GetDouble(const wchar_t* name) const
{
    double value = 0;
    if (!m_pTypedContainer)
        Read<IKMCFPropertyValueDouble>(GetValue(name), &value);
    else if (FAILED(m_pTypedContainer->GetDouble(CComBSTR(name), &value)))
        return 0;
    return value;
}

std::pair<LONG, LONG> CKMCFPropertyAccessor::GetDimension(const wchar_t* name) const
{
    const CComQIPtr<IKMCFPropertyValueDimension> pValue(GetValue(name));
    CComPtr<IKMCFPropertyType> pType;
    CComBSTR type;
    if (!pValue || FAILED(pValue->GetType(&pType)) || !pType || FAILED(pType->GetTypeName(&type)) ||
        type != DimensionType)
        return {};
    const auto side = [&](const wchar_t* sideName) {
        CComPtr<IKMCFPropertyValue> pSide;
        LONG value = 0;
        if (SUCCEEDED(pValue->GetSubValue(CComBSTR(sideName), &pSide)))
            Read<IKMCFPropertyValueLong>(pSide, &value);
        return value;
    };
    return {side(L"Width"), side(L"Height")};
}

// The typed container first, a value of the type when there is none or it refuses.
bool CKMCFPropertyAccessor::SetLong(const wchar_t* name, LONG value)
{
    return (m_pTypedContainer && SUCCEEDED(m_pTypedContainer->SetLong(CComBSTR(name), value))) ||
           SetValue(name, MakeValue<IKMCFPropertyValueLong>(*this, LongType, value));
}

bool CKMCFPropertyAccessor::SetString(const wchar_t* name, const wchar_t* value)
{
    const CComBSTR text(value);
    return (m_pTypedContainer && SUCCEEDED(m_pTypedContainer->SetString(CComBSTR(name), text))) ||
           SetValue(name, MakeValue<IKMCFPropertyValueString>(*this, StringType, text.m_str));
}

bool CKMCFPropertyAccessor::SetDimension(const wchar_t* name, const std::pair<LONG, LONG>& value)
{
    if (m_pTypedContainer && SUCCEEDED(m_pTypedContainer->SetDimension(CComBSTR(name), value.first, value.second)))
        return true;
    const CComPtr<IKMCFPropertyValue> pValue = CreateValue(DimensionType);
    const CComQIPtr<IKMCFPropertyValueDimension> pDimension(pValue);
    const auto setSide = [&](const wchar_t* sideName, LONG side) {
        const auto pSide = MakeValue<IKMCFPropertyValueLong>(*this, LongType, side);
        return pSide && SUCCEEDED(pDimension->SetSubValue(CComBSTR(sideName), pSide));
    };
    return pDimension && setSide(L"Width", value.first) && setSide(L"Height", value.second) && SetValue(name, pValue);
}
