#include "yva/util/rtl_impl/remote/stub_base_impl.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

#include "yva/util/rtl_impl/remote/priority.h"
#include "yva/util/rtl_impl/remote/trace.h"

namespace yva::remoting {

using rope_v1::Node;

StubObject3::StubObject3(const ProxyStubTableRow& interface, const CreationRecord& record, IObject* target)
    : interface_(interface), locator_(record.locator), target_(target) {
    Init(record);
}

std::uint32_t StubObject3::Release() {
    const std::uint32_t left = --references_;
    if (left == 0) {
        const abi_v1_allocator memory(allocator.get());
        void* block = this;
        this->~StubObject3();
        memory.Free(block);
    }
    return left;
}

result_t StubObject3::QueryInterface(std::uint32_t iid, void** out) {
    if (!out) return result::InvalidArgument;
    *out = iid == IObject::iid || iid == IObjectStub2::iid ? static_cast<IObjectStub2*>(this)
           : iid == IObjectStub3::iid                      ? static_cast<void*>(static_cast<IObjectStub3*>(this))
                                                           : nullptr;
    if (!*out) return result::InterfaceNotSupported;
    ++references_;
    return result::Ok;
}

result_t StubObject3::Invoke(std::uint16_t methodId, const std::uint8_t* data, std::uint32_t size,
                             vector_t<std::uint8_t>* reply, IObject* context) {
    // The second leaf is for the host's own use.
    static constexpr std::uint32_t hostStream = 999;
    const Node leaves[] = {Node::Leaf(data, size), Node::Leaf(data, size, hostStream)};
    const Node request = Node::Composite(leaves);
    rope_v1::Writer written;
    const result_t code = Dispatch(methodId, &request, &written, context);
    return Failed(code) ? code : ReadStreamToVector(written.root(), *reply);
}

result_t StubObject3::Dispatch(std::uint16_t methodId, const Node* request, rope_v1::Writer* reply, IObject* context) {
    RemoteCallHeader header{interface_.iid, methodId, 0};
    try {
        if (header.index() == RemoteCallHeader::QueryInterface) {
            return InvokeSpecialMethod4(header, *request, *reply, context);
        }
        if (header.index() >= interface_.methods.size()) return InvokeHandmade(header, *request, *reply, context);
        const MethodRow& method = interface_.methods[header.index()];
        if (!method.signature) return result::MethodNotFound;
        header.staticAttributes = method.staticAttributes;
        return InvokeAbstractedMethod6(header, method, *request, *reply, context);
    } catch (...) {
        return CurrentExceptionToResultCode();
    }
}

template <class... Parts>
void StubObject3::TraceCall(std::uint32_t level, const CallNotation& call, const Parts&... parts) const {
    Trace(tracer.get(), level,
          [&](TraceStream& line) { ((line << "YVA remoting, InvokeAbstractedMethod6: ") << ... << parts) << call; });
}

result_t StubObject3::InvokeAbstractedMethod6(const RemoteCallHeader& header, const MethodRow& method,
                                              const Node& request, rope_v1::Writer& reply, IObject* context) {
    intrusive_ptr<IObjectMarshaller> marshaller;
    if (context) GetInterface(*context, marshaller);
    if (!marshaller) return result::CallFailed;
    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(request); Failed(code)) {
        TraceFailedCheck(tracer.get(), "reader.Assign(in, stream_ids::RequestData)", code,
                         "YVA remoting, InvokeAbstractedMethod6: cannot process incoming packet");
        return code;
    }

    const Signature& signature = *method.signature;
    ArgumentSlot slots[1 + maximumArguments];
    void* memory = __builtin_alloca(signature.storageSize);
    CallAbstraction6 call(*this, marshaller.get(), signature, slots, memory);

    // Ends before the call does, so that the thread has its own priority again when the arguments are released.
    std::optional<ScopedCallPriority> priority;
    if ((header.methodId & RemoteCallHeader::PriorityAttached) != 0) {
        std::uint32_t word = 0;
        if (const result_t code = reader.ReadTrailingWord(word); Failed(code)) {
            TraceFailedCheck(tracer.get(), "priority.DeserializeFromRope(reader)", code,
                             "YVA remoting, InvokeAbstractedMethod6: cannot deserialize priority");
            return code;
        }
        TraceCall(ITracer::Calls, {header, header.methodId}, "priority flag detected in method.");
        priority.emplace(std::bit_cast<CallPriority>(word), header.staticAttributes);
    }

    if (const result_t code = ReadRequest(header, call, reader); Failed(code)) return code;
    try {
        call.answer = method.controller == Controller::None ? method.call(target(), slots + 1)
                                                            : CallWithController(method, slots + 1, context);
    } catch (...) {
        TraceCall(ITracer::Calls, {header}, "Invoked method has thrown an exception");
        return result::CallFailed;
    }
    return WriteReply(header, call, reply);
}

