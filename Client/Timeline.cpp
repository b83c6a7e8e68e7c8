#include "Timeline.h"

#include "Failure.h"

#include <KavoDiscs.h>
#include <comutils.h>

bool IsTimeline(const std::wstring& input)
{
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
    const double seconds = static_cast<double>(duration) / 10'000'000;
    for (LONG i = 0;; ++i)
    {
        CComPtr<IKaTimelineGroup> group;
        KaTimelineOutputFormat format{};
        if (!isRead || FAILED(timeline->GetGroup(i, &group)) || FAILED(group->get_OutputFormat(&format)))
            return {.seconds = seconds};
        if (format.kind == KaTimelineGroup_Audio)
            return {.seconds = seconds,
                    .channels = format.channels,
                    .sampleRate = format.sampleRate,
                    .bitsPerSample = format.bitsPerSample};
    }
}

CComPtr<ClipWatch> ClipWatch::Register(IKMTranscoderOptionCallbackRegistry* registry)
{
    CComPtr<ClipWatch> watch;
    LONG cookie = 0;
    Check(CComUtils::CreateComObject<ClipWatch>(&watch), L"there is not enough memory");
    Check(registry->Register(CComVariant(watch->GetUnknown()), &cookie), L"the engine takes no callbacks");
    return watch;
}

HRESULT ClipWatch::OnEditingEngineError(LONG, BSTR text, GUID, LONG, BSTR context, LONG* pAction)
{
    *pAction = KMT_Action_Stop;
    return Guarded([&] {
        const std::lock_guard lock(m_lock);
        m_message = std::wstring(context) + L": " + text;
        return S_OK;
    });
}

void ClipWatch::CheckClips()
{
    const std::lock_guard lock(m_lock);
    if (!m_message.empty())
        throw Failure{m_message};
}
