// The editing engine's objects: timelines with their groups and clips, and what makes, loads and saves them.
#include "Timeline.h"

#include "Media/PictureChain.h"
#include "Windows/Paths.h"

#include <ClassTable.h>

#include <cmath>

namespace Media::Editing
{
namespace
{
// Rounds to the nearest unit: 30 gives 333333, and 30000/1001 gives 333667. ToFrameRate undoes
// this.
LONGLONG ToTimePerFrame(AVRational rate)
{
    return av_rescale_q(1, av_inv_q(rate), MediaTimeBase);
}

// Times per frame come cut off or rounded: 333333 stands for 30.
AVRational ToFrameRate(LONGLONG timePerFrame, AVRational own)
{
    // The nearest whole rate, 0 for frames longer than two seconds, which the test of num below
    // skips before it divides. timePerFrame itself must not be 0.
    const AVRational whole{static_cast<int>(av_rescale(Second, 1, timePerFrame)), 1};
    // The group's own rate goes first, so 333666 and 333667 both give back exactly 30000/1001,
    // whose true value lies between them at 333666.67. Against 30 they are off by more than 300
    // and don't match.
    for (const AVRational rate : {own, whole})
    {
        if (rate.num > 0 && std::abs(Second / av_q2d(rate) - static_cast<double>(timePerFrame)) < 1)
            return rate;
    }
    return GetFrameRate(Second, timePerFrame);
}

// 0 means that nothing is wished, and GetOutput then keeps the project's value.
bool IsNoneOrBetween(LONGLONG value, LONGLONG least, LONGLONG most)
{
    return value == 0 || (value >= least && value <= most);
}

template <class T> HRESULT Tell(T value, T* out)
{
    if (!out)
        return E_POINTER;
    *out = value;
    return S_OK;
}

// A group or a clip. It stays that of the project that it was taken from, whatever is loaded later.
class ProjectPart : public CComObjectRoot
{
public:
    // The fields are set before anyone else gets a pointer to the part. The caller must have
    // checked the indices against this very project; later calls use them unchecked.
    template <class Part, class Interface>
    static HRESULT Create(std::shared_ptr<LoadedProject> loaded, size_t group, size_t clip, Interface** out)
    {
        CComObjectNoLock<Part>* part = nullptr;
        const HRESULT hr = CComObjectNoLock<Part>::Construct(&part);
        if (FAILED(hr))
            return hr;
        part->m_loaded = std::move(loaded);
        part->m_group = group;
        part->m_clip = clip;
        return CComPtr<Interface>(part).CopyTo(out);
    }

protected:
    const Group& GetGroup() const { return m_loaded->project.groups[m_group]; }

    // Shared with the timeline and the other parts of the same project, so a format put through
    // one group object is seen by each other object for that group.
    std::shared_ptr<LoadedProject> m_loaded;
    size_t m_group = 0, m_clip = 0;
};

// Clears the output of a call that asks for one of a number of things.
template <class Interface> HRESULT CheckIndex(LONG index, size_t count, Interface** out)
{
    // The pointer comes first, because the output is cleared even when the index is then refused.
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return index >= 0 && static_cast<size_t>(index) < count ? S_OK : E_INVALIDARG;
}

class ClipObject : public ProjectPart, public IKaTimelineSource
{
public:
    BEGIN_COM_MAP(ClipObject)
    COM_INTERFACE_ENTRY(IKaTimelineSource)
    END_COM_MAP()

    HRESULT get_MediaName(BSTR* name) override
    {
        // The caller owns the string and has to free it.
        if (!name)
            return E_POINTER;
        *name = SysAllocString(GetGroup().clips[m_clip].file.c_str());
        return *name ? S_OK : E_OUTOFMEMORY;
    }
};

// A group is its only track too.
class GroupObject : public ProjectPart, public IKaTimelineGroup, public IKaTimelineVTrack, public IKaTimelineTrack
{
public:
    BEGIN_COM_MAP(GroupObject)
    COM_INTERFACE_ENTRY(IKaTimelineGroup)
    COM_INTERFACE_ENTRY(IKaTimelineVTrack)
    COM_INTERFACE_ENTRY(IKaTimelineTrack)
    END_COM_MAP()

