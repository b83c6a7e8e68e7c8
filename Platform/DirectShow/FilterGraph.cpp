/*
 * Holds the filters of a graph, connects their pins, moves them together between states and
 * collects their events. m_structure serialises changes to members, connections and state, while
 * small separate locks guard list, state, site and events, so a filter's thread can send a notice
 * during a state change. Run, Pause and Stop go through ChangeState, which lists the renderers
 * whose end is awaited. Notify strikes them off and queues one EC_COMPLETE for GetEvent and
 * WaitForCompletion. Seeking asks the renderers, or the free output pins while there are none.
 */
#include "DirectShow/FilterGraph.h"

#include "DirectShow/DeviceEnumerator.h"
#include "DirectShow/Objects.h"

#include <algorithm>

namespace
{
const ClassRegistration registration({CLSID_FilterGraph,
                                      [](IUnknown* outer, REFIID id, void** out) -> HRESULT {
                                          if (!out)
                                              return E_POINTER;
                                          *out = nullptr;
                                          if (outer)
                                              return CLASS_E_NOAGGREGATION;
                                          return Guarded([&] {
                                              IGraphBuilder* graph = new CFilterGraph;
                                              // The temporary pointer holds a reference during the
                                              // query, so the new graph cannot vanish before the
                                              // caller has its own.
                                              return CComPtr<IGraphBuilder>(graph)->QueryInterface(id, out);
                                          });
                                      },
                                      L"Filter Graph"});

// The pins come back with references, so callers may disconnect or remove things while they walk
// the list. A filter that fails to enumerate counts as one without pins.
std::vector<CComPtr<IPin>> GetPins(IBaseFilter* filter)
{
    std::vector<CComPtr<IPin>> pins;
    CComPtr<IEnumPins> enumerator;
    if (SUCCEEDED(filter->EnumPins(&enumerator)) && enumerator)
    {
        // Moving the pin into the list leaves the variable null again, which it must be before
        // Next writes the next pointer into it.
        for (CComPtr<IPin> pin; enumerator->Next(1, &pin, nullptr) == S_OK && pin;)
            pins.push_back(std::move(pin));
    }
    return pins;
}
// A pin that fails to tell its direction matches neither direction.
bool HasDirection(IPin* pin, PIN_DIRECTION wanted)
{
    PIN_DIRECTION direction{};
    return SUCCEEDED(pin->QueryDirection(&direction)) && direction == wanted;
}
CComPtr<IPin> GetPeer(IPin* pin)
{
    CComPtr<IPin> peer;
    pin->ConnectedTo(&peer);
    return peer;
}
CComPtr<IBaseFilter> GetFilterOf(IPin* pin)
{
    PIN_INFO info{};
    CComPtr<IBaseFilter> filter;
    // QueryPinInfo has already added a reference to the filter; Attach takes it over instead of
    // adding a second.
    if (SUCCEEDED(pin->QueryPinInfo(&info)))
        filter.Attach(info.pFilter);
    return filter;
}

// No output pin, or it says so itself; without a connected input it takes no part.
bool IsRenderer(IBaseFilter* filter)
{
    bool hasOutput = false, isConnected = false;
    for (IPin* pin : GetPins(filter))
    {
        if (HasDirection(pin, PINDIR_OUTPUT))
            hasOutput = true;
        else
            isConnected |= GetPeer(pin) != nullptr;
    }
    // With a connected input and no output the answer is yes, as for a file writer; without a
    // connected input it is no. Only a filter that has both goes on to be asked for its flag.
    if (!isConnected || !hasOutput)
        return isConnected;
    CComQIPtr<IAMFilterMiscFlags> flags(filter);
    return flags && flags->GetMiscFlags() & AM_FILTER_MISC_FLAGS_IS_RENDERER;
}
} // namespace

