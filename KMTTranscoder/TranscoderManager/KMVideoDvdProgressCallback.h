// Carries what a DVD tells while it works to a job's progress node and to the client's callbacks.
#pragma once

#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"

#include <KavoVideoDiscs.h>

// Initialized before the disc gets it, and called on the disc's threads; node and registry have their own locks.
class CKMVideoDvdProgressCallback : public CComObjectRootEx<CComMultiThreadModel>,
                                    public IKMVideoDvdProgressCallback,
                                    public IKMVideoDvdItemChangeCallback
{
public:
    BEGIN_COM_MAP(CKMVideoDvdProgressCallback)
    COM_INTERFACE_ENTRY(IKMVideoDvdProgressCallback)
    COM_INTERFACE_ENTRY(IKMVideoDvdItemChangeCallback)
    END_COM_MAP()

    // Either may be null.
    HRESULT Initialize(CTranscoderProgress* pProgress, COptionCallbackRegistry* pOptionCallbackRegistry);

    HRESULT OnProgress(double progress, LONG, LONG) override;
    HRESULT OnPreview(LONG width, LONG height, SAFEARRAY* pPicture) override;
    HRESULT OnThumbnail(LONG width, LONG height, SAFEARRAY* pPicture) override;
    HRESULT OnStatus(LONG status, LONG error) override;
    HRESULT OnItemChange(BSTR item) override;

private:
    CComPtr<CTranscoderProgress> m_pProgress;
    CComPtr<COptionCallbackRegistry> m_pOptionCallbackRegistry;
};
