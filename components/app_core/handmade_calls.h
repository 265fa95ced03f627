#pragma once

#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

// Two methods of this component don't travel like the others: their request is a single block of bytes, and their reply
// is a result code with the handle of an object.
namespace app_core {

inline constexpr std::uint16_t handmadeMethodId = 1001;

struct ObjectReply {
    yva::result_t code = yva::result::CallFailed;
    std::uint32_t unused = 0;
    std::uint64_t handle = 0;  // 0: no object
};
static_assert(sizeof(ObjectReply) == 16);

// The object that a reply stands for, as a proxy. The caller may have
// no place for it; one that it has changes only when all went well.
yva::result_t ReceiveObject(yva::remoting::IConnection& connection, std::uint64_t handle, std::uint32_t iid,
                            void** place);

// The stub of an interface with such a method.
class HandmadeStub : public yva::remoting::StubObject3 {
protected:
    using StubObject3::StubObject3;

    // Calls the target. The answer counts only if this succeeds.
    virtual yva::result_t Serve(std::span<const std::uint8_t> request, ObjectReply& answer, yva::IObject& context) = 0;

    // Fills in the target's result code, and a handle for the object that it returned.
    static yva::result_t SetAnswer(ObjectReply& answer, yva::result_t code, yva::remoting::IObjectHandles& handles,
                                   std::uint32_t iid, yva::IObject* object);

private:
    yva::result_t InvokeHandmade(const yva::remoting::RemoteCallHeader& header, const yva::rope_v1::Node& request,
                                 yva::rope_v1::Writer& reply, yva::IObject* context) final;
};

}  // namespace app_core
