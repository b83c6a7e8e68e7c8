// The graph: filters, connections, states, events, positions.
#pragma once

#include "DirectShow/Seeking.h"

#include <deque>
#include <optional>

// Locks, in the order in which they may be taken:
// - the structure lock, recursive: building, states and seeking, so that these calls follow each other. It is held
//   while filters are called.
// - the list lock and the event lock, each for a few lines that call nobody. Enumerating, positions and events need no
//   more, so they work while another thread builds or stops the graph.
class CFilterGraph final : public IGraphBuilder,
                           public IMediaControl,
                           public IMediaFilter,
                           public IMediaEventEx,
                           public IMediaEventSink,
                           public IObjectWithSite,
                           public CSeekingGroup
{
public:
    CFilterGraph();
    CFilterGraph(const CFilterGraph&) = delete;
    CFilterGraph& operator=(const CFilterGraph&) = delete;

    HRESULT QueryInterface(REFIID id, void** out) override;
    ULONG AddRef() override;
    ULONG Release() override;

    HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) override;
    HRESULT RemoveFilter(IBaseFilter* filter) override;
    HRESULT EnumFilters(IEnumFilters** out) override;
    HRESULT FindFilterByName(LPCWSTR name, IBaseFilter** out) override;
    HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) override;
    HRESULT Reconnect(IPin* pin) override;
    HRESULT Disconnect(IPin* pin) override;
    HRESULT SetDefaultSyncSource() override { return S_OK; }
    HRESULT Connect(IPin* output, IPin* input) override;
    HRESULT Render(IPin* output) override { return E_NOTIMPL; }
    HRESULT RenderFile(LPCWSTR path, LPCWSTR playList) override { return E_NOTIMPL; }
    HRESULT AddSourceFilter(LPCWSTR path, LPCWSTR name, IBaseFilter** out) override { return E_NOTIMPL; }
    HRESULT SetLogFile(DWORD_PTR file) override { return E_NOTIMPL; }
    HRESULT Abort() override { return E_NOTIMPL; }
    HRESULT ShouldOperationContinue() override { return S_OK; }

    HRESULT Run() override;
    HRESULT Pause() override;
    HRESULT Stop() override;
    HRESULT GetState(LONG milliseconds, OAFilterState* state) override;
    HRESULT RenderFile(BSTR path) override { return E_NOTIMPL; }
    HRESULT AddSourceFilter(BSTR path, IDispatch** out) override { return E_NOTIMPL; }
    HRESULT get_FilterCollection(IDispatch** out) override { return E_NOTIMPL; }
    HRESULT get_RegFilterCollection(IDispatch** out) override { return E_NOTIMPL; }
    HRESULT StopWhenReady() override { return E_NOTIMPL; }

    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT Run(REFERENCE_TIME start) override { return Run(); }
    HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) override;
    HRESULT SetSyncSource(IReferenceClock* clock) override { return clock ? E_NOTIMPL : S_OK; }
    HRESULT GetSyncSource(IReferenceClock** clock) override;

    HRESULT GetTypeInfoCount(UINT* count) override;
    HRESULT GetTypeInfo(UINT, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(REFIID, LPOLESTR*, UINT, LCID, DISPID*) override { return E_NOTIMPL; }
    HRESULT Invoke(DISPID, REFIID, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, UINT*) override { return E_NOTIMPL; }

    HRESULT GetEventHandle(LONG_PTR* handle) override;
    HRESULT GetEvent(LONG* code, LONG_PTR* parameter1, LONG_PTR* parameter2, LONG milliseconds) override;
    HRESULT WaitForCompletion(LONG milliseconds, LONG* code) override;
    HRESULT CancelDefaultHandling(LONG code) override { return E_NOTIMPL; }
    HRESULT RestoreDefaultHandling(LONG code) override { return E_NOTIMPL; }
    HRESULT FreeEventParams(LONG, LONG_PTR, LONG_PTR) override { return S_OK; } // plain numbers
    HRESULT SetNotifyWindow(LONG_PTR window, LONG message, LONG_PTR data) override { return E_NOTIMPL; }
    HRESULT SetNotifyFlags(LONG flags) override { return E_NOTIMPL; }
    HRESULT GetNotifyFlags(LONG* flags) override;
    HRESULT Notify(LONG code, LONG_PTR parameter1, LONG_PTR parameter2) override;

    HRESULT SetSite(IUnknown* site) override;
    HRESULT GetSite(REFIID id, void** out) override;

    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;

private:
    ~CFilterGraph();

    struct Member
    {
        CComPtr<IBaseFilter> filter;
        std::wstring name;
    };
    struct Event
    {
        LONG code;
        LONG_PTR parameter1, parameter2;
    };
    using Filters = std::vector<CComPtr<IBaseFilter>>;

    Filters GetFilters();           // newest first
    Filters GetFiltersInRunOrder(); // each behind those that it delivers to
    Filters GetRenderers();
    List GetSeekings() override;
    std::wstring MakeName(const std::wstring& wanted, bool numbered);
    HRESULT ConnectThrough(IPin* output, IPin* input, int filters);
    HRESULT TryCandidate(const struct ClassEntry& entry, IPin* output, IPin* input, int filters);
    HRESULT ChangeState(FILTER_STATE state);

    std::atomic<LONG> m_references{0};

    CCritSec m_structure;
    std::mutex m_listLock;
    std::vector<Member> m_members; // newest first

    // The state is read without the structure lock; m_changing tells that it is on its way to another one.
    std::mutex m_stateLock;
    std::condition_variable m_stateChanged;
    FILTER_STATE m_state = State_Stopped;
    bool m_changing = false;

    std::mutex m_eventLock;
    std::deque<Event> m_events;
    HANDLE m_eventHandle;               // signalled while events are queued
    std::vector<LONG_PTR> m_unfinished; // renderers of this run that haven't ended
    bool m_isRunOpen = false;           // EC_COMPLETE is still to come

    std::mutex m_siteLock;
    CComPtr<IUnknown> m_site;
};
