/*
 * Turns an audio CD into a tree of transcoder items, with disc metadata at the root and a child
 * for each audio track. ForEachAudioTrack is the common walk: the root uses it to add children,
 * and DescribeAudioCd uses it to build a text that identifies the disc. Metadata of disc and
 * tracks passes through TakeCdMetaData, which translates the keys before the item's map gets the
 * values. An item fills its map first and then hands the map's address to the options that work on
 * it.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorAudioCD.h"

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

// The error code tells the two failures apart: a factory that can't be created is a missing
// component, while a path that gives no disc access is an invalid CD. The HRESULT is returned as
// well.
HRESULT OpenAudioCd(BSTR bstrPath, CTranscoderProgress& root, CComPtr<IKMCdRipDiscAccess>& pCdRipDiscAccess,
                    const KMRuntimeLogger::Location& caller)
{
    CComPtr<IKMCdRipDiscAccessFactory> pDiscAccessFactory;
    HRESULT hr = KM_CALL_AT(caller, pDiscAccessFactory.CoCreateInstance(CLSID_KMCdRipDiscAccessFactory));
    if (FAILED(hr))
        root.SetErrorCode(KMT_Error_ComponentMissing);
    else if (hr = KM_CALL_AT(caller,
                             pDiscAccessFactory->CreateDiscAccessFromDrive(bstrPath, 0, NULL, &pCdRipDiscAccess));
             FAILED(hr))
        root.SetErrorCode(KMT_Error_NotValidCD);
    return hr;
}

HRESULT TakeCdMetaData(IKMCFPropertyView* pView, CMetaDataMap& map, bool replace)
{
    // Collected in a local list, so a failed read leaves the map as it was.
    MetadataList values;
    KM_TRY(PropertyContainerToMap(pView, values));
    TranslateMetadataKeys(values);
    replace ? map.SetMetaData(values) : map.MergeMetaDataValues(values);
    return S_OK;
}

HRESULT ForEachAudioTrack(IKMCdRipDiscInfo* pDiscInfo,
                          const std::function<HRESULT(IKMCdRipTrackInfo*, LONG index)>& use)
{
    LONG count = 0;
    KM_TRY(pDiscInfo->GetTrackCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMCdRipTrackInfo> pTrackInfo;
        CComBSTR type;
        KM_TRY(pDiscInfo->GetTrackInfo(i, &pTrackInfo));
        KM_TRY(pTrackInfo ? pTrackInfo->GetTrackType(&type) : E_POINTER);
        // Data tracks are skipped but still advance i: on a disc with a data track first, the
        // first audio track is passed on with index 1.
        if (IsEqualString(type, KMCDRIP_TRACKTYPE_AUDIOTRACK))
            KM_TRY(use(pTrackInfo, i));
    }
    return S_OK;
}

HRESULT DescribeAudioCd(IKMCdRipDiscInfo* pDiscInfo, std::wstring& description)
{
    description.clear();
    return ForEachAudioTrack(pDiscInfo, [&](IKMCdRipTrackInfo* pTrackInfo, LONG index) {
        LONG first = 0, length = 0;
        CComPtr<IKMCFPropertyView> pMetaData;
        CMetaDataMap metaData;
        KM_TRY(pTrackInfo->GetFirstBlock(&first));
        KM_TRY(pTrackInfo->GetTrackLength(&length));
        KM_TRY(pTrackInfo->GetTrackMetaData(&pMetaData));
        KM_TRY(TakeCdMetaData(pMetaData, metaData));
        CComBSTR title;
        metaData.GetMetaDataValue(KMT_METADATA_TITLE, &title);
        // One line per audio track: index, first block, length, title. A track at index 0 that
        // starts at block 0 and has 15000 blocks begins with "0 0 15000". If a track fails, the
        // lines before it remain in the description.
        description += KMRuntimeLogger::FormatString(L"%d %d %d %s\n", index, first, length, title.Text());
        return S_OK;
    });
}

HRESULT CKMItemConfiguratorAudioCDRoot::Create(IKMCdRipDiscInfo* pDiscInfo, CKMItemConfiguratorAudioCDRoot** ppRoot)
{
    return CreateRoot(ppRoot, pDiscInfo);
}

HRESULT CKMItemConfiguratorAudioCDRoot::Initialize(IKMCdRipDiscInfo* pDiscInfo)
try
{
    if (!pDiscInfo)
        return E_POINTER;
    CComPtr<IKMCFPropertyView> pMetaData;
    KM_TRY(pDiscInfo->GetDiscMetaData(&pMetaData));
    KM_TRY(TakeCdMetaData(pMetaData, m_MetaData));
    KM_TRY(InitializeRoot());
    // Kept beyond the option's setup because the tracks' configurations are added to it as the
    // children come into being.
    CComPtr<COptionGracenoteDiscConfig> pDiscConfig;
    KM_TRY(AddOption<COptionGracenoteDiscConfig>(KMT_OPTION_GRACENOTEDISCCONFIG, [&](auto& option) {
        pDiscConfig = &option;
        return option.Initialize(&m_MetaData);
    }));

    // Counts children, not tracks: index includes data tracks, so it can't be used to find the
    // child just added. With a data track first, child 0 has index 1.
    LONG children = 0;
    return ForEachAudioTrack(pDiscInfo, [&](IKMCdRipTrackInfo* pTrackInfo, LONG index) {
        KM_TRY(AddChild<CKMItemConfiguratorAudioCD>(-1, L"Audio CD track %d", pTrackInfo, index));
        CComPtr<IKMTranscoderOptionGracenoteConfig> pTrackConfig;
        GetOptionById(GetChildAs<CKMItemConfiguratorAudioCD>(children++).p, KMT_OPTION_GRACENOTECONFIG, &pTrackConfig);
        pDiscConfig->AddTrackConfig(pTrackConfig);
        return S_OK;
    });
}
KM_END_METHOD

HRESULT CKMItemConfiguratorAudioCD::Initialize(IKMCdRipTrackInfo* pTrackInfo, LONG trackIndex)
{
    if (!pTrackInfo)
        return E_POINTER;
    m_nTrackIndex = trackIndex;
    LONG blocks = 0;
    CComPtr<IKMCFPropertyView> pMetaData;
    KM_TRY(pTrackInfo->GetTrackLength(&blocks));
    KM_TRY(pTrackInfo->GetTrackMetaData(&pMetaData));
    KM_TRY(TakeCdMetaData(pMetaData, m_MetaData));
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_FILE);

    KM_TRY(AddOption<COptionGetSourceInfo>(KMT_OPTION_GETSOURCEINFO));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    KM_TRY(AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM));
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionEditMetaData>(KMT_OPTION_EDITMETADATA,
                                          [&](auto& option) { return option.Initialize(&m_MetaData); }));
    KM_TRY(AddOption<COptionRange>(KMT_OPTION_RANGE));
    KM_TRY(AddOption<COptionGenericProfile>(KMT_OPTION_GENERICPROFILE, [](auto& option) {
        KM_TRY(AllowFileProfileTypes(option, false, true));
        return option.SetDefaultType(KMT_PROFILETYPE_AUDIO_MP3);
    }));
    KM_TRY(AddOption<COptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE, [&](auto& option) {
        // The integer division drops the unfinished second before the conversion to milliseconds:
        // 15074 blocks give 200 seconds and so 200000.
        return option.Initialize(this, static_cast<ULONG>(blocks / BlocksPerSecond) * 1000, 0, 1);
    }));
    return AddOption<COptionGracenoteConfig>(KMT_OPTION_GRACENOTECONFIG, [&](auto& option) {
        return option.Initialize(pTrackInfo, trackIndex, &m_MetaData);
    });
}
