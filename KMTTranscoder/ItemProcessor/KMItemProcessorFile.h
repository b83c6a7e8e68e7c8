// Converts a file, with the streams that its item selects.
#pragma once

#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"
#include "KMTTranscoder/ItemProcessor/StreamLanguages.h"

// Fails for a local file that isn't there.
HRESULT GetSourceFileInfo(const std::wstring& strUri, IKMRTTObjectInfo** ppObjectInfo);

class CKMItemProcessorFile : public CKMItemProcessorDirectShow
{
public:
    CKMItemProcessorFile(CTranscoderProgress* pProgress, IKMTranscoderItemConfigurator* pItemToTranscode,
                         const wchar_t* wszSourceUri, const wchar_t* wszTargetFilePath);

protected:
    HRESULT OnCreateCustomGraph() override;

private:
    // Replaces the source's pins by those that the item and its profile choose, in the item's order; the languages
    // stand beside the pins.
    HRESULT SelectStreams(PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList,
                          std::vector<StreamLanguage>& audioLanguages,
                          std::vector<StreamLanguage>& subpictureLanguages);

    std::wstring m_strSourceUri;
};
