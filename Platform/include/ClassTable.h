// The components of this layer by class id. A component adds itself through a static object beside its code:
//
//     static const ClassRegistration registration({CLSID_Thing, CreateComponent<CThing>, L"Thing", 0x600000});
//
// CoCreateInstance finds it there, and Connect of the filter graph tries the entries that have a merit.
#pragma once

#include <atlcom.h>

#include <functional>
#include <optional>
#include <vector>

using ClassCreator = std::function<HRESULT(IUnknown* outer, REFIID id, void** out)>;

struct ClassEntry
{
    CLSID clsid;
    ClassCreator create;
    std::wstring name;         // friendly name
    DWORD merit = 0;           // for Connect: higher is tried first, 0 never
    GUID category = GUID_NULL; // device category, where it has one
};

// Holds entries in the table for as long as it lives. Of two entries with one class id the newer counts, so a test puts
// its own component in front of the real one.
class ClassRegistration
{
public:
    explicit ClassRegistration(ClassEntry entry);
    explicit ClassRegistration(std::vector<ClassEntry> entries);
    ~ClassRegistration();
    ClassRegistration(const ClassRegistration&) = delete;
    ClassRegistration& operator=(const ClassRegistration&) = delete;

private:
    std::vector<size_t> m_entries;
};

// Takes a class out of the table for as long as it lives, as if the component weren't installed.
class ClassRemoval
{
public:
    explicit ClassRemoval(REFCLSID clsid);
    ~ClassRemoval();
    ClassRemoval(const ClassRemoval&) = delete;
    ClassRemoval& operator=(const ClassRemoval&) = delete;

private:
    CLSID m_clsid;
};

std::optional<ClassEntry> FindClass(REFCLSID clsid);
std::vector<ClassEntry> GetClasses(); // highest merit first, then by name

// The creator of a component: a filter of the base classes, made by T(IUnknown* outer, HRESULT* hr), or an object with
// an interface map, which doesn't keep the engine's module loaded and can't be part of another.
template <class T> HRESULT CreateComponent(IUnknown* outer, REFIID id, void** out)
{
    if constexpr (requires(T * object) { object->GetNonDelegatingUnknown(); })
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        HRESULT hr = S_OK;
        IUnknown* inner = (new T(outer, &hr))->GetNonDelegatingUnknown();
        inner->AddRef();
        if (SUCCEEDED(hr))
            hr = inner->QueryInterface(id, out);
        inner->Release();
        return hr;
    }
    else
    {
        using Creator = CComCreator2<CComCreator<CComObjectNoLock<T>>, CComFailCreator<CLASS_E_NOAGGREGATION>>;
        return Creator::CreateInstance(outer, id, out);
    }
}
