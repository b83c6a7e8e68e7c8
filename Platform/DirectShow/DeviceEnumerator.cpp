// Filters of the class table as devices: the enumerator of a category and the monikers it hands out.
#include "DirectShow/DeviceEnumerator.h"
#include "DirectShow/Objects.h"

#include <dshow.h>

namespace
{
class CClassPropertyBag : public CComObjectRootEx<CComMultiThreadModel>, public IPropertyBag
{
public:
    BEGIN_COM_MAP(CClassPropertyBag)
    COM_INTERFACE_ENTRY(IPropertyBag)
    END_COM_MAP()

    HRESULT Read(LPCOLESTR name, VARIANT* value, IErrorLog*) override
    {
        if (!name || !value)
            return E_POINTER;
        return Guarded([&] {
            CComVariant text;
            // Property names are compared without regard to case. Other names are answered like a
            // missing registry value, not with an empty text.
            if (_wcsicmp(name, L"FriendlyName") == 0)
                text = CComVariant(m_entry.name.c_str());
            else if (_wcsicmp(name, L"CLSID") == 0)
                text = CComVariant(GuidToText(m_entry.clsid).c_str());
            else
                return HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
            // Frees whatever the caller's VARIANT held, so the caller must have initialised it,
            // for example to VT_EMPTY.
            VariantClear(value);
            return text.Detach(value);
        });
    }
    HRESULT Write(LPCOLESTR, VARIANT*) override { return E_ACCESSDENIED; }

    ClassEntry m_entry;
};

class CClassMoniker : public CComObjectRootEx<CComMultiThreadModel>, public IMoniker
{
public:
    BEGIN_COM_MAP(CClassMoniker)
    COM_INTERFACE_ENTRY(IMoniker)
    COM_INTERFACE_ENTRY(IPersist)
    END_COM_MAP()

    HRESULT GetClassID(CLSID* clsid) override
    {
        if (!clsid)
            return E_POINTER;
        *clsid = "{4315D437-5B8C-11D0-BD3B-00A0C911CE86}"_guid; // a device's moniker
        return S_OK;
    }
    // Each call creates a new filter through the entry's create function; the moniker keeps no
    // instance. The function gets no outer object.
    HRESULT BindToObject(IUnknown*, IMoniker*, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] { return m_entry.create(nullptr, id, out); });
    }
    HRESULT BindToStorage(IUnknown*, IMoniker*, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            auto bag = MakeObject<CClassPropertyBag>();
            // The bag gets a copy of the entry, so it stays valid after the moniker is released.
            bag->m_entry = m_entry;
            return bag->QueryInterface(id, out);
        });
    }
    // The name joins category and class, in the form @device:sw:{category}\{class}, so a class
    // under two categories gets two names. The caller frees the text with CoTaskMemFree.
    HRESULT GetDisplayName(IUnknown*, IMoniker*, LPOLESTR* name) override
    {
        if (!name)
            return E_POINTER;
        *name = nullptr;
        return Guarded([&] {
            *name = CopyTaskText(L"@device:sw:" + GuidToText(m_entry.category) + L"\\" + GuidToText(m_entry.clsid));
            return *name ? S_OK : E_OUTOFMEMORY;
        });
    }

    ClassEntry m_entry;
};

class CSystemDeviceEnum : public CComObjectRootEx<CComMultiThreadModel>, public ICreateDevEnum
{
public:
    BEGIN_COM_MAP(CSystemDeviceEnum)
    COM_INTERFACE_ENTRY(ICreateDevEnum)
    END_COM_MAP()

    HRESULT CreateClassEnumerator(REFCLSID category, IEnumMoniker** out, DWORD) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            std::vector<CComPtr<IMoniker>> devices;
            for (const ClassEntry& entry : GetClasses())
            {
                // Entries without a category hold GUID_NULL. The first test keeps a caller that
                // asks for GUID_NULL from getting all of them as devices.
                if (category != GUID_NULL && entry.category == category)
                    devices.push_back(MakeClassMoniker(entry));
            }
            // An empty category gives S_FALSE and a null enumerator. Since that is a success code,
            // callers must compare with S_OK before they use the pointer.
            return devices.empty() ? S_FALSE : CMonikerEnumerator::Create(std::move(devices), out);
        });
    }
};

const ClassRegistration registration({CLSID_SystemDeviceEnum, CreateComponent<CSystemDeviceEnum>,
                                      L"System Device Enumerator"});
} // namespace

// The moniker stores its own copy of the entry, and the returned pointer adds a reference before
// the local one lets go.
CComPtr<IMoniker> MakeClassMoniker(const ClassEntry& entry)
{
    auto moniker = MakeObject<CClassMoniker>();
    moniker->m_entry = entry;
    return moniker.p;
}