// The event is reset by hand and starts unset. It stands for the queue not being empty, so it must
// stay set after a wait returns and is reset only when the last event is taken.
CFilterGraph::CFilterGraph() : m_eventHandle(CreateEventW(nullptr, TRUE, FALSE, nullptr))
{
    if (!m_eventHandle)
        AtlThrow(E_OUTOFMEMORY);
}
// The order matters: everything is stopped, then the filters leave, and the event handle goes last
// because a leaving filter may still send a notice. The loop runs over a copy, since RemoveFilter
// shortens the list.
CFilterGraph::~CFilterGraph()
{
    Stop();
    for (IBaseFilter* filter : GetFilters())
        RemoveFilter(filter);
    CloseHandle(m_eventHandle);
}

// IUnknown must give the same pointer each time, and here it is the one of IGraphBuilder. The
// casts name one base each because several interfaces share the same ancestors.
HRESULT CFilterGraph::QueryInterface(REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (id == IUnknown::iid || id == IFilterGraph::iid || id == IGraphBuilder::iid)
        return GetInterface(static_cast<IGraphBuilder*>(this), out);
    if (id == IMediaControl::iid || id == IDispatch::iid)
        return GetInterface(static_cast<IMediaControl*>(this), out);
    if (id == IMediaFilter::iid || id == IPersist::iid)
        return GetInterface(static_cast<IMediaFilter*>(this), out);
    if (id == IMediaEvent::iid || id == IMediaEventEx::iid)
        return GetInterface(static_cast<IMediaEventEx*>(this), out);
    if (id == IMediaEventSink::iid)
        return GetInterface(static_cast<IMediaEventSink*>(this), out);
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(this), out);
    if (id == IObjectWithSite::iid)
        return GetInterface(static_cast<IObjectWithSite*>(this), out);
    return E_NOINTERFACE;
}

ULONG CFilterGraph::AddRef()
{
    return static_cast<ULONG>(++m_references);
}

// Site and graph hold each other. When this reference and the site's are the last two, the ring is broken while this
// one still keeps the graph alive; letting go of the site normally takes the other one away.
ULONG CFilterGraph::Release()
{
    for (LONG count = m_references;;)
    {
        if (count == 2)
        {
            CComPtr<IUnknown> site;
            {
                const std::lock_guard lock(m_siteLock);
                // Taking the site out under the lock lets only one thread release it, and the
                // release itself happens outside the lock because it can call back into this
                // method.
                site.Swap(m_site);
            }
            if (site)
            {
                site.Release();
                // The count is read again because the site's end may have lowered it. With count
                // 2, the site's destructor calls Release, finds no site any more and goes from 2
                // to 1; this call then goes from 1 to 0 and deletes the graph. If the site lives
                // on, the count is still 2, but m_site is now null and the loop cannot repeat.
                count = m_references;
                continue;
            }
        }
        // On failure the exchange loads the current count, so the next pass repeats the test for 2
        // with the new value.
        if (!m_references.compare_exchange_weak(count, count - 1))
            continue;
        if (count == 1)
        {
            m_references = AtlDyingCount; // filters that leave may still ask for the graph's interfaces
            delete this;
        }
        return static_cast<ULONG>(count - 1);
    }
}

HRESULT CFilterGraph::SetSite(IUnknown* site)
{
    CComPtr<IUnknown> old(site);
    {
        const std::lock_guard lock(m_siteLock);
        m_site.Swap(old);
    }
    return S_OK; // the old one goes here, and may call us
}
HRESULT CFilterGraph::GetSite(REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    CComPtr<IUnknown> site;
    {
        const std::lock_guard lock(m_siteLock);
        // Only the pointer is copied under the lock. The query runs outside it, as the site's code
        // may call the graph.
        site = m_site;
    }
    return site ? site->QueryInterface(id, out) : E_FAIL;
}

// ------------------------------------------------------------------------------------------------------------- filters
CFilterGraph::Filters CFilterGraph::GetFilters()
{
    // Callers get a copy with references and call the filters without the lock. A filter may then
    // ask for the list itself or be removed without upsetting the loop.
    const std::lock_guard lock(m_listLock);
    Filters filters;
    for (const Member& member : m_members)
        filters.push_back(member.filter);
    return filters;
}

