// The parts that several graph factories build alike: the source filter with its pins and chapters, and audio chains.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

namespace GraphBuilders
{
struct ChapterInfo
{
    CComBSTR m_bstrName;
    CComBSTR m_bstrLanguage;
    LONGLONG m_rtStart = 0, m_rtEnd = 0; // 100 ns
};
using ChapterList = std::vector<ChapterInfo>;

void CollectAudioPins(IBaseFilter* pFilter, PinList& audioPinList); // appends its outputs of sound

// Adds the source of a URI or stream (one may be null) and appends its free pins and its chapters to the lists. Targets
// that need picture and sound from readers of their own get two source filters for a local file.
HRESULT AddSourceFilter(IGraphBuilder* pGraph, BSTR bstrUri, BSTR bstrMediaType, IStream* pStream,
                        CProfileWrapper& profileWrapper, PinList& videoPinList, PinList& audioPinList,
                        PinList& subpicturePinList, ChapterList& chapterList);

// What a sound processor is set to.
DWORD GetChannelMask(LONG channels);
WAVEFORMATEXTENSIBLE MakePcmFormat(LONG channels, LONG sampleRate, LONG bitsPerSample);

// Each appends its filters to the audio pin and hands out the pin behind them. AAC kind: 0 LC, 1 HE, 2 PS, else
// automatic; rate control: 1 variable, 2 average, else constant.
HRESULT AddAacEncoder(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate, LONG aacKind,
                      LONG rateControl);
HRESULT BuildEncoderGraphAdts(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate, LONG aacKind,
                              LONG rateControl);
HRESULT BuildEncoderGraphAacTs(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate, LONG aacKind,
                               LONG rateControl);
HRESULT BuildEncoderGraphMp3(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin, LONG bitrate, double quality,
                             bool mp3Pro);
HRESULT BuildEncoderGraphWave(IGraphBuilder* pGraph, IPin* pAudioPin, IPin** ppOutPin);

// The colour-space converter gives nothing else from then on.
HRESULT SetToYV12(IKaColorspace* pColorSpace, const KMRuntimeLogger::Location& location);

// Adds a filter that only the custom filter factory makes.
HRESULT AddCustomFilter(IGraphBuilder* pGraph, HRESULT (IKMPCCustomFilterFactory::*create)(IUnknown**),
                        const wchar_t* name, IBaseFilter** ppFilter);
} // namespace GraphBuilders
