// Objects by composition: reference counts, interface maps, class objects, the object map and the registrar.
#pragma once

#include <atlbase.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct CComMultiThreadModel
{
};

// One row of an interface map. A row with a function answers by it; a chained map answers for several ids.
struct AtlInterfaceEntry
{
    const IID* id; // null: the function is asked for every id (chained maps)
    IUnknown* (*cast)(void* object);
    HRESULT (*answer)(void* object, REFIID id, void** out);
};

template <class ThreadModel = CComMultiThreadModel> class CComObjectRootEx
{
public:
    HRESULT FinalConstruct() { return S_OK; }
    void FinalRelease() {}
    HRESULT _AtlInitialConstruct() { return S_OK; }
    ULONG InternalAddRef() { return static_cast<ULONG>(++m_dwRef); }
    ULONG InternalRelease() { return static_cast<ULONG>(--m_dwRef); }
    void Lock() const { m_lock.lock(); }
    void Unlock() const { m_lock.unlock(); }

    // The object's own lock, taken for a scope.
    class ObjectLock
    {
    public:
        explicit ObjectLock(const CComObjectRootEx* object) : m_object(object) { m_object->Lock(); }
        ~ObjectLock() { m_object->Unlock(); }
        ObjectLock(const ObjectLock&) = delete;
        ObjectLock& operator=(const ObjectLock&) = delete;

    private:
        const CComObjectRootEx* m_object;
    };

    std::atomic<LONG> m_dwRef{0};
    IUnknown* m_pOuterUnknown = nullptr; // not counted; set while the object is part of an aggregate

protected:
    CComObjectRootEx() = default;
    ~CComObjectRootEx() = default;

    static HRESULT AnswerFromMap(void* object, const AtlInterfaceEntry* entries, size_t count, REFIID id, void** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // The first interface of a map is the object's identity; a chained map may have it.
        if (id == IUnknown::iid && entries[0].cast)
        {
            IUnknown* unknown = entries[0].cast(object);
            unknown->AddRef();
            *out = unknown;
            return S_OK;
        }
        for (size_t i = 0; i < count; ++i)
        {
            const AtlInterfaceEntry& entry = entries[i];
            if (entry.id && *entry.id != id)
                continue;
            if (entry.answer)
            {
                const HRESULT hr = entry.answer(object, id, out);
                if (hr == S_OK || (entry.id && FAILED(hr)))
                    return hr;
                continue;
            }
            IUnknown* answer = entry.cast(object);
            answer->AddRef();
            *out = answer;
            return S_OK;
        }
        return E_NOINTERFACE;
    }

private:
    mutable CComCriticalSection m_lock;
};
using CComObjectRoot = CComObjectRootEx<CComMultiThreadModel>;

