#include "tests/support/memory.h"

#include <gtest/gtest.h>

#include <functional>

#include "components/unwanted_products/unwanted_products.h"
#include "tests/support/calls.h"

// Memory may run out at any moment. Here the first allocation is refused, then the second, and so on until the work
// succeeds. Every failure has to give a result code, and nothing may leak.
namespace {

using namespace test;
using yva::result::CallFailed;
using yva::result::OutOfMemory;
using yva::result::ReplyFailed;

bool IsHonest(result_t code) {
    return code == OutOfMemory || code == CallFailed || code == ReplyFailed;
}

// Returns the number of allocations that the work needs.
long UntilItSucceeds(const std::function<result_t()>& work, Refusal refusal = Refusal::OfAll) {
    for (long allowed = 0;; ++allowed) {
        result_t code;
        bool reached;
        {
            const MemoryLimit limit(allowed, refusal);
            code = work();
            reached = limit.reached();
        }
        if (!yva::Failed(code)) return allowed;
        EXPECT_TRUE(reached && IsHonest(code)) << std::hex << code << " at allocation " << allowed;
        if (!reached) return allowed;
    }
}

TEST(MemoryTest, EveryCallSurvivesEveryRefusal) {
    host::Host host(test::module);
    host.tracer.SetLevel(0);
    const long blocks = host.allocator.blocks();
    for (const ProxyStubTableRow* interface : AllInterfaces(host)) {
        {
            Relay relay(host, *interface, {});
            for (std::size_t index = 0; index < interface->methods.size(); ++index) {
                SCOPED_TRACE(std::to_string(interface->iid) + "." + std::to_string(index));
                const MethodRow& method = interface->methods[index];
                if (!method.signature) continue;
                const Signature& signature = *method.signature;
                Arguments sent(host, signature), answer(host, signature);
                sent.Fill(signature.servedRequest);
                answer.Fill(signature.servedReply);
                bool unchanged = true;
                for (std::size_t i = 0; i < signature.count; ++i) {
                    const RemoteArgument3& argument = signature.arguments[i];
                    unchanged &= argument.direction == Direction::In;
                    if (argument.form == &forms::inObject) sent.SetObject(i, relay.object);
                    if (argument.form == &forms::outObject) answer.slots()[i].handle = 9;
                }
                relay.recorder.reply = answer.Bytes(signature.servedReply) + std::string(4, '\0');
                const std::string before = sent.Bytes(signature.servedRequest);
                UntilItSucceeds([&] {
                    // Copying an argument that goes in by value may fail, too.
                    return yva::ResultOf([&] { return method.call(relay.proxy.get(), sent.slots()); });
                });
                // A variable for the reply may be half filled, but can still be destroyed.
                if (unchanged) {
                    for (std::size_t i = 0; i < signature.count; ++i) sent.slots()[i].handle = 0;
                    EXPECT_EQ(sent.Bytes(signature.servedRequest), before);
                }
            }
            relay.connection.server.Disconnect();
            relay.connection.client.Disconnect();
            EXPECT_EQ(relay.object.references(), 0u);
        }
        ASSERT_EQ(host.allocator.blocks(), blocks) << std::hex << interface->iid;
    }
}

TEST(MemoryTest, EveryObjectIsBuiltCompletelyOrNotAtAll) {
    host::Host host(test::module);
    host.tracer.SetLevel(0);
    const long blocks = host.allocator.blocks();
    for (const host::Component& component : host.components()) {
        std::vector<std::uint32_t> classIds;
        for (const auto& registry : component.registries) classIds.push_back(registry.classId);
        for (const auto& factory : component.factories) classIds.push_back(factory.classId);
        for (const std::uint32_t classId : classIds) {
            yva::intrusive_ptr<yva::IObject> object;
            EXPECT_GT(UntilItSucceeds([&] { return test::module.Create(host.locator, classId, object); }), 0);
            object = nullptr;
            EXPECT_EQ(host.allocator.blocks(), blocks);
        }
    }
    const CreationRecord record = host.services(true);
    const CreationContext context{&record, CreationContext::Kind};
    for (const ProxyStubTableRow* interface : AllInterfaces(host)) {
        const std::uint32_t iid = interface->iid;
        IProxyStubFactory* factory = host.FindFactory(iid);
        yva::intrusive_ptr<yva::IObject> proxy, stub;
        const auto makeProxy = [&] { return factory->CreateProxy(iid, &context, 1, proxy.Receive()); };
        const auto makeStub = [&] { return factory->CreateStub(iid, &context, proxy.get(), stub.Receive()); };
        EXPECT_EQ(UntilItSucceeds(makeProxy), 1);
        EXPECT_EQ(UntilItSucceeds(makeStub), 1);
    }
    EXPECT_EQ(host.allocator.blocks(), blocks);
}

TEST(MemoryTest, ASubscriptionIsMadeCompletelyOrNotAtAll) {
    using Subscription = antimalware::unwanted_products::IUnwantedProductRegistryEventsSubscription;
    host::Host host(test::module);
    host.tracer.SetLevel(0);
    const long blocks = host.allocator.blocks();
    {
        Relay relay(host, Subscription::remoting, {});
        relay.recorder.reply = std::string(8, '\0');
        auto* proxy = static_cast<Subscription*>(relay.proxy.get());
        auto* subscriber =
            reinterpret_cast<antimalware::unwanted_products::IUnwantedProductRegistryEvents*>(&relay.object);
        const auto subscribe = [&] { return proxy->Subscribe(subscriber); };
        UntilItSucceeds(subscribe);
        host.tracer.SetLevel(1000);
        UntilItSucceeds(subscribe, Refusal::OfOne);
        for (const std::string& line : host.tracer.TakeLines()) {
            EXPECT_EQ(line.find("Invoked method has thrown"), std::string::npos) << "the target is innocent";
        }
        host.tracer.SetLevel(0);
        UntilItSucceeds([&] { return proxy->Unsubscribe(subscriber); });
        relay.connection.client.Disconnect();
        EXPECT_EQ(relay.object.references(), 0u);
    }
    EXPECT_EQ(host.allocator.blocks(), blocks);
}

}  // namespace
