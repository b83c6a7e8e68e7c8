/*
 * Reads the sound settings of a profile, by property name and stream from a generic one and
 * through a list of interface getters from a typed one. Typed profiles have no stream number, so
 * for them it has no effect. ReadValue and ReadText supply the default when nothing can be read,
 * and ReadFormat adds the audio extension as a further source for the PCM format. Names of modes
 * are then turned into enum values by dictionary, table or comparison.
 */
#include "KMTTranscoder/ProfileSchema/MpegFormats.h"
#include "KMTTranscoder/ProfileSchema/ProfileReading.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"

#include <algorithm>

using namespace ProfileReading;
namespace Audio = KMTAudioProperty;
using AAC = IKMTranscoderProfileAAC;
using FLV = IKMTranscoderProfileFLV;
using MP3 = IKMTranscoderProfileMP3;
using MPEG = IKMTranscoderProfileMPEG;
using Vorbis = IKMTranscoderProfileOGGVorbis;
using RealTime = IKMTranscoderProfileRealTime;
using Kavo = IKMTranscoderProfileKavoDigital;
using Wave = IKMTranscoderProfileWave;
using WindowsMedia = IKMTranscoderProfileWindowsMedia;
using WMA = IKMTranscoderProfileWMA;
using WMV = IKMTranscoderProfileWMV;
using AudioExtension = IKMTranscoderProfileExtensionAudio;

namespace
{
// The PCM format. A typed profile has it in the audio extension, in fields of its own, or in both: then its own count.
template <class... Interfaces>
LONG ReadFormat(const CProfileWrapper& profile, const wchar_t* name, LONG stream, LONG defaultValue,
                HRESULT (AudioExtension::*extensionGetter)(LONG*), HRESULT (Interfaces::*... getters)(LONG*))
{
    // The extension's value replaces the default, and the profile's own field then replaces that.
    // For a sample rate with default 44100, an extension with 48000 and a field with 32000 give
    // 32000; without the field it is 48000, without both 44100. The profile must be tested here
    // because ReadExtension calls it directly.
    if (!profile.HasGenericProfile() && profile.GetOldProfile())
        ReadExtension(profile.GetOldProfile().p, KMT_PROFILEEXTENSION_AUDIO, extensionGetter, &defaultValue);
    return ReadValue(profile, name, stream, defaultValue, getters...);
}

struct Mixing
{
    const wchar_t* name;
    KaMixMode mode;
};
constexpr Mixing DownMixing[] = {
    {KMTDownMixing::Music, KaDownMix_Music},
    {KMTDownMixing::MusicMaxx, KaDownMix_MusicMaxx},
    {KMTDownMixing::Movie, KaDownMix_Movie},
    {KMTDownMixing::MovieMaxx, KaDownMix_MovieMaxx},
    {KMTDownMixing::Headphone, KaDownMix_Headphone},
    {KMTDownMixing::HeadphoneMaxx, KaDownMix_HeadphoneMaxx},
    {KMTDownMixing::VirtualSpeaker, KaDownMix_VirtualSpeaker},
    {KMTDownMixing::VirtualSpeakerMaxx, KaDownMix_VirtualSpeakerMaxx},
};
constexpr Mixing UpMixing[] = {
    {KMTUpMixing::Plain, KaUpMix_Plain},
    {KMTUpMixing::Music, KaUpMix_Music},
    {KMTUpMixing::Movie, KaUpMix_Movie},
};

template <size_t Count> LONG FindMixing(const Mixing (&modes)[Count], const CComBSTR& name)
{
    const auto found = std::ranges::find_if(modes, [&](const Mixing& mode) { return IsEqualString(mode.name, name); });
    // A name that is in no row means no mixing, not an error.
    return found == std::end(modes) ? KaMix_None : found->mode;
}
} // namespace

HRESULT CProfileWrapper::GetAudioEncoding(BSTR* pEncoding, LONG stream) const
{
    if (m_pGenericProfile)
        return ReadProperty(*this, Audio::Encoding, stream, pEncoding);
    // S_FALSE says that the profile has neither interface. It becomes a success with nothing
    // written, so the caller must start with a null string.
    const HRESULT hr = ReadField(m_pTypedProfile.p, pEncoding, &MP3::GetMp3Mode, &AAC::GetEncodingMode);
    return hr == S_FALSE ? S_OK : hr;
}

KaAudioEncFormat CProfileWrapper::GetAudioEncFormat(LONG stream) const
{
    // Realtime profiles take the format from their table row. The generic profile is tested first
    // because IsRealtimeProfile looks only at the typed one.
    if (!m_pGenericProfile && IsRealtimeProfile())
        return GetRealtimeFormat().audioFormat;
    // Only a missing text gives LPCM; one that is there goes through the dictionary.
    return LookupOr(ReadText(*this, Audio::Encoding, stream, &AAC::GetEncodingMode, &MPEG::GetAudioCodingType),
                    KaAudioEnc_LPCM);
}

LONG CProfileWrapper::GetAudioBitrate(LONG stream) const
{
    // The order of the getters counts: the first interface that the profile has is the only one
    // asked. If its getter fails, the result is 0 and the later ones aren't tried.
    return ReadValue<LONG>(*this, Audio::Bitrate, stream, 0, &WindowsMedia::GetAudioBitrate, &WMA::GetBitrate,
                           &WMV::GetAudioBitrate, &AAC::GetBitrate, &FLV::GetAudioBitrate, &MP3::GetBitrate,
                           &Vorbis::GetBitrate, &MPEG::GetAudioBitrate, &RealTime::GetAudioBitrate,
                           &Kavo::GetAudioBitrate);
}

