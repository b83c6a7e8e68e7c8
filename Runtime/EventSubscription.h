// Named events: subscriptions of client handlers and their delivery.
#pragma once

#include <KMTEvents.h>
#include <atlcom.h>

#include <memory>
#include <vector>

class CKMCFEventSubscription;

// The subscriptions of one manager. They outlive it for as long as somebody uses them, so a client may unsubscribe at
// any time. One recursive lock guards everything, also while handlers run.
struct CKMCFEventSubscriptions
{
    CComCriticalSection lock;
    std::vector<CComPtr<CKMCFEventSubscription>> attached;
    bool shutDown = false;
};

// One handler's subscription. It stays attached when the client releases it.
class CKMCFEventSubscription : public CComObjectRootEx<CComMultiThreadModel>, public IKMCFEventSubscription
{
public:
    BEGIN_COM_MAP(CKMCFEventSubscription)
    COM_INTERFACE_ENTRY(IKMCFEventSubscription)
    END_COM_MAP()

    HRESULT GetContext(IKMCFEventContext** ppContext) override { return m_pContext.CopyTo(ppContext); }
    HRESULT GetHandler(IKMCFEventHandler** ppHandler) override { return m_pHandler.CopyTo(ppHandler); }
    HRESULT Unsubscribe() override;

private:
    friend class CKMCFEventSubscriptionManager;
    CComPtr<IKMCFEventHandler> m_pHandler;
    CComPtr<IKMCFEventContext> m_pContext;
    std::shared_ptr<CKMCFEventSubscriptions> m_subscriptions;
};

// Part of a transcoder. Hold no lock of yours while subscribing or raising: deliveries wait for each other, and
// handlers call back.
class CKMCFEventSubscriptionManager
{
public:
    CKMCFEventSubscriptionManager() = default;
    virtual ~CKMCFEventSubscriptionManager() { Shutdown(); }
    CKMCFEventSubscriptionManager(const CKMCFEventSubscriptionManager&) = delete;
    CKMCFEventSubscriptionManager& operator=(const CKMCFEventSubscriptionManager&) = delete;

    HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                      IKMCFEventSubscription** ppSubscription);
    // Every handler gets the event on this thread before the call returns. A handler that unsubscribes another one
    // spares it this event too.
    HRESULT RaiseNamedEvent(const wchar_t* name);
    void Shutdown(); // no more subscriptions, no more events

private:
    std::shared_ptr<CKMCFEventSubscriptions> m_subscriptions = std::make_shared<CKMCFEventSubscriptions>();
};
