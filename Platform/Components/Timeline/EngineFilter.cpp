// The editing engine's source filter: a pin of decoded frames for each group of a timeline.
#include "GroupRenderer.h"
#include "Timeline.h"

#include "Media/Component.h"
#include "Media/MediaSplitter.h"

#include <algorithm>
#include <functional>

namespace Media::Editing
{
namespace
{
// By error code, from 1.
constexpr const wchar_t* ErrorTexts[] = {
    L"The clip's file is missing or is no media file.",
    L"The clip's file has no stream of this kind that can be decoded.",
    L"The clip's file ends before the clip does.",
};

// The lock guards the settings. The tracks change only while the filter is stopped; a run belongs to the reader thread.
class EngineFilter : public With<CMediaSplitter, IKaEditingEngineFilter, IKaEngineModeEx, IKaEngineSetting>
{
public:
    EngineFilter(IUnknown* outer, HRESULT*) : With(L"Edit Engine Source", outer, CLSID_KaEditingEngineFilter, false) {}

    // One way of working and one of deinterlacing are defined: other numbers mean nothing.
    HRESULT put_EngineMode(LONG mode) override { return mode == KAS_ProduceMode ? S_OK : E_INVALIDARG; }
    HRESULT put_DeinterlaceMethod(LONG method) override { return method == KAS_Dnt_Interpolate ? S_OK : E_INVALIDARG; }
    // Whoever wants to end at an error stops the graph.
    HRESULT put_ErrorAction(BOOL) override { return S_OK; }
    HRESULT put_ErrorHandler(IKaEditingEngineErrorEventHandler* handler) override
    {
        CComPtr<IKaEditingEngineErrorEventHandler> other(handler); // the former one is released without the lock
        const std::lock_guard lock(m_lock);
        std::swap(m_handler, other);
        return S_OK;
    }
    HRESULT put_EnableRotation(VARIANT_BOOL enable) override
    {
        const std::lock_guard lock(m_lock);
        m_isUpright = enable != VARIANT_FALSE;
        return S_OK;
    }

    HRESULT LoadTimeline(IKaTimeline* timeline) override
    {
        const CComQIPtr<IProjectHolder> holder(timeline);
        // The query gives null both for a null timeline and for a foreign object without
        // IProjectHolder; the argument tells the two apart.
        if (!holder)
            return timeline ? E_NOINTERFACE : E_POINTER;
        // The reader thread uses the tracks without a lock, so they can't be replaced during a
        // run.
        if (!IsStopped())
            return VFW_E_NOT_STOPPED;
        return Guarded([&] { return Load(holder->GetProject()); });
    }
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override
    {
        // A null graph means that the filter is leaving it. The handler is let go then, so that a
        // handler which holds the graph can't keep both alive.
        if (!graph)
            put_ErrorHandler(nullptr);
        return CMediaSplitter::JoinFilterGraph(graph, name);
    }
    HRESULT Stop() override
    {
        // The base comes first: the reader works on m_run without a lock, so the run may go only
        // after the reader has stopped.
        const HRESULT hr = CMediaSplitter::Stop();
        m_run.reset();
        return hr;
    }

protected:
    HRESULT Seek(REFERENCE_TIME position) override
    {
        BeginRun(position);
        return S_OK;
    }
    // In the order of their times, for one full queue holds up all pins.
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        // Without a seek before the first read, the run starts at the beginning of the timeline.
        if (!m_run)
            BeginRun(0);
        std::vector<ActiveTrack>& tracks = m_run->tracks;
        // A track that has ended must go before the choice below, or its time could be picked
        // again and again.
        std::erase_if(tracks, [](const ActiveTrack& track) { return track.renderer->HasEnded(); });
        // The end is an error only if clips were met and none could be opened. A run through gaps
        // alone, or with one readable clip, ends normally.
        if (tracks.empty())
            return m_run->rendering.hasMetClip && !m_run->rendering.hasReadClip ? HRESULT_FROM_WIN32(ERROR_INVALID_DATA)
                                                                                : S_FALSE;
        // With pictures at 0.40 s and sound at 0.38 s, the sound is next. At equal times the first
        // track wins, which is the one with the lower output number.
        const auto earliest =
            std::ranges::min_element(tracks, {}, [](const ActiveTrack& track) { return track.renderer->GetTime(); });
        *output = earliest->output;
        *unit = earliest->renderer->Render();
        return S_OK;
    }
    void Interrupt(bool on) override
    {
        if (on)
            m_stopSource.request_stop();
        else
            m_stopSource = {}; // the reader has ended
    }

private:
    struct Track // of a pin
    {
        // Points into the project that m_loaded keeps alive.
        const Group* group;
        MediaStream stream;
    };
    struct ActiveTrack
    {
        int output;
        std::unique_ptr<GroupRenderer> renderer;
    };
    struct RunState
    {
        // The renderers work with this object and set its clip flags, which Read looks at. It is
        // declared before the tracks so that it outlives them.
        Rendering rendering;
        std::vector<ActiveTrack> tracks; // connected, and not at their end
    };

