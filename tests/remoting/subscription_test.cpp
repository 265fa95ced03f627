/*
 * Tests that subscriptions made through a proxy end when the client goes away. The stub in front
 * of the publisher keeps accepted subscribers referenced and unsubscribes them itself when the
 * connection ends, its held objects are released or it is dropped. Publisher records bare pointers
 * and runs hooks around its changes, so a test can call back, throw or disconnect in the middle of
 * a call. TearDown expects that no subscription, export or reference is left.
 */
#include <gtest/gtest.h>

#include <functional>

#include "components/unwanted_products/unwanted_products.h"
#include "host/connection.h"
#include "tests/support/module.h"

namespace {

using antimalware::unwanted_products::IUnwantedProductRegistryEvents;
using antimalware::unwanted_products::IUnwantedProductRegistryEventsSubscription;
using antimalware::unwanted_products::unwanted_product_status;
using namespace yva::remoting;
using yva::result_t;
using yva::result::Ok;

struct Subscriber final : host::Service<IUnwantedProductRegistryEvents> {
    result_t Method0(std::uint32_t, unwanted_product_status) override { return Ok; }
    result_t Method1(const antimalware::unwanted_products::UnwantedProductStatusChange&) override { return Ok; }
    result_t Method2(std::uint32_t) override { return Ok; }
};

// Serves subscriptions, and remembers who is subscribed.
struct Publisher final : host::Service<IUnwantedProductRegistryEventsSubscription> {
    result_t Subscribe(IUnwantedProductRegistryEvents* subscriber) override {
        // This hook runs before the subscriber is recorded and afterwards runs behind it, so a
        // test can choose on which side of the change an overlapping call or an exception falls.
        if (meanwhile) meanwhile();
        // Takes no reference, so a subscriber from a client stays valid just as long as the stub
        // keeps it.
        if (answer == Ok) subscribed.push_back(subscriber);
        if (afterwards) afterwards();
        return answer;
    }
    result_t Unsubscribe(IUnwantedProductRegistryEvents* subscriber) override {
        if (atUnsubscribe) atUnsubscribe();
        unsubscribed.push_back(subscriber);
        // Removes the first match alone, so a subscriber added twice is still in once. A miss
        // returns without calling afterwards.
        const auto found = std::ranges::find(subscribed, subscriber);
        if (found == subscribed.end()) return unknown;
        subscribed.erase(found);
        if (afterwards) afterwards();
        return Ok;
    }
    std::uint32_t Release() override {
        const std::uint32_t left = Service::Release();
        if (left == 0 && atEnd) atEnd();
        return left;
    }
    result_t answer = Ok, unknown = yva::result::NotFound;
    std::function<void()> meanwhile, atUnsubscribe, afterwards, atEnd;  // before and after the change
    std::vector<IUnwantedProductRegistryEvents*> subscribed, unsubscribed;
};

class SubscriptionTest : public testing::Test {
protected:
    void TearDown() override {
        // The proxy keeps the publisher referenced through the connection, so it has to go before
        // the counts can be zero.
        proxy_ = nullptr;
        EXPECT_EQ(connection_.server.exports(), 0u);
        EXPECT_EQ(connection_.client.exports(), 0u);
        EXPECT_TRUE(publisher_.subscribed.empty());
        EXPECT_EQ(publisher_.references(), 0u);
        EXPECT_EQ(first_.references() + second_.references(), 0u);
    }

