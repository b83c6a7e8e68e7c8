/*
 * Checks how named events reach their subscribers, and that subscriptions can end at awkward
 * moments. Fake handlers record each event and may then run a test's own action from inside the
 * delivery. The tests subscribe them to a manager, raise events and compare the counts. Later
 * tests detach handlers or destroy the manager during a delivery, and let threads compete.
 */
#include "Runtime/EventSubscription.h"
#include "Support/Com.h"

#include <functional>
#include <thread>

namespace
{
class Handler : public FakeObject<IKMCFEventHandler>
{
public:
    HRESULT OnEvent(IKMCFEvent* event) override
    {
        CComPtr<IKMCFNamedEvent> named;
        EXPECT_EQ(event->QueryInterface(&named), S_OK);
        CComBSTR name;
        EXPECT_EQ(named->GetName(&name), S_OK);
        EXPECT_EQ(event->GetContext(&context), S_OK);
        ++count;
        last = name.Text();
        // Runs after the event is recorded, so the count is right even if the action throws or
        // unsubscribes this handler.
        if (then)
            then();
        return E_FAIL; // nobody minds
    }

    int count = 0;
    std::wstring last;
    CComPtr<IKMCFEventContext> context;
    std::function<void()> then;
};
class Context : public FakeObject<IKMCFEventContext>
{
};
} // namespace

TEST(NamedEvents, ReachEveryHandlerWithItsContext)
{
    CKMCFEventSubscriptionManager manager;
    const auto first = Make<Handler>(), second = Make<Handler>();
    const auto context = Make<Context>();
    CComPtr<IKMCFEventSubscription> firstSubscription, secondSubscription;
    ASSERT_EQ(manager.Subscribe(first, context, &firstSubscription), S_OK);
    ASSERT_EQ(manager.Subscribe(second, nullptr, &secondSubscription), S_OK);
    secondSubscription = nullptr; // released, still subscribed
    // The exception must stay inside the manager: raising still returns S_OK, and the second
    // handler still gets its event.
    first->then = [] { throw std::runtime_error("the client's own"); };
    EXPECT_EQ(manager.RaiseNamedEvent(L"started"), S_OK);
    EXPECT_EQ(first->last, L"started");
    EXPECT_TRUE(context->GetUnknown() == first->context.p);
    EXPECT_EQ(second->last, L"started");
    EXPECT_FALSE(second->context);

    CComPtr<IKMCFEventHandler> handler;
    EXPECT_EQ(firstSubscription->GetHandler(&handler), S_OK);
    EXPECT_TRUE(handler == first.p);
    EXPECT_EQ(firstSubscription->GetContext(nullptr), E_POINTER);
    EXPECT_EQ(firstSubscription->Unsubscribe(), S_OK);
    // Unsubscribing again is no error.
    EXPECT_EQ(firstSubscription->Unsubscribe(), S_OK);
    manager.RaiseNamedEvent(L"completed");
    EXPECT_EQ(first->count, 1);
    EXPECT_EQ(second->count, 2);

    EXPECT_EQ(manager.Subscribe(nullptr, nullptr, &firstSubscription), E_POINTER);
    EXPECT_EQ(manager.Subscribe(first, nullptr, nullptr), E_POINTER);
    manager.Shutdown();
    EXPECT_EQ(manager.Subscribe(first, nullptr, &firstSubscription), E_UNEXPECTED);
    // After the shutdown an event reaches nobody, so the second handler's count stays at 2.
    manager.RaiseNamedEvent(L"late");
    EXPECT_EQ(second->count, 2);
}

TEST(NamedEvents, HandlersMayUnsubscribeAnyoneAndReleaseTheManager)
{
    auto manager = std::make_unique<CKMCFEventSubscriptionManager>();
    const auto first = Make<Handler>(), second = Make<Handler>(), third = Make<Handler>();
    CComPtr<IKMCFEventSubscription> subscriptions[3];
    manager->Subscribe(first, nullptr, &subscriptions[0]);
    manager->Subscribe(second, nullptr, &subscriptions[1]);
    manager->Subscribe(third, nullptr, &subscriptions[2]);
    // Detaches the second handler while the delivery is under way. This relies on handlers being
    // called in the order of their subscriptions.
    first->then = [&] {
        subscriptions[0]->Unsubscribe();
        subscriptions[1]->Unsubscribe();
    };
    // Destroys the manager while its own RaiseNamedEvent is still running, which therefore must
    // not need the manager once this handler returns.
    third->then = [&] { manager.reset(); };
    manager->RaiseNamedEvent(L"event");
    EXPECT_EQ(first->count, 1);
    EXPECT_EQ(second->count, 0) << "detached before its turn";
    EXPECT_EQ(third->count, 1);
    EXPECT_EQ(subscriptions[2]->Unsubscribe(), S_OK) << "the manager is gone";
}

TEST(NamedEvents, UnsubscribingMeetsShutdownAndDelivery)
{
    // The threads meet differently each time, hence the many rounds. Whether the event arrives is
    // open, so nothing is expected of it; a round passes by ending without a crash or deadlock.
    for (int round = 0; round < 200; ++round)
    {
        auto manager = std::make_unique<CKMCFEventSubscriptionManager>();
        const auto handler = Make<Handler>();
        CComPtr<IKMCFEventSubscription> subscription;
        manager->Subscribe(handler, nullptr, &subscription);
        handler->then = [&] { subscription->Unsubscribe(); };
        std::thread raise([&] { manager->RaiseNamedEvent(L"event"); });
        std::thread unsubscribe([&] { subscription->Unsubscribe(); });
        manager->Shutdown();
        // The raising thread uses the manager and must end before it is destroyed. The other holds
        // only a subscription, so it may still be unsubscribing while the manager goes.
        raise.join();
        manager.reset();
        unsubscribe.join();
    }
}
