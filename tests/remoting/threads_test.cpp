/*
 * Eight threads share one connection and repeatedly subscribe, query a second facet, unsubscribe
 * and disconnect the server side under each other's feet. Each subscription reaches the publisher
 * through a proxy, and the publisher calls the subscriber back before recording it. Once the
 * threads are joined, both sides are disconnected, and the proxy and reference counts must be
 * zero.
 */
#include <gtest/gtest.h>

#include <mutex>
#include <thread>

#include "components/unwanted_products/unwanted_products.h"
#include "host/connection.h"
#include "tests/support/module.h"

// Does everything at once that may happen at the same time. The thread
// sanitizer finds races, and the end of the test shows what is left over.
namespace {

using namespace antimalware::unwanted_products;
using yva::result_t;
using yva::result::Ok;

struct Subscriber final : host::Service<IUnwantedProductRegistryEvents> {
    result_t Method0(std::uint32_t, unwanted_product_status) override { return Ok; }
    result_t Method1(const UnwantedProductStatusChange&) override { return Ok; }
    result_t Method2(std::uint32_t) override { return Ok; }
};

// Calls its subscribers while they subscribe, so that calls go both ways.
struct Publisher final : host::Service<IUnwantedProductRegistryEventsSubscription> {
    result_t Subscribe(IUnwantedProductRegistryEvents* subscriber) override {
        // Goes out before the lock is taken, so the mutex is not held while foreign code runs.
        subscriber->Method2(1);
        const std::lock_guard lock(mutex);
        subscribed.emplace_back(subscriber);
        return Ok;
    }
    result_t Unsubscribe(IUnwantedProductRegistryEvents* subscriber) override {
        // Declared before the lock and so destroyed after it: the reference is dropped only once
        // the mutex is free again.
        yva::intrusive_ptr<IUnwantedProductRegistryEvents> gone;
        const std::lock_guard lock(mutex);
        // Compares raw pointers. After a double subscription only the first entry goes.
        const auto found = std::ranges::find(subscribed, subscriber, [](const auto& held) { return held.get(); });
        if (found == subscribed.end()) return yva::result::NotFound;
        gone = std::move(*found);
        subscribed.erase(found);
        return Ok;
    }
    std::mutex mutex;
    std::vector<yva::intrusive_ptr<IUnwantedProductRegistryEvents>> subscribed;
};

TEST(ThreadsTest, MayDoAnythingAtTheSameTime) {
    // Publisher and subscribers stand outside the inner block because they must outlive the host
    // and the connection.
    Publisher publisher;
    std::vector<Subscriber> subscribers(4);  // each shared by two threads
    {
        host::Host host(test::module);
        host.tracer.SetLevel(0);
        host::Connection connection(host);
        std::atomic<int> subscriptions = 0;
        std::vector<std::thread> threads;
        for (int number = 0; number < 8; ++number) {
            threads.emplace_back([&, number] {
                Subscriber& subscriber = subscribers[number / 2];
                for (int i = 0; i < 300; ++i) {
                    const auto proxy = connection.Connect<IUnwantedProductRegistryEventsSubscription>(&publisher);
                    if (!proxy) continue;  // somebody disconnected in between
                    subscriptions += proxy->Subscribe(&subscriber) == Ok;
                    yva::intrusive_ptr<IUnwantedProductRegistryEventsSubscription> facet;
                    proxy->QueryInterface(IUnwantedProductRegistryEventsSubscription::iid, facet.Receive());
                    // Every third round skips this, which leaves subscriptions for the disconnect
                    // to clear up.
                    if (facet && i % 3 != 0) facet->Unsubscribe(&subscriber);
                    // Thread 3 disconnects at rounds 3, 53 and so on up to 253, so the threads do
                    // it at different rounds.
                    if (i % 50 == number) connection.server.Disconnect();
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
        EXPECT_GT(subscriptions, 100);
        connection.server.Disconnect();
        // Disconnecting the server must already have released every subscriber that was still
        // recorded.
        EXPECT_TRUE(publisher.subscribed.empty());
        connection.client.Disconnect();
        EXPECT_EQ(connection.client.proxies() + connection.server.proxies(), 0u);
    }
    EXPECT_EQ(publisher.references(), 0u);
    for (const Subscriber& subscriber : subscribers) EXPECT_EQ(subscriber.references(), 0u);
    EXPECT_EQ(yvaCanUnloadModule(), Ok);
}

}  // namespace
