// Converts a file, with the streams that its item selects.
#pragma once

#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"

class CKMItemProcessorFile : public CKMItemProcessorDirectShow
{
public:
    CKMItemProcessorFile(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                         const wchar_t* wszSourceUri, const wchar_t* wszTargetFilePath);

protected:
    HRESULT OnCreateCustomGraph() override;

private:
    std::wstring m_strSourceUri;
};
