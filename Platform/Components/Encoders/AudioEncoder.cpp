// The encoder for all audio targets. Behind a muxer it gives bare packets, in front of a file a finished one.
#include "Media/Component.h"
#include "Media/FileMuxer.h"
#include "Media/MediaTransform.h"
#include "Media/OwnPosition.h"
#include "Media/ParallelSoundEncoder.h"
#include "Media/SoundTimes.h"

#include <algorithm>
#include <cmath>

extern "C"
{
#include <libavutil/cpu.h>
}

namespace Media
{
namespace
{
struct FormatRow
{
    LONG format;
    AVCodecID codec;       // AV_CODEC_ID_NONE: PCM with the depth of the source
    const char* container; // of a finished file; null: the packets are the file, or a muxer follows
};
// The AAC rows differ in their number alone: each opens the same codec with the same settings. MP3
// Pro likewise gives what MP3 gives.
constexpr FormatRow Formats[] = {
    {KaAudioEnc_LPCM, AV_CODEC_ID_NONE, nullptr},  {KaAudioEnc_AIFF, AV_CODEC_ID_NONE, nullptr},
    {KaAudioEnc_AAC_HE, AV_CODEC_ID_AAC, nullptr}, {KaAudioEnc_AAC_LC, AV_CODEC_ID_AAC, nullptr},
    {KaAudioEnc_AAC_PS, AV_CODEC_ID_AAC, nullptr}, {KaAudioEnc_AAC_Auto, AV_CODEC_ID_AAC, nullptr},
    {KaAudioEnc_AAC_HD, AV_CODEC_ID_AAC, nullptr}, {KaAudioEnc_AC3, AV_CODEC_ID_AC3, nullptr},
    {KaAudioEnc_MP2, AV_CODEC_ID_MP2, nullptr},    {KaAudioEnc_MP3, AV_CODEC_ID_MP3, "mp3"},
    {KaAudioEnc_MP3Pro, AV_CODEC_ID_MP3, "mp3"},   {KaAudioEnc_Vorbis, AV_CODEC_ID_VORBIS, "ogg"},
    {KaAudioEnc_FLAC, AV_CODEC_ID_FLAC, "flac"},
};
const FormatRow* FindFormat(LONG format)
{
    // Null for an unknown number. SetEncodingFormat refuses those, so a stored format has a row
    // and Open can use it unchecked.
    const auto* row = std::ranges::find(Formats, format, &FormatRow::format);
    return row == std::end(Formats) ? nullptr : row;
}
// Some containers hold MP3 only at these rates: the higher ones are offered too, behind the source's.
constexpr int CommonMp3Rates[] = {11025, 22050, 44100};
// Indexed by the level from SetLevel, which is clamped to 0 to 4 to fit.
constexpr int FlacLevels[] = {0, 3, 5, 8, 12};
constexpr double FastestMp3Level = 9, UsualMp3Level = 3; // the encoder's effort, for the qualities 0 and 1

// Whether what leaves a pin ends in something that can seek. In anything else a reader may be waiting for each byte.
bool LeadsToFile(IPin* output)
{
    CComPtr<IPin> peer;
    PIN_INFO info{};
    if (FAILED(output->ConnectedTo(&peer)))
        return false;
    // A peer that takes bytes itself is the end of the way. Moving by 0 from the current place
    // asks whether it can seek without changing anything.
    if (const CComQIPtr<IStream> stream(peer); stream)
        return SUCCEEDED(stream->Seek({0}, STREAM_SEEK_CUR, nullptr));
    if (FAILED(peer->QueryPinInfo(&info)))
        return false;
    CComPtr<IBaseFilter> filter;
    // QueryPinInfo hands over a counted reference to the filter. Attach takes it without counting
    // again, so it is released on leaving.
    filter.Attach(info.pFilter);
    CComPtr<IEnumPins> pins;
    if (FAILED(filter->EnumPins(&pins)))
        return false;
    // The pin is released after each round because Next writes a new pointer into it.
    for (CComPtr<IPin> pin; pins->Next(1, &pin, nullptr) == S_OK; pin.Release())
    {
        PIN_DIRECTION direction{};
        // Follows the first output found, from filter to filter. One without outputs ends the
        // search with false.
        if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == PINDIR_OUTPUT)
            return LeadsToFile(pin);
    }
    return false;
}

// Sound passes from Process through m_times into m_encoder; its packets then go to m_muxer if a
// finished file is wanted here, otherwise straight to the output pin. The setters only store
// values and drop the known output types; the settings reach an encoder in Open, both for the
// trial in GetOutputs and for the real run in OnStart.
class AudioEncoder
    : public With<CMediaTransform, IKaAudioEnc, IKaAudioEnc2, IKaAudioEncMp3, IKaAudioEncVbr, IKaAudioEncFlac>,
      public OwnPosition
{
public:
    AudioEncoder(IUnknown* outer, HRESULT*)
        : With(L"Kavo Audio Encoder", outer, CLSID_KaAudioEnc, {.queue = 64, .needsData = true})
    {
    }

    HRESULT SetEncodingFormat(KaAudioEncFormat format) override
    {
        return FindFormat(format) ? Change([&](Settings& settings) { settings.format = format; }) : E_INVALIDARG;
    }
    HRESULT SetBitrate(LONG bitsPerSecond) override
    {
        // Negative rates count as 0, the same as a rate that was never set.
        return Change([&](Settings& settings) { settings.bitrate = std::max(bitsPerSecond, 0); });
    }
    HRESULT SetBitrateMode(KoEncBitrateMode mode) override
    {
        return Change([&](Settings& settings) { settings.mode = mode; });
    }
    HRESULT SetQuality(FLOAT quality) override
    {
        return Change([&](Settings& settings) { settings.quality = quality; });
    }
    // Each pass is a whole run; the codecs need no statistics of an earlier one.
    HRESULT SetPass(LONG) override { return S_OK; }
    HRESULT SetPassFile(const WCHAR*) override { return S_OK; }
    HRESULT SetPlain(LONG) override { return S_OK; } // MP3 Pro becomes MP3 anyway
    HRESULT SetVbrQuality(FLOAT quality) override
    {
        // Kept apart from SetQuality: for MP3 this one is handed on as the quality, while the
        // other chooses the effort.
        return Change([&](Settings& settings) { settings.mp3Quality = quality; });
    }
    HRESULT GetHeader(BYTE*, ULONG* size) override // it is written with the file
    {
        if (!size)
            return E_POINTER;
        *size = 0;
        return S_OK;
    }
    HRESULT SetLevel(LONG level) override
    {
        return Change([&](Settings& settings) { settings.level = std::clamp(level, 0, 4); });
    }
    std::optional<REFERENCE_TIME> GetOwnPosition() const override
    {
        // Read once, as the value may change on another thread between the test and the sum.
        const REFERENCE_TIME written = m_written;
        return written == NoMediaTime ? std::nullopt : std::optional(SegmentStart() + written);
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        return type.majortype == MEDIATYPE_Audio && type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat() ? S_OK
                                                                                                          : S_FALSE;
    }
    void OnInputDisconnected(int) override
    {
        const CAutoLock lock(&m_settingsLock);
        // The types were made from the source that has just gone.
        m_outputs.clear();
    }
    std::vector<MediaStream> GetOutputs() override
    {
        // Whoever looks for a pin with sound finds it at any time.
        if (!IsInputConnected(0))
            return {{.type = CMediaType(&MEDIATYPE_Audio)}};
        const CAutoLock lock(&m_settingsLock);
        const CMediaType source = InputStream(0).type;
        // Types are kept until a setting or the source changes, because making them means opening
        // an encoder.
        if (m_outputs.empty() || source != m_source)
        {
            ParallelSoundEncoder encoder;
            // A trial run with the real settings: only an opened codec can tell its parameters. If
            // it can't be opened, no output is offered.
            const HRESULT hr = Open(encoder, InputStream(0).parameters->sample_rate);
            if (FAILED(hr))
                return {};
            CStreamParameters parameters;
            Check(avcodec_parameters_from_context(parameters.Get(), &encoder.Codec()));
            m_outputs = {StreamFromParameters(*parameters, encoder.TimeBase())};
            for (const int rate : CommonMp3Rates)
            {
                // A source of 32000 Hz gets 44100 as a second choice, one of 48000 Hz none. The
                // rate is changed in place below, which works because the table rises: each entry
                // is also above the one just offered.
                if (parameters->codec_id != AV_CODEC_ID_MP3 || rate <= parameters->sample_rate)
                    continue;
                parameters->sample_rate = rate;
                m_outputs.push_back(StreamFromParameters(*parameters, {1, rate}));
            }
            // Set only after success, together with the types that belong to it.
            m_source = source;
        }
        return m_outputs;
    }

    HRESULT OnStart() override
    {
        // Held over the whole start, so the encoder and the row looked up below come from the same
        // settings.
        const CAutoLock lock(&m_settingsLock);
        m_isAlone = !JoinsOtherStreams();
        // The rate comes from the output type agreed on, which for MP3 may be higher than the
        // source's. More cores are used only if this is the sole stream and ends in a file, since
        // a waiting reader would feel packets being held back.
        const HRESULT hr = Open(m_encoder, OutputStream().parameters->sample_rate,
                                m_isAlone && LeadsToFile(GetPin(1)) ? av_cpu_count() : 0);
        // Zero makes GetOwnPosition answer from the start on; NoMediaTime makes it give no
        // position.
        m_written = m_encoder.HoldsBack() ? 0 : NoMediaTime;
        const FormatRow* row = FindFormat(m_settings.format);
        // Without a container, or with a peer that takes no bytes, no muxer is made and GiveReady
        // delivers bare packets.
        if (FAILED(hr) || !row->container || !OutputTakesBytes())
            return hr;
        return Guarded([&] {
            CStreamParameters parameters;
            // The encoder has to be open by now: the muxer's stream is described by its codec
            // context.
            Check(avcodec_parameters_from_context(parameters.Get(), &m_encoder.Codec()));
            HRESULT result = m_muxer.Create(row->container, BytesIo(), CanSeekBytes());
            int stream = 0;
            if (SUCCEEDED(result))
                result = m_muxer.AddStream(*parameters, m_encoder.TimeBase(), &stream);
            return result;
        });
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        // With other streams the times must stay, as they keep the sound in step with them.
        if (m_isAlone) // the samples follow each other, whatever their times say
            unit.frame->pts = AV_NOPTS_VALUE;
        m_times.Put(std::move(unit));
        return EncodeTimed();
    }
    HRESULT OnInputEnd(int) override
    {
        // Order matters: first m_times gives up what it still holds, then the encoder gets it, and
        // only then does a null frame tell the encoder that nothing follows. The packets this sets
        // free are still passed on, before Finish closes the file.
        m_times.End();
        if (const HRESULT hr = EncodeTimed(); hr != S_OK)
            return hr;
        const HRESULT hr = m_encoder.Put(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    }
    HRESULT Finish() override { return m_muxer.Finish(); }
    void OnStop() override
    {
        // Everything from the run is reset, so the next OnStart begins anew; the settings stay.
        m_muxer.Close();
        m_encoder.Close();
        m_times = {};
        m_written = NoMediaTime;
    }

private:
    struct Settings
    {
        LONG format = KaAudioEnc_LPCM;
        LONG bitrate = 0;
        KoEncBitrateMode mode = KoEncBitrate_Constant;
        double quality = -1, mp3Quality = -1;
        // Negative means never set, and Open then leaves the encoder's own level in place. The two
        // qualities start out the same way, but are handed on as they are.
        int level = -1;
    };
    template <class Function> HRESULT Change(Function function)
    {
        {
            // The inner block ends the lock before OutputChanged, so it isn't held during that
            // call.
            const CAutoLock lock(&m_settingsLock);
            function(m_settings);
            m_outputs.clear();
        }
        return OutputChanged();
    }
    HRESULT Open(ParallelSoundEncoder& encoder, int sampleRate, int cores = 0)
    {
        // Callers hold m_settingsLock and have a connected input. The depth and layout are the
        // source's; only the rate is given from outside.
        const MediaStream stream = InputStream(0);
        const AVCodecParameters& parameters = *stream.parameters;
        const AVChannelLayout& layout = parameters.ch_layout;
        const FormatRow* row = FindFormat(m_settings.format);
        const int bits = parameters.bits_per_coded_sample;
        SoundEncoderSettings settings;
        // PCM has no codec of its own in the table: it is picked by the depth of the source, with
        // AIFF told apart from plain PCM.
        settings.codec =
            row->codec != AV_CODEC_ID_NONE ? row->codec : GetPcmCodec(bits, row->format == KaAudioEnc_AIFF);
        settings.bitrate = m_settings.bitrate;
        settings.mode = m_settings.mode;
        settings.quality = row->codec == AV_CODEC_ID_MP3 ? m_settings.mp3Quality : m_settings.quality;
        if (row->codec == AV_CODEC_ID_FLAC && m_settings.level >= 0)
            settings.level = FlacLevels[m_settings.level];
        // Between the ends the effort is interpolated: 0.5 gives level 6, and 0.25 gives 7.5,
        // rounded to 8. At 0, 1 or an unset quality the level isn't touched.
        if (row->codec == AV_CODEC_ID_MP3 && m_settings.quality > 0 && m_settings.quality < 1)
            settings.level =
                static_cast<int>(std::lround(std::lerp(FastestMp3Level, UsualMp3Level, m_settings.quality)));
        // The mask is only valid in FFmpeg's native channel order; otherwise 0 is passed and the
        // number of channels has to do.
        return encoder.Open(settings,
                            {static_cast<AVSampleFormat>(parameters.format), sampleRate, layout.nb_channels,
                             layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0},
                            bits, cores);
    }
    HRESULT EncodeTimed()
    {
        HRESULT hr = S_OK;
        // One unit put in may set free several packets or none, so the encoder is emptied after
        // each.
        for (MediaUnit unit; hr == S_OK && m_times.Take(&unit);)
        {
            hr = m_encoder.Put(unit.frame.get(), unit.timeBase);
            if (SUCCEEDED(hr))
                hr = GiveReady();
        }
        return hr;
    }
    HRESULT GiveReady()
    {
        PacketPtr packet;
        HRESULT taken = S_OK;
        while ((taken = m_encoder.Take(&packet)) == S_OK)
        {
            // The first packets of a codec may have times below 0 for its lead-in; they count as
            // 0.
            if (m_encoder.HoldsBack())
                m_written = ToMediaTime(std::max<int64_t>(0, packet->pts), m_encoder.TimeBase());
            // An open muxer context is what tells a finished file from bare packets.
            const HRESULT hr = m_muxer.Context() ? m_muxer.Write(0, std::move(packet), m_encoder.TimeBase())
                                                 : Deliver(std::move(packet), m_encoder.TimeBase());
            // Success codes other than S_OK end the run too: the callers go on only after S_OK.
            if (hr != S_OK)
                return hr;
        }
        // The loop also ends when no packet is ready, which is no error; only real failures are
        // passed on.
        return FAILED(taken) ? taken : S_OK;
    }

    CCritSec m_settingsLock; // guards the settings and the types made from them
    Settings m_settings;
    // Used together with m_source, which tells whether they still fit the input.
    std::vector<MediaStream> m_outputs; // empty: to be made anew
    CMediaType m_source;
    // Set in OnStart and fixed for the run; Process goes by it for every unit.
    bool m_isAlone = false;
    SoundTimes m_times;
    ParallelSoundEncoder m_encoder{[this] { return IsStopping(); }};
    // Atomic because GetOwnPosition reads it without taking a lock.
    std::atomic<REFERENCE_TIME> m_written{NoMediaTime}; // from the segment's start; only where the encoder holds back
    FileMuxer m_muxer;
};

const ClassRegistration registration(ClassEntry{CLSID_KaAudioEnc, CreateComponent<AudioEncoder>,
                                                L"Kavo Audio Encoder"});
} // namespace
} // namespace Media