// Walks downstream depth first and adds a filter only after everything behind it. Source, decoder
// and writer come out as writer, decoder, source, whatever their order in the list.
CFilterGraph::Filters CFilterGraph::GetFiltersInRunOrder()
{
    const Filters filters = GetFilters();
    std::vector<bool> isVisited(filters.size());
    Filters order;
    const std::function<void(size_t)> visit = [&](size_t index) {
        // Marked before going deeper, so a filter that is reached over two branches is added once
        // and a loop of connections ends.
        isVisited[index] = true;
        for (IPin* pin : GetPins(filters[index]))
        {
            const CComPtr<IPin> peer = HasDirection(pin, PINDIR_OUTPUT) ? GetPeer(pin) : nullptr;
            // A peer whose filter is not in this graph is passed over. Pointers can be compared
            // because AddFilter stores the same IBaseFilter pointer that QueryPinInfo gives.
            const auto next = peer ? std::find(filters.begin(), filters.end(), GetFilterOf(peer)) : filters.end();
            if (next != filters.end() && !isVisited[static_cast<size_t>(next - filters.begin())])
                visit(static_cast<size_t>(next - filters.begin()));
        }
        order.push_back(filters[index]);
    };
    for (size_t i = 0; i < filters.size(); ++i)
    {
        if (!isVisited[i])
            visit(i);
    }
    return order;
}

// Empty while no filter has a connected input; ChangeState and the seeking methods treat that as a
// graph still being built.
CFilterGraph::Filters CFilterGraph::GetRenderers()
{
    Filters filters = GetFilters();
    std::erase_if(filters, [](IBaseFilter* filter) { return !IsRenderer(filter); });
    return filters;
}

// The wanted name, or the first free one with a number behind it.
std::wstring CFilterGraph::MakeName(const std::wstring& wanted, bool numbered)
{
    const std::lock_guard lock(m_listLock);
    const auto isFree = [&](const std::wstring& name) {
        return std::none_of(m_members.begin(), m_members.end(), [&](const Member& m) { return m.name == name; });
    };
    std::wstring name = wanted;
    // numbered forces one pass even when the plain name is free: "Filter" becomes "Filter 0001".
    // Without it, a free "Writer" is kept and a taken one becomes "Writer 0001", then "Writer
    // 0002". AddFilter holds m_structure, so the name is still free when it is used.
    for (UINT number = 1; numbered || !isFree(name); ++number)
    {
        name = FormatText(L"%s %04u", wanted.c_str(), number);
        numbered = false;
    }
    return name;
}

// A filter without a name gets that of its class with a number. If a given name was taken, the
// filter is still added under a numbered one, and VFW_S_DUPLICATE_NAME, a success code, says so.
HRESULT CFilterGraph::AddFilter(IBaseFilter* filter, LPCWSTR name)
{
    if (!filter)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    return Guarded([&] {
        CComQIPtr<IBaseFilter> member(static_cast<IUnknown*>(filter)); // the pointer that its pins give too
        if (!member)
            return E_NOINTERFACE;
        std::wstring wanted = name ? name : L"", given;
        if (wanted.empty())
        {
            CLSID clsid{};
            const auto entry = SUCCEEDED(member->GetClassID(&clsid)) ? FindClass(clsid) : std::nullopt;
            given = MakeName(entry && !entry->name.empty() ? entry->name : L"Filter", true);
        }
        else
            given = MakeName(wanted, false);
        {
            const std::lock_guard listLock(m_listLock);
            for (const Member& other : m_members)
            {
                if (other.filter == member)
                    return E_INVALIDARG;
            }
            // The newest filter goes to the front, so enumerations and GetFilters list the last
            // one added first.
            m_members.insert(m_members.begin(), {member, given});
        }
        // Called without the list lock, because the filter may ask the graph for things while it
        // joins. It is already in the list then, so a refusal has to take it out again.
        const HRESULT hr = member->JoinFilterGraph(static_cast<IGraphBuilder*>(this), given.c_str());
        if (FAILED(hr))
        {
            const std::lock_guard listLock(m_listLock);
            std::erase_if(m_members, [&](const Member& m) { return m.filter == member; });
            return hr;
        }
        return wanted.empty() || wanted == given ? S_OK : VFW_S_DUPLICATE_NAME;
    });
}

