#pragma once

#include "serialization/registry.h"
#include "serialization/type_descriptor.h"
#include "serialization/values.h"
#include "yva/rtl/object.h"
#include "yva/rtl/vector.h"
#include "yva/util/rtl_impl/remote/rope.h"

// The services of a host that calls between processes need, and the records in which it hands them over. Operations
// named Unused only keep the place of one that the module never calls.
namespace yva::remoting {

// Turns objects into handles that can travel, and handles back into proxies. The handle 0 stands for null. Queries for
// an interface use CreateStubHandle and CreateProxy, arguments the other two.
struct IObjectMarshaller : IObject {
    static constexpr std::uint32_t iid = 0xe361f249;
    using DestroyProxy = void (*)(IObject* proxy);  // doesn't free the memory

    virtual result_t CreateStubHandle(std::uint32_t iid, void* object, std::uint64_t* handle) = 0;
    virtual result_t MarshalObject(std::uint32_t iid, void* object, std::uint64_t* handle) = 0;
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t CreateProxy(std::uint64_t handle, std::uint32_t iid, void** proxy) = 0;
    virtual result_t UnmarshalObject(std::uint64_t handle, std::uint32_t iid, void** object) = 0;
    virtual result_t Unused3() = 0;
    // Called when the last reference to a proxy is gone. If it doesn't answer 0, the proxy belongs to the host.
    virtual result_t OfferFinalRelease(std::uint64_t handle, DestroyProxy destroy) = 0;
};

using ByteRange = range_t<const std::uint8_t>;

// Turns the values that a descriptor describes into bytes and back.
struct ISerializer : IObject {
    static constexpr std::uint32_t iid = 0x239fc1db;
    static constexpr std::uint32_t ReadArguments = 0x10000;  // a flag of Deserialize: these are arguments
    static constexpr std::uint32_t MeasureOnly = 0x100;      // a flag of SerializeInto: only the size is wanted
    struct Target {
        void* object;
        const TypeDescriptor* type;
        IObject* owner;  // may be set by the serializer; the caller releases it
    };

    // Writes into the caller's buffer. If that is too small, or MeasureOnly
    // is set, sets the size that it needs and answers BufferTooSmall.
    virtual result_t SerializeInto(const Target* source, std::uint32_t reserved, std::uint8_t** buffer,
                                   std::uint32_t* size, std::uint32_t flags) = 0;
    virtual result_t Serialize(const void* object, const TypeDescriptor* type, IAllocator* allocator,
                               std::uint8_t** data, std::uint32_t* size) = 0;
    // Takes the size of the data, and sets how much of it was used.
    virtual result_t Deserialize(const ByteRange* data, Target* target, std::uint32_t* size, std::uint32_t flags) = 0;
};

struct IConnection : IObject {
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t SendReceive(std::uint64_t handle, std::uint16_t methodId, std::uint64_t size,
                                 const std::uint8_t* data, vector_t<std::uint8_t>* reply) = 0;
    // Gives back a handle that was received `count` times and never used.
    virtual result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) = 0;
};

// Handles and proxies for the calls that are written by hand. Connections offer it, and so does the context of a call.
struct IObjectHandles : IObject {
    static constexpr std::uint32_t iid = 0x0a02577c;
    virtual result_t CreateHandle(std::uint32_t iid, IObject* object, std::uint64_t* handle) = 0;
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t CreateProxy(std::uint64_t handle, IConnection* connection, std::uint32_t iid, void** proxy) = 0;
};

// Connections offer it if they can carry a rope as it is.
struct IRopeChannel : IObject {
    static constexpr std::uint32_t iid = 0x31faa9d8;
    virtual result_t SendReceive(std::uint64_t handle, std::uint32_t methodId, const rope_v1::Node* request,
                                 rope_v1::Writer* reply) = 0;
};

// The identity of the caller. The context of a call offers it.
struct IImpersonation : IObject {
    static constexpr std::uint32_t iid = 0xe4b9137d;
    virtual result_t Begin() = 0;
    virtual result_t End() = 0;
};

// A service that proxies and stubs keep a reference to. The module itself never uses it.
inline constexpr std::uint32_t thirdServiceId = 0x7fc56a0a;
// A context has to offer this interface, or queries for an interface over its connection are refused.
inline constexpr std::uint32_t queryContextId = 0xcb53cc21;

// The services of a new proxy or stub.
struct CreationRecord {
    IServiceLocator* locator = nullptr;
    IAllocator* allocator = nullptr;
    ITracer* tracer = nullptr;
    ISerializer* serializer = nullptr;
    IObject* thirdService = nullptr;
    IConnection* connection = nullptr;        // of a proxy
    IObjectMarshaller* marshaller = nullptr;  // of a proxy
    IMetaInfoProvider* provider = nullptr;
    std::uint32_t attributes = 0;

    static constexpr std::uint32_t NullsSupported = 1;
};

struct CreationContext {
    static constexpr std::uint32_t Kind = 0x719c7543;
    const CreationRecord* record;
    std::uint32_t kind;
};

}  // namespace yva::remoting
