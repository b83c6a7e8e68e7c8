// Keeps the graph's search for connecting filters away from filters that must not take part in a transcoding graph.
#pragma once

#include <atlcom.h>
#include <dshow.h>

#include <set>

// Attached, the graph holds the blocker as its site and the blocker holds the graph. The graph lets its site go when
// nobody else holds it.
class CKMDSFBlockerBase : public IAMGraphBuilderCallback
{
public:
    virtual ~CKMDSFBlockerBase() = default;
    HRESULT AttachToGraph(IGraphBuilder* pGraph);
    HRESULT DetachFromGraph();

protected:
    std::set<CLSID> m_blocked;
    CComPtr<IUnknown> m_pMarshaler;
    CComPtr<IGraphBuilder> m_pGraph;
};

// No lock: add all filters before attaching; afterwards the set is only read.
class CKMDirectShowFilterBlocker : public CComObjectRootEx<CComMultiThreadModel>, public CKMDSFBlockerBase
{
public:
    BEGIN_COM_MAP(CKMDirectShowFilterBlocker)
    COM_INTERFACE_ENTRY(IAMGraphBuilderCallback)
    COM_INTERFACE_ENTRY_AGGREGATE(IMarshal::iid, m_pMarshaler.p)
    END_COM_MAP()

    // A new blocker that blocks the built-in list, with a reference for the caller.
    static HRESULT CreateFilterBlocker(CKMDirectShowFilterBlocker** ppObj);
    HRESULT AddFilter(CLSID clsid);

    HRESULT FinalConstruct();
    void FinalRelease();

    HRESULT SelectedFilter(IMoniker* pMon) override;
    HRESULT CreatedFilter(IBaseFilter*) override { return S_OK; }
};
