// Compressed pins become decoded ones.
#pragma once

#include "Helper/DirectShowHelper.h"

// One word for audio decoding and one for video decoding; the same bit means different things in them.
using KavoDecoderFlags = LONG;
enum : KavoDecoderFlags
{
    EKAD_NoSoundProcessor = 0x1,
    EKAD_TryQuickTimeDecoder = 0x2,
    EKAD_ForceAbortOnMissingDecoderFallback = 0x4,
    EKAD_UseDecoderChain = 0x8, // known decoders one after the other, in place of the source graph builder
    EKAD_FamilyDecodersOnly = 0x10,
};
enum : KavoDecoderFlags
{
    EKVD_UseDXVA = 0x1,
    EKVD_SubpictureDisplay = 0x2,
    EKVD_TryQuickTimeDecoder = 0x4,
    EKVD_TryAviDecompressor = 0x8,
    EKVD_TryColorspaceConverter = 0x10,
    EKVD_UseDecoderChain = 0x20,
    EKVD_FamilyDecodersOnly = 0x40,
    EKVD_SecondCodecValue = 0x80,
};

namespace DirectShowHelper
{
HRESULT DecodeAudio(IGraphBuilder* pGraph, KavoDecoderFlags flags, IPin* pSourcePin, IPin** ppOutPin);
// Several pins are joined into one.
HRESULT DecodeListOfAudioPins(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, const PinList& listUnconnectedAudioPins,
                              IPin** ppAudioOutputPin);
HRESULT DecodeAudio_internal(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IPin* pPin, IPin** ppNewOutputPin);
HRESULT ProcessAudioPinListAfterDecode(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, const PinList& decodedPinList,
                                       IPin** ppAudioOutputPin);
HRESULT AddKavoAudioDecoder(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IBaseFilter** ppFilter);
// The pin to go on from: behind the filter for protected content where the pin needs one, else the pin itself.
HRESULT InsertDecrypterIfNeeded(IGraphBuilder* pGraph, IPin* pPin, IPin** ppOutPin);

// The subpicture pin and the pin for closed captions may be null; the latter is written only when there is one.
HRESULT DecodeVideo(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IPin* pSourcePin, IPin* pSubpicturePin,
                    IPin** ppOutPin, IPin** ppLine21Pin);
HRESULT AddKavoVideoDecoder(IGraphBuilder* pGraph, KavoDecoderFlags eFlags, IBaseFilter** ppFilter);

HRESULT ConfigKavoAudioDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags);
HRESULT ConfigKavoVideoDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags);
HRESULT ConfigKavoVideoDecoderHD(IBaseFilter* pFilter, KavoDecoderFlags eFlags);
HRESULT ConfigSystemVideoDecoder(IBaseFilter* pFilter, KavoDecoderFlags eFlags);
} // namespace DirectShowHelper
