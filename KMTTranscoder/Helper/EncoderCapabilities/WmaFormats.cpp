// The formats of the installed Windows Media audio codecs. The runtime lists them once in the life of the process.
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"

#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"
#include "Runtime/KMRuntimeLogger.h"

#include <atlbase.h>

#include <algorithm>
#include <cmath>
#include <optional>

namespace KMTWindowsMedia
{
namespace
{
using FormatInfo = AudioCodecFormatInfo;
using FormatList = std::vector<FormatInfo>;

// With a variable bitrate the average number of bytes can carry the quality in its low byte.
double GetFormatQuality(DWORD bytesPerSecond)
{
    return (bytesPerSecond & ~0xFFu) == 0x7FFFFF00 ? (bytesPerSecond & 0xFF) / 100.0 : 1.0;
}

HRESULT AddFormats(IWMCodecInfo3* pWMCodecInfo, DWORD codec, bool vbr, DWORD passes, FormatList& formats)
{
    DWORD count = 0;
    KM_TRY(pWMCodecInfo->GetCodecFormatCount(WMMEDIATYPE_Audio, codec, &count));
    for (DWORD i = 0; i < count; ++i)
    {
        CComPtr<IWMStreamConfig> pWMStreamConfig;
        StreamMediaType type;
        DWORD bitrate = 0;
        KM_TRY(pWMCodecInfo->GetCodecFormat(WMMEDIATYPE_Audio, codec, i, &pWMStreamConfig));
        KM_TRY(type.Read(pWMStreamConfig));
        if (type->formattype != FORMAT_WaveFormatEx || !type->pbFormat || type->cbFormat < sizeof(WAVEFORMATEX))
            continue;
        if (!vbr)
            KM_TRY(pWMStreamConfig->GetBitrate(&bitrate));
        const WAVEFORMATEX& wave = *reinterpret_cast<const WAVEFORMATEX*>(type->pbFormat);
        if (wave.nChannels <= 2 && passes == 1)
            formats.push_back({codec, i, type->subtype, vbr, passes, wave.nChannels, wave.nSamplesPerSec,
                               wave.wBitsPerSample ? wave.wBitsPerSample : 16u, bitrate - bitrate % 1000,
                               vbr ? GetFormatQuality(wave.nAvgBytesPerSec) : -1.0});
    }
    return S_OK;
}

// The first failure ends the list; what was found stays.
HRESULT ReadFormats(FormatList& formats)
{
    CComPtr<IWMProfileManager> pWMProfileManager;
    CComPtr<IWMCodecInfo3> pWMCodecInfo;
    DWORD codecs = 0;
    KM_TRY(WMCreateProfileManager(&pWMProfileManager));
    KM_TRY(pWMProfileManager.QueryInterface(&pWMCodecInfo));
    KM_TRY(pWMCodecInfo->GetCodecInfoCount(WMMEDIATYPE_Audio, &codecs));
    for (DWORD codec = 0; codec < codecs; ++codec)
    {
        DWORD isVbrSupported = 0, size = sizeof isVbrSupported;
        WMT_ATTR_DATATYPE type = WMT_TYPE_BOOL;
        if (pWMCodecInfo->GetCodecProp(WMMEDIATYPE_Audio, codec, g_wszIsVBRSupported, &type,
                                       reinterpret_cast<BYTE*>(&isVbrSupported), &size) != S_OK)
            isVbrSupported = 0;
        for (const bool vbr : {false, true})
        {
            if (vbr && !isVbrSupported)
                continue;
            SetEnumeration(pWMCodecInfo, WMMEDIATYPE_Audio, codec, g_wszVBREnabled, WMT_TYPE_BOOL, vbr);
            for (const DWORD passes : {1u, 2u})
            {
                const HRESULT hr =
                    SetEnumeration(pWMCodecInfo, WMMEDIATYPE_Audio, codec, g_wszNumPasses, WMT_TYPE_DWORD, passes);
                if (SUCCEEDED(hr) || passes == 1)
                    KM_TRY(AddFormats(pWMCodecInfo, codec, vbr, passes, formats));
            }
        }
    }
    return S_OK;
}

const FormatList& GetFormats()
{
    static const FormatList formats = [] {
        FormatList list;
        ReadFormats(list);
        return list;
    }();
    return formats;
}

// What a format must have; what isn't given doesn't matter.
struct Filter
{
    GUID codec = GUID_NULL;
    std::optional<bool> vbr = {};
    std::optional<DWORD> passes = {}, samplesPerSecond = {}, channels = {}, bits = {};

