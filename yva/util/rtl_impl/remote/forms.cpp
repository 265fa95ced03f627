#include <cstring>

#include "yva/util/rtl_impl/remote/call.h"
#include "yva/util/rtl_impl/remote/trace.h"

// What each form of argument needs at each step of a call. call.h shows when these steps run.
namespace yva::remoting {
namespace {

void ReleaseObject(void* object) {
    if (object) static_cast<IObject*>(object)->Release();
}

result_t MarshalObject(ArgumentMarshalContext& call, std::uint32_t iid, void* object, std::uint64_t& handle) {
    handle = 0;
    if (!object) return result::Ok;
    const result_t code = call.marshaller ? call.marshaller->MarshalObject(iid, object, &handle) : result::CallFailed;
    if (Failed(code)) {
        Trace(call.supplies.tracer.get(), ITracer::Errors, [&](TraceStream& line) {
            line << "YVA_remoting: Unable to marshal an object @0x" << hex << reinterpret_cast<std::uintptr_t>(object)
                 << " with iid " << iid << " by value";
        });
    }
    return code;
}

result_t UnmarshalObject(ArgumentMarshalContext& call, std::uint32_t iid, std::uint64_t handle, void** object) {
    *object = nullptr;
    if (handle == 0) return result::Ok;
    void* made = nullptr;
    const result_t code = call.marshaller ? call.marshaller->UnmarshalObject(handle, iid, &made) : result::CallFailed;
    if (Succeeded(code)) {
        *object = made;
    } else {
        Trace(call.supplies.tracer.get(), ITracer::Errors, [&](TraceStream& line) {
            line << "YVA remoting: Unable to re-create an object with iid " << iid << " for handle "
                 << HandleNotation{handle} << " by value";
        });
    }
    return code;
}

result_t Refuse(ArgumentMarshalContext& call, result_t code, const char* text) {
    Trace(call.supplies.tracer.get(), ITracer::Errors, [&](TraceStream& line) { line << "YVA remoting: " << text; });
    return code;
}
result_t RefuseToPassNull(ArgumentMarshalContext& call) {
    return Refuse(call, result::NotSupported, "Passing a nullptr pointer is not supported on the given connection.");
}

result_t FindType(ArgumentMarshalContext& call, std::uint32_t serid, const TypeDescriptor** type) {
    IMetaInfoProvider* provider = call.supplies.provider.get();
    return provider ? provider->GetDescriptor(serid, type) : result::NotFound;
}

// Makes a record of the type that the caller asked for. The target will treat it as a `serid`: with a record of another
// type, a peer could choose what gets overwritten.
result_t CreateRecordBySerId(ArgumentMarshalContext& call, std::uint32_t requested, std::uint32_t serid,
                             any_struct_t& record) {
    const auto refuse = [&](result_t code, const char* text) {
        Trace(call.supplies.tracer.get(), ITracer::Errors,
              [&](TraceStream& line) { line << text << hex << requested; });
        return code;
    };
    if (requested == 0) return result::Ok;
    const TypeDescriptor* type = nullptr;
    const result_t found = FindType(call, requested, &type);
    if (Failed(found)) return refuse(found, "YVA remoting: no metainfo for serid ");
    if (!type) {
        return refuse(result::Unexpected,
                      "YVA remoting: metainfo provider failed to return a valid descriptor for serid ");
    }
    if (serid != 0 && !type->Is(serid)) return result::InvalidArgument;
    const result_t code =
        ResultOf([&] { record = any_struct_t::Create(*type, nullptr, call.supplies.allocator.get()); });
    if (Succeeded(code)) return code;
    return refuse(code, "YVA remoting: cannot create an instance of the structure with serid ");
}

// If a record only comes back, the request names the type of
// the caller's one. The target gets a new record of that type.
result_t AcceptAnyRecord(ArgumentMarshalContext& call, const RemoteArgument3& argument, ArgumentSlot& slot) {
    auto& record = *static_cast<any_struct_t*>(slot.value);
    if (argument.direction == Out) {
        const result_t code = CreateRecordBySerId(call, static_cast<std::uint32_t>(slot.word), argument.id, record);
        if (Failed(code)) return code;
    }
    if (call.IsNull(argument)) record.Reset();
    return result::Ok;
}

// Whether a record is of the type that the method names, or derives from it. The serializer may have made it.
bool IsOfType(ArgumentMarshalContext& call, const any_ref_t& reference, std::uint32_t serid) {
    if (reference.serid() == serid) return true;
    const TypeDescriptor* type = nullptr;
    return Succeeded(FindType(call, reference.serid(), &type)) && type && type->Is(serid);
}

}  // namespace

namespace forms {

using Call = ArgumentMarshalContext;
using Argument = RemoteArgument3;
using Slot = ArgumentSlot;

// A record by reference is never missing: not for the target, nor for the caller of a method that has succeeded. The
// reply has to be read into the caller's own record.
constexpr ArgumentForm record = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        call.callersVariable[argument.position] = slot.value;
        return result::Ok;
    };
    form.receive = [](Call& call, const Argument& argument, Slot& slot) {
        const void* wanted = call.callersVariable[argument.position];
        const bool isRead = argument.direction == In || !wanted || slot.value == wanted;
        return isRead || Failed(call.answer) ? result::Ok : result::InvalidResult;
    };
    // The serializer may have made a record of its own, with an owner that keeps it alive.
    form.finish = [](Call&, const Argument&, Slot& slot) { ReleaseObject(slot.owner); };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        const auto& reference = *static_cast<any_ref_t*>(slot.value);
        const bool isThere = !call.IsNull(argument) && reference.record;
        return isThere && IsOfType(call, reference, argument.id) ? result::Ok : result::InvalidArgument;
    };
    return form;
}();