    HRESULT GetVTrack(LONG index, IKaTimelineVTrack** track) override
    {
        // The track is this same object under another interface, so holding the track keeps the
        // group alive.
        const HRESULT hr = CheckIndex(index, 1, track);
        return FAILED(hr) ? hr : CComPtr<IKaTimelineVTrack>(this).CopyTo(track);
    }
    HRESULT GetSource(LONG index, IKaTimelineSource** source) override
    {
        const HRESULT hr = CheckIndex(index, GetGroup().clips.size(), source);
        // Each call makes a new object, so two pointers to the same clip can differ.
        return FAILED(hr) ? hr : Create<ClipObject>(m_loaded, m_group, static_cast<size_t>(index), source);
    }
    HRESULT get_Type(LONG* type) override { return Tell(m_loaded->GetRecord(m_group).kind, type); }
    HRESULT get_OutputFormat(KaTimelineOutputFormat* format) override
    {
        return Tell(m_loaded->GetRecord(m_group), format);
    }
    // Changes only what is wished for the output; the format in the project stays.
    HRESULT put_OutputFormat(KaTimelineOutputFormat format) override { return m_loaded->PutRecord(m_group, format); }
};

// The lock guards the pointer to the project.
class TimelineObject : public CComObjectRoot, public IKaTimeline, public IKaTimelineDuration, public IProjectHolder
{
public:
    // IProjectHolder is how TimelineLoader reaches the project of a timeline that it gets as
    // IKaTimeline.
    BEGIN_COM_MAP(TimelineObject)
    COM_INTERFACE_ENTRY(IKaTimeline)
    COM_INTERFACE_ENTRY(IKaTimelineDuration)
    COM_INTERFACE_ENTRY(IProjectHolder)
    END_COM_MAP()

    HRESULT GetEditingObject(IUnknown** object) override { return CComPtr<IUnknown>(GetUnknown()).CopyTo(object); }
    HRESULT get_GroupsCount(LONG* count) override
    {
        return Tell(static_cast<LONG>(GetProject()->project.groups.size()), count);
    }
    HRESULT GetGroup(LONG index, IKaTimelineGroup** group) override
    {
        // Taken once, so the index is checked against the same project that the group then keeps,
        // even if another thread loads a new one in between.
        const std::shared_ptr<LoadedProject> loaded = GetProject();
        const HRESULT hr = CheckIndex(index, loaded->project.groups.size(), group);
        return FAILED(hr) ? hr : ProjectPart::Create<GroupObject>(loaded, static_cast<size_t>(index), 0, group);
    }
    HRESULT get_Duration(LONGLONG* duration) override { return Tell(GetProject()->project.GetDuration(), duration); }

    std::shared_ptr<LoadedProject> GetProject() override
    {
        // Held only while the pointer is copied. The caller's copy keeps the project alive after
        // that without the lock.
        const std::lock_guard lock(m_lock);
        return m_loaded;
    }
    void SetProject(std::shared_ptr<LoadedProject> project) override
    {
        const std::lock_guard lock(m_lock);
        m_loaded = std::move(project);
    }

private:
    std::mutex m_lock;
    // Starts with an empty project, so a timeline into which nothing was loaded has no groups and
    // a duration of 0, and callers needn't test for null.
    std::shared_ptr<LoadedProject> m_loaded = std::make_shared<LoadedProject>();
};

class TimelineCreator : public CComObjectRoot, public IKaTimelineCreator
{
public:
    BEGIN_COM_MAP(TimelineCreator)
    COM_INTERFACE_ENTRY(IKaTimelineCreator)
    END_COM_MAP()

