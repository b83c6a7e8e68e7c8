/*
 * Estimates the size of the output from bitrate, length and number of streams. The base class
 * answers the client's calls and leaves the calculation to EstimateItem: for an item it uses the
 * profile, the range and the streams kept, for a root it sums up the estimates of the items below.
 * Nothing is cached, so each call reflects the options as they are set at that moment. AddChild
 * asks items through their own size options, so the sum follows whatever each item's option
 * answers.
 */
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"

#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/BitrateEstimates.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

namespace
{
// Range positions count 10000 units per millisecond.
constexpr LONGLONG UnitsPerMs = 10000;

// The length of what the item's range leaves of the source.
LONGLONG ApplyRange(IKMTranscoderItemConfigurator* item, LONGLONG durationMs)
{
    const auto [begin, end] = GetItemRange(item);
    // A negative end stands for the end of the source. For 60000 ms, a begin of 50,000,000 leaves
    // 55000 ms; with an end of 200,000,000 as well it is 20000 - 5000 = 15000 ms.
    return end < 0 ? std::max<LONGLONG>(durationMs - begin / UnitsPerMs, 0) : end / UnitsPerMs - begin / UnitsPerMs;
}

void AddStreams(const CProfileWrapper& profile, void (*estimate)(const CProfileWrapper&, ULONG*, ULONG*, ULONG*),
                LONG streams, LONGLONG seconds, EstimatedSize& size)
{
    ULONG minimum = 0, maximum = 0, expected = 0; // bytes per second
    if (streams > 0)
        estimate(profile, &minimum, &maximum, &expected);
    // Covers both no streams and no estimate from the profile.
    if (!expected)
        return;
    // The seconds are 64 bits wide and come first, which keeps the product from overflowing 32
    // bits: 7200 s at 1,000,000 bytes are already 7.2 billion.
    size.minimum += seconds * minimum * streams;
    size.expected += seconds * expected * streams;
    size.maximum += seconds * maximum * streams;
}

// Declared ahead because AddChild and AddChildren call each other down the tree.
HRESULT AddChildren(IKMTranscoderItemConfigurator* item, EstimatedSize& size);

// Adds the child's own estimate if it is in use, then those of its descendants. A title counts
// either as a whole or, when split, through its chapters, never both.
HRESULT AddChild(IKMTranscoderItemConfigurator* child, EstimatedSize& size)
{
    CComPtr<IKMCFPropertyView> metaData;
    CComBSTR type;
    const bool isTitle = SUCCEEDED(child->GetItemMetaData(&metaData)) &&
                         SUCCEEDED(GetMetaDataValue(metaData, KMT_DVDITEM_METADATA_TYPE, &type)) &&
                         IsEqualString(type, KMT_DVDITEM_METADATA_TYPE_TITLE);
    LONG split = 0;
    CComPtr<IKMTranscoderOptionSpliteByChapter> splitOption;
    if (isTitle && SUCCEEDED(GetOptionById(child, KMT_OPTION_SPLITEBYCHAPTER, &splitOption)))
        splitOption->GetSplitByChapter(&split);

    LONG use = 0;
    CComPtr<IKMTranscoderOptionUseItem> useOption;
    CComPtr<IKMTranscoderOptionEstimatedOutputSize> sizeOption;
    // Both options must exist before the use value is read, so a use of 1 below also guarantees a
    // valid sizeOption.
    if (split != 1 && SUCCEEDED(GetOptionById(child, KMT_OPTION_USEITEM, &useOption)) &&
        SUCCEEDED(GetOptionById(child, KMT_OPTION_ESTIMATESIZE, &sizeOption)))
        useOption->GetUseItem(&use);
    if (use == 1)
    {
        EstimatedSize own;
        HRESULT hr = sizeOption->GetEstimatedSize(&own.expected);
        if (SUCCEEDED(hr))
            hr = sizeOption->GetEstimatedSizeRange(&own.minimum, &own.maximum);
        // One failing item fails the whole sum, as a partial total would look like a real one.
        if (FAILED(hr))
            return hr;
        // A negative estimate counts as 0 and can't reduce the total of the others.
        size.minimum += std::max<LONGLONG>(own.minimum, 0);
        size.expected += std::max<LONGLONG>(own.expected, 0);
        size.maximum += std::max<LONGLONG>(own.maximum, 0);
    }
    return isTitle && split != 1 ? S_OK : AddChildren(child, size);
}

HRESULT AddChildren(IKMTranscoderItemConfigurator* item, EstimatedSize& size)
{
    LONG count = 0;
    HRESULT hr = item->GetChildCount(&count);
    for (LONG i = 0; SUCCEEDED(hr) && i < count; ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> child;
        hr = GetChildAt(item, i, &child);
        // An empty slot is passed over without an error.
        if (SUCCEEDED(hr) && child)
            hr = AddChild(child, size);
    }
    return hr;
}
} // namespace

HRESULT COptionEstimatedOutputSizeBase::GetEstimatedSize(LONGLONG* pSize)
{
    if (!pSize)
        return E_POINTER;
    // Estimate fills this only on success, so after a failure the caller receives the initial
    // value along with the error.
    EstimatedSize size;
    const HRESULT hr = Estimate(&size);
    *pSize = size.expected;
    return hr;
}