// What comes before and after the target's turn is inline,
// because it has only one caller: that saves a few nanoseconds.
inline result_t StubObject3::ReadRequest(const RemoteCallHeader& header, CallAbstraction6& call,
                                         SequentialRopeStreamReader& reader) const {
    result_t code = ReadNullFlags(reader, call);
    if (Failed(code)) {
        TraceCall(ITracer::Errors, {header},
                  "Failed to read the array of null argument flags, errCode = ", ResultNotation{code});
        return result::CallFailed;
    }
    std::span<const std::uint8_t> data;
    code = call.Do<&ArgumentForm::prepare>();
    if (Succeeded(code)) code = reader.Rest(data);
    if (Succeeded(code)) {
        code =
            Deserialize(serializer.get(), call.slots, call.signature.servedRequest, data, ISerializer::ReadArguments);
    }
    if (Failed(code)) {
        TraceCall(ITracer::Calls, {header}, "Failed to deserialize input arguments, errCode = ", ResultNotation{code});
        return result::CallFailed;
    }
    if (!data.empty()) {
        TraceCall(ITracer::Calls, {header, header.methodId}, "Deserialization of input arguments consumed ",
                  reader.total() - data.size(), " bytes, while data size is ", reader.total(), " bytes");
        return result::ReplyFailed;
    }
    code = call.Do<&ArgumentForm::accept>();
    if (Failed(code)) {
        TraceCall(ITracer::Calls, {header}, "Failed to demarshal input arguments, errCode = ", ResultNotation{code});
        return result::CallFailed;
    }
    return result::Ok;
}

// Whatever fails here is a failed reply: the target has run.
inline result_t StubObject3::WriteReply(const RemoteCallHeader& header, CallAbstraction6& call,
                                        rope_v1::Writer& reply) const try {
    const auto fail = [&](const char* text, result_t code) {
        TraceCall(ITracer::Calls, {header}, text, ", errCode = ", ResultNotation{code});
        return result::ReplyFailed;
    };
    result_t code = call.Do<&ArgumentForm::answer>();
    if (Failed(code)) return fail("Failed to marshal output arguments", code);
    SerializedArguments data(*this);
    code = data.Write(call.slots, call.signature.servedReply);
    if (Failed(code)) return fail("Failed to serialize output arguments", code);
    code = data.MoveTo(reply);
    if (Failed(code)) return fail("Failed to serialize output arguments", code);
    code = AppendNullFlags(reply, *this);
    if (Failed(code)) return fail("Failed to append a collection of null flags to the serialized out-arguments", code);
    return result::Ok;
} catch (...) {
    return result::ReplyFailed;
}

result_t StubObject3::InvokeHandmade(const RemoteCallHeader&, const Node&, rope_v1::Writer&, IObject*) {
    return result::MethodNotFound;
}

result_t StubObject3::CallWithController(const MethodRow& method, ArgumentSlot* arguments, IObject* context) {
    // The method runs without an impersonation only if the host
    // offers no identity: it says so, or succeeds and gives none.
    static constexpr result_t none[] = {result::InterfaceNotSupported, result::NotSupported, result::NotImplemented,
                                        result::NotFound};
    intrusive_ptr<IImpersonation> impersonation;
    const result_t offered = GetInterface(*context, impersonation);
    if (Failed(offered) && std::ranges::count(none, offered) == 0) return offered;
    if (!impersonation) return method.call(target(), arguments);
    if (const result_t code = impersonation->Begin(); Failed(code)) return code;
    struct End {
        const StubObject3& stub;
        const MethodRow& method;
        IImpersonation& impersonation;
        ~End() {
            const result_t code = ResultOf([&] { return impersonation.End(); });
            if (Succeeded(code)) return;
            const RemoteCallHeader header{stub.interface_.iid, method.position, method.staticAttributes};
            stub.TraceCall(ITracer::Errors, {header},
                           "Cannot end the impersonation of the caller, errCode = ", ResultNotation{code});
        }
    } const end{*this, method, *impersonation};
    return method.call(target(), arguments);
}