// Stops the graph if the filter is a member and leaves it stopped; starting it again is up to the
// caller.
HRESULT CFilterGraph::RemoveFilter(IBaseFilter* filter)
{
    if (!filter)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    return Guarded([&] {
        CComQIPtr<IBaseFilter> member(static_cast<IUnknown*>(filter));
        const Filters filters = GetFilters();
        if (std::find(filters.begin(), filters.end(), member) == filters.end())
            return VFW_E_NOT_IN_GRAPH;
        Stop(); // connections end only while nothing flows
        for (IPin* pin : GetPins(member))
        {
            if (const CComPtr<IPin> peer = GetPeer(pin))
            {
                // Each Disconnect clears only its own side, so both pins are told.
                peer->Disconnect();
                pin->Disconnect();
            }
        }
        const HRESULT hr = member->JoinFilterGraph(nullptr, nullptr);
        // member and filters are declared before this lock and so are destroyed after it. The last
        // reference to the filter is therefore not released while the list is locked.
        const std::lock_guard listLock(m_listLock);
        std::erase_if(m_members, [&](const Member& m) { return m.filter == member; });
        return hr;
    });
}

HRESULT CFilterGraph::EnumFilters(IEnumFilters** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    // The enumerator works on a copy, so filters added or removed later do not show up in it.
    return Guarded([&] { return CFilterEnumerator::Create(GetFilters(), out); });
}

HRESULT CFilterGraph::FindFilterByName(LPCWSTR name, IBaseFilter** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (!name)
        return E_POINTER;
    const std::lock_guard lock(m_listLock);
    for (const Member& member : m_members)
    {
        if (member.name == name)
            return member.filter.CopyTo(out);
    }
    return VFW_E_NOT_FOUND;
}

// --------------------------------------------------------------------------------------------------------- connections
HRESULT CFilterGraph::ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type)
{
    if (!output || !input)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    return output->Connect(input, type);
}

HRESULT CFilterGraph::Reconnect(IPin* pin)
{
    if (!pin)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    // The peer is held by this pointer, since after both disconnects the pins no longer hold each
    // other.
    const CComPtr<IPin> peer = GetPeer(pin);
    if (!peer)
        return VFW_E_NOT_CONNECTED;
    peer->Disconnect();
    pin->Disconnect();
    // The connection is made from the output pin, whichever end was passed in, and the media type
    // is agreed anew.
    return HasDirection(pin, PINDIR_OUTPUT) ? pin->Connect(peer, nullptr) : peer->Connect(pin, nullptr);
}

HRESULT CFilterGraph::Disconnect(IPin* pin)
{
    if (!pin)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    return pin->Disconnect();
}

HRESULT CFilterGraph::Connect(IPin* output, IPin* input)
{
    if (!output || !input)
        return E_POINTER;
    CAutoLock lock(&m_structure);
    // Tries the direct way first, then one filter in between, then two, so the shortest chain
    // wins. If all fail, the caller gets the reason of the direct attempt.
    HRESULT hr = output->Connect(input, nullptr);
    for (int filters = 1; FAILED(hr) && filters <= 2; ++filters)
    {
        if (SUCCEEDED(Guarded([&] { return ConnectThrough(output, input, filters); })))
            hr = S_OK;
    }
    return hr;
}

