// The muxer of transport streams that are read while they are made: coded pictures, coded sound, or both.
#include "ClockedMuxer.h"
#include "Media/Component.h"

#include <algorithm>
#include <atomic>

namespace Media
{
namespace
{
constexpr AVCodecID Codecs[] = {AV_CODEC_ID_MPEG1VIDEO, AV_CODEC_ID_MPEG2VIDEO, AV_CODEC_ID_H264, AV_CODEC_ID_MP2,
                                AV_CODEC_ID_AAC};
constexpr int ClockPeriod = 80;                // ms between clock references; 100 are allowed
constexpr int64_t FilmLead = 700'000;          // microseconds that data come before their time
constexpr int64_t SoundLead = 140'000;         // a piece of sound ends once it holds half of it
constexpr int LowestRateOfShortFrames = 22050; // below it, such pieces outlast the clock's period

class TsMuxer : public With<ClockedMuxer, IKaTSMuxer>
{
public:
    TsMuxer(IUnknown* outer, HRESULT*) : With(L"Kavo TS Muxer", outer, CLSID_KavoTSMuxer) {}

    HRESULT SetTtsMode(LONG on) override
    {
        m_hasTimes = on != 0;
        return S_OK;
    }

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        const AVCodecID codec = StreamFromType(type).parameters->codec_id;
        return std::ranges::count(Codecs, codec) && HasRoomFor(input, avcodec_get_type(codec)) ? S_OK : S_FALSE;
    }

    HRESULT OnStart() override
    {
        m_pictureInput = FindInput(AVMEDIA_TYPE_VIDEO);
        const int soundInput = FindInput(AVMEDIA_TYPE_AUDIO);
        if (m_pictureInput < 0 && soundInput < 0)
            return VFW_E_NOT_CONNECTED;
        m_timedPackets.emplace(BytesIo(), TimedPacketForm{.timeBits = m_hasTimes ? 32 : 0});
        Require(m_muxer.Create("mpegts", m_timedPackets->Io(), false));
        m_muxer.SetOption("sdt_period", 3600);
        if (m_pictureInput < 0)
            return BeginSoundAlone(InputStream(soundInput));

        const MediaStream pictures = InputStream(m_pictureInput);
        m_muxer.SetOption("max_delay", FilmLead);
        KeepOwnClock(pictures.parameters->bit_rate);
        AddPictureStream(pictures);
        if (soundInput >= 0)
            AddSoundStream(*InputStream(soundInput).parameters, 0);
        return S_OK;
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        if (!unit.packet)
            return E_UNEXPECTED;
        const std::lock_guard lock(m_muxerLock);
        const HRESULT hr = input == m_pictureInput ? WritePicture(std::move(unit))
                           : m_sound               ? m_sound->Put(std::move(unit.packet), unit.timeBase)
                                                   : m_muxer.Write(0, std::move(unit.packet), unit.timeBase);
        avio_flush(BytesIo()); // somebody is waiting; a failure shows at the next write
        return hr;
    }
    HRESULT OnInputEnd(int input) override
    {
        const std::lock_guard lock(m_muxerLock);
        const HRESULT hr = EndStream(input);
        avio_flush(BytesIo());
        return hr;
    }

private:
    // At a constant rate the library writes clock references also between pictures that are far apart. The rate leaves
    // room for peaks, and the null packets that fill it are dropped.
    void KeepOwnClock(int64_t bitrate)
    {
        m_muxer.SetOption("muxrate", std::max<int64_t>(3 * bitrate, 0) + 4'000'000);
        m_muxer.SetOption("pcr_period", ClockPeriod);
    }
    // Every piece of sound carries the clock, which saves the packets for it.
    HRESULT BeginSoundAlone(const MediaStream& sound)
    {
        m_muxer.SetOption("pat_period", "0.5");
        m_muxer.SetOption("output_ts_offset", 1); // second: the tables in front of the first sound need times too
        if (sound.parameters->sample_rate < LowestRateOfShortFrames)
        {
            m_muxer.SetOption("max_delay", FilmLead);
            KeepOwnClock(sound.parameters->bit_rate);
        }
        else
        {
            m_muxer.SetOption("max_delay", SoundLead);
            m_muxer.SetOption("pcr_period", 1);
        }
        int stream = 0;
        return m_muxer.AddStream(*sound.parameters, sound.timeBase, &stream);
    }

    std::atomic<bool> m_hasTimes{false};
};

const ClassRegistration registration(ClassEntry{CLSID_KavoTSMuxer, CreateComponent<TsMuxer>, L"Kavo TS Muxer"});
} // namespace
} // namespace Media
