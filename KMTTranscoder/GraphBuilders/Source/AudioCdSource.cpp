/*
 * Builds the source of a graph for a CD track by chaining block access, a byte stream, a PCM
 * sample sequence and an LPCM source filter. The caller first reads the track's block range and
 * checks that its block size is that of audio, since the building step doesn't check it again. The
 * filter is given its sequence and format before its output pin is looked up.
 */
#include "KMTTranscoder/GraphBuilders/Source/AudioCdSource.h"

#include "Helper/AudioSequencePCM.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/Helper/KMTCdRipAudioStream.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/KMRuntimeLogger.h"

namespace
{
// The sample format of an audio CD. The sequence and the filter are both set from these constants
// and must agree, or the samples would be played as something they are not.
constexpr LONG SampleRate = 44100, Channels = 2, BitsPerSample = 16;

HRESULT SetSequence(IBaseFilter* pFilter, IKMMAAudioSampleSequence* pSequence)
{
    CComPtr<IKMLpcmSourceSequence> pSource;
    CComPtr<IKMLpcmSourceFormat> pFormat;
    KM_TRY(pFilter->QueryInterface(&pSource));
    KM_TRY(pSource->SetSequence(pSequence));
    KM_TRY(pFilter->QueryInterface(&pFormat));
    KM_TRY(pFormat->SetSampleRate(SampleRate));
    KM_TRY(pFormat->SetChannels(Channels));
    return pFormat->SetBitsPerSample(BitsPerSample);
}

// Fails also when the options simply hold no such configuration, so the result is no sign of a
// broken graph.
HRESULT SetGracenoteConfiguration(IBaseFilter* pFilter, IKMTranscoderOptions* pOptions)
{
    CComPtr<IKMTranscoderOptionGracenoteConfig> pOption;
    CComPtr<IUnknown> pConfiguration;
    CComPtr<IKMLpcmSourceGracenote> pGracenote;
    KM_TRY(GetOptionById(pOptions, KMT_OPTION_GRACENOTECONFIG, &pOption));
    KM_TRY(pOption->GetConfiguration(&pConfiguration));
    KM_TRY(pFilter->QueryInterface(&pGracenote));
    return pGracenote->SetConfiguration(pConfiguration);
}
} // namespace

// Compares with the block size that the rip stream works in; a track with blocks of another size,
// such as a data track, is turned down.
bool GraphBuilders::AudioCdBlocks::IsAudio() const
{
    return size == CKMTCdRipAudioStream::BlockSize;
}

// The fields are filled one after the other, so after a failure the earlier ones may already be
// set and blocks must not be used.
HRESULT GraphBuilders::GetAudioCdBlocks(IKMCdRipTrackInfo* pTrackInfo, AudioCdBlocks& blocks)
{
    if (!pTrackInfo)
        return E_POINTER;
    KM_TRY(pTrackInfo->GetFirstBlock(&blocks.first));
    KM_TRY(pTrackInfo->GetTrackLength(&blocks.count));
    return pTrackInfo->GetBlockSize(&blocks.size);
}

HRESULT GraphBuilders::AddAudioCdSource(IGraphBuilder* pGraph, IKMCdRipBlockAccess* pBlockAccess,
                                        const AudioCdBlocks& blocks, IKMTranscoderOptions* pOptions, IPin** ppPin,
                                        IKMRTTObjectInfo** ppObjectInfo)
{
    CComPtr<IStream> pStream;
    CComPtr<IKMMAAudioSampleSequence> pSequence;
    CComPtr<IBaseFilter> pFilter;
    // The range is given in blocks, not in bytes or samples. The sequence on the next line then
    // cuts the stream into samples.
    KM_TRY(CKMTCdRipAudioStream::CreateCdRipAudioStream(pBlockAccess, blocks.first, blocks.count, &pStream));
    KM_TRY(CKMMAAudioSequencePCM::CreateInstance(pStream, SampleRate, Channels, BitsPerSample, 0, &pSequence));
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateMultipleAudioSource, L"LPCM Source", &pFilter));
    KM_TRY(SetSequence(pFilter, pSequence));
    SetGracenoteConfiguration(pFilter, pOptions); // the track plays without one
    KM_TRY(DirectShowHelper::FindFirstUnconnectedPinByMajorType(pFilter, PINDIR_OUTPUT, GUID_NULL, ppPin));
    return CreateObjectInfoFromSource(nullptr, nullptr, nullptr, L"CONTAINER.UNKNOWN{AUDIO.UNKNOWN}", 0, ppObjectInfo);
}
