// One profile, typed or generic, as the engine reads it.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "Interfaces/KMTProfiles.h"
#include "KMTTranscoder/ProfileSchema/Dictionary.h"

#include <atlbase.h>

// Copies share the profiles. When there is a generic profile, it alone answers. Audio getters take the number of the
// audio stream; one that the profile doesn't have reads stream 0.
class CProfileWrapper
{
public:
    CProfileWrapper() = default;
    explicit CProfileWrapper(IKMTranscoderProfile* pProfile) : m_pProfile(pProfile) {}
    CProfileWrapper(IKMTranscoderProfile* pProfile, IKMTranscoderProfileGeneric* pGenericProfile)
        : m_pProfile(pProfile), m_pGenericProfile(pGenericProfile)
    {
    }

    CComPtr<IKMTranscoderProfile> GetOldProfile() const { return m_pProfile; }
    HRESULT QueryOldProfile(REFIID id, void** out) const;
    HRESULT GetGenericProfile(IKMTranscoderProfileGeneric** ppProfile) const; // null when there is none
    HRESULT GetProfileType(BSTR* pType) const;
    HRESULT GetXml(BSTR* pXml) const;
    bool IsKdProfile() const;
    bool IsRealtimeProfile() const;
    bool IsAudioOnlyProfile() const;

    LONG GetEncodingPass() const;
    HRESULT GetAudioEncoding(BSTR* pEncoding, LONG stream) const;
    KaAudioEncFormat GetAudioEncFormat(LONG stream) const;
    LONG GetAudioBitrate(LONG stream = 0) const; // bit/s, 0 when there is none
    LONG GetSampleRate(LONG stream) const;
    LONG GetChannels(LONG stream) const;
    LONG GetBitsPerSample(LONG stream) const;
    double GetAudioQuality(LONG stream) const;
    double GetVbrQuality(LONG stream) const;
    double GetCompressionLevel(LONG stream) const;
    double GetAmpFactor(LONG stream) const;
    KoEncBitrateMode GetAudioBitrateMode(LONG stream) const;                 // variable when the profile has none
    HRESULT GetAudioBitrateMode(KoEncBitrateMode* pMode, LONG stream) const; // unchanged when the profile has none
    LONG IsAudioBitrateVariable(LONG stream) const;                          // 1 variable, 2 average, else 0
    bool IsAudioPassThrough(LONG stream) const;
    LONG GetUpMixing(LONG stream) const;   // KaMixMode
    LONG GetDownMixing(LONG stream) const; // KaMixMode

    CComPtr<IKMTranscoderProfile> m_pProfile;
    CComPtr<IKMTranscoderProfileGeneric> m_pGenericProfile;
};

// Which settings of a typed profile are checked before an encoder is built.
enum ProfileHelperKind : LONG
{
    ProfileHelperKind_None = 0,
    ProfileHelperKind_AudioVideo = 1,
    ProfileHelperKind_AudioOnly = 2,
};
HRESULT ValidateEncoderProfile(IKMTranscoderProfile* pProfile, ProfileHelperKind kind, IKMTranscoderOptions* pOptions);
