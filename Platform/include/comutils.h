// Small templates that stand beside the smart pointers.
#pragma once

#include <atlcom.h>

namespace CComUtils
{
// A new object of class T with one reference.
template <class T> HRESULT CreateComObject(CComObject<T>** out)
{
    if (!out)
        return E_INVALIDARG;
    *out = nullptr;
    CComObject<T>* object = nullptr;
    const HRESULT hr = CComObject<T>::CreateInstance(&object);
    if (FAILED(hr))
        return hr;
    object->AddRef();
    *out = object;
    return S_OK;
}
// The same, held by a pointer to the class or to one of its interfaces.
template <class T, class I> HRESULT CreateComObject(I** out)
{
    if (!out)
        return E_INVALIDARG;
    *out = nullptr;
    CComObject<T>* object = nullptr;
    const HRESULT hr = CreateComObject<T>(&object);
    if (SUCCEEDED(hr))
        *out = object;
    return hr;
}

// The interface T of the object that a VARIANT holds.
template <class T> HRESULT CopyVariantToComPointer(const VARIANT* value, T** out)
{
    if (!value || (value->vt != VT_UNKNOWN && value->vt != VT_DISPATCH) || !value->punkVal)
        return E_FAIL;
    return value->punkVal->QueryInterface(T::iid, reinterpret_cast<void**>(out));
}

HRESULT VariantCopyTo(const VARIANT& value, LONG* out, LCID locale = LOCALE_USER_DEFAULT);
HRESULT VariantCopyTo(const VARIANT& value, BSTR* out, LCID locale = LOCALE_USER_DEFAULT);
HRESULT VariantCopyTo(const VARIANT& value, IUnknown** out, LCID locale = LOCALE_USER_DEFAULT);
template <class T> HRESULT VariantCopyTo(const VARIANT& value, T** out, LCID locale = LOCALE_USER_DEFAULT)
{
    if (!out)
        return E_INVALIDARG;
    CComPtr<IUnknown> unknown;
    const HRESULT hr = VariantCopyTo(value, &unknown.p, locale);
    if (FAILED(hr))
        return hr;
    return unknown ? unknown->QueryInterface(T::iid, reinterpret_cast<void**>(out)) : E_POINTER;
}
} // namespace CComUtils

template <class T> struct CObjectDeleter
{
    static void Free(T* object) { delete object; }
};
struct CHandleCloser
{
    static void Free(HANDLE handle)
    {
        if (handle != INVALID_HANDLE_VALUE)
            CloseHandle(handle);
    }
};

// Owns one pointer or handle: frees it at the end of the scope and when another one takes its place.
template <class T, class Deleter> class CAutoDestructor
{
public:
    CAutoDestructor() = default;
    explicit CAutoDestructor(T value) : m_value(value) {}
    ~CAutoDestructor() { Reset(); }
    CAutoDestructor(const CAutoDestructor&) = delete;
    CAutoDestructor& operator=(const CAutoDestructor&) = delete;
    CAutoDestructor& operator=(T value)
    {
        Reset(value);
        return *this;
    }
    void Reset(T value = T{})
    {
        if (m_value && m_value != value)
            Deleter::Free(m_value);
        m_value = value;
    }
    T Detach() { return std::exchange(m_value, T{}); }
    T Get() const { return m_value; }
    operator T() const { return m_value; }
    T operator->() const { return m_value; }

private:
    T m_value{};
};
template <class T> using CAutoObjectDeleter = CAutoDestructor<T*, CObjectDeleter<T>>;
using CAutoHandle = CAutoDestructor<HANDLE, CHandleCloser>;
