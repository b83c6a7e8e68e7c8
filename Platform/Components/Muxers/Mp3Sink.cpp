// The MP3 encoder that writes its file itself.
#include "Media/Component.h"
#include "Media/FileMuxer.h"
#include "Media/FileTarget.h"
#include "Media/MediaSink.h"
#include "Media/SoundEncoder.h"

#include <algorithm>

namespace Media
{
namespace
{
// Sound goes from Process into the encoder, from there through WriteReady into the muxer, and from
// the muxer into the target, which is a file or a stream.
class Mp3Sink : public With<CMediaSink, IFileSinkFilter, ICustomFileWriterSink, IKaMP3HDEnc>
{
public:
    Mp3Sink(IUnknown* outer, HRESULT*)
        : With(L"Kavo Audio Encoder", outer, CLSID_KaMP3HDEnc, {.queue = 64, .needsData = true})
    {
    }

    HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE*) override { return m_target.SetFileName(name); }
    HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) override { return m_target.GetCurFile(path, type); }
    HRESULT SetSinkStream(IStream* stream) override { return m_target.SetStream(stream); }

    HRESULT SetBitrateMode(LONG mode) override
    {
        // The index is the caller's number: 0 is constant, 1 variable, 2 average. The check below
        // keeps it inside the array.
        constexpr KoEncBitrateMode Modes[] = {KoEncBitrate_Constant, KoEncBitrate_Variable, KoEncBitrate_Average};
        if (mode < 0 || mode > 2)
            return E_INVALIDARG;
        m_settings.mode = Modes[mode];
        return S_OK;
    }
    HRESULT SetBitrate(LONG bitsPerSecond) override
    {
        m_settings.bitrate = std::max(bitsPerSecond, 0);
        return S_OK;
    }
    HRESULT SetQualityLevel(LONG level) override
    {
        if (level < 1 || level > 4)
            return E_INVALIDARG;
        // Turns the scale round: level 1 gives 1.0, level 2 gives 0.75 and level 4 gives 0.25.
        m_settings.quality = (5 - level) * 0.25;
        return S_OK;
    }
    HRESULT SetDuration(LONG, LONG, LONGLONG, LONG) override { return S_OK; } // the header is corrected at the end

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        return type.majortype == MEDIATYPE_Audio && type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat() ? S_OK
                                                                                                          : S_FALSE;
    }
    // The order is fixed by what each step needs: the muxer writes to the Io of the started
    // target, and its stream takes its parameters from the opened encoder.
    HRESULT OnStart() override
    {
        return Guarded([&] {
            HRESULT hr = m_target.Start();
            const MediaStream stream = InputStream(0);
            SoundFormat source;
            source.sampleRate = stream.parameters->sample_rate;
            source.channels = stream.parameters->ch_layout.nb_channels;
            m_settings.codec = AV_CODEC_ID_MP3;
            if (SUCCEEDED(hr))
                hr = m_encoder.Open(m_settings, source);
            if (SUCCEEDED(hr))
                hr = m_muxer.Create("mp3", m_target.Io(), m_target.CanSeek());
            if (FAILED(hr))
                return hr;
            CStreamParameters parameters;
            Check(avcodec_parameters_from_context(parameters.Get(), &m_encoder.Codec()));
            int added = 0;
            return m_muxer.AddStream(*parameters, m_encoder.TimeBase(), &added);
        });
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        unit.frame->pts = AV_NOPTS_VALUE; // the samples follow each other, whatever their times say
        const HRESULT hr = m_encoder.Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? WriteReady() : hr;
    }
    HRESULT OnInputEnd(int) override
    {
        // A null frame marks the end, upon which the encoder gives out what it still holds.
        const HRESULT hr = m_encoder.Put(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? WriteReady() : hr;
    }
    HRESULT Finish() override
    {
        // The muxer comes first, as its last bytes still go through the target. If both fail, the
        // target's error is the one returned.
        const HRESULT hr = m_muxer.Finish();
        const HRESULT written = m_target.Finish();
        return FAILED(written) ? written : hr;
    }
    // Broken off: what is there gets its end, so that it plays as far as it goes.
    void OnStop() override
    {
        // After a regular Finish the muxer has no context left, so this call does nothing then.
        m_muxer.Finish();
        m_target.Finish();
        m_encoder.Close();
    }

private:
    // One frame may yield no packet or several, so it takes packets until the encoder has none
    // ready. Having none is no error, and the result is S_OK.
    HRESULT WriteReady()
    {
        PacketPtr packet;
        HRESULT hr = S_OK;
        while (SUCCEEDED(hr) && m_encoder.Take(&packet) == S_OK)
            hr = m_muxer.Write(0, std::move(packet), m_encoder.TimeBase());
        if (FAILED(hr))
        {
            // Closed without a trailer, as the file can't be continued; the Finish in OnStop then
            // finds nothing to write.
            m_muxer.Close();
            const HRESULT written = m_target.Finish(); // tells more than the muxer
            return FAILED(written) ? written : hr;
        }
        return S_OK;
    }

    // Declared before the muxer and so destroyed after it, which keeps the Io alive for as long as
    // the muxer refers to it.
    FileTarget m_target;
    SoundEncoderSettings m_settings;
    SoundEncoder m_encoder;
    FileMuxer m_muxer;
};

// Its constructor runs when the module is loaded, which is how the class gets registered without a
// call from elsewhere.
const ClassRegistration registration(ClassEntry{CLSID_KaMP3HDEnc, CreateComponent<Mp3Sink>, L"Kavo MP3 HD Encoder"});
} // namespace
} // namespace Media
