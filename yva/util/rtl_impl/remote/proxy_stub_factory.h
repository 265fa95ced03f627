#pragma once

#include <algorithm>
#include <span>

#include "yva/rtl/id_index.h"
#include "yva/rtl/module.h"
#include "yva/util/rtl_impl/remote/proxy_base_impl.h"
#include "yva/util/rtl_impl/remote/stub_base_impl.h"

// The factories that make proxies and stubs for a host, from the table of a component's interfaces.
namespace yva::remoting {

// The row of an interface, made of its proxy class and its methods. An
// interface with calls that are written by hand also has its own stub.
template <class Interface, class Proxy, class Stub = StubObject3>
constexpr ProxyStubTableRow MakeProxyStubRow(std::span<const MethodRow> methods) {
    static_assert(sizeof(Proxy) == ProxyBase6::proxySize());
    const auto createProxy = [](void* memory) -> ProxyBase6* { return new (memory) Proxy; };
    const bool subscription = std::ranges::count(methods, Controller::Subscribe, &MethodRow::controller) != 0;
    return {.iid = Interface::iid,
            .stubSize = static_cast<std::uint32_t>(subscription ? sizeof(EventSubscriberStubController) : sizeof(Stub)),
            .createProxy = createProxy,
            .createStub = subscription ? CreateStub<EventSubscriberStubController> : CreateStub<Stub>,
            .methods = methods};
}

// The interfaces of a component, or some of them.
struct ProxyStubTable {
    std::span<const ProxyStubTableRow* const> rows;
    IdLookup ids;           // of all interfaces of the component
    std::size_t first = 0;  // the position of the first row among them

    // Null if the interface isn't here.
    const ProxyStubTableRow* Find(std::uint32_t iid) const {
        const std::size_t index = ids.Find(iid) - first;
        return index < rows.size() ? rows[index] : nullptr;
    }
    // The part of the table with this interface alone; empty if the interface isn't here.
    ProxyStubTable Only(std::uint32_t iid) const {
        const std::size_t index = std::min(ids.Find(iid) - first, rows.size());
        return {rows.subspan(index, index < rows.size()), ids, first + index};
    }
};

// The key is the id of an interface. For ProxyStubFastFactory it is the index of its row.
struct IProxyStubFactory : IObject {
    static constexpr std::uint32_t iid = 0x0cb0db9c;
    virtual result_t CreateProxy(std::uint32_t key, const CreationContext* context, std::uint64_t handle,
                                 void** out) = 0;
    virtual result_t CreateStub(std::uint32_t key, const CreationContext* context, IObject* target, void** out) = 0;
};

struct FactoryEntry {
    intrusive_ptr<IProxyStubFactory> factory;
    std::uint32_t index = 0;
    std::uint32_t iid = 0;
};
static_assert(sizeof(FactoryEntry) == 16);

struct IProxyStubFactoryExplorer : IObject {
    static constexpr std::uint32_t iid = 0x1058c6cd;
    virtual result_t GetEntries(vector_t<FactoryEntry>* entries) = 0;
};

// Makes proxies and stubs with the services of the factory itself.
struct IPSFactory : IObject {
    static constexpr std::uint32_t iid = 0x9c6d308a;
    virtual result_t CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle, void** out) = 0;
    virtual result_t CreateStub(std::uint32_t iid, IObject* target, void** out) = 0;
};

struct IPSFactoryRegistry : IObject {
    static constexpr std::uint32_t iid = 0xa96f285b;
    virtual result_t Unsupported1() = 0;
    virtual result_t Unsupported2() = 0;
    virtual result_t GetFactoryForInterface(std::uint32_t iid, IPSFactory** out) = 0;
    virtual result_t EnumerateInterfaces(vector_t<std::uint32_t>* iids) = 0;
};
struct IPSFactoryRegistry2 : IPSFactoryRegistry {
    using Base = IPSFactoryRegistry;
    static constexpr std::uint32_t iid = 0x75d05098;
};

// What all factories share: their table, and the services that they get from the locator.
class FactoryServices {
public:
    FactoryServices(IServiceLocator* locator, const ProxyStubTable& table)
        : table_(table),
          allocator_(FindService<IAllocator>(locator)),
          tracer_(FindService<ITracer>(locator)),
          locator_(locator) {}

    IAllocator* allocator() const { return allocator_.get(); }

protected:
    IServiceLocator* locator() const { return locator_.get(); }

    result_t CreateProxyWithOwnServices(const ProxyStubTableRow* row, IConnection* connection, std::uint64_t handle,
                                        void** out) const;
    result_t CreateStubWithOwnServices(const ProxyStubTableRow* row, IObject* target, void** out) const;

    const ProxyStubTable table_;

private:
    struct Record;

    intrusive_ptr<IAllocator> allocator_;
    intrusive_ptr<ITracer> tracer_;
    intrusive_ptr<IServiceLocator> locator_;
};

// The factory of a component, which hosts get by its class id.
class ProxyStubStaticFactoryImpl : public Facets<IProxyStubFactory, IProxyStubFactoryExplorer, IPSFactoryRegistry2>,
                                   public FactoryServices {
public:
    using Table = ProxyStubTable;
    using FactoryServices::FactoryServices;

    result_t CreateProxy(std::uint32_t iid, const CreationContext* context, std::uint64_t handle, void** out) override;
    result_t CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target, void** out) override;
    result_t GetEntries(vector_t<FactoryEntry>* entries) override;
    result_t Unsupported1() override { return result::NotSupported; }
    result_t Unsupported2() override { return result::NotSupported; }
    result_t GetFactoryForInterface(std::uint32_t iid, IPSFactory** out) override;
    result_t EnumerateInterfaces(vector_t<std::uint32_t>* iids) override;
};

// The factory of a single interface.
class PSFactoryImplTemplate : public Facets<IProxyStubFactory, IProxyStubFactoryExplorer, IPSFactory>,
                              public FactoryServices {
public:
    using FactoryServices::FactoryServices;

    result_t CreateProxy(std::uint32_t iid, const CreationContext* context, std::uint64_t handle, void** out) override;
    result_t CreateStub(std::uint32_t iid, const CreationContext* context, IObject* target, void** out) override;
    result_t GetEntries(vector_t<FactoryEntry>* entries) override;
    result_t CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle, void** out) override;
    result_t CreateStub(std::uint32_t iid, IObject* target, void** out) override;
};

// Finds interfaces by their row, so that a host that has listed the entries saves the search.
class ProxyStubFastFactory : public Facets<IProxyStubFactory, IProxyStubFactoryExplorer, IPSFactory>,
                             public FactoryServices {
public:
    using FactoryServices::FactoryServices;

    result_t CreateProxy(std::uint32_t index, const CreationContext* context, std::uint64_t handle,
                         void** out) override;
    result_t CreateStub(std::uint32_t index, const CreationContext* context, IObject* target, void** out) override;
    result_t GetEntries(vector_t<FactoryEntry>* entries) override;
    result_t CreateProxy(std::uint32_t iid, IConnection* connection, std::uint64_t handle, void** out) override;
    result_t CreateStub(std::uint32_t iid, IObject* target, void** out) override;
};

}  // namespace yva::remoting
