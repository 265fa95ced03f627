/*
 * Turns calls on a remote interface into requests and replies, and ends a proxy with its last
 * reference. SyncMethodProxy5 sets up a call from its table row, SendRequest marshals, serializes
 * and sends the arguments, and ReadReply takes the results out of the reply.
 * InternalQueryInterface sends its own small request over the same DoSendReceiveWithRopes. Init
 * must come before calls, because it supplies the connection, the marshaller and the handle that
 * the requests carry.
 */
#include "yva/util/rtl_impl/remote/proxy_base_impl.h"

#include "yva/util/rtl_impl/remote/priority.h"
#include "yva/util/rtl_impl/remote/stub_base_impl.h"
#include "yva/util/rtl_impl/remote/trace.h"

namespace yva::remoting {

using rope_v1::Node;

ProxyBase6::ProxyBase6() noexcept = default;

// The row's createProxy takes nothing but memory, so the proxy gets its supplies here. Until then
// connection_ is null, and calls return CallFailed.
void ProxyBase6::Init(const CreationRecord& record, std::uint64_t handle) {
    ArgumentsAbstractionSupplies::Init(record);
    connection_ = intrusive_ptr(record.connection);
    marshaller_ = intrusive_ptr(record.marshaller);
    handle_ = handle;
}

std::uint32_t ProxyBase6::ReleaseReference() {
    const std::uint32_t left = --references_;
    if (left != 0) return left;
    // If the marshaller throws, it may still know the proxy. So the proxy stays, as if the host had taken it over.
    if (marshaller_ && ResultOf([&] { return marshaller_->OfferFinalRelease(handle_, Destroy); }) != 0) return 1;
    const abi_v1_allocator memory(allocator.get());
    // The block begins one IObject before this base, because the interface lies in front of it.
    // The allocator is taken out first, since Destroy ends the member that holds it.
    IObject* proxy = reinterpret_cast<IObject*>(this) - 1;
    Destroy(proxy);
    memory.Free(proxy);
    return 0;
}

template <class... Parts>
void ProxyBase6::TraceCall(const RemoteCallHeader& header, const Parts&... parts) const {
    Trace(tracer.get(), ITracer::Calls, [&](TraceStream& line) {
        ((line << "YVA remoting, SyncMethodProxy5: ") << ... << parts) << CallNotation{header, header.index(), handle_};
    });
}

result_t ProxyBase6::SyncMethodProxy5(const ProxyStubTableRow& interface, std::uint16_t index,
                                      ArgumentSlot* slots) const noexcept try {
    const MethodRow& method = interface.methods[index];
    const RemoteCallHeader header{interface.iid, index, method.staticAttributes};
    const Signature& signature = *method.signature;
    // The storage lasts until this function returns, so the allocation can't move into a helper
    // that returns before the call is over.
    void* memory = __builtin_alloca(signature.storageSize);
    ArgumentsAbstraction6 call(*this, marshaller_.get(), signature, slots, memory);
    if (!connection_) return result::CallFailed;  // now that the call leaves no place as it was
    // The reply must outlive ReadReply: the bytes to deserialize may lie in this rope, without a
    // copy.
    rope_v1::Writer reply;
    if (const result_t code = SendRequest(header, call, reply); Failed(code)) return code;
    return ReadReply(header, call, reply.root());
} catch (...) {
    return CurrentExceptionToResultCode();
}

// The two halves of a call are inline, because they have only one caller: that saves a few nanoseconds.
inline result_t ProxyBase6::SendRequest(const RemoteCallHeader& header, ArgumentsAbstraction6& call,
                                        rope_v1::Writer& reply) const {
    if (const result_t code = call.Do<&ArgumentForm::send>(); Failed(code)) {
        TraceCall(header, "Cannot marshal input arguments. errCode = ", ResultNotation{code});
        return result::CallFailed;
    }
    SerializedArguments data(*this);
    if (const result_t code = data.Write(call.slots, call.signature.sentRequest); Failed(code)) {
        TraceCall(header, "Serialization of input arguments failed, errCode = ", ResultNotation{code});
        return result::CallFailed;
    }

    std::uint16_t methodId = header.methodId;
    CallPriority priority;
    // With attributes 3, Thread and Io are looked at, but not Page. If neither is lowered, Capture
    // returns 0, and the request goes without a priority.
    const std::uint16_t travelling = header.staticAttributes & CallPriority::AllParts;
    if (travelling != 0 && priority.Capture(travelling) != 0) {
        TraceCall(header, "priority will be set for call");
        methodId |= RemoteCallHeader::PriorityAttached;
    }
    // The order is the layout of the request. The leaves hold addresses, not copies, so data, the
    // flags, the priority and this array must stay in place until the send returns. Without null
    // flags, an empty node keeps the second place, and the priority is still the third.
    const Node parts[] = {
        Node::Leaf(data.bytes().data(), data.bytes().size()),
        NullsSupported() ? Node::Leaf(&call.nullFlags, sizeof(call.nullFlags)) : Node(),
        Node::Leaf(&priority, sizeof(priority)),
    };
    const Node request = Node::Composite(std::span(parts).first(methodId != header.methodId ? 3 : 2));
    if (const result_t code = DoSendReceiveWithRopes(methodId, request, reply); Failed(code)) {
        TraceCall(header, "SendReceive failed, errCode = ", ResultNotation{code});
        return AsCallFailure(code);
    }
    return result::Ok;
}

inline result_t ProxyBase6::ReadReply(const RemoteCallHeader& header, ArgumentsAbstraction6& call,
                                      const Node& reply) const {
    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(reply); Failed(code)) {
        TraceFailedCheck(tracer.get(), "reader.Assign(in, stream_ids::RequestData)", code,
                         "YVA remoting, SyncMethodProxy5: cannot process reply");
        return code;
    }
    // Even a method without output must send some bytes back. An empty vector from a plain
    // connection ends here too, because AppendMove adds no node for it.
    if (reader.total() == 0) {
        TraceCall(header, "Illegal reply size = ", 0u);
        return result::ReplyFailed;
    }
    if (const result_t code = ReadNullFlags(reader, call); Failed(code)) {
        TraceCall(header, "Cannot append a collection of null flags to the serialized arguments. errCode = ",
                  ResultNotation{code});
        return result::CallFailed;
    }
    std::span<const std::uint8_t> data;
    result_t code = reader.Rest(data);
    if (Succeeded(code)) {
        code = Deserialize(serializer.get(), call.slots, call.signature.sentReply, data, ISerializer::ReadArguments);
    }
    if (Failed(code)) {
        TraceCall(header, "Failed to deserialize output arguments, errCode = ", ResultNotation{code});
        return result::ReplyFailed;
    }
    // What Deserialize didn't use is still in data. With 20 bytes in total and 4 left, the trace
    // reports 16 as consumed, and the call fails before the forms receive anything.
    if (!data.empty()) {
        TraceCall(header, "Deserialization of output arguments consumed ", reader.total() - data.size(),
                  " bytes, while reply size is ", reader.total(), " bytes");
        return result::ReplyFailed;
    }
    code = call.Do<&ArgumentForm::receive>();
    if (Failed(code)) {
        TraceCall(header, "Failed to demarshal output arguments, errCode = ", ResultNotation{code});
        return result::ReplyFailed;
    }
    // Reached only when all steps have succeeded; the earlier returns leave the call incomplete.
    call.complete = true;
    return call.answer;
}

