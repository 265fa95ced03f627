/*
 * Drives connections between two sides in one process and checks what a call leaves behind: the
 * identity that the target saw, the result, and the references and exports that remain. A call
 * goes from a proxy through the connection to a stub and on to the target, usually a Query, whose
 * hook runs in the middle of the call. The later tests end a connection or run out of memory while
 * objects are held across it.
 */
#include "host/connection.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "components/authentication/authentication.h"
#include "tests/support/memory.h"
#include "tests/support/module.h"

namespace {

using authentication::ITextQuery;
using yva::result_t;
using yva::result::Ok;

struct Query final : host::Service<ITextQuery> {
    result_t Method0(std::uint32_t, std::uint32_t, const char16_t*, std::uint32_t&) override {
        // The hook comes before the identity is read, so a nested call has already returned by
        // then and must have put back the identity of this call.
        if (meanwhile) meanwhile();
        identity = host::CurrentIdentity();
        return Ok;
    }
    std::function<void()> meanwhile;
    std::string identity;
};

TEST(ConnectionTest, GivesEveryCallTheIdentityOfItsOwnCaller) {
    host::Host host{test::module};
    host::Connection first{host, {.client = "first"}}, second{host, {.client = "second"}};
    Query outer, inner;
    const auto outerProxy = first.Connect<ITextQuery>(&outer);
    const auto innerProxy = second.Connect<ITextQuery>(&inner);
    std::uint32_t answer = 0;
    // Nests a call through the second connection in one through the first: the identity goes from
    // first to second, back to first, and is empty after both.
    outer.meanwhile = [&] { innerProxy->Method0(0, 0, nullptr, answer); };
    EXPECT_EQ(outerProxy->Method0(0, 0, nullptr, answer), Ok);
    EXPECT_EQ(inner.identity, "second");
    EXPECT_EQ(outer.identity, "first");
    EXPECT_EQ(host::CurrentIdentity(), "");
}

// A connection to another process needs nothing but bytes.
TEST(ConnectionTest, CanBeMadeOfASingleFunction) {
    host::Host host{test::module};
    yva::remoting::CreationRecord record = host.services(true);
    const yva::remoting::CreationContext context{&record, yva::remoting::CreationContext::Kind};
    yva::remoting::IProxyStubFactory& factory = *host.FindFactory(ITextQuery::iid);
    Query target;
    struct Wire final : host::ConnectionBase {
        result_t SendReceive(std::uint64_t handle, std::uint16_t methodId, std::uint64_t size, const std::uint8_t* data,
                             yva::vector_t<std::uint8_t>* reply) override {
            EXPECT_EQ(handle, 7u);
            return stub->Invoke(methodId, data, static_cast<std::uint32_t>(size), reply,
                                static_cast<IConnection*>(this));
        }
        yva::intrusive_ptr<yva::remoting::IObjectStub2> stub;
    } wire;
    ASSERT_EQ(factory.CreateStub(ITextQuery::iid, &context, &target, wire.stub.Receive()), Ok);
    // The context holds the address of the record, so CreateProxy sees the connection and the
    // marshaller that are set here, after the context was made.
    record.connection = &wire;
    record.marshaller = &wire;
    yva::intrusive_ptr<ITextQuery> proxy;
    ASSERT_EQ(factory.CreateProxy(ITextQuery::iid, &context, 7, proxy.Receive()), Ok);
    bool arrived = false;
    target.meanwhile = [&] { arrived = true; };
    std::uint32_t answer = 0;
    EXPECT_EQ(proxy->Method0(0, 0, u"text", answer), Ok);
    EXPECT_TRUE(arrived);
}

struct IUnknown : yva::IObject {
    static constexpr std::uint32_t iid = 0x1234abcd;
};

TEST(ConnectionTest, SaysWhichInterfaceNobodyServes) {
    host::Host host{test::module};
    host::Connection connection{host};
    host::Service<IUnknown> object;
    try {
        connection.Connect<IUnknown>(&object);
        FAIL() << "there is a proxy";
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "no factory of the module serves interface 0x1234abcd");
    }
}

// Holds an object of the other side until its own last reference is gone.
struct Client final : host::Service<yva::IObject> {
    // The count is copied before the delete, as no member may be touched after it. Deleting also
    // destroys server, which releases the proxy.
    std::uint32_t Release() override {
        const std::uint32_t left = Service::Release();
        if (left == 0) delete this;
        return left;
    }
    yva::intrusive_ptr<ITextQuery> server;
};

TEST(ConnectionTest, EndsWhileEachSideHoldsTheOther) {
    host::Host host{test::module};
    Query query;
    {
        host::Connection connection{host};
        auto* client = new Client;
        client->server = connection.Connect<ITextQuery>(&query);
        std::uint64_t handle = 0;
        EXPECT_EQ(connection.client.MarshalObject(ITextQuery::iid, client, &handle), Ok);
    }
    // The count gets back to zero only if the end of the connection released the client, too: the
    // client's server pointer keeps the proxy for the query.
    EXPECT_EQ(query.references(), 0u);
}

TEST(ConnectionTest, LetsAnObjectGoForWhichThereIsNoProxy) {
    host::Host host{test::module};
    Query query;
    host::Connection connection{host};
    std::uint64_t handle = 0;
    ASSERT_EQ(connection.server.MarshalObject(ITextQuery::iid, &query, &handle), Ok);
    void* proxy = nullptr;
    {
        const test::MemoryLimit limit(0);
        EXPECT_EQ(connection.client.UnmarshalObject(handle, ITextQuery::iid, &proxy), yva::result::OutOfMemory);
    }
    // The handle was made before the limit, so an export existed. When no proxy can be made, that
    // export has to go, as there is nobody left to release it.
    EXPECT_EQ(connection.server.exports(), 0u);
    EXPECT_EQ(query.references(), 0u);
}

}  // namespace
