// Rips one track of an audio CD. Its sound goes to the encoder as it is: there is no transform part.
#pragma once

#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

#include <KavoDiscs.h>

class CKMItemProcessorAudioCD : public CKMItemProcessorDirectShow
{
public:
    CKMItemProcessorAudioCD(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                            const wchar_t* wszTargetFilePath, IKMCdRipTrackInfo* pTrackInfo,
                            IKMCdRipBlockAccess* pBlockAccess);

    // The result is that of writing the metadata.
    HRESULT DeleteGraph() override;

protected:
    HRESULT OnCreateCustomGraph() override;

private:
    CComPtr<IKMCdRipTrackInfo> m_pTrackInfo;
    CComPtr<IKMCdRipBlockAccess> m_pBlockAccess;
};