constinit const ArgumentForm foreignRecord = [] {
    ArgumentForm form = record;
    form.prepare = [](Call& call, const Argument& argument, Slot& slot) {
        auto& [reference, record] = *static_cast<KeptForeignRecord*>(slot.value);
        const result_t code = CreateRecordBySerId(call, argument.id, argument.id, record);
        reference = {record.object(), argument.id, {}};
        return code;
    };
    return form;
}();

// Only the null flags can say that a record is missing. On a connection without them, one comes back even if nobody
// wants it, and is read into a record of the call's own.
constinit const ArgumentForm nullableRecord = [] {
    ArgumentForm form = record;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        const bool isNull = !slot.value;
        if (isNull && !call.supplies.NullsSupported()) {
            if (argument.direction != Out) return RefuseToPassNull(call);
            const auto& unseen = *static_cast<any_ref_t*>(call.Construct(argument));
            slot = {unseen.record, unseen.typeId, {0}};
        }
        if (isNull) call.MarkNull(argument);
        return record.send(call, argument, slot);
    };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        auto& reference = *static_cast<any_ref_t*>(slot.value);
        if (call.IsNull(argument)) reference = {};
        const bool isFit = reference.record ? IsOfType(call, reference, argument.id) : call.supplies.NullsSupported();
        return isFit ? result::Ok : result::InvalidArgument;
    };
    return form;
}();

// If the caller has no value there, a default travels in its place, and what comes back needs room.
constexpr ArgumentForm nullableValue = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (slot.value) return result::Ok;
        call.MarkNull(argument);
        if (argument.direction != Out && !call.supplies.NullsSupported()) return RefuseToPassNull(call);
        slot.value = call.Construct(argument);
        return result::Ok;
    };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        if (argument.direction != Out) slot.word = !call.IsNull(argument);
        return result::Ok;
    };
    form.answer = [](Call& call, const Argument&, Slot& slot) {
        if (slot.word != 0 || call.supplies.NullsSupported()) return result::Ok;
        return Refuse(call, result::NotSupported,
                      "Returning a nullptr pointer is not supported on the given connection.");
    };
    return form;
}();

// The target gets a holder for a record of any type even if the caller wants none.
constinit const ArgumentForm nullableAny = [] {
    ArgumentForm form;
    form.send = nullableValue.send;
    return form;
}();

constinit const ArgumentForm anyRecord = [] {
    ArgumentForm form;
    form.accept = AcceptAnyRecord;
    return form;
}();

// The target may change the record or clear the reference. It may not make it refer to another record, which nobody
// would own. The same rule holds for what the caller's serializer reads.
constinit const ArgumentForm anyReference = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (argument.direction == In) return result::Ok;
        call.callersVariable[argument.position] = slot.value;
        const auto& callers = *static_cast<any_ref_t*>(slot.value);
        auto& kept = *static_cast<KeptReference*>(call.Construct(argument));
        kept.reference = {callers.record, callers.serid(), {}};
        slot.value = &kept.reference;
        return result::Ok;
    };
    form.receive = [](Call& call, const Argument& argument, Slot& slot) {
        if (argument.direction == In) return result::Ok;
        const auto& reference = *static_cast<any_ref_t*>(slot.value);
        const auto& callers = *static_cast<any_ref_t*>(call.callersVariable[argument.position]);
        const bool isSame = reference.record == callers.record && reference.serid() == callers.serid();
        return isSame || !reference.record ? result::Ok : result::InvalidResult;
    };
    form.finish = [](Call& call, const Argument& argument, Slot& slot) {
        if (!call.complete || argument.direction == In) return;
        const auto& reference = *static_cast<any_ref_t*>(slot.value);
        if (!reference.record) *static_cast<any_ref_t*>(call.callersVariable[argument.position]) = {};
    };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        const result_t code = AcceptAnyRecord(call, argument, slot);
        auto& kept = *static_cast<KeptReference*>(slot.value);
        kept.reference = {kept.record.object(), kept.record.serid(), {}};
        return code;
    };
    form.answer = [](Call& call, const Argument& argument, Slot& slot) {
        if (argument.direction == In) return result::Ok;
        auto& [record, reference] = *static_cast<KeptReference*>(slot.value);
        if (!reference.record) {
            record.Reset();
            return result::Ok;
        }
        if (reference.record == record.object() && reference.serid() == record.serid()) return result::Ok;
        return Refuse(call, result::InvalidResult,
                      "An in-out parameter of the pointer type must not be modified to point to another object.");
    };
    return form;
}();

