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
        intrusive_ptr<IObjectHandles> handles;
        code = connection.QueryInterface(IObjectHandles::iid, handles.Receive());
        if (Succeeded(code)) {
            code = handles ? handles->CreateProxy(handle, &connection, iid, &object) : result::InterfaceNotSupported;
        }
    }
    if (place && Succeeded(code)) {
        *place = object;
    } else {
        connection.ReleaseHandle(handle, 1);
    }
    return code;
}

result_t HandmadeStub::InvokeHandmade(const RemoteCallHeader& header, const rope_v1::Node& request,
                                      rope_v1::Writer& reply, IObject* context) {
    if (header.index() != handmadeMethodId) return result::MethodNotFound;
    if (!context) return result::InvalidArgument;
    SequentialRopeStreamReader reader;
    if (const result_t code = reader.Assign(request); Failed(code)) return code;
    if (const result_t code = reader.Join(); Failed(code)) return code;
    return Serve(reader.Rest(), reply, *context);
}

result_t HandmadeStub::Answer(rope_v1::Writer& reply, result_t code, IObjectHandles& handles, std::uint32_t iid,
                              IObject* object) {
    // The memory comes first: nothing takes a handle back.
    std::uint8_t* place = reply.Append(sizeof(ObjectReply));
    if (!place) return result::OutOfMemory;
    ObjectReply answer{code, 0, 0};
    const bool hasObject = Succeeded(code) && object;
    const result_t given = hasObject ? handles.CreateHandle(iid, object, &answer.handle) : result::Ok;
    std::memcpy(place, &answer, sizeof(answer));
    return given;
}

}  // namespace app_core
