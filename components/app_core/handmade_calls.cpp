/*
 * Handles calls that are answered with an ObjectReply, a result code and a handle. On the target's
 * side, InvokeHandmade reserves the reply, passes the request's bytes to Serve and copies the
 * answer into the reserved place; SetAnswer turns a returned object into the handle. On the
 * caller's side, ReceiveObject turns that handle into a proxy.
 */
#include "components/app_core/handmade_calls.h"

#include <cstring>

namespace app_core {

using namespace yva;
using namespace yva::remoting;

result_t ReceiveObject(IConnection& connection, std::uint64_t handle, std::uint32_t iid, void** place) {
    if (handle == 0) {
        if (place) *place = nullptr;
        return result::Ok;
    }
    void* object = nullptr;
    result_t code = result::Ok;
    if (place) {
        code = ResultOf([&] {
            intrusive_ptr<IObjectHandles> handles;
            result_t made = GetInterface(connection, handles);
            if (Succeeded(made) && handles) made = handles->CreateProxy(handle, &connection, iid, &object);
            // A success without an object counts as a failure, so a handle other than 0 can't
            // yield a null pointer with Ok.
            return Succeeded(made) && !object ? result::InterfaceNotSupported : made;
        });
    }
    if (place && Succeeded(code)) {
        *place = object;
    } else {
        // A handle that no proxy took over is given back, also when the caller has no place for
        // the object; code is still Ok then.
        connection.ReleaseHandle(handle, 1);
    }
    return code;
}

result_t HandmadeStub::InvokeHandmade(const RemoteCallHeader& header, const rope_v1::Node& request,
                                      rope_v1::Writer& reply, IObject* context) {
    if (header.index() != handmadeMethodId) return result::MethodNotFound;
    if (!context) return result::InvalidArgument;
    // Write a failure into the reply first: some hosts send the reply even if the call fails. This also makes sure that
    // there's memory for a handle, because nothing can take back one that wasn't sent.
    ObjectReply answer;
    std::uint8_t* place = reply.Append(sizeof(answer));
    if (!place) return result::OutOfMemory;
    std::memcpy(place, &answer, sizeof(answer));

    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(request); Failed(code)) return code;
    std::span<const std::uint8_t> data;
    if (const result_t code = reader.Rest(data); Failed(code)) return code;
    const result_t code = Serve(data, answer, *context);
    if (Succeeded(code)) std::memcpy(place, &answer, sizeof(answer));
    return code;
}

result_t HandmadeStub::SetAnswer(ObjectReply& answer, result_t code, IObjectHandles& handles, std::uint32_t iid,
                                 IObject* object) {
    answer.code = code;
    // A failure of the target travels in answer.code, and the result here is Ok, because the call
    // itself went well.
    return Succeeded(code) && object ? handles.CreateHandle(iid, object, &answer.handle) : result::Ok;
}

}  // namespace app_core
