/*
 * Tests a component that makes proxies and stubs, and the factories it hands out, on a host in the
 * same process. The key of a creation is an interface id or, for factories found through the
 * explorer, a row of the component's table. The fixture makes the component and fills the record
 * from which a creation takes its services. The tests then cover listing, creation, a host that
 * keeps proxies, refusals and a locator that throws, and the count of allocated blocks is compared
 * after each one.
 */
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

#include <gtest/gtest.h>

#include "host/connection.h"
#include "tests/definitions/books/books.h"
#include "tests/definitions/shelves/shelves.h"
#include "tests/support/calls.h"

namespace {

using namespace yva::remoting;
using namespace yva::result;

class ProxyStubFactoryTest : public testing::Test {
protected:
    void SetUp() override {
        const yva::ObjectClass& factory = shelves::classes[1];
        ASSERT_EQ(factory.create(&host_.locator, factory.table, IProxyStubFactory::iid, component_.Receive()), Ok);
        component_->QueryInterface(IPSFactoryRegistry2::iid, registry_.Receive());
        component_->QueryInterface(IProxyStubFactoryExplorer::iid, explorer_.Receive());
        record_ = host_.services(true);
        record_.connection = &connection_.client;
        record_.marshaller = &connection_.client;
        // Counted after the component is made, because the fixture still holds it when TearDown
        // compares. A test that leaves a proxy, stub or factory behind fails there.
        blocks_ = host_.allocator.blocks();
    }
    void TearDown() override { EXPECT_EQ(host_.allocator.blocks(), blocks_); }

    // Makes a proxy, and a stub whose target it is. Both have to work.
    void ExpectBoth(auto makeProxy, auto makeStub) {
        // Destruction runs in reverse order, so the stub goes before the proxy that is its target.
        yva::intrusive_ptr<yva::IObject> proxy, stub;
        EXPECT_EQ(makeProxy(proxy.Receive()), Ok);
        EXPECT_EQ(makeStub(proxy.get(), stub.Receive()), Ok);
        yva::intrusive_ptr<yva::IObject> facet;
        EXPECT_EQ(stub->QueryInterface(IObjectStub3::iid, facet.Receive()), Ok);
        EXPECT_EQ(proxy->QueryInterface(0, nullptr), InvalidArgument);
        EXPECT_EQ(stub->QueryInterface(0, nullptr), InvalidArgument);
    }

