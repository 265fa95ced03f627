#pragma once

#include <atomic>
#include <span>

#include "yva/rtl/module.h"
#include "yva/util/rtl_impl/remote/call.h"

// The calling side: objects that turn the calls on an interface into requests on a connection.
namespace yva::remoting {

// What all proxies share, whatever their interface. In memory, the interface comes first: the ABI puts the only base
// with virtual methods there, whatever the order of the bases. It holds just the address of its virtual table.
class ProxyBase6 : private ObjectModuleAutoLock, protected ArgumentsAbstractionSupplies {
public:
    static constexpr std::size_t proxySize() { return sizeof(IObject) + sizeof(ProxyBase6); }

    ProxyBase6() noexcept;
    void Init(const CreationRecord& record, std::uint64_t handle);

protected:
    // Makes the call. The slots of the arguments are bound; the first slot is for the result.
    result_t SyncMethodProxy5(const ProxyStubTableRow& interface, std::uint16_t index,
                              ArgumentSlot* slots) const noexcept;

    result_t InternalQueryInterface(std::uint32_t iid, void** out) const noexcept;

    // Sends a request as it is. A call that is written by hand needs nothing else.
    result_t SendReceive(std::uint16_t methodId, std::span<const std::uint8_t> request,
                         vector_t<std::uint8_t>& reply) const;
    // What the caller gets when that fails: the codes of remoting as they are, and CallFailed for all others.
    static result_t AsCallFailure(result_t code) {
        return FacilityOf(code) == result::RemotingFacility ? code : result::CallFailed;
    }
    IConnection* connection() const { return connection_.get(); }

    std::uint32_t AddReference() { return ++references_; }
    std::uint32_t ReleaseReference();

private:
    static void Destroy(IObject* proxy) { reinterpret_cast<ProxyBase6*>(proxy + 1)->~ProxyBase6(); }

    template <class... Parts>
    void TraceCall(const RemoteCallHeader& header, const Parts&... parts) const;
    result_t SendRequest(const RemoteCallHeader& header, ArgumentsAbstraction6& call, rope_v1::Writer& reply) const;
    result_t ReadReply(const RemoteCallHeader& header, ArgumentsAbstraction6& call, const rope_v1::Node& reply) const;
    result_t DoSendReceiveWithRopes(std::uint16_t methodId, const rope_v1::Node& request, rope_v1::Writer& reply) const;

    intrusive_ptr<IConnection> connection_;
    intrusive_ptr<IObjectMarshaller> marshaller_;
    std::uint64_t handle_ = 0;
    std::atomic<std::uint32_t> references_ = 1;
};

// A proxy without its methods, which are one line each. The interface is the last base: nothing happens after it is
// built, so the compiler leaves out all virtual tables but that of the finished proxy.
template <class Interface>
class ProxyObject3 : public ProxyBase6, public Interface {
    static_assert(sizeof(Interface) == sizeof(IObject));

public:
    std::uint32_t AddRef() final { return AddReference(); }
    std::uint32_t Release() final { return ReleaseReference(); }
    result_t QueryInterface(std::uint32_t iid, void** out) final { return InternalQueryInterface(iid, out); }

protected:
    template <class... P>
    result_t Call(std::uint16_t index, const P&... arguments) const {
        ArgumentSlot slots[1 + sizeof...(P)];
        [[maybe_unused]] ArgumentSlot* slot = slots;
        (Transfer<P>::Bind(*++slot, arguments), ...);
        return SyncMethodProxy5(Interface::remoting, index, slots);
    }
    // The answer of a method of which only the position is known.
    static result_t Uncarried() { return result::NotCarried; }
};

}  // namespace yva::remoting