    HRESULT Load(std::shared_ptr<LoadedProject> loaded)
    {
        const Project& project = loaded->project;
        // Checked before anything is removed, so an empty timeline leaves the former one in place.
        if (project.GetDuration() <= 0)
            return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
        // The outputs and tracks go before m_loaded is replaced, because the tracks point into the
        // old project.
        RemoveOutputs();
        m_tracks.clear();
        m_loaded = loaded;
        for (size_t i = 0; i < project.groups.size(); ++i)
        {
            const Group& group = project.groups[i];
            const GroupFormat output = loaded->GetOutput(i);
            // The place in m_tracks is the output's number. Groups of sound, video and sound
            // become Video, Audio 1 and Audio 2, while GetOutput still needs the group's own
            // index.
            if (output.isVideo)
                m_tracks.insert(m_tracks.begin(), {&group, DescribePictures(group, output)});
            else
                m_tracks.push_back({&group, DescribeSound(output)});
        }
        int sounds = 0;
        // A second pass, since an insertion at the front shifts the tracks that were there before.
        for (const Track& track : m_tracks)
            ThrowIfFailed(AddOutput(track.group->format.isVideo ? L"Video" : L"Audio " + std::to_wstring(++sounds),
                                    track.stream));
        SetDuration(project.GetDuration());
        return S_OK;
    }

    // Of the range, or of the timeline where that ends earlier.
    REFERENCE_TIME GetStop()
    {
        LONGLONG stop = 0;
        // The range is taken from the first output and holds for all of them. A stop at 10 s on a
        // timeline of 8 s gives 8 s.
        ThrowIfFailed(CComQIPtr<IMediaSeeking>(static_cast<IPin*>(GetPin(0)))->GetStopPosition(&stop));
        return std::min(stop, m_loaded->project.GetDuration());
    }

    void BeginRun(REFERENCE_TIME start)
    {
        // Each run gets a new state, so clip flags and renderers of the run before a seek don't
        // carry over.
        m_run = std::make_unique<RunState>();
        Rendering& rendering = m_run->rendering;
        rendering.start = start;
        rendering.stop = GetStop();
        rendering.stopToken = m_stopSource.get_token();
        rendering.report = std::bind_front(&EngineFilter::Report, this);
        {
            const std::lock_guard lock(m_lock);
            // Copied once, so a change during a run shows only from the next seek or start.
            rendering.isUpright = m_isUpright;
        }
        for (int output = 0; const Track& track : m_tracks)
        {
            const auto newRenderer = track.group->format.isVideo ? NewPictureRenderer : NewSoundRenderer;
            // Only connected outputs get a renderer; an unconnected one would never be emptied of
            // its frames. The number goes up for both, to stay in step with m_tracks.
            if (IsOutputConnected(output))
                m_run->tracks.push_back({output, newRenderer(*track.group, track.stream, rendering)});
            ++output;
        }
    }

    void Report(KaEditingEngineError error, size_t index, const Clip& clip)
    {
        std::unique_lock lock(m_lock);
        // The handler is copied under the lock and called without it. It may call
        // put_ErrorHandler, which would wait forever for this mutex, and the copy keeps it alive
        // if it is replaced meanwhile.
        const CComPtr<IKaEditingEngineErrorEventHandler> handler = m_handler;
        lock.unlock();
        // Codes start at 1, so KaEditingError_None must not be reported. The string for the file
        // is freed when the call returns.
        if (handler)
            handler->OnEditingEngineErrorText(ErrorTexts[error - 1], static_cast<LONG>(index), error,
                                              CComBSTR(clip.file));
    }

    std::mutex m_lock;
    CComPtr<IKaEditingEngineErrorEventHandler> m_handler;
    bool m_isUpright = true;

    std::shared_ptr<LoadedProject> m_loaded;
    std::vector<Track> m_tracks;
    // A stop source can't be taken back once it was asked to stop, so Interrupt puts a new one
    // here; tokens of the old run stay stopped.
    std::stop_source m_stopSource;
    std::unique_ptr<RunState> m_run;
};

const ClassRegistration registration(ClassEntry{CLSID_KaEditingEngineFilter, CreateComponent<EngineFilter>,
                                                L"Edit Engine Source"});
} // namespace
} // namespace Media::Editing
