// Smart pointers, owned texts and values, locks and the module object.
#pragma once

#include <oleauto.h>

#include <atomic>
#include <mutex>
#include <new>
#include <utility>

// Ties COM references, texts and values to C++ scopes, so that destructors release them on any way
// out. Where a constructor can't allocate or copy, AtlThrow raises the HRESULT as an exception,
// and Guarded turns it back into a return value at the border of a COM method or thread. Copying
// counts or duplicates, while moving and Detach hand ownership over without touching the count.
// Apart from these holders, a process-wide module object counts locks through a pointer that may
// still be null.
class CAtlException
{
public:
    explicit CAtlException(HRESULT hr = E_FAIL) : m_hr(hr) {}
    operator HRESULT() const { return m_hr; }
    HRESULT m_hr;
};
[[noreturn]] inline void AtlThrow(HRESULT hr)
{
    throw CAtlException(hr);
}

// Runs what may throw inside of a COM method or a thread.
template <class Function> HRESULT Guarded(Function&& function) noexcept
{
    // The function is noexcept, so an exception that got past these handlers would end the
    // process. The last one therefore takes whatever the first two don't know, at the price of a
    // plain E_FAIL.
    try
    {
        return function();
    }
    catch (const std::bad_alloc&)
    {
        return E_OUTOFMEMORY;
    }
    catch (const CAtlException& exception)
    {
        return exception;
    }
    catch (...)
    {
        return E_FAIL;
    }
}

