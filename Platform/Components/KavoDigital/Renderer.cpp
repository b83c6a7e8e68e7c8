// The sink that makes whole files: scales, filters, encodes, multiplexes and writes what a profile asks for.
#include "RenderPlan.h"

#include "Media/Component.h"
#include "Media/FileTarget.h"
#include "Media/MediaInput.h"
#include "Media/MediaSink.h"
#include "Media/PassFile.h"
#include "DirectShow/Objects.h"
#include "DirectShow/Seeking.h"

#include <algorithm>

namespace Encoder
{
namespace
{
using Media::Track, Media::TrackPtr, Media::TrackTarget, Media::TrackTexts;

// ------------------------------------------------------------------------------------------------------ inner graph
// What is asked about the run while the sink's own position is still 0.
struct Progress
{
    // Written by the threads of the run and read by whoever asks the inner graph, without a lock
    // between them, so both are atomic. The position counts from the start of the range and not
    // from that of the source.
    std::atomic<REFERENCE_TIME> position{0}, duration{0};
};

// Stands in the inner graph and answers for the muxer of the running file.
class MuxerView final : public CBaseFilter
{
public:
    // The view owns a share of the progress, so an inner graph that somebody still holds after the
    // renderer is gone reads valid memory.
    explicit MuxerView(std::shared_ptr<const Progress> progress)
        : CBaseFilter(L"Muxer", nullptr, &m_filterLock, KavoDigital::CLSID_KavoDigital_MP4Muxer), m_seeking(*this),
          m_progress(std::move(progress))
    {
    }
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        return id == IMediaSeeking::iid ? GetInterface(static_cast<IMediaSeeking*>(&m_seeking), out)
                                        : CBaseFilter::NonDelegatingQueryInterface(id, out);
    }
    int GetPinCount() override { return 0; }
    CBasePin* GetPin(int) override { return nullptr; }

private:
    // Not an object of its own: its IUnknown is the view's, so a caller that holds only
    // IMediaSeeking keeps the whole filter alive.
    struct Seeking final : CSeekingGroup
    {
        explicit Seeking(MuxerView& view) : owner(view) {}
        HRESULT QueryInterface(REFIID id, void** out) override { return owner.NonDelegatingQueryInterface(id, out); }
        ULONG AddRef() override { return owner.NonDelegatingAddRef(); }
        ULONG Release() override { return owner.NonDelegatingRelease(); }
        HRESULT GetCapabilities(DWORD* capabilities) override
        {
            if (!capabilities)
                return E_POINTER;
            *capabilities = AM_SEEKING_CanGetCurrentPos | AM_SEEKING_CanGetDuration;
            return S_OK;
        }
        HRESULT GetCurrentPosition(LONGLONG* current) override { return Answer(owner.m_progress->position, current); }
        HRESULT GetDuration(LONGLONG* duration) override { return Answer(owner.m_progress->duration, duration); }
        List GetSeekings() override { return {}; }
        static HRESULT Answer(REFERENCE_TIME value, LONGLONG* out)
        {
            if (!out)
                return E_POINTER;
            *out = value;
            return S_OK;
        }
        // A plain reference and no counted one: the view contains this object, and a counted one
        // would keep the view alive forever.
        MuxerView& owner;
    };

