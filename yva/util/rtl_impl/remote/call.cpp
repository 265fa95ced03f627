#include "yva/util/rtl_impl/remote/call.h"

#include <cstring>

#include "platform/platform.h"
#include "yva/util/rtl_impl/remote/trace.h"

namespace yva::remoting {
namespace {

IObject* AsObject(void* object) {
    return static_cast<IObject*>(object);
}

void ReleaseObject(void* object) {
    if (object) AsObject(object)->Release();
}

result_t MarshalObject(ArgumentMarshalContext& context, std::uint32_t iid, void* object, std::uint64_t& handle) {
    handle = 0;
    if (!object) return result::Ok;
    const result_t code =
        context.marshaller ? context.marshaller->MarshalObject(iid, object, &handle) : result::CallFailed;
    if (Failed(code)) {
        Trace(context.supplies.tracer.get(), 300, [&](TraceStream& line) {
            line << "YVA_remoting: Unable to marshal an object @0x" << hex << reinterpret_cast<std::uintptr_t>(object)
                 << " with iid " << iid << " by value";
        });
    }
    return code;
}

result_t UnmarshalObject(ArgumentMarshalContext& context, std::uint64_t handle, std::uint32_t iid, void** object) {
    *object = nullptr;
    if (handle == 0) return result::Ok;
    const result_t code =
        context.marshaller ? context.marshaller->UnmarshalObject(handle, iid, object) : result::CallFailed;
    if (Failed(code)) {
        Trace(context.supplies.tracer.get(), 300, [&](TraceStream& line) {
            line << "YVA remoting: Unable to re-create an object with iid " << iid << " for handle "
                 << HandleNotation{handle} << " by value";
        });
    }
    return code;
}

// Whether the units of a text end with a zero; none at all are a null text.
bool IsTerminated(const void* units, std::size_t unitSize) {
    const auto& bytes = *static_cast<const range_t<const std::uint8_t>*>(units);
    static constexpr std::uint8_t zero[sizeof(char16_t)] = {};
    return bytes.begin == bytes.end || std::memcmp(bytes.end - unitSize, zero, unitSize) == 0;
}

// Whether a record of this type has a record with the id as its base, or is one itself.
bool DerivesFrom(const TypeDescriptor* type, std::uint32_t serid) {
    while (type && type->id != serid) {
        const FieldEntry& base = type->fields[0];
        if (base.flags != flags::Base) return false;
        if (base.kind == serid) return true;
        type = *static_cast<const TypeReference*>(base.reference)->slot;
    }
    return type != nullptr;
}

// An owner without a descriptor has a record of exactly its own type.
bool IsOfType(const any_struct_t& record, std::uint32_t serid) {
    return !record.object() || !record.descriptor() || DerivesFrom(record.descriptor(), serid);
}

// Makes the record that the caller asked for. The target will treat it as one with the given id: any other would let a
// peer choose what is overwritten.
result_t CreateRecordBySerId(ArgumentMarshalContext& context, std::uint32_t requested, std::uint32_t serid,
                             any_struct_t& record) {
    const auto trace = [&](const char* text) {
        Trace(context.supplies.tracer.get(), 300, [&](TraceStream& line) { line << text << hex << requested; });
    };
    record.Reset();
    if (requested == 0) return result::Ok;
    const TypeDescriptor* type = nullptr;
    IMetaInfoProvider* provider = context.supplies.provider.get();
    const result_t found = provider ? provider->GetDescriptor(requested, &type) : result::NotFound;
    if (Failed(found)) {
        trace("YVA remoting: no metainfo for serid ");
        return found;
    }
    if (!type) {
        trace("YVA remoting: metainfo provider failed to return a valid descriptor for serid ");
        return result::Unexpected;
    }
    if (!DerivesFrom(type, serid)) return result::InvalidArgument;
    const result_t code =
        ResultOf([&] { record = any_struct_t::Create(*type, nullptr, context.supplies.allocator.get()); });
    if (Failed(code)) trace("YVA remoting: cannot create an instance of the structure with serid ");
    return code;
}

// Serves where a host has no allocator.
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

}  // namespace

void ArgumentsAbstractionSupplies::Init(const CreationRecord& record) {
    allocator = intrusive_ptr(record.allocator ? record.allocator : &processHeap);
    serializer = intrusive_ptr(record.serializer);
    thirdService = intrusive_ptr(record.thirdService);
    tracer = intrusive_ptr(record.tracer);
    provider = intrusive_ptr(record.provider);
    attributes = record.attributes;
}

result_t ReadNullFlags(SequentialRopeStreamReader& reader, ArgumentMarshalContext& context) {
    if (!context.supplies.NullsSupported()) return result::Ok;
    const result_t code = reader.ReadTrailingWord(context.nullFlags);
    if (Failed(code)) return code;
    return static_cast<std::int32_t>(context.nullFlags) < 0 ? result::InvalidVersion : result::Ok;
}

result_t SerializedArguments::Write(const ArgumentSlot* arguments, const TypeDescriptor* list) {
    if (!supplies_.serializer) return result::NotSupported;
    return supplies_.serializer->Serialize(arguments, list, supplies_.allocator.get(), &data_, &size_);
}

result_t SerializedArguments::MoveTo(rope_v1::Writer& rope) {
    // A rope that keeps a block keeps its allocator, too: for a few bytes that costs more than a copy.
    if (bytes().size() <= 256) return rope.AppendCopy(bytes());
    const result_t code = rope.AppendBlock(data_, size_, supplies_.allocator.get());
    if (Succeeded(code)) data_ = nullptr;
    return code;
}

result_t ReadArguments(const ArgumentsAbstractionSupplies& supplies, ArgumentSlot* arguments,
                       const TypeDescriptor* list, SequentialRopeStreamReader& reader) {
    if (!supplies.serializer) return result::NotSupported;
    if (const result_t code = reader.Join(); Failed(code)) return code;
    const std::span<const std::uint8_t> rest = reader.Rest();
    const ByteRange data{rest.data(), rest.data() + rest.size()};
    ISerializer::Target target{arguments, list, nullptr};
    auto consumed = static_cast<std::uint32_t>(rest.size());
    const result_t code = supplies.serializer->Deserialize(&data, &target, &consumed, ISerializer::ReadArguments);
    ReleaseObject(target.owner);
    if (Succeeded(code)) reader.Skip(std::min<std::size_t>(consumed, rest.size()));
    return code;
}

ArgumentsAbstraction6::ArgumentsAbstraction6(const Signature& signature, ArgumentSlot* arguments, result_t& result)
    : signature_(signature), arguments_(arguments) {
    arguments_[0].value = &result;
    if (signature_.plain) return;
    for (std::size_t i = 1; i <= signature_.count; ++i) arguments_[i].handle = 0;
}

ArgumentsAbstraction6::~ArgumentsAbstraction6() {
    if (signature_.plain) return;
    for (std::size_t i = 1; i <= signature_.count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i - 1];
        const ArgumentSlot& slot = arguments_[i];
        switch (argument.form) {
            case ArgumentForm::Record:
            case ArgumentForm::NullableRecord:
                ReleaseObject(slot.owner);
                break;
            case ArgumentForm::RequestedRecord:
                if (auto* record = static_cast<any_struct_t*>(slot.value); record && !IsOfType(*record, argument.id)) {
                    record->Reset();
                }
                break;
            case ArgumentForm::Value:
            case ArgumentForm::InObject:
            case ArgumentForm::OutObject:
            case ArgumentForm::Text:
                break;
        }
    }
}

