// What the installed Windows Media codecs offer.
#pragma once

#include <wmsdk.h>

#include <set>
#include <string>
#include <vector>

namespace KMTWindowsMedia
{
// Asked once in the life of the process.
bool IsWindowsMediaAvailable();
bool IsVC1AdvancedProfileAvailable();

// Adds the Encoding values of the installed video codecs.
void GetInstalledVideoCodecs(std::set<std::wstring>& names);

// A setting that shapes the formats which a codec lists. NS_E_INVALID_CODEC_SETTING: the codec doesn't have it.
HRESULT SetEnumeration(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, const wchar_t* name,
                       WMT_ATTR_DATATYPE dataType, DWORD value);

// The ASF writer at the end of a graph. SetFileSink replaces all its sinks by one file.
bool IsAsfWriter(IBaseFilter* pFilter);
HRESULT RemoveAllSinks(IBaseFilter* pWriter);
HRESULT SetFileSink(IBaseFilter* pWriter, const wchar_t* path);
HRESULT ConfigMultiplePass(IBaseFilter* pWriter, BOOL enable);
HRESULT GetWriterAdvanced(IBaseFilter* pWriter, IWMWriterAdvanced2** ppAdvanced);

// The media type of a stream, with its format block behind it.
class StreamMediaType
{
public:
    HRESULT Read(IWMStreamConfig* pStreamConfig);
    const WM_MEDIA_TYPE& operator*() const { return *reinterpret_cast<const WM_MEDIA_TYPE*>(m_bytes.data()); }
    const WM_MEDIA_TYPE* operator->() const { return &**this; }
    WM_MEDIA_TYPE* Get() { return reinterpret_cast<WM_MEDIA_TYPE*>(m_bytes.data()); }

private:
    std::vector<BYTE> m_bytes;
};

// One audio format of an installed codec.
struct AudioCodecFormatInfo
{
    DWORD dwCodecIndex = 0;
    DWORD dwFormatIndex = 0; // within the codec, under its enumeration settings
    GUID subtype{};
    bool vbr = false;
    DWORD passes = 0;
    DWORD channels = 0;
    DWORD samplesPerSecond = 0;
    DWORD bitsPerSample = 0;
    DWORD bitrate = 0;    // 0 with a variable bitrate
    double quality = 0.0; // -1.0 with a constant bitrate
};

// Reads the formats of all codecs on the first call; the queries below do it themselves.
void EnumerateAudioFormats();

// The first format with this bitrate, or the first of those whose quality is nearest and less than 1 away.
bool FindAudioFormat(REFGUID codec, bool vbr, DWORD passes, DWORD samplesPerSecond, DWORD channels, DWORD bits,
                     DWORD bitrate, AudioCodecFormatInfo& found);
bool FindAudioFormat(REFGUID codec, bool vbr, DWORD passes, DWORD samplesPerSecond, DWORD channels, DWORD bits,
                     double quality, AudioCodecFormatInfo& found);

// The values of all formats that match. GUID_NULL matches every codec; the sets are added to.
void CollectAudioPassCounts(REFGUID codec, std::set<DWORD>& passes);
bool HasAudioFormat(REFGUID codec, DWORD passes, bool vbr);
void CollectAudioChannels(REFGUID codec, DWORD passes, bool vbr, std::set<DWORD>& channels);
void CollectAudioBitsPerSample(REFGUID codec, DWORD passes, bool vbr, DWORD channels, std::set<DWORD>& bits);
void CollectAudioSampleRates(REFGUID codec, DWORD passes, bool vbr, DWORD channels, DWORD bits,
                             std::set<DWORD>& sampleRates);
void CollectAudioBitrates(REFGUID codec, DWORD passes, bool vbr, DWORD channels, DWORD bits, DWORD samplesPerSecond,
                          std::set<DWORD>& bitrates);
void CollectAllAudioFormatValues(std::set<DWORD>& channels, std::set<DWORD>& bits, std::set<DWORD>& sampleRates,
                                 std::set<DWORD>& bitrates);

// What a bitrate mode of a profile means; a null text changes nothing.
void ParseBitrateMode(const wchar_t* mode, bool* pVbr, DWORD* pPasses);

// The values step by step, for a device conformance template and a bitrate mode: how many formats match, and what one
// of them has (0 when there is none at the index). Formats with the same value count each.
int GetAudioSampleRateCount(const wchar_t* conformance, const wchar_t* mode);
DWORD GetAudioSampleRate(const wchar_t* conformance, const wchar_t* mode, int index);
int GetAudioChannelsCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond);
DWORD GetAudioChannels(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, int index);
int GetAudioBitsPerSampleCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels);
DWORD GetAudioBitsPerSample(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                            int index);
int GetAudioBitrateCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                         DWORD bits);
DWORD GetAudioBitrate(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                      DWORD bits, int index);
int GetAudioQualityCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                         DWORD bits);
double GetAudioQuality(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                       DWORD bits, int index);
} // namespace KMTWindowsMedia