// Connects with exactly so many registered filters between the two pins.
HRESULT CFilterGraph::ConnectThrough(IPin* output, IPin* input, int filters)
{
    for (const ClassEntry& entry : GetClasses())
    {
        // The first entry that works is taken, in the order of the class table. Merit 0 keeps a
        // class out of this search; it can still be added by hand.
        if (entry.merit != 0 && SUCCEEDED(TryCandidate(entry, output, input, filters)))
            return S_OK;
    }
    return VFW_E_CANNOT_CONNECT;
}

// Puts one filter behind the output pin and, if more are to follow, lets ConnectThrough find the
// rest. For two filters it calls itself that way once, with filters down from 2 to 1. A failed
// candidate is removed again, so the next one finds the pins free.
HRESULT CFilterGraph::TryCandidate(const ClassEntry& entry, IPin* output, IPin* input, int filters)
{
    CComPtr<IAMGraphBuilderCallback> callback;
    GetSite(IID_PPV_ARGS(&callback));
    // A site with this callback can veto: a failure here skips the class before it is created, and
    // a failure from CreatedFilter drops the new filter before it joins the graph. Without such a
    // site each class is tried.
    HRESULT hr = callback ? callback->SelectedFilter(MakeClassMoniker(entry)) : S_OK;
    if (FAILED(hr))
        return hr;
    CComPtr<IBaseFilter> filter;
    hr = entry.create(nullptr, IID_PPV_ARGS(&filter));
    if (SUCCEEDED(hr) && callback)
        hr = callback->CreatedFilter(filter);
    // The filter must be a member before its pins connect. Up to this point nothing is connected,
    // so a failure needs no undoing.
    if (SUCCEEDED(hr))
        hr = AddFilter(filter, nullptr);
    if (FAILED(hr))
        return hr;

    const auto connectFree = [&](PIN_DIRECTION direction, auto connect) -> HRESULT {
        for (IPin* pin : GetPins(filter))
        {
            // Pins that already have a peer are skipped. Of the inputs only the first free one
            // gets a try, while the outputs are tried one after the other until one leads to the
            // goal.
            if (!HasDirection(pin, direction) || GetPeer(pin))
                continue;
            if (SUCCEEDED(connect(pin)))
                return S_OK;
            if (direction == PINDIR_INPUT)
                break; // the first free input decides
        }
        return VFW_E_CANNOT_CONNECT;
    };
    hr = connectFree(PINDIR_INPUT, [&](IPin* pin) { return output->Connect(pin, nullptr); });
    if (SUCCEEDED(hr))
        hr = connectFree(PINDIR_OUTPUT, [&](IPin* pin) {
            return filters == 1 ? pin->Connect(input, nullptr) : ConnectThrough(pin, input, filters - 1);
        });
    // Removal also disconnects the input that was already joined to the output pin.
    if (FAILED(hr))
        RemoveFilter(filter);
    return hr;
}

// -------------------------------------------------------------------------------------------------------------- states
HRESULT CFilterGraph::Run()
{
    return ChangeState(State_Running);
}
HRESULT CFilterGraph::Pause()
{
    return ChangeState(State_Paused);
}
HRESULT CFilterGraph::Stop()
{
    return ChangeState(State_Stopped);
}

