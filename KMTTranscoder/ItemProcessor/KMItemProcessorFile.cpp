#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"

#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoFilters.h>

#include <algorithm>

namespace
{
// A stream of the source that may go to the encoder.
struct StreamSelectionEntry
{
    CComPtr<IPin> pin;
    LONG order = 0;
    StreamLanguage language{};
};
using Streams = std::vector<StreamSelectionEntry>;

// Takes the first pin of a list; null when it is empty.
CComPtr<IPin> TakePin(PinList& pins)
{
    if (pins.empty())
        return nullptr;
    const CComPtr<IPin> pin = pins.front();
    pins.erase(pins.begin());
    return pin;
}

// What a stream's node says about it.
HRESULT ReadStreamNode(IKMTranscoderItemConfigurator* node, std::wstring& type, LONG& used, StreamSelectionEntry& entry)
{
    CComPtr<IKMCFPropertyView> metaData;
    CComBSTR text;
    KM_TRY(node->GetItemMetaData(&metaData));
    KM_TRY(GetMetaDataValue(metaData, KMT_METADATA_ITEM_TYPE, &text));
    type = text.Text();
    if (type != KMT_ITEM_TYPE_STREAMVIDEO && SUCCEEDED(GetMetaDataValue(metaData, KMT_METADATA_STREAMLANGUAGE, &text)))
        entry.language.code = text.Text();

    CComPtr<IKMTranscoderOptionUseItem> useItem;
    KM_TRY(GetOptionById(node, KMT_OPTION_USEITEM, &useItem));
    KM_TRY(useItem->GetUseItem(&used));
    CComPtr<IKMTranscoderOptionSetOrder> setOrder;
    return SUCCEEDED(GetOptionById(node, KMT_OPTION_SETORDER, &setOrder)) ? setOrder->GetOrder(&entry.order) : S_OK;
}

// External subtitles have no node; their pins tell the language themselves.
StreamSelectionEntry DescribePin(IPin* pin)
{
    StreamSelectionEntry entry{.pin = pin};
    const WCHAR *language = nullptr, *name = nullptr;
    const CComQIPtr<KavoDigital::IKDLanguage> texts(pin);
    if (texts && SUCCEEDED(texts->GetLanguageInfo(&language, &name)))
    {
        entry.language = {language ? language : L"", name ? name : L""};
    }
    return entry;
}
} // namespace

CKMItemProcessorFile::CKMItemProcessorFile(CTranscoderProgress* pProgress,
                                           IKMTranscoderItemConfigurator* pItemToTranscode, const wchar_t* wszSourceUri,
                                           const wchar_t* wszTargetFilePath)
    : CKMItemProcessorDirectShow(pProgress, pItemToTranscode, wszTargetFilePath),
      m_strSourceUri(wszSourceUri && wszTargetFilePath ? wszSourceUri : L"")
{
}

HRESULT GetSourceFileInfo(const std::wstring& strUri, IKMRTTObjectInfo** ppObjectInfo)
{
    const auto uri = CKMFUri::Create(strUri.c_str());
    if (!uri || (uri->m_bLocalFile && !PathFileExistsW(uri->m_strLocalPath.c_str())))
        return E_FAIL;
    const std::wstring mediaType = CObjectMediaType::FromUri(strUri.c_str()).Serialize();
    return CreateObjectInfoFromSource(strUri.c_str(), nullptr, nullptr, mediaType.c_str(), 0, ppObjectInfo);
}