result_t ProxyBase6::SendReceive(std::uint16_t methodId, std::span<const std::uint8_t> request,
                                 vector_t<std::uint8_t>& reply) const {
    if (!connection_) return result::CallFailed;
    return connection_->SendReceive(handle_, methodId, request.size(), request.data(), &reply);
}

// Callers check connection_ first, as it is dereferenced at once. A connection that offers a rope
// channel gets the parts of the request without joining them.
result_t ProxyBase6::DoSendReceiveWithRopes(std::uint16_t methodId, const Node& request, rope_v1::Writer& reply) const {
    intrusive_ptr<IRopeChannel> channel;
    if (Succeeded(GetInterface(*connection_, channel)) && channel) {
        return channel->SendReceive(handle_, methodId, &request, &reply);
    }
    // Without such a channel, the parts are copied into one vector. The received vector is moved
    // into the writer, so callers read a rope in both cases.
    vector_t<std::uint8_t> sent;
    if (const result_t code = ReadStreamToVector(request, sent); Failed(code)) {
        TraceFailedCheck(tracer.get(), "ReadStreamToVector(out, remoting::stream_ids::RequestData, outData)", code,
                         "YVA remoting, DoSendReceiveWithRopes: cannot place data in out packet");
        return code;
    }
    vector_t<std::uint8_t> received;
    if (const result_t code = SendReceive(methodId, {sent.data(), sent.size()}, received); Failed(code)) return code;
    const result_t code = reply.AppendMove(std::move(received));
    if (Failed(code)) {
        TraceFailedCheck(tracer.get(), "in.AddNodeWithData(std::move(inData), remoting::stream_ids::RequestData)", code,
                         "YVA remoting, DoSendReceiveWithRopes: cannot unwrap reply");
    }
    return code;
}

