/*
 * Turns a project of the editing engine into an item with conversion options. It may come as a
 * URI, a stream or a timeline object; the first two are loaded and then handed to the Initialize
 * that takes an object, so there is one path for the setup. That path describes the timeline, adds
 * picture options if it has video, and then the common ones. For a stream, a start value is also
 * read from the raw text, and it has to be known before the subtitle option is added.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorTimeline.h"

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "Runtime/Foundation.h"

#include <algorithm>
#include <cstdlib>

namespace
{
// The number in the first mStart="…" of a project's text, else 0. Large projects aren't searched.
LONG ReadStartValue(IStream* pStream)
{
    // A project of exactly 1,048,576 bytes is still searched; a larger one gives 0.
    constexpr ULONGLONG MostBytes = 0x100000;
    constexpr std::string_view Key = "mStart=\"";
    STATSTG stat{};
    ULONG read = 0;
    // The loader has just read from the same stream, so its position can be anywhere.
    pStream->Seek({0}, STREAM_SEEK_SET, nullptr);
    if (FAILED(pStream->Stat(&stat, STATFLAG_NONAME)) || stat.cbSize.QuadPart > MostBytes)
        return 0;
    std::string bytes(stat.cbSize.QuadPart, '\0');
    if (FAILED(pStream->Read(bytes.data(), static_cast<ULONG>(bytes.size()), &read)))
        return 0;
    // A read may deliver less than Stat announced; the rest would be zero bytes.
    bytes.resize(std::min<size_t>(read, bytes.size()));
    // Made from c_str, the view ends at the first zero byte, and strtoll below can rely on a
    // terminator.
    const std::string_view text = bytes.c_str();
    const size_t key = text.find(Key);
    // Without the closing quote the value may be cut off, so it isn't used.
    if (key == text.npos || text.find('"', key + Key.size()) == text.npos)
        return 0;
    // mStart="250" gives 250, and mStart="3000000000" is clamped to 2147483647. A value without
    // leading digits gives 0.
    return static_cast<LONG>(
        std::clamp<long long>(std::strtoll(&text[key + Key.size()], nullptr, 10), INT32_MIN, INT32_MAX));
}
} // namespace

HRESULT CKMItemConfiguratorTimelineRoot::AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri,
                                                                  BSTR bstrKaeEffectsBasePath)
try
{
    return bstrUri
               ? AddChild<CKMItemConfiguratorTimeline>(lInsertBefore, L"Timeline %d", bstrUri, bstrKaeEffectsBasePath)
               : E_POINTER;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorTimelineRoot::AddChildItemConfigurator(LONG lInsertBefore, IUnknown* pTimelineStream,
                                                                  BSTR bstrKaeEffectsBasePath)
try
{
    return pTimelineStream ? AddChild<CKMItemConfiguratorTimeline>(lInsertBefore, L"Timeline %d", pTimelineStream,
                                                                   bstrKaeEffectsBasePath)
                           : E_POINTER;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorTimeline::InitializeFromUri(BSTR bstrUri, BSTR bstrKaeEffectsBasePath)
{
    if (!bstrUri)
        return E_POINTER;
    // Only this path sets the URI, and it leaves m_llStart at 0.
    m_strSourceUri = bstrUri;
    CComPtr<IKaTimeline> pTimeline;
    KM_TRY(LoadTimelineFromUri(bstrUri, &pTimeline));
    return Initialize(pTimeline, bstrKaeEffectsBasePath);
}

HRESULT CKMItemConfiguratorTimeline::InitializeFromStream(IStream* pTimelineStream, BSTR bstrKaeEffectsBasePath)
{
    CComPtr<IKaTimeline> pTimeline;
    const HRESULT hr = LoadTimelineFromStream(pTimelineStream, &pTimeline);
    // The result of the load is held back until the stream is rewound, so the caller gets it back
    // at its start on failure too.
    m_llStart = ReadStartValue(pTimelineStream);
    pTimelineStream->Seek({0}, STREAM_SEEK_SET, nullptr);
    // Calls back into Initialize with the loaded timeline, which this time passes the
    // QueryInterface there.
    return FAILED(hr) ? hr : Initialize(pTimeline, bstrKaeEffectsBasePath);
}

HRESULT CKMItemConfiguratorTimeline::Initialize(IUnknown* pTimeline, BSTR bstrKaeEffectsBasePath)
{
    if (!pTimeline)
        return E_POINTER;
    // An object that isn't a timeline is tried as a stream; if it is neither, the error of this
    // first query is returned.
    if (const HRESULT hr = pTimeline->QueryInterface(&m_pTimeline); FAILED(hr))
    {
        const CComQIPtr<IStream> pStream(pTimeline);
        return pStream ? InitializeFromStream(pStream, bstrKaeEffectsBasePath) : hr;
    }
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_FILE);
    m_bstrKaeEffectsBasePath = CComBSTR(bstrKaeEffectsBasePath);
    TimelineFacts facts;
    KM_TRY(DescribeTimeline(m_pTimeline, facts));
    m_bVideo = facts.hasVideo;
    // Must follow DescribeTimeline, which tells whether there is video. A project with sound alone
    // gets no picture options.
    if (m_bVideo)
        KM_TRY(AddPictureOptions());
    return AddCommonOptions(facts);
}

HRESULT CKMItemConfiguratorTimeline::AddPictureOptions(const KMRuntimeLogger::Location& location)
{
    // Hands over the start value, so m_llStart has to be final by now.
    const auto setStart = [&](COptionSubtitle& option) { return option.SetSubtitleInt64(m_llStart); };
    KM_CHECK_CALL_AT(location, AddOption<COptionCrop>(KMT_OPTION_CROP));
    KM_CHECK_CALL_AT(location, AddOption<COptionWatermark>(KMT_OPTION_WATERMARK));
    KM_CHECK_CALL_AT(location, AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE, setStart));
    KM_CHECK_CALL_AT(location, AddOption<COptionAudioOnly>(KMT_OPTION_AUDIO_ONLY));
    return KM_CALL_AT(location, AddOption<COptionAutoRotation>(KMT_OPTION_AUTOROTATION));
}

HRESULT CKMItemConfiguratorTimeline::AddCommonOptions(const TimelineFacts& facts,
                                                      const KMRuntimeLogger::Location& location)
{
    KM_TRY(AddOption<COptionGetSourceInfo>(KMT_OPTION_GETSOURCEINFO, [&](auto& option) {
        option.SetSource({.uri = m_strSourceUri, .isTimeline = true});
        return S_OK;
    }));
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    KM_TRY(AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM));
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM));
    KM_TRY(AddOption<COptionEditMetaData>(KMT_OPTION_EDITMETADATA,
                                          [&](auto& option) { return option.Initialize(&m_MetaData); }));
    KM_CHECK_CALL_AT(location, AddOption<COptionRange>(KMT_OPTION_RANGE));
    KM_TRY(AddOption<COptionGenericProfile>(KMT_OPTION_GENERICPROFILE, [&](auto& option) {
        return AllowFileProfileTypes(option, facts.hasVideo, facts.hasAudio);
    }));
    // The duration counts 10,000,000 units a second and is cut to whole seconds: 25,500,000 gives
    // 2, passed on as 2000 ms. The two flags act as stream counts of 0 or 1.
    return AddOption<COptionEstimatedOutputSize>(KMT_OPTION_ESTIMATESIZE, [&](auto& option) {
        const auto seconds = static_cast<ULONG>(facts.duration / 10'000'000);
        return option.Initialize(this, seconds * 1000, facts.hasVideo, facts.hasAudio);
    });
}
