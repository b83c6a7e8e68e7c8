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
    bool GetTtsMode() const; // of a typed profile's transport stream
    HRESULT GetSignalType(CComBSTR& signalType) const;
    HRESULT GetSignalType(CComBSTR& signalType, KaDeinterlaceMethod& deinterlaceMethod) const;

    // General settings.
    LONG GetEncodingPass() const;
    std::wstring GetHardwareAcceleration() const;
    GUID GetAudioDeviceConformanceTemplate() const; // the codec's subtype, GUID_NULL for any
    HRESULT GetFourCC(BSTR* pFourCC) const;
    GUID GetKdProfileType() const;

    // Sound.
    HRESULT GetAudioEncoding(BSTR* pEncoding, LONG stream = 0) const;
    KaAudioEncFormat GetAudioEncFormat(LONG stream = 0) const;
    LONG GetAudioBitrate(LONG stream = 0) const; // bit/s, 0 when there is none
    LONG GetSampleRate(LONG stream = 0) const;
    LONG GetChannels(LONG stream = 0) const;
    LONG GetBitsPerSample(LONG stream = 0) const;
    double GetAudioQuality(LONG stream = 0) const;
    double GetVbrQuality(LONG stream = 0) const;
    double GetCompressionLevel(LONG stream = 0) const;
    double GetAmpFactor(LONG stream = 0) const;
    KoEncBitrateMode GetAudioBitrateMode(LONG stream = 0) const;                 // variable when the profile has none
    HRESULT GetAudioBitrateMode(KoEncBitrateMode* pMode, LONG stream = 0) const; // unchanged when the profile has none
    GraphBuilders::WmEncodingBitrateMode GetWmAudioBitrateMode(LONG stream = 0) const;
    LONG IsAudioBitrateVariable(LONG stream = 0) const; // 1 variable, 2 average, else 0
    bool IsAudioPassThrough(LONG stream = 0) const;
    LONG GetUpMixing(LONG stream = 0) const;   // KaMixMode
    LONG GetDownMixing(LONG stream = 0) const; // KaMixMode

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
