#pragma once

#include <bit>
#include <cstddef>

#include "yva/util/rtl_impl/remote/arguments.h"
#include "yva/util/rtl_impl/remote/methods.h"

// What both sides of a call do with its arguments, guided by the tables of the
// method's signature. The steps in capitals are those of ArgumentForm. Each runs
// for every argument whose form has it, and the first that fails ends the call.
//
//     calling side (proxy_base_impl.cpp)            serving side (stub_base_impl.cpp)
//
//     The proxy's method binds the caller's
//     variables to slots.
//     SEND
//     The request is written.            ------->   Values are built for the arguments, and slots for them.
//                                                   PREPARE
//                                                   The request is read into the slots.
//                                                   ACCEPT
//                                                   The target is called.
//                                                   ANSWER
//     The reply is read into the slots.  <-------   The reply is written.
//     RECEIVE
//     FINISH, however the call went                 The values are destroyed.
namespace yva::remoting {

struct RemoteCallHeader {
    // The method's index travels in the low bits of the method id.
    static constexpr std::uint16_t IndexMask = 0xfff;
    static constexpr std::uint16_t PriorityAttached = 0x8000;
    static constexpr std::uint16_t QueryInterface = 1000;

    std::uint32_t iid;
    std::uint16_t methodId;
    std::uint16_t staticAttributes;

    std::uint16_t index() const { return methodId & IndexMask; }
};

// The answer to a query for an interface. The handle leads to a new stub.
#pragma pack(push, 4)
struct QueryInterfaceReply {
    result_t code;
    std::uint64_t handle;
};
#pragma pack(pop)
static_assert(sizeof(QueryInterfaceReply) == 12);

// The services that move values. Every proxy and stub starts with them.
struct ArgumentsAbstractionSupplies {
    intrusive_ptr<IAllocator> allocator;
    intrusive_ptr<ISerializer> serializer;
    intrusive_ptr<IObject> thirdService;
    intrusive_ptr<ITracer> tracer;
    intrusive_ptr<IMetaInfoProvider> provider;
    std::uint32_t attributes = 0;

    bool NullsSupported() const { return (attributes & CreationRecord::NullsSupported) != 0; }
    void Init(const CreationRecord& record);
};

// What the steps of a call share, on either side.
struct ArgumentMarshalContext {
    ArgumentMarshalContext(const ArgumentsAbstractionSupplies& supplies, IObjectMarshaller* marshaller,
                           const Signature& signature, ArgumentSlot* slots, void* memory)
        : supplies(supplies), marshaller(marshaller), signature(signature), slots(slots), memory(memory) {
        slots[0].value = &answer;
    }
    ~ArgumentMarshalContext();
    ArgumentMarshalContext(const ArgumentMarshalContext&) = delete;
    ArgumentMarshalContext& operator=(const ArgumentMarshalContext&) = delete;

    const ArgumentsAbstractionSupplies& supplies;
    IObjectMarshaller* const marshaller;
    const Signature& signature;
    ArgumentSlot* const slots;     // of the result and the arguments
    void* const memory;            // signature.storageSize bytes: room for a value of each argument
    std::uint32_t nullFlags = 0;   // of the last message; bit i: argument i was a null pointer
    result_t answer = result::Ok;  // of the method
    std::uint32_t built = 0;       // bit i: the room of signature.arguments[i] has a value to destroy
    // Where the call is made:
    bool complete = false;                        // the whole reply is there, and good
    void* callersVariable[1 + maximumArguments];  // by position, where `send` has kept it: the slot may lead elsewhere

    void* Room(const RemoteArgument3& argument) const { return static_cast<std::byte*>(memory) + argument.offset; }
    // Builds a value in the argument's room. It lives as long as the call.
    void* Construct(const RemoteArgument3& argument);
    // Does a step for every argument whose form has it, up to the first that fails. Each step has code of its own,
    // because the processor predicts its branches better then.
    template <ArgumentForm::Step ArgumentForm::*step>
    result_t Do() {
        for (std::uint32_t left = signature.formed; left != 0; left &= left - 1) {
            const RemoteArgument3& argument = signature.arguments[std::countr_zero(left)];
            if (!(argument.form->*step)) continue;
            const result_t code = (argument.form->*step)(*this, argument, slots[argument.position]);
            if (Failed(code)) return code;
        }
        return result::Ok;
    }
    void MarkNull(const RemoteArgument3& argument) { nullFlags |= 1u << argument.position; }
    bool IsNull(const RemoteArgument3& argument) const { return (nullFlags >> argument.position & 1) != 0; }
};

// Reads the word that follows the arguments of a message and says which of them are null. There is none on connections
// without support for nulls.
result_t ReadNullFlags(SequentialRopeStreamReader& reader, ArgumentMarshalContext& context);
// Adds that word to a reply. It never sets a flag there: its values show what is missing.
result_t AppendNullFlags(rope_v1::Writer& reply, const ArgumentsAbstractionSupplies& supplies);

// The arguments of a request or of a reply as bytes, in the block that the host's serializer has made.
class SerializedArguments {
public:
    explicit SerializedArguments(const ArgumentsAbstractionSupplies& supplies) : supplies_(supplies) {}
    ~SerializedArguments() {
        if (data_) supplies_.allocator->Free(data_);
    }
    SerializedArguments(const SerializedArguments&) = delete;
    SerializedArguments& operator=(const SerializedArguments&) = delete;

    // Inline, because a function of its own would also check its stack: that takes a few nanoseconds.
    result_t Write(const ArgumentSlot* arguments, const TypeDescriptor* list) {
        if (!supplies_.serializer) return result::NotSupported;
        std::uint8_t* data = nullptr;
        std::uint32_t size = 0;
        const result_t code = supplies_.serializer->Serialize(arguments, list, supplies_.allocator.get(), &data, &size);
        if (Failed(code) || !data) return code;
        data_ = data;
        size_ = size;
        return code;
    }

    std::span<const std::uint8_t> bytes() const { return {data_, size_}; }
    // Hands the data over to a reply.
    result_t MoveTo(rope_v1::Writer& reply);

private:
    const ArgumentsAbstractionSupplies& supplies_;
    std::uint8_t* data_ = nullptr;
    std::uint32_t size_ = 0;
};

// Reads a record from the data, or arguments into their slots. Afterwards only what wasn't used is left of the data.
result_t Deserialize(ISerializer* serializer, void* object, const TypeDescriptor* type,
                     std::span<const std::uint8_t>& data, std::uint32_t flags = 0);

// A call where it is made: the slots lead to the caller's own
// variables. Only a few arguments need a value of their own.
class ArgumentsAbstraction6 : public ArgumentMarshalContext {
public:
    using ArgumentMarshalContext::ArgumentMarshalContext;
    ~ArgumentsAbstraction6();
};

// A call where it is served: the slots lead to values that live as long as this object.
class CallAbstraction6 : public ArgumentMarshalContext {
public:
    CallAbstraction6(const ArgumentsAbstractionSupplies& supplies, IObjectMarshaller* marshaller,
                     const Signature& signature, ArgumentSlot* slots, void* memory);
};

}  // namespace yva::remoting
