/*
 * Looks at the output pins of a source to find out which pictures and sound it offers. One
 * function thins out the list of sound pins, the other writes what the pins offer into the
 * session's source information. If the thinning runs first on the same list, the pins it took out
 * get no record.
 */
#include "KMTTranscoder/Realtime/SourcePins.h"

#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "Runtime/KMRuntimeLogger.h"

#include <streams.h>

#include <algorithm>

using namespace DirectShowHelper;

namespace
{
struct AudioKind
{
    GUID subtype;
    LONG kind;
};
// Subtypes that mean the same to the client share a number, as the two raw AAC ones do with 12. A
// subtype missing here is reported as 0.
constexpr AudioKind AudioKinds[] = {
    {MEDIASUBTYPE_PCM, 1},
    {MEDIASUBTYPE_MPEG1Packet, 2},
    {MEDIASUBTYPE_MPEG1Payload, 3},
    {MEDIASUBTYPE_MPEG2_AUDIO, 4},
    {MEDIASUBTYPE_DVD_LPCM_AUDIO, 5},
    {SubtypeFromCode(0x09), 6}, // protected sound
    {MEDIASUBTYPE_IEEE_FLOAT, 7},
    {MEDIASUBTYPE_DOLBY_AC3, 8},
    {MEDIASUBTYPE_DOLBY_AC3_SPDIF, 9},
    {"{00000050-0049-4E2B-98FB-9537F6CE516D}"_guid, 10},
    {MEDIASUBTYPE_MP4A, 11},
    {MEDIASUBTYPE_RAW_AAC1, 12},
    {MEDIASUBTYPE_AAC_KAVO, 12},
    {MEDIASUBTYPE_WAVE_AC3, 8},
    {MEDIASUBTYPE_Vorbis, 13},
    {MEDIASUBTYPE_MP3, 14},
};

LONG GetAudioSubtypeKind(REFGUID subtype)
{
    for (const AudioKind& row : AudioKinds)
    {
        if (row.subtype == subtype)
            return row.kind;
    }
    return 0;
}

HRESULT DescribeAudioPin(IPin* pPin, COptionGetSourceInfo& sourceInfo)
{
    CMediaTypeEnumerator types(pPin);
    for (AM_MEDIA_TYPE* pType = nullptr; SUCCEEDED(types.Next(&pType));)
    {
        // The enumerator hands over a type that has to be freed. Copying it and freeing it at once
        // means that neither the continue nor the return below leaks it.
        const CMediaType type(*pType);
        DeleteMediaType(pType);
        if (type.majortype != MEDIATYPE_Stream && type.majortype != MEDIATYPE_Audio &&
            type.majortype != MEDIATYPE_AnalogAudio)
            continue;
        // A type without a wave format still gets a record, with 0 for rate, channels and bits.
        const WAVEFORMATEX format = type.WaveFormat() ? *type.WaveFormat() : WAVEFORMATEX{};
        // The first type that fits describes the whole pin; later ones aren't looked at. A pin
        // with no such type adds no record and is no failure.
        return sourceInfo.AddStreamInfo(GetAudioSubtypeKind(type.subtype), static_cast<LONG>(format.nSamplesPerSec),
                                        format.nChannels, format.wBitsPerSample);
    }
    return S_OK;
}
} // namespace

static bool OffersDts(IPin* pPin)
{
    const auto offers = [&](REFGUID subtype) {
        return PinSupportsMediaType(pPin, MEDIATYPE_Audio, subtype) ||
               PinSupportsMediaType(pPin, MEDIATYPE_Stream, subtype);
    };
    return offers(MEDIASUBTYPE_DTS) || offers(MEDIASUBTYPE_WAVE_DTS);
}

void LeaveOutDts(PinList& audioPinList)
{
    // If each pin offers DTS, the list stays whole and the source keeps its sound. One AC3 and one
    // DTS pin leave the AC3 pin; two DTS pins both stay.
    if (!std::ranges::all_of(audioPinList, OffersDts))
        std::erase_if(audioPinList, OffersDts);
}

HRESULT DescribeSourcePins(const PinList& videoPinList, const PinList& audioPinList, COptionGetSourceInfo& sourceInfo)
{
    KM_TRY(sourceInfo.SetHasVideo(!videoPinList.empty()));
    KM_TRY(sourceInfo.SetHasAudio(!audioPinList.empty()));
    // A picture size that can't be read is left unset and doesn't fail the description.
    if (LONG width = 0, height = 0;
        !videoPinList.empty() && SUCCEEDED(GetVideoDimension(videoPinList.front(), width, height)))
        KM_TRY(sourceInfo.SetVideoSize(width, height));
    for (IPin* pPin : audioPinList)
        KM_TRY(DescribeAudioPin(pPin, sourceInfo));
    return S_OK;
}
