// The filter that encodes pictures and sound as a profile says, and hands the ASF stream to its sinks.
#include "AsfRun.h"
#include "Buffer.h"
#include "DirectShow/Objects.h"
#include "Media/Component.h"
#include "Media/MediaSink.h"
#include "Media/PassFile.h"

#include <algorithm>

namespace WindowsMedia
{
namespace
{
constexpr wchar_t WriterName[] = L"WM ASF Writer";
// Pin indexes. SetInputSetting takes the same numbering from its callers.
constexpr int PictureInput = 0, SoundInput = 1;
// Bits of the content type byte that BufferPass::Notify returns: 0x80 alone means interlaced with
// the top field first, 0xA0 interlaced with the bottom field first.
constexpr BYTE ContentInterlaced = 0x80, ContentBottomFirst = 0x20;

template <class T> HRESULT Answer(T value, T* out)
{
    // The comma expression stores the value and then yields S_OK, so a null out is refused before
    // anything is written.
    return out ? (*out = value, S_OK) : E_POINTER;
}

// What the picture input answers for IAMWMBufferPass: a part of that pin.
class BufferPass final : public IAMWMBufferPass
{
public:
    // The pin is held without a reference. Counting and interface queries go to the pin, so
    // whoever holds this interface holds the pin, and both have one COM identity.
    explicit BufferPass(IPin* pin) : m_pin(pin) {}
    HRESULT QueryInterface(REFIID id, void** out) override { return m_pin->QueryInterface(id, out); }
    ULONG AddRef() override { return m_pin->AddRef(); }
    ULONG Release() override { return m_pin->Release(); }
    HRESULT SetNotify(IAMWMBufferPassCallback* callback) override
    {
        // A null callback ends the notifications: Notify then returns 0 without making a buffer.
        m_callback = callback;
        return S_OK;
    }

    // The content type that the callback gives a picture; 0: none. The buffer is there for that and holds no bytes.
    BYTE Notify(const MediaUnit& picture)
    {
        if (!m_callback)
            return 0;
        // May throw; MarkFields is called within Attempt, which guards it.
        const CComPtr<INSSBuffer3> buffer = MakeBuffer(0);
        REFERENCE_TIME start = picture.Start(), end = picture.End();
        // The callback may put properties on the buffer. The times are local copies, so changes to
        // them do not reach the picture.
        m_callback->Notify(buffer, m_pin, &start, &end);
        BYTE content = 0;
        DWORD size = sizeof content;
        // Content stays 0 if the property is missing or longer than one byte, because GetProperty
        // then fails without writing.
        buffer->GetProperty(WM_SampleExtensionGUID_ContentType, &content, &size);
        return content;
    }

private:
    IPin* const m_pin;
    CComPtr<IAMWMBufferPassCallback> m_callback;
};

// Settings and sinks come on the thread that builds the graph, and count from the next start on.
class AsfWriter final
    : public Media::With<CMediaSink, IFileSinkFilter, IServiceProvider, IConfigAsfWriter2, IWMWriterAdvanced2>
{
public:
    AsfWriter(IUnknown* outer, HRESULT*) : With(WriterName, outer, CLSID_WMAsfWriter, {.count = 2, .paces = true}) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        // With is given the derived interfaces; the ids of their older bases are answered here,
        // from the same object.
        if (id == IConfigAsfWriter::iid)
            return GetInterface(static_cast<IConfigAsfWriter*>(this), out);
        if (id == IWMWriterAdvanced::iid)
            return GetInterface(static_cast<IWMWriterAdvanced*>(this), out);
        return With::NonDelegatingQueryInterface(id, out);
    }
    HRESULT QueryService(REFGUID service, REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // The service id has to be that of IWMWriterAdvanced2, but id may then name any interface
        // that the filter answers.
        return service == IWMWriterAdvanced2::iid ? QueryInterface(id, out) : E_NOINTERFACE;
    }

