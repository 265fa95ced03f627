/*
 * Carries Method0 as a serialized Request in which the saved state of the storage stands for the
 * storage itself. The proxy collects the arguments and sends them; the stub reads them, makes a
 * new storage from the state, calls the target and answers with its result code and a handle for
 * the update. Steps that fail throw, and the function at each end catches this, traces it and
 * returns one general code. A failure of the target isn't an exception and comes back to the
 * caller as it is.
 */
#include <cstring>

#include "components/app_core/handmade_calls.h"
#include "components/app_core/settings.h"
#include "components/app_core/update_storage.h"

// Calls to an update controller: the request is a record, and whatever goes wrong on the way is reported in the trace.
namespace app_core {
namespace {

using namespace yva;
using namespace yva::remoting;

// The file that the trace names for these failures. People search for it and its line numbers, so both are fixed. They
// aren't places in these sources.
constexpr char file[] = "component/app_core/source/update_controller/private_include/update_controller/proxy_stub";

// Turns a failed result into an exception that carries the fixed file name and the given number.
// The callers can then write a step and its check as one expression.
void Check(std::uint32_t line, result_t code) {
    if (Failed(code)) throw CheckResultFailedException(file, line, code);
}

// Gets a service that the call can't do without.
template <class Service>
intrusive_ptr<Service> RequireService(IServiceLocator* locator) {
    auto service = FindService<Service>(locator);
    if (!service) throw GetInterfaceException(Service::iid, "yva/rtl/objclient", result::InterfaceNotSupported);
    return service;
}

class Proxy final : public ProxyObject3<IUpdateController> {
    result_t Method0(const string8_t& category, range_t<const FileDescriptor> journal, IObject* storage,
                     IAppCore_ea688d48** update) override try {
        Request request;
        request.categoryName = category;
        request.journal.assign(journal.begin, journal.end);
        // Without a storage the state stays empty, which is how the stub recognizes that there was
        // none.
        if (storage) Check(85, RequireInterface<IStorageState>(*storage)->Save(&request.storageState));

        vector_t<std::uint8_t> reply;
        const vector_t<std::uint8_t> bytes = Serialize(request);
        Check(98, SendReceive(handmadeMethodId, {bytes.data(), bytes.size()}, reply));
        ObjectReply answer;
        if (reply.size() != sizeof(answer)) throw CheckFailedException(file, 100);
        std::memcpy(&answer, reply.data(), sizeof(answer));
        // Returned before the handle is looked at, and without a trace, because the call itself
        // went well.
        if (Failed(answer.code)) return answer.code;
        Check(113,
              ReceiveObject(*connection(), answer.handle, IAppCore_ea688d48::iid, reinterpret_cast<void**>(update)));
        return result::Ok;
    } catch (...) {
        TraceCurrentException({tracer.get(), "IUpdateController proxy: "});
        return result::CallFailed;
    }

    vector_t<std::uint8_t> Serialize(Request& request) const {
        const ISerializer::Target source{&request, &Request::typeDescriptor, nullptr};
        std::uint8_t* buffer = nullptr;
        std::uint32_t size = 0;
        // Used twice, first to measure and then to write. It captures buffer and size by
        // reference, so the second call sees the memory that was made after the first.
        const auto write = [&](std::uint32_t flags) {
            return serializer ? serializer->SerializeInto(&source, 0, &buffer, &size, flags) : result::NotSupported;
        };
        // Measuring has no buffer, so BufferTooSmall is the expected answer, and even Ok counts as
        // a failure. If size is then 120, the vector gets 120 bytes and the second call fills
        // them.
        if (write(ISerializer::MeasureOnly) != result::BufferTooSmall) throw CheckFailedException(file, 91);
        vector_t<std::uint8_t> bytes;
        bytes.resize(size);
        buffer = bytes.data();
        Check(95, write(0));
        return bytes;
    }
};

class Stub final : public HandmadeStub {
public:
    using HandmadeStub::HandmadeStub;

private:
    result_t Serve(std::span<const std::uint8_t> bytes, ObjectReply& answer, IObject& context) override try {
        // Found before the target is called, so that a context without handles fails before the
        // controller has done anything.
        const auto handles = RequireInterface<IObjectHandles>(context);
        Request request;
        Check(144,
              Deserialize(RequireService<ISerializer>(locator()).get(), &request, &Request::typeDescriptor, bytes));
        // The target gets a plain pointer to the storage. This variable keeps the storage alive
        // until the call is over.
        const intrusive_ptr<IObject> storage = RestoreStorage(request.storageState);
        intrusive_ptr<IAppCore_ea688d48> update;
        const result_t code = static_cast<IUpdateController*>(target())->Method0(
            request.categoryName, {request.journal.begin(), request.journal.end()}, storage.get(), update.Receive());
        // Fails only if no handle can be made for the update. The target's own code is stored in
        // the answer and doesn't throw here.
        Check(157, SetAnswer(answer, code, *handles, IAppCore_ea688d48::iid, update.get()));
        return result::Ok;
    } catch (...) {
        TraceCurrentException({tracer.get(), "IUpdateController stub: "});
        return result::ReplyFailed;
    }

    // An empty state means that the caller gave no storage.
    intrusive_ptr<IObject> RestoreStorage(const vector_t<std::uint8_t>& state) const {
        intrusive_ptr<IObject> storage;
        if (state.empty()) return storage;
        // The target itself is asked for the services, not the locator that the stub uses for the
        // serializer.
        const auto services = RequireInterface<IUpdateServices>(*target());
        const auto restorer = RequireService<IStorageRestorer>(services.get());
        const ByteRange data{state.begin(), state.end()};
        Check(150, storage.ReceiveFrom([&](void** out) { return restorer->Restore(&data, out); }));
        // Restore may report success and still give no object. Passing that on would look to the
        // target as if the caller had no storage.
        if (!storage) throw CheckFailedException(file, 150);
        return storage;
    }
};

// Method0 is the one method here and goes its own way, so the table holds just the entry that
// keeps its place.
constexpr auto methods = MethodTable(uncarriedMethod);

}  // namespace

constinit const ProxyStubTableRow IUpdateController::remoting =
    MakeProxyStubRow<IUpdateController, Proxy, Stub>(methods);

}  // namespace app_core
