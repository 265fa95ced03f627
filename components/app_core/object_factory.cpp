/*
 * Carries Method0 as a block of four 32-bit numbers, 16 bytes in all, and its answer as an
 * ObjectReply. The proxy packs the numbers and sends them; the stub unpacks them, calls the target
 * and answers with a handle, from which the proxy makes an object of the interface named by the
 * third number. Both sides rely on the same order and size.
 */
#include <cstring>

#include "components/app_core/handmade_calls.h"
#include "components/app_core/settings.h"

// The first method of IAppCore_6e7dd29e makes an object of the interface
// that the caller names. Its request is the four numbers that it takes.
namespace app_core {
namespace {

using namespace yva;
using namespace yva::remoting;

class Proxy final : public ProxyObject3<IAppCore_6e7dd29e> {
    result_t Method0(std::uint32_t a0, std::uint32_t a1, std::uint32_t iid, std::uint32_t a3, IObject** object) override
        try {
        const std::uint32_t numbers[] = {a0, a1, iid, a3};
        vector_t<std::uint8_t> reply;
        const result_t code =
            SendReceive(handmadeMethodId, {reinterpret_cast<const std::uint8_t*>(numbers), sizeof(numbers)}, reply);
        if (Failed(code)) return AsCallFailure(code);
        ObjectReply answer;
        if (reply.size() != sizeof(answer)) return result::ReplyFailed;
        std::memcpy(&answer, reply.data(), sizeof(answer));
        // The target's own failure reaches the caller unchanged, while a handle that can't be
        // turned into an object becomes ReplyFailed.
        if (Failed(answer.code)) return answer.code;
        void** place = reinterpret_cast<void**>(object);
        return Failed(ReceiveObject(*connection(), answer.handle, iid, place)) ? result::ReplyFailed : result::Ok;
    } catch (...) {
        return CurrentExceptionToResultCode();
    }
    result_t Method1() override { return Call(1); }
};

class Stub final : public HandmadeStub {
public:
    using HandmadeStub::HandmadeStub;

private:
    result_t Serve(std::span<const std::uint8_t> request, ObjectReply& answer, IObject& context) override {
        std::uint32_t numbers[4];
        if (request.size() != sizeof(numbers)) return result::ReplyFailed;
        // Copied instead of cast, because the bytes of a request needn't be aligned for numbers.
        std::memcpy(numbers, request.data(), sizeof(numbers));
        // This check and the search for the handles come before the call, so the target makes no
        // object that couldn't be sent back.
        if (IsLocalInterface(numbers[2])) return result::NotSupported;
        intrusive_ptr<IObjectHandles> handles;
        if (const result_t code = GetInterface(context, handles); Failed(code)) return code;
        if (!handles) return result::InterfaceNotSupported;
        intrusive_ptr<IObject> object;
        const result_t code = static_cast<IAppCore_6e7dd29e*>(target())->Method0(numbers[0], numbers[1], numbers[2],
                                                                                 numbers[3], object.Receive());
        return SetAnswer(answer, code, *handles, numbers[2], object.get());
    }
};

// The first entry keeps the place of Method0, which has its own way. Without it, Method1 wouldn't
// have the index 1 that the proxy calls.
constexpr auto methods = MethodTable(uncarriedMethod, Method<&IAppCore_6e7dd29e::Method1>());

}  // namespace

constinit const ProxyStubTableRow IAppCore_6e7dd29e::remoting =
    MakeProxyStubRow<IAppCore_6e7dd29e, Proxy, Stub>(methods);

}  // namespace app_core
