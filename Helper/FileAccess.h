// One item of the URI-access component: the folder it is in and its id there; and names for temporary files.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <atomic>
#include <string>

namespace FileAccess
{
// Counted, but no COM object: hold it with CComPtr. For one thread at a time.
class CDirEntryWrapper
{
public:
    static HRESULT CreateFromURI(LPCWSTR wszUri, CDirEntryWrapper** ppObj);
    static HRESULT CreateFromEntry(IKMDSDirectory* pDirectory, LPCWSTR wszEntryId, CDirEntryWrapper** ppObj);

    HRESULT GetAccessor(LPCWSTR wszAccessorId, VARIANT* pAccessor);
    template <class T> HRESULT GetAccessor(LPCWSTR wszAccessorId, T** ppAccessor)
    {
        return GetAccessor(wszAccessorId, T::iid, reinterpret_cast<void**>(ppAccessor));
    }
    std::wstring GetUri();
    // The URI that the item's metadata names as its original one, else its URI. Asked for once.
    std::wstring GetCompatibleUri();

    ULONG AddRef() { return ++m_nRefCount; }
    ULONG Release();

private:
    CDirEntryWrapper(IKMDSDirectory* pDirectory, LPCWSTR wszEntryId);
    ~CDirEntryWrapper() = default;
    HRESULT GetAccessor(LPCWSTR wszAccessorId, REFIID id, void** ppAccessor);
    HRESULT ReadOriginalUri(std::wstring& uri);

    std::atomic<ULONG> m_nRefCount{0};
    CComPtr<IKMDSDirectory> m_pDirectory;
    std::wstring m_strUri; // empty when made from an entry
    std::wstring m_strEntryId;
    std::wstring m_strCompatibleUri;
};

// The path of a new empty file in the system's temporary folder; empty when it can't be made. The caller deletes it.
std::wstring CreateTempFilePath();
} // namespace FileAccess