    // -------------------------------------------------------------------------------------------------------- sinks
    HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE*) override
    {
        return Guarded([&] {
            CComPtr<IWMWriterFileSink> sink;
            HRESULT hr = name ? WMCreateWriterFileSink(&sink) : E_POINTER;
            // The new file is opened before the old sink goes, so a name that cannot be opened
            // leaves the former sink and file name in place.
            if (SUCCEEDED(hr))
                hr = sink->Open(name);
            if (FAILED(hr))
                return hr;
            // m_namedSink already holds the new sink when RemoveSink compares, so it is not
            // cleared. On the first call the old one is null; RemoveSink finds nothing, and its
            // E_INVALIDARG is ignored. The temporary from exchange keeps the old sink alive until
            // the call is over.
            RemoveSink(std::exchange(m_namedSink, sink));
            m_fileName = name;
            return AddSink(sink);
        });
    }
    HRESULT GetCurFile(LPOLESTR* name, AM_MEDIA_TYPE*) override
    {
        return name ? Media::CopyText(m_fileName, name) : E_POINTER;
    }
    HRESULT GetSinkCount(DWORD* count) override { return Answer(static_cast<DWORD>(m_sinks.size()), count); }
    HRESULT GetSink(DWORD index, IWMWriterSink** out) override
    {
        const HRESULT hr = Answer<IWMWriterSink*>(nullptr, out);
        return FAILED(hr) ? hr : index < m_sinks.size() ? m_sinks[index].CopyTo(out) : E_INVALIDARG;
    }
    HRESULT AddSink(IWMWriterSink* sink) override
    {
        return sink ? Guarded([&] { return m_sinks.emplace_back(sink), S_OK; }) : E_POINTER;
    }
    HRESULT RemoveSink(IWMWriterSink* sink) override
    {
        // Otherwise the next SetFileName would try to take out a sink that has already gone.
        if (sink == m_namedSink.p)
            m_namedSink = nullptr;
        // erase_if gives the number removed: a sink that was added twice goes in one call, and an
        // unknown one gives E_INVALIDARG.
        return std::erase_if(m_sinks, [&](const auto& held) { return held.p == sink; }) ? S_OK : E_INVALIDARG;
    }

    // ----------------------------------------------------------------------------------------------------- settings
    HRESULT ConfigureFilterUsingProfile(IWMProfile* profile) override
    {
        // Read into a local first: a profile that fails to read changes neither m_profile nor
        // m_streams.
        Streams streams;
        const HRESULT hr = profile ? ReadStreams(*profile, &streams) : E_POINTER;
        if (FAILED(hr))
            return hr;
        m_profile = profile;
        m_streams = streams;
        return S_OK;
    }
    HRESULT GetCurrentProfile(IWMProfile** out) override { return m_profile.CopyTo(out); }
    HRESULT StreamNumFromPin(IPin* pin, WORD* number) override
    {
        // The number is the one from the profile, not the pin's index. A pin whose stream the
        // profile lacks gets E_INVALIDARG.
        if (pin == GetPin(PictureInput) && m_streams.picture)
            return Answer(m_streams.picture->number, number);
        return pin == GetPin(SoundInput) && m_streams.sound ? Answer(m_streams.sound->number, number) : E_INVALIDARG;
    }
    HRESULT SetIndexMode(BOOL index) override { return m_hasIndex = index, S_OK; }
    HRESULT GetIndexMode(BOOL* index) override { return Answer<BOOL>(m_hasIndex, index); }
    HRESULT SetParam(DWORD parameter, DWORD value, DWORD) override
    {
        if (parameter != AM_CONFIGASFWRITER_PARAM_MULTIPASS)
            return E_INVALIDARG;
        // Any value but 0 starts over with the first pass, even if the second was due.
        m_pass = value ? 1 : 0;
        return S_OK;
    }
    HRESULT GetParam(DWORD parameter, DWORD* value, DWORD* second) override
    {
        if (second)
            *second = 0;
        return parameter == AM_CONFIGASFWRITER_PARAM_MULTIPASS ? Answer<DWORD>(m_pass != 0, value) : E_INVALIDARG;
    }
    // Passing the present mode back to SetParam turns a due pass 2 into pass 1 and leaves
    // single-pass mode (0) as it is.
    HRESULT ResetMultiPassState() override { return SetParam(AM_CONFIGASFWRITER_PARAM_MULTIPASS, m_pass != 0, 0); }
    // Nothing is ever dropped to keep up with a source.
    HRESULT SetLiveSource(BOOL live) override { return live ? E_INVALIDARG : S_OK; }
    HRESULT SetInputSetting(DWORD input, LPCWSTR name, WMT_ATTR_DATATYPE type, const BYTE* value, WORD size) override
    {
        if (!name || !value)
            return E_POINTER;
        if (input != PictureInput || std::wstring_view(name) != g_wszInterlacedCoding || type != WMT_TYPE_BOOL ||
            size != sizeof(BOOL))
            return E_INVALIDARG;
        // A BYTE pointer promises no alignment for a BOOL, so the bytes are tested one by one; any
        // that is not 0 means TRUE.
        m_heedsContentType = std::any_of(value, value + size, [](BYTE part) { return part != 0; });
        return S_OK;
    }

