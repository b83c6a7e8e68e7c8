/*
 * Builds the tree behind a file conversion: an item for the file, nodes below it for its streams,
 * and on each the options a client can set. ReadSource opens and examines the file and stores its
 * URI and metadata; the analysis and split items start with it too.
 * CKMItemConfiguratorFile::Initialize then turns the stream counts, formats and languages it got
 * into child nodes and options. The estimate and the choice of streams later read these nodes, so
 * their type texts and options matter beyond this file.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"

#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"

// Offers those of the four listed types that suit the streams and have a generic profile.
// Timelines use it as well, so a change to the list reaches both kinds of item.
HRESULT AllowFileProfileTypes(COptionGenericProfile& option, bool hasVideo, bool hasAudio)
{
    for (const TargetFormat* const format :
         GetTargetFormatsFor(hasVideo, hasAudio,
                             {KMT_PROFILETYPE_VIDEO_MPEG, KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC,
                              KMT_PROFILETYPE_KAVODIGITAL_GENERIC, KMT_PROFILETYPE_AUDIO_WAVE}))
        if (format->HasGenericProfile())
            KM_TRY(option.AddSupportedType(format->profileType));
    return option.SetDefaultType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
}

// Stores the URI before the file is read, so it stays set even when the read fails.
HRESULT CKMItemConfiguratorSourceFile::ReadSource(BSTR bstrUri, StreamCountInfo& streams,
                                                  const KMRuntimeLogger::Location& location)
{
    if (!bstrUri)
        return E_POINTER;
    m_strSourceUri = bstrUri;
    CComPtr<IKMDSUriAccessFactory> pUriAccess;
    // A failure to create the accessor or to open the URI is tolerated, as the metadata is read
    // from the URI itself below.
    if (SUCCEEDED(pUriAccess.CoCreateInstance(CLSID_KMDSUriAccessFactory)))
        pUriAccess->OpenUriAs(bstrUri, CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &m_source);
    MetadataList metaData;
    KM_CHECK_CALL_AT(location, MetadataHelper::ExtractMetadataFromFile(bstrUri, metaData, streams, true));
    // Subpictures alone are not enough: a file with neither video nor audio ends here, before its
    // metadata is taken over.
    if (!streams.videoStreamCount && !streams.audioStreamCount)
        return E_FAIL;
    m_MetaData.SetMetaData(metaData);
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_FILE);
    return S_OK;
}

HRESULT CKMItemConfiguratorFileRoot::AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri)
try
{
    return bstrUri ? AddChild<CKMItemConfiguratorFile>(lInsertBefore, L"File %d", bstrUri) : E_POINTER;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorFile::Initialize(BSTR bstrUri)
{
    // The option initializers below capture this local by reference, so they must have run before
    // the method returns.
    StreamCountInfo streams;
    KM_TRY(ReadSource(bstrUri, streams));
    m_bHasVideo = streams.videoStreamCount > 0;

    // The -1 appends, so the nodes stand in source order: video, then audio, then subpictures. One
    // video and two audio streams give three children.
    for (const std::wstring& format : streams.videoFormats)
        KM_TRY(AddChild<CKMItemConfiguratorFileStreamVideo>(-1, L"Video Stream %d", format));
    // The audio count drives the loop, so both audio lists need at least that many entries.
    for (size_t i = 0; i < streams.audioStreamCount; ++i)
        KM_TRY(AddChild<CKMItemConfiguratorFileStreamAudio>(-1, L"Audio Stream %d", streams.audioLanguages[i],
                                                            streams.audioFormats[i]));
    for (const std::wstring& language : streams.subpictureLanguages)
        KM_TRY(AddChild<CKMItemConfiguratorFileStreamSubpicture>(-1, L"Subpicture Stream %d", language));

    // A file with sound alone gets none of these four options, so clients must expect the lookup
    // to fail.
    if (m_bHasVideo)
    {
        KM_CHECK_CALL(AddOption<COptionCrop>(KMT_OPTION_CROP));
        KM_CHECK_CALL(AddOption<COptionWatermark>(KMT_OPTION_WATERMARK));
        KM_CHECK_CALL(AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE));
        KM_CHECK_CALL(AddOption<COptionChapters>(KMT_OPTION_CHAPTERS));
    }
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionGetSourceInfo>(KMT_OPTION_GETSOURCEINFO, [&](auto& option) {
        option.SetSource({.uri = m_strSourceUri});
        return S_OK;
    }));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    KM_TRY(AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM));
    KM_TRY(AddOption<COptionEditMetaData>(KMT_OPTION_EDITMETADATA,
                                          [&](auto& option) { return option.Initialize(&m_MetaData); }));
    KM_CHECK_CALL(AddOption<COptionRange>(KMT_OPTION_RANGE));
    KM_TRY(AddOption<COptionGenericProfile>(KMT_OPTION_GENERICPROFILE, [&](auto& option) {
        return AllowFileProfileTypes(option, m_bHasVideo, streams.audioStreamCount > 0);
    }));
    // The duration is in whole seconds and goes on in milliseconds: 90 becomes 90000. Without a
    // duration one second is assumed. The stream counts serve the estimate when no stream node is
    // in use.
    return AddOption<COptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE, [&](auto& option) {
        LONG seconds = 0;
        if (FAILED(m_MetaData.GetMetaDataValue(KMT_METADATA_DURATION, &seconds)))
            seconds = 1;
        return option.Initialize(this, static_cast<ULONG>(seconds) * 1000, streams.videoStreamCount,
                                 streams.audioStreamCount);
    });
}

HRESULT CKMItemConfiguratorFileStreamVideo::Initialize(const std::wstring& format)
{
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_STREAMVIDEO);
    // An unknown format leaves the entry out instead of storing an empty text.
    if (!format.empty())
        SetText(KMT_METADATA_STREAMFORMAT, format);
    return AddOption<COptionUseItem>(KMT_OPTION_USEITEM);
}

HRESULT CKMItemConfiguratorFileStreamAudio::Initialize(const std::wstring& language, const std::wstring& format)
{
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_STREAMAUDIO);
    SetText(KMT_METADATA_STREAMLANGUAGE, language);
    if (!format.empty())
        SetText(KMT_METADATA_STREAMFORMAT, format);
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    // GetKeptStreams sorts by this order before it cuts to the profile's limit. Video nodes lack
    // the option, so they keep order 0 and their place in the tree.
    return AddOption<COptionSetOrder>(KMT_OPTION_SETORDER);
}

HRESULT CKMItemConfiguratorFileStreamSubpicture::Initialize(const std::wstring& language)
{
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_STREAMSUBPICTURE);
    SetText(KMT_METADATA_STREAMLANGUAGE, language);
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    return AddOption<COptionSetOrder>(KMT_OPTION_SETORDER);
}
