// The component for video DVDs.
#include "Copy/DvdCopy.h"
#include "DiscItem.h"
#include "DvdProgramme.h"
#include "DvdState.h"

#include <ClassTable.h>
#include <KavoDvdOperations.h>

namespace Discs
{
namespace
{
// Shows the titles of a DVD as a tree of items, makes a source filter for the marked item, and
// runs analyses and copies of the disc through a worker. Open comes first, for it makes the disc
// and the tree, and notes which picture item belongs to which title, angle and chapter. An
// analysis leaves its results in m_measured, and PostProcessAnalysis publishes them to m_results
// and the items. Deserialize publishes stored results in the same way, and Serialize writes the
// published ones.
constexpr REFERENCE_TIME PalFrameTime = 400'000;
// So many items of streams would take half a GB. Real discs have fewer, even those with 99 titles that shall mislead.
constexpr size_t MostStreams = 100'000;

// Null: there is none.
void ShowResult(DiscItem& item, const VideoAnalysisResults* result)
{
    // Without a result the defaults merely fill the table, whose keys are then used to remove the
    // values.
    const VideoAnalysisResults told = result ? *result : VideoAnalysisResults{};
    // Frame times count 100 ns, so 400,000 are 40 ms or 25 pictures a second. Every other time,
    // even 0, is shown as 30000/1001, about 29.97.
    const std::pair<const wchar_t*, CComVariant> values[] = {
        {L"Video.FrameRate", told.AvgTimePerFrame == PalFrameTime ? 25.0 : 30000.0 / 1001},
        {L"Video.Telecine", told.Telecined != 0},
        {L"Video.Interlaced", told.Interlaced != 0},
        {L"Video.TopFieldFirst", told.TopFieldFirst != 0},
        {L"Video.Width", told.Width},
        {L"Video.Height", told.Height},
        {L"Video.CropTop", told.CropTop},
        {L"Video.CropLeft", told.CropLeft},
        {L"Video.CropRight", told.CropRight},
        {L"Video.CropBottom", told.CropBottom},
    };
    for (const auto& [key, value] : values)
        result ? item.SetValue(key, value) : item.RemoveValue(key);
}

// m_lock guards the settings and the results.
class VideoDvd : public CComObjectRoot,
                 public IKMVideoDvd,
                 public IVideoDvdSourceFilter,
                 public IKMVideoDvdAnalysis,
                 public IKMVideoDvdRecompilation,
                 public IKMVideoDvdConfig
{
public:
    BEGIN_COM_MAP(VideoDvd)
    COM_INTERFACE_ENTRY(IKMVideoDvd)
    COM_INTERFACE_ENTRY(IVideoDvdSourceFilter)
    COM_INTERFACE_ENTRY(IKMVideoDvdAnalysis)
    COM_INTERFACE_ENTRY(IKMVideoDvdRecompilation)
    COM_INTERFACE_ENTRY(IKMVideoDvdConfig)
    END_COM_MAP()

    void Open(const std::filesystem::path& path)
    {
        m_disc = std::make_shared<DvdDisc>(path);
        m_root = DiscItem::CreateRoot(L"DvdItem.MetaData.");
        for (const DvdTitle& title : m_disc->GetTitles())
            AddTitle(title);
    }

    HRESULT GetRootItem(IVideoDiscItem** root) override { return root ? m_root.QueryInterface(root) : E_POINTER; }
    HRESULT Serialize(IStream* stream, VideoDvdSerializationType type) override
    {
        // Works on a copy of the results, so the lock is not held while the stream is written. An
        // analysis that has not been published is not in it.
        return !stream ? E_POINTER : Guarded([&] { return WriteState(*stream, type, *m_disc, GetResults()), S_OK; });
    }
    HRESULT Deserialize(IStream* stream, VideoDvdSerializationType type) override
    {
        // The state is read in full before Publish begins, so an exception while reading leaves
        // the old results and items as they were.
        return !stream ? E_POINTER : Guarded([&] { return Publish(ReadState(*stream, type, *m_disc)), S_OK; });
    }

    HRESULT CreateSourceFilter(VARIANT* filter) override
    {
        if (!filter)
            return E_POINTER;
        VariantInit(filter);
        return Guarded([&] {
            // Without a marked item the call fails and the VARIANT stays empty. The filter is
            // handed over without being added to a graph.
            const DiscItem* const item = m_root->FindMarked();
            return item ? CComVariant(item->CreateSource().p).Detach(filter) : E_UNEXPECTED;
        });
    }
    // A filter belongs to whoever asked for it.
    HRESULT DeleteSourceFilter() override { return S_OK; }

    HRESULT StartAnalysis(VARIANT_BOOL fast, IKMVideoDvdProgressCallback* callback) override
    {
        return m_worker.Start(DvdWorker::Analysis, callback, [this, fast](const Checkpoint& checkpoint) {
            // The long work runs without the lock, which is taken just to store the outcome. If
            // the analysis ends with an exception, m_measured keeps what it had.
            DvdResults results = AnalyseDvd(m_disc, fast != VARIANT_FALSE, checkpoint);
            const std::lock_guard lock(m_lock);
            m_measured = std::move(results);
        });
    }
    HRESULT AbortAnalysis() override { return m_worker.Abort(DvdWorker::Analysis); }
    HRESULT PauseAnalysis() override { return m_worker.SetPaused(DvdWorker::Analysis, true); }
    HRESULT ResumeAnalysis() override { return m_worker.SetPaused(DvdWorker::Analysis, false); }
    HRESULT IsAnalysisRunning(VARIANT_BOOL* running) override
    {
        return m_worker.IsRunning(DvdWorker::Analysis, running);
    }
    HRESULT PostProcessAnalysis() override
    {
        // Asked before the lock is taken, because the worker's function needs the same lock to
        // store its results. A failed outcome publishes nothing.
        const HRESULT hr = m_worker.GetOutcome(DvdWorker::Analysis);
        const std::lock_guard lock(m_lock);
        return FAILED(hr) ? hr : Guarded([&] { return Publish(m_measured), S_OK; });
    }

    HRESULT StartRecompilation(BSTR folder, IKMVideoDvdProgressCallback* callback) override
    {
        return !folder ? E_POINTER : Guarded([&] {
            // Found before the worker starts, so that a failure here belongs to this call and no
            // copying begins.
            const std::filesystem::path target = FindCopyTarget(*m_disc, folder);
            // The settings are copied at the start, so a later SetProperty does not change a copy
            // that is under way. The target is a copy too, for the caller's string need not
            // outlive the call.
            return m_worker.Start(DvdWorker::Recompilation, callback,
                                  [this, target, settings = GetSettings()](const Checkpoint& checkpoint) {
                                      CopyDvd(*m_disc, target, settings, checkpoint);
                                  });
        });
    }
    HRESULT AbortRecompilation() override { return m_worker.Abort(DvdWorker::Recompilation); }
    HRESULT PauseRecompilation() override { return m_worker.SetPaused(DvdWorker::Recompilation, true); }
    HRESULT ResumeRecompilation() override { return m_worker.SetPaused(DvdWorker::Recompilation, false); }
    HRESULT IsRecompilationRunning(VARIANT_BOOL* running) override
    {
        return m_worker.IsRunning(DvdWorker::Recompilation, running);
    }
    HRESULT FinishRecompilation() override { return m_worker.GetOutcome(DvdWorker::Recompilation); }

    HRESULT SetProperty(LONG id, VARIANT value) override
    {
        const std::lock_guard lock(m_lock);
        return m_settings.Set(id, value);
    }
    // No setting changes an item, so there is never anything to tell.
    HRESULT put_ItemChangeCallback(IKMVideoDvdItemChangeCallback*) override { return S_OK; }

private:
    CopySettings GetSettings()
    {
        // The copy is made before the lock is released, so a caller never sees half of a change.
        const std::lock_guard lock(m_lock);
        return m_settings;
    }
    DvdResults GetResults()
    {
        const std::lock_guard lock(m_lock);
        return m_results;
    }
    void Publish(const DvdResults& results)
    {
        const std::lock_guard lock(m_lock);
        m_results = results;
        // Goes through the items rather than the results, so that an item without a new result
        // loses its old values. Results for a place without an item stay in m_results and are
        // still serialized.
        for (const auto& [place, item] : m_videoItems)
        {
            const auto found = results.find(place);
            ShowResult(*item, found == results.end() ? nullptr : &found->second);
        }
    }

    void AddTitle(const DvdTitle& title)
    {
        const std::wstring name = L"Title " + std::to_wstring(title.number);
        if (title.angles.size() > 1)
        {
            // The angles get their chapters as start times, but no chapter items of their own.
            DiscItem& item = m_root->AddChild(L"TitleMultiAngle", name);
            for (size_t i = 0; i < title.angles.size(); ++i)
                SetChapters(item.AddChild(L"Angle", L"Angle " + std::to_wstring(i + 1)), title, i);
            return;
        }
        DiscItem& item = m_root->AddChild(L"Title", name);
        const std::vector<DvdCells>& chapters = title.angles.front();
        // Comes before the chapter items are added, because SetCells takes the first child for the
        // picture.
        SetChapters(item, title, 0);
        // Decided once for a title, which thus gets all of its chapter items or none. With 99,990
        // streams counted here, 50 chapters of 4 tracks are still added and make 100,190; the next
        // title then gets no chapter items.
        const bool hasRoom = m_streamCount < MostStreams;
        // Chapters count from 1 in a place, since 0 stands for the whole title.
        for (size_t i = 0; hasRoom && i < chapters.size(); ++i)
            SetCells(item.AddChild(L"Chapter", name + L" Chapter " + std::to_wstring(i + 1)), *title.set, chapters[i],
                     {title.number, 0, static_cast<int>(i) + 1});
    }
    void SetChapters(DiscItem& item, const DvdTitle& title, size_t angle)
    {
        DvdCells cells;
        std::vector<Ticks> starts;
        Ticks start = 0;
        for (const DvdCells& chapter : title.angles[angle])
        {
            // Stores the old start and moves on to the end of the chapter: lengths of 300 and 200
            // give the starts 0 and 300, and leave 500.
            starts.push_back(std::exchange(start, start + GetLength(chapter)));
            cells.insert(cells.end(), chapter.begin(), chapter.end());
        }
        item.SetChapters(std::move(starts));
        SetCells(item, *title.set, cells, {title.number, static_cast<int>(angle), 0});
    }
    void SetCells(DiscItem& item, const DvdTitleSet& set, const DvdCells& cells, DvdPlace place)
    {
        const std::vector<Track> tracks = GetTracks(cells);
        m_streamCount += tracks.size();
        // The set is held by reference, so the function also holds the disc from whose titles it
        // comes. The cells are copied, for the caller's may be local.
        item.SetProgramme([disc = m_disc, &set, cells] { return GetProgramme(disc, set, cells); }, tracks,
                          GetLength(cells));
        // Needs SetProgramme to have made at least one child, the first being the picture's. The
        // pointer is borrowed, and m_root keeps the item alive.
        m_videoItems[place] = item.GetChildren().front();
    }

    std::shared_ptr<const DvdDisc> m_disc;
    CComPtr<DiscItem> m_root;
    std::map<DvdPlace, DiscItem*> m_videoItems; // in that tree
    size_t m_streamCount = 0;                   // there

    // Recursive because PostProcessAnalysis holds it while Publish locks it again.
    std::recursive_mutex m_lock;
    CopySettings m_settings;
    DvdResults m_measured, m_results; // of the last analysis; those that the items show
    DvdWorker m_worker;               // the last, for it uses the others until it has ended
};

class VideoDvdFactory : public CComObjectRoot, public IKMVideoDvdFactory
{
public:
    BEGIN_COM_MAP(VideoDvdFactory)
    COM_INTERFACE_ENTRY(IKMVideoDvdFactory)
    END_COM_MAP()

    HRESULT OpenDvdByUri(BSTR path, IKMVideoDvd** out) override { return OpenDisc<VideoDvd>(path, out); }
};

const ClassRegistration registration({CLSID_KMVideoDvdFactory, CreateComponent<VideoDvdFactory>, L"KMVideoDvdFactory"});
} // namespace
} // namespace Discs
