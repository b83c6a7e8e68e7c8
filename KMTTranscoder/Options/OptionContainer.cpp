/*
 * Holds options by key and hands each out as the interface that belongs to its key. Adding stores
 * the object's IUnknown together with the interface id from the table, and GetOption later asks
 * the object for that id. Options that depend on an owner are told when they are removed or when
 * the container loses its owner, since clients may still hold them. The lock covers only the map;
 * calls into the options are made outside it, on references taken under it. The free functions at
 * the end build on GetOption and turn a missing option into a failure or a default.
 */
#include "KMTTranscoder/Options/OptionContainer.h"

#include "Runtime/Foundation.h"

#include <comutils.h>

#include <cwchar>
#include <vector>

namespace
{
struct OptionInterface
{
    const wchar_t* key;
    GUID interfaceId;
};

// An option whose key has no row here is still stored, but with GUID_NULL, and GetOption then asks
// it for that id instead of its real interface. Keys are compared exactly, with case.
const OptionInterface OptionInterfaceTable[] = {
    {KMT_OPTION_EDITMETADATA, IKMTranscoderOptionEditMetaData::iid},
    {KMT_OPTION_USEITEM, IKMTranscoderOptionUseItem::iid},
    {KMT_OPTION_SETENCODERPROFILE, IKMTranscoderOptionSetEncoderProfile::iid},
    {KMT_OPTION_GENERICPROFILE, IKMTranscoderOptionGenericProfile::iid},
    {KMT_OPTION_SETOUTPUTFILENAME, IKMTranscoderOptionSetOutputFileName::iid},
    {KMT_OPTION_SETOUTPUTSTREAM, IKMTranscoderOptionSetOutputStream::iid},
    {KMT_OPTION_MULTIPASSENCODING, IKMTranscoderOptionMultipassEncoding::iid},
    {KMT_OPTION_ESTIMATESIZE, IKMTranscoderOptionEstimatedOutputSize::iid},
    {KMT_OPTION_GRACENOTECONFIG, IKMTranscoderOptionGracenoteConfig::iid},
    {KMT_OPTION_GRACENOTEDISCCONFIG, IKMTranscoderOptionGracenoteDiscConfig::iid},
    {KMT_OPTION_CALLBACKREGISTRY, IKMTranscoderOptionCallbackRegistry::iid},
    {KMT_OPTION_ACTIONONERROR, IKMTranscoderOptionActionOnError::iid},
    {KMT_OPTION_EEACTIONONERROR, IKMTranscoderOptionEEActionOnError::iid},
    {KMT_OPTION_SETORDER, IKMTranscoderOptionSetOrder::iid},
    {KMT_OPTION_WATERMARK, IKMTranscoderOptionWatermark::iid},
    {KMT_OPTION_AUDIO_ONLY, IKMTranscoderOptionAudioOnly::iid},
    {KMT_OPTION_GETSOURCEINFO, IKMTranscoderOptionGetSourceInfo::iid},
    {KMT_OPTION_AUDIOSTREAM, IKMTranscoderOptionAudioStream::iid},
    {KMT_OPTION_RANGE, IKMTranscoderOptionRange::iid},
    {KMT_OPTION_CROP, IKMTranscoderOptionCrop::iid},
    {KMT_OPTION_KAVODIGITAL_EXTRA, IKMTranscoderOptionKavoDigitalExtraProfile::iid},
    {KMT_OPTION_KAVODIGITAL_HWA, IKMTranscoderOptionKavoDigitalHWA::iid},
    {KMT_OPTION_SPLITLIMIT, IKMTranscoderOptionSplitLimit::iid},
    {KMT_OPTION_DVDANALYSISMODE, IKMTranscoderOptionDvdAnalysisMode::iid},
    {KMT_OPTION_SERIALIZATION, IKMTranscoderOptionSerialization::iid},
    {KMT_OPTION_REDUCIBILITY, IKMTranscoderOptionReducibility::iid},
    {KMT_OPTION_DISABLESTRATEGY, IKMTranscoderOptionDisableStrategy::iid},
    {KMT_OPTION_VIDEOANALYSISRESULT, IKMTranscoderOptionVideoAnalysisResult::iid},
    {KMT_OPTION_CHAPTERS, IKMTranscoderOptionChapters::iid},
    {KMT_OPTION_AUTOROTATION, IKMTranscoderOptionAutoRotation::iid},
    {KMT_OPTION_SPLITEBYCHAPTER, IKMTranscoderOptionSpliteByChapter::iid},
    {KMT_PROGRESS_OPTION_AUDIOCD_TRACKNUMBER, IKMTranscoderProgressOptionAudioCDTrackNumber::iid},
    {KMT_OPTION_ERROR_REPORT, IKMTranscoderProgressOptionErrorReport::iid},
    {KMT_OPTION_SUBTITLE, IKMTranscoderOptionSubtitle::iid},
};

void ReleaseOwnerOf(IUnknown* option)
{
    // A cast across to a C++ base that COM doesn't know, so it needs runtime type information.
    // Options without an owner give null and are skipped.
    if (auto* owned = dynamic_cast<IOwnedOption*>(option))
        owned->ReleaseOwner();
}
} // namespace

