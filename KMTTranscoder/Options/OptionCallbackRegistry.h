// The client's callbacks and how the engine calls them.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <map>

// One lock for everything; it is held while a client's callback runs, so callbacks never overlap.
class COptionCallbackRegistry : public COptionObject<IKMTranscoderOptionCallbackRegistry>
{
public:
    enum CallbackId : LONG
    {
        GeneralError = 1,
        AudioCdRipError,
        TargetFileError,
        SourceFileError,
        EditingEngineError,
        Preview,
        Thumbnail,
        VideoDvdItemChange,
    };

    HRESULT Register(VARIANT callback, LONG* pCookie) override;
    HRESULT Unregister(LONG cookie) override;

    bool HasCallback(LONG id);
    // Without a callback each succeeds with the action 0.
    HRESULT FireGeneralError(KMT_Error code, LONG* pAction);
    HRESULT FireAudioCdRipError(KMT_Error code, LONG track, LONG* pAction);
    HRESULT FireTargetFileError(KMT_Error code, BSTR text, BSTR targetPath, LONG* pAction, BSTR* pNewPath);
    HRESULT FireSourceFileError(KMT_Error code, BSTR source, LONG* pAction);
    HRESULT FireEditingEngineError(LONG code, BSTR text, GUID id, LONG number, BSTR context, LONG* pAction);
    HRESULT FirePreview(LONG width, LONG height, SAFEARRAY* pPicture);
    HRESULT FireThumbnail(LONG width, LONG height, SAFEARRAY* pPicture);
    HRESULT FireVideoDvdItemChange(BSTR item);

private:
    struct Entry
    {
        LONG cookie;
        CComPtr<IUnknown> object;
    };
    template <class Callback, class... Parameters, class... Arguments>
    HRESULT Fire(CallbackId id, HRESULT (Callback::*method)(Parameters...), Arguments... arguments);

    std::recursive_mutex m_lock;
    LONG m_nextCookie = 1;
    std::map<LONG, Entry> m_entries;
};