HRESULT CFilterGraph::ChangeState(FILTER_STATE wanted)
{
    CAutoLock lock(&m_structure);
    const FILTER_STATE before = m_state;
    // Asking for the current state does nothing, so a second Run does not start a new list of
    // unfinished renderers.
    if (before == wanted)
        return S_OK;
    const auto tell = [&](FILTER_STATE state, bool changing) {
        {
            const std::lock_guard stateLock(m_stateLock);
            m_state = state;
            m_changing = changing;
        }
        m_stateChanged.notify_all();
    };
    // Announces the change with the old state still in place, so GetState on another thread waits
    // or reports an intermediate state.
    tell(before, true);
    FILTER_STATE reached = before;
    const HRESULT hr = Guarded([&] {
        // Sinks first: they are ready before anything arrives, and a thread that is blocked in one comes back before
        // the filter that it belongs to waits for it.
        const Filters filters = GetFiltersInRunOrder();
        HRESULT result = S_OK;
        const auto forAll = [&](auto function) {
            // Walks all filters and keeps the first failure. The functions for Pause and Run look
            // at result and leave the remaining filters alone after a failure; the one for Stop
            // ignores it, so each filter is stopped.
            for (IBaseFilter* filter : filters)
            {
                const HRESULT one = function(filter);
                if (FAILED(one) && SUCCEEDED(result))
                    result = one;
            }
        };
        if (wanted != State_Stopped)
        {
            if (before == State_Stopped)
            {
                const Filters renderers = GetRenderers();
                // The call succeeds but reached is still Stopped, so GetState shows that nothing
                // was started.
                if (renderers.empty())
                    return S_OK; // still being built: nothing to run yet
                const std::lock_guard eventLock(m_eventLock);
                // The list is filled before any filter is paused. Otherwise a renderer that ends
                // at once would report to a closed run and its end would be lost.
                m_unfinished.clear();
                for (IBaseFilter* renderer : renderers)
                    m_unfinished.push_back(reinterpret_cast<LONG_PTR>(renderer));
                m_isRunOpen = true;
                // A completion left over from the run before would look like the end of this one.
                // Other events stay queued, and the handle is reset only if none are left.
                std::erase_if(m_events, [](const Event& event) { return event.code == EC_COMPLETE; });
                if (m_events.empty())
                    ResetEvent(m_eventHandle);
            }
            // Stopped to Running does both steps, Pause on all filters and then Run. Running to
            // Paused does only the first, Paused to Running only the second.
            if (before == State_Stopped || wanted == State_Paused)
                forAll([&](IBaseFilter* filter) { return SUCCEEDED(result) ? filter->Pause() : S_OK; });
            if (wanted == State_Running)
                forAll([&](IBaseFilter* filter) { return SUCCEEDED(result) ? filter->Run(0) : S_OK; });
            if (SUCCEEDED(result))
            {
                reached = wanted;
                return S_OK;
            }
        }
        // Reached by a wanted stop and by a failed start or pause. In the latter case the filters
        // that had followed are brought back too, and the first failure is returned.
        reached = State_Stopped;
        forAll([](IBaseFilter* filter) { return filter->Stop(); });
        return result;
    });
    // Runs after failures as well; without it m_changing would stay set and GetState with INFINITE
    // would never return.
    tell(reached, false);
    return hr;
}

HRESULT CFilterGraph::GetState(DWORD milliseconds, FILTER_STATE* state)
{
    if (!state)
        return E_POINTER;
    std::unique_lock lock(m_stateLock);
    const auto isReached = [&] { return !m_changing; };
    // INFINITE has its own branch because as a number it would be a wait of about 49.7 days. A
    // timeout of 0 only looks.
    if (milliseconds == INFINITE)
        m_stateChanged.wait(lock, isReached);
    else
        m_stateChanged.wait_for(lock, std::chrono::milliseconds(milliseconds), isReached);
    *state = m_state;
    // After a timeout the caller gets the state from before the change, with a success code that
    // marks it as unsettled.
    return m_changing ? VFW_S_STATE_INTERMEDIATE : S_OK;
}
HRESULT CFilterGraph::GetState(LONG milliseconds, OAFilterState* state)
{
    if (!state)
        return E_POINTER;
    FILTER_STATE reached{};
    // A value of -1 becomes 0xFFFFFFFF, which is INFINITE.
    const HRESULT hr = GetState(static_cast<DWORD>(milliseconds), &reached);
    *state = reached;
    return hr;
}

HRESULT CFilterGraph::GetClassID(CLSID* clsid)
{
    if (!clsid)
        return E_POINTER;
    *clsid = CLSID_FilterGraph;
    return S_OK;
}
HRESULT CFilterGraph::GetSyncSource(IReferenceClock** clock)
{
    if (!clock)
        return E_POINTER;
    *clock = nullptr;
    return S_OK;
}
HRESULT CFilterGraph::GetTypeInfoCount(UINT* count)
{
    if (!count)
        return E_POINTER;
    *count = 0;
    return S_OK;
}