    CCritSec m_filterLock;
    Seeking m_seeking;
    const std::shared_ptr<const Progress> m_progress;
};

// --------------------------------------------------------------------------------------------------------- renderer
enum class StreamKind
{
    Picture,
    Sound,
    CodedSound, // passed through
    Subtitle,
    Unknown,
};
// Raw pictures are told by the codec, subtitles by either the major type or the codec type. Sound
// counts as PCM only if FFmpeg knows an exact sample size and the subtype agrees: 16-bit PCM gives
// 16 and passes, AAC gives 0 and is unknown. Mu-law gives 8, so there the subtype alone decides.
StreamKind GetKind(const MediaStream& stream)
{
    const AVCodecParameters& parameters = *stream.parameters;
    if (parameters.codec_id == AV_CODEC_ID_RAWVIDEO)
        return StreamKind::Picture;
    if (stream.type.majortype == MEDIATYPE_Subtitle || parameters.codec_type == AVMEDIA_TYPE_SUBTITLE)
        return StreamKind::Subtitle;
    if (parameters.codec_id == AV_CODEC_ID_AC3)
        return StreamKind::CodedSound;
    return parameters.codec_type == AVMEDIA_TYPE_AUDIO && av_get_exact_bits_per_sample(parameters.codec_id) > 0 &&
                   (stream.type.subtype == MEDIASUBTYPE_PCM || stream.type.subtype == MEDIASUBTYPE_IEEE_FLOAT)
               ? StreamKind::Sound
               : StreamKind::Unknown;
}

// Settings come on the thread that builds the graph, while nothing runs.
class Renderer final : public Media::With<CMediaSink, IFileSinkFilter, ICustomFileWriterSink, IKDProfileExchange,
                                          KavoDigital::IKDRenderer>
{
public:
    Renderer(IUnknown* outer, HRESULT*)
        : With(L"Kavo Digital Renderer", outer, KavoDigital::CLSID_KavoDigital_Renderer,
               {.grows = true, .paces = true, .texts = true, .needsData = true})
    {
    }

    // Whoever takes it out wants the file.
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override
    {
        // A null graph means that the filter is being taken out. The target then loses the stream
        // that SetSinkStream gave it; joining a graph leaves the stream alone.
        if (!graph)
            m_target.SetStream(nullptr);
        return CMediaSink::JoinFilterGraph(graph, name);
    }

    HRESULT SetFileName(LPCOLESTR name, const AM_MEDIA_TYPE*) override { return m_target.SetFileName(name); }
    HRESULT GetCurFile(LPOLESTR* path, AM_MEDIA_TYPE* type) override { return m_target.GetCurFile(path, type); }
    HRESULT SetSinkStream(IStream* stream) override { return m_target.SetStream(stream); }

    HRESULT GetProfile(IKDProfile** out) override
    {
        // The caller gets a reference of its own. Before a profile is set this is S_OK with null.
        const CAutoLock lock(&m_profileLock);
        return m_profile.CopyTo(out);
    }
    HRESULT SetProfile(IKDProfile* profile) override
    {
        // Declared before the lock and so destroyed after it: the swap leaves the old profile in
        // here, and its last Release runs outside the lock. Null is taken too, and OnStart then
        // refuses to run.
        CComPtr<IKDProfile> taken(profile);
        const CAutoLock lock(&m_profileLock);
        m_profile.Swap(taken);
        return S_OK;
    }

    // No clock and no window: there is nothing to switch.
    HRESULT SetPreview(BOOL) override { return S_OK; }
    HRESULT SetSync(KavoDigital::SyncMode) override { return S_OK; }
    HRESULT GetInnerGraph(IFilterGraph** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const CAutoLock lock(&m_profileLock);
            // Built when first asked for and then kept, so later callers get the same graph. It
            // stays right from run to run, since the progress behind it is reset and not replaced.
            if (!m_innerGraph)
            {
                CComPtr<IFilterGraph> graph;
                // The smart pointer holds the only reference until AddFilter takes another; if
                // anything fails before that, the view goes with it.
                const CComPtr<IBaseFilter> view(new MuxerView(m_progress));
                HRESULT hr = graph.CoCreateInstance(CLSID_FilterGraph);
                if (SUCCEEDED(hr))
                    hr = graph->AddFilter(view, L"Muxer");
                if (FAILED(hr))
                    return hr;
                // Kept only once the view is inside: after a failure the member is still null and
                // the next call tries again.
                m_innerGraph = graph;
            }
            return m_innerGraph.CopyTo(out);
        });
    }