GUID LookupOptionInterfaceId(const wchar_t* key)
{
    if (key)
        for (const OptionInterface& row : OptionInterfaceTable)
            if (std::wcscmp(row.key, key) == 0)
                return row.interfaceId;
    return GUID_NULL;
}

void COptionContainer::ReleaseOwner()
{
    // Told without the lock: whoever uses the owner at that moment may ask for options.
    std::vector<CComPtr<IUnknown>> options;
    {
        const ObjectLock lock(this);
        // The copied references keep the options alive once the lock is gone, even if another
        // thread removes one meanwhile. The entries themselves stay in the map, so this can run
        // again, from FinalRelease for instance.
        for (const auto& [key, entry] : m_entries)
            options.push_back(entry.object);
    }
    for (IUnknown* const option : options)
        ReleaseOwnerOf(option);
}

HRESULT COptionContainer::AddOptionFromObject(const wchar_t* key, IUnknown* object)
try
{
    if (!key || !object)
        return E_POINTER;
    CComPtr<IUnknown> unknown;
    // Asking for IUnknown gives the object's one identity pointer, whichever interface the caller
    // passed.
    const HRESULT hr = object->QueryInterface(&unknown);
    if (FAILED(hr))
        return hr;
    const ObjectLock lock(this);
    // try_emplace leaves an existing entry untouched. To replace an option, remove it first.
    return m_entries.try_emplace(key, Entry{LookupOptionInterfaceId(key), unknown}).second ? S_OK : E_FAIL;
}
KM_END_METHOD

bool COptionContainer::HasOption(const wchar_t* key) const
{
    const ObjectLock lock(this);
    return key && m_entries.contains(key);
}

HRESULT COptionContainer::RemoveOption(const wchar_t* key)
try
{
    CComPtr<IUnknown> removed;
    {
        const ObjectLock lock(this);
        // A null key and an unknown key both count as already removed and succeed.
        const auto found = key ? m_entries.find(key) : m_entries.end();
        if (found == m_entries.end())
            return S_OK;
        // The reference moves out of the map, so the last release, which may destroy the option,
        // happens after the lock is gone.
        removed.Swap(found->second.object);
        m_entries.erase(found);
    }
    ReleaseOwnerOf(removed);
    return S_OK;
}
KM_END_METHOD

HRESULT COptionContainer::GetCount(LONG* pCount)
{
    const ObjectLock lock(this);
    return Get(static_cast<LONG>(m_entries.size()), pCount);
}