    host::Host host_{test::module};
    Publisher publisher_;
    Subscriber first_, second_;
    host::Connection connection_{host_};
    yva::intrusive_ptr<IUnwantedProductRegistryEventsSubscription> proxy_ =
        connection_.Connect<IUnwantedProductRegistryEventsSubscription>(&publisher_);
};

TEST_F(SubscriptionTest, LastsUntilItIsUnsubscribed) {
    EXPECT_EQ(proxy_->Subscribe(&first_), Ok);
    EXPECT_EQ(proxy_->Subscribe(&first_), Ok);  // counts twice
    EXPECT_EQ(publisher_.subscribed.size(), 2u);
    EXPECT_EQ(proxy_->Unsubscribe(&first_), Ok);
    EXPECT_EQ(publisher_.subscribed.size(), 1u);
    EXPECT_GT(first_.references(), 0u);
    EXPECT_EQ(proxy_->Unsubscribe(&first_), Ok);
    EXPECT_EQ(proxy_->Unsubscribe(&first_), yva::result::NotFound);
    EXPECT_EQ(connection_.client.exports(), 0u);
}

TEST_F(SubscriptionTest, EndsWhenTheClientIsGone) {
    EXPECT_EQ(proxy_->Subscribe(&first_), Ok);
    // Null reaches the publisher like any subscriber, but the stub doesn't undo it. The entry
    // outlasts the disconnect and is cleared by hand for TearDown.
    EXPECT_EQ(proxy_->Subscribe(nullptr), Ok);
    EXPECT_EQ(proxy_->Subscribe(&second_), Ok);
    connection_.server.Disconnect();
    // Nobody unsubscribes null.
    EXPECT_EQ(publisher_.subscribed, std::vector<IUnwantedProductRegistryEvents*>{nullptr});
    publisher_.subscribed.clear();
}

TEST_F(SubscriptionTest, EndsAsOftenAsItWasMadeOneSubscriberAfterAnother) {
    for (Subscriber* subscriber : {&second_, &first_, &second_}) EXPECT_EQ(proxy_->Subscribe(subscriber), Ok);
    // Copied because the disconnect empties the list. These are the pointers the publisher was
    // given, with made[2] equal to made[0]. They come back grouped in the order of their first
    // subscription: second_ twice, then first_ once.
    const auto made = publisher_.subscribed;
    connection_.server.Disconnect();
    EXPECT_EQ(publisher_.unsubscribed, (std::vector{made[0], made[0], made[1]}));
}

// A stub for the publisher that the connection doesn't know.
struct StubAlone {
    StubAlone(host::Host& host, host::Connection& connection, Publisher& publisher) : connection(connection) {
        const std::uint32_t iid = IUnwantedProductRegistryEventsSubscription::iid;
        const CreationRecord record = host.services(true);
        const CreationContext context{&record, CreationContext::Kind};
        host.FindFactory(iid)->CreateStub(iid, &context, &publisher, stub.Receive());
    }
    // Writes the request by hand: eight bytes of handle and a word of zero, 12 bytes in all, while
    // end just fills the struct up to 16. Method 0 subscribes and method 1 unsubscribes.
    result_t Subscribe(Subscriber& subscriber, std::uint16_t method = 0) {
        struct {
            std::uint64_t handle;
            std::uint32_t nulls, end;
        } request = {};
        connection.client.MarshalObject(IUnwantedProductRegistryEvents::iid, &subscriber, &request.handle);
        yva::vector_t<std::uint8_t> reply;
        return stub->Invoke(method, reinterpret_cast<const std::uint8_t*>(&request), 12, &reply,
                            static_cast<IConnection*>(&connection.server));
    }
    host::Connection& connection;
    yva::intrusive_ptr<IObjectStub2> stub;
};

TEST_F(SubscriptionTest, WorksAsBeforeAfterTheClientIsGone) {
    StubAlone served(host_, connection_, publisher_);
    EXPECT_EQ(served.Subscribe(first_), Ok);
    // Ends the subscriptions but leaves the stub usable, as the next Subscribe shows. Dropping the
    // stub ends the later one too.
    EXPECT_EQ(served.stub->ReleaseHeldObjects(), Ok);
    EXPECT_TRUE(publisher_.subscribed.empty());
    EXPECT_EQ(served.Subscribe(second_), Ok);
    EXPECT_EQ(publisher_.subscribed.size(), 1u);
    served.stub = nullptr;
    EXPECT_TRUE(publisher_.subscribed.empty());
}

TEST_F(SubscriptionTest, OutlivesATargetThatIsDroppedWithoutNotice) {
    StubAlone served(host_, connection_, publisher_);
    EXPECT_EQ(served.Subscribe(first_), Ok);
    EXPECT_EQ(publisher_.subscribed.size(), 1u);

    proxy_ = nullptr;
    std::uint32_t held = 0;
    // Without proxy_, the stub holds the last reference to the publisher. The subscriber must
    // still be referenced when that one goes, because a target may use its subscribers until its
    // own end.
    publisher_.atEnd = [&] { held = first_.references(); };
    served.stub = nullptr;
    EXPECT_GT(held, 0u);
    publisher_.subscribed.clear();
}

TEST_F(SubscriptionTest, IsNotKeptWhenTheTargetRefuses) {
    publisher_.answer = yva::result::NotSupported;
    EXPECT_EQ(proxy_->Subscribe(&first_), yva::result::NotSupported);
    EXPECT_EQ(connection_.client.exports(), 0u);
}

// The target may have kept the subscriber before it threw.
TEST_F(SubscriptionTest, IsKeptWhenTheTargetThrows) {
    const auto fail = [] { throw std::runtime_error("too late"); };
    publisher_.afterwards = fail;
    // The call fails although the publisher has recorded the subscriber, so the stub must count it
    // as subscribed. Likewise, an Unsubscribe that throws before the removal ends nothing.
    EXPECT_EQ(proxy_->Subscribe(&first_), yva::result::CallFailed);
    publisher_.afterwards = nullptr;
    publisher_.atUnsubscribe = fail;
    EXPECT_EQ(proxy_->Unsubscribe(&first_), yva::result::CallFailed);
    // Cleared so that the Unsubscribe made by the disconnect gets through.
    publisher_.atUnsubscribe = nullptr;
    EXPECT_EQ(publisher_.subscribed.size(), 1u);
    connection_.server.Disconnect();
    EXPECT_TRUE(publisher_.subscribed.empty());
}

// Clients can unsubscribe and subscribe again while their last call is still running, as in a first event. "S(US)" is a
// Subscribe with such calls in it.
TEST_F(SubscriptionTest, EndsAsIfTheTargetHadBeenCalledDirectly) {
    // S(US) subscribes and, inside that call, unsubscribes and subscribes again, which leaves 1.
    // S(U) leaves 0.
    for (const char* calls : {"S(U)", "S(US)", "S(US(U))", "SU(S)", "SSU(U(S))"}) {
        SCOPED_TRACE(calls);
        // The loop and the hook share next. After a successful change the hook looks for an
        // opening bracket, plays the calls inside it and steps over the closing one. The same
        // calls are also played on a publisher without a stub, and the counts must agree.
        const auto play = [&](Publisher& publisher, IUnwantedProductRegistryEventsSubscription& called) {
            const char* next = calls;
            const std::function<void()> callAll = [&] {
                while (*next && *next != ')') *next++ == 'S' ? called.Subscribe(&first_) : called.Unsubscribe(&first_);
            };
            publisher.afterwards = [&] {
                if (*next != '(') return;
                ++next;
                callAll();
                ++next;
            };
            callAll();
            publisher.afterwards = nullptr;
            return publisher.subscribed.size();
        };
        Publisher direct;
        EXPECT_EQ(play(publisher_, *proxy_), play(direct, direct));
        // Whatever the calls left is undone as the proxy goes, so the next round starts with an
        // empty publisher.
        proxy_ = nullptr;
        EXPECT_TRUE(publisher_.subscribed.empty());
        proxy_ = connection_.Connect<IUnwantedProductRegistryEventsSubscription>(&publisher_);
    }
}

TEST_F(SubscriptionTest, OutlivesAnUnsubscribeThatCameTooEarly) {
    publisher_.unknown = Ok;  // the target doesn't mind
    // Runs before the publisher has recorded anything, and succeeds because unknown is Ok. The
    // stub must not take it as the end of the Subscribe that is still running.
    publisher_.meanwhile = [&] { EXPECT_EQ(proxy_->Unsubscribe(&first_), Ok); };
    EXPECT_EQ(proxy_->Subscribe(&first_), Ok);
    EXPECT_EQ(publisher_.subscribed.size(), 1u);
    connection_.server.Disconnect();
}

TEST_F(SubscriptionTest, IsUndoneOnceIfTheConnectionEndsDuringSubscribe) {
    EXPECT_EQ(proxy_->Subscribe(&second_), Ok);
    // The disconnect undoes second_ at once. first_ isn't recorded yet, so it has to be undone
    // after its own Subscribe has returned.
    publisher_.meanwhile = [&] {
        connection_.server.Disconnect();
        EXPECT_TRUE(publisher_.subscribed.empty());  // the one accepted earlier is already gone
    };
    EXPECT_EQ(proxy_->Subscribe(&first_), Ok);
    EXPECT_TRUE(publisher_.subscribed.empty());
}

// Subscribe(Unsubscribe, the client is let go, Subscribe): the last one counts.
TEST_F(SubscriptionTest, OutlivesAnEarlierOneThatWasRunningWhenTheClientWasLetGo) {
    StubAlone served(host_, connection_, publisher_);
    publisher_.afterwards = [&] {
        publisher_.afterwards = nullptr;
        EXPECT_EQ(served.Subscribe(first_, 1), Ok);  // unsubscribes
        served.stub->ReleaseHeldObjects();
        // Makes a new entry while the outer Subscribe is still running. The outer one's entry is
        // already gone, so when it returns, cleaning up after it must not remove this one.
        EXPECT_EQ(served.Subscribe(first_), Ok);
    };
    EXPECT_EQ(served.Subscribe(first_), Ok);
    EXPECT_EQ(publisher_.subscribed.size(), 1u);
}

}  // namespace