result_t ProxyBase6::InternalQueryInterface(std::uint32_t iid, void** out) const noexcept try {
    if (!out) return result::InvalidArgument;
    *out = nullptr;
    if (IsLocalInterface(iid)) return result::NotSupported;
    if (!connection_ || !marshaller_) return result::CallFailed;

    const auto trace = [&](const auto&... parts) {
        Trace(tracer.get(), ITracer::Calls,
              [&](TraceStream& line) { ((line << "YVA remoting, InternalQueryInterface: ") << ... << parts); });
    };
    const QueryNotation query{handle_, iid};

    rope_v1::Writer reply;
    const Node request = Node::Leaf(&iid, sizeof(iid));
    if (const result_t code = DoSendReceiveWithRopes(RemoteCallHeader::QueryInterface, request, reply); Failed(code)) {
        trace("Cannot send a request to remote party, errCode = ", ResultNotation{code}, query);
        return AsCallFailure(code);
    }
    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(reply.root()); Failed(code)) {
        TraceFailedCheck(tracer.get(), "reader.Assign(in, stream_ids::RequestData)", code,
                         "YVA remoting, InternalQueryInterface: cannot process reply");
        return code;
    }
    // A longer reply passes, and its further bytes are ignored.
    if (reader.total() < sizeof(QueryInterfaceReply)) {
        trace("QueryInterface reply is too short: ", reader.total(), " of ", sizeof(QueryInterfaceReply),
              " expected bytes.", query);
        return result::ReplyFailed;
    }
    QueryInterfaceReply facet;
    reader.Read(&facet, sizeof(facet));
    if (Failed(facet.code)) {
        // NotFound is an ordinary answer to this question, so it isn't traced.
        if (facet.code != result::NotFound) {
            trace("QueryInterface failed on remote side, errCode = ", ResultNotation{facet.code}, query);
        }
        return facet.code;
    }
    const std::uint64_t handle = facet.handle;
    void* proxy = nullptr;
    // A zero handle or a missing proxy is NotFound only in the trace. The caller gets ReplyFailed,
    // and can tell this from a NotFound that the remote side sent.
    result_t code = handle == 0 ? result::NotFound : marshaller_->CreateProxy(handle, iid, &proxy);
    if (Succeeded(code) && !proxy) code = result::NotFound;
    if (Failed(code)) {
        trace("Cannot create a proxy for a queried interface, errCode = ", ResultNotation{code}, query,
              ", facet handle = ", handle);
        return result::ReplyFailed;
    }
    *out = proxy;
    return result::Ok;
} catch (...) {
    return CurrentExceptionToResultCode();
}

}  // namespace yva::remoting