protected:
    HRESULT CheckInput(int, const CMediaType& type) override
    {
        // S_FALSE turns the type down, so a connected input has a kind that MakeTracks knows.
        return GetKind(StreamFromType(type)) != StreamKind::Unknown ? S_OK : S_FALSE;
    }
    // A profile that doesn't fit the pictures is told at once.
    HRESULT OnInputConnected(int input) override
    {
        return Guarded([&] {
            const MediaStream stream = InputStream(input);
            // Only a trial: the plan is thrown away, and a misfit shows by what PlanPicture
            // throws. The container isn't settled before OnStart, hence the empty name. Without a
            // profile nothing is tested yet.
            if (const CComPtr<IKDProfile> profile = Profile(); profile && GetKind(stream) == StreamKind::Picture)
                RenderPlan(profile).PlanPicture(Media::GetPictureFormat(stream), "");
            return S_OK;
        });
    }

    HRESULT OnStart() override
    {
        return Guarded([&]() -> HRESULT {
            // Reset first, so that the inner graph doesn't show the end of the last run while this
            // one starts, even if the start fails.
            m_progress->position = m_progress->duration = 0;
            m_hasBegun = false;
            const CComPtr<IKDProfile> profile = Profile();
            if (!profile)
                return E_UNEXPECTED;
            m_plan = std::make_unique<RenderPlan>(profile);
            // Passed on as a question and not as a value, so that the target sees a stop that
            // comes later.
            const auto isStopping = [this] { return IsStopping(); };
            bool hasPicture = false;
            for (int i = 0; i < GetInputCount(); ++i)
                hasPicture |= IsInputConnected(i) && GetKind(InputStream(i)) == StreamKind::Picture;
            const std::wstring path = m_target.Path();
            m_container = m_plan->GetContainer(path, hasPicture); // it also shapes the pictures of the first pass
            // The first pass has no muxer and never starts the target: only statistics come out of
            // it.
            if (m_plan->Mode() == KDRateControl_TwoPassFirst)
            {
                m_file = std::make_unique<TrackTarget>(nullptr, m_progress->position, isStopping);
                return S_OK;
            }
            // Only a target with a path can be opened again for reading. For a stream the muxer
            // gets an empty function instead.
            const std::function<IoPtr()> readBack = [this] { return m_target.ReadBack(); };
            // The order matters: the muxer writes through the target's Io, and the tracks write
            // through the muxer.
            HRESULT hr = m_target.Start();
            if (SUCCEEDED(hr))
                hr = m_muxer.Create(m_container, m_target.Io(), m_target.CanSeek(), path.empty() ? nullptr : readBack);
            if (SUCCEEDED(hr))
                m_file = std::make_unique<TrackTarget>(&m_muxer, m_progress->position, isStopping);
            return hr;
        });
    }
    HRESULT Process(int input, MediaUnit unit) override
    {
        Begin();
        Track* const track = m_tracks[static_cast<size_t>(input)].get();
        // Only subtitles are cut here. One that lies wholly behind the range is dropped with S_OK,
        // while an input without a track answers S_FALSE.
        const bool isThere = GetKind(InputStream(input)) != StreamKind::Subtitle || CutSubtitle(unit);
        const HRESULT hr = !track ? S_FALSE : isThere ? track->Put(std::move(unit)) : S_OK;
        return FAILED(hr) ? Explain(hr) : hr;
    }
    HRESULT OnInputEnd(int input) override
    {
        // An input can end without having sent anything. Without this call there might be no
        // tracks yet, and the index below would reach into an empty vector.
        Begin();
        Track* const track = m_tracks[static_cast<size_t>(input)].get();
        const HRESULT hr = track ? track->End() : S_OK;
        return FAILED(hr) ? Explain(hr) : S_OK;
    }
    HRESULT Finish() override
    {
        if (m_plan->Mode() == KDRateControl_TwoPassFirst)
            return m_statistics.CheckSpace();
        // Each track has to hand over what it still holds before the muxer closes the file.
        for (const TrackPtr& track : m_tracks)
        {
            const HRESULT hr = track ? track->Complete() : S_OK;
            if (FAILED(hr))
                return Explain(hr);
        }
        const HRESULT hr = m_muxer.Finish();
        // Called even if the muxer failed, and its error goes first: when a write fails, the
        // target knows the cause and the muxer only the consequence.
        const HRESULT written = m_target.Finish();
        return FAILED(written) ? written : hr;
    }
    // Broken off: what is there gets its end, so that it plays as far as it goes.
    void OnStop() override
    {
        const bool isWanted = !m_target.IsDeleted();
        for (const TrackPtr& track : m_tracks)
        {
            if (track && isWanted)
                track->BreakOff();
        }
        // The tracks go before the muxer is closed, and the muxer before the target is finished,
        // as each writes through the next.
        m_tracks.clear();
        if (isWanted)
            m_muxer.Finish(true);
        m_muxer.Close();
        m_target.Finish();
        // The statistics of a first pass have to outlast its stop, because the second pass reads
        // them. There is no plan if no run ever got as far as making one.
        if (m_plan && m_plan->Mode() == KDRateControl_TwoPassSecond)
            m_statistics.Remove();
    }

    REFERENCE_TIME GetPosition() override
    {
        // Read once, so that the test and the sum see the same value. With a range from 10 s and 3
        // s written the answer is 130,000,000 units, or 13 s; before the first progress it is 0
        // and not 10 s.
        const REFERENCE_TIME position = m_progress->position;
        return position > 0 ? SegmentStart() + position : 0;
    }