HRESULT CKMItemProcessorFile::OnCreateCustomGraph()
{
    if (m_strSourceUri.empty())
        return E_UNEXPECTED;
    const auto cannotUseSource = [this](HRESULT hr) {
        m_pProgress->SetErrorCode(KMT_Error_CannotUseSource);
        return hr;
    };
    CComPtr<IKMRTTObjectInfo> pObjectInfo;
    if (FAILED(GetSourceFileInfo(m_strSourceUri, &pObjectInfo)))
        return cannotUseSource(E_FAIL);

    CComPtr<IKMTranscoderOptions> pOptions;
    PinList videoPinList, audioPinList, subpicturePinList;
    std::vector<StreamLanguage> audioLanguages, subpictureLanguages;
    HRESULT hr = m_pItemToTranscode->GetItemOptions(&pOptions);
    if (SUCCEEDED(hr))
        hr = m_pGraphFactoryRegistry->BuildSourceGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                       videoPinList, audioPinList, subpicturePinList);
    if (SUCCEEDED(hr))
        hr = SelectStreams(videoPinList, audioPinList, subpicturePinList, audioLanguages, subpictureLanguages);
    m_nVideoStreamCount = static_cast<ULONG>(videoPinList.size());
    m_nAudioStreamCount = static_cast<ULONG>(audioPinList.size());
    if (SUCCEEDED(hr) && videoPinList.empty() && audioPinList.empty())
        hr = E_FAIL;
    if (SUCCEEDED(hr))
        hr = m_pGraphFactoryRegistry->AppendTransformGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                           videoPinList, audioPinList);
    if (FAILED(hr))
        return cannotUseSource(hr);

    hr = KM_CALL(BuildEncoderPart(pOptions, pObjectInfo, videoPinList, audioPinList, subpicturePinList));
    if (FAILED(hr))
    {
        m_pProgress->SetErrorCode(KMT_Error_BuildEncoderGraph);
        return hr;
    }
    LogGraph();
    if (m_profileWrapper.GetTargetFormat().hasLanguages)
    {
        SetStreamLanguages(audioPinList, audioLanguages, Iso639LanguageTable::FindByCode);
        SetStreamLanguages(subpicturePinList, subpictureLanguages, Iso639LanguageTable::FindByCode);
    }
    return S_OK;
}

HRESULT CKMItemProcessorFile::SelectStreams(PinList& videoPinList, PinList& audioPinList, PinList& subpicturePinList,
                                            std::vector<StreamLanguage>& audioLanguages,
                                            std::vector<StreamLanguage>& subpictureLanguages)
{
    Streams video, audio, subpicture;
    const struct
    {
        const wchar_t* type;
        PinList& pins;
        Streams& streams;
        bool endUnused; // in a null renderer
    } kinds[] = {
        {KMT_ITEM_TYPE_STREAMVIDEO, videoPinList, video, true},
        {KMT_ITEM_TYPE_STREAMAUDIO, audioPinList, audio, true},
        {KMT_ITEM_TYPE_STREAMSUBPICTURE, subpicturePinList, subpicture, false},
    };
    LONG count = 0;
    KM_TRY(m_pItemToTranscode->GetChildCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> node;
        std::wstring type;
        LONG used = 0;
        StreamSelectionEntry entry;
        KM_TRY(GetChildAt(m_pItemToTranscode, i, &node));
        if (!node)
            return E_FAIL;
        KM_TRY(ReadStreamNode(node, type, used, entry));
        // The n-th node of a kind stands for the n-th pin of that kind.
        const auto kind = std::ranges::find_if(kinds, [&](const auto& row) { return type == row.type; });
        if (kind == std::end(kinds) || kind->pins.empty())
            continue;
        entry.pin = TakePin(kind->pins);
        if (used)
            kind->streams.push_back(std::move(entry));
        else if (kind->endUnused)
            KM_TRY(DirectShowHelper::AddNullAudioRenderer(m_pGraphBuilder, entry.pin));
    }
    while (const CComPtr<IPin> pin = TakePin(subpicturePinList))
        subpicture.push_back(DescribePin(pin));
    videoPinList.clear();
    audioPinList.clear();

    StreamLimits limits;
    KM_TRY(GetStreamLimits(m_profileWrapper, limits));

    const auto select = [&](Streams& streams, LONG maximum, PinList& pins,
                            std::vector<StreamLanguage>* languages) -> HRESULT {
        std::ranges::stable_sort(streams, {}, &StreamSelectionEntry::order);
        for (StreamSelectionEntry& stream : streams)
        {
            if (static_cast<LONG>(pins.size()) < maximum)
            {
                pins.push_back(stream.pin);
                if (languages)
                    languages->push_back(std::move(stream.language));
            }
            else if (&streams != &subpicture)
                KM_TRY(DirectShowHelper::AddNullAudioRenderer(m_pGraphBuilder, stream.pin));
        }
        return S_OK;
    };
    KM_TRY(select(video, limits.video, videoPinList, nullptr));
    KM_TRY(select(audio, limits.audio, audioPinList, &audioLanguages));
    return select(subpicture, limits.subpicture, subpicturePinList, &subpictureLanguages);
}
