// The module object: class objects of the object map, registration.
#include <atlcom.h>

#include <algorithm>

// Points at the module constructed last and goes back to null when that module is destroyed.
CAtlModule* _pAtlModule = nullptr;

CAtlDllModuleBase::CAtlDllModuleBase()
{
    _pAtlModule = this;
}

CAtlDllModuleBase::~CAtlDllModuleBase()
{
    // Released while _pAtlModule still points here, so code run by these releases can reach the
    // module.
    m_classObjects.clear();
    // A module constructed later may have taken the pointer over; then it stays.
    if (_pAtlModule == this)
        _pAtlModule = nullptr;
}

void CAtlDllModuleBase::SetObjectMap(const _ATL_OBJMAP_ENTRY* entries, size_t count)
{
    // The rows aren't copied, so they must outlive the module; slot i of m_classObjects belongs to
    // row i.
    m_entries = entries;
    m_count = count;
    m_classObjects = std::vector<CComPtr<IUnknown>>(count);
}

HRESULT CAtlDllModuleBase::DllGetClassObject(REFCLSID clsid, REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    for (size_t i = 0; i < m_count; ++i)
    {
        const _ATL_OBJMAP_ENTRY& entry = m_entries[i];
        if (*entry.clsid != clsid || !entry.getClassObject)
            continue;
        const std::lock_guard lock(m_classObjectLock);
        CComPtr<IUnknown>& object = m_classObjects[i];
        // Made at the first request and kept; a slot that stays null is tried again at the next
        // one.
        if (!object)
            entry.getClassObject(reinterpret_cast<void*>(entry.createInstance), IUnknown::iid,
                                 reinterpret_cast<void**>(&object));
        return object ? object->QueryInterface(id, out) : CLASS_E_CLASSNOTAVAILABLE;
    }
    return CLASS_E_CLASSNOTAVAILABLE;
}

HRESULT CAtlDllModuleBase::DllCanUnloadNow()
{
    if (GetLockCount() != 0)
        return S_FALSE;
    const std::lock_guard lock(m_classObjectLock);
    // Release gives the count: with only our reference it goes 1, 2, 1 and doesn't hold; with one
    // client it ends at 2 and the module must stay.
    const bool held = std::ranges::any_of(m_classObjects, [](IUnknown* object) {
        return object && (object->AddRef(), object->Release()) > 1; // one is ours
    });
    return held ? S_FALSE : S_OK;
}

HRESULT CAtlDllModuleBase::RegisterServer()
{
    HRESULT hr = S_OK;
    for (size_t i = 0; i < m_count && SUCCEEDED(hr); ++i)
        hr = m_entries[i].updateRegistry(TRUE);
    return hr;
}

HRESULT CAtlDllModuleBase::UnregisterServer()
{
    HRESULT hr = S_OK;
    for (size_t i = 0; i < m_count && SUCCEEDED(hr); ++i)
        hr = m_entries[i].updateRegistry(FALSE);
    return hr;
}