    HRESULT Stop() override
    {
        // BreakOff comes before the base's Stop, and the run itself stays until OnStop, since the
        // inputs may still be using its tracks.
        if (m_run) // the inputs may wait for a sink
            m_run->BreakOff();
        return CMediaSink::Stop();
    }

protected:
    HRESULT CheckInput(int input, const CMediaType& type) override
    {
        const bool isSound = type.majortype == MEDIATYPE_Audio &&
                             (type.subtype == MEDIASUBTYPE_PCM || type.subtype == MEDIASUBTYPE_IEEE_FLOAT);
        const bool isPicture = HasPictures(type);
        // A type that does not fit is answered with S_FALSE, not with an error. Sound has to be
        // uncompressed, PCM or float.
        return (input == PictureInput ? isPicture : isSound) ? S_OK : S_FALSE;
    }
    std::vector<CMediaType> GetInputTypes(int input) override
    {
        return {input == PictureInput ? VideoStream(320, 240, {1, 1}, {25, 1}).type : PcmStream(44100, 2, 16).type};
    }
    HRESULT QueryInput(int input, REFIID id, void** out) override
    {
        return input == PictureInput && id == IAMWMBufferPass::iid ? GetInterface(&m_bufferPass, out) : E_NOINTERFACE;
    }

    // ------------------------------------------------------------------------------------------------------- a run
    HRESULT OnStart() override
    {
        // Stands for a failure that no Attempt has recorded, so that OnAllEnded has an error to
        // hand to the run.
        m_error = E_FAIL;
        m_position = 0;
        m_hasData = m_isComplete = false;
        const AsfRun::Plan plan = MakePlan();
        // The first pass plans no sound, so a graph with sound alone has an empty plan there. It
        // must still run to its end for the second pass to come.
        if (!plan.picture && !plan.sound && m_pass != 1)
            return VFW_E_NOT_CONNECTED;
        // The run gets a copy of the sink list, which is why later changes wait for the next
        // start. In pass 1 it gets no list at all and writes no file.
        m_run = std::make_unique<AsfRun>(plan, m_pass == 1 ? std::nullopt : std::optional(m_sinks), m_position,
                                         [this] { return IsStopping(); });
        return S_OK;
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        Media::Track* const track = GetTrack(input);
        // A stream that the run lacks, such as sound in pass 1, is not counted as data.
        if (!track)
            return S_FALSE;
        m_hasData = true;
        return Attempt([&] {
            if (input == PictureInput)
                MarkFields(unit);
            return track->Put(std::move(unit));
        });
    }
    HRESULT OnInputEnd(int input) override
    {
        Media::Track* const track = GetTrack(input);
        // The end of an input without a track is no failure; there is nothing to flush.
        return track ? Attempt([&] { return track->End(); }) : S_OK;
    }
    HRESULT Finish() override
    {
        const HRESULT hr = Attempt([&] {
            // Pass 1 has no file to finish; what matters is whether its statistics could be
            // stored. In the other modes a run that got no unit fails with ERROR_INVALID_DATA
            // instead of finishing a file.
            if (m_pass == 1)
                return m_statistics.CheckSpace();
            return m_hasData ? m_run->Finish() : HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        });
        // OnStop reads this to decide whether the next pass is due.
        m_isComplete = SUCCEEDED(hr);
        return hr;
    }
    void OnAllEnded() override
    {
        // A failure goes to the run, and through it to the sinks. A completed first pass sends its
        // own event in place of the base's handling, so the application knows that it has to run
        // the graph again.
        if (HasFailed())
            m_run->Fail(m_error);
        else if (m_pass == 1)
            NotifyEvent(EC_PREPROCESS_COMPLETE, 0, 0);
        else
            CMediaSink::OnAllEnded();
    }
    void OnStop() override
    {
        m_run.reset();
        // A pass that failed or was stopped early is repeated at the next start; single-pass mode
        // stays 0.
        if (m_pass == 0 || !m_isComplete)
            return;
        // 1 becomes 2, which reads the statistics. 2 becomes 1, and the used statistics are
        // removed, so the filter is ready for another file.
        m_pass = m_pass == 1 ? 2 : 1;
        if (m_pass == 1)
            m_statistics.Remove();
    }

