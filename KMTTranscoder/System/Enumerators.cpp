// The lists that clients can ask for: hardware accelerations, system information and languages. No list changes once
// its object is made, so nothing is locked.
#include "Interfaces/KMTSystem.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDAcceleration.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/SystemInformation.h"
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/System/Iso639LanguageTable.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <optional>

namespace
{
// Makes a plain object when pOuter is null and an aggregated one otherwise. The creator runs
// FinalConstruct, and if that fails the client gets the error and no object.
template <class T> HRESULT Create(void* pOuter, REFIID id, void** out)
{
    return CComCreator2<CComCreator<CComObject<T>>, CComCreator<CComAggObject<T>>>::CreateInstance(pOuter, id, out);
}

// An object with one interface over pairs of name and value.
template <class Interface> class CEntryList : public CComObjectRootEx<CComMultiThreadModel>, public Interface
{
public:
    BEGIN_COM_MAP(CEntryList)
    COM_INTERFACE_ENTRY(Interface)
    END_COM_MAP()

    HRESULT GetCount(LONG* pCount) override
    {
        if (!pCount)
            return E_POINTER;
        *pCount = static_cast<LONG>(m_entries.size());
        return S_OK;
    }

protected:
    using Entry = SystemEntries::value_type;
    // The member pointer picks the half of the pair, first for names and second for values, so
    // both getters share one range check. Valid indexes run from 0 to the size less one; an empty
    // list refuses each index.
    HRESULT GetText(LONG index, std::wstring Entry::*text, BSTR* pText) const
    {
        if (!pText)
            return E_POINTER;
        if (index < 0 || index >= std::ssize(m_entries))
            return E_INVALIDARG;
        return CopyText((m_entries[index].*text).c_str(), pText);
    }

    SystemEntries m_entries;
};

class CKMTKDSystemEnumeratorHelper : public CEntryList<IKMTKDSystemEnumeratorHelper>
{
public:
    // The values are read once here, so a client that wants fresh ones has to make a new object.
    HRESULT FinalConstruct()
    {
        return Guarded([this] { return ReadSystemInformation(m_entries); });
    }
    HRESULT GetName(LONG index, BSTR* pName) override
    {
        KM_OUT(pName);
        return GetText(index, &Entry::first, pName);
    }
    HRESULT GetValue(LONG index, BSTR* pValue) override
    {
        KM_OUT(pValue);
        return GetText(index, &Entry::second, pValue);
    }
};

// Has the methods of all three interfaces; those that its own one declares can be called.
template <class Interface> class CAccelerationEnumerator : public CEntryList<Interface>
{
public:
    HRESULT FinalConstruct()
    try
    {
        // The base depends on the template parameter, so m_entries is found only through this->.
        KDHelper::GetHardwareAccelerationList(this->m_entries);
        return S_OK;
    }
    KM_END_METHOD

    HRESULT GetName(LONG index, BSTR* pName) override
    {
        return this->GetText(index, &SystemEntries::value_type::first, pName);
    }
    HRESULT IsSupported(BSTR name, VARIANT_BOOL* pSupported) override
    {
        // The result type is spelled out because Ask takes a plain function pointer: a lambda that
        // returned bool wouldn't convert to it.
        return Ask(name, pSupported, [](const std::wstring& text) -> Answer { return IsPresent(text); });
    }
    HRESULT IsInterlacedSupported(BSTR name, VARIANT_BOOL* pSupported) override
    {
        // The whole text is compared, so just this one form says no to a present accelerator: "1"
        // gives true and "1, Interlaced=0" gives false.
        return Ask(name, pSupported,
                   [](const std::wstring& text) -> Answer { return IsPresent(text) && text != L"1, Interlaced=0"; });
    }
    // Carries no override, since the class is also built over interfaces that don't declare this
    // method.
    HRESULT IsUltraHDSupported(BSTR name, VARIANT_BOOL* pSupported)
    {
        return Ask(name, pSupported, [](const std::wstring& text) {
            // An entry without a 1 leaves the decision to the next of the same name, while a
            // present one decides at once. "0" followed by "1, UltraHD=1" gives true; "1" followed
            // by "1, UltraHD=1" gives false.
            return IsPresent(text) ? Answer(text == L"1, UltraHD=1") : std::nullopt;
        });
    }
    HRESULT IsHEVCSupported(BSTR codec, LONG vendor, LONG* pSizeMask)
    try
    {
        if (!pSizeMask)
            return E_POINTER;
        *pSizeMask = 0;
        if (!codec)
            return E_POINTER;
        // The mask is already 0, so another codec gets 0 with S_OK and not an error.
        if (IsEqualString(codec, L"HEVC"))
            *pSizeMask = KDHelper::GetHevcHardwareSizeSupport(vendor);
        return S_OK;
    }
    KM_END_METHOD

private:
    using Answer = std::optional<bool>; // none: the next entry of that name decides

    // A 1 anywhere in the text counts, which covers the bare "1" as well as "1, Interlaced=0".
    static bool IsPresent(const std::wstring& text) { return text.find(L'1') != text.npos; }
    // A name that isn't in the list gives VARIANT_FALSE with S_OK, so a client can't tell it from
    // an accelerator that is listed as unsupported.
    HRESULT Ask(BSTR name, VARIANT_BOOL* pSupported, Answer (*judge)(const std::wstring& text)) const
    {
        if (!pSupported)
            return E_POINTER;
        *pSupported = VARIANT_FALSE;
        if (!name)
            return E_POINTER;
        // The condition tests whether there is an answer, not what it says, so a definite no ends
        // the search just as a yes does. Names must match exactly, including case.
        for (const auto& [entryName, text] : this->m_entries)
            if (const Answer answer = entryName == name ? judge(text) : std::nullopt)
            {
                *pSupported = *answer ? VARIANT_TRUE : VARIANT_FALSE;
                break;
            }
        return S_OK;
    }
};
using CKMHardwareAccelerationEnumerator = CAccelerationEnumerator<IKMHardwareAccelerationEnumerator>;
using CKMHardwareAccelerationEnumeratorEx = CAccelerationEnumerator<IKMHardwareAccelerationEnumeratorEx>;
using CKMGeneralHWAEnumerator = CAccelerationEnumerator<IKMGeneralHWAEnumerator>;

class CKMLanguageEnumerator : public CComObjectRootEx<CComMultiThreadModel>, public IKMLanguageEnumerator
{
public:
    BEGIN_COM_MAP(CKMLanguageEnumerator)
    COM_INTERFACE_ENTRY(IKMLanguageEnumerator)
    END_COM_MAP()

