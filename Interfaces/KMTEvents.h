// Named events of transcoders. They carry no state: read the progress tree for that.
#pragma once

#include <objbase.h>
#include <oleauto.h>

// A run raises Started, Item.Completed for every job that was not skipped, Aborted if it was cancelled, and always
// Completed. Aborted can also come when CancelTranscoder is called just after the last job has finished: the progress
// tree tells which jobs have.
inline constexpr wchar_t KMT_EVENT_STARTED[] = L"KMT.Event.Started..{B1EDB45A-2F80-4e2b-8365-3EBA98873A85}";
inline constexpr wchar_t KMT_EVENT_ITEM_COMPLETED[] =
    L"KMT.Event.Item.Completed..{62708D72-51B9-4191-B4CF-9F82C91EA1D4}";
inline constexpr wchar_t KMT_EVENT_ABORTED[] = L"KMT.Event.Aborted..{506A6D60-F6FC-4810-AC8B-5136AD5B4B2D}";
inline constexpr wchar_t KMT_EVENT_COMPLETED[] = L"KMT.Event.Completed..{BDE258F5-69B5-4157-B3A5-91047DC7C6F1}";
// The answer of IKMTranscoder::CanPause changed.
inline constexpr wchar_t KMT_EVENT_CANPAUSE_STATE_CHANGED[] =
    L"KMT.Event.CanPause.State.Changed..{98DCEE3A-221B-40E8-B1F8-75F02CAE431D}";

// Any object of the client's: it comes back with every event of its subscription.
struct IKMCFEventContext : IUnknown
{
    static constexpr IID iid = "{1BEF0B8D-4E9E-4159-BD29-2D77784AEB70}"_guid;
};

struct IKMCFEvent : IUnknown
{
    static constexpr IID iid = "{CCB37EAC-C88A-44FB-A584-9BD646986FF3}"_guid;
    virtual HRESULT GetContext(IKMCFEventContext** ppContext) = 0;
};

struct IKMCFNamedEvent : IKMCFEvent
{
    static constexpr IID iid = "{783C69DD-915F-4CE4-94ED-08AE8507A48C}"_guid;
    virtual HRESULT GetName(BSTR* pName) = 0;
};

// Implemented by clients.
struct IKMCFEventHandler : IUnknown
{
    static constexpr IID iid = "{05070CDE-1742-46D2-8F67-C4CC8D95A0CD}"_guid;
    // Never called.
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    // Called on the thread that raises the event, which waits for it. Query the event for IKMCFNamedEvent.
    // Of all events, only Completed may release the last reference to the transcoder.
    virtual HRESULT OnEvent(IKMCFEvent* pEvent) = 0;
};

// Events arrive until Unsubscribe, also when the subscription itself was released.
struct IKMCFEventSubscription : IUnknown
{
    static constexpr IID iid = "{AABCB659-E5CD-4ED5-BF4B-82A82E3F5AF9}"_guid;
    virtual HRESULT GetContext(IKMCFEventContext** ppContext) = 0;
    virtual HRESULT GetHandler(IKMCFEventHandler** ppHandler) = 0;
    virtual HRESULT Unsubscribe() = 0;
};
