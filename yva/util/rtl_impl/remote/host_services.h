#pragma once

#include "serialization/registry.h"
#include "serialization/type_descriptor.h"
#include "serialization/values.h"
#include "yva/rtl/object.h"
#include "yva/rtl/vector.h"
#include "yva/util/rtl_impl/remote/rope.h"

// What a host offers for calls between processes, and the records in which it hands these services over. Operations
// named Unused hold a slot that the module never calls.
namespace yva::remoting {

// Turns objects into handles that can travel, and handles back into objects.
struct IObjectMarshaller : IObject {
    static constexpr std::uint32_t iid = 0xe361f249;
    using DestroyProxy = void (*)(IObject* proxy);  // leaves the memory to whoever calls it

    virtual result_t CreateStubHandle(std::uint32_t iid, void* object, std::uint64_t* handle) = 0;
    virtual result_t MarshalObject(std::uint32_t iid, void* object, std::uint64_t* handle) = 0;
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t CreateProxy(std::uint64_t handle, std::uint32_t iid, void** proxy) = 0;
    virtual result_t UnmarshalObject(std::uint64_t handle, std::uint32_t iid, void** object) = 0;
    virtual result_t Unused3() = 0;
    // Asked when the last reference of a proxy is gone. Not 0: the host takes the end of the proxy over.
    virtual result_t OfferFinalRelease(std::uint64_t handle, DestroyProxy destroy) = 0;
};

using ByteRange = range_t<const std::uint8_t>;

// Turns the values that a descriptor describes into bytes and back.
struct ISerializer : IObject {
    static constexpr std::uint32_t iid = 0x239fc1db;
    static constexpr std::uint32_t ReadArguments = 0x10000;  // what Deserialize is told when it reads arguments
    static constexpr std::uint32_t MeasureOnly = 0x100;      // what SerializeInto can be told
    struct Target {
        void* object;
        const TypeDescriptor* type;
        IObject* owner;  // may be set by the serializer; the caller releases it
    };

    // Writes into a buffer of the caller's. BufferTooSmall tells the size that it needs; MeasureOnly asks for no more.
    virtual result_t SerializeInto(const Target* source, std::uint32_t reserved, std::uint8_t** buffer,
                                   std::uint32_t* size, std::uint32_t flags) = 0;
    virtual result_t Serialize(const void* object, const TypeDescriptor* type, IAllocator* allocator,
                               std::uint8_t** data, std::uint32_t* size) = 0;
    // The size is that of the data on entry, and what was consumed afterwards.
    virtual result_t Deserialize(const ByteRange* data, Target* target, std::uint32_t* size, std::uint32_t flags) = 0;
};

struct IConnection : IObject {
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t SendReceive(std::uint64_t handle, std::uint16_t methodId, std::uint64_t size,
                                 const std::uint8_t* data, vector_t<std::uint8_t>* reply) = 0;
    // Gives up a handle that was received so many times, and not used.
    virtual result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) = 0;
};

// What the marshaller does, for calls whose form is their own. Offered by connections and by the context of a call.
struct IObjectHandles : IObject {
    static constexpr std::uint32_t iid = 0x0a02577c;
    virtual result_t CreateHandle(std::uint32_t iid, IObject* object, std::uint64_t* handle) = 0;
    virtual result_t Unused1() = 0;
    virtual result_t Unused2() = 0;
    virtual result_t CreateProxy(std::uint64_t handle, IConnection* connection, std::uint32_t iid, void** proxy) = 0;
};

// Offered by connections that can carry a rope as it is.
struct IRopeChannel : IObject {
    static constexpr std::uint32_t iid = 0x31faa9d8;
    virtual result_t SendReceive(std::uint64_t handle, std::uint32_t methodId, const rope_v1::Node* request,
                                 rope_v1::Writer* reply) = 0;
};

// The identity of the caller, offered by the context of a call.
struct IImpersonation : IObject {
    static constexpr std::uint32_t iid = 0xe4b9137d;
    virtual result_t Begin() = 0;
    virtual result_t End() = 0;
};

// A service that proxies and stubs keep for the host; the module itself never uses it.
inline constexpr std::uint32_t thirdServiceId = 0x7fc56a0a;
// The context of a call has to offer this interface when an interface is queried over the connection.
inline constexpr std::uint32_t queryContextId = 0xcb53cc21;

// Everything that a new proxy or stub takes its services from.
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
