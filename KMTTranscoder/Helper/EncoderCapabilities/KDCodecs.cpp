// What an encoder profile offers: its codecs and modes, and its audio formats.
#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"

#include <algorithm>
#include <span>

namespace KDHelper
{
namespace
{
// Stands in for codecs that the tables don't have. As the results are sets, several unknown codecs
// show up as a single entry.
constexpr wchar_t UnknownEncoding[] = L"???";

constexpr struct
{
    const wchar_t* codec;
    const wchar_t* value;
} KDVideoCodecNameTable[] = {
    {L"avc", KMTVideoEncoding::Avc},   {L"mpeg4", KMTVideoEncoding::Mpeg4}, {L"h263", KMTVideoEncoding::H263},
    {L"mjpg", KMTVideoEncoding::Mjpg}, {L"hevc", KMTVideoEncoding::Hevc},
};

// Codec and mode together pick a row: "aac" alone is not enough, as "lc", "he" and "ps" lead to
// different encodings.
constexpr struct
{
    const wchar_t* codec;
    const wchar_t* mode;
    const wchar_t* value;
} KDAudioCodecNameTable[] = {
    {L"ac3", L"", KMTAudioEncoding::Ac3},
    {L"mp3", L"", KMTAudioEncoding::Mp3},
    {L"mp2", L"", KMTAudioEncoding::Mpeg2},
    {L"aac", L"lc", KMTAudioEncoding::AacLowComplexity},
    {L"aac", L"he", KMTAudioEncoding::AacHighEfficiency},
    {L"aac", L"ps", KMTAudioEncoding::AacParametricStereo},
    {L"pcm", L"", KMTAudioEncoding::Pcm},
};

// Turns the encoder's channel code into a number of channels. Codes 2 to 5 give 2, 4, 6 and 8, for
// instance 2 * (4 - 1) = 6 for code 4; any other code, 0 and negative ones included, counts as
// mono.
int GetChannelCount(LONG code)
{
    return code >= 2 && code <= 5 ? 2 * (code - 1) : 1;
}

int GetCount(IKDProfile* pProfile, const char* key, const char* group)
{
    return static_cast<int>(GetParamUInt(pProfile, key, group));
}

// Puts the codec's name into the key, so each codec has its own list of modes.
std::string MakeModeKey(const char* key, const std::wstring& codec)
{
    return MakeParamKey(key, ToParamText(codec.c_str()).c_str());
}

HRESULT GetCodecName(IKDProfile* pProfile, const char* key, int count, int index, BSTR* pName)
{
    if (!pProfile || !pName)
        return E_POINTER;
    if (index < 0 || index >= count)
        return E_INVALIDARG;
    return GetParamStringAt(pProfile, key, index, "codec").CopyTo(pName);
}

// The names "key.0" to "key.count-1"; a missing one is empty.
std::vector<std::wstring> GetNames(IKDProfile* pProfile, const char* key, int count)
{
    std::vector<std::wstring> names;
    for (int i = 0; i < count; ++i)
        names.push_back(GetParamStringAt(pProfile, key, i, "codec").Text());
    return names;
}

// The formats of a profile as the encoder hands them out.
class AudioFormatArray
{
public:
    // A constructor can't return a failure, so it is kept in result. Records is then empty and a
    // loop over it simply doesn't run; whoever needs the error reads result afterwards.
    explicit AudioFormatArray(IKDProfile* pProfile)
    {
        CComPtr<IKDAudioFormats> pFormats;
        result = pProfile->QueryInterface(&pFormats);
        if (SUCCEEDED(result))
            result = pFormats->GetAudioFormats(&m_count, &m_records);
    }
    // The records come from the COM task allocator and belong to this object. CoTaskMemFree
    // accepts null, so an object that never got records needs no special case.
    ~AudioFormatArray() { CoTaskMemFree(m_records); }
    // A copy would free the same records a second time.
    AudioFormatArray(const AudioFormatArray&) = delete;
    AudioFormatArray& operator=(const AudioFormatArray&) = delete;
    std::span<const KDAudioFormatRecord> Records() const { return {m_records, SUCCEEDED(result) ? m_count : 0}; }

