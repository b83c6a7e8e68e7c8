/*
 * Reads an edited project into the same SourceFacts that a plain media file gives, and watches a
 * conversion for clips that fail. ReadTimelineFacts loads the project and walks through its
 * groups: clips come from their tracks, the picture and sound formats from their output formats. A
 * ClipWatch is registered with the engine, which reports an error to it through
 * OnEditingEngineError. The message waits there under a lock until CheckClips throws it to the
 * client.
 */
#include "Timeline.h"

#include "Failure.h"

#include <KavoDiscs.h>
#include <comutils.h>

namespace
{
// Takes the clips of the group's track 0. A track that is missing ends this on the first round, an
// index behind the last clip on a later one.
void AddClips(IKaTimelineGroup* group, std::vector<std::wstring>& clips)
{
    CComPtr<IKaTimelineVTrack> holder;
    group->GetVTrack(0, &holder);
    const CComQIPtr<IKaTimelineTrack> track(holder);
    for (LONG i = 0;; ++i)
    {
        CComPtr<IKaTimelineSource> clip;
        CComBSTR file;
        if (!track || FAILED(track->GetSource(i, &clip)) || FAILED(clip->get_MediaName(&file)))
            return;
        clips.push_back(file.Text());
    }
}
} // namespace

bool IsTimeline(const std::wstring& input)
{
    // The last dot decides, and case doesn't matter: "a.TIMELINE" is a timeline, "a.timeline.bak"
    // isn't.
    const size_t dot = input.rfind(L'.');
    return dot != input.npos && _wcsicmp(input.c_str() + dot, L".timeline") == 0;
}

SourceFacts ReadTimelineFacts(const std::wstring& uri)
{
    CComPtr<IKaTimelineCreator> creator;
    CComPtr<IKaTimelineLoader> loader;
    CComPtr<IKaTimeline> timeline;
    CComPtr<IKaTimelineDuration> length;
    LONGLONG duration = 0;
    const bool isRead = SUCCEEDED(creator.CoCreateInstance(CLSID_KaTimelineCreator)) &&
                        SUCCEEDED(creator->CreateTimeline(0, &timeline)) &&
                        SUCCEEDED(loader.CoCreateInstance(CLSID_KaTimelineLoader)) &&
                        SUCCEEDED(loader->LoadFromFile(timeline, CComBSTR(uri))) &&
                        SUCCEEDED(timeline.QueryInterface(&length)) && SUCCEEDED(length->get_Duration(&duration));
    // The duration counts units of 100 ns: 25,000,000 gives 2.5 seconds. It is still 0 when
    // loading failed.
    SourceFacts facts{.seconds = static_cast<double>(duration) / 10'000'000};
    CComBSTR fault;
    // Only a failed load has a text. If the loader couldn't even be created, the query gives null
    // and the fault stays empty.
    if (const CComQIPtr<IKaTimelineLoaderFault> report(loader); !isRead && report)
        report->GetText(&fault);
    facts.fault = fault.Text();
    // The function ends inside this loop: at once if the project wasn't read, else at the first
    // index that has no group.
    for (LONG i = 0;; ++i)
    {
        CComPtr<IKaTimelineGroup> group;
        KaTimelineOutputFormat format{};
        if (!isRead || FAILED(timeline->GetGroup(i, &group)) || FAILED(group->get_OutputFormat(&format)))
            return facts;
        AddClips(group, facts.clips);
        // The test of the height also keeps the division below from dividing by zero. 1920 x 1080
        // gives an aspect of about 1.78.
        if (format.kind == KaTimelineGroup_Video && format.height > 0)
        {
            facts.lines = format.height;
            facts.aspect = static_cast<double>(format.width) / format.height;
        }
        if (format.kind != KaTimelineGroup_Audio)
            continue;
        // The list is still empty at the first audio group, whose format becomes that of the
        // source. So the push has to come after this test.
        if (facts.channelsOfTracks.empty())
        {
            facts.channels = format.channels;
            facts.sampleRate = format.sampleRate;
            facts.bitsPerSample = format.bitsPerSample;
        }
        facts.channelsOfTracks.push_back(format.channels);
    }
}

// The engine gets the object as a callback, and the caller keeps the pointer to ask CheckClips
// later.
CComPtr<ClipWatch> ClipWatch::Register(IKMTranscoderOptionCallbackRegistry* registry)
{
    CComPtr<ClipWatch> watch;
    LONG cookie = 0;
    Check(CComUtils::CreateComObject<ClipWatch>(&watch), L"there is not enough memory");
    Check(registry->Register(CComVariant(watch->GetUnknown()), &cookie), L"the engine takes no callbacks");
    return watch;
}

// The action is set before the message is built, so the conversion stops even if there is no
// memory for the text. A context "a.avi" and a text "not found" become "a.avi: not found".
HRESULT ClipWatch::OnEditingEngineError(LONG, BSTR text, GUID, LONG, BSTR context, LONG* pAction)
{
    *pAction = KMT_Action_Stop;
    return Guarded([&] {
        const std::lock_guard lock(m_lock);
        m_message = std::wstring(context) + L": " + text;
        return S_OK;
    });
}

// The message isn't cleared, so a further call throws again.
void ClipWatch::CheckClips()
{
    const std::lock_guard lock(m_lock);
    if (!m_message.empty())
        throw Failure{m_message};
}
