// What all options have in common.
#pragma once

#include <atlcom.h>

#include <mutex>

// A free-threaded object with one interface. Clients change options while jobs read them, so the object's own lock
// guards its values. Nobody else's object is called or released under it.
template <class Interface> class COptionObject : public CComObjectRootEx<CComMultiThreadModel>, public Interface
{
    BEGIN_COM_MAP(COptionObject)
    COM_INTERFACE_ENTRY(Interface)
    END_COM_MAP()

protected:
    template <class T> HRESULT Get(const T& value, T* out) const
    {
        if (!out)
            return E_POINTER;
        const ObjectLock lock(this);
        *out = value;
        return S_OK;
    }
    template <class T> HRESULT Set(T& target, T value)
    {
        const ObjectLock lock(this);
        std::swap(target, value);
        return S_OK;
    }
    // E_POINTER when there is no object.
    template <class T> HRESULT GetObject(const CComPtr<T>& object, T** out) const
    {
        const ObjectLock lock(this);
        const HRESULT hr = object.CopyTo(out);
        return SUCCEEDED(hr) && !object ? E_POINTER : hr;
    }
    HRESULT GetText(const CComBSTR& text, BSTR* out) const
    {
        const ObjectLock lock(this);
        return text.CopyTo(out);
    }
    // Replaces the text by a copy; null stays null.
    HRESULT SetText(CComBSTR& target, BSTR text)
    {
        CComBSTR copy;
        if (text)
            copy.Attach(SysAllocStringLen(text, SysStringLen(text)));
        if (text && !copy)
            return E_OUTOFMEMORY;
        return Set(target, std::move(copy));
    }
    // Null becomes the empty text.
    HRESULT SetTextOrEmpty(CComBSTR& target, BSTR text)
    {
        CComBSTR copy;
        copy.Attach(SysAllocStringLen(text ? text : L"", SysStringLen(text)));
        if (!copy)
            return E_OUTOFMEMORY;
        return Set(target, std::move(copy));
    }
};

// Options that point back at their owner. A client can hold an option longer than the owner lives, so the owner's
// container takes the pointers away when the owner dies.
class IOwnedOption
{
public:
    virtual void ReleaseOwner() = 0;

protected:
    ~IOwnedOption() = default;
};

// Something of the owner's without a reference: a pointer to it or a function of it. Whoever uses it holds the lock
// meanwhile, so a dying owner waits for them; without an owner the call fails.
template <class T> class COwnerLink
{
public:
    void Set(T value)
    {
        std::lock_guard lock(m_lock);
        m_value = std::move(value);
    }
    template <class Body> HRESULT Use(Body&& body)
    {
        std::lock_guard lock(m_lock);
        return m_value ? body(m_value) : E_POINTER;
    }

private:
    std::recursive_mutex m_lock;
    T m_value{};
};
