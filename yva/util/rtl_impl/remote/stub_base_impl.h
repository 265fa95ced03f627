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
    // Undoes the subscriptions that were made through this stub. The host calls it before it releases the stub.
    virtual result_t ReleaseHeldObjects() = 0;
};

struct IObjectStub3 : IObject {
    static constexpr std::uint32_t iid = 0x2f49a170;
    virtual result_t Dispatch(std::uint16_t methodId, const rope_v1::Node* request, rope_v1::Writer* reply,
                              IObject* context) = 0;
    virtual result_t ReleaseHeldObjects() = 0;
};

// Whether an interface belongs to one side of a connection alone. The other side never gets it, whichever way it asks.
constexpr bool IsLocalInterface(std::uint32_t iid) {
    // The last two are services of the framework that this module doesn't know.
    constexpr std::uint32_t local[] = {IAllocator::iid,   ITracer::iid, IObjectStub2::iid,
                                       IObjectStub3::iid, 0x1ebc8213,   0x3d9008f7};
    return std::ranges::count(local, iid) != 0;
}

// Serves any interface, guided by the interface's table of methods.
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

    // Serves the calls that are written by hand. Their method ids are higher than those of all others.
    virtual result_t InvokeHandmade(const RemoteCallHeader& header, const rope_v1::Node& request,
                                    rope_v1::Writer& reply, IObject* context);
    // Calls a method that runs under the caller's identity or is a subscription.
    virtual result_t CallWithController(const MethodRow& method, ArgumentSlot* arguments, IObject* context);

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
    intrusive_ptr<IServiceLocator> locator_;  // a host may rely on this reference
    intrusive_ptr<IObject> target_;
    std::atomic<std::uint32_t> references_ = 1;
};

// Serves an interface through which clients subscribe. It remembers every subscriber, so that the host can undo the
// subscriptions of a client that is gone.
//
// The target is never called under the lock, so calls and answers can cross in any order. If in doubt, a
// subscription stays: it does no harm to unsubscribe somebody twice, but a forgotten subscription lasts for ever.
class EventSubscriberStubController final : public StubObject3 {
public:
    using StubObject3::StubObject3;
    ~EventSubscriberStubController() override;

    result_t ReleaseHeldObjects() override;

protected:
    result_t CallWithController(const MethodRow& method, ArgumentSlot* arguments, IObject* context) override;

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