    HRESULT CreateTimeline(LONG, IKaTimeline** timeline) override
    {
        return CreateComponent<TimelineObject>(nullptr, IKaTimeline::iid, reinterpret_cast<void**>(timeline));
    }
};

// For one thread at a time.
class TimelineLoader : public CComObjectRoot, public IKaTimelineLoader, public IKaTimelineLoaderFault
{
public:
    BEGIN_COM_MAP(TimelineLoader)
    COM_INTERFACE_ENTRY(IKaTimelineLoader)
    COM_INTERFACE_ENTRY(IKaTimelineLoaderFault)
    END_COM_MAP()

    HRESULT LoadFromFile(IKaTimeline* timeline, BSTR project) override
    {
        if (!project)
            return E_POINTER;
        return Guarded([&] {
            std::wstring path;
            CComPtr<IStream> stream;
            HRESULT hr = ResolveFileUrl(project, &path);
            if (SUCCEEDED(hr))
                hr = OpenRegularFile(path, &stream);
            // Names of clips count from the project file's folder. The path may be relative
            // itself: "cut.xml" opened in /work gives /work.
            return FAILED(hr) ? hr
                              : Load(timeline, stream, std::filesystem::absolute(Utf8FromWide(path)).parent_path());
        });
    }
    HRESULT LoadFromStream(IKaTimeline* timeline, IStream* stream) override
    {
        // A stream has no folder, so relative names count from the current one.
        return Guarded([&] { return Load(timeline, stream, std::filesystem::current_path()); });
    }
    HRESULT SaveToStream(IKaTimeline* timeline, IStream** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        const CComQIPtr<IProjectHolder> holder(timeline);
        // The query gives null both for a null timeline and for one without the interface; this
        // tells them apart.
        if (!holder)
            return timeline ? E_NOINTERFACE : E_POINTER;
        return Guarded([&] {
            // The pointer returned by GetProject lives until the statement ends, so a load on
            // another thread can't take the project away while it is written. Formats put by
            // put_OutputFormat aren't saved, since the text comes from the project's own.
            const std::string text = WriteProject(holder->GetProject()->project);
            CComPtr<IStream> stream;
            // TRUE lets the stream free its memory with its last reference.
            HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, &stream);
            if (SUCCEEDED(hr))
                hr = stream->Write(text.data(), static_cast<ULONG>(text.size()), nullptr);
            // Writing left the position at the end; the caller is to read from the first byte.
            if (SUCCEEDED(hr))
                hr = stream->Seek({0}, STREAM_SEEK_SET, nullptr);
            return FAILED(hr) ? hr : stream.CopyTo(out);
        });
    }
    HRESULT GetText(BSTR* text) override { return text ? CComBSTR(m_fault).CopyTo(text) : E_POINTER; }

private:
    HRESULT Load(IKaTimeline* timeline, IStream* stream, const std::filesystem::path& folder)
    try
    {
        // Cleared first, so a load that fails for another reason doesn't show the fault of an
        // earlier text.
        m_fault.clear();
        if (!timeline || !stream)
            return E_POINTER;
        const CComQIPtr<IProjectHolder> holder(timeline);
        if (!holder)
            return E_NOINTERFACE;
        // The whole text is read before the project is exchanged, so a faulty one leaves the
        // timeline as it was. Only a ProjectFault is caught below; other exceptions go on to
        // Guarded.
        holder->SetProject(std::make_shared<LoadedProject>(ReadProject(stream, folder)));
        return S_OK;
    }
    catch (const ProjectFault& fault)
    {
        m_fault = fault.text;
        return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
    }

    std::wstring m_fault;
};

// Projects have no effects, so there is nothing to load from the folder.
class EffectManager : public CComObjectRoot, public IKaConfigPath
{
public:
    BEGIN_COM_MAP(EffectManager)
    COM_INTERFACE_ENTRY(IKaConfigPath)
    END_COM_MAP()