template <class T> class CComPtr
{
public:
    T* p = nullptr;

    CComPtr() = default;
    CComPtr(std::nullptr_t) {}
    // Adds a reference of its own; the caller keeps his. For a reference that is to be taken over,
    // use Attach.
    CComPtr(T* other) : p(other)
    {
        if (p)
            p->AddRef();
    }
    CComPtr(const CComPtr& other) : CComPtr(other.p) {}
    CComPtr(CComPtr&& other) noexcept : p(std::exchange(other.p, nullptr)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> CComPtr(const CComPtr<U>& other) : CComPtr(static_cast<T*>(other.p)) {}
    ~CComPtr() { Release(); }

    CComPtr& operator=(T* other)
    {
        // The temporary counts the new object before the old one is released. Assigning the
        // pointer already held therefore goes from 1 to 2 and back to 1, and never through 0.
        CComPtr(other).Swap(*this);
        return *this;
    }
    CComPtr& operator=(std::nullptr_t)
    {
        Release();
        return *this;
    }
    CComPtr& operator=(const CComPtr& other) { return *this = other.p; }
    CComPtr& operator=(CComPtr&& other) noexcept
    {
        CComPtr(std::move(other)).Swap(*this);
        return *this;
    }

    operator T*() const { return p; }
    T& operator*() const { return *p; }
    T* operator->() const { return p; }
    // For out arguments: what the pointer holds is released first, so that a reused pointer doesn't leak.
    T** operator&()
    {
        Release();
        return &p;
    }
    bool operator!() const { return !p; }

    void Swap(CComPtr& other) noexcept { std::swap(p, other.p); }
    void Release()
    {
        // The member is null before the object is released, so that a destructor which comes back
        // to this pointer finds it empty and can't release a second time.
        if (T* old = std::exchange(p, nullptr))
            old->Release();
    }
    // Takes over the caller's reference without counting it.
    void Attach(T* other)
    {
        Release();
        p = other;
    }
    T* Detach() { return std::exchange(p, nullptr); }
    HRESULT CopyTo(T** out) const
    {
        if (!out)
            return E_POINTER;
        *out = p;
        if (p)
            p->AddRef();
        return S_OK;
    }
    // Must not be called while the pointer is null. What the out pointer held before is
    // overwritten, not released.
    template <class U> HRESULT QueryInterface(U** out) const
    {
        return p->QueryInterface(U::iid, reinterpret_cast<void**>(out));
    }
    HRESULT CoCreateInstance(REFCLSID clsid, IUnknown* outer = nullptr, DWORD context = CLSCTX_ALL)
    {
        Release();
        return ::CoCreateInstance(clsid, outer, context, T::iid, reinterpret_cast<void**>(&p));
    }
    bool IsEqualObject(IUnknown* other) const
    {
        // Pointers to two interfaces of one object may differ, but COM requires the same IUnknown
        // pointer from an object each time. Two null pointers count as equal.
        CComPtr<IUnknown> a, b;
        if (p)
            p->QueryInterface(IUnknown::iid, reinterpret_cast<void**>(&a.p));
        if (other)
            other->QueryInterface(IUnknown::iid, reinterpret_cast<void**>(&b.p));
        return a.p == b.p;
    }
};

// Asks the given object for T; null when it doesn't answer.
template <class T> class CComQIPtr : public CComPtr<T>
{
public:
    CComQIPtr() = default;
    CComQIPtr(std::nullptr_t) {}
    CComQIPtr(T* other) : CComPtr<T>(other) {}
    CComQIPtr(const CComQIPtr& other) : CComPtr<T>(other.p) {}
    CComQIPtr(CComQIPtr&& other) noexcept : CComPtr<T>(std::move(other)) {}
    // A pointer that is already a T* goes to the constructor above, which only counts; other types
    // have to be asked.
    template <class U>
    requires(!std::is_same_v<U, T>) CComQIPtr(U* other) { Query(other); }
    template <class U> CComQIPtr(const CComPtr<U>& other) { Query(other.p); }
    CComQIPtr& operator=(T* other)
    {
        CComPtr<T>::operator=(other);
        return *this;
    }
    CComQIPtr& operator=(const CComQIPtr& other) { return *this = other.p; }
    template <class U>
    requires(!std::is_same_v<U, T>) CComQIPtr& operator=(U* other)
    {
        // The query comes before the old reference is given up, so an object that only this
        // pointer keeps alive can still be asked. When it doesn't answer, this pointer becomes
        // null.
        CComQIPtr queried;
        queried.Query(other);
        this->Swap(queried);
        return *this;
    }
    template <class U> CComQIPtr& operator=(const CComPtr<U>& other) { return *this = other.p; }

private:
    // Expects an empty pointer, since it overwrites without releasing. The reference that a
    // successful query returns is kept as it is.
    template <class U> void Query(U* other)
    {
        if (other && FAILED(other->QueryInterface(T::iid, reinterpret_cast<void**>(&this->p))))
            this->p = nullptr;
    }
};

class CComBSTR
{
public:
    BSTR m_str = nullptr;

    CComBSTR() = default;
    CComBSTR(const wchar_t* text) : m_str(Check(SysAllocString(text), text)) {}
    // Passes the length along, so that zero characters inside the text survive.
    CComBSTR(const std::wstring& text) : CComBSTR(static_cast<int>(text.size()), text.c_str()) {}
    CComBSTR(int length, const wchar_t* text) : m_str(Check(SysAllocStringLen(text, static_cast<UINT>(length)), L"")) {}
    CComBSTR(const CComBSTR& other) : m_str(other.Copy()) {}
    CComBSTR(CComBSTR&& other) noexcept : m_str(std::exchange(other.m_str, nullptr)) {}
    ~CComBSTR() { SysFreeString(m_str); }
    // The copy is made for the parameter, before the body runs: if memory runs out, this text is
    // still unchanged. The old text is freed with the parameter.
    CComBSTR& operator=(CComBSTR other) noexcept
    {
        std::swap(m_str, other.m_str);
        return *this;
    }

    operator BSTR() const { return m_str; }
    // For out arguments: what it holds is freed first.
    BSTR* operator&()
    {
        Empty();
        return &m_str;
    }
    UINT Length() const { return SysStringLen(m_str); }
    UINT ByteLength() const { return SysStringByteLen(m_str); }
    bool operator!() const { return !m_str; }
    // Null and empty are equal.
    bool operator==(const CComBSTR& other) const
    {
        return VarBstrCmp(m_str, other.m_str, LOCALE_USER_DEFAULT, 0) == VARCMP_EQ;
    }
    bool operator==(const wchar_t* other) const { return *this == CComBSTR(other); }
    // The order follows the user's locale, not the character codes.
    bool operator<(const CComBSTR& other) const
    {
        return VarBstrCmp(m_str, other.m_str, LOCALE_USER_DEFAULT, 0) == VARCMP_LT;
    }
    std::wstring Text() const { return {m_str ? m_str : L"", Length()}; }
    BSTR Copy() const
    {
        // Copies by bytes, not by characters, so that binary data with an odd number of bytes
        // stays whole. Null stays null instead of becoming an empty text.
        return m_str ? Check(SysAllocStringByteLen(reinterpret_cast<const char*>(m_str), ByteLength()), L"") : nullptr;
    }
    // Reports missing memory by its result and doesn't throw, unlike Copy. A null text is a
    // success that yields null.
    HRESULT CopyTo(BSTR* out) const
    {
        if (!out)
            return E_POINTER;
        *out = m_str ? SysAllocStringByteLen(reinterpret_cast<const char*>(m_str), ByteLength()) : nullptr;
        return m_str && !*out ? E_OUTOFMEMORY : S_OK;
    }
    void Attach(BSTR text)
    {
        Empty();
        m_str = text;
    }
    BSTR Detach() { return std::exchange(m_str, nullptr); }
    void Empty() { SysFreeString(std::exchange(m_str, nullptr)); }

private:
    // A null result is a failure only if there was something to copy. Callers whose source doesn't
    // matter pass L"", so that null always throws.
    static BSTR Check(BSTR made, const wchar_t* source)
    {
        if (!made && source)
            AtlThrow(E_OUTOFMEMORY);
        return made;
    }
};

using _bstr_t = CComBSTR; // the compiler's own text class offers the same

class CComVariant : public VARIANT
{
public:
    CComVariant() { VariantInit(this); }
    // VariantCopy clears its target first, so the default constructor must have made it a valid
    // empty value. As that constructor is then complete, the destructor still runs if Check
    // throws.
    CComVariant(const VARIANT& other) : CComVariant() { Check(VariantCopy(this, &other)); }
    CComVariant(const CComVariant& other) : CComVariant() { Check(VariantCopy(this, &other)); }
    // Takes the bits as they are and empties the source, so that only one of the two frees the
    // content.
    CComVariant(CComVariant&& other) noexcept : VARIANT(other) { VariantInit(&other); }
    // The type only labels the 32 bits and converts nothing. It must not be one that owns memory,
    // such as VT_BSTR, or Clear would free a number as a pointer.
    CComVariant(LONG value, VARTYPE type = VT_I4) : CComVariant()
    {
        vt = type;
        lVal = value;
    }
    CComVariant(ULONG value, VARTYPE type = VT_UI4) : CComVariant()
    {
        vt = type;
        ulVal = value;
    }
    CComVariant(LONGLONG value) : CComVariant()
    {
        vt = VT_I8;
        llVal = value;
    }
    CComVariant(double value) : CComVariant()
    {
        vt = VT_R8;
        dblVal = value;
    }
    CComVariant(bool value) : CComVariant()
    {
        vt = VT_BOOL;
        // VARIANT_TRUE is -1, not 1.
        boolVal = value ? VARIANT_TRUE : VARIANT_FALSE;
    }
    CComVariant(const wchar_t* value) : CComVariant()
    {
        vt = VT_BSTR;
        bstrVal = CComBSTR(value).Detach();
    }
    CComVariant(const CComBSTR& value) : CComVariant()
    {
        vt = VT_BSTR;
        bstrVal = value.Copy();
    }
    CComVariant(IUnknown* value) : CComVariant()
    {
        vt = VT_UNKNOWN;
        punkVal = value;
        // This reference is given back by Clear. A null pointer stays a VT_UNKNOWN holding null.
        if (value)
            value->AddRef();
    }
    ~CComVariant() { Clear(); }
    CComVariant& operator=(CComVariant other) noexcept
    {
        // Swaps the bases: std::swap on the whole objects would assign through this very operator
        // and never end.
        std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
        return *this;
    }
    HRESULT Clear() { return VariantClear(this); }
    HRESULT Copy(const VARIANT* source) { return VariantCopy(this, source); }
    HRESULT ChangeType(VARTYPE type, const VARIANT* source = nullptr)
    {
        // Without a source the value is converted in place.
        return VariantChangeType(this, source ? source : this, 0, type);
    }
    // Overwrites the target without clearing it, so it must not own anything yet. The caller has
    // to clear it afterwards.
    HRESULT Detach(VARIANT* out)
    {
        if (!out)
            return E_POINTER;
        *out = *this;
        VariantInit(this);
        return S_OK;
    }

private:
    static void Check(HRESULT hr)
    {
        if (FAILED(hr))
            AtlThrow(hr);
    }
};

// Recursive.
class CComCriticalSection
{
public:
    HRESULT Lock()
    {
        m_mutex.lock();
        return S_OK;
    }
    HRESULT Unlock()
    {
        m_mutex.unlock();
        return S_OK;
    }
    HRESULT Init() { return S_OK; }
    // The lower-case names let std::lock_guard and its like take this class.
    void lock() { m_mutex.lock(); }
    void unlock() { m_mutex.unlock(); }
    bool try_lock() { return m_mutex.try_lock(); }

private:
    std::recursive_mutex m_mutex;
};

// Counts what keeps a library loaded. One count for the process: the engine's module sets it up, and every object made
// through CComObject and its relatives holds one lock, whichever library made it.
class CAtlModule
{
public:
    virtual ~CAtlModule() = default;
    virtual LONG Lock() { return ++m_lockCount; }
    virtual LONG Unlock() { return --m_lockCount; }
    virtual LONG GetLockCount() { return m_lockCount; }
    HRESULT GetGITPtr(IGlobalInterfaceTable** out)
    {
        return CoCreateInstance(CLSID_StdGlobalInterfaceTable, nullptr, CLSCTX_INPROC_SERVER,
                                IGlobalInterfaceTable::iid, reinterpret_cast<void**>(out));
    }

protected:
    // Atomic, because objects may come and go on several threads at once.
    std::atomic<LONG> m_lockCount{0};
};
extern CAtlModule* _pAtlModule; // null until a library with a module object is loaded

// Without a module nothing is counted. Whoever locks must therefore remember whether a module was
// there: an object made before the module and unlocked after it would take the count from 0 to -1.
inline void AtlModuleLock()
{
    if (_pAtlModule)
        _pAtlModule->Lock();
}
inline void AtlModuleUnlock()
{
    if (_pAtlModule)
        _pAtlModule->Unlock();
}