LONG CProfileWrapper::GetSampleRate(LONG stream) const
{
    // MPEG profiles have no sample rate getter in the list below. Their fallback therefore depends
    // on the stream type instead of being 44100, and a rate in the audio extension still goes
    // before it.
    const bool isMpeg = !m_pGenericProfile && CComQIPtr<MPEG>(m_pTypedProfile);
    return ReadFormat(*this, Audio::SampleRate, stream, isMpeg ? GetMpegSampleRate(GetKDxStreamType()) : 44100,
                      &AudioExtension::GetSampleRate, &WMA::GetSampleRate, &WMV::GetSampleRate,
                      &RealTime::GetAudioSampleRate, &Kavo::GetAudioSampleRate, &Wave::GetSampleRate);
}

LONG CProfileWrapper::GetChannels(LONG stream) const
{
    return ReadFormat(*this, Audio::Channels, stream, 2, &AudioExtension::GetChannels, &WMA::GetChannels,
                      &WMV::GetChannels, &Kavo::GetChannels, &Wave::GetChannels);
}

LONG CProfileWrapper::GetBitsPerSample(LONG stream) const
{
    return ReadFormat(*this, Audio::BitsPerSample, stream, 16, &AudioExtension::GetBitsPerSample,
                      &Wave::GetBitsPerSample);
}

double CProfileWrapper::GetAudioQuality(LONG stream) const
{
    // The fallback differs by kind: 1.0 for a typed profile whose quality can't be read, 0.0 for a
    // generic one without the property and when there is no profile.
    const double defaultQuality = !m_pGenericProfile && m_pTypedProfile ? 1.0 : 0.0;
    return ReadValue(*this, Audio::Quality, stream, defaultQuality, &WindowsMedia::GetAudioQuality, &WMA::GetQuality,
                     &WMV::GetQuality, &AAC::GetQuality, &MP3::GetQuality, &Vorbis::GetQuality);
}

double CProfileWrapper::GetVbrQuality(LONG stream) const
{
    // With no getters listed, ReadField returns S_FALSE, which counts as success and leaves the
    // default in place. Typed profiles thus always give 1.0; the next two getters work the same
    // way with their own defaults.
    return ReadValue(*this, Audio::VbrQuality, stream, 1.0);
}

double CProfileWrapper::GetCompressionLevel(LONG stream) const
{
    return ReadValue(*this, Audio::CompressionLevel, stream, 0.5);
}

double CProfileWrapper::GetAmpFactor(LONG stream) const
{
    return ReadValue(*this, Audio::AmpFactor, stream, 1.0);
}

KoEncBitrateMode CProfileWrapper::GetAudioBitrateMode(LONG stream) const
{
    // Must be set before the call, since the other overload leaves it alone when it fails and its
    // result is ignored here.
    KoEncBitrateMode mode = KoEncBitrate_Variable;
    GetAudioBitrateMode(&mode, stream);
    return mode;
}

HRESULT CProfileWrapper::GetAudioBitrateMode(KoEncBitrateMode* pMode, LONG stream) const
{
    CComBSTR text;
    if (m_pGenericProfile)
        KM_TRY(ReadProperty(*this, Audio::BitrateMode, stream, &text));
    else if (m_pTypedProfile)
    {
        const HRESULT hr = ReadField(m_pTypedProfile.p, &text, &AAC::GetBitrateMode, &Vorbis::GetBitrateMode);
        // S_FALSE would pass as success with SUCCEEDED, so a profile with neither interface is
        // reported as E_FAIL. Either way the function returns before the mode is written.
        if (hr != S_OK)
            return FAILED(hr) ? hr : E_FAIL;
    }
    *pMode = Lookup<KoEncBitrateMode>(text);
    return S_OK;
}

GraphBuilders::WmEncodingBitrateMode CProfileWrapper::GetWmAudioBitrateMode(LONG stream) const
{
    // Constant bitrate is the answer only when there is no text at all; otherwise the dictionary
    // decides.
    return LookupOr(ReadText(*this, Audio::BitrateMode, stream, &WindowsMedia::GetAudioBitrateMode,
                             &WMA::GetBitrateMode, &WMV::GetAudioBitrateMode),
                    GraphBuilders::cbr);
}

Mp3HdBitrateMode CProfileWrapper::GetMp3HdBitrateMode(LONG stream) const
{
    // Constant is the rest: it covers typed profiles, for which no getter is named, a missing
    // property and all other names.
    const CComBSTR mode = ReadText(*this, Audio::BitrateMode, stream);
    return IsEqualString(mode, KMTBitrateMode::Variable)  ? Mp3HdBitrate_Variable
           : IsEqualString(mode, KMTBitrateMode::Average) ? Mp3HdBitrate_Average
                                                          : Mp3HdBitrate_Constant;
}

bool CProfileWrapper::IsAudioPassThrough(LONG stream) const
{
    // Only a generic profile can turn this on, because no typed getter is given.
    return IsEqualString(ReadText(*this, Audio::PassThrough, stream), KMTPassThrough::Enabled);
}

LONG CProfileWrapper::GetUpMixing(LONG stream) const
{
    // The name can come only from a generic profile. Typed ones leave it null, as they do for
    // down-mixing.
    return FindMixing(UpMixing, ReadText(*this, Audio::UpMixing, stream));
}

LONG CProfileWrapper::GetDownMixing(LONG stream) const
{
    return FindMixing(DownMixing, ReadText(*this, Audio::DownMixing, stream));
}