// The first interface of a map is the object's identity. Only listed interfaces answer, never a base by itself.
#define BEGIN_COM_MAP(Class)                                                                                           \
public:                                                                                                                \
    using _ComMapClass = Class;                                                                                        \
    IUnknown* GetUnknown()                                                                                             \
    {                                                                                                                  \
        return _GetEntries().first[0].cast(this);                                                                      \
    }                                                                                                                  \
    HRESULT _InternalQueryInterface(REFIID id, void** out)                                                             \
    {                                                                                                                  \
        const auto [entries, count] = _GetEntries();                                                                   \
        return this->AnswerFromMap(this, entries, count, id, out);                                                     \
    }                                                                                                                  \
    static std::pair<const AtlInterfaceEntry*, size_t> _GetEntries()                                                   \
    {                                                                                                                  \
        static const AtlInterfaceEntry entries[] = {
#define COM_INTERFACE_ENTRY(Interface) COM_INTERFACE_ENTRY2_IID(Interface::iid, Interface, Interface)
#define COM_INTERFACE_ENTRY_IID(id, Interface) COM_INTERFACE_ENTRY2_IID(id, Interface, Interface)
// For an interface that the object has through more than one base: the branch to take.
#define COM_INTERFACE_ENTRY2(Interface, Branch) COM_INTERFACE_ENTRY2_IID(Interface::iid, Interface, Branch)
#define COM_INTERFACE_ENTRY2_IID(id, Interface, Branch)                                                                \
    {&id,                                                                                                              \
     [](void* object) -> IUnknown* {                                                                                   \
         return static_cast<Interface*>(static_cast<Branch*>(static_cast<_ComMapClass*>(object)));                     \
     },                                                                                                                \
     nullptr},
#define COM_INTERFACE_ENTRY_CHAIN(Base)                                                                                \
    {nullptr, nullptr, [](void* object, REFIID id, void** out) -> HRESULT {                                            \
         return static_cast<Base*>(static_cast<_ComMapClass*>(object))->Base::_InternalQueryInterface(id, out);        \
     }},
// The interface is answered by an inner object whose IUnknown a member holds.
#define COM_INTERFACE_ENTRY_AGGREGATE(id, member)                                                                      \
    {&id, nullptr, [](void* object, REFIID wanted, void** out) -> HRESULT {                                            \
         auto& inner = static_cast<_ComMapClass*>(object)->member;                                                     \
         return inner ? inner->QueryInterface(wanted, out) : E_NOINTERFACE;                                            \
     }},
// function: HRESULT (Class* object, REFIID id, void** out)
#define COM_INTERFACE_ENTRY_FUNC(id, function)                                                                         \
    {&id, nullptr, [](void* object, REFIID wanted, void** out) -> HRESULT {                                            \
         return function(static_cast<_ComMapClass*>(object), wanted, out);                                             \
     }},
#define END_COM_MAP()                                                                                                  \
    }                                                                                                                  \
    ;                                                                                                                  \
    return {entries, std::size(entries)};                                                                              \
    }

#define DECLARE_NO_REGISTRY()
#define DECLARE_AGGREGATABLE(Class)                                                                                    \
    using _CreatorClass = CComCreator2<CComCreator<CComObject<Class>>, CComCreator<CComAggObject<Class>>>;
#define DECLARE_NOT_AGGREGATABLE(Class)                                                                                \
    using _CreatorClass = CComCreator2<CComCreator<CComObject<Class>>, CComFailCreator<CLASS_E_NOAGGREGATION>>;

// What a count holds while its object is taken apart: FinalRelease may hand out and release the object again.
inline constexpr LONG AtlDyingCount = 0x40000000;

// Keeps the module loaded until everything of an object is gone: as the first base it is the last to be destroyed.
template <bool Counts> struct AtlModuleHold
{
    AtlModuleHold()
    {
        if (m_counted)
            AtlModuleLock();
    }
    ~AtlModuleHold()
    {
        if (m_counted)
            AtlModuleUnlock();
    }

private:
    const bool m_counted = Counts && _pAtlModule; // the module may come later than the object
};

// The object proper; CountsModule says whether it keeps the module loaded.
template <class Base, bool CountsModule> class AtlObject : private AtlModuleHold<CountsModule>, public Base
{
public:
    virtual ~AtlObject() { Finish(); }
    ULONG AddRef() override { return this->InternalAddRef(); }
    ULONG Release() override
    {
        const ULONG count = this->InternalRelease();
        if (count == 0)
        {
            Finish(); // before the destructors: it may end threads that still call the object
            delete this;
        }
        return count;
    }
    HRESULT QueryInterface(REFIID id, void** out) override { return this->_InternalQueryInterface(id, out); }
    template <class T> HRESULT QueryInterface(T** out) { return QueryInterface(T::iid, reinterpret_cast<void**>(out)); }

    // A new object with count 0; its FinalConstruct runs under a reference and can refuse it.
    template <class Self> static HRESULT Construct(Self** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            auto object = std::make_unique<Self>();
            object->InternalAddRef();
            HRESULT hr = object->_AtlInitialConstruct();
            if (SUCCEEDED(hr))
                hr = object->FinalConstruct();
            if (FAILED(hr))
                return hr;
            object->InternalRelease();
            *out = object.release();
            return S_OK;
        });
    }

