// A client that notes the events of a transcoder.
#pragma once

#include "Interfaces/KMTTranscoders.h"
#include "Support/Com.h"

#include <functional>
#include <mutex>
#include <vector>

// Turns the events of a transcoder into short names that a test can compare. Record makes the
// object and subscribes it; OnEvent cuts the name out of an event and stores it, and Take hands
// over what has gathered and empties the list. The lock covers the list but not the callback,
// which is to be set before events arrive.
class EventRecorder : public FakeObject<IKMCFEventHandler>
{
public:
    HRESULT OnEvent(IKMCFEvent* event) override
    {
        CComPtr<IKMCFNamedEvent> named;
        CComBSTR name;
        EXPECT_EQ(event->QueryInterface(&named), S_OK);
        EXPECT_EQ(named->GetName(&name), S_OK);
        // "KMT.Event.Item.Completed..{…}": Item.Completed
        const std::wstring text = name.Text().substr(10, name.Text().find(L"..") - 10);
        {
            const std::lock_guard lock(m_lock);
            m_events.push_back(text);
        }
        // Called after the lock is gone, so that it may call Take: a thread can't lock a
        // std::mutex twice.
        if (then)
            then(text);
        return S_OK;
    }
    std::vector<std::wstring> Take()
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_events, {});
    }

    std::function<void(const std::wstring& event)> then;

private:
    std::mutex m_lock;
    std::vector<std::wstring> m_events;
};

inline CComPtr<CComObject<EventRecorder>> Record(IKMTranscoder* transcoder)
{
    const auto recorder = Make<EventRecorder>();
    CComPtr<IKMCFEventSubscription> subscription;
    EXPECT_EQ(transcoder->Subscribe(recorder, nullptr, &subscription), S_OK);
    return recorder;
}