    // Declared first and so destroyed last, after the connection and the interface pointers that
    // depend on it.
    host::Host host_{test::module};
    host::Connection connection_{host_};
    CreationRecord record_;
    // Holds the address of record_, not a copy, so a test can change record_ after SetUp and the
    // next creation sees the change.
    CreationContext context_{&record_, CreationContext::Kind};
    yva::intrusive_ptr<IProxyStubFactory> component_;
    yva::intrusive_ptr<IPSFactoryRegistry2> registry_;
    yva::intrusive_ptr<IProxyStubFactoryExplorer> explorer_;
    long blocks_ = 0;
};

TEST_F(ProxyStubFactoryTest, ListsTheInterfacesOfItsComponentInOrder) {
    yva::vector_t<std::uint32_t> iids;
    iids.resize(8);
    EXPECT_EQ(registry_->EnumerateInterfaces(&iids), Ok);
    // The eight zeros from before are replaced, not added to. The list isn't sorted, and
    // 0x10000021 stays in it twice.
    EXPECT_EQ(iids, (yva::vector_t<std::uint32_t>{0x10000021, 0x10000040, 0x10000020, 0x10000021}));
    EXPECT_EQ(registry_->Unsupported1(), NotSupported);
}

TEST_F(ProxyStubFactoryTest, CreatesByInterfaceAndByRow) {
    const std::uint32_t iid = books::IReader::iid;
    ExpectBoth([&](void** out) { return component_->CreateProxy(iid, &context_, 1, out); },
               [&](auto* target, void** out) { return component_->CreateStub(iid, &context_, target, out); });

    yva::vector_t<FactoryEntry> entries;
    ASSERT_EQ(explorer_->GetEntries(&entries), Ok);
    ASSERT_EQ(entries.size(), 4u);
    const FactoryEntry& entry = entries[1];
    EXPECT_EQ(entry.index, 1u);
    EXPECT_EQ(entry.iid, iid);
    // These factories take the row as their key, so index 1 makes what the interface id made
    // above.
    ExpectBoth(
        [&](void** out) { return entry.factory->CreateProxy(entry.index, &context_, 1, out); },
        [&](auto* target, void** out) { return entry.factory->CreateStub(entry.index, &context_, target, out); });
    void* out = nullptr;
    EXPECT_EQ(entry.factory->CreateProxy(5, &context_, 1, &out), NotFound);

    // The factory of one interface, and the one that works by row, use their own services.
    for (const bool single : {true, false}) {
        yva::intrusive_ptr<IPSFactory> factory;
        if (single) {
            ASSERT_EQ(registry_->GetFactoryForInterface(iid, factory.Receive()), Ok);
        } else {
            ASSERT_EQ(entry.factory->QueryInterface(IPSFactory::iid, factory.Receive()), Ok);
        }
        // There is no context here. The caller gives a connection for a proxy or a target for a
        // stub, and the factory asks its locator for the rest.
        ExpectBoth([&](void** place) { return factory->CreateProxy(iid, &connection_.client, 1, place); },
                   [&](auto* target, void** place) { return factory->CreateStub(iid, target, place); });
        // The factory of one interface calls any other id unsupported, while the one that works by
        // row reports that its table has no such entry.
        EXPECT_EQ(factory->CreateProxy(0x99, &connection_.client, 1, &out), single ? InterfaceNotSupported : NotFound);
        // They also work like the factory of the component. For the one that works by row, the key is a row.
        yva::intrusive_ptr<IProxyStubFactory> other;
        ASSERT_EQ(factory->QueryInterface(IProxyStubFactory::iid, other.Receive()), Ok);
        const std::uint32_t key = single ? iid : 1;
        ExpectBoth([&](void** place) { return other->CreateProxy(key, &context_, 1, place); },
                   [&](auto* target, void** place) { return other->CreateStub(key, &context_, target, place); });
        EXPECT_EQ(other->CreateStub(0x99, &context_, component_.get(), &out),
                  single ? InterfaceNotSupported : NotFound);
        EXPECT_EQ(factory->CreateProxy(iid, nullptr, 1, &out), InvalidArgument);
        EXPECT_EQ(factory->CreateStub(iid, nullptr, &out), InvalidArgument);
        yva::intrusive_ptr<IProxyStubFactoryExplorer> explorer;
        ASSERT_EQ(factory->QueryInterface(IProxyStubFactoryExplorer::iid, explorer.Receive()), Ok);
        yva::vector_t<FactoryEntry> own;
        EXPECT_EQ(explorer->GetEntries(&own), Ok);
        EXPECT_EQ(own.size(), single ? 1u : 4u);
    }
}

TEST_F(ProxyStubFactoryTest, LetsAHostTakeOverAProxy) {
    test::AnyObject object;
    test::RecordingConnection connection(object);
    connection.keepsProxies = true;
    record_.connection = &connection;
    record_.marshaller = &connection;
    void* out = nullptr;
    ASSERT_EQ(component_->CreateProxy(books::IReader::iid, &context_, 1, &out), Ok);
    auto* proxy = static_cast<yva::IObject*>(out);
    // The last reference is given up, but the connection keeps the proxy, so Release reports 1
    // instead of 0 and the object lives on. The AddRef that follows counts from zero again and
    // gives 1.
    EXPECT_EQ(proxy->Release(), 1u);
    EXPECT_EQ(proxy->AddRef(), 1u);  // handed out again
    connection.throws = true;        // the marshaller may still know the proxy
    // If the connection throws instead of answering, the proxy is kept as well, since destroying
    // it could leave the connection with a dangling pointer.
    EXPECT_EQ(proxy->Release(), 1u);
    connection.destroy(proxy);
    EXPECT_EQ(connection.references(), 0u);
    // Destroying the proxy gave up its references but not its memory, hence one block more than at
    // the start. The host has to free it, or TearDown would find the extra block.
    EXPECT_EQ(host_.allocator.blocks(), blocks_ + 1);
    host_.allocator.Free(proxy);
}

TEST_F(ProxyStubFactoryTest, RefusesWhatItCannotMake) {
    void* out = nullptr;
    const std::uint32_t iid = books::IReader::iid;
    // With the null pointer below, these are three unusable contexts: a wrong kind, the right kind
    // without a record, and none. They get the same answer.
    const CreationContext foreign{&record_, 1}, empty{nullptr, CreationContext::Kind};
    for (const CreationContext* context : {&foreign, &empty, static_cast<const CreationContext*>(nullptr)}) {
        EXPECT_EQ(component_->CreateProxy(iid, context, 1, &out), InvalidVersion);
        EXPECT_EQ(component_->CreateStub(iid, context, &host_.tracer, &out), InvalidVersion);
    }
    EXPECT_EQ(component_->CreateProxy(0x99, &context_, 1, &out), NotFound);
    EXPECT_EQ(component_->CreateProxy(iid, &context_, 1, nullptr), InvalidArgument);
    IPSFactory* none = nullptr;
    EXPECT_EQ(registry_->GetFactoryForInterface(0x99, &none), NotFound);

    // Allocations fail from here until FailAfter(-1). The comparison in TearDown also shows that
    // the failed attempts gave back whatever they had taken.
    host_.allocator.FailAfter(0);
    EXPECT_EQ(component_->CreateProxy(iid, &context_, 1, &out), OutOfMemory);
    EXPECT_EQ(component_->CreateStub(iid, &context_, &host_.tracer, &out), OutOfMemory);
    yva::vector_t<FactoryEntry> entries;
    EXPECT_EQ(explorer_->GetEntries(&entries), OutOfMemory);
    EXPECT_EQ(registry_->GetFactoryForInterface(iid, &none), OutOfMemory);
    host_.allocator.FailAfter(-1);

    // Takes a service away after component_ was made. The factory can still be had, because it
    // looks for its services when it creates something, and there the missing one shows as
    // InterfaceNotSupported.
    host_.locator.Offer(ISerializer::iid, nullptr);
    yva::intrusive_ptr<IPSFactory> factory;
    ASSERT_EQ(registry_->GetFactoryForInterface(iid, factory.Receive()), Ok);
    EXPECT_EQ(factory->CreateProxy(iid, &connection_.client, 1, &out), InterfaceNotSupported);
    EXPECT_EQ(factory->CreateStub(iid, &host_.tracer, &out), InterfaceNotSupported);
}

// Gives the services of another locator, or throws.
struct FailingLocator final : host::Service<yva::IServiceLocator> {
    explicit FailingLocator(yva::IServiceLocator& to) : locator(to) {}
    yva::result_t GetService(std::uint32_t iid, std::uint32_t reserved, void** out) override {
        if (throws) throw std::runtime_error("no services");
        return locator.GetService(iid, reserved, out);
    }
    yva::IServiceLocator& locator;
    bool throws = false;
};

TEST_F(ProxyStubFactoryTest, CatchesTheExceptionsOfALocator) {
    FailingLocator locator(host_.locator);
    const yva::ObjectClass& component = shelves::classes[1];
    const std::uint32_t iid = books::IReader::iid;
    yva::intrusive_ptr<IPSFactoryRegistry2> registry;
    yva::intrusive_ptr<IPSFactory> factory;
    // The component and the factory are made while the locator still works. After that, a failure
    // comes from the creation itself, which asks the locator again and has to turn the exception
    // into a result.
    ASSERT_EQ(component.create(&locator, component.table, IPSFactoryRegistry2::iid, registry.Receive()), Ok);
    ASSERT_EQ(registry->GetFactoryForInterface(iid, factory.Receive()), Ok);
    locator.throws = true;
    void* out = nullptr;
    EXPECT_EQ(factory->CreateProxy(iid, &connection_.client, 1, &out), UnknownException);
    EXPECT_EQ(factory->CreateStub(iid, &host_.tracer, &out), UnknownException);
    EXPECT_EQ(component.create(&locator, component.table, 0, &out), UnknownException);
    EXPECT_EQ(out, nullptr);
}

}  // namespace
