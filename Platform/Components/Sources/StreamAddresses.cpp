/*
 * Lends streams a textual address, so that they can pass through interfaces that take only a path
 * or URL. A provider enters the stream in a table that the whole process shares, and
 * FindAddressedStream looks it up there by the exact text. An address is good for as long as its
 * provider lives, as the provider removes its entries when it is finally released. One mutex
 * guards the table.
 */
#include "StreamAddresses.h"

#include "Media/Library.h"

#include <ClassTable.h>
#include <KavoFilters.h>

#include <map>
#include <mutex>

namespace Media
{
namespace
{
struct AddressTable
{
    std::mutex lock; // guards what follows
    std::map<std::wstring, CComPtr<IStream>> streams;
    unsigned last = 0;
};
AddressTable& Addresses()
{
    static AddressTable table;
    return table;
}

class AddressProvider : public CComObjectRoot, public IKMStreamAddressProvider
{
public:
    BEGIN_COM_MAP(AddressProvider)
    COM_INTERFACE_ENTRY(IKMStreamAddressProvider)
    END_COM_MAP()

    void FinalRelease()
    {
        for (const std::wstring& address : m_given)
        {
            CComPtr<IStream> stream; // let go of outside of the lock
            // Declared after stream and so destroyed before it. Letting go of a stream can run its
            // own code, which would block if it came back to this mutex.
            const std::lock_guard lock(Addresses().lock);
            const auto found = Addresses().streams.find(address);
            stream = std::move(found->second);
            Addresses().streams.erase(found);
        }
    }
    HRESULT GetAddressForStream(IStream* stream, BSTR* address) override
    {
        if (!address)
            return E_POINTER;
        *address = nullptr;
        if (!stream)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock self(this);
            const std::lock_guard lock(Addresses().lock);
            // A form that passes through the parsing of URIs as it is.
            const std::wstring text = L"http://localhost/" + std::to_wstring(++Addresses().last);
            // Made before anything is entered, so that a failure here leaves no entry behind.
            CComBSTR copy(text);
            m_given.push_back(text);
            Addresses().streams.emplace(text, stream);
            *address = copy.Detach();
            return S_OK;
        });
    }
    HRESULT GetAddressForPath(BSTR path, BSTR* address) override
    {
        if (!address)
            return E_POINTER;
        *address = nullptr;
        if (!path)
            return E_POINTER;
        return Guarded([&] {
            CComPtr<IStream> stream;
            const HRESULT hr = OpenFileStream(path, &stream);
            return SUCCEEDED(hr) ? GetAddressForStream(stream, address) : hr;
        });
    }

private:
    std::vector<std::wstring> m_given;
};

const ClassRegistration registration(ClassEntry{CLSID_KMStreamAddressProvider, CreateComponent<AddressProvider>,
                                                L"Stream address provider"});
} // namespace

CComPtr<IStream> FindAddressedStream(const std::wstring& address)
{
    const std::lock_guard lock(Addresses().lock);
    const auto found = Addresses().streams.find(address);
    // The caller gets a reference of its own, taken under the lock, so the stream stays alive even
    // if the provider goes right after.
    return found != Addresses().streams.end() ? found->second : nullptr;
}
} // namespace Media
