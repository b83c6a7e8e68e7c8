/*
 * Keeps at most one client object per callback id and calls it when the engine has something to
 * report. Register asks an object which callback interfaces it has and files it under each of
 * their ids with one shared cookie; Unregister removes what still carries that cookie. The Fire
 * methods check their pointers, preset the action where there is one, and pass the call to the
 * Fire template, which finds the object and calls it under the lock. That lock is recursive, so a
 * callback can register or unregister on its own thread, while other threads wait until it
 * returns.
 */
#include "KMTTranscoder/Options/OptionCallbackRegistry.h"

#include "Runtime/ClientCall.h"
#include "Runtime/Foundation.h"

#include <vector>

namespace
{
// The position is the id: the first entry is 1, GeneralError, and the sixth is 6, Preview. The
// order has to stay that of CallbackId, or Fire would look up an object under an id that was filed
// for another interface.
const GUID CallbackInterfaces[] = {
    // by id, from 1
    IKMTCallbackGeneralError::iid,    IKMTCallbackAudioCdRipError::iid,    IKMTCallbackTargetFileError::iid,
    IKMTCallbackSourceFileError::iid, IKMTCallbackEditingEngineError::iid, IKMTCallbackPreview::iid,
    IKMTCallbackThumbnail::iid,       IKMTCallbackVideoDvdItemChange::iid,
};

bool ClearAction(LONG* pAction)
{
    if (pAction)
        *pAction = KMT_Action_None;
    return pAction != nullptr;
}
} // namespace

HRESULT COptionCallbackRegistry::Register(VARIANT callback, LONG* pCookie)
try
{
    if (!pCookie)
        return E_POINTER;
    *pCookie = 0;
    // Both types can be read through punkVal, since an IDispatch pointer is an IUnknown pointer
    // too and shares the same place in the VARIANT.
    if (callback.vt != VT_UNKNOWN && callback.vt != VT_DISPATCH)
        return E_INVALIDARG;
    if (!callback.punkVal)
        return E_POINTER;

    // The client's object is questioned before the lock is taken, because QueryInterface runs its
    // code.
    std::vector<LONG> ids;
    LONG id = 0;
    for (const GUID& interfaceId : CallbackInterfaces)
    {
        ++id;
        CComPtr<IUnknown> answer;
        if (SUCCEEDED(callback.punkVal->QueryInterface(interfaceId, reinterpret_cast<void**>(&answer))))
            ids.push_back(id);
    }
    if (ids.empty())
        return E_NOINTERFACE;

    // Declared before the guard and so destroyed after it: releasing a replaced object can run
    // client code.
    std::vector<Entry> replaced(ids.size()); // released without the lock
    std::lock_guard lock(m_lock);
    // A newer object takes over an id without notice. If A holds ids 1 and 6 with cookie 1 and B
    // registers for 6, B gets cookie 2 and A keeps only id 1. Unregistering B later leaves id 6
    // empty; A doesn't come back.
    for (size_t i = 0; i < ids.size(); ++i)
        replaced[i] = std::exchange(m_entries[ids[i]], {m_nextCookie, callback.punkVal});
    *pCookie = m_nextCookie++;
    return S_OK;
}
KM_END_METHOD

HRESULT COptionCallbackRegistry::Unregister(LONG cookie)
{
    std::map<LONG, Entry> removed; // released without the lock
    std::lock_guard lock(m_lock);
    for (auto entry = m_entries.begin(); entry != m_entries.end();)
    {
        // The iterator moves on first, since extract takes the current node out of the map. Moving
        // the node over keeps the object's reference until the guard is gone. An unknown cookie
        // matches nothing and still succeeds.
        const auto current = entry++;
        if (current->second.cookie == cookie)
            removed.insert(m_entries.extract(current));
    }
    return S_OK;
}

bool COptionCallbackRegistry::HasCallback(LONG id)
{
    // Waits while a callback runs on another thread. The answer can be outdated as soon as the
    // lock is released, so Fire looks the entry up again.
    std::lock_guard lock(m_lock);
    return m_entries.contains(id);
}

// Parameters and arguments are deduced separately, so an argument only has to convert to its
// parameter and needn't have exactly its type.
template <class Callback, class... Parameters, class... Arguments>
HRESULT COptionCallbackRegistry::Fire(CallbackId id, HRESULT (Callback::*method)(Parameters...), Arguments... arguments)
{
    std::lock_guard lock(m_lock);
    const auto entry = m_entries.find(id);
    CComPtr<Callback> callback; // keeps the object when it unregisters itself
    if (entry == m_entries.end() || FAILED(entry->second.object.QueryInterface(&callback)))
        return S_OK;
    const CClientCall call(this);
    return Guarded([&] { return (callback.p->*method)(arguments...); });
}

HRESULT COptionCallbackRegistry::FireGeneralError(KMT_Error code, LONG* pAction)
{
    if (!ClearAction(pAction))
        return E_POINTER;
    return Fire(GeneralError, &IKMTCallbackGeneralError::OnGeneralError, code, pAction);
}

HRESULT COptionCallbackRegistry::FireAudioCdRipError(KMT_Error code, LONG track, LONG* pAction)
{
    if (!ClearAction(pAction))
        return E_POINTER;
    return Fire(AudioCdRipError, &IKMTCallbackAudioCdRipError::OnAudioCdRipError, code, track, pAction);
}

HRESULT COptionCallbackRegistry::FireTargetFileError(KMT_Error code, BSTR text, BSTR targetPath, LONG* pAction,
                                                     BSTR* pNewPath)
{
    // ClearAction stands first so that the action is preset even if another pointer turns out to
    // be null. The new path isn't preset: without a callback it keeps what the caller put there.
    if (!ClearAction(pAction) || !text || !targetPath || !pNewPath)
        return E_POINTER;
    return Fire(TargetFileError, &IKMTCallbackTargetFileError::OnTargetFileError, code, text, targetPath, pAction,
                pNewPath);
}

HRESULT COptionCallbackRegistry::FireSourceFileError(KMT_Error code, BSTR source, LONG* pAction)
{
    if (!ClearAction(pAction) || !source)
        return E_POINTER;
    return Fire(SourceFileError, &IKMTCallbackSourceFileError::OnSourceFileError, code, source, pAction);
}

HRESULT COptionCallbackRegistry::FireEditingEngineError(LONG code, BSTR text, GUID id, LONG number, BSTR context,
                                                        LONG* pAction)
{
    if (!ClearAction(pAction) || !text || !context)
        return E_POINTER;
    return Fire(EditingEngineError, &IKMTCallbackEditingEngineError::OnEditingEngineError, code, text, id, number,
                context, pAction);
}

HRESULT COptionCallbackRegistry::FirePreview(LONG width, LONG height, SAFEARRAY* pPicture)
{
    return pPicture ? Fire(Preview, &IKMTCallbackPreview::OnPreview, width, height, pPicture) : E_POINTER;
}

HRESULT COptionCallbackRegistry::FireThumbnail(LONG width, LONG height, SAFEARRAY* pPicture)
{
    return pPicture ? Fire(Thumbnail, &IKMTCallbackThumbnail::OnThumbnail, width, height, pPicture) : E_POINTER;
}

HRESULT COptionCallbackRegistry::FireVideoDvdItemChange(BSTR item)
{
    return item ? Fire(VideoDvdItemChange, &IKMTCallbackVideoDvdItemChange::OnVideoDvdItemChange, item) : E_POINTER;
}