private:
    void Finish()
    {
        if (std::exchange(m_isFinished, true))
            return;
        this->m_dwRef = AtlDyingCount;
        this->FinalRelease();
    }

    bool m_isFinished = false;
};

template <class Base> class CComObject : public AtlObject<Base, true>
{
public:
    static HRESULT CreateInstance(CComObject** out) { return CComObject::Construct(out); }
};

// For process-wide objects and those of the platform layer: doesn't count for the module.
template <class Base> class CComObjectNoLock : public AtlObject<Base, false>
{
};

// The part of an aggregate: interfaces go to the outer object, the inner IUnknown to this one.
template <class Contained> class CComContainedObject : public Contained
{
public:
    explicit CComContainedObject(IUnknown* outer) { this->m_pOuterUnknown = outer; }
    ULONG AddRef() override { return this->m_pOuterUnknown->AddRef(); }
    ULONG Release() override { return this->m_pOuterUnknown->Release(); }
    HRESULT QueryInterface(REFIID id, void** out) override { return this->m_pOuterUnknown->QueryInterface(id, out); }
};

template <class Contained, bool CountsModule = true>
class CComAggObject : private AtlModuleHold<CountsModule>, public IUnknown
{
public:
    explicit CComAggObject(IUnknown* outer) : m_contained(outer) {}
    virtual ~CComAggObject()
    {
        m_count = AtlDyingCount;
        m_contained.FinalRelease();
    }
    ULONG AddRef() override { return static_cast<ULONG>(++m_count); }
    ULONG Release() override
    {
        const LONG count = --m_count;
        if (count == 0)
            delete this;
        return static_cast<ULONG>(count);
    }
    HRESULT QueryInterface(REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        if (id != IUnknown::iid)
            return m_contained._InternalQueryInterface(id, out);
        *out = static_cast<IUnknown*>(this);
        AddRef();
        return S_OK;
    }
    static HRESULT CreateInstance(IUnknown* outer, CComAggObject** out) { return Create<CComAggObject>(outer, out); }

    CComContainedObject<Contained> m_contained;

protected:
    template <class Self> static HRESULT Create(IUnknown* outer, Self** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            auto object = std::make_unique<Self>(outer);
            object->AddRef();
            const HRESULT hr = object->m_contained.FinalConstruct();
            if (FAILED(hr))
                return hr;
            --object->m_count;
            *out = object.release();
            return S_OK;
        });
    }

private:
    std::atomic<LONG> m_count{0};
};

// Stands alone or is part of an aggregate.
template <class Contained> class CComPolyObject : public CComAggObject<Contained>
{
public:
    explicit CComPolyObject(IUnknown* outer) : CComAggObject<Contained>(outer ? outer : this) {}
    static HRESULT CreateInstance(IUnknown* outer, CComPolyObject** out)
    {
        return CComAggObject<Contained>::template Create<CComPolyObject>(outer, out);
    }
};

// Creators, as the object map holds them: (outer, id, out).
using AtlCreator = HRESULT (*)(void* outer, REFIID id, void** out);

template <class Object> struct CComCreator
{
    static HRESULT CreateInstance(void* outer, REFIID id, void** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        Object* object = nullptr;
        HRESULT hr;
        if constexpr (requires { Object::CreateInstance(static_cast<IUnknown*>(outer), &object); })
            hr = Object::CreateInstance(static_cast<IUnknown*>(outer), &object);
        else
            hr = Object::Construct(&object);
        if (FAILED(hr))
            return hr;
        object->AddRef();
        hr = object->QueryInterface(id, out);
        object->Release();
        return hr;
    }
};
template <HRESULT Result> struct CComFailCreator
{
    static HRESULT CreateInstance(void*, REFIID, void** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Result;
    }
};
template <class Plain, class Aggregated> struct CComCreator2
{
    static HRESULT CreateInstance(void* outer, REFIID id, void** out)
    {
        return outer ? Aggregated::CreateInstance(outer, id, out) : Plain::CreateInstance(outer, id, out);
    }
};