// -------------------------------------------------------------------------------------------------------------- events
HRESULT CFilterGraph::Notify(LONG code, LONG_PTR parameter1, LONG_PTR parameter2)
{
    return Guarded([&] {
        const std::lock_guard lock(m_eventLock);
        if (code == EC_COMPLETE)
        {
            // One for the whole run, when its last renderer has ended. Without a sender it speaks for all.
            if (!m_isRunOpen)
                return S_OK;
            // With two renderers, the first EC_COMPLETE strikes off its sender and stops below
            // because one is left. The second empties the list and is queued as the single
            // completion of the run.
            if (parameter2 != 0)
                std::erase(m_unfinished, parameter2);
            if (parameter2 != 0 && !m_unfinished.empty())
                return S_OK;
            // Closing the run makes later completions return early, such as those that pins repeat
            // after a pause. The queued event carries no filter pointer, so a reader cannot end up
            // with one that is no longer valid.
            m_isRunOpen = false;
            parameter2 = 0;
        }
        m_events.push_back({code, parameter1, parameter2});
        // Set under the same lock as the resets, so the handle cannot end up unset while an event
        // is queued.
        SetEvent(m_eventHandle);
        return S_OK;
    });
}

// The handle still belongs to the graph: callers wait on it but must not close it, and it ends
// with the graph.
HRESULT CFilterGraph::GetEventHandle(LONG_PTR* handle)
{
    if (!handle)
        return E_POINTER;
    *handle = reinterpret_cast<LONG_PTR>(m_eventHandle);
    return S_OK;
}

// Looks at the queue before it checks the time, so a timeout of 0 still returns a waiting event.
// E_ABORT means that none came in time.
HRESULT CFilterGraph::GetEvent(LONG* code, LONG_PTR* parameter1, LONG_PTR* parameter2, LONG milliseconds)
{
    if (!code || !parameter1 || !parameter2)
        return E_POINTER;
    *code = 0;
    *parameter1 = *parameter2 = 0;
    const DWORD wait = static_cast<DWORD>(milliseconds), begin = GetTickCount();
    for (;;)
    {
        {
            const std::lock_guard lock(m_eventLock);
            if (!m_events.empty())
            {
                const Event event = m_events.front();
                m_events.pop_front();
                if (m_events.empty())
                    ResetEvent(m_eventHandle);
                *code = event.code;
                *parameter1 = event.parameter1;
                *parameter2 = event.parameter2;
                return S_OK;
            }
        }
        // The unsigned difference stays right when the tick counter wraps: from 0xFFFFFFF0 to 0x10
        // gives 32 milliseconds.
        const DWORD gone = GetTickCount() - begin;
        if (wait != INFINITE && gone >= wait)
            return E_ABORT;
        // The event wakes all waiting threads and another may take the entry first, so the result
        // is not used; the loop looks at the queue again with the time that is left.
        WaitForSingleObject(m_eventHandle, wait == INFINITE ? INFINITE : wait - gone);
    }
}

// Reads the queue until a run ends, by completion or abort. Events of other kinds are taken out
// and dropped on the way, so a caller that needs them has to use GetEvent instead.
HRESULT CFilterGraph::WaitForCompletion(LONG milliseconds, LONG* code)
{
    if (!code)
        return E_POINTER;
    *code = 0;
    const DWORD wait = static_cast<DWORD>(milliseconds), begin = GetTickCount();
    for (;;)
    {
        const DWORD gone = GetTickCount() - begin;
        LONG event = 0;
        LONG_PTR parameter1 = 0, parameter2 = 0;
        // Passes on what is left of the time. With 100 to wait and 130 gone, min makes the rest 0,
        // where a plain subtraction would wrap to a huge wait.
        const HRESULT hr = GetEvent(&event, &parameter1, &parameter2,
                                    static_cast<LONG>(wait == INFINITE ? INFINITE : wait - std::min(wait, gone)));
        if (FAILED(hr))
            return hr;
        if (event == EC_COMPLETE || event == EC_USERABORT || event == EC_ERRORABORT)
        {
            *code = event;
            return S_OK;
        }
    }
}