HRESULT COptionContainer::GetKey(LONG index, BSTR* pKey)
{
    const ObjectLock lock(this);
    // The index follows the sort order of the keys, not the order of adding, and shifts when
    // options come or go. With "a" and "c" stored, "c" has index 1; after "b" is added it has 2.
    if (index < 0 || index >= static_cast<LONG>(m_entries.size()))
        return E_INVALIDARG;
    if (!pKey)
        return E_POINTER;
    return CopyText(std::next(m_entries.begin(), index)->first.c_str(), pKey);
}

HRESULT COptionContainer::GetOption(BSTR key, VARIANT* pValue)
try
{
    if (!pValue)
        return E_POINTER;
    // Only initializes: a value that the caller left in the VARIANT isn't freed, as usual for an
    // output.
    VariantInit(pValue);
    if (!key)
        return E_POINTER;
    Entry entry;
    {
        const ObjectLock lock(this);
        const auto found = m_entries.find(key);
        if (found == m_entries.end())
            return E_FAIL;
        // The copy holds its own reference, so the option can be queried without the lock even if
        // it is removed at that moment.
        entry = found->second;
    }
    CComPtr<IUnknown> option;
    const HRESULT hr = entry.object->QueryInterface(entry.interfaceId, reinterpret_cast<void**>(&option));
    if (FAILED(hr))
        return hr;
    // The type says VT_UNKNOWN, but the pointer is already the interface that belongs to the key.
    // The reference passes to the caller, who clears the VARIANT.
    pValue->vt = VT_UNKNOWN;
    pValue->punkVal = option.Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT GetOptionObject(IKMTranscoderOptions* options, const wchar_t* key, IUnknown** object)
try
{
    if (!options)
        return E_POINTER;
    CComVariant value;
    HRESULT hr = options->GetOption(CComBSTR(key), &value);
    if (SUCCEEDED(hr))
        hr = CComUtils::VariantCopyTo(value, object);
    // Success with a null object becomes E_POINTER, because GetOptionById calls the object without
    // checking it.
    return SUCCEEDED(hr) && !*object ? E_POINTER : hr;
}
KM_END_METHOD

ItemRange GetItemRange(IKMTranscoderOptions* options)
{
    ItemRange range;
    CComPtr<IKMTranscoderOptionRange> option;
    // A null options pointer, a missing option and a failing GetRange all end up the same way, as
    // the whole source. What a failed GetRange may have written is dropped.
    const bool isRead = SUCCEEDED(GetOptionById(options, KMT_OPTION_RANGE, &option)) &&
                        SUCCEEDED(option->GetRange(&range.begin, &range.end));
    // A negative end means up to the end of the source and passes with any begin: 100000000 and -1
    // is everything from 10 seconds on. With begin and end both 50000000 the range is empty, and
    // the default 0 and -1 is returned instead.
    return !isRead || (range.end >= 0 && range.end <= range.begin) ? ItemRange() : range;
}

ItemRange GetItemRange(IKMTranscoderItemConfigurator* configurator)
{
    CComPtr<IKMTranscoderOptions> options;
    // The configurator must not be null here, unlike in GetItemOutputStream. Options that can't be
    // had mean the whole source.
    return SUCCEEDED(configurator->GetItemOptions(&options)) ? GetItemRange(options) : ItemRange();
}

HRESULT GetItemOutputStream(IKMTranscoderItemConfigurator* configurator, IStream** stream)
{
    if (!configurator || !stream)
        return E_POINTER;
    CComPtr<IKMTranscoderOptionSetOutputStream> option;
    const HRESULT hr = GetOptionById(configurator, KMT_OPTION_SETOUTPUTSTREAM, &option);
    return FAILED(hr) ? hr : option->GetOutputStream(stream);
}

bool HasItemOutputStream(IKMTranscoderItemConfigurator* configurator)
{
    CComPtr<IStream> stream;
    // The pointer is checked as well as the result, so an option that succeeds with a null stream
    // counts as having none.
    return SUCCEEDED(GetItemOutputStream(configurator, &stream)) && stream;
}
