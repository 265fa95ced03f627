/*
 * Passes calls and objects between two endpoints by way of handles. MarshalObject enters an object
 * in exports_ and counts each sending of its handle; FindProxy on the other side turns the handle
 * into a proxy in imports_ and counts each receipt. When the proxy ends, OfferFinalRelease gives
 * back all its receipts, and Forget drops the export once none are outstanding. Calls travel the
 * same way: SendReceive looks up the stub in the peer and invokes it on the caller's thread. Each
 * endpoint guards its tables with its own mutex, and turns to its peer only while it doesn't hold
 * that.
 */
#include "host/connection.h"

#include <cstdio>
#include <stdexcept>
#include <utility>

#include "yva/rtl/exception.h"

namespace host {

using namespace yva::remoting;
using yva::result::InterfaceNotSupported;
using yva::result::NotFound;
using yva::result::Ok;

namespace {

// One per thread, since a stub runs on its caller's thread and calls on several threads can
// impersonate at once.
thread_local std::string identity;

}  // namespace

// The reference is to the thread's own string, which Begin and End change. Copy it to keep a
// value.
const std::string& CurrentIdentity() {
    return identity;
}

// What a stub can ask about a call: who made it, and where its objects come from.
class Endpoint::CallContext final : public IImpersonation {
public:
    explicit CallContext(Endpoint& endpoint) : endpoint_(endpoint) {}

    // Reference counts have no effect, because the context lives on the stack of SendReceive. A
    // stub mustn't keep it beyond the call.
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        *out = iid == IObjectMarshaller::iid                         ? static_cast<IObjectMarshaller*>(&endpoint_)
               : iid == IObjectHandles::iid                          ? static_cast<IObjectHandles*>(&endpoint_)
               : iid == IImpersonation::iid || iid == queryContextId ? static_cast<void*>(this)
                                                                     : nullptr;
        return *out ? Ok : InterfaceNotSupported;
    }
    // In a call from the client to the server, endpoint_ is the server, whose caller_ is the
    // client's identity. There is room for one previous identity, so each Begin needs its End, on
    // the same thread, before the next Begin.
    result_t Begin() override {
        previous_ = std::exchange(identity, endpoint_.caller_);
        return Ok;
    }
    result_t End() override {
        identity = std::move(previous_);
        return Ok;
    }

private:
    Endpoint& endpoint_;
    std::string previous_;
};

Endpoint::Endpoint(Host& host, const ConnectionOptions& options, std::string caller)
    : host_(host), options_(options), caller_(std::move(caller)) {}

Endpoint::~Endpoint() {
    Disconnect();
}

std::size_t Endpoint::exports() const {
    const std::lock_guard lock(mutex_);
    return exports_.size();
}

std::size_t Endpoint::proxies() const {
    const std::lock_guard lock(mutex_);
    return imports_.size();
}

// Empties the tables under the lock but releases the objects after it: a stub may let go of
// proxies that end up in OfferFinalRelease here, and the mutex isn't recursive. Handles aren't
// reused afterwards, so late calls find nothing. A second call has nothing left to do.
void Endpoint::Disconnect() {
    std::unordered_map<std::uint64_t, Export> gone;
    {
        const std::lock_guard lock(mutex_);
        gone.swap(exports_);
        handles_.clear();
    }
    for (const auto& [handle, entry] : gone) {
        if (entry.stub) entry.stub->ReleaseHeldObjects();
    }
}

// Returns a copy, whose references keep the object and its stub alive during a call even if
// another thread removes the export. An unknown handle gives an entry without object and stubs.
Endpoint::Export Endpoint::Find(std::uint64_t handle) const {
    const std::lock_guard lock(mutex_);
    const auto found = exports_.find(handle);
    return found == exports_.end() ? Export{} : found->second;
}

result_t Endpoint::SendReceive(std::uint64_t handle, std::uint16_t methodId, std::uint64_t size,
                               const std::uint8_t* data, yva::vector_t<std::uint8_t>* reply) {
    const Export entry = peer_->Find(handle);
    if (!entry.stub) return NotFound;
    // The context belongs to the peer, since handles among the arguments have to be resolved on
    // the side where the stub runs.
    CallContext context(*peer_);
    return entry.stub->Invoke(methodId, data, static_cast<std::uint32_t>(size), reply, &context);
}

result_t Endpoint::SendReceive(std::uint64_t handle, std::uint32_t methodId, const yva::rope_v1::Node* request,
                               yva::rope_v1::Writer* reply) {
    const Export entry = peer_->Find(handle);
    if (!entry.ropeStub) return NotFound;
    CallContext context(*peer_);
    const result_t code = entry.ropeStub->Dispatch(static_cast<std::uint16_t>(methodId), request, reply, &context);
    // Runs after the dispatch and also sees requests that failed there, but not those without a
    // stub.
    if (observer_) observer_(methodId, *request, reply->root());
    return code;
}

result_t Endpoint::ReleaseHandle(std::uint64_t handle, std::uint32_t count) {
    peer_->Forget(handle, count);
    return Ok;
}

result_t Endpoint::CreateStubHandle(std::uint32_t iid, void* object, std::uint64_t* handle) {
    return MarshalObject(iid, object, handle);
}

