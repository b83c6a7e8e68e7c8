// The encoder parts of realtime sound: AAC, MP3, plain samples and Wave.
#include "KMTTranscoder/GraphBuilders/Encode/RealtimeEncoding.h"
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

using namespace DirectShowHelper;
using namespace GraphBuilders;

namespace
{
// 0: not given.
struct SoundValues
{
    // The order of the members counts: PcmValues and the MP3 MakeValid fill them by position, as
    // bitrate, sample rate, channels.
    LONG bitrate = 0, sampleRate = 0, channels = 0;
};

// Stops at the first getter that fails, with the values read so far left in place. A null profile
// is answered with E_POINTER, so callers can pass the result of an interface query without looking
// at it first.
HRESULT ReadValues(IKMTranscoderProfileRealTime* pProfile, SoundValues& values)
{
    if (!pProfile)
        return E_POINTER;
    KM_TRY(pProfile->GetAudioBitrate(&values.bitrate));
    KM_TRY(pProfile->GetAudioSampleRate(&values.sampleRate));
    return pProfile->GetChannels(&values.channels);
}

// A 0 passes because MakeValid puts a value in its place later. Against a valid 44100, both 0 and
// 44100 pass, while 22050 does not.
bool IsValidOrOpen(LONG value, LONG valid)
{
    return value == 0 || value == valid;
}

// What a chain is built from; the values are valid.
struct Request
{
    // The pointers are borrowed. CreateEncoderGraph holds the profile for as long as BuildChain
    // runs, so a chain must not keep them beyond that call.
    IKMRTTObjectInfo* pObjectInfo;
    IKMTranscoderProfileRealTime* pProfile;
    SoundValues values;
    IGraphBuilder* pGraph;
    IPin* pAudioPin;
};

// Takes sources of sound only, and ends the chain of the first audio pin in the custom file writer.
class CKMTEncoderGraphFactoryAudioRealtime : public IKMTEncoderGraphFactoryRealtime
{
public:
    bool CanCreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               IKMTranscoderProfile* pProfile) override
    {
        SoundValues values;
        // The order of the conditions matters. The name must have matched before MakeValid and
        // Accepts run, since the AAC versions dereference the row found by that name, and
        // ReadValues must have filled the values they compare.
        return CanValidateProfile(pOptions, pObjectInfo, pProfile) &&
               SUCCEEDED(ReadValues(CComQIPtr<IKMTranscoderProfileRealTime>(pProfile), values)) &&
               Accepts(pProfile, values, MakeValid(pProfile, values));
    }
    // Looks at the name and the source only, not at the values. A profile with a bitrate out of
    // range passes here and is corrected by ValidateProfile, while CanCreateEncoderGraph may
    // refuse it.
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        return IsMyName(pProfile) && GetSourceMediaType(pObjectInfo).IsAudio();
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override;
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;

protected:
    // Must be true for a profile before it is given to MakeValid, Accepts or BuildChain.
    virtual bool IsMyName(IKMTranscoderProfile* pProfile) const = 0;
    // Works on its own copy of the values. ValidateProfile is what writes the result into the
    // profile.
    virtual SoundValues MakeValid(IKMTranscoderProfile* pProfile, SoundValues values) const = 0;
    // Can a session begin with the values as they are given?
    virtual bool Accepts(IKMTranscoderProfile* pProfile, const SoundValues& given, const SoundValues& valid) const = 0;
    // With true, CreateEncoderGraph corrects a clone. With false, the corrections are written into
    // the profile that the task holds.
    virtual bool ClonesProfile() const { return false; }
    // On success ppOutPin must hold an output pin that is still unconnected, because
    // CreateEncoderGraph connects it to the file writer.
    virtual HRESULT BuildChain(const Request& request, IPin** ppOutPin) const = 0;
};

// Reads the three values, corrects them together and writes them back. The setters run one after
// the other, so if a later one fails, the profile keeps what the earlier ones wrote.
HRESULT CKMTEncoderGraphFactoryAudioRealtime::ValidateProfile(IKMTranscoderOptions* pOptions,
                                                              IKMRTTObjectInfo* pObjectInfo,
                                                              IKMTranscoderProfile* pProfile)
{
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    if (!CanValidateProfile(pOptions, pObjectInfo, pProfile))
        return E_FAIL;
    const CComQIPtr<IKMTranscoderProfileRealTime> pRealtime(pProfile);
    SoundValues values;
    KM_TRY(ReadValues(pRealtime, values));
    values = MakeValid(pProfile, values);
    KM_TRY(pRealtime->SetAudioBitrate(values.bitrate));
    KM_TRY(pRealtime->SetAudioSampleRate(values.sampleRate));
    return pRealtime->SetChannels(values.channels);
}

