// Stages for decoded sound: the processor that gives it the format and the mix of a profile, and the queue.
#include "Media/Component.h"
#include "Media/MediaTransform.h"
#include "Media/SoundChain.h"

#include <algorithm>

namespace Media
{
namespace
{
// Turns decoded PCM into the format and mix set through its interfaces. The setters store their
// values under the settings lock and then call OutputChanged; GetOutputs offers the stream that
// follows from them, and OnStart builds the chain from that stream and the mix. Process puts each
// frame into the chain, and GiveReady delivers whatever is ready, which may be no frame or several
// for one input.
class SoundProcessor : public With<CMediaTransform, IKaSoundProcOutput, IKaSoundProcMixer, IKaSoundProcRealtime>
{
public:
    SoundProcessor(IUnknown* outer, HRESULT*) : With(L"Kavo Sound Processor", outer, CLSID_KaSoundProc) {}

    HRESULT SetOutputFormat(WAVEFORMATEX* format) override
    {
        if (!format)
            return E_POINTER;
        const WORD bits = format->wBitsPerSample;
        // GetOutputs takes a sample rate of zero as the sign that no format was set, so a zero
        // must not get in here.
        if (!format->nChannels || !format->nSamplesPerSec || (bits != 8 && bits != 16 && bits != 24 && bits != 32))
            return E_INVALIDARG;
        uint64_t mask = 0;
        // The mask lies in the 22 bytes that the extensible form adds. With a smaller cbSize they
        // can't be read, and the mask stays 0.
        if (format->wFormatTag == WAVE_FORMAT_EXTENSIBLE && format->cbSize >= 22)
            mask = reinterpret_cast<const WAVEFORMATEXTENSIBLE*>(format)->dwChannelMask;
        return Change([&] { m_format = {format->nSamplesPerSec, format->nChannels, bits, mask}; });
    }
    HRESULT SetAmpFactor(FLOAT factor) override
    {
        // A NaN fails this comparison too, so it is refused like a negative factor.
        return factor >= 0 ? Change([&] { m_mix.factor = factor; }) : E_INVALIDARG;
    }
    HRESULT EnableConversion(BOOL enable) override
    {
        return Change([&] { m_converts = enable != FALSE; });
    }
    HRESULT SetSpeakerConfig(BOOL, DWORD mask) override
    {
        // Counts only while the format brings no mask of its own, see GetMask.
        return Change([&] { m_speakers = mask; });
    }
    HRESULT SetUpMixMode(LONG, LONG code) override
    {
        return Change([&] { m_mix.upMix = code; });
    }
    HRESULT SetDownMixMode(LONG, LONG code) override
    {
        return Change([&] { m_mix.downMix = code; });
    }
    HRESULT SetRealtime(LONG) override { return S_OK; }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        return type.majortype == MEDIATYPE_Audio && type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat() ? S_OK
                                                                                                          : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override
    {
        const CAutoLock lock(&m_settingsLock);
        // The input's stream goes out in its own format then, but still through the chain, so the
        // mix applies without conversion too.
        if (!m_converts || !m_format.sampleRate)
            return {InputStream(0)};
        return {PcmStream(static_cast<int>(m_format.sampleRate), m_format.channels, m_format.bits, false, GetMask())};
    }

    HRESULT OnStart() override
    {
        const CAutoLock lock(&m_settingsLock);
        SoundFormat output;
        // Asked of the output and not of m_format, which doesn't describe the sound while
        // conversion is off.
        const MediaStream stream = OutputStream();
        // FFmpeg has no packed 24-bit sample format, so 24 bits are carried in 32: 16 gives S16,
        // while 24 and 32 both give S32.
        output.sampleFormat = stream.parameters->bits_per_coded_sample <= 8    ? AV_SAMPLE_FMT_U8
                              : stream.parameters->bits_per_coded_sample <= 16 ? AV_SAMPLE_FMT_S16
                                                                               : AV_SAMPLE_FMT_S32;
        output.sampleRate = stream.parameters->sample_rate;
        output.channels = stream.parameters->ch_layout.nb_channels;
        // The union holds a mask only in native order; for other orders 0 says that no layout is
        // known.
        output.channelMask =
            stream.parameters->ch_layout.order == AV_CHANNEL_ORDER_NATIVE ? stream.parameters->ch_layout.u.mask : 0;
        m_chain = SoundChain(output, m_mix);
        return S_OK;
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        const HRESULT hr = m_chain.Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    }
    HRESULT OnInputEnd(int) override
    {
        // The null frame marks the end of the input, after which GiveReady delivers what the chain
        // still held.
        const HRESULT hr = m_chain.Put(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    }
    void OnStop() override { m_chain.Reset(); }

private:
    template <class Function> HRESULT Change(Function function)
    {
        {
            // Held for this block only, so that OutputChanged runs without it and other threads
            // can reach the settings meanwhile.
            const CAutoLock lock(&m_settingsLock);
            function();
        }
        return OutputChanged();
    }
    uint64_t GetMask() const { return m_format.mask ? m_format.mask : m_speakers; }
    HRESULT GiveReady()
    {
        FramePtr frame;
        while (m_chain.Take(&frame) == S_OK)
        {
            // Read before the frame is moved away. Time is counted in samples: at 48000 Hz, 24000
            // is half a second.
            const AVRational timeBase{1, frame->sample_rate};
            const HRESULT hr = Deliver(std::move(frame), timeBase);
            // S_FALSE ends the loop as well and reaches the caller, so nothing more is delivered
            // after a refusal.
            if (hr != S_OK)
                return hr;
        }
        return S_OK;
    }

    struct Format
    {
        DWORD sampleRate = 0;
        int channels = 0, bits = 0;
        uint64_t mask = 0;
    };
    CCritSec m_settingsLock; // guards the settings
    Format m_format;
    bool m_converts = false;
    DWORD m_speakers = 0;
    SoundMix m_mix;
    SoundChain m_chain;
};

// Decouples the threads in front of it and behind it.
class AudioQueue : public CMediaTransform
{
public:
    AudioQueue(IUnknown* outer, HRESULT*)
        : CMediaTransform(L"Kavo Audio Queue", outer, CLSID_KaAudioQueue, {.queue = 64})
    {
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        // Compressed sound is welcome too, since nothing here looks into the data.
        return type.majortype == MEDIATYPE_Audio ? S_OK : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override { return {InputStream(0)}; }
    HRESULT Process(int, MediaUnit unit) override { return Deliver(std::move(unit)); }
};

const ClassRegistration registration(std::vector<ClassEntry>{
    {CLSID_KaSoundProc, CreateComponent<SoundProcessor>, L"Kavo Sound Processor"},
    {CLSID_KaAudioQueue, CreateComponent<AudioQueue>, L"Kavo Audio Queue"}});
} // namespace
} // namespace Media