result_t StubObject3::InvokeSpecialMethod4(const RemoteCallHeader& header, const Node& request, rope_v1::Writer& reply,
                                           IObject* context) {
    const auto trace = [&](const auto&... parts) {
        Trace(tracer.get(), ITracer::Calls, [&](TraceStream& line) {
            ((line << "YVA remoting, InvokeSpecialMethod4: ") << ... << parts)
                << ". methodId = " << header.methodId << ", interface = " << header.iid;
        });
    };
    if (!context) return result::InvalidArgument;
    if (header.methodId != RemoteCallHeader::QueryInterface) {
        trace("Unknown method id");
        return result::MethodNotFound;
    }
    // Whatever happens, the reply says that the query failed until it has succeeded.
    std::uint8_t* answer = reply.Append(sizeof(QueryInterfaceReply));
    if (!answer) return result::OutOfMemory;
    const auto respond = [&](QueryInterfaceReply facet) { std::memcpy(answer, &facet, sizeof(facet)); };
    respond({result::CallFailed, 0});

    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(request); Failed(code)) return code;
    std::uint32_t iid = 0;
    if (reader.Read(&iid, sizeof(iid)) != sizeof(iid)) {
        trace("invalid size of request data = ", reader.total());
        return result::CallFailed;
    }
    intrusive_ptr<IObjectMarshaller> marshaller;
    if (const result_t code = GetInterface(*context, marshaller); Failed(code)) return code;
    if (!marshaller) return result::InterfaceNotSupported;
    intrusive_ptr<IObject> required;
    if (const result_t code = GetInterface(*context, required, queryContextId); Failed(code)) return code;

    intrusive_ptr<IObject> facet;
    result_t found = IsLocalInterface(iid) ? result::NotSupported : GetInterface(*target_, facet, iid);
    if (Succeeded(found) && !facet) found = result::InterfaceNotSupported;
    if (Failed(found)) {
        trace("QueryInterface(", iid, ") failed with errCode = ", ResultNotation{found});
        return found;
    }
    std::uint64_t handle = 0;
    const result_t code = marshaller->CreateStubHandle(iid, facet.get(), &handle);
    if (Failed(code)) {
        trace("Cannot create stub handle for the requested interface ", iid, ", errCode = ", ResultNotation{code});
        return code;
    }
    respond({code, handle});
    return result::Ok;
}

EventSubscriberStubController::~EventSubscriberStubController() {
    // What was subscribed after the last ReleaseHeldObjects, nobody else would undo.
    if (releases_ != 0) ReleaseHeldObjects();
    ReleaseTarget();  // while the subscribers are still there: it may call them as it ends
}

result_t EventSubscriberStubController::CallWithController(const MethodRow& method, ArgumentSlot* arguments,
                                                           IObject* context) {
    if (method.controller == Controller::Impersonate) {
        return StubObject3::CallWithController(method, arguments, context);
    }
    const bool subscribes = method.controller == Controller::Subscribe;
    auto* object = static_cast<IObject*>(arguments[0].value);
    if (!object) return method.call(target(), arguments);

    // The entry comes first: if there were no memory for it afterwards, nobody could undo the subscription.
    const auto address = reinterpret_cast<std::uintptr_t>(object);
    Subscribers entry;  // only this one, on its way to the others
    const result_t made = ResultOf([&] { entry[address].object = intrusive_ptr(object); });
    if (Failed(made)) return made;

    // An Unsubscribe takes its subscription before the target answers: meanwhile the client may subscribe again.
    bool isHeld = subscribes;
    Subscribers::node_type ended;  // lives on until the lock is gone: its end calls the subscriber
    std::unique_lock lock(mutex_);
    const std::uint64_t releases = releases_;
    if (const auto known = held_.find(address); !subscribes && known != held_.end()) {
        isHeld = true;
        if (--known->second.count == 0) ended = held_.extract(known);
    }
    lock.unlock();

    try {
        const result_t code = method.call(target(), arguments);
        if (subscribes && Succeeded(code)) Keep(entry, releases);
        return code;
    } catch (...) {
        if (isHeld) Keep(entry, releases);  // the target may know the subscriber all the same
        throw;
    }
}

// Notes one more subscription of a subscriber. If the client was let go since the call began, undoes it instead.
void EventSubscriberStubController::Keep(Subscribers& subscriber, std::uint64_t releases) {
    auto& [address, added] = *subscriber.begin();
    std::unique_lock lock(mutex_);
    // With another subscription of the same subscriber, that one could be undone instead.
    if (releases == releases_ || held_.contains(address)) {
        added.number = ++lastNumber_;
        held_.merge(subscriber);  // takes the entry only if there is none for this subscriber
        ++held_.find(address)->second.count;
        return;
    }
    lock.unlock();
    UnsubscribeAtTarget(added.object.get());
}

void EventSubscriberStubController::UnsubscribeAtTarget(IObject* subscriber) {
    const auto method = std::ranges::find(interface().methods, Controller::Unsubscribe, &MethodRow::controller);
    ArgumentSlot argument;
    argument.value = subscriber;
    ResultOf([&] { return method->call(target(), &argument); });
}

result_t EventSubscriberStubController::ReleaseHeldObjects() {
    Subscribers gone, ordered;
    {
        const std::lock_guard lock(mutex_);
        ++releases_;
        gone.swap(held_);
    }
    // Sorts them by their first subscription. Moving the nodes takes no memory, of which there may be none left.
    while (!gone.empty()) {
        auto entry = gone.extract(gone.begin());
        entry.key() = entry.mapped().number;
        ordered.insert(std::move(entry));
    }
    for (const auto& [number, subscriber] : ordered) {
        for (std::uint64_t i = 0; i < subscriber.count; ++i) UnsubscribeAtTarget(subscriber.object.get());
    }
    return result::Ok;
}

}  // namespace yva::remoting