    HRESULT GetCount(LONG* pCount) override
    {
        if (!pCount)
            return E_POINTER;
        *pCount = Iso639LanguageTable::Count;
        return S_OK;
    }
    HRESULT GetLanguage(LONG index, BSTR* pIso639_1, BSTR* pIso639_1Withdrawn, BSTR* pIso639_2B, BSTR* pIso639_2T,
                        BSTR* pEnglishName) override
    {
        // All five pointers are required and are checked before the first copy, so a call with a
        // null one writes nothing.
        if (!pIso639_1 || !pIso639_1Withdrawn || !pIso639_2B || !pIso639_2T || !pEnglishName)
            return E_POINTER;
        if (index < 0 || index >= Iso639LanguageTable::Count)
            return E_INVALIDARG;
        const Iso639LanguageRecord& record = Iso639LanguageTable::GetRecord(index);
        // Copying stops at the first failure: the strings before it have been handed out and the
        // outputs after it stay unwritten, so a client should set all five to null beforehand.
        KM_TRY(CopyText(record.m_strISO639Alpha2, pIso639_1));
        KM_TRY(CopyText(record.m_strISO639Alpha2Withdrawn, pIso639_1Withdrawn));
        KM_TRY(CopyText(record.m_strISO639Alpha3B, pIso639_2B));
        KM_TRY(CopyText(record.m_strISO639Alpha3T, pIso639_2T));
        return CopyText(record.m_strEnglishName, pEnglishName);
    }
};
} // namespace

HRESULT CreateKMTKDSystemEnumeratorHelper(void* pOuter, REFIID id, void** out)
{
    return Create<CKMTKDSystemEnumeratorHelper>(pOuter, id, out);
}

// The three acceleration objects differ in their interface alone; their entries come from the same
// call in FinalConstruct.
HRESULT CreateKMHardwareAccelerationEnumerator(void* pOuter, REFIID id, void** out)
{
    return Create<CKMHardwareAccelerationEnumerator>(pOuter, id, out);
}

HRESULT CreateKMHardwareAccelerationEnumeratorEx(void* pOuter, REFIID id, void** out)
{
    return Create<CKMHardwareAccelerationEnumeratorEx>(pOuter, id, out);
}

HRESULT CreateKMGeneralHWAEnumerator(void* pOuter, REFIID id, void** out)
{
    return Create<CKMGeneralHWAEnumerator>(pOuter, id, out);
}

// This object has no list of its own and reads straight from the static table, so making it
// involves no query of the system.
HRESULT CreateKMLanguageEnumerator(void* pOuter, REFIID id, void** out)
{
    return Create<CKMLanguageEnumerator>(pOuter, id, out);
}
