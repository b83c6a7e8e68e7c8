// The profiles of the MP4/AVC/HEVC encoder, and what can be asked of them: codecs, audio formats, picture limits.
//
// The encoder component owns the profiles. The stored ones are shared and only read; CreateProfile gives a copy to
// write to. The queries keep no state and may run on any thread.
#pragma once

#include <atlbase.h>
#include <KavoEncoder.h>

#include <atomic>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace KDHelper
{
// ------------------------------------------------------------------------------------------------- codecs and formats
int GetVideoCodecCount(IKDProfile* pProfile);
int GetAudioCodecCount(IKDProfile* pProfile);
int GetAudioStreamCount(IKDProfile* pProfile);
int GetAudioCodecModeCount(IKDProfile* pProfile, const std::wstring& codec);
HRESULT GetVideoCodecName(IKDProfile* pProfile, int index, BSTR* pName);
HRESULT GetAudioCodecName(IKDProfile* pProfile, int index, BSTR* pName);
HRESULT GetAudioCodecModeName(IKDProfile* pProfile, const std::wstring& codec, int index, BSTR* pName);
int GetMaxSubpictureCount(IKDProfile* pProfile);
// Not used by the engine.
void GetSupportedBitrateModes(IKDProfile* pProfile, std::set<std::wstring>& modes, int& passes);

// The encoder's codec names and the Encoding values of profiles. Without a match the outputs stay as they are.
void VideoCodecToEncoding(const std::wstring& codec, std::wstring& value);
void EncodingToVideoCodec(const std::wstring& value, std::wstring& codec);
void AudioCodecToEncoding(const std::wstring& codec, const std::wstring& mode, std::wstring& value);
void EncodingToAudioCodec(const std::wstring& value, std::wstring& codec, std::wstring& mode);

// These add to the set. A codec without an Encoding value adds "???".
void GetSupportedVideoEncodings(IKDProfile* pProfile, std::set<std::wstring>& values);
void GetSupportedAudioEncodings(IKDProfile* pProfile, std::set<std::wstring>& values);
void GetAllVideoEncodings(std::set<std::wstring>& values);
void GetAllAudioEncodings(std::set<std::wstring>& values);
void GetProfileHardwareAccelerations(IKDProfile* pProfile, std::set<std::wstring>& values);

// What a codec offers with one channel count; bitrate and sampleRate are the current ones.
struct KDAudioChannelFormats
{
    int channels = 0;
    int bitrate = 0;
    int sampleRate = 0;
    std::set<int> bitrates;
    std::set<int> sampleRates;
};
// By channel count. An empty codec or mode matches every one.
HRESULT CollectAudioFormats(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode,
                            std::map<int, KDAudioChannelFormats>& formats);
// With -1 for any channel count.
HRESULT GetAudioChannelsRange(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode, int* pMin,
                              int* pMax);
HRESULT GetAudioSampleRateRange(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode, int channels,
                                int* pMin, int* pMax);
HRESULT GetAudioBitrateRange(IKDProfile* pProfile, int unused, const std::wstring& codec, const std::wstring& mode,
                             int channels, int* pMin, int* pMax);

// ----------------------------------------------------------------------------------------------------- picture limits
struct KDVideoFeature
{
    bool adjustable = false;
    bool on = false;
};

// What a profile allows for one video codec, and its current values.
struct KDVideoConstraints
{
    int widthMin = 0, widthMax = 0, widthAlign = 0, width = 0;
    int heightMin = 0, heightMax = 0, heightAlign = 0, height = 0;
    std::vector<std::pair<int, int>> sizes; // width and height, where only some sizes are allowed
    int bitrateMin = 0, bitrateMax = 0, bitrate = 0;
    double frameRateMin = 0, frameRateMax = 0, frameRate = 0;
    KDVideoFeature fourMotionVectors;
    KDVideoFeature unrestrictedMotionVectors;
    KDVideoFeature quarterPixel;
    KDVideoFeature biPrediction;
    KDVideoFeature deblocking;
    KDVideoFeature cabac;
    KDVideoFeature weightedPrediction;
    KDVideoFeature eightTransform;
    KDVideoFeature globalMotionCompensation;
    KDVideoFeature mpegQuantization;
    KDVideoFeature psychoVisualPicture;
    KDVideoFeature psychoVisualMacroBlock;
    int referenceFrames = 0, referenceFramesMax = 0;
    int bFrames = 0, bFramesMax = 0;
    int gopSize = 0, gopSizeMax = 0, gopSizeMin = 0;
    int deblockingStrengthMin = 0, deblockingStrengthMax = 0, deblockingStrength = 0;
    bool squarePixel = false;
};
// Clears nothing first.
HRESULT GetVideoConstraints(IKDProfile* pProfile, const std::wstring& codec, KDVideoConstraints& constraints);

// The widest limits of all codecs of all profiles; -1 where there is none.
struct KDCombinedVideoConstraints
{
    int bitrateMin = 0, bitrateMax = 0;
    int widthMin = 0, widthMax = 0, widthAlign = 0;
    int heightMin = 0, heightMax = 0, heightAlign = 0;
    double frameRateMin = 0, frameRateMax = 0;
    int referenceFramesMax = 0;
    int bFramesMax = 0;
    int gopSizeMax = 0;
    int valid = 0;
};

// --------------------------------------------------------------------------------------------------- profile database
struct KDProfileEntry
{
    GUID id{};
    CComPtr<IKDProfile> profile;       // null when the encoder didn't deliver it
    CComPtr<IEnumProfiles> enumerator; // makes new profiles of this id
};

// Every operation holds the lock while it reads or changes the entries.
class KDProfiles
{
public:
    void Init();
    HRESULT LoadProfilesFromFile(const BSTR& path, bool keepStandard);

    HRESULT CreateProfile(REFGUID id, IKDProfile** ppProfile);
    CComPtr<IKDProfile> FindProfile(REFGUID id);
    CComPtr<IKDProfile> GetProfile(int index);
    int GetCount();
    GUID FindProfileIdByName(BSTR name);
    GUID GetProfileId(int index);
    void GetProfileIds(std::set<GUID>& ids);
    void GetAllAudioFormatValues(std::set<int>& channels, std::set<int>& bitrates, std::set<int>& sampleRates);
    void GetCombinedVideoConstraints(KDCombinedVideoConstraints& combined);

    // Set when the entries have changed; whoever builds something from them resets it first.
    std::atomic<bool> m_bChanged{false};

private:
    void Clear();
    HRESULT AddEntries(IEnumProfiles* pEnumProfiles);

    CComCriticalSection m_lock;
    std::vector<KDProfileEntry> m_entries;
};

// The one of the process. The first call reads the encoder's standard profiles.
KDProfiles& GetKDProfiles();
} // namespace KDHelper