    HRESULT result;

private:
    ULONG m_count = 0;
    KDAudioFormatRecord* m_records = nullptr;
};

// An empty wanted text matches every record. strnlen limits the reading to the 256 characters of
// the field, since a name that fills it completely has no terminator.
bool Matches(const std::wstring& wanted, const char (&name)[256])
{
    return wanted.empty() || wanted == WideFromUtf8({name, strnlen(name, sizeof name)});
}

// The smallest and the largest of the values that collect picks from the formats; 0 and 0 when there is none.
template <class Collect>
HRESULT GetAudioRange(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode, int* pMin, int* pMax,
                      Collect&& collect)
{
    // Each output that is there is set to 0 before the pointers are checked, so a caller never
    // reads an old value after E_POINTER.
    if (pMin)
        *pMin = 0;
    if (pMax)
        *pMax = 0;
    if (!pMin || !pMax || !pProfile)
        return E_POINTER;
    std::map<int, KDAudioChannelFormats> formats;
    const HRESULT hr = CollectAudioFormats(pProfile, codec, mode, formats);
    std::set<int> values;
    for (const auto& [channels, format] : formats)
        collect(values, format);
    // The set is sorted, so its ends are the range: 32000, 44100 and 48000 give 32000 and 48000.
    // An empty set has no ends to dereference, and the zeros from above stay.
    if (!values.empty())
    {
        *pMin = *values.begin();
        *pMax = *values.rbegin();
    }
    return hr;
}

// Makes the collector for GetAudioRange that takes one of the value sets from each format. A
// channel count of -1 accepts all formats. Both arguments are captured by value, because the
// collector is used after this function has returned.
auto CollectFrom(std::set<int> KDAudioChannelFormats::*member, int channels)
{
    return [=](std::set<int>& values, const KDAudioChannelFormats& format) {
        if (channels == -1 || channels == format.channels)
            values.insert((format.*member).begin(), (format.*member).end());
    };
}
} // namespace

// ------------------------------------------------------------------------------------------------- counts and names
int GetVideoCodecCount(IKDProfile* pProfile)
{
    return GetCount(pProfile, "codec.video.count", "codec");
}
int GetAudioCodecCount(IKDProfile* pProfile)
{
    return GetCount(pProfile, "codec.audio.count", "codec");
}
int GetAudioStreamCount(IKDProfile* pProfile)
{
    return GetCount(pProfile, "audio.stream.count", "filtergraph");
}
int GetAudioCodecModeCount(IKDProfile* pProfile, const std::wstring& codec)
{
    return GetCount(pProfile, MakeModeKey("codec.audio.mode.count", codec).c_str(), "codec");
}

HRESULT GetVideoCodecName(IKDProfile* pProfile, int index, BSTR* pName)
{
    return GetCodecName(pProfile, "codec.video.name", GetVideoCodecCount(pProfile), index, pName);
}
HRESULT GetAudioCodecName(IKDProfile* pProfile, int index, BSTR* pName)
{
    return GetCodecName(pProfile, "codec.audio.name", GetAudioCodecCount(pProfile), index, pName);
}
HRESULT GetAudioCodecModeName(IKDProfile* pProfile, const std::wstring& codec, int index, BSTR* pName)
{
    CComBSTR name;
    const HRESULT hr = GetCodecName(pProfile, MakeModeKey("codec.audio.mode.name", codec).c_str(),
                                    GetAudioCodecModeCount(pProfile, codec), index, pName ? &name : nullptr);
    // The name goes to the caller, who then owns the string, only if it has text. Otherwise *pName
    // is left untouched even though the result may be a success, so a caller should initialise it.
    if (SUCCEEDED(hr) && name.Length())
        *pName = name.Detach();
    return hr;
}

int GetMaxSubpictureCount(IKDProfile* pProfile)
{
    // Only the first video codec counts: its name selects the constraints group from which the
    // limit is read. Without a name, the key is made with null in its place.
    const CComBSTR codec = GetParamStringAt(pProfile, "codec.video.name", 0, "codec");
    const std::string group = MakeParamKey("constraints", codec ? ToParamText(codec).c_str() : nullptr);
    return GetParamInt(pProfile, "subpicture.max", group.c_str());
}

void GetSupportedBitrateModes(IKDProfile* pProfile, std::set<std::wstring>& modes, int& passes)
{
    if (!pProfile)
        return;
    // The encoder's mode number is the index into this array: 0 Average, 1 Variable, 2 Constant.
    // The order must not change.
    constexpr const wchar_t* names[] = {KMTBitrateMode::Average, KMTBitrateMode::Variable, KMTBitrateMode::Constant};
    passes = 1;
    const int count = GetCount(pProfile, "rate_control.supported_mode.count", "constraints");
    for (int i = 0; i < count; ++i)
    {
        const std::string key = MakeParamKey("rate_control.supported_mode", std::to_string(i).c_str());
        const int mode = GetParamInt(pProfile, key.c_str(), "constraints");
        // Two-pass modes add no name and only raise the number of passes. They are tested before
        // the index is used; numbers outside the array are ignored.
        if (mode == KDRateControl_TwoPassFirst || mode == KDRateControl_TwoPassSecond)
            passes = 2;
        else if (mode >= 0 && mode < static_cast<int>(std::size(names)))
            modes.insert(names[mode]);
    }
}

// --------------------------------------------------------------------------------------------------------- encodings
void VideoCodecToEncoding(const std::wstring& codec, std::wstring& value)
{
    // Without a match the value keeps what the caller put there. GetSupportedVideoEncodings relies
    // on this to keep its unknown mark.
    for (const auto& row : KDVideoCodecNameTable)
    {
        if (codec == row.codec)
            value = row.value;
    }
}
void EncodingToVideoCodec(const std::wstring& value, std::wstring& codec)
{
    for (const auto& row : KDVideoCodecNameTable)
    {
        if (value == row.value)
            codec = row.codec;
    }
}
void AudioCodecToEncoding(const std::wstring& codec, const std::wstring& mode, std::wstring& value)
{
    for (const auto& row : KDAudioCodecNameTable)
    {
        if (codec == row.codec && mode == row.mode)
            value = row.value;
    }
}
void EncodingToAudioCodec(const std::wstring& value, std::wstring& codec, std::wstring& mode)
{
    for (const auto& row : KDAudioCodecNameTable)
    {
        // Codec and mode are set from the same row, so they fit together: AacParametricStereo
        // gives "aac" and "ps". Without a match both stay as they were.
        if (value == row.value)
        {
            codec = row.codec;
            mode = row.mode;
        }
    }
}

void GetSupportedVideoEncodings(IKDProfile* pProfile, std::set<std::wstring>& values)
{
    for (const std::wstring& codec : GetNames(pProfile, "codec.video.name", GetVideoCodecCount(pProfile)))
    {
        std::wstring value = UnknownEncoding;
        VideoCodecToEncoding(codec, value);
        values.insert(value);
    }
}
void GetSupportedAudioEncodings(IKDProfile* pProfile, std::set<std::wstring>& values)
{
    for (const std::wstring& codec : GetNames(pProfile, "codec.audio.name", GetAudioCodecCount(pProfile)))
    {
        const std::string modeKey = MakeModeKey("codec.audio.mode.name", codec);
        std::vector<std::wstring> modes = GetNames(pProfile, modeKey.c_str(), GetAudioCodecModeCount(pProfile, codec));
        // A codec without modes still needs one round of the loop below, or it would be missing
        // from the result.
        if (modes.empty())
            modes.emplace_back();
        for (const std::wstring& mode : modes)
        {
            std::wstring value = UnknownEncoding;
            AudioCodecToEncoding(codec, mode, value);
            values.insert(value);
        }
    }
}
void GetAllVideoEncodings(std::set<std::wstring>& values)
{
    for (const auto& row : KDVideoCodecNameTable)
        values.insert(row.value);
}
void GetAllAudioEncodings(std::set<std::wstring>& values)
{
    for (const auto& row : KDAudioCodecNameTable)
        values.insert(row.value);
}

// ----------------------------------------------------------------------------------------------------- audio formats
HRESULT CollectAudioFormats(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode,
                            std::map<int, KDAudioChannelFormats>& formats)
{
    // Bit n of a record's mask stands for the n-th rate. A mask of 0x180 has bits 7 and 8 set and
    // means 44100 and 48000, so entries must keep their places.
    constexpr int sampleRates[] = {8000,  11025, 12000, 16000, 22050, 24000,
                                   32000, 44100, 48000, 64000, 88200, 96000}; // by bit
    if (!pProfile)
        return E_POINTER;
    const AudioFormatArray array(pProfile);
    for (const KDAudioFormatRecord& record : array.Records())
    {
        if (!Matches(codec, record.codec) || !Matches(mode, record.mode))
            continue;
        const int channels = GetChannelCount(record.channels);
        // Records with the same number of channels share one entry and their values are united. A
        // bitrate and a sample rate from the same entry therefore need not occur together in one
        // record.
        KDAudioChannelFormats& format = formats[channels];
        format.channels = channels;
        // 0 marks a value that is not chosen yet; the loop at the end looks for it.
        format.bitrate = format.sampleRate = 0;
        // A zero bitrate is left out, as it would otherwise become the smallest value on offer.
        if (record.bitrate)
            format.bitrates.insert(record.bitrate);
        for (size_t bit = 0; bit < std::size(sampleRates); ++bit)
        {
            if (record.sampleRates >> bit & 1)
                format.sampleRates.insert(sampleRates[bit]);
        }
    }
    // Without a codec there is no encoder group to read the current settings from, so the entries
    // go back with their sets filled and both chosen values at 0.
    if (codec.empty())
        return array.result;

    // What is set now counts for its channel count, the smallest values for the others.
    const ParamGroup encoder(pProfile, "audio.encoder.name", codec.c_str());
    const int channels = GetChannelCount(GetParamInt(pProfile, "soundproc.channels", encoder));
    // Creates the entry if no record has this number of channels. The current count is thus part
    // of the result, and of the channel range, even when its sets are empty.
    KDAudioChannelFormats& current = formats[channels];
    current.channels = channels;
    current.sampleRate = static_cast<int>(GetParamUInt(pProfile, "soundproc.samplingrate", encoder));
    current.bitrate = static_cast<int>(GetParamUInt(pProfile, "audio.bitrate", encoder));
    // Entries still at 0 get the smallest value of their set: with 128000 and 192000 on offer and
    // nothing set, that is 128000. An entry with an empty set stays at 0.
    for (auto& [count, format] : formats)
    {
        if (!format.bitrate && !format.bitrates.empty())
            format.bitrate = *format.bitrates.begin();
        if (!format.sampleRate && !format.sampleRates.empty())
            format.sampleRate = *format.sampleRates.begin();
    }
    return array.result;
}

HRESULT GetAudioChannelsRange(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode, int* pMin,
                              int* pMax)
{
    return GetAudioRange(
        pProfile, codec, mode, pMin, pMax,
        [](std::set<int>& values, const KDAudioChannelFormats& format) { values.insert(format.channels); });
}
// A channel count that no format has gives 0 and 0 along with the result of the collecting, so a
// success doesn't mean that a range was found.
HRESULT GetAudioSampleRateRange(IKDProfile* pProfile, const std::wstring& codec, const std::wstring& mode, int channels,
                                int* pMin, int* pMax)
{
    return GetAudioRange(pProfile, codec, mode, pMin, pMax, CollectFrom(&KDAudioChannelFormats::sampleRates, channels));
}
HRESULT GetAudioBitrateRange(IKDProfile* pProfile, int, const std::wstring& codec, const std::wstring& mode,
                             int channels, int* pMin, int* pMax)
{
    return GetAudioRange(pProfile, codec, mode, pMin, pMax, CollectFrom(&KDAudioChannelFormats::bitrates, channels));
}

// Unites the values of all profiles, which loses the link between them: a bitrate and a channel
// count from these sets may belong to different profiles.
void KDProfiles::GetAllAudioFormatValues(std::set<int>& channels, std::set<int>& bitrates, std::set<int>& sampleRates)
{
    const int count = GetCount();
    for (int i = 0; i < count; ++i)
    {
        std::map<int, KDAudioChannelFormats> formats;
        // The result is not needed here: a null profile leaves formats empty, so the loop adds
        // nothing and the next profile follows.
        CollectAudioFormats(GetProfile(i), L"", L"", formats);
        for (const auto& [number, format] : formats)
        {
            channels.insert(number);
            bitrates.insert(format.bitrates.begin(), format.bitrates.end());
            sampleRates.insert(format.sampleRates.begin(), format.sampleRates.end());
        }
    }
}
} // namespace KDHelper