HRESULT COptionEstimatedOutputSizeBase::GetEstimatedSizeRange(LONGLONG* pMinimum, LONGLONG* pMaximum)
{
    // Cleared before the check, so if just one pointer is null the other still receives a defined
    // 0.
    for (LONGLONG* out : {pMinimum, pMaximum})
        if (out)
            *out = 0;
    if (!pMinimum || !pMaximum)
        return E_POINTER;
    EstimatedSize size;
    const HRESULT hr = Estimate(&size);
    *pMinimum = size.minimum;
    *pMaximum = size.maximum;
    return hr;
}

// Sums into a local and copies it at the end, so an error halfway leaves the caller's value
// unchanged.
HRESULT COptionEstimatedOutputSizeBase::Estimate(EstimatedSize* size)
try
{
    EstimatedSize estimated;
    const HRESULT hr = m_item.Use([&](IKMTranscoderItemConfigurator* item) { return EstimateItem(item, estimated); });
    if (SUCCEEDED(hr))
        *size = estimated;
    return hr;
}
KM_END_METHOD

HRESULT COptionEstimatedOutputSize::Initialize(IKMTranscoderItemConfigurator* item, ULONG durationMs, LONG videoStreams,
                                               LONG audioStreams)
{
    // Without a profile source EstimateItem takes the profile from the item's generic profile
    // option.
    return InitializeForListItem(item, durationMs, videoStreams, audioStreams, nullptr);
}

// Lets the caller supply the profile through a callback, which is asked anew at each estimate. A
// null item is refused before any member changes.
HRESULT COptionEstimatedOutputSize::InitializeForListItem(IKMTranscoderItemConfigurator* item, ULONG durationMs,
                                                          LONG videoStreams, LONG audioStreams,
                                                          ProfileSource profileSource)
{
    if (!item)
        return E_POINTER;
    m_durationMs = durationMs;
    m_videoStreams = videoStreams;
    m_audioStreams = audioStreams;
    m_profileSource = std::move(profileSource);
    m_item.Set(item);
    return S_OK;
}

HRESULT COptionEstimatedOutputSize::EstimateItem(IKMTranscoderItemConfigurator* item, EstimatedSize& size)
{
    // An item without the option counts as used.
    LONG use = 1;
    CComPtr<IKMTranscoderOptionUseItem> useOption;
    if (SUCCEEDED(GetOptionById(item, KMT_OPTION_USEITEM, &useOption)))
        useOption->GetUseItem(&use);
    // An unused item succeeds and adds nothing.
    if (use != 1)
        return S_OK;

    CProfileWrapper profile;
    HRESULT hr = S_OK;
    if (m_profileSource)
        hr = m_profileSource(&profile);
    else
    {
        CComPtr<IKMTranscoderOptionGenericProfile> profileOption;
        CComPtr<IKMTranscoderProfileGeneric> genericProfile;
        hr = GetOptionById(item, KMT_OPTION_GENERICPROFILE, &profileOption);
        if (SUCCEEDED(hr))
            hr = profileOption->GetProfile(&genericProfile);
        profile = CProfileWrapper(nullptr, genericProfile);
    }
    if (FAILED(hr))
        return hr;

    VARIANT_BOOL audioOnly = VARIANT_FALSE;
    CComPtr<IKMTranscoderOptionAudioOnly> audioOnlyOption;
    // The option is optional; where it is missing, video is counted.
    if (SUCCEEDED(GetOptionById(item, KMT_OPTION_AUDIO_ONLY, &audioOnlyOption)))
        audioOnlyOption->GetAudioOnly(&audioOnly);

    LONG video = 0, audio = 0;
    StreamLimits limits;
    KM_TRY(CountUsedStreams(item, profile, &video, &audio));
    KM_TRY(GetStreamLimits(profile, limits));
    // Falls back to the counts from initialization, cut to the profile's limits: one video and
    // three audio streams with limits of 1 and 2 give 1 and 2. If only one kind is in use, the
    // other stays 0.
    if (!video && !audio)
    {
        video = std::min(m_videoStreams, limits.video);
        audio = std::min(m_audioStreams, limits.audio);
    }
    // Cut to whole seconds, so 1999 ms count as 1 s and anything below a second gives a size of 0.
    const LONGLONG seconds = ApplyRange(item, m_durationMs) / 1000;
    AddStreams(profile, EstimateVideoBitrate, audioOnly ? 0 : video, seconds, size);
    AddStreams(profile, EstimateAudioBitrate, audio, seconds, size);
    return S_OK;
}

HRESULT COptionEstimatedOutputSizeRoot::Initialize(IKMTranscoderItemConfigurator* root)
{
    if (!root)
        return E_POINTER;
    m_item.Set(root);
    return S_OK;
}

// The root has no profile or length of its own; its size is the sum over the tree.
HRESULT COptionEstimatedOutputSizeRoot::EstimateItem(IKMTranscoderItemConfigurator* root, EstimatedSize& size)
{
    return AddChildren(root, size);
}