// Validates the profile, reads the corrected values back from it, lets the derived class build its
// chain from the audio pin, and appends the writer. The writer is handed out as the sink.
HRESULT CKMTEncoderGraphFactoryAudioRealtime::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                                 IBaseFilter** ppSinkFilter)
{
    // For a polymorphic object typeid gives the derived class, which tells apart the factories
    // that share this method.
    KM_TRACE_SCOPE(KMRuntimeLogger::Location::current().Of(typeid(*this)));
    IGraphBuilder* const pGraph = task.pGraph;
    CComPtr<IKMTranscoderProfile> pProfile = task.profileWrapper.GetOldProfile();
    if (!task.pObjectInfo || !pGraph || !pProfile)
        return E_POINTER;
    // Needed for the call of front() below, which is undefined on an empty container.
    if (pins.audio.empty())
        return E_INVALIDARG;
    if (ClonesProfile())
    {
        CComPtr<IKMTranscoderProfile> pClone;
        KM_TRY(pProfile->CloneProfile(&pClone));
        // Only the local pointer changes. The wrapper in the task goes on holding the original
        // profile.
        pProfile = pClone;
    }
    KM_TRY(ValidateProfile(task.pOptions, task.pObjectInfo, pProfile));
    const CComQIPtr<IKMTranscoderProfileRealTime> pRealtime(pProfile);
    SoundValues values;
    // Read after validation, so the chain gets values without gaps: an AAC bitrate of 0, for
    // example, has become the default of its row by now.
    KM_TRY(ReadValues(pRealtime, values));

    CComPtr<IPin> pOutPin;
    CComPtr<IBaseFilter> pWriter;
    KM_TRY(BuildChain({task.pObjectInfo, pRealtime, values, pGraph, pins.audio.front()}, &pOutPin));
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateCustomFileWriterFilter, L"Custom File Writer",
                           &pWriter));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pOutPin, pWriter, MEDIATYPE_NULL));
    // CopyTo adds a reference for the caller, so the sink outlives the local pointer.
    return pWriter.CopyTo(ppSinkFilter);
}

// ----------------------------------------------------------------------------------------------------------------- AAC
struct AacRow
{
    // The row decides everything that differs between the AAC profiles. The kind goes to the chain
    // builder as it is, and isTransportStream selects the builder, loosens Accepts and turns on
    // the TTS mode.
    const wchar_t* wszProfileName;
    LONG minimum, maximum, defaultBitrate;
    LONG kind;
    bool isTransportStream;
};
// Each default lies between the minimum and maximum of its row, so clamping leaves it as it is.
// Keep that when adding a row, as std::clamp also needs a minimum that is not above the maximum.
constexpr AacRow AacBitrateWindows[] = {
    {KMT_PROFILENAME_LCAAC_REALTIME, 64000, 256000, 128000, 0, false},
    {KMT_PROFILENAME_HEAAC_REALTIME, 48000, 192000, 96000, 1, false},
    {KMT_PROFILENAME_HEAACV2_REALTIME, 32000, 128000, 64000, 2, false},
    {KMT_PROFILENAME_LCAAC_TTS_REALTIME, 64000, 256000, 128000, 0, true},
};

// Null if no row has the profile's name, which IsMyName turns into false. The pointer leads into
// the constant table and stays valid.
const AacRow* FindAacRow(IKMTranscoderProfile* pProfile)
{
    const auto found = std::ranges::find_if(
        AacBitrateWindows, [&](const AacRow& row) { return HasRealtimeName(pProfile, {row.wszProfileName}); });
    return found == std::end(AacBitrateWindows) ? nullptr : found;
}

class CKMTEncoderGraphFactoryAacRealtime : public CKMTEncoderGraphFactoryAudioRealtime
{
    bool IsMyName(IKMTranscoderProfile* pProfile) const override { return FindAacRow(pProfile); }
    SoundValues MakeValid(IKMTranscoderProfile* pProfile, SoundValues values) const override
    {
        const AacRow& row = *FindAacRow(pProfile);
        // With the row 48000, 192000, 96000: 0 becomes 96000, 32000 becomes 48000, 320000 becomes
        // 192000 and 100000 stays. Sample rate and channels pass through unchanged.
        values.bitrate = std::clamp(values.bitrate ? values.bitrate : row.defaultBitrate, row.minimum, row.maximum);
        return values;
    }
    bool Accepts(IKMTranscoderProfile* pProfile, const SoundValues& given, const SoundValues& valid) const override
    {
        // Outside the transport stream the bitrate must already be in range. A 0 is refused too,
        // since it differs from the default put in its place. The transport stream row takes any
        // bitrate here and leaves the correction to ValidateProfile.
        return given.bitrate == valid.bitrate || FindAacRow(pProfile)->isTransportStream;
    }
    HRESULT BuildChain(const Request& request, IPin** ppOutPin) const override
    {
        const AacRow& row = *FindAacRow(request.pProfile);
        // Constant bitrate is the fallback if the getter leaves the variable alone, as its result
        // is not checked. The builder gets 0 for constant and 2 otherwise.
        VARIANT_BOOL isConstant = VARIANT_TRUE;
        request.pProfile->GetUseConstantBitrate(&isConstant);
        const auto build = row.isTransportStream ? BuildEncoderGraphAacTs : BuildEncoderGraphAdts;
        KM_TRY(
            build(request.pGraph, request.pAudioPin, ppOutPin, request.values.bitrate, row.kind, isConstant ? 0 : 2));
        // In the transport stream chain the filter that owns the out pin is the muxer. If it can't
        // be reached, the mode is left unset and the chain still counts as built.
        if (CComPtr<IBaseFilter> pMuxer; row.isTransportStream && SUCCEEDED(GetFilter(*ppOutPin, &pMuxer)))
            ApplyTtsMode(pMuxer, request.pProfile);
        return S_OK;
    }
};

