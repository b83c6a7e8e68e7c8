// The muxer of MPEG files and of the streams that discs are made from: one stream of pictures, at most one of sound.
// Coded sound is copied, PCM is coded as the record says.
#include "ClockedMuxer.h"
#include "Media/Component.h"
#include "Media/MpegVideo.h"

#include <algorithm>
#include <optional>

namespace Media
{
namespace
{
struct KindRow
{
    const char* container;
    int packetSize;             // 0: the usual one
    int64_t muxRate, mostTaken; // bit/s that the disc delivers, and that its streams may take of it; 0: no disc
    int sampleRate;             // of sound that is coded here; 0: any
    bool isMpegAudioOnly;
    int preload; // microseconds before the first picture; 0: the usual ones

    bool IsTransport() const { return std::string_view(container) == "mpegts"; }
};
constexpr KindRow BluRay{"mpegts", 0, 48'000'000, 45'000'000, 48000, false, 0};
// By their numbers, from 1.
constexpr KindRow Kinds[] = {
    {"mpeg", 0, 0, 0, 0, true, 0},
    {"vcd", 2324, 1'411'200, 1'376'000, 44100, true, 440'000},
    {"vob", 0, 0, 0, 0, false, 0},
    {"svcd", 2324, 2'788'800, 2'700'000, 44100, true, 0},
    {"dvd", 2048, 10'080'000, 9'800'000, 48000, false, 0},
    {"vob", 0, 0, 0, 48000, false, 0}, // HD DVD
    BluRay,
    BluRay,
    BluRay,
};
constexpr LONG Ac3Sound = 1, LpcmSound = 2;
constexpr int BluRayLpcmSamples = 240; // in a packet
constexpr int BluRayMapPid = 0x100, BluRayPicturesPid = 0x1011, BluRaySoundPid = 0x1100;
constexpr int BluRayUnitPackets = 32;
// With sound so far behind the last picture, the library has put all pictures in their places.
constexpr REFERENCE_TIME LongOverhang = 20'000'000;

bool IsPictures(AVCodecID codec)
{
    return codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO;
}
bool IsPcm(const CMediaType& type)
{
    return type.majortype == MEDIATYPE_Audio && type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat();
}

class MpegMuxer : public With<ClockedMuxer, IKDxMpegEncoder>
{
public:
    MpegMuxer(IUnknown* outer, HRESULT*) : With(L"Mpeg Muxer", outer, CLSID_KDxMpegEncoder) {}

    HRESULT GetParams(MpegMuxerParams* params) override
    {
        if (!params)
            return E_POINTER;
        const CAutoLock lock(&m_settingsLock);
        *params = m_params;
        return S_OK;
    }
    HRESULT SetParams(MpegMuxerParams* params) override
    {
        if (!params)
            return E_POINTER;
        if (params->kind < 1 || params->kind > static_cast<LONG>(std::size(Kinds)))
            return E_INVALIDARG;
        const CAutoLock lock(&m_settingsLock);
        m_params = *params;
        return S_OK;
    }

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        const AVCodecID codec = StreamFromType(type).parameters->codec_id;
        const bool fits = IsPictures(codec) || IsPcm(type) || codec == AV_CODEC_ID_MP2 ||
                          (codec == AV_CODEC_ID_AC3 && !Kind().isMpegAudioOnly);
        return fits && HasRoomFor(input, IsPictures(codec) ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO) ? S_OK : S_FALSE;
    }

    HRESULT OnStart() override
    {
        m_pictureInput = FindInput(AVMEDIA_TYPE_VIDEO);
        if (m_pictureInput < 0)
            return VFW_E_NOT_CONNECTED;
        const MediaStream pictures = InputStream(m_pictureInput);
        std::optional<CStreamParameters> sound;
        if (const int input = FindInput(AVMEDIA_TYPE_AUDIO); input >= 0)
            sound = OpenSound(InputStream(input));
        BeginFile(*pictures.parameters, sound ? sound->Get() : nullptr);
        AddMpegPictures(pictures);
        if (sound)
            AddSoundStream(**sound, BluRayLpcmSamples).id = Kind().IsTransport() ? BluRaySoundPid : 0;
        return S_OK;
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        const std::lock_guard lock(m_muxerLock);
        if (input == m_pictureInput)
            return WritePicture(std::move(unit));
        const REFERENCE_TIME start = unit.Start();
        const HRESULT hr = m_soundEncoder.IsOpen() ? EncodeSound(unit.frame.get(), unit.timeBase)
                           : unit.packet           ? m_sound->Put(std::move(unit.packet), unit.timeBase)
                                                   : E_UNEXPECTED;
        if (m_havePicturesEnded && start > m_picturesEnd + LongOverhang && !Kind().IsTransport())
            StopWaitingForPictures();
        return hr;
    }
    HRESULT OnInputEnd(int input) override
    {
        const std::lock_guard lock(m_muxerLock);
        m_havePicturesEnded |= input == m_pictureInput;
        const bool isCoded = input != m_pictureInput && m_soundEncoder.IsOpen();
        const HRESULT hr = isCoded ? EncodeSound(nullptr, MediaTimeBase) : S_OK;
        return SUCCEEDED(hr) ? EndStream(input) : hr;
    }
    void OnStop() override
    {
        ClockedMuxer::OnStop();
        m_soundEncoder.Close();
        m_havePicturesEnded = false;
    }

private:
    MpegMuxerParams Params()
    {
        const CAutoLock lock(&m_settingsLock);
        return m_params;
    }
    const KindRow& Kind() { return Kinds[Params().kind - 1]; }

    // The sound as it will stand in the file.
    CStreamParameters OpenSound(const MediaStream& input)
    {
        if (!IsPcm(input.type))
            return input.parameters;
        const KindRow& kind = Kind();
        const MpegMuxerParams params = Params();
        const AVCodecID lpcm = kind.IsTransport() ? AV_CODEC_ID_PCM_BLURAY : AV_CODEC_ID_PCM_DVD;
        const AVCodecID codec = kind.isMpegAudioOnly            ? AV_CODEC_ID_MP2
                                : params.audioKind == Ac3Sound  ? AV_CODEC_ID_AC3
                                : params.audioKind == LpcmSound ? lpcm
                                                                : AV_CODEC_ID_MP2;
        const int given = input.parameters->sample_rate, channels = input.parameters->ch_layout.nb_channels;
        const bool keepsRate = codec == AV_CODEC_ID_MP2 && (given == 32000 || given == 44100);
        const SoundFormat format{.sampleRate = kind.sampleRate ? kind.sampleRate
                                               : keepsRate     ? given
                                                               : 48000,
                                 .channels = codec == AV_CODEC_ID_AC3 ? channels : 2};
        const int64_t bitrate = codec == AV_CODEC_ID_MP2 && params.audioBitrate <= 0 ? 224 : params.audioBitrate;
        Require(
            m_soundEncoder.Open({.codec = codec, .bitrate = bitrate * 1000, .frameSize = BluRayLpcmSamples}, format));
        CStreamParameters coded;
        Check(avcodec_parameters_from_context(coded.Get(), &m_soundEncoder.Codec()));
        return coded;
    }

    void BeginFile(const AVCodecParameters& pictures, const AVCodecParameters* sound)
    {
        const KindRow& kind = Kind();
        // The library's form for Blu-ray discs gives AC-3 and LPCM their stream types, and MPEG audio a wrong one.
        const bool hasDiscTypes = !sound || sound->codec_id != AV_CODEC_ID_MP2;
        if (kind.IsTransport())
            m_timedPackets.emplace(BytesIo(), TimedPacketForm{30, hasDiscTypes ? 192 : 188, BluRayUnitPackets});
        Require(m_muxer.Create(kind.container, m_timedPackets ? m_timedPackets->Io() : BytesIo(), false));

        // Streams that are too much for the disc still make a file that plays.
        constexpr int64_t mostSoundBitrate = 1'536'000, headroom = 1'000'000;
        const int64_t taken = pictures.bit_rate + (!sound                ? 0
                                                   : sound->bit_rate > 0 ? sound->bit_rate
                                                                         : mostSoundBitrate);
        m_muxer.SetOption("muxrate", taken <= kind.mostTaken ? kind.muxRate : taken + taken / 10 + headroom);
        if (kind.packetSize)
            m_muxer.SetOption("packetsize", kind.packetSize);
        if (kind.preload)
            m_muxer.SetOption("preload", kind.preload);
        if (!kind.IsTransport())
            return;
        // Pictures come so early that the buffer can fill at their peak rate.
        const int64_t fillTime = av_rescale(GetMpegBufferBits(pictures), AV_TIME_BASE, pictures.bit_rate);
        m_muxer.SetOption("max_delay", std::min<int64_t>(fillTime + 50'000, 700'000));
        m_muxer.SetOption("mpegts_m2ts_mode", hasDiscTypes);
        m_muxer.SetOption("mpegts_pmt_start_pid", BluRayMapPid);
        m_muxer.SetOption("pes_payload_size", 0); // each frame of sound with a header of its own
        m_muxer.SetOption("pcr_period", 80);
    }
    void AddMpegPictures(const MediaStream& pictures)
    {
        AVStream& stream = AddPictureStream(pictures);
        if (Kind().IsTransport())
            stream.id = BluRayPicturesPid;
        uint8_t* const room = AddSideData(stream, AV_PKT_DATA_CPB_PROPERTIES, sizeof(AVCPBProperties));
        if (!room)
            throw std::bad_alloc();
        const AVCPBProperties buffer{.max_bitrate = pictures.parameters->bit_rate,
                                     .buffer_size = GetMpegBufferBits(*pictures.parameters)};
        memcpy(room, &buffer, sizeof(buffer));
    }
    // The library writes no pack of a program stream while one of its streams can't fill one, unless that is of
    // subtitles: it would keep the rest of the sound in memory. The packs themselves go by the stream's id.
    void StopWaitingForPictures()
    {
        m_muxer.Context()->streams[m_pictureStream]->codecpar->codec_type = AVMEDIA_TYPE_SUBTITLE;
    }
    HRESULT EncodeSound(const AVFrame* frame, AVRational timeBase)
    {
        HRESULT hr = m_soundEncoder.Put(frame, timeBase);
        for (PacketPtr packet; hr == S_OK && m_soundEncoder.Take(&packet) == S_OK;)
            hr = m_sound->Put(std::move(packet), m_soundEncoder.TimeBase());
        return hr;
    }

    CCritSec m_settingsLock; // guards the record; the pictures' pin tells their bitrate and fields itself
    MpegMuxerParams m_params{.kind = 3, .standard = 1, .variableBitrate = 1, .audioBitrate = 224};

    // A run.
    SoundEncoder m_soundEncoder; // open for PCM
    bool m_havePicturesEnded = false;
};

const ClassRegistration registration(ClassEntry{CLSID_KDxMpegEncoder, CreateComponent<MpegMuxer>, L"Mpeg Muxer"});
} // namespace
} // namespace Media