    // Each unit moves the position, if only by a tick, and so does each that is written: whoever watches it takes a
    // standstill for a hang, and one input may be seconds behind the other, or a picture stand for long.
    void OnProcessed(REFERENCE_TIME start) override
    {
        REFERENCE_TIME before = m_position;
        // With the segment at 0 and the position at 1000, a unit that starts at 400 gives 1001 and
        // one at 5000 gives 5000, so it does not go back. If another thread changed the position
        // meanwhile, the exchange fails, reloads before, and the sum is done again.
        while (!m_position.compare_exchange_weak(before, std::max(before + 1, SegmentStart() + start)))
        {
        }
    }
    REFERENCE_TIME GetPosition() override { return m_position; }

private:
    AsfRun::Plan MakePlan()
    {
        AsfRun::Plan plan{.hasIndex = m_hasIndex};
        // A stream is planned if the profile has it and its pin is connected; either one missing
        // leaves it out of the file.
        if (m_streams.picture && IsInputConnected(PictureInput))
        {
            const MediaStream source = InputStream(PictureInput);
            plan.picture = PlanPicture(*m_streams.picture, Media::GetPictureFormat(source));
            plan.sourceRate = source.frameRate;
            AddPass(plan.picture->encoder);
        }
        if (m_streams.sound && IsInputConnected(SoundInput) && m_pass != 1)
        {
            plan.sound = PlanSound(*m_streams.sound, plan.picture.has_value());
            // The lower stream number goes first; without pictures it is the sound. A planned
            // picture implies m_streams.picture, so the dereference holds.
            plan.isSoundFirst = !plan.picture || m_streams.sound->number < m_streams.picture->number;
        }
        return plan;
    }
    void AddPass(Media::PictureEncoderSettings& encoder)
    {
        // Settings without a bitrate stay as they are, even when two passes were asked for.
        if (m_pass == 0 || !encoder.bitrate)
            return;
        // The file is created for pass 1 alone; creating it again for pass 2 would lose what that
        // pass reads.
        if (m_pass == 1)
            m_statistics.Create();
        encoder.pass = m_pass;
        encoder.statistics = m_statistics.Path();
    }

    // Needs a run, so it may be called between OnStart and OnStop. Null means that the run has no
    // such stream.
    Media::Track* GetTrack(int input) const { return input == PictureInput ? m_run->Picture() : m_run->Sound(); }
    // A picture that tells its fields itself knows better than the callback.
    void MarkFields(MediaUnit& picture)
    {
        // The callback hears of each picture even when the setting is off; then its answer is
        // ignored.
        const BYTE content = m_bufferPass.Notify(picture);
        if (m_heedsContentType && content & ContentInterlaced && !Media::IsInterlaced(*picture.frame))
            Media::SetFields(*picture.frame, true, !(content & ContentBottomFirst));
    }
    // Finds the true reason of a failure, and keeps it for the sinks' callbacks.
    template <class Work> HRESULT Attempt(const Work& work)
    {
        const HRESULT hr = Guarded(work);
        if (SUCCEEDED(hr))
            return hr;
        // An encoder that cannot store its statistics may report something vague, so in pass 1
        // lack of space is looked for first. Otherwise the sinks are asked by way of Explain.
        const HRESULT space = m_pass == 1 ? m_statistics.CheckSpace() : S_OK;
        return m_error = FAILED(space) ? space : m_run->Explain(hr);
    }

    Sinks m_sinks;
    CComPtr<IWMWriterFileSink> m_namedSink; // the one that came with the file name
    std::wstring m_fileName;
    CComPtr<IWMProfile> m_profile;
    Streams m_streams;
    bool m_hasIndex = true;
    bool m_heedsContentType = false;
    // Base classes are built before members, so GetPin can be called here.
    BufferPass m_bufferPass{GetPin(PictureInput)};
    int m_pass = 0; // that runs or comes next, 1 or 2; 0: there is only one
    // Belongs to the filter and not to the run, because pass 2 needs it after the run of pass 1
    // has gone.
    Media::PassFile m_statistics;

    // A run.
    std::unique_ptr<AsfRun> m_run;
    std::atomic<HRESULT> m_error{E_FAIL};
    std::atomic<REFERENCE_TIME> m_position{0};
    std::atomic<bool> m_hasData{false}, m_isComplete{false};
};

const ClassRegistration registration({CLSID_WMAsfWriter, CreateComponent<AsfWriter>, WriterName});
} // namespace
} // namespace WindowsMedia
