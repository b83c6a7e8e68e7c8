/*
 * Answers which bit rates, qualities, channels and sample rates can be chosen for an AAC encoding.
 * Names are first looked up in the dictionaries; the two range functions then search the
 * AacFormats table for the encoding, channels and sample rate and correct or replace its limits by
 * bit-rate mode. The two choice functions use fixed lists that have to agree with the rows of that
 * table.
 */
#include "KMTTranscoder/ProfileSchema/AacCapabilities.h"

#include "KMTTranscoder/ProfileSchema/AacFormats.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

#include <algorithm>

using Dictionary::CKMTDictionary;

namespace
{
// High definition and automatic are LC to the encoder.
const AacFormat* FindFormat(KaAudioEncFormat encoding, LONG channels, LONG sampleRate)
{
    if (encoding == KaAudioEnc_AAC_HD || encoding == KaAudioEnc_AAC_Auto)
        encoding = KaAudioEnc_AAC_LC;
    // The first match counts, so a combination should have one row only. No row means that the
    // encoder doesn't take it.
    const auto format = std::ranges::find_if(AacFormats, [=](const AacFormat& row) {
        return row.format == encoding && row.channels == channels && row.sampleRate == sampleRate;
    });
    return format == std::end(AacFormats) ? nullptr : format;
}
} // namespace

void GetAacBitrateRange(const wchar_t* encoding, const wchar_t* bitrateMode, LONG channels, LONG sampleRate,
                        LONG* pMinimum, LONG* pMaximum)
{
    const KoEncBitrateMode mode = CKMTDictionary<KoEncBitrateMode>::Lookup(bitrateMode);
    // There is no bit rate to choose then, so both limits get one fixed value, without a look at
    // the format.
    if (mode == KoEncBitrate_Variable)
    {
        *pMinimum = *pMaximum = 96000;
        return;
    }
    const AacFormat* format = FindFormat(CKMTDictionary<KaAudioEncFormat>::Lookup(encoding), channels, sampleRate);
    if (!format)
        return;
    *pMinimum = format->minimumBitrate;
    *pMaximum = format->maximumBitrate;
    // The table's minimum is dropped for six channels: LC at 48000 Hz has 40000 there and gets
    // 36000. Average mode also caps the maximum at three rates. At 16000 Hz LC falls from 435000
    // to 418000, while HE keeps its lower 139000 thanks to std::min.
    if (channels == 6)
    {
        *pMinimum = 36000;
        // At some sample rates the encoder has limits of its own.
        if (mode == KoEncBitrate_Constant)
            *pMinimum = sampleRate == 64000 ? 53000 : sampleRate == 88200 ? 72000 : sampleRate == 96000 ? 79000 : 36000;
        else if (sampleRate == 8000 || sampleRate == 12000 || sampleRate == 16000)
            *pMaximum = std::min(*pMaximum, sampleRate == 8000 ? 212000 : sampleRate == 12000 ? 312000 : 418000);
    }
    // Only raises: at 8000 Hz 16000 becomes 48000, at 96000 Hz 105000 stays.
    if (channels == 8 && mode == KoEncBitrate_Constant)
        *pMinimum = std::max(*pMinimum, 48000);
}

// Without a variable bit rate only 1.0 is left. Automatic starts at 0.0 without a search, although
// FindFormat would treat it as LC. The maximum is set even if no row is found.
void GetAacVbrQualityRange(const wchar_t* encoding, const wchar_t* bitrateMode, LONG channels, LONG sampleRate,
                           double* pMinimum, double* pMaximum)
{
    *pMaximum = 1.0;
    const KaAudioEncFormat codec = CKMTDictionary<KaAudioEncFormat>::Lookup(encoding);
    if (CKMTDictionary<KoEncBitrateMode>::Lookup(bitrateMode) != KoEncBitrate_Variable)
        *pMinimum = 1.0;
    else if (codec == KaAudioEnc_AAC_Auto)
        *pMinimum = 0.0;
    else if (const AacFormat* format = FindFormat(codec, channels, sampleRate))
        *pMinimum = format->lowestQuality;
}

void GetAacChannelChoices(std::vector<LONG>& choices, const wchar_t* encoding)
{
    // The table has PS rows for two channels only.
    if (CKMTDictionary<KaAudioEncFormat>::Lookup(encoding) == KaAudioEnc_AAC_PS)
        choices.push_back(2);
    else
        choices.insert(choices.end(), {1, 2, 6, 8});
}

void GetAacSampleRateChoices(std::vector<LONG>& choices, const wchar_t* encoding)
{
    // The six rates for which the table has HE and PS rows; the other encodings get all twelve LC
    // rates.
    const KaAudioEncFormat codec = CKMTDictionary<KaAudioEncFormat>::Lookup(encoding);
    if (codec == KaAudioEnc_AAC_HE || codec == KaAudioEnc_AAC_PS)
        choices.insert(choices.end(), {16000, 22050, 24000, 32000, 44100, 48000});
    else
        choices.insert(choices.end(),
                       {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000});
}
