/*
 * Builds the DirectShow graph that converts one source file: the source is opened and split into
 * pins, the pins are narrowed to the streams that the item keeps, transforms are appended, and the
 * encoder part comes last. The pin lists are handed from stage to stage, so the order of the
 * stages is fixed. Languages travel in vectors parallel to the audio and subpicture pins and are
 * told to the encoder's inputs at the end, when these are connected. A source that can't be
 * opened, selected from or transformed is reported to the progress object as unusable, a failing
 * encoder part under a code of its own.
 */
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"

#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"
#include "Runtime/ObjectMediaType.h"

#include <algorithm>

namespace
{
// Fills the code and leaves the name empty, so the code later serves as the name too. A node that
// tells no language gives an empty entry, which keeps the vector in step with the pins.
StreamLanguage ReadNodeLanguage(IKMTranscoderItemConfigurator* node)
{
    CComPtr<IKMCFPropertyView> metaData;
    CComBSTR text;
    if (FAILED(node->GetItemMetaData(&metaData)) ||
        FAILED(GetMetaDataValue(metaData, KMT_METADATA_STREAMLANGUAGE, &text)))
        return {};
    return {text.Text()};
}
} // namespace

// Without a target path the source address is dropped as well. Either missing argument thus shows
// up as E_UNEXPECTED in OnCreateCustomGraph, since a constructor can't return an error.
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
    // Existence is checked for local files alone; other addresses go on to
    // CreateObjectInfoFromSource.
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
    // The steps chain on hr instead of returning at once, so that a failure in them reaches the
    // one exit below that sets the error code.
    HRESULT hr = m_pItemToTranscode->GetItemOptions(&pOptions);
    if (SUCCEEDED(hr))
        hr = m_pGraphFactoryRegistry->BuildSourceGraph(pOptions, pObjectInfo, m_profileWrapper, m_pGraphBuilder,
                                                       videoPinList, audioPinList, subpicturePinList);
    if (SUCCEEDED(hr))
        hr = SelectStreams(videoPinList, audioPinList, subpicturePinList, audioLanguages, subpictureLanguages);
    // Counted after the selection, so streams that the item drops don't count, and before the
    // transforms get the lists.
    m_nVideoStreamCount = static_cast<ULONG>(videoPinList.size());
    m_nAudioStreamCount = static_cast<ULONG>(audioPinList.size());
    // Subpictures alone don't make a job.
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
    // Languages are matched to pins by index, so the stages above have to keep the order that
    // SelectStreams gave the lists.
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
    KeptStreams kept;
    StreamLimits limits;
    KM_TRY(GetKeptStreams(m_pItemToTranscode, m_profileWrapper, kept));
    KM_TRY(GetStreamLimits(m_profileWrapper, limits));

    // The n-th node of a kind stands for the n-th pin of that kind. What isn't kept stays behind in the second list.
    // Pins without a node stay unconnected: the file has changed since it was added.
    const auto select = [](const std::vector<KeptStream>& streams, PinList& pins,
                           std::vector<StreamLanguage>* languages) {
        // Taken pins leave a null behind, so the others keep their places. With pins A, B, C and
        // kept places 2, 0, the list becomes C, A and the rest is null, B, null.
        PinList others = std::exchange(pins, {});
        for (const KeptStream& stream : streams)
            if (stream.place < others.size())
            {
                pins.push_back(std::exchange(others[stream.place], nullptr));
                if (languages)
                    languages->push_back(ReadNodeLanguage(stream.node));
            }
        return others;
    };
    // Both selections are done before the first null renderer is added. Dropped pins that have a
    // node get one: B from the example above, if there are at least two nodes.
    for (const auto& [others, nodes] : {std::pair(select(kept.video, videoPinList, nullptr), kept.videoNodes),
                                        std::pair(select(kept.audio, audioPinList, &audioLanguages), kept.audioNodes)})
        for (size_t i = 0; i < std::min(nodes, others.size()); ++i)
            if (others[i])
                KM_TRY(DirectShowHelper::AddNullRenderer(m_pGraphBuilder, others[i]));

    // External subtitles have no node. They stand behind those of order 0.
    const PinList others = select(kept.subpicture, subpicturePinList, &subpictureLanguages);
    // Counts the pins of order 0 or less that were really taken, by the same test as in the
    // selection; they have to stand at the front. With kept orders 0, 1, 2 the place is 1, and an
    // external subtitle lands between the first and the second.
    size_t place = std::ranges::count_if(
        kept.subpicture, [&](const KeptStream& stream) { return stream.order <= 0 && stream.place < others.size(); });
    // The place moves on with each insertion, so external subtitles keep their own order.
    for (size_t i = kept.subpictureNodes; i < others.size(); ++i, ++place)
    {
        subpicturePinList.insert(subpicturePinList.begin() + place, others[i]);
        subpictureLanguages.insert(subpictureLanguages.begin() + place, ReadPinLanguage(others[i]));
    }
    // A negative limit counts as 0. The cut is made at the end of the list: of four subpictures
    // with a limit of 1, the first stays. Both lists get the same length to remain parallel.
    const size_t count = std::min<size_t>(subpicturePinList.size(), std::max<LONG>(0, limits.subpicture));
    subpicturePinList.resize(count);
    subpictureLanguages.resize(count);
    return S_OK;
}
