// Decoders for sound and pictures: whatever the codec library reads becomes PCM or upright YV12.
#include "Media/Component.h"
#include "Media/MediaTransform.h"
#include "Media/StreamDecoders.h"

namespace Media
{
namespace
{
// What both kinds do alike.
template <class Core> class Decoder : public CMediaTransform
{
public:
    Decoder(const wchar_t* name, IUnknown* outer, REFCLSID clsid, AVMediaType kind, const InputOptions& options)
        : CMediaTransform(name, outer, clsid, options), m_kind(kind)
    {
    }

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        // The type becomes a description of the codec library first, so that CanDecode can judge
        // it here just as it judges the connected stream below.
        const MediaStream stream = StreamFromType(type);
        return Core::CanDecode(*stream.parameters, m_kind) ? S_OK : S_FALSE;
    }
    HRESULT OnInputConnected(int input) override
    {
        // Asked again of the stream that the connected input holds. A refusal is a real error code
        // here, since S_FALSE would pass a test with FAILED.
        return Core::CanDecode(*InputStream(input).parameters, m_kind) ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
    }
    std::vector<MediaStream> GetOutputs() override
    {
        // The output is derived from input 0, so there is nothing to offer before that is
        // connected.
        if (!IsInputConnected(0))
            return {};
        return {Core::GetOutput(InputStream(0))};
    }

    HRESULT OnStart() override
    {
        return Guarded([&] {
            // Decoded frames leave through this callback, not as a result of Put. It keeps a bare
            // this, which lasts long enough because the filter owns the core.
            m_core = std::make_unique<Core>(InputStream(0), [this](FramePtr frame, AVRational timeBase) {
                return Deliver(std::move(frame), timeBase);
            });
            return S_OK;
        });
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        // Given anew with each unit, so that the core follows the current segment. Delivered times
        // count from the segment start: if that is 10 s, the start of the file lies at -10 s, and
        // what stands at 12 s in the file belongs at 2 s.
        m_core->SetFileStart(-SegmentStart());
        return Guarded([&] { return m_core->Put(std::move(unit)); });
    }
    HRESULT OnInputEnd(int input) override
    {
        return Guarded([&] { return m_core->End(); });
    }
    void OnStop() override { m_core.reset(); }

private:
    const AVMediaType m_kind;
    // Made by OnStart and dropped by OnStop, so that a run begins with nothing left over from the
    // one before. Process and OnInputEnd use it without a test for null and so need a successful
    // OnStart before them.
    std::unique_ptr<Core> m_core; // of the run
};

// ----------------------------------------------------------------------------------------------------------- sound
class AudioDecoder : public With<Decoder<SoundDecoder>, IFallbackHandling>
{
public:
    AudioDecoder(IUnknown* outer, HRESULT*)
        : With(L"Kavo Audio Decoder 2", outer, CLSID_KavoAudioDecoder2, AVMEDIA_TYPE_AUDIO, {.decodes = true})
    {
    }
    HRESULT SetAbortOnMissingFallback(BOOL) override { return S_OK; }
};

// -------------------------------------------------------------------------------------------------------- pictures
class VideoDecoder : public With<Decoder<PictureDecoder>, ICodecAPI, IVideoDecoderDXVA, ISubpictureDisplay>
{
public:
    // What differs between the registered video decoders: one class serves them all, each under
    // its own id and name.
    struct Row
    {
        CLSID clsid;
        const wchar_t* name;
    };
    // Two inputs: 0 takes the coded pictures and is the only one that reaches the core, 1 takes
    // subpictures.
    VideoDecoder(IUnknown* outer, const Row& row)
        : With(row.name, outer, row.clsid, AVMEDIA_TYPE_VIDEO, {.count = 2, .decodes = true})
    {
    }
    // Decoding always runs on the processor: these settings are taken and have nothing to change.
    HRESULT SetEnabled(BOOL) override { return S_OK; }
    HRESULT FirstMode() override { return S_OK; }
    HRESULT SecondMode() override { return S_OK; }
    HRESULT IsSupported(const GUID*) override { return S_OK; }
    HRESULT IsModifiable(const GUID*) override { return S_OK; }
    HRESULT GetParameterRange(const GUID*, VARIANT*, VARIANT*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetParameterValues(const GUID*, VARIANT**, ULONG*) override { return E_NOTIMPL; }
    HRESULT GetDefaultValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetValue(const GUID*, VARIANT*) override { return E_NOTIMPL; }
    // Succeeds for each setting, so that a caller that sets up its decoder this way can go on. The
    // value is dropped; only null pointers are refused.
    HRESULT SetValue(const GUID* api, VARIANT* value) override { return api && value ? S_OK : E_POINTER; }

protected:
    // The second pin takes the subpictures of discs. They are let through on pins of their own, so here they end.
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        if (input == 0)
            return Decoder::CheckInput(input, type);
        return StreamFromType(type).parameters->codec_id == AV_CODEC_ID_DVD_SUBTITLE ? S_OK : S_FALSE;
    }
    // CheckInput has already narrowed input 1 to a single codec, and no decoder has to be found
    // for it.
    HRESULT OnInputConnected(int input) override { return input == 0 ? Decoder::OnInputConnected(input) : S_OK; }
    HRESULT Process(int input, MediaUnit unit) override
    {
        // Units of input 1 must not get to the core, which was made for the stream of input 0.
        // S_FALSE drops them without reporting a failure.
        return input == 0 ? Decoder::Process(input, std::move(unit)) : S_FALSE;
    }
    // The end of the subpictures may come long before that of the pictures, so it must not finish
    // the core.
    HRESULT OnInputEnd(int input) override { return input == 0 ? Decoder::OnInputEnd(input) : S_OK; }
};
constexpr VideoDecoder::Row VideoDecoders[] = {
    {CLSID_KavoVideoDecoderNew, L"Kavo Video Decoder"},
    {CLSID_KavoVideoDecoderOld, L"Kavo Video Decoder (old)"},
};

const ClassRegistration audio(ClassEntry{CLSID_KavoAudioDecoder2, CreateComponent<AudioDecoder>,
                                         L"Kavo Audio Decoder 2", 0x600000});
const ClassRegistration video(MakeEntries<VideoDecoder, VideoDecoder::Row>(VideoDecoders, 0x600000));
} // namespace
} // namespace Media
