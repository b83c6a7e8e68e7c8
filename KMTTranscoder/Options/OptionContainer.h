// The options of one transcoder, item or progress node, by key.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <map>
#include <string>

// The interface that belongs to a key; GUID_NULL for an unknown one.
GUID LookupOptionInterfaceId(const wchar_t* key);

// Some settings add and remove options while a job may look for others.
class COptionContainer : public COptionObject<IKMTranscoderOptions>
{
public:
    void FinalRelease() { ReleaseOwner(); }

    // An owner calls it in its FinalRelease: clients can keep the container and its options.
    void ReleaseOwner();

    // E_FAIL for a key that is there already: the first entry stays.
    HRESULT AddOptionFromObject(const wchar_t* key, IUnknown* object);
    bool HasOption(const wchar_t* key) const;
    HRESULT RemoveOption(const wchar_t* key);

    HRESULT GetCount(LONG* pCount) override;
    HRESULT GetKey(LONG index, BSTR* pKey) override;
    HRESULT GetOption(BSTR key, VARIANT* pValue) override;

private:
    struct Entry
    {
        GUID interfaceId;
        CComPtr<IUnknown> object;
    };
    std::map<std::wstring, Entry> m_entries;
};

HRESULT GetOptionObject(IKMTranscoderOptions* options, const wchar_t* key, IUnknown** object);

// The option of a key as interface T.
template <class T> HRESULT GetOptionById(IKMTranscoderOptions* options, const wchar_t* key, T** result)
{
    CComPtr<IUnknown> object;
    const HRESULT hr = GetOptionObject(options, key, &object);
    return FAILED(hr) ? hr : object->QueryInterface(T::iid, reinterpret_cast<void**>(result));
}
template <class T> HRESULT GetOptionById(IKMTranscoderItemConfigurator* configurator, const wchar_t* key, T** result)
{
    CComPtr<IKMTranscoderOptions> options;
    const HRESULT hr = configurator->GetItemOptions(&options);
    return FAILED(hr) ? hr : GetOptionById(options.p, key, result);
}

// What an item takes of its source, in 100 ns; -1: to the end. A range whose end isn't behind its start is none.
struct ItemRange
{
    LONGLONG begin = 0, end = -1;
};
ItemRange GetItemRange(IKMTranscoderOptions* options);
ItemRange GetItemRange(IKMTranscoderItemConfigurator* configurator);

// The client's stream that an item's output goes to; a failure when there is none.
HRESULT GetItemOutputStream(IKMTranscoderItemConfigurator* configurator, IStream** stream);
bool HasItemOutputStream(IKMTranscoderItemConfigurator* configurator);
