#include "yva/util/rtl_impl/remote/call.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/platform.h"

namespace yva::remoting {
namespace {

// Stands in for the allocator of a host that has none.
class ProcessHeap final : public IAllocator {
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        *out = iid == IObject::iid || iid == IAllocator::iid ? this : nullptr;
        return *out ? result::Ok : result::InterfaceNotSupported;
    }
    void* Allocate(std::uint64_t size) override { return platform::HeapAllocate(size); }
    void* Unused() override { return nullptr; }
    void Free(void* block) override { platform::HeapFree(block); }
};
constinit ProcessHeap processHeap;

constexpr std::uint8_t zeros[8] = {};

}  // namespace

void ArgumentsAbstractionSupplies::Init(const CreationRecord& record) {
    allocator = intrusive_ptr(record.allocator ? record.allocator : &processHeap);
    serializer = intrusive_ptr(record.serializer);
    thirdService = intrusive_ptr(record.thirdService);
    tracer = intrusive_ptr(record.tracer);
    provider = intrusive_ptr(record.provider);
    attributes = record.attributes;
}

ArgumentMarshalContext::~ArgumentMarshalContext() {
    while (built != 0) {  // the last one first, as C++ does
        const RemoteArgument3& argument = signature.arguments[std::bit_width(built) - 1];
        argument.storage->destroy(Room(argument));
        built &= std::bit_floor(built) - 1;
    }
}

void* ArgumentMarshalContext::Construct(const RemoteArgument3& argument) {
    void* value = Room(argument);
    if (argument.storage->construct) {
        argument.storage->construct(value);
    } else {
        std::memset(value, 0, sizeof(std::uint64_t));
    }
    if (argument.storage->destroy) built |= 1u << (argument.position - 1);
    return value;
}

result_t ReadNullFlags(SequentialRopeStreamReader& reader, ArgumentMarshalContext& context) {
    if (!context.supplies.NullsSupported()) return result::Ok;
    const result_t code = reader.ReadTrailingWord(context.nullFlags);
    if (Failed(code)) return code;
    return static_cast<std::int32_t>(context.nullFlags) < 0 ? result::InvalidVersion : result::Ok;
}

result_t AppendNullFlags(rope_v1::Writer& reply, const ArgumentsAbstractionSupplies& supplies) {
    if (!supplies.NullsSupported()) return result::Ok;
    return reply.AppendConstant({zeros, sizeof(ArgumentMarshalContext::nullFlags)});
}

result_t SerializedArguments::MoveTo(rope_v1::Writer& reply) {
    // Many replies say only that all went well. If the serializer writes that as zeros, the reply takes no memory.
    if (size_ <= sizeof(zeros) && std::ranges::count(bytes(), 0) == size_) return reply.AppendConstant({zeros, size_});
    // A reply that keeps the block also keeps a reference to the host's allocator. All threads would change that one
    // counter, and wait for each other much longer than copying takes.
    constexpr std::uint32_t large = 4096;
    if (size_ <= large) return reply.AppendCopy(bytes());
    return reply.AppendBlock(std::exchange(data_, nullptr), std::exchange(size_, 0), supplies_.allocator.get());
}

result_t Deserialize(ISerializer* serializer, void* object, const TypeDescriptor* type,
                     std::span<const std::uint8_t>& data, std::uint32_t flags) {
    if (!serializer) return result::NotSupported;
    const ByteRange range{data.data(), data.data() + data.size()};
    struct Target : ISerializer::Target {
        ~Target() {
            if (owner) owner->Release();
        }
    } target{{object, type, nullptr}};
    auto consumed = static_cast<std::uint32_t>(data.size());
    const result_t code = serializer->Deserialize(&range, &target, &consumed, flags);
    if (Succeeded(code)) data = data.subspan(std::min<std::size_t>(consumed, data.size()));
    return code;
}

ArgumentsAbstraction6::~ArgumentsAbstraction6() {
    for (std::uint32_t left = signature.formed; left != 0; left &= left - 1) {
        const RemoteArgument3& argument = signature.arguments[std::countr_zero(left)];
        if (argument.form->finish) argument.form->finish(*this, argument, slots[argument.position]);
    }
}

CallAbstraction6::CallAbstraction6(const ArgumentsAbstractionSupplies& supplies, IObjectMarshaller* marshaller,
                                   const Signature& signature, ArgumentSlot* slots, void* memory)
    : ArgumentMarshalContext(supplies, marshaller, signature, slots, memory) {
    for (const RemoteArgument3& argument : std::span(signature.arguments, signature.count)) {
        slots[argument.position] = {Construct(argument), 0, {0}};
    }
}

}  // namespace yva::remoting
