#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include "yva/rtl/vector.h"
#include "yva/util/rtl_impl/remote/call.h"

// The serving side: objects that turn requests into calls on a local object.
namespace yva::remoting {

struct CallNotation;

struct IObjectStub2 : IObject {
    static constexpr std::uint32_t iid = 0x7b28a942;
    virtual result_t Invoke(std::uint16_t methodId, const std::uint8_t* data, std::uint32_t size,
                            vector_t<std::uint8_t>* reply, IObject* context) = 0;
    // Asked by the host before it lets the stub go: undoes the subscriptions made through it.
    virtual result_t ReleaseHeldObjects() = 0;
};

struct IObjectStub3 : IObject {
    static constexpr std::uint32_t iid = 0x2f49a170;
    virtual result_t Dispatch(std::uint16_t methodId, const rope_v1::Node* request, rope_v1::Writer* reply,
                              IObject* context) = 0;
    virtual result_t ReleaseHeldObjects() = 0;
};

// What belongs to one side of a connection, which the other side never gets, whichever way it asks.
constexpr bool IsLocalInterface(std::uint32_t iid) {
    constexpr std::uint32_t frameworkServices[] = {0x1ebc8213, 0x3d9008f7};  // two that this module has no use for
    return iid == IAllocator::iid || iid == ITracer::iid || iid == IObjectStub2::iid || iid == IObjectStub3::iid ||
           std::ranges::count(frameworkServices, iid) != 0;
}

// The stub of any interface: it works from the interface's table of methods.
class StubObject3 : public IObjectStub2, public IObjectStub3, protected ArgumentsAbstractionSupplies {
public:
    StubObject3(const ProxyStubTableRow& interface, const CreationRecord& record, IObject* target);

    std::uint32_t AddRef() final { return ++references_; }
    std::uint32_t Release() final;
    result_t QueryInterface(std::uint32_t iid, void** out) final;
    result_t Invoke(std::uint16_t methodId, const std::uint8_t* data, std::uint32_t size, vector_t<std::uint8_t>* reply,
                    IObject* context) final;
    result_t Dispatch(std::uint16_t methodId, const rope_v1::Node* request, rope_v1::Writer* reply,
                      IObject* context) final;
    result_t ReleaseHeldObjects() override { return result::Ok; }

protected:
    virtual ~StubObject3() = default;

    // Serves the calls whose form is the interface's own; they have method ids behind those of all others.
    virtual result_t InvokeHandmade(const RemoteCallHeader& header, const rope_v1::Node& request,
                                    rope_v1::Writer& reply, IObject* context);
    // Calls the method on the target, the way its controller wants it.
    virtual result_t CallTarget(const MethodRow& method, ArgumentSlot* arguments, IObject* context);

    IServiceLocator* locator() const { return locator_.get(); }
    IObject* target() const { return target_.get(); }
    void ReleaseTarget() { target_ = nullptr; }
    const ProxyStubTableRow& interface() const { return interface_; }

private:
    template <class... Parts>
    void TraceCall(std::uint32_t level, const CallNotation& call, const Parts&... parts) const;
    result_t InvokeAbstractedMethod6(const RemoteCallHeader& header, const MethodRow& method,
                                     const rope_v1::Node& request, rope_v1::Writer& reply, IObject* context);
    result_t ReadRequest(const RemoteCallHeader& header, CallAbstraction6& call,
                         SequentialRopeStreamReader& reader) const;
    result_t WriteReply(const RemoteCallHeader& header, CallAbstraction6& call, rope_v1::Writer& reply) const;
    result_t InvokeSpecialMethod4(const RemoteCallHeader& header, const rope_v1::Node& request, rope_v1::Writer& reply,
                                  IObject* context);

    const ProxyStubTableRow& interface_;
    intrusive_ptr<IServiceLocator> locator_;  // the host may count on it to stay
    intrusive_ptr<IObject> target_;
    std::atomic<std::uint32_t> references_ = 1;
};

// The stub of an interface through which others subscribe. It keeps every subscriber, so that the host can undo the
// subscriptions of a client that went away.
//
// The target is never called under the lock, so calls and answers can cross in any order. In doubt a subscription
// stays: to unsubscribe somebody once more when the client goes is harmless, to forget a subscription is not.
class EventSubscriberStubController final : public StubObject3 {
public:
    using StubObject3::StubObject3;
    ~EventSubscriberStubController() override;

    result_t ReleaseHeldObjects() override;

protected:
    result_t CallTarget(const MethodRow& method, ArgumentSlot* arguments, IObject* context) override;

private:
    struct Subscriber {
        intrusive_ptr<IObject> object;
        std::uint64_t number = 0;  // in the order of the first subscriptions
        std::uint64_t count = 0;   // of its subscriptions
    };
    using Subscribers = std::map<std::uint64_t, Subscriber>;

    void Keep(Subscribers& subscriber, std::uint64_t releases);
    void UnsubscribeAtTarget(IObject* subscriber);

    std::mutex mutex_;
    Subscribers held_;  // by the address of the object
    std::uint64_t lastNumber_ = 0;
    std::uint64_t releases_ = 0;  // how often the client was let go
};

template <class Stub>
void* CreateStub(void* memory, const ProxyStubTableRow& row, const CreationRecord& record, IObject* target) {
    return static_cast<IObjectStub2*>(new (memory) Stub(row, record, target));
}

}  // namespace yva::remoting