// ----------------------------------------------------------------------------------------------------------------- MP3
LONG GetValidMp3Bitrate(LONG bitrate)
{
    // The list must stay in descending order, because the first step that is not above the wanted
    // bitrate is taken. So 200000 gives 192000, and 400000 gives 320000.
    for (const LONG kilobits : {320, 256, 224, 192, 160, 128, 112, 96, 80, 64, 56, 48})
    {
        if (kilobits * 1000 <= bitrate)
            return kilobits * 1000;
    }
    // Reached by everything below 48000, so this is the lowest step.
    return 32000;
}

// Picks one of three rates by the borders 36000 and 46000: 22050 gives 32000, 37000 gives 44100
// and 46000 gives 48000. Only an exact 0 means not given.
LONG GetValidMp3SampleRate(LONG rate)
{
    return rate == 0 ? 44100 : rate < 36000 ? 32000 : rate < 46000 ? 44100 : 48000;
}

class CKMTEncoderGraphFactoryMp3Realtime : public CKMTEncoderGraphFactoryAudioRealtime
{
    bool IsMyName(IKMTranscoderProfile* pProfile) const override
    {
        return HasRealtimeName(pProfile, {KMT_PROFILENAME_MP3_REALTIME});
    }
    SoundValues MakeValid(IKMTranscoderProfile*, SoundValues values) const override
    {
        // The 0 is replaced before rounding, or it would fall through to 32000. The channels
        // become 2 whatever the profile asked for.
        return {GetValidMp3Bitrate(values.bitrate ? values.bitrate : 192000), GetValidMp3SampleRate(values.sampleRate),
                2};
    }
    bool Accepts(IKMTranscoderProfile*, const SoundValues& given, const SoundValues& valid) const override
    {
        // The bitrate has to be one of the steps exactly: 190000 would become 160000 and is
        // refused, and so is 0, which would become 192000. Channels are not compared, so a mono
        // profile passes and is made stereo later.
        return given.bitrate == valid.bitrate && IsValidOrOpen(given.sampleRate, valid.sampleRate);
    }
    HRESULT BuildChain(const Request& request, IPin** ppOutPin) const override
    {
        // Stays 1.0 if the getter writes nothing, as its result is not checked.
        double quality = 1.0;
        request.pProfile->GetQuality(&quality);
        return BuildEncoderGraphMp3(request.pGraph, request.pAudioPin, ppOutPin, request.values.bitrate, quality,
                                    false);
    }
};

// ----------------------------------------------------------------------------------------------------------------- PCM
constexpr LONG PcmBits = 16;

class CKMTEncoderGraphFactoryPcmRealtime : public CKMTEncoderGraphFactoryAudioRealtime
{
protected:
    static SoundValues PcmValues(LONG sampleRate, LONG channels)
    {
        // The bitrate follows from the other two and replaces the given one: 2 channels at 44100
        // with 16 bits make 1411200.
        return {channels * sampleRate * PcmBits, sampleRate, channels};
    }
    bool Accepts(IKMTranscoderProfile*, const SoundValues& given, const SoundValues& valid) const override
    {
        // The bitrate is left out, because PcmValues calculates it anew and a differing one does
        // no harm.
        return IsValidOrOpen(given.sampleRate, valid.sampleRate) && IsValidOrOpen(given.channels, valid.channels);
    }
};