result_t ArgumentsAbstraction6::Marshal(ArgumentMarshalContext& context) {
    if (signature_.plain) return result::Ok;
    for (std::size_t i = 1; i <= signature_.count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i - 1];
        ArgumentSlot& slot = arguments_[i];
        if (!slot.value) context.MarkNull(i);
        switch (argument.form) {
            case ArgumentForm::InObject: {
                const result_t code = MarshalObject(context, argument.id, slot.value, slot.handle);
                if (Failed(code)) return code;
                break;
            }
            case ArgumentForm::NullableRecord:
                // Only the null flags can tell the other side of a missing record.
                if (!slot.value && !context.supplies.NullsSupported()) return result::NotSupported;
                break;
            case ArgumentForm::RequestedRecord:
                if (!slot.value) return result::InvalidArgument;  // there is no place for it
                break;
            case ArgumentForm::Value:
            case ArgumentForm::Record:
            case ArgumentForm::OutObject:
            case ArgumentForm::Text:
                break;
        }
    }
    return result::Ok;
}

result_t ArgumentsAbstraction6::Demarshal(ArgumentMarshalContext& context) {
    if (signature_.plain) return result::Ok;
    // A target may answer with another record than the caller can take.
    for (std::size_t i = 1; i <= signature_.count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i - 1];
        if (argument.form != ArgumentForm::RequestedRecord) continue;
        if (!IsOfType(*static_cast<any_struct_t*>(arguments_[i].value), argument.id)) return result::InvalidResult;
    }
    // The caller gets objects when the method has succeeded and every one is there, and null otherwise: a failed call
    // leaves nothing to release.
    result_t code = result::Ok;
    const auto forEachObject = [&](auto work) {
        for (std::size_t i = 1; i <= signature_.count; ++i) {
            const RemoteArgument3& argument = signature_.arguments[i - 1];
            if (argument.form == ArgumentForm::OutObject) work(arguments_[i], argument.id);
        }
    };
    forEachObject([&](ArgumentSlot& slot, std::uint32_t iid) {
        slot.reference = nullptr;
        if (Succeeded(code)) code = UnmarshalObject(context, slot.handle, iid, &slot.reference);
    });
    const bool succeeded = Succeeded(code) && Succeeded(*static_cast<result_t*>(arguments_[0].value));
    forEachObject([&](ArgumentSlot& slot, std::uint32_t) {
        if (!succeeded || !slot.value) ReleaseObject(std::exchange(slot.reference, nullptr));
        if (slot.value) std::memcpy(slot.value, &slot.reference, sizeof(void*));
    });
    return code;
}