private:
    CComPtr<IKDProfile> Profile()
    {
        // A counted copy, so SetProfile can't take the profile away from whoever works with it.
        const CAutoLock lock(&m_profileLock);
        return m_profile;
    }

    // With the first data it is known where the range starts. Whoever comes meanwhile waits.
    void Begin()
    {
        // Held until the tracks and chapters are there: an input that comes second must not look
        // into the vector while it is being filled.
        const std::lock_guard lock(m_beginLock);
        if (std::exchange(m_hasBegun, true))
            return;
        const REFERENCE_TIME length = GetLength();
        m_progress->duration = length;
        MakeTracks();
        // In a first pass the muxer isn't created, so there is nothing to put chapters into.
        std::vector<Chapter> chapters = m_muxer.Context() ? m_plan->GetChapters() : std::vector<Chapter>();
        // In MP4 one behind the end would make the film longer.
        std::erase_if(chapters, [=](const Chapter& chapter) { return length > 0 && chapter.start >= length; });
        for (size_t i = 0; i < chapters.size(); ++i)
        {
            const REFERENCE_TIME start = chapters[i].start;
            // A chapter lasts until the next one, the last until the end of the range. Starts at 0
            // and 300 s in 500 s give 0 to 300 and 300 to 500. If the length is unknown, and so 0,
            // the last one ends where it starts.
            const REFERENCE_TIME end = i + 1 < chapters.size() ? chapters[i + 1].start : std::max(start, length);
            const HRESULT hr = m_muxer.AddChapter(start, end, Utf8FromWide(chapters[i].name));
            if (FAILED(hr))
                AtlThrow(hr);
        }
    }
    // Of the range.
    REFERENCE_TIME GetLength()
    {
        // Stays 0 if nobody can tell the duration, and the length is then 0, which Begin takes for
        // unknown. With 100 s of source and a range from 20 s to 60 s the result is 40 s; with an
        // open end it is 80 s.
        LONGLONG duration = 0;
        CComPtr<IMediaSeeking> seeking;
        if (SUCCEEDED(QueryInterface(IMediaSeeking::iid, reinterpret_cast<void**>(&seeking))))
            seeking->GetDuration(&duration);
        return std::max<REFERENCE_TIME>(0, std::min(duration, SegmentStop()) - SegmentStart());
    }

    // Pictures and sounds are cut to the range before they come here. False when nothing is left.
    bool CutSubtitle(MediaUnit& unit) const
    {
        // INT64_MAX stands for an open end and has to stay as it is; less the start it would be an
        // ordinary limit. Unit times count from the start of the range: with 40 s of length a
        // subtitle from 38 to 45 s is shortened to 2 s, and one at 40 s is dropped. One without a
        // time passes.
        const REFERENCE_TIME length = SegmentStop() == INT64_MAX ? INT64_MAX : SegmentStop() - SegmentStart();
        const REFERENCE_TIME start = unit.Start();
        if (unit.packet && start != NoMediaTime && start < length && unit.End() > length)
            unit.packet->duration = FromMediaTime(length - start, unit.timeBase);
        return start == NoMediaTime || start < length;
    }

    // What the profile has no room for stays without a track.
    void MakeTracks()
    {
        const RenderPlan& plan = *m_plan;
        const bool isStatistics = plan.Mode() == KDRateControl_TwoPassFirst;
        m_tracks.clear();
        // One slot for each input, connected or not, because Process and OnInputEnd index by
        // input.
        m_tracks.resize(static_cast<size_t>(GetInputCount()));
        bool hasPicture = false;
        LONG sounds = 0, subtitles = 0;
        for (int i = 0; i < GetInputCount(); ++i)
        {
            if (!IsInputConnected(i))
                continue;
            const MediaStream stream = InputStream(i);
            TrackPtr& track = m_tracks[static_cast<size_t>(i)];
            const StreamKind kind = GetKind(stream);
            if (isStatistics && kind != StreamKind::Picture)
                continue;
            switch (kind)
            {
            case StreamKind::Picture:
                // The first connected picture gets the track; further ones stay null and their
                // data are dropped.
                if (!std::exchange(hasPicture, true))
                    track = MakePictureTrack(*m_file, PlanPicture(stream), stream.frameRate);
                break;
            case StreamKind::Sound:
                // PCM and coded sound share this counter, which also grows past the limit. With a
                // limit of 1, PCM on the first input gets index 0 and AC-3 on the second gets no
                // track.
                if (sounds++ < plan.GetSoundLimit())
                    track = MakeSoundTrack(*m_file, PlanSound(plan, sounds - 1, stream), GetTexts(i));
                break;
            case StreamKind::CodedSound:
                if (sounds++ < plan.GetSoundLimit())
                    track = MakeCodedSoundTrack(*m_file, stream, m_container, PlanSound(plan, sounds - 1, stream),
                                                GetTexts(i));
                break;
            case StreamKind::Subtitle:
                if (subtitles++ < plan.GetSubpictureLimit())
                    track = MakeSubtitleTrack(*m_file, stream, m_container, GetTexts(i));
                break;
            default:
                break;
            }
        }
    }
    // A name that repeats the language is none: then the source's own stays.
    TrackTexts GetTexts(int input)
    {
        // With "German" as both language and name, the source's name is used. The default and
        // forced flags come from the source in either case.
        const auto [language, name] = InputLanguage(input);
        const SourceTexts source = FindSourceTexts(GetPin(input));
        return {language, name == language ? source.name : name, source.isDefault, source.isForced};
    }
    PicturePlan PlanPicture(const MediaStream& stream)
    {
        PicturePlan plan = m_plan->PlanPicture(Media::GetPictureFormat(stream), m_container);
        m_plan->Decorate(plan, SegmentStart());
        plan.isRange = SegmentStart() > 0;
        const bool isFirst = m_plan->Mode() == KDRateControl_TwoPassFirst;
        if (isFirst)
        {
            // Made anew for each first pass. The object outlives the run, so a second pass on the
            // same renderer finds the path here.
            m_statistics.Create();
            m_plan->TellStatistics(m_statistics.Path());
        }
        else if (m_plan->Mode() != KDRateControl_TwoPassSecond || !plan.encoder.bitrate || m_statistics.Path().empty())
            return plan;
        // Reached in a first pass, or in a second one that has both a bitrate and statistics.
        // Otherwise the plan has gone back unchanged and the encoder works in a single pass.
        plan.encoder.pass = isFirst ? 1 : 2;
        plan.encoder.statistics = m_statistics.Path();
        return plan;
    }
    static SoundPlan PlanSound(const RenderPlan& plan, LONG index, const MediaStream& stream)
    {
        const AVCodecParameters& parameters = *stream.parameters;
        const AVChannelLayout& layout = parameters.ch_layout;
        // Samples of 24 bits travel as S32, so the true size is passed along as well. Coded sound
        // gives 0 and is planned as S16. The channel mask is valid only in native order; in others
        // the union holds something else, so 0 is passed.
        const int bits = av_get_exact_bits_per_sample(parameters.codec_id);
        return plan.PlanSound(index,
                              {bits > 16 ? AV_SAMPLE_FMT_S32 : AV_SAMPLE_FMT_S16, parameters.sample_rate,
                               layout.nb_channels, layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0},
                              bits);
    }
    // The files know more than whoever writes into them.
    HRESULT Explain(HRESULT hr)
    {
        // For failures only, and only after OnStart has made the plan. A track's error gives way
        // to that of the file behind it: the statistics in a first pass, otherwise the target. If
        // the file has none, the track's own stays.
        const bool isFirst = m_plan->Mode() == KDRateControl_TwoPassFirst;
        const HRESULT written = isFirst ? m_statistics.CheckSpace() : m_target.Result();
        return FAILED(written) ? written : hr;
    }

    CCritSec m_profileLock; // guards the profile and the inner graph
    CComPtr<IKDProfile> m_profile;
    CComPtr<IFilterGraph> m_innerGraph;
    // One object for the renderer's whole life: the inner graph and the track target keep hold of
    // it, so a run changes the values and never the pointer.
    const std::shared_ptr<Progress> m_progress = std::make_shared<Progress>();

    Media::FileTarget m_target;
    Media::FileMuxer m_muxer;
    Media::PassFile m_statistics;

    // A run.
    std::mutex m_beginLock;
    bool m_hasBegun = false;
    std::unique_ptr<RenderPlan> m_plan;
    // Not a copy: what GetContainer returns has to stay valid for as long as the tracks are made
    // and the muxer is created from it.
    const char* m_container = "";
    std::unique_ptr<TrackTarget> m_file;
    // Declared after the target that the tracks write to, so they are destroyed before it.
    std::vector<TrackPtr> m_tracks; // by input; null: its data are dropped
};

const ClassRegistration registration({KavoDigital::CLSID_KavoDigital_Renderer, CreateComponent<Renderer>,
                                      L"Kavo Digital Renderer"});
} // namespace
} // namespace Encoder
