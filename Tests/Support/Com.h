// Shorthands for tests of COM objects.
#pragma once

#include <atlcom.h>
#include <comutils.h>

#include <gtest/gtest.h>

#include <string>

// A new object with one reference.
template <class T> CComPtr<CComObject<T>> Make()
{
    CComPtr<CComObject<T>> object;
    EXPECT_EQ(CComUtils::CreateComObject<T>(&object), S_OK);
    return object;
}

// An interface implemented by a test.
template <class... Interfaces> class FakeObject : public CComObjectRootEx<CComMultiThreadModel>, public Interfaces...
{
public:
    IUnknown* GetUnknown() { return First(static_cast<Interfaces*>(this)...); }
    HRESULT _InternalQueryInterface(REFIID id, void** out)
    {
        if (!out)
            return E_POINTER;
        IUnknown* answer = id == IUnknown::iid ? GetUnknown() : nullptr;
        ((id == Interfaces::iid ? void(answer = static_cast<Interfaces*>(this)) : void()), ...);
        *out = answer;
        if (!answer)
            return E_NOINTERFACE;
        answer->AddRef();
        return S_OK;
    }

private:
    template <class T, class... Rest> static IUnknown* First(T* first, Rest*...) { return first; }
};

// The text that a method hands out: Text([&](BSTR* out) { return option->GetName(out); })
template <class Method> std::wstring Text(Method&& method)
{
    CComBSTR text;
    EXPECT_EQ(method(&text), S_OK);
    return text.Text();
}