// The lock covers both lookup and creation, so two threads can't give one object two handles for
// the same interface. Every success adds 1 to sent, which the receiver has to give back.
result_t Endpoint::MarshalObject(std::uint32_t iid, void* object, std::uint64_t* handle) {
    return yva::ResultOf([&] {
        const std::lock_guard lock(mutex_);
        const auto known = handles_.find({object, iid});
        *handle = known == handles_.end() ? AddExport(iid, static_cast<yva::IObject*>(object)) : known->second;
        ++exports_.at(*handle).sent;
    });
}

// The caller holds the mutex. The entry's reference keeps the object alive, so its address stays
// valid as a key in handles_. Handles start at 1.
std::uint64_t Endpoint::AddExport(std::uint32_t iid, yva::IObject* object) {
    Export entry{.iid = iid, .object = yva::intrusive_ptr(object), .stub = nullptr, .ropeStub = nullptr};
    if (IProxyStubFactory* factory = host_.FindFactory(iid)) {
        const CreationRecord record = host_.services(options_.nulls);
        const CreationContext context{&record, CreationContext::Kind};
        const result_t code = factory->CreateStub(iid, &context, object, entry.stub.Receive());
        if (yva::Failed(code)) throw yva::ResultCodeException("host/connection", __LINE__, code);
        // The result isn't checked, as a stub may do without ropes.
        entry.stub->QueryInterface(IObjectStub3::iid, entry.ropeStub.Receive());
    }
    const auto added = exports_.emplace(++lastHandle_, std::move(entry)).first;
    try {
        handles_.emplace(std::pair(object, iid), lastHandle_);
    } catch (...) {
        // Both tables have to agree: an export that handles_ doesn't know would never be found
        // again for its object.
        exports_.erase(added);
        throw;
    }
    return lastHandle_;
}

result_t Endpoint::UnmarshalObject(std::uint64_t handle, std::uint32_t iid, void** object) {
    const result_t code = FindProxy(handle, iid, object);
    if (yva::Failed(code)) peer_->Forget(handle, 1);  // nobody else gives it back
    return code;
}

result_t Endpoint::FindProxy(std::uint64_t handle, std::uint32_t iid, void** object) {
    *object = nullptr;
    const Export entry = peer_->Find(handle);
    if (!entry.object || entry.iid != iid) return NotFound;
    if (!entry.stub) {
        // There is no proxy for this interface, so both sides share the object itself.
        entry.object->AddRef();
        *object = entry.object.get();
        // No import will report this handle later, so its one sending is given back now.
        peer_->Forget(handle, 1);
        return Ok;
    }
    return yva::ResultOf([&] {
        const std::lock_guard lock(mutex_);
        const auto [known, isNew] = imports_.try_emplace(handle);
        Import& import = known->second;
        if (isNew) {
            CreationRecord record = host_.services(options_.nulls);
            record.connection = this;
            record.marshaller = this;
            const CreationContext context{&record, CreationContext::Kind};
            // The peer has a stub, so its host has a factory for the interface. This relies on
            // both ends sharing one host, as they do in a Connection.
            const result_t code = host_.FindFactory(iid)->CreateProxy(iid, &context, handle, object);
            if (yva::Failed(code)) {
                // Otherwise the next call would take the entry for a known one and use its null
                // proxy.
                imports_.erase(known);
                throw yva::ResultCodeException("host/connection", __LINE__, code);
            }
            import.proxy = static_cast<yva::IObject*>(*object);
        } else {
            import.revived += import.proxy->AddRef() == 1;
            *object = import.proxy;
        }
        ++import.received;
    });
}

result_t Endpoint::OfferFinalRelease(std::uint64_t handle, DestroyProxy) {
    std::uint64_t received = 0;
    {
        const std::lock_guard lock(mutex_);
        const auto found = imports_.find(handle);
        if (found == imports_.end()) return Ok;
        // If a proxy's count falls to 0 and FindProxy gets the lock first, its AddRef returns 1
        // and revived becomes 1. The offer is then refused once, and the import stays for the new
        // holder.
        if (found->second.revived != 0) {
            --found->second.revived;
            return yva::result::False;
        }
        received = found->second.received;
        imports_.erase(found);
    }
    // Gives back only what has arrived. With 3 sent and 2 received, 1 remains, and the export
    // survives for the handle that is still on its way.
    peer_->Forget(handle, received);
    return Ok;
}

// The count must not exceed what was sent: the subtraction is unsigned and would wrap around
// instead of reaching 0.
void Endpoint::Forget(std::uint64_t handle, std::uint64_t count) {
    Export gone{};
    {
        const std::lock_guard lock(mutex_);
        const auto found = exports_.find(handle);
        if (found == exports_.end() || (found->second.sent -= count) != 0) return;
        gone = std::move(found->second);
        // The key comes from the moved entry, because the one in the table has given up its
        // object.
        handles_.erase({gone.object.get(), gone.iid});
        exports_.erase(found);
    }
    // Outside the lock for the same reason as in Disconnect.
    if (gone.stub) gone.stub->ReleaseHeldObjects();
}

// Without a factory, both sides would share the object itself, and no call would go through the module.
void Connection::RequireFactory(std::uint32_t iid) const {
    if (host_.FindFactory(iid)) return;
    // The message takes 53 bytes: 44 characters, 8 digits and the terminator.
    char text[80];
    std::snprintf(text, sizeof(text), "no factory of the module serves interface 0x%08x", iid);
    throw std::runtime_error(text);
}

}  // namespace host