class CComClassFactory : public CComObjectRootEx<CComMultiThreadModel>, public IClassFactory
{
public:
    BEGIN_COM_MAP(CComClassFactory)
    COM_INTERFACE_ENTRY(IClassFactory)
    END_COM_MAP()

    HRESULT CreateInstance(IUnknown* outer, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        if (!m_creator)
            return E_UNEXPECTED;
        // An outer object must ask for IUnknown, else it could not hold the inner one.
        if (outer && id != IUnknown::iid)
            return CLASS_E_NOAGGREGATION;
        return m_creator(outer, id, out);
    }
    HRESULT LockServer(BOOL lock) override
    {
        lock ? AtlModuleLock() : AtlModuleUnlock();
        return S_OK;
    }

    AtlCreator m_creator = nullptr;
};

// Makes a class object around the creator of an object map's entry. The map keeps it, so it doesn't count for the
// module.
template <class Factory> struct CComClassFactoryCreator
{
    static HRESULT CreateInstance(void* creator, REFIID id, void** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        CComObjectNoLock<Factory>* factory = nullptr;
        HRESULT hr = CComObjectNoLock<Factory>::Construct(&factory);
        if (FAILED(hr))
            return hr;
        factory->AddRef();
        if constexpr (requires { factory->m_creator; })
            factory->m_creator = reinterpret_cast<AtlCreator>(creator);
        hr = factory->QueryInterface(id, out);
        factory->Release();
        return hr;
    }
};

template <class T, const CLSID* Id = &CLSID_NULL> class CComCoClass
{
public:
    using _ClassFactoryCreatorClass = CComClassFactoryCreator<CComClassFactory>;
    using _CreatorClass = CComCreator2<CComCreator<CComObject<T>>, CComCreator<CComAggObject<T>>>;
    static HRESULT CreateInstance(IUnknown** out)
    {
        return T::_CreatorClass::CreateInstance(nullptr, IUnknown::iid, reinterpret_cast<void**>(out));
    }
    template <class Q> static HRESULT CreateInstance(Q** out)
    {
        return T::_CreatorClass::CreateInstance(nullptr, Q::iid, reinterpret_cast<void**>(out));
    }
};

// A row of the object map.
struct _ATL_OBJMAP_ENTRY
{
    const CLSID* clsid;
    HRESULT (*updateRegistry)(BOOL add);
    AtlCreator getClassObject; // makes the class object: outer is the instance creator
    AtlCreator createInstance;
};

// The class object of a map entry is made once and kept; it doesn't keep the module loaded.
class CAtlDllModuleBase : public CAtlModule
{
public:
    CAtlDllModuleBase();
    ~CAtlDllModuleBase() override;
    void SetObjectMap(const _ATL_OBJMAP_ENTRY* entries, size_t count);
    HRESULT DllCanUnloadNow(); // S_FALSE while somebody holds an object or a class object
    HRESULT DllGetClassObject(REFCLSID clsid, REFIID id, void** out);
    // Walks the object map in order; the first failure ends it.
    HRESULT RegisterServer();
    HRESULT UnregisterServer();

private:
    const _ATL_OBJMAP_ENTRY* m_entries = nullptr;
    size_t m_count = 0;
    std::vector<CComPtr<IUnknown>> m_classObjects;
    CComCriticalSection m_classObjectLock;
};

template <class T> class CAtlDllModuleT : public CAtlDllModuleBase
{
};

// Runs a registrar script (HKCR, HKLM, NoRemove, ForceRemove, val, s'…', d'…') with its replacements made.
HRESULT RunRegistrarScript(const std::wstring& script, const std::map<std::wstring, std::wstring>& replacements,
                           BOOL add);