class CKMTEncoderGraphFactoryLpcmRealtime : public CKMTEncoderGraphFactoryPcmRealtime
{
    bool IsMyName(IKMTranscoderProfile* pProfile) const override
    {
        return HasRealtimeName(pProfile, {KMT_PROFILENAME_LPCM_REALTIME});
    }
    SoundValues MakeValid(IKMTranscoderProfile*, SoundValues values) const override
    {
        // Only 48000 and mono are kept as given. A profile with 32000 and 6 channels becomes 44100
        // and 2, so Accepts refuses it, while one with zeros passes.
        return PcmValues(values.sampleRate == 48000 ? 48000 : 44100, values.channels == 1 ? 1 : 2);
    }
    HRESULT BuildChain(const Request& request, IPin** ppOutPin) const override
    {
        // The extensible structure begins with a plain WAVEFORMATEX, which is why the address of
        // its Format member is enough for SetOutputFormat.
        WAVEFORMATEXTENSIBLE format = MakePcmFormat(request.values.channels, request.values.sampleRate, PcmBits);
        CComPtr<IBaseFilter> pProcessor;
        CComPtr<IKaSoundProcOutput> pOutput;
        CComPtr<IKaSoundProcRealtime> pRealtime;
        KM_TRY(AddFilterByCLSID(request.pGraph, CLSID_KaSoundProc, L"Kavo Sound Processor", &pProcessor));
        KM_TRY(
            ConnectPinToFirstUnconnectedPinByMajorType(request.pGraph, request.pAudioPin, pProcessor, MEDIATYPE_NULL));
        KM_TRY(pProcessor.QueryInterface(&pOutput));
        // The output is set up while its pin is still free, so the format is settled before the
        // base class connects the writer.
        KM_TRY(pOutput->SetOutputFormat(&format.Format));
        KM_TRY(pOutput->EnableConversion(TRUE));
        KM_TRY(pProcessor.QueryInterface(&pRealtime));
        KM_TRY(pRealtime->SetRealtime(1));
        return FindFirstUnconnectedPinByMajorType(pProcessor, PINDIR_OUTPUT, MEDIATYPE_Audio, ppOutPin);
    }
};

// A graph tells its duration once it has a renderer.
HRESULT MeasureDuration(IGraphBuilder* pGraph, IPin* pAudioPin, LONGLONG& duration)
{
    CComPtr<IBaseFilter> pRenderer;
    CComPtr<IMediaSeeking> pSeeking;
    // The renderer is there for the measurement only and leaves the graph again below.
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_NullRenderer, L"Null Renderer", &pRenderer));
    KM_TRY(ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pAudioPin, pRenderer, MEDIATYPE_NULL));
    KM_TRY(pGraph->QueryInterface(&pSeeking));
    KM_TRY(pSeeking->GetDuration(&duration));
    // Sets the audio pin free again, since the real chain is connected to the same pin afterwards.
    KM_TRY(DisconnectAllPins(pGraph, pRenderer));
    return pGraph->RemoveFilter(pRenderer);
}

class CKMTEncoderGraphFactoryWaveRealtime : public CKMTEncoderGraphFactoryPcmRealtime
{
    bool IsMyName(IKMTranscoderProfile* pProfile) const override
    {
        return HasRealtimeName(pProfile, {KMT_PROFILENAME_PCMWAVE_REALTIME});
    }
    SoundValues MakeValid(IKMTranscoderProfile*, SoundValues values) const override
    {
        // 0 becomes 44100, 6000 becomes 8000, 96000 becomes 48000 and 22050 stays. The result has
        // 2 channels in every case, so Accepts refuses a profile that asks for mono.
        return PcmValues(values.sampleRate ? std::clamp<LONG>(values.sampleRate, 8000, 48000) : 44100, 2);
    }
    bool ClonesProfile() const override { return true; }
    // A stream has no way back to its header, so the packager is told the length before.
    HRESULT BuildChain(const Request& request, IPin** ppOutPin) const override
    {
        LONGLONG duration = 0;
        // A stated length saves the measurement. Seconds are turned into units of 100 nanoseconds,
        // the default unit of IMediaSeeking, so 2.5 seconds become 25000000.
        if (const auto stated = GetStatedDuration(request.pObjectInfo))
            duration = static_cast<LONGLONG>(stated->seconds * 10000000.0);
        else
            KM_TRY(MeasureDuration(request.pGraph, request.pAudioPin, duration));
        CComPtr<IKaWavePackagerDuration> pPackager;
        KM_TRY(BuildEncoderGraphWave(request.pGraph, request.pAudioPin, ppOutPin));
        // The graph can only be asked for the packager after BuildEncoderGraphWave has put it
        // there.
        KM_TRY(QueryGraphInterface(request.pGraph, &pPackager));
        return pPackager->SetDuration(duration);
    }
};
} // namespace

// The classes are in an unnamed namespace, so other code gets them only through these functions
// and the interface. The caller owns the factory.
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryAacRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryAacRealtime>();
}
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryMp3Realtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryMp3Realtime>();
}
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryLpcmRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryLpcmRealtime>();
}
std::unique_ptr<IKMTEncoderGraphFactoryRealtime> GraphBuilders::CreateEncoderGraphFactoryWaveRealtime()
{
    return std::make_unique<CKMTEncoderGraphFactoryWaveRealtime>();
}
