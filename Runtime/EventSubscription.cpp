#include "Runtime/EventSubscription.h"
#include "Runtime/Foundation.h"

#include <comutils.h>

#include <algorithm>
#include <mutex>

namespace
{
class CKMCFSimpleNamedEvent : public CComObjectRootEx<CComMultiThreadModel>, public IKMCFNamedEvent
{
public:
    BEGIN_COM_MAP(CKMCFSimpleNamedEvent)
    COM_INTERFACE_ENTRY(IKMCFNamedEvent)
    COM_INTERFACE_ENTRY2(IKMCFEvent, IKMCFNamedEvent)
    END_COM_MAP()

    HRESULT GetContext(IKMCFEventContext** ppContext) override { return m_pContext.CopyTo(ppContext); }
    HRESULT GetName(BSTR* pName) override { return m_bstrName.CopyTo(pName); }

    CComBSTR m_bstrName;
    CComPtr<IKMCFEventContext> m_pContext;
};
} // namespace

HRESULT CKMCFEventSubscription::Unsubscribe()
{
    CComPtr<CKMCFEventSubscription> keep; // released outside the lock
    const std::lock_guard lock(m_subscriptions->lock);
    auto& attached = m_subscriptions->attached;
    if (const auto found = std::find(attached.begin(), attached.end(), this); found != attached.end())
    {
        keep.Swap(*found);
        attached.erase(found);
    }
    return S_OK;
}

HRESULT CKMCFEventSubscriptionManager::Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                                                 IKMCFEventSubscription** ppSubscription)
try
{
    if (!ppSubscription)
        return E_POINTER;
    *ppSubscription = nullptr;
    if (!pHandler)
        return E_POINTER;

    CComPtr<CComObject<CKMCFEventSubscription>> pSubscription;
    if (const HRESULT hr = CComUtils::CreateComObject<CKMCFEventSubscription>(&pSubscription); FAILED(hr))
        return hr;
    pSubscription->m_pHandler = pHandler;
    pSubscription->m_pContext = pContext;
    pSubscription->m_subscriptions = m_subscriptions;

    const std::lock_guard lock(m_subscriptions->lock);
    if (m_subscriptions->shutDown)
        return E_UNEXPECTED;
    m_subscriptions->attached.emplace_back(pSubscription);
    *ppSubscription = pSubscription.Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT CKMCFEventSubscriptionManager::RaiseNamedEvent(const wchar_t* name)
try
{
    const auto subscriptions = m_subscriptions; // a handler may release the transcoder with this manager
    const std::lock_guard lock(subscriptions->lock);
    const auto& attached = subscriptions->attached;
    for (const CComPtr<CKMCFEventSubscription>& pSubscription : std::vector(attached))
    {
        if (std::find(attached.begin(), attached.end(), pSubscription.p) == attached.end())
            continue;
        CComPtr<CComObject<CKMCFSimpleNamedEvent>> pEvent;
        if (FAILED(CComUtils::CreateComObject<CKMCFSimpleNamedEvent>(&pEvent)))
            continue;
        pEvent->m_bstrName = name;
        pEvent->m_pContext = pSubscription->m_pContext;
        Guarded([&] { return pSubscription->m_pHandler->OnEvent(pEvent); }); // the others get it too
    }
    return S_OK;
}
catch (...)
{
    return S_OK;
}

void CKMCFEventSubscriptionManager::Shutdown()
{
    std::vector<CComPtr<CKMCFEventSubscription>> detached; // released outside the lock
    const std::lock_guard lock(m_subscriptions->lock);
    m_subscriptions->shutDown = true;
    detached.swap(m_subscriptions->attached);
}
