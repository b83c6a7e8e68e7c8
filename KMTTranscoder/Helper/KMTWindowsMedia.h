// What the installed Windows Media codecs offer.
#pragma once

#include <windows.h>

#include <set>
#include <string>

namespace KMTWindowsMedia
{
// Asked once in the life of the process.
bool IsWindowsMediaAvailable();
bool IsVC1AdvancedProfileAvailable();

// Adds the Encoding values of the installed video codecs.
void GetInstalledVideoCodecs(std::set<std::wstring>& names);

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
} // namespace KMTWindowsMedia
