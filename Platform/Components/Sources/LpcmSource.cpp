// Plain sound from a sequence of samples that the caller brings, or from a raw file: one PCM pin.
#include "LpcmSource.h"

#include "LoadedByPath.h"
#include "Media/Component.h"
#include "Media/Library.h"

#include <algorithm>

namespace Media
{
namespace
{
// Goes to the filter's constructor and nowhere else: no class table entry is made here, so the
// filter is reached through CreateLpcmSource.
constexpr CLSID ClassId = "{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E704}"_guid;
// The most frames that one Read gives. In 16-bit stereo this is 16384 bytes, at 44100 Hz about 93
// ms.
constexpr LONG FramesPerUnit = 4096;

// Sound comes from m_sequence or from m_reader; taking one lets go of the other, since Renew and
// Read ask m_sequence first. A new source or a changed setting runs through Renew, which replaces
// the single pin, number 0.
class LpcmSource : public With<LoadedByPathOrStream, IKMLpcmSourceSequence, IKMLpcmSourceFormat, IKMLpcmSourceGracenote>
{
public:
    LpcmSource(IUnknown* outer) : With(L"Kavo Multiple Audio Source", outer, ClassId, false) {}

    HRESULT SetSequence(IKMMAAudioSampleSequence* sequence) override
    {
        if (!sequence)
            return E_POINTER;
        return Guarded([&] {
            m_reader.Release();
            m_sequence = sequence;
            LONG rate = 0, channels = 0, bits = 0;
            // The sequence's format counts only if all three values are usable. Otherwise the
            // settings stay as they were, and the caller can correct them with the setters.
            if (SUCCEEDED(sequence->GetFormat(&rate, &channels, &bits)) && rate > 0 && channels > 0 && bits > 0)
            {
                m_rate = rate;
                m_channels = channels;
                m_bits = bits;
            }
            return Renew();
        });
    }
    HRESULT SetSampleRate(LONG rate) override { return Change(m_rate, rate); }
    HRESULT SetChannels(LONG channels) override { return Change(m_channels, channels); }
    HRESULT SetBitsPerSample(LONG bits) override { return Change(m_bits, bits); }
    HRESULT SetConfiguration(IUnknown*) override { return E_NOTIMPL; }

    HRESULT OpenStream(IStream* stream, const AM_MEDIA_TYPE* type) override
    {
        if (!stream)
            return E_POINTER;
        return Guarded([&] {
            // A raw file says nothing about itself: without a format it is that of an audio CD.
            const CMediaType given = type ? CMediaType(*type) : CMediaType();
            // Without a wave format the fields keep what they hold, which is the defaults below or
            // what the setters have put there before.
            if (const WAVEFORMATEX* wave = given.WaveFormat())
            {
                m_rate = static_cast<LONG>(wave->nSamplesPerSec);
                m_channels = wave->nChannels;
                m_bits = wave->wBitsPerSample;
            }
            // Must go, or Renew and Read would still turn to the old sequence.
            m_sequence.Release();
            const HRESULT hr = CreateStreamReader(stream, &m_reader);
            return SUCCEEDED(hr) ? Renew() : hr;
        });
    }

protected:
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        PacketPtr packet = NewPacket();
        Check(av_new_packet(packet.get(), FramesPerUnit * BlockSize()));
        LONG frames = 0;
        if (m_sequence)
        {
            // The sequence writes into the packet's memory, which the sample shares.
            CComPtr<IMediaSample> sample;
            HRESULT hr = CreateLibrarySample({PacketPtr(av_packet_clone(packet.get())), {1, m_rate}}, m_type, &sample);
            if (SUCCEEDED(hr))
                hr = m_sequence->Read(FramesPerUnit, sample, &frames);
            if (FAILED(hr))
                return hr;
            // The count comes from the caller's object. More than the packet holds would push
            // m_position and the duration beyond the sound that is really there.
            frames = std::clamp(frames, 0, FramesPerUnit);
        }
        else
        {
            ULONG read = 0;
            // The reader takes bytes: frame 44100 of 16-bit stereo is at byte 176400.
            const HRESULT hr =
                m_reader->ReadAt(m_position * BlockSize(), packet->data, static_cast<ULONG>(packet->size), &read);
            if (FAILED(hr))
                return hr;
            // The division drops a frame that the file's end cuts off: 10 bytes of 16-bit stereo
            // are 2 frames, and the packet shrinks to 8 bytes.
            frames = static_cast<LONG>(read) / BlockSize();
        }
        if (!frames)
            return S_FALSE;
        av_shrink_packet(packet.get(), frames * BlockSize());
        // The unit's time base is one frame, so the frame number is the time stamp: the second
        // full unit starts at 4096.
        packet->pts = packet->dts = m_position;
        packet->duration = frames;
        packet->flags |= AV_PKT_FLAG_KEY;
        m_position += frames;
        *output = 0;
        *unit = MediaUnit(std::move(packet), {1, m_rate});
        return S_OK;
    }
    HRESULT Seek(REFERENCE_TIME position) override
    {
        // From units of 100 ns to frames: 5000000 at 44100 Hz is frame 22050. Positions before the
        // start become 0.
        m_position = av_rescale(std::max<REFERENCE_TIME>(0, position), m_rate, 10000000);
        // A sequence keeps a position of its own and has to be told; the reader is given one with
        // each ReadAt.
        return m_sequence ? m_sequence->SetPosition(m_position) : S_OK;
    }
    void Interrupt(bool on) override
    {
        if (m_reader)
            m_reader->SetInterrupted(on);
    }

private:
    int BlockSize() const { return m_channels * m_bits / 8; }
    // Before there is a source the value is only stored. After that a real change replaces the
    // pin, while an equal value leaves it alone.
    HRESULT Change(LONG& setting, LONG value)
    {
        if (value <= 0)
            return E_INVALIDARG;
        if (setting == value)
            return S_OK;
        setting = value;
        return m_sequence || m_reader ? Guarded([&] { return Renew(); }) : S_OK;
    }
    // The pin as the settings say.
    HRESULT Renew()
    {
        if (m_rate <= 0 || m_channels <= 0)
            return E_INVALIDARG;
        const MediaStream stream = PcmStream(m_rate, m_channels, m_bits);
        LONGLONG length = 0;
        HRESULT hr = S_OK;
        if (m_sequence)
            hr = m_sequence->GetLength(&length);
        else
        {
            hr = m_reader->GetLength(&length);
            // Bytes to frames, as a sequence counts already: 176400 bytes of 16-bit stereo are
            // 44100 frames, or one second at 44100 Hz.
            length /= BlockSize();
        }
        // Nothing has been touched so far, so a source that can't tell its length leaves the old
        // type and pin standing.
        if (FAILED(hr))
            return hr;
        m_type = stream.type;
        RemoveOutputs();
        SetDuration(av_rescale(length, 10000000, m_rate));
        return AddOutput(L"Audio", stream);
    }

    CComPtr<IKMMAAudioSampleSequence> m_sequence; // one of the two
    CComPtr<IByteReader> m_reader;
    CMediaType m_type;
    LONG m_rate = 44100, m_channels = 2, m_bits = 16;
    LONGLONG m_position = 0; // in frames
};
} // namespace

HRESULT CreateLpcmSource(IUnknown** out)
{
    return CreateFilter<LpcmSource>(nullptr, IID_PPV_ARGS(out));
}
} // namespace Media