// The caller names the type of the record, and treats what comes
// back as one of that type. So it gets there only after a check.
constinit const ArgumentForm ownedRecord = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (!slot.value) return result::InvalidArgument;
        call.callersVariable[argument.position] = slot.value;
        slot.value = call.Construct(argument);
        return result::Ok;
    };
    form.receive = [](Call&, const Argument& argument, Slot& slot) {
        const auto& record = *static_cast<any_struct_t*>(slot.value);
        const std::uint32_t wanted = slot.word ? static_cast<std::uint32_t>(slot.word) : argument.id;
        // A record without a descriptor is exactly of the type that the method names.
        const bool fits = record.descriptor() ? record.descriptor()->Is(wanted) : wanted == argument.id;
        return fits || !record.object() ? result::Ok : result::InvalidResult;
    };
    form.finish = [](Call& call, const Argument& argument, Slot& slot) {
        if (!call.complete) return;
        *static_cast<any_struct_t*>(call.callersVariable[argument.position]) =
            std::move(*static_cast<any_struct_t*>(slot.value));
    };
    form.accept = AcceptAnyRecord;
    form.answer = [](Call& call, const Argument& argument, Slot& slot) {
        auto& record = *static_cast<any_struct_t*>(slot.value);
        const TypeDescriptor* type = nullptr;
        if (record.object() && !record.descriptor() && Succeeded(FindType(call, argument.id, &type)))
            record.Describe(type);
        return result::Ok;
    };
    return form;
}();

constinit const ArgumentForm inObject = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (!slot.value) call.MarkNull(argument);
        return MarshalObject(call, argument.id, slot.value, slot.handle);
    };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        auto& held = *static_cast<intrusive_ptr<IObject>*>(slot.value);
        slot.value = nullptr;
        const result_t code = UnmarshalObject(call, argument.id, slot.handle, held.Receive());
        if (call.IsNull(argument)) held = nullptr;
        slot.value = held.get();
        return code;
    };
    return form;
}();

// The caller gets objects only if the method has succeeded and all of them are there, and null otherwise. So a failed
// call leaves nothing to release.
constinit const ArgumentForm outObject = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (!slot.value) call.MarkNull(argument);
        slot.handle = 0;
        return result::Ok;
    };
    form.receive = [](Call& call, const Argument& argument, Slot& slot) {
        void* object = nullptr;
        const result_t code = UnmarshalObject(call, argument.id, slot.handle, &object);
        slot.word = reinterpret_cast<std::uint64_t>(object);
        return code;
    };
    form.finish = [](Call& call, const Argument&, Slot& slot) {
        auto* object = reinterpret_cast<void*>(slot.word);
        if (!slot.value || !call.complete || Failed(call.answer)) ReleaseObject(std::exchange(object, nullptr));
        if (slot.value) std::memcpy(slot.value, &object, sizeof(object));
    };
    form.accept = [](Call& call, const Argument& argument, Slot& slot) {
        if (call.IsNull(argument)) slot.value = nullptr;
        return result::Ok;
    };
    form.answer = [](Call& call, const Argument& argument, Slot& slot) {
        if (!slot.value) return result::Ok;
        return MarshalObject(call, argument.id, static_cast<intrusive_ptr<IObject>*>(slot.value)->get(), slot.handle);
    };
    return form;
}();

// An empty range stands for a null pointer: even an empty text has its terminating zero.
constinit const ArgumentForm text = [] {
    ArgumentForm form;
    form.send = [](Call& call, const Argument& argument, Slot& slot) {
        if (!slot.value) call.MarkNull(argument);
        return result::Ok;
    };
    form.accept = [](Call&, const Argument& argument, Slot& slot) {
        const auto& bytes = *static_cast<const range_t<const std::uint8_t>*>(slot.value);
        static constexpr std::uint8_t zero[sizeof(char16_t)] = {};
        const bool isText = bytes.begin == bytes.end || std::memcmp(bytes.end - argument.id, zero, argument.id) == 0;
        return isText ? result::Ok : result::InvalidArgument;
    };
    return form;
}();

}  // namespace forms
}  // namespace yva::remoting
