// One profile, typed or generic, as the engine reads it.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "Interfaces/KMTProfiles.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"
#include "KMTTranscoder/ProfileSchema/ProfileValidation.h"

#include <atlbase.h>

struct RealtimeFormat;
struct TargetFormat;

// Copies share the profiles. When there is a generic profile, it alone answers; "old" is the typed one. Audio getters
// take the number of the audio stream; one that the profile doesn't have reads stream 0.
class CProfileWrapper
{
public:
    CProfileWrapper() = default;
    explicit CProfileWrapper(IKMTranscoderProfile* pTypedProfile) : m_pTypedProfile(pTypedProfile) {}
    CProfileWrapper(IKMTranscoderProfile* pTypedProfile, IKMTranscoderProfileGeneric* pGenericProfile)
        : m_pTypedProfile(pTypedProfile), m_pGenericProfile(pGenericProfile)
    {
    }

    CComPtr<IKMTranscoderProfile> GetOldProfile() const { return m_pTypedProfile; }
    void SetOldProfile(IKMTranscoderProfile* pTypedProfile) { m_pTypedProfile = pTypedProfile; }
    HRESULT QueryOldProfile(REFIID id, void** out) const; // not used by the engine
    bool HasGenericProfile() const { return m_pGenericProfile.p != nullptr; }
    HRESULT GetGenericProfile(IKMTranscoderProfileGeneric** ppProfile) const; // null when there is none
    HRESULT GetProfileType(BSTR* pType) const;
    const TargetFormat& GetTargetFormat() const;     // an empty row for realtime profiles, and without a profile
    const RealtimeFormat& GetRealtimeFormat() const; // an empty row for all others
    HRESULT GetXml(BSTR* pXml) const;
    bool IsKdProfile() const;
    bool IsRealtimeProfile() const;
    bool IsAudioOnlyProfile() const;
    bool IsMpegVideo() const;     // MPEG-1 or MPEG-2 pictures
    bool HasSquarePixels() const; // players of the format know no other
    bool GetTtsMode() const;      // of a typed profile's transport stream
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
    Mp3HdBitrateMode GetMp3HdBitrateMode(LONG stream = 0) const;
    bool IsAudioPassThrough(LONG stream = 0) const;
    LONG GetUpMixing(LONG stream = 0) const;   // KaMixMode
    LONG GetDownMixing(LONG stream = 0) const; // KaMixMode

    // Pictures, of video stream 0. Sizes and rates of 0 mean those of the source.
    LONG GetWidth() const;
    LONG GetHeight() const;
    HRESULT GetFrameRate(double* pRate) const; // unchanged when the profile has none
    LONGLONG GetAvgTimePerFrame() const;       // in 100 ns, 0 when the rate isn't known
    HRESULT GetAspectRatio(LONG* pX, LONG* pY) const;
    KaFramerateConversionMethod GetFramerateConversion() const;
    KaFramePlacement GetFramePlacement() const;
    KaResizeMethod GetResizeMethod() const;
    // Unchanged when there is no profile.
    HRESULT GetColorCorrection(LONG* pContrast, LONG* pLuminance, LONG* pSaturation) const;
    HRESULT GetDenoiseStrength(LONG* pStrength) const;
    LONG GetVideoBitrateMode() const;    // 0 average, 1 variable, 2 constant, 3 two passes
    bool IsVideoBitrateVariable() const; // average counts as variable
    bool IsVideoBitrateConstant() const; // average counts as constant
    LONG GetVideoBitrate() const;
    LONG GetMaxBitrate() const;
    double GetEncodingQuality() const;
    LONG GetMinGopSize() const;
    LONG GetMaxGopSize() const;
    LONG GetMaxConsecutiveBFrames() const;
    LONG GetMaxReferenceFrames() const;
    LONG GetThreads() const;
    LONG GetAisrModel() const; // 0 none, 1 upconv7, 2 espcn
    bool GetAisrHwa() const;
    bool GetAisrHwaEngine() const;
    LUID GetAisrLuid() const;
    GraphBuilders::WmEncodingBitrateMode GetWmVideoBitrateMode() const;
    std::wstring GetWmVideoEncoding() const;

    // From now on the wrapper holds a copy of its profile: what a job writes doesn't reach the client's.
    HRESULT UseOwnCopy();
    // These write to the profile that the wrapper holds. The setters return the value, or 0 when the profile has none.
    LONG SetWidth(LONG width);
    LONG SetHeight(LONG height);
    // Takes the source's size; what is too large for the target becomes smaller and keeps its shape. The excess tells
    // how much too large it was.
    HRESULT FitSize(LONG sourceWidth, LONG sourceHeight, double* pExcess = nullptr);
    // A width or height of 0 becomes that of the timeline's first video group, unless that is too large.
    HRESULT SetResolutionFromTimeline(struct IKaTimeline* pTimeline);
    // Takes the size nearest to the source's that a generic profile allows.
    HRESULT FitResolutionToSource(LONG sourceWidth, LONG sourceHeight);

    // What the MP4/AVC/HEVC encoder takes.
    HRESULT GetKdVideoCodecName(BSTR* pCodec) const;
    HRESULT GetKdAudioCodecName(BSTR* pCodec, LONG stream = 0) const;
    HRESULT GetKdAudioCodecMode(BSTR* pMode, LONG stream = 0) const;

    // What the MPEG encoder takes.
    KDxStreamTypes GetKDxStreamType() const;
    KDxStreamFormats GetKDxStreamFormat() const;
    KDxAspectRatio GetKDxAspectRatio() const;
    KDxCodingComplexity GetKDxCodingComplexity() const;
    KDxAudioCodingTypes GetKDxAudioCodingType() const;
    MpegVersion GetMpegVersion() const;
    LONG GetFieldOrder() const;        // 1 progressive, 2 top field first, 3 bottom field first, 4 any
    LONG GetMpegFrameRateCode() const; // 1 to 8 as in the stream, 9 for other rates

private:
    CComPtr<IKMTranscoderProfile> m_pTypedProfile;
    CComPtr<IKMTranscoderProfileGeneric> m_pGenericProfile;
};

// The size that is nearest to the target, the first of equally near ones; 0 when none is nearer than 100000. An entry
// of 0 is no size: it leaves the source's.
LONG FindNearestListValue(IKMVariantList* pList, LONG target);
