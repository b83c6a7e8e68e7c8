// The filter that makes APE files.
#include "ApeCoder.h"
#include "Media/Component.h"
#include "Media/MediaTransform.h"
#include "Media/SoundChain.h"

#include <algorithm>
#include <future>

extern "C"
{
#include <libavutil/md5.h>
}

namespace Media
{
namespace
{
constexpr size_t ParallelFrames = 4; // frames know nothing of each other: several are coded at a time
constexpr uint32_t SpareEntries = 32;

// Collects converted samples in m_values, codes full frames on other threads and writes them in
// order through m_group, where their bytes are turned round. Finish completes hash and header once
// all frames are out.
class ApeEncoder : public With<CMediaTransform, IKaApeEnc>
{
public:
    ApeEncoder(IUnknown* outer, HRESULT*)
        : With(L"Kavo APE Encoder", outer, CLSID_KaApeEnc, {.queue = 64, .needsData = true})
    {
    }
    HRESULT SetLevel(LONG level) override // all levels are coded as the fast one
    {
        return level >= 0 && level <= 4 ? S_OK : E_INVALIDARG;
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        return type.majortype == MEDIATYPE_Audio && type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat() ? S_OK
                                                                                                          : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override { return {ByteStream()}; }

    HRESULT OnStart() override
    {
        return Guarded([&]() -> HRESULT {
            const MediaStream stream = InputStream(0);
            m_format.sampleRate = stream.parameters->sample_rate;
            // The chain is asked for this layout, so sources with more channels come out as two,
            // and 32-bit ones are kept with 24 bits.
            m_format.channels = std::clamp(stream.parameters->ch_layout.nb_channels, 1, 2);
            m_format.bits = std::clamp(stream.parameters->bits_per_coded_sample, 8, 24);
            m_chain = SoundChain({AV_SAMPLE_FMT_S32, m_format.sampleRate, m_format.channels});
            m_values.clear();
            m_index = {};
            // Must be settled before the first frame is written, as every frame's position counts
            // from behind the table. Three minutes at 44100 Hz give 27 expected frames, thus 27 *
            // 2 + 32 = 86 entries.
            m_index.room = GetExpectedFrames() * 2 + SpareEntries; // sound may be longer than it says
            m_group.clear();
            m_hash.reset(av_md5_alloc());
            if (!m_hash)
                return E_OUTOFMEMORY;
            av_md5_init(m_hash.get());
            // The table in front of the sound is only known at the end: without a way back the sound waits in a file.
            if (!CanSeekBytes())
                return OpenSpool();
            // Zeros hold the place of the header; Finish goes back and overwrites exactly as many
            // bytes.
            const std::vector<BYTE> room(GetApeHeaderSize(m_index.room));
            return WriteBytes(room.data(), room.size());
        });
    }
    HRESULT Process(int, MediaUnit unit) override
    {
        const HRESULT hr = m_chain.Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? TakeReady() : hr;
    }
    HRESULT OnInputEnd(int) override
    {
        // A null frame makes the chain give out what it still holds, so it has to come before the
        // last TakeReady.
        HRESULT hr = m_chain.Put(nullptr, MediaTimeBase);
        if (SUCCEEDED(hr))
            hr = TakeReady();
        // What is left becomes the last frame. After that nothing is added, and the loop waits for
        // each frame in turn.
        if (hr == S_OK && !m_values.empty())
            Begin(m_values.size());
        while (hr == S_OK && !m_coding.empty())
            hr = WriteOldest();
        return hr;
    }
    HRESULT Finish() override
    {
        // Zeros fill the last group, as WriteGroups would leave an incomplete one behind: 5 bytes
        // become 8. The filling counts in the size and the hash.
        m_group.resize((m_group.size() + 3) / 4 * 4);
        HRESULT hr = WriteGroups();
        if (hr != S_OK)
            return hr;
        // The hash covers the frames first and then header and table, though these stand before
        // them in the file. Only after av_md5_final can the whole header be made.
        const std::vector<BYTE> hashed = MakeApeHeader(m_format, m_index, true);
        av_md5_update(m_hash.get(), hashed.data(), hashed.size());
        av_md5_final(m_hash.get(), m_index.hash);
        const std::vector<BYTE> header = MakeApeHeader(m_format, m_index, false);
        // With a spool nothing has been written to the output yet, so the header simply goes first
        // and the sound follows.
        if (!m_spool)
            hr = SeekBytes(0);
        if (SUCCEEDED(hr))
            hr = WriteBytes(header.data(), header.size());
        return hr == S_OK && m_spool ? CopySpool() : hr;
    }
    void OnStop() override
    {
        // The destructor of a future from std::async blocks until its task has ended.
        m_coding.clear(); // waits for what is being coded
        m_values = {};
        m_chain.Reset();
        m_spool.Release();
    }

private:
    struct Frame
    {
        std::future<std::vector<BYTE>> bytes;
        // Kept until the frame is written, since only the last one written sets lastBlocks.
        uint32_t blocks;
    };

    HRESULT TakeReady()
    {
        const size_t full = ApeBlocksPerFrame * static_cast<size_t>(m_format.channels);
        // The chain gives 32-bit samples with the sound in the upper bits. At 16 bits the shift is
        // 16, and 0x12340000 becomes 0x1234 with its sign kept.
        const int shift = 32 - m_format.bits;
        FramePtr frame;
        HRESULT hr = S_OK;
        while (hr == S_OK && m_chain.Take(&frame) == S_OK)
        {
            const auto* samples = reinterpret_cast<const int32_t*>(frame->data[0]);
            const size_t count = static_cast<size_t>(frame->nb_samples) * static_cast<size_t>(m_format.channels);
            m_values.reserve(full + count);
            std::transform(samples, samples + count, std::back_inserter(m_values),
                           [&](int32_t value) { return value >> shift; });
            if (m_values.size() < full)
                continue;
            Begin(full);
            // Waiting here keeps the input from running ahead of the coding, which bounds the
            // memory: at most four frames are under way.
            if (m_coding.size() >= ParallelFrames)
                hr = WriteOldest();
        }
        return hr;
    }
    void Begin(size_t count)
    {
        // The samples behind the frame are copied out before m_values is cut and moved into the
        // task, then become the start of the next frame.
        std::vector<int32_t> rest(m_values.begin() + static_cast<ptrdiff_t>(count), m_values.end());
        m_values.resize(count);
        const auto blocks = static_cast<uint32_t>(count / static_cast<size_t>(m_format.channels));
        // The task owns copies of format and values, so it shares nothing with this object.
        // Without launch::async the work might be put off until get() and run on the calling
        // thread.
        m_coding.push_back(
            {std::async(std::launch::async,
                        [format = m_format, values = std::move(m_values)] { return EncodeApeFrame(format, values); }),
             blocks});
        m_values = std::move(rest);
    }
    HRESULT WriteOldest()
    {
        // Taking the front keeps the frames in the order of the sound, even if a later one is done
        // sooner. An exception from the task comes out of get().
        const std::vector<BYTE> bytes = m_coding.front().bytes.get();
        m_index.lastBlocks = m_coding.front().blocks;
        m_coding.pop_front();
        // Up to three bytes of the frame before may still wait in m_group and count too. Behind a
        // header of 420 bytes, a first frame of 1001 bytes puts the second at 420 + 1000 + 1 =
        // 1421.
        const uint64_t position = GetApeHeaderSize(m_index.room) + m_index.size + m_group.size();
        // The table has 32-bit positions and a fixed number of entries; neither can be extended
        // once sound is written.
        if (m_index.frames.size() >= m_index.room || position > UINT32_MAX)
            return HRESULT_FROM_WIN32(ERROR_FILE_TOO_LARGE);
        m_index.frames.push_back(static_cast<uint32_t>(position));
        m_group.insert(m_group.end(), bytes.begin(), bytes.end());
        return WriteGroups();
    }
    // Whole groups of four; the rest waits for the next frame.
    HRESULT WriteGroups()
    {
        const size_t size = m_group.size() / 4 * 4;
        // Bytes 1 2 3 4 become 4 3 2 1. The hash is taken after this, over the bytes as they stand
        // in the file.
        for (size_t i = 0; i < size; i += 4)
            std::reverse(&m_group[i], &m_group[i] + 4);
        av_md5_update(m_hash.get(), m_group.data(), size);
        m_index.size += size;
        ULONG written = 0;
        HRESULT hr = S_OK;
        if (!m_spool)
            hr = size ? WriteBytes(m_group.data(), size) : S_OK;
        else
        {
            hr = m_spool->Write(m_group.data(), static_cast<ULONG>(size), &written);
            // A stream may take fewer bytes and still report success.
            if (SUCCEEDED(hr) && written != size)
                hr = STG_E_MEDIUMFULL;
        }
        m_group.erase(m_group.begin(), m_group.begin() + static_cast<ptrdiff_t>(size));
        return hr;
    }

    HRESULT OpenSpool()
    {
        const std::wstring path = MakeTempFile(GetTempFolder(), L"APE");
        if (path.empty())
            return STG_E_ACCESSDENIED;
        const HRESULT hr = SHCreateStreamOnFileW(path.c_str(), STGM_READWRITE, &m_spool);
        DeleteFileW(path.c_str()); // it lasts as long as the stream
        return hr;
    }
    HRESULT CopySpool()
    {
        HRESULT hr = m_spool->Seek({0}, STREAM_SEEK_SET, nullptr);
        std::vector<BYTE> buffer(1 << 20);
        while (hr == S_OK)
        {
            ULONG read = 0;
            hr = m_spool->Read(buffer.data(), static_cast<ULONG>(buffer.size()), &read);
            // A short read may come with S_FALSE. As long as it brought bytes they are written and
            // hr is replaced, so only an empty read ends the copy.
            if (FAILED(hr) || !read)
                return FAILED(hr) ? hr : S_OK;
            hr = WriteBytes(buffer.data(), read);
        }
        return hr;
    }
    // Table entries that are left over do no harm.
    uint32_t GetExpectedFrames()
    {
        constexpr int64_t ManyHours = 4096; // more than seven at 44100 Hz
        const CComQIPtr<IMediaSeeking> seeking(GetPin(0)->GetConnected());
        LONGLONG duration = 0;
        // Without a known duration the lower bound is 4096 frames, which makes 8224 entries or
        // 32896 bytes of table.
        const bool isSure = seeking && seeking->GetDuration(&duration) == S_OK && duration > 0;
        // The duration counts in units of 100 ns. av_rescale keeps the product from overflowing,
        // and the 1 added covers the part frame at the end.
        const int64_t frames = av_rescale(duration, m_format.sampleRate, 10000000) / ApeBlocksPerFrame + 1;
        return static_cast<uint32_t>(std::clamp<int64_t>(frames, isSure ? 1 : ManyHours, 1 << 20));
    }

    struct HashDeleter
    {
        void operator()(AVMD5* hash) const { av_free(hash); }
    };
    ApeFormat m_format;
    SoundChain m_chain;
    std::vector<int32_t> m_values; // of the frame that is being filled
    // In the order of the sound, the oldest in front.
    std::deque<Frame> m_coding;
    std::vector<BYTE> m_group; // coded, not written yet
    ApeIndex m_index;
    std::unique_ptr<AVMD5, HashDeleter> m_hash;
    // Null if the output can seek; WriteGroups and Finish choose their way by it.
    CComPtr<IStream> m_spool; // a temporary file
};

const ClassRegistration registration(ClassEntry{CLSID_KaApeEnc, CreateComponent<ApeEncoder>, L"Kavo APE Encoder"});
} // namespace
} // namespace Media
