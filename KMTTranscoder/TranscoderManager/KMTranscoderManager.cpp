// The engine's entry: offers the kinds of transcoders and makes them. It keeps none of them.
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/System/Localization/Dictionaries.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "Runtime/Foundation.h"
#include "Runtime/WatchedVariable.h"

#include <map>
#include <string>

namespace
{
// Maps keys to creation functions. The table is filled in FinalConstruct, before a client can hold
// a pointer, and only read afterwards, which is why the methods take no lock.
class CKMTranscoderManager : public CComObjectRootEx<CComMultiThreadModel>, public IKMTranscoderManager
{
public:
    DECLARE_AGGREGATABLE(CKMTranscoderManager)
    BEGIN_COM_MAP(CKMTranscoderManager)
    COM_INTERFACE_ENTRY(IKMTranscoderManager)
    END_COM_MAP()

    HRESULT FinalConstruct() { return RegisterTranscoders(); }

    HRESULT SetLanguage(USHORT language) override;
    HRESULT GetTranscoderCount(LONG* pCount) override;
    HRESULT GetTranscoderId(LONG index, BSTR* pKey) override;
    HRESULT CreateTranscoder(BSTR key, IKMTranscoder** ppTranscoder) override;

private:
    HRESULT RegisterTranscoders();

    // By key, which is also the order of the indices. Never changed once clients have the manager.
    std::map<std::wstring, HRESULT (*)(IKMTranscoder**)> m_transcoders;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTranscoderManager"};
};

HRESULT CKMTranscoderManager::RegisterTranscoders()
{
    // The order of these lines has no effect, as the map sorts by key. Keys must differ: a second
    // entry with the same key would be dropped without an error.
    m_transcoders = {
        {KMT_TRANSCODERID_LIST, &CreateTranscoderList},
        {KMT_TRANSCODERID_BDTOFILE, &CreateTranscoderBD},
        {KMT_TRANSCODERID_DVDTOFILE, &CreateTranscoderDvd},
        {KMT_TRANSCODERID_FILE, &CreateTranscoderFile},
        {KMT_TRANSCODERID_AUDIOCD, &CreateTranscoderAudioCD},
        {KMT_TRANSCODERID_TIMELINE, &CreateTranscoderTimeline},
        {KMT_TRANSCODERID_FILESPLIT, &CreateTranscoderFileSplit},
        {KMT_TRANSCODERID_DVDTODVD, &CreateTranscoderDvdToDvd},
        {KMT_TRANSCODERID_DVDANALYSIS, &CreateTranscoderDvdAnalysis},
        {KMT_TRANSCODERID_FILEANALYSIS, &CreateTranscoderFileAnalysis},
    };
    return S_OK;
}

// A language without texts is no failure.
HRESULT CKMTranscoderManager::SetLanguage(USHORT language)
try
{
    // Nothing is stored in this object; the language goes to a free function.
    SetLocalizationLanguage(CLanguage(language));
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderManager::GetTranscoderCount(LONG* pCount)
{
    if (!pCount)
        return E_POINTER;
    *pCount = static_cast<LONG>(m_transcoders.size());
    return S_OK;
}

HRESULT CKMTranscoderManager::GetTranscoderId(LONG index, BSTR* pKey)
{
    KM_OUT(pKey);
    // std::next past the end is undefined, so the range is checked first. Ten entries allow 0 to
    // 9.
    if (index < 0 || index >= static_cast<LONG>(m_transcoders.size()))
        return E_INVALIDARG;
    // The index is the rank among the sorted keys, so a new kind can shift the indices of others.
    // The key is what stays the same.
    return CopyText(std::next(m_transcoders.begin(), index)->first.c_str(), pKey);
}

HRESULT CKMTranscoderManager::CreateTranscoder(BSTR key, IKMTranscoder** ppTranscoder)
try
{
    KM_OUT(ppTranscoder);
    if (IsEmptyString(key))
        return E_INVALIDARG;
    // The length comes from the BSTR, not from a terminating null, and the comparison is exact,
    // including case.
    const auto found = m_transcoders.find({key, SysStringLen(key)});
    // An unknown key gives E_FAIL, an empty one E_INVALIDARG.
    return found != m_transcoders.end() ? found->second(ppTranscoder) : E_FAIL;
}
KM_END_METHOD
} // namespace

HRESULT CreateKMTranscoderManager(void* pOuter, REFIID id, void** out)
{
    // ATL picks the aggregated or the standalone form by whether pOuter is null, and runs
    // FinalConstruct before handing out the interface.
    return CKMTranscoderManager::_CreatorClass::CreateInstance(pOuter, id, out);
}
