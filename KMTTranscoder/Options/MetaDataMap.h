// The metadata of an item, read and changed by clients, options and jobs.
#pragma once

#include "KMTTranscoder/Options/MetadataKeys.h"

#include <mutex>

// Every operation takes the lock for its whole run. Copies that fail throw.
class CMetaDataMap
{
public:
    void SetMetaDataValue(const wchar_t* key, const VARIANT& value); // a null key changes nothing
    void SetMetaData(const MetadataList& list);                      // replaces everything
    void GetMetaData(MetadataList& out);
    void MergeMetaDataValues(const MetadataList& list);

    // Converted when it is of another type; E_FAIL when it is missing. A failure leaves the output as it was.
    HRESULT GetMetaDataValue(const wchar_t* key, VARIANT_BOOL* out);
    HRESULT GetMetaDataValue(const wchar_t* key, LONG* out);
    HRESULT GetMetaDataValue(const wchar_t* key, ULONG* out);
    HRESULT GetMetaDataValue(const wchar_t* key, double* out);
    HRESULT GetMetaDataValue(const wchar_t* key, BSTR* out);

private:
    template <class T> HRESULT Read(const wchar_t* key, VARTYPE type, T VARIANT::*member, T* out);

    std::mutex m_lock;
    MetadataList m_values;
};