    bool operator()(const FormatInfo& format) const
    {
        return (codec == GUID_NULL || codec == format.subtype) && (!vbr || vbr == format.vbr) &&
               (!passes || passes == format.passes) && (!channels || channels == format.channels) &&
               (!samplesPerSecond || samplesPerSecond == format.samplesPerSecond) &&
               (!bits || bits == format.bitsPerSample);
    }
};

void Collect(const Filter& filter, DWORD FormatInfo::*field, std::set<DWORD>& values)
{
    for (const FormatInfo& format : GetFormats())
    {
        if (filter(format))
            values.insert(format.*field);
    }
}

// Only what is less than 1 away counts: of whole numbers, the same one.
template <class T> bool FindNearest(const Filter& filter, T FormatInfo::*field, T wanted, FormatInfo& found)
{
    double nearest = 1;
    for (const FormatInfo& format : GetFormats())
    {
        const double distance = std::abs(static_cast<double>(format.*field) - static_cast<double>(wanted));
        if (filter(format) && distance < nearest)
        {
            nearest = distance;
            found = format;
        }
    }
    return nearest < 1;
}

// The formats for a template and a mode that have a value in a field, if it must be at least something.
template <class T> class ValueList
{
public:
    ValueList(const wchar_t* conformance, const wchar_t* mode, Filter filter, T FormatInfo::*field, T atLeast = 0)
    {
        bool vbr = false;
        DWORD passes = 1;
        ParseBitrateMode(mode, &vbr, &passes);
        filter.codec = Dictionary::CKMTDictionary<GUID>::Lookup(conformance);
        filter.vbr = vbr;
        filter.passes = passes;
        for (const FormatInfo& format : GetFormats())
        {
            if (filter(format) && format.*field >= atLeast)
                m_values.push_back(format.*field);
        }
    }
    int Count() const { return static_cast<int>(m_values.size()); }
    T At(int index) const { return index >= 0 && index < Count() ? m_values[static_cast<size_t>(index)] : T{}; }

private:
    std::vector<T> m_values;
};

ValueList<DWORD> ListSampleRates(const wchar_t* conformance, const wchar_t* mode)
{
    return {conformance, mode, {}, &FormatInfo::samplesPerSecond};
}
ValueList<DWORD> ListChannels(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond)
{
    return {conformance, mode, {.samplesPerSecond = samplesPerSecond}, &FormatInfo::channels};
}
ValueList<DWORD> ListBits(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels)
{
    return {
        conformance, mode, {.samplesPerSecond = samplesPerSecond, .channels = channels}, &FormatInfo::bitsPerSample};
}
template <class T>
ValueList<T> ListRates(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                       DWORD bits, T FormatInfo::*field, T atLeast)
{
    return {
        conformance, mode, {.samplesPerSecond = samplesPerSecond, .channels = channels, .bits = bits}, field, atLeast};
}
} // namespace

void EnumerateAudioFormats()
{
    GetFormats();
}

bool FindAudioFormat(REFGUID codec, bool vbr, DWORD passes, DWORD samplesPerSecond, DWORD channels, DWORD bits,
                     DWORD bitrate, AudioCodecFormatInfo& found)
{
    return FindNearest({codec, vbr, passes, samplesPerSecond, channels, bits}, &FormatInfo::bitrate, bitrate, found);
}
bool FindAudioFormat(REFGUID codec, bool vbr, DWORD passes, DWORD samplesPerSecond, DWORD channels, DWORD bits,
                     double quality, AudioCodecFormatInfo& found)
{
    return FindNearest({codec, vbr, passes, samplesPerSecond, channels, bits}, &FormatInfo::quality, quality, found);
}

// --------------------------------------------------------------------------------------------------- sets of values
void CollectAudioPassCounts(REFGUID codec, std::set<DWORD>& passes)
{
    Collect({.codec = codec}, &FormatInfo::passes, passes);
}
bool HasAudioFormat(REFGUID codec, DWORD passes, bool vbr)
{
    return std::ranges::any_of(GetFormats(), Filter{.codec = codec, .vbr = vbr, .passes = passes});
}
void CollectAudioChannels(REFGUID codec, DWORD passes, bool vbr, std::set<DWORD>& channels)
{
    Collect({.codec = codec, .vbr = vbr, .passes = passes}, &FormatInfo::channels, channels);
}
void CollectAudioBitsPerSample(REFGUID codec, DWORD passes, bool vbr, DWORD channels, std::set<DWORD>& bits)
{
    Collect({.codec = codec, .vbr = vbr, .passes = passes, .channels = channels}, &FormatInfo::bitsPerSample, bits);
}
void CollectAudioSampleRates(REFGUID codec, DWORD passes, bool vbr, DWORD channels, DWORD bits,
                             std::set<DWORD>& sampleRates)
{
    Collect({.codec = codec, .vbr = vbr, .passes = passes, .channels = channels, .bits = bits},
            &FormatInfo::samplesPerSecond, sampleRates);
}
void CollectAudioBitrates(REFGUID codec, DWORD passes, bool vbr, DWORD channels, DWORD bits, DWORD samplesPerSecond,
                          std::set<DWORD>& bitrates)
{
    std::set<DWORD> found;
    Collect({codec, vbr, passes, samplesPerSecond, channels, bits}, &FormatInfo::bitrate, found);
    found.erase(0);
    bitrates.merge(found);
}
void CollectAllAudioFormatValues(std::set<DWORD>& channels, std::set<DWORD>& bits, std::set<DWORD>& sampleRates,
                                 std::set<DWORD>& bitrates)
{
    for (const FormatInfo& format : GetFormats())
    {
        channels.insert(format.channels);
        bits.insert(format.bitsPerSample);
        sampleRates.insert(format.samplesPerSecond);
        if (format.bitrate)
            bitrates.insert(format.bitrate);
    }
}

// --------------------------------------------------------------------------------------------------- values by index
void ParseBitrateMode(const wchar_t* mode, bool* pVbr, DWORD* pPasses)
{
    constexpr struct
    {
        std::wstring_view name;
        bool vbr;
        DWORD passes;
    } modes[] = {
        {KMTBitrateMode::Variable, true, 1},       {L"qb", true, 1},
        {KMTBitrateMode::Constant, false, 1},      {L"cbr", false, 1},
        {KMTBitrateMode::Constant2Pass, false, 2}, {L"cbr_2pass", false, 2},
    };
    if (!mode)
        return;
    *pVbr = true;
    *pPasses = 2;
    for (const auto& row : modes)
    {
        if (row.name == mode)
        {
            *pVbr = row.vbr;
            *pPasses = row.passes;
        }
    }
}

int GetAudioSampleRateCount(const wchar_t* conformance, const wchar_t* mode)
{
    return ListSampleRates(conformance, mode).Count();
}
DWORD GetAudioSampleRate(const wchar_t* conformance, const wchar_t* mode, int index)
{
    return ListSampleRates(conformance, mode).At(index);
}
int GetAudioChannelsCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond)
{
    return ListChannels(conformance, mode, samplesPerSecond).Count();
}
DWORD GetAudioChannels(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, int index)
{
    return ListChannels(conformance, mode, samplesPerSecond).At(index);
}
int GetAudioBitsPerSampleCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels)
{
    return ListBits(conformance, mode, samplesPerSecond, channels).Count();
}
DWORD GetAudioBitsPerSample(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                            int index)
{
    return ListBits(conformance, mode, samplesPerSecond, channels).At(index);
}
int GetAudioBitrateCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                         DWORD bits)
{
    return ListRates(conformance, mode, samplesPerSecond, channels, bits, &FormatInfo::bitrate, 1u).Count();
}
DWORD GetAudioBitrate(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                      DWORD bits, int index)
{
    return ListRates(conformance, mode, samplesPerSecond, channels, bits, &FormatInfo::bitrate, 1u).At(index);
}
int GetAudioQualityCount(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                         DWORD bits)
{
    return ListRates(conformance, mode, samplesPerSecond, channels, bits, &FormatInfo::quality, 0.0).Count();
}
double GetAudioQuality(const wchar_t* conformance, const wchar_t* mode, DWORD samplesPerSecond, DWORD channels,
                       DWORD bits, int index)
{
    return ListRates(conformance, mode, samplesPerSecond, channels, bits, &FormatInfo::quality, 0.0).At(index);
}
} // namespace KMTWindowsMedia
