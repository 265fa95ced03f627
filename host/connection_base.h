#pragma once

#include "host/services.h"
#include "yva/util/rtl_impl/remote/host_services.h"

namespace host {

// Everything that the module may ask of a connection or of the context of a call, with answers that do nothing. Derived
// classes override what they need.
class ConnectionBase : public Service<yva::remoting::IConnection>,
                       public yva::remoting::IRopeChannel,
                       public yva::remoting::IObjectMarshaller,
                       public yva::remoting::IObjectHandles {
public:
    std::uint32_t AddRef() override { return Service::AddRef(); }
    std::uint32_t Release() override { return Service::Release(); }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        const bool isMarshaller = iid == IObjectMarshaller::iid || iid == yva::remoting::queryContextId;
        *out = iid == IRopeChannel::iid && CarriesRopes() ? static_cast<IRopeChannel*>(this)
               : isMarshaller                             ? static_cast<IObjectMarshaller*>(this)
               : iid == IObjectHandles::iid               ? static_cast<void*>(static_cast<IObjectHandles*>(this))
                                                          : nullptr;
        if (!*out) return yva::result::InterfaceNotSupported;
        AddRef();
        return yva::result::Ok;
    }

    // Whether the module calls the SendReceive for ropes, and not that for bytes. Whoever overrides the one for ropes
    // also overrides this: the module calls it only then.
    virtual bool CarriesRopes() const { return false; }
    result_t SendReceive(std::uint64_t, std::uint16_t, std::uint64_t, const std::uint8_t*,
                         yva::vector_t<std::uint8_t>*) override {
        return yva::result::NotImplemented;
    }
    result_t SendReceive(std::uint64_t, std::uint32_t, const yva::rope_v1::Node*, yva::rope_v1::Writer*) override {
        return yva::result::NotImplemented;
    }
    result_t ReleaseHandle(std::uint64_t, std::uint32_t) override { return yva::result::Ok; }

    result_t CreateStubHandle(std::uint32_t, void*, std::uint64_t*) override { return yva::result::NotImplemented; }
    result_t MarshalObject(std::uint32_t, void*, std::uint64_t*) override { return yva::result::NotImplemented; }
    result_t CreateProxy(std::uint64_t, std::uint32_t, void**) override { return yva::result::NotImplemented; }
    result_t UnmarshalObject(std::uint64_t, std::uint32_t, void**) override { return yva::result::NotImplemented; }
    result_t OfferFinalRelease(std::uint64_t, DestroyProxy) override { return yva::result::Ok; }

    result_t CreateHandle(std::uint32_t, yva::IObject*, std::uint64_t*) override { return yva::result::NotImplemented; }
    result_t CreateProxy(std::uint64_t, IConnection*, std::uint32_t, void**) override {
        return yva::result::NotImplemented;
    }

    result_t Unused1() override { return yva::result::NotImplemented; }
    result_t Unused2() override { return yva::result::NotImplemented; }
    result_t Unused3() override { return yva::result::NotImplemented; }
};

}  // namespace host
