// Named events: subscriptions of client handlers and their delivery.
#pragma once

#include <KMTEvents.h>
#include <atlcom.h>

#include <map>

class CKMCFEventSubscriptionManager;

// One handler's subscription. Its lock guards only the way back to the manager.
class CKMCFEventSubscription : public CComObjectRootEx<CComMultiThreadModel>, public IKMCFEventSubscription
{
public:
    BEGIN_COM_MAP(CKMCFEventSubscription)
    COM_INTERFACE_ENTRY(IKMCFEventSubscription)
    END_COM_MAP()

    HRESULT GetContext(IKMCFEventContext** ppContext) override;
    HRESULT GetHandler(IKMCFEventHandler** ppHandler) override;
    HRESULT Unsubscribe() override;

private:
    friend CKMCFEventSubscriptionManager;
    bool IsAttached() const;
    void Detach();

    CComPtr<IKMCFEventHandler> m_pHandler;
    CComPtr<IKMCFEventContext> m_pContext;
    CKMCFEventSubscriptionManager* m_pManager = nullptr;
};

// Part of a transcoder. Hold no lock of yours while subscribing or raising: deliveries wait for each other, and
// handlers call back.
class CKMCFEventSubscriptionManager
{
public:
    CKMCFEventSubscriptionManager() = default;
    virtual ~CKMCFEventSubscriptionManager();
    CKMCFEventSubscriptionManager(const CKMCFEventSubscriptionManager&) = delete;
    CKMCFEventSubscriptionManager& operator=(const CKMCFEventSubscriptionManager&) = delete;

    HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                      IKMCFEventSubscription** ppSubscription);
    // Every handler gets the event on this thread before the call returns.
    HRESULT RaiseNamedEvent(const wchar_t* name);
    void Shutdown(); // no more subscriptions, no more events
    HRESULT RemoveSubscription(CKMCFEventSubscription* pSubscription);

private:
    std::map<IUnknown*, CComPtr<CKMCFEventSubscription>> m_subscriptions;
    bool m_shutDown = false;
    CComCriticalSection m_lock;
};