CallAbstraction6::CallAbstraction6(const Signature& signature, ArgumentSlot* arguments, std::byte* memory,
                                   result_t& result)
    : signature_(signature), arguments_(arguments), memory_(memory) {
    arguments_[0].value = &result;
    std::size_t built = 0;
    try {
        for (; built < signature_.count; ++built) {
            const RemoteArgument3& argument = signature_.arguments[built];
            ArgumentSlot& slot = arguments_[built + 1];
            // What the caller wants of a record stands in the request.
            const bool requested = argument.form == ArgumentForm::RequestedRecord;
            slot = {nullptr, requested ? 0 : argument.id, {0}, &slot};
            if (argument.storage->size == 0) continue;
            if (argument.storage->construct) {
                argument.storage->construct(memory);
            } else {
                std::memset(memory, 0, sizeof(std::uint64_t));
            }
            slot.value = memory;
            memory += StorageSize(argument.storage->size);
        }
    } catch (...) {
        Destroy(built);
        throw;
    }
}

CallAbstraction6::~CallAbstraction6() {
    Destroy(signature_.count);
}

void CallAbstraction6::Destroy(std::size_t count) {
    std::byte* memory = memory_;
    for (std::size_t i = 0; i < count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i];
        ArgumentSlot& slot = arguments_[i + 1];
        switch (argument.form) {
            case ArgumentForm::InObject:
                ReleaseObject(slot.value);
                break;
            case ArgumentForm::OutObject:
                ReleaseObject(*reinterpret_cast<void**>(memory));
                break;
            case ArgumentForm::Record:
            case ArgumentForm::NullableRecord:
                ReleaseObject(slot.owner);
                break;
            case ArgumentForm::Value:
            case ArgumentForm::Text:
            case ArgumentForm::RequestedRecord:
                break;
        }
        if (argument.storage->size == 0) continue;
        if (argument.storage->destroy) argument.storage->destroy(memory);
        memory += StorageSize(argument.storage->size);
    }
}

result_t CallAbstraction6::Demarshal(ArgumentMarshalContext& context) {
    if (signature_.plain) return result::Ok;
    for (std::size_t i = 1; i <= signature_.count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i - 1];
        ArgumentSlot& slot = arguments_[i];
        switch (argument.form) {
            case ArgumentForm::Value:
                break;
            case ArgumentForm::InObject: {
                const result_t code = UnmarshalObject(context, slot.handle, argument.id, &slot.value);
                if (Failed(code)) return code;
                if (context.IsNull(i)) ReleaseObject(std::exchange(slot.value, nullptr));
                break;
            }
            case ArgumentForm::OutObject:
                if (context.IsNull(i)) slot.value = nullptr;
                break;
            case ArgumentForm::Record:
            case ArgumentForm::NullableRecord:
                if (context.IsNull(i)) {
                    slot.value = nullptr;
                    slot.word = 0;
                }
                // A target that takes a reference cannot take a missing record, and where nulls cannot travel none is
                // meant.
                if (!slot.value && (argument.form == ArgumentForm::Record || !context.supplies.NullsSupported())) {
                    return result::InvalidArgument;
                }
                break;
            case ArgumentForm::Text:
                if (!IsTerminated(slot.value, argument.id)) return result::InvalidArgument;
                break;
            case ArgumentForm::RequestedRecord: {
                auto& record = *static_cast<any_struct_t*>(slot.value);
                const auto requested = static_cast<std::uint32_t>(slot.word);
                const result_t code = CreateRecordBySerId(context, requested, argument.id, record);
                if (Failed(code)) return code;
                if (context.IsNull(i)) record.Reset();
                break;
            }
        }
    }
    return result::Ok;
}

result_t CallAbstraction6::Marshal(ArgumentMarshalContext& context) {
    if (signature_.plain) return result::Ok;
    for (std::size_t i = 1; i <= signature_.count; ++i) {
        const RemoteArgument3& argument = signature_.arguments[i - 1];
        ArgumentSlot& slot = arguments_[i];
        if (argument.form != ArgumentForm::OutObject || !slot.value) continue;
        void* object = nullptr;
        std::memcpy(&object, slot.value, sizeof(object));
        const result_t code = MarshalObject(context, argument.id, object, slot.handle);
        if (Failed(code)) return code;
    }
    return result::Ok;
}

}  // namespace yva::remoting
