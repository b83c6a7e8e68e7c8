// Muxers and packagers over the codec library's containers.
#include "Media/Component.h"
#include "Media/FileMuxer.h"
#include "Media/MediaTransform.h"
#include "Packagers.h"

#include <KavoEncoder.h>

namespace Media
{
namespace
{
// Muxer keeps a reference to its row, not a copy, so a row must live as long as the filters made
// from it; the tables here are constants for that reason.
struct MuxerRow
{
    CLSID clsid;
    const wchar_t* name;
    const char* container;
    AVCodecID onlyCodec; // AV_CODEC_ID_NONE: whatever the container holds
};
constexpr MuxerRow Muxers[] = {
    {KavoDigital::CLSID_KavoDigital_MP4Muxer, L"Kavo Digital MP4 Muxer", "ipod", AV_CODEC_ID_NONE},
};
constexpr MuxerRow Adts{"{0B6F0A52-5E8C-4D8B-9C0A-7D35C3B1E703}"_guid, L"ADTS Packager", "adts", AV_CODEC_ID_AAC};

// Writes on the threads of the encoders: a thread of its own would be woken for every little packet.
class Muxer : public CMediaTransform
{
public:
    // A row without a fixed codec sets grows; the ADTS row, tied to AAC, leaves it off.
    Muxer(IUnknown* outer, const MuxerRow& row)
        : CMediaTransform(row.name, outer, row.clsid,
                          {.grows = row.onlyCodec == AV_CODEC_ID_NONE,
                           .encoderDelay = true,
                           .paces = true,
                           .texts = true,
                           .needsData = true}),
          m_row(row)
    {
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        const AVCodecID codec = StreamFromType(type).parameters->codec_id;
        // A fixed codec decides alone here, and the container's own list isn't asked.
        if (m_row.onlyCodec != AV_CODEC_ID_NONE)
            return codec == m_row.onlyCodec ? S_OK : S_FALSE;
        const AVOutputFormat* container = av_guess_format(m_row.container, nullptr, nullptr);
        // The library answers 1 for a codec that fits, 0 for one that doesn't and a negative error
        // where it can't tell. Comparing with 1 refuses the unknown case too, so it fails while
        // connecting and not in the middle of a file.
        return codec != AV_CODEC_ID_NONE && avformat_query_codec(container, codec, FF_COMPLIANCE_NORMAL) == 1 ? S_OK
                                                                                                              : S_FALSE;
    }
    std::vector<MediaStream> GetOutputs() override { return {ByteStream()}; }

    HRESULT OnStart() override
    {
        return Guarded([&] {
            HRESULT hr = m_muxer.Create(m_row.container, BytesIo(), CanSeekBytes());
            // Maps inputs to streams of the file. Unconnected inputs keep -1 and get no stream, so
            // the two numberings can differ and an input's number must not be used as a stream's.
            m_streams.assign(static_cast<size_t>(GetInputCount()), -1);
            for (int i = 0; SUCCEEDED(hr) && i < GetInputCount(); ++i)
            {
                if (!IsInputConnected(i))
                    continue;
                const MediaStream stream = InputStream(i);
                const auto [language, name] = InputLanguage(i);
                hr = m_muxer.AddStream(*stream.parameters, stream.timeBase, &m_streams[static_cast<size_t>(i)],
                                       Utf8FromWide(language), Utf8FromWide(name), stream.frameRate);
            }
            return hr;
        });
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        // Decoded frames are refused: nothing here encodes.
        if (!unit.packet)
            return E_UNEXPECTED;
        // One FileMuxer serves the threads of all inputs, so writing a packet and ending a stream
        // exclude each other.
        const std::lock_guard lock(m_muxerLock);
        return m_muxer.Write(m_streams[static_cast<size_t>(input)], std::move(unit.packet), unit.timeBase);
    }
    HRESULT OnInputEnd(int input) override
    {
        const std::lock_guard lock(m_muxerLock);
        return m_muxer.End(m_streams[static_cast<size_t>(input)]);
    }
    HRESULT Finish() override { return m_muxer.Finish(); }
    void OnStop() override { m_muxer.Close(); }

private:
    const MuxerRow& m_row;
    std::mutex m_muxerLock; // the inputs have a thread each
    FileMuxer m_muxer;
    std::vector<int> m_streams;
};

constexpr MuxerRow FlvMuxers[] = {{CLSID_KavoFLVMuxer, L"Kavo FLV Muxer", "flv", AV_CODEC_ID_NONE}};

class FlvMuxer : public With<Muxer, IKaFlvMuxer>
{
public:
    using With::With;
    HRESULT SetMode(LONG mode) override { return mode == 1 ? S_OK : E_INVALIDARG; } // the only one there is

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        // The rate matters for MP3 alone: MP3 at 32000 Hz is turned down here, while another codec
        // at 32000 Hz goes on to the container's check in Muxer. The four rates are those let
        // through for MP3.
        const MediaStream stream = StreamFromType(type);
        const int rate = stream.parameters->sample_rate;
        const bool hasPlace = rate == 11025 || rate == 22050 || rate == 44100 || rate == 48000;
        return stream.parameters->codec_id != AV_CODEC_ID_MP3 || hasPlace ? Muxer::CheckInput(input, type) : S_FALSE;
    }
};

const ClassRegistration registration(MakeEntries<Muxer, MuxerRow>(Muxers));
const ClassRegistration flvRegistration(MakeEntries<FlvMuxer, MuxerRow>(FlvMuxers));
} // namespace

HRESULT CreateAdtsPackager(IUnknown** out)
{
    // Adts stands in neither of the registered tables above, so this function hands its row to the
    // filter directly.
    return CreateFilter<Muxer>(nullptr, IID_PPV_ARGS(out), Adts);
}
} // namespace Media
