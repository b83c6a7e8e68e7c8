// Groups of settings that several typed profiles share. A profile holds some of them by their keys.
#pragma once

#include "Interfaces/KMTProfiles.h"

#include <atlbase.h>

#include <map>
#include <string>

namespace boost::archive
{
class xml_wiarchive;
class xml_woarchive;
} // namespace boost::archive

// A new extension with its defaults. An unknown key gives S_OK and no object.
HRESULT CreateExtensionByKey(BSTR key, IUnknown** ppExtension);

// In key order. What is handed out is the set's own object: changing it changes the profile.
class CKMTranscoderProfileExtensions
{
public:
    HRESULT GetCount(LONG* pCount) const;
    HRESULT GetKey(LONG index, BSTR* pKey) const;
    HRESULT Get(BSTR key, VARIANT* pExtension) const;
    HRESULT Put(BSTR key, const VARIANT& extension);
    // Copies each extension. A failure leaves the set as it was.
    HRESULT CopyFrom(const CKMTranscoderProfileExtensions& source);

    // Called by the archives. They throw. Loading changes the extensions that the text names and no others.
    void serialize(boost::archive::xml_woarchive& archive, unsigned version);
    void serialize(boost::archive::xml_wiarchive& archive, unsigned version);

private:
    std::map<std::wstring, CComPtr<IUnknown>> m_extensions;
};
