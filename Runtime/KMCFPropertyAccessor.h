// Properties of a common-framework holder by name, as plain texts and numbers.
#pragma once

#include <atlbase.h>

#include <string>
#include <utility>

struct IKMCFPropertyHolder;
struct IKMCFPropertyValue;
struct IKMCFTypedContainer;

// What is missing or of another type reads as an empty text or 0. For one thread at a time.
class CKMCFPropertyAccessor
{
public:
    CKMCFPropertyAccessor();
    CKMCFPropertyAccessor(IKMCFPropertyHolder* pHolder);
    ~CKMCFPropertyAccessor();
    CKMCFPropertyAccessor(const CKMCFPropertyAccessor&) = delete;
    CKMCFPropertyAccessor& operator=(const CKMCFPropertyAccessor&) = delete;

    void Attach(IKMCFPropertyHolder* pHolder); // may be null

    bool HasProperty(const wchar_t* name) const;
    std::wstring GetString(const wchar_t* name) const;
    LONG GetLong(const wchar_t* name) const;
    double GetDouble(const wchar_t* name) const;
    std::pair<LONG, LONG> GetDimension(const wchar_t* name) const; // width, height

    bool SetLong(const wchar_t* name, LONG value);
    bool SetString(const wchar_t* name, const wchar_t* value);
    bool SetDimension(const wchar_t* name, const std::pair<LONG, LONG>& value);

    CComPtr<IKMCFPropertyValue> CreateValue(const wchar_t* type) const;

private:
    CComPtr<IKMCFPropertyValue> GetValue(const wchar_t* name) const;
    bool SetValue(const wchar_t* name, IKMCFPropertyValue* pValue);

    CComPtr<IKMCFPropertyHolder> m_pHolder;
    CComPtr<IKMCFTypedContainer> m_pTypedContainer; // answers first, when the holder has it
};