    HRESULT PutPath(BSTR folder) override { return folder ? S_OK : E_POINTER; }
};

// Nothing refers to this object by name; it is there for its constructor, which gets the table
// during static initialization.
const ClassRegistration registration(std::vector<ClassEntry>{
    {CLSID_KaTimelineCreator, CreateComponent<TimelineCreator>, L"Timeline Creator"},
    {CLSID_KaTimelineLoader, CreateComponent<TimelineLoader>, L"Timeline Loader"},
    {CLSID_EffectManager, CreateComponent<EffectManager>, L"Effect Manager"},
});
} // namespace

// Returns a copy made under the lock, so the fields of one record belong together even while
// PutRecord replaces it.
KaTimelineOutputFormat LoadedProject::GetWanted(size_t group) const
{
    const std::lock_guard lock(m_lock);
    return m_wanted[group];
}

// Lays the wishes over the project's format, field by field. With 1920 by 1080 at 25 and only a
// width of 1280 wished, the result is 1280 by 1080 at 25.
GroupFormat LoadedProject::GetOutput(size_t group) const
{
    const KaTimelineOutputFormat wanted = GetWanted(group);
    GroupFormat format = project.groups[group].format;
    const auto take = [](int& own, LONG other) { own = other ? other : own; };
    if (format.isVideo)
    {
        // An odd 1281 becomes 1280. PutRecord allows nothing from 1 to 1 short of its least value
        // of 2, so a wished size can't turn into 0 here.
        take(format.width, wanted.width & ~1); // colours come for pairs of pixels
        take(format.height, wanted.height & ~1);
        if (wanted.timePerFrame)
            format.frameRate = ToFrameRate(wanted.timePerFrame, format.frameRate);
    }
    else
    {
        take(format.sampleRate, wanted.sampleRate);
        take(format.channels, wanted.channels);
        take(format.bits, wanted.bitsPerSample);
    }
    return format;
}

KaTimelineOutputFormat LoadedProject::GetRecord(size_t group) const
{
    // Begins with the record as it was put, so fields that aren't set below come back unchanged.
    KaTimelineOutputFormat record = GetWanted(group);
    const GroupFormat format = GetOutput(group);
    // The kind follows the project, whatever the caller had put there.
    record.kind = format.isVideo ? KaTimelineGroup_Video : KaTimelineGroup_Audio;
    if (format.isVideo)
    {
        record.width = format.width;
        record.height = format.height;
        // Putting this value back unchanged keeps the rate, as ToFrameRate finds the exact
        // fraction again.
        record.timePerFrame = ToTimePerFrame(format.frameRate);
    }
    else
    {
        record.sampleRate = format.sampleRate;
        record.channels = format.channels;
        record.bitsPerSample = format.bits;
    }
    return record;
}

HRESULT LoadedProject::PutRecord(size_t group, const KaTimelineOutputFormat& record)
{
    // Only the fields of the group's own kind are tested; GetOutput ignores the others. Times per
    // frame from 10000 to 1000000000 mean 1000 pictures a second down to one in 100 seconds. For
    // the bits, 0 passes the division by 8 as well.
    const bool isPossible = project.groups[group].format.isVideo
                                ? IsNoneOrBetween(record.width, 2, 16384) && IsNoneOrBetween(record.height, 2, 16384) &&
                                      IsNoneOrBetween(record.timePerFrame, Second / 1000, 100 * Second)
                                : IsNoneOrBetween(record.sampleRate, 1000, 768000) &&
                                      IsNoneOrBetween(record.channels, 1, 8) &&
                                      IsNoneOrBetween(record.bitsPerSample, 8, 32) && record.bitsPerSample % 8 == 0;
    // A record is taken as a whole or not at all: one bad field leaves the former wishes in place.
    if (!isPossible)
        return E_INVALIDARG;
    const std::lock_guard lock(m_lock);
    m_wanted[group] = record;
    return S_OK;
}
} // namespace Media::Editing
