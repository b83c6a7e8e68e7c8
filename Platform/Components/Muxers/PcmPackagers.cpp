// Plain sound into Wave and AIFF files.
#include "Media/Component.h"
#include "Packagers.h"
#include "Media/MediaTransform.h"
#include "Media/SoundChain.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace Media
{
namespace
{
// Bytes of a header, in the order of the container.
class HeaderWriter
{
public:
    explicit HeaderWriter(bool isBigEndian) : m_isBigEndian(isBigEndian) {}
    HeaderWriter& Tag(const char* text)
    {
        // Takes exactly four characters: a longer text is cut, and a shorter one would be read
        // past its end.
        m_bytes.insert(m_bytes.end(), text, text + 4);
        return *this;
    }
    // T gives the width alone; the value comes as 64 bits and loses what lies above that width, so
    // callers limit it first. Number<uint16_t>(0x1234) appends 12 34 in big-endian order and 34 12
    // otherwise.
    template <class T> HeaderWriter& Number(uint64_t value)
    {
        for (size_t i = 0; i < sizeof(T); ++i)
            m_bytes.push_back(static_cast<BYTE>(value >> 8 * (m_isBigEndian ? sizeof(T) - 1 - i : i)));
        return *this;
    }
    HeaderWriter& Bytes(const void* data, size_t size)
    {
        m_bytes.insert(m_bytes.end(), static_cast<const BYTE*>(data), static_cast<const BYTE*>(data) + size);
        return *this;
    }
    const std::vector<BYTE>& Get() const { return m_bytes; }

private:
    bool m_isBigEndian;
    std::vector<BYTE> m_bytes;
};

struct SoundFacts
{
    int sampleRate = 0, channels = 0, bits = 0;
    uint64_t mask = 0;
    // Bytes of one sample across all channels: 2 channels of 16 bits make 4. Both header makers
    // divide by it, so OnStart refuses sound for which it is 0.
    int BlockSize() const { return channels * bits / 8; }
};

// size: of the sound in bytes; isLarge: room for sizes beyond 32 bits, whether they are needed or not.
std::vector<BYTE> MakeWaveHeader(const SoundFacts& sound, uint64_t size, bool isLarge)
{
    // The header's length depends on the format and isLarge, not on size: 44 bytes for 16-bit
    // stereo, 80 with isLarge. Finish relies on this when it writes a second header over the
    // first.
    const auto limited = [](uint64_t value) { return std::min<uint64_t>(value, UINT32_MAX); };
    const bool isExtended = sound.channels > 2 || sound.bits > 16;
    // Counts all that follows the first 8 bytes: the WAVE tag, the optional chunk for large sizes,
    // the format, the head of the data chunk, the sound and its filler byte. For 1001 bytes of
    // 16-bit stereo without isLarge that is 4 + 24 + 8 + 1001 + 1 = 1038.
    const uint64_t rest = 4 + (isLarge ? 36 : 0) + (isExtended ? 48 : 24) + 8 + size + (size & 1);
    const bool isRf64 = isLarge && rest > UINT32_MAX;
    HeaderWriter header(false);
    header.Tag(isRf64 ? "RF64" : "RIFF").Number<uint32_t>(isRf64 ? UINT32_MAX : limited(rest)).Tag("WAVE");
    if (isLarge)
    {
        // Both forms take 36 bytes, so a JUNK chunk can become ds64 later without moving the
        // sound. Readers skip JUNK, so the sizes in it do no harm; in RF64 the true sizes stand
        // here, and the 32-bit fields hold UINT32_MAX.
        header.Tag(isRf64 ? "ds64" : "JUNK").Number<uint32_t>(28);
        header.Number<uint64_t>(rest)
            .Number<uint64_t>(size)
            .Number<uint64_t>(size / sound.BlockSize())
            .Number<uint32_t>(0);
    }
    header.Tag("fmt ").Number<uint32_t>(isExtended ? 40 : 16);
    header.Number<uint16_t>(isExtended ? WAVE_FORMAT_EXTENSIBLE : WAVE_FORMAT_PCM).Number<uint16_t>(sound.channels);
    header.Number<uint32_t>(sound.sampleRate)
        .Number<uint32_t>(static_cast<uint64_t>(sound.sampleRate) * sound.BlockSize());
    header.Number<uint16_t>(sound.BlockSize()).Number<uint16_t>(sound.bits);
    if (isExtended)
    {
        header.Number<uint16_t>(22).Number<uint16_t>(sound.bits).Number<uint32_t>(sound.mask);
        header.Bytes(&MEDIASUBTYPE_PCM, sizeof(GUID));
    }
    header.Tag("data").Number<uint32_t>(isRf64 ? UINT32_MAX : limited(size));
    return header.Get();
}

std::vector<BYTE> MakeAiffHeader(const SoundFacts& sound, uint64_t size, bool)
{
    if (size >= UINT32_MAX) // without end; lengths are signed for some readers
        size = INT32_MAX - 64;
    // Whole frames, so that the frame count in COMM and the length of SSND agree. The size for
    // sound without end, 2147483583, becomes 2147483580 with 4-byte frames.
    size -= size % sound.BlockSize();
    HeaderWriter header(true);
    header.Tag("FORM").Number<uint32_t>(4 + 26 + 16 + size + (size & 1)).Tag("AIFF");
    header.Tag("COMM").Number<uint32_t>(18).Number<uint16_t>(sound.channels);
    header.Number<uint32_t>(size / sound.BlockSize()).Number<uint16_t>(sound.bits);
    // The rate as an 80-bit floating-point number.
    const int exponent = std::bit_width(static_cast<uint32_t>(sound.sampleRate)) - 1;
    // The exponent is biased by 16383, and the mantissa keeps its leading 1 in the top bit. For
    // 44100 the exponent is 15, so 16398 is written, then 44100 shifted left by 48. The rate must
    // be above 0, or the shift would be out of range; OnStart sees to that.
    header.Number<uint16_t>(16383 + exponent)
        .Number<uint64_t>(static_cast<uint64_t>(sound.sampleRate) << (63 - exponent));
    header.Tag("SSND").Number<uint32_t>(8 + size).Number<uint32_t>(0).Number<uint32_t>(0);
    return header.Get();
}

struct PackagerRow
{
    CLSID clsid;
    const wchar_t* name;
    bool isBigEndian;
    std::vector<BYTE> (*makeHeader)(const SoundFacts& sound, uint64_t size, bool isLarge);
    // The AIFF row stays 64 below UINT32_MAX: the FORM length adds up to 47 bytes to the sound and
    // must still fit 32 bits, and a size of UINT32_MAX would be taken for sound without end.
    uint64_t mostBytes = UINT64_MAX; // of sound
};
constexpr PackagerRow Wave{"{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E701}"_guid, L"Kavo Wave Packager", false, MakeWaveHeader};
constexpr PackagerRow Aiff{"{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E702}"_guid, L"Kavo AIFF Packager", true, MakeAiffHeader,
                           UINT32_MAX - 64};

bool IsBigEndianPcm(AVCodecID codec)
{
    // Samples of 8 bits have no byte order, so signed ones fit as well.
    return codec == AV_CODEC_ID_PCM_S8 || codec == AV_CODEC_ID_PCM_S16BE || codec == AV_CODEC_ID_PCM_S24BE ||
           codec == AV_CODEC_ID_PCM_S32BE;
}

class PcmPackager : public With<CMediaTransform, IKaWavePackagerDuration>
{
public:
    PcmPackager(IUnknown* outer, const PackagerRow& row)
        : With(row.name, outer, row.clsid, {.queue = 32, .needsData = true}), m_row(row)
    {
    }
    HRESULT SetDuration(LONGLONG duration) override
    {
        // Read when the first header is made; a later call doesn't change a header already
        // written. 0 or less counts as not told.
        m_duration = duration;
        return S_OK;
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        if (type.majortype != MEDIATYPE_Audio)
            return S_FALSE;
        if (m_row.isBigEndian)
            return IsBigEndianPcm(StreamFromType(type).parameters->codec_id) ? S_OK : S_FALSE;
        return type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat() ? S_OK : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override
    {
        return {ByteStream(m_row.isBigEndian ? MEDIASUBTYPE_AIFF : MEDIASUBTYPE_WAVE)};
    }

    HRESULT OnStart() override
    {
        const MediaStream stream = InputStream(0);
        const AVCodecParameters& parameters = *stream.parameters;
        const AVChannelLayout& layout = parameters.ch_layout;
        m_type = stream.type;
        // The coded sample size goes before the codec's own. A layout that isn't in native order
        // has no usable mask and gets 0.
        m_sound = {parameters.sample_rate, layout.nb_channels,
                   parameters.bits_per_coded_sample ? parameters.bits_per_coded_sample
                                                    : av_get_bits_per_sample(parameters.codec_id),
                   layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0};
        if (m_sound.sampleRate <= 0 || m_sound.BlockSize() <= 0)
            return E_INVALIDARG;
        m_chain = SoundChain(
            {static_cast<AVSampleFormat>(parameters.format), m_sound.sampleRate, m_sound.channels, m_sound.mask});
        // Cleared for each run, or a second run would write no header and count on from the first.
        m_size = 0;
        m_hasHeader = false;
        return S_OK;
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        // Packets are written as they come; frames pass through the chain, which may hand out none
        // or several for one put in.
        if (unit.packet)
            return Write(unit.packet->data, static_cast<size_t>(unit.packet->size));
        const HRESULT hr = m_chain.Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? WriteReady() : hr;
    }
    HRESULT OnInputEnd(int) override
    {
        // The null frame tells the chain that nothing follows, so that WriteReady can fetch what
        // it still holds.
        const HRESULT hr = m_row.isBigEndian ? S_OK : m_chain.Put(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? WriteReady() : hr;
    }
    HRESULT Finish() override
    {
        // Writes the header if no sound ever came, so an empty input still gives a valid file.
        HRESULT hr = Write(nullptr, 0);
        const BYTE filler = 0;
        // Chunks are padded to an even length. The filler isn't added to m_size, since the headers
        // count it themselves.
        if (hr == S_OK && m_size & 1)
            hr = WriteBytes(&filler, 1);
        if (hr != S_OK || !CanSeekBytes())
            return hr;
        // Uses the m_isLarge of the first header, not a fresh choice: another value would change
        // the length and overwrite sound or leave a gap. Where the target can't seek, the first
        // header stands.
        const std::vector<BYTE> header = m_row.makeHeader(m_sound, m_size, m_isLarge);
        hr = SeekBytes(0);
        return SUCCEEDED(hr) ? WriteBytes(header.data(), header.size()) : hr;
    }

private:
    HRESULT WriteReady()
    {
        FramePtr frame;
        while (m_chain.Take(&frame) == S_OK)
        {
            PacketPtr bytes;
            HRESULT hr = GetFrameBytes(*frame, m_type, &bytes);
            if (SUCCEEDED(hr))
                hr = Write(bytes->data, static_cast<size_t>(bytes->size));
            if (hr != S_OK)
                return hr;
        }
        return S_OK;
    }
    HRESULT Write(const void* data, size_t size)
    {
        if (m_size + size > m_row.mostBytes)
            return HRESULT_FROM_WIN32(ERROR_FILE_TOO_LARGE);
        if (!m_hasHeader)
        {
            bool isGuess = false;
            const uint64_t expected = GetExpectedSize(&isGuess);
            if (!isGuess && expected > m_row.mostBytes) // told before hours of it are written
                return HRESULT_FROM_WIN32(ERROR_FILE_TOO_LARGE);
            // With a guessed length, room for large sizes is kept if the header can be corrected
            // later. Otherwise the expected size decides, and the margin of 100 covers the header
            // bytes counted in the RIFF length. Ten hours at 192000 bytes/s are 6912000000 bytes,
            // so they get the large form.
            m_isLarge = isGuess ? CanSeekBytes() : expected > UINT32_MAX - 100;
            m_hasHeader = true;
            const std::vector<BYTE> header = m_row.makeHeader(m_sound, expected, m_isLarge);
            const HRESULT hr = WriteBytes(header.data(), header.size());
            if (hr != S_OK)
                return hr;
        }
        // Counts sound alone, without header and filler, because the final header is made from it.
        m_size += size;
        return size ? WriteBytes(data, size) : S_OK;
    }

    // For a header that can't be corrected: what follows the start, up to the duration told by the caller, else to that
    // of the source; else without end. Where the source guesses its length, so has the caller: players would cut off
    // what is longer.
    uint64_t GetExpectedSize(bool* isGuess)
    {
        REFERENCE_TIME end = m_duration, length = 0;
        CBasePin* input = GetPin(0);
        if (end <= 0 && SegmentStop() != INT64_MAX)
            end = SegmentStop();
        else if (input && input->GetConnected())
        {
            // Success codes above S_OK, such as VFW_S_ESTIMATED, mark a guess. A failure isn't one
            // by itself, but leaves length at 0, which ends in the guess below unless the caller
            // told a duration.
            if (const CComQIPtr<IMediaSeeking> seeking(input->GetConnected()); seeking)
                *isGuess = seeking->GetDuration(&length) > S_OK;
            end = end > 0 ? end : length;
        }
        // The end is a position in the source, in units of 100 ns, so the start is taken off: from
        // 10 s to 70 s leaves 60 s. At 44100 Hz with 4-byte frames that gives 2646000 frames, or
        // 10584000 bytes.
        const REFERENCE_TIME duration = end - SegmentStart();
        if (*isGuess || duration <= 0)
        {
            *isGuess = true;
            return UINT32_MAX;
        }
        const auto frames = static_cast<uint64_t>(av_rescale(duration, m_sound.sampleRate, 10000000));
        return frames * static_cast<uint64_t>(m_sound.BlockSize());
    }

    const PackagerRow& m_row;
    std::atomic<LONGLONG> m_duration{0};
    CMediaType m_type;
    SoundFacts m_sound;
    SoundChain m_chain;
    uint64_t m_size = 0;
    bool m_isLarge = false, m_hasHeader = false;
};
} // namespace

HRESULT CreateWavePackager(IUnknown** out)
{
    return CreateFilter<PcmPackager>(nullptr, IID_PPV_ARGS(out), Wave);
}
HRESULT CreateAiffPackager(IUnknown** out)
{
    return CreateFilter<PcmPackager>(nullptr, IID_PPV_ARGS(out), Aiff);
}
} // namespace Media