HRESULT CFilterGraph::GetNotifyFlags(LONG* flags)
{
    if (!flags)
        return E_POINTER;
    *flags = 0;
    return S_OK;
}

// ------------------------------------------------------------------------------------------------------------- seeking
// The renderers; while there is none, the free output pins.
CSeekingGroup::List CFilterGraph::GetSeekings()
{
    List list;
    const auto add = [&](IUnknown* object) {
        // Objects without IMediaSeeking are left out, so the list can be empty even if there are
        // renderers.
        if (CComQIPtr<IMediaSeeking> seeking{object})
            list.push_back(std::move(seeking));
    };
    const Filters renderers = GetRenderers();
    for (IBaseFilter* renderer : renderers)
        add(renderer);
    if (renderers.empty())
    {
        for (IBaseFilter* filter : GetFilters())
        {
            for (IPin* pin : GetPins(filter))
            {
                if (HasDirection(pin, PINDIR_OUTPUT) && !GetPeer(pin))
                    add(pin);
            }
        }
    }
    return list;
}

HRESULT CFilterGraph::GetDuration(LONGLONG* duration)
{
    if (!duration)
        return E_POINTER;
    *duration = 0;
    return Guarded([&] {
        HRESULT result = E_NOTIMPL;
        for (IMediaSeeking* seeking : GetSeekings())
        {
            LONGLONG one = 0;
            // A stream that cannot tell its length is skipped. The longest of the others counts,
            // 80 for lengths of 50 and 80, and E_NOTIMPL remains if none answers.
            if (FAILED(seeking->GetDuration(&one)))
                continue;
            *duration = std::max(*duration, one);
            result = S_OK;
        }
        return result;
    });
}

// A file's progress counts before that of streams which are thrown away.
HRESULT CFilterGraph::GetCurrentPosition(LONGLONG* current)
{
    if (!current)
        return E_POINTER;
    *current = 0;
    return Guarded([&] {
        const Filters renderers = GetRenderers();
        if (renderers.empty())
            return FirstAnswer(GetSeekings(), &IMediaSeeking::GetCurrentPosition, current);
        for (IBaseFilter* renderer : renderers)
        {
            CComQIPtr<IMediaSeeking> seeking(renderer);
            LONGLONG one = 0;
            // A renderer without an answer counts as 0, so the call succeeds at the very start of
            // a run too.
            if (!seeking || FAILED(seeking->GetCurrentPosition(&one)))
                one = 0; // nothing has arrived yet
            // The first renderer that writes a file decides, even if an earlier one was further:
            // with 90 from another renderer and 40 from the file, the answer is 40. Without a file
            // the furthest position counts.
            if (CComQIPtr<IFileSinkFilter>(renderer))
            {
                *current = one;
                break;
            }
            *current = std::max(*current, one);
        }
        return S_OK;
    });
}

HRESULT CFilterGraph::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags)
{
    // Sources begin at a new position when they start.
    CAutoLock lock(&m_structure);
    const FILTER_STATE before = m_state;
    // m_structure is held from here to the restart, so no other thread can start the graph in
    // between. Stop and ChangeState take it again on the same thread.
    HRESULT hr = Stop();
    if (SUCCEEDED(hr))
        hr = CSeekingGroup::SetPositions(current, currentFlags, stop, stopFlags);
    // The earlier state comes back even if the new position was refused, and the refusal is then
    // what the caller gets. A graph that was running starts from Stopped, so its renderers are
    // listed anew and it will report a completion again.
    const HRESULT restarted = ChangeState(before);
    return FAILED(hr) ? hr : restarted;
}
