#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>

#include "host/connection_base.h"
#include "host/host.h"

namespace host {

struct ConnectionOptions {
    bool ropes = true;              // carries ropes as they are, instead of flat requests
    bool nulls = true;              // supports null pointers as arguments
    std::string client = "client";  // the identity under which its calls can run
};

// The identity that the current thread has taken on. Empty, except in impersonated calls.
const std::string& CurrentIdentity();

// One end of a connection between two parties. Both live in this process, and everything between them goes through the
// module's proxies and stubs. Only an object whose interface has no factory is handed over as it is. An object has the
// same handle, and a handle the same proxy, as long as the other side holds that proxy.
class Endpoint final : public ConnectionBase {
public:
    Endpoint(Host& host, const ConnectionOptions& options, std::string caller);
    ~Endpoint();

    void ConnectTo(Endpoint& peer) { peer_ = &peer; }

    // Calls the observer for every request that is sent from here as a rope, with its reply.
    using Observer =
        std::function<void(std::uint32_t methodId, const yva::rope_v1::Node& request, const yva::rope_v1::Node& reply)>;
    void Watch(Observer observer) { observer_ = std::move(observer); }

    // The number of objects that the other side holds, and of proxies that this side holds.
    std::size_t exports() const;
    std::size_t proxies() const;
    // Releases everything that the other side holds here, as if that had died.
    void Disconnect();

    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    bool CarriesRopes() const override { return options_.ropes; }

    result_t SendReceive(std::uint64_t handle, std::uint16_t methodId, std::uint64_t size, const std::uint8_t* data,
                         yva::vector_t<std::uint8_t>* reply) override;
    result_t SendReceive(std::uint64_t handle, std::uint32_t methodId, const yva::rope_v1::Node* request,
                         yva::rope_v1::Writer* reply) override;
    result_t ReleaseHandle(std::uint64_t handle, std::uint32_t count) override;

    result_t CreateStubHandle(std::uint32_t iid, void* object, std::uint64_t* handle) override;
    result_t MarshalObject(std::uint32_t iid, void* object, std::uint64_t* handle) override;
    result_t CreateProxy(std::uint64_t handle, std::uint32_t iid, void** proxy) override {
        return UnmarshalObject(handle, iid, proxy);
    }
    result_t UnmarshalObject(std::uint64_t handle, std::uint32_t iid, void** object) override;
    result_t OfferFinalRelease(std::uint64_t handle, DestroyProxy destroy) override;

    result_t CreateHandle(std::uint32_t iid, yva::IObject* object, std::uint64_t* handle) override {
        return MarshalObject(iid, object, handle);
    }
    // If this fails, the caller gives back the handle.
    result_t CreateProxy(std::uint64_t handle, IConnection*, std::uint32_t iid, void** proxy) override {
        return FindProxy(handle, iid, proxy);
    }

private:
    struct Export {
        std::uint32_t iid;
        yva::intrusive_ptr<yva::IObject> object;
        yva::intrusive_ptr<yva::remoting::IObjectStub2> stub;  // none: the interface is served elsewhere
        yva::intrusive_ptr<yva::remoting::IObjectStub3> ropeStub;
        std::uint64_t sent = 0;  // how often its handle went out
    };
    struct Import {
        yva::IObject* proxy = nullptr;  // without a reference: the proxy says when it ends
        std::uint64_t received = 0;
        std::uint32_t revived = 0;  // how often it was handed out again after its last reference was gone
    };
    class CallContext;

    std::uint64_t AddExport(std::uint32_t iid, yva::IObject* object);
    result_t FindProxy(std::uint64_t handle, std::uint32_t iid, void** object);
    Export Find(std::uint64_t handle) const;
    void Forget(std::uint64_t handle, std::uint64_t count);

    Host& host_;
    const ConnectionOptions options_;
    const std::string caller_;
    Endpoint* peer_ = nullptr;
    Observer observer_;

    mutable std::mutex mutex_;
    std::uint64_t lastHandle_ = 0;
    std::unordered_map<std::uint64_t, Export> exports_;
    std::map<std::pair<void*, std::uint32_t>, std::uint64_t> handles_;  // by object and interface
    std::unordered_map<std::uint64_t, Import> imports_;
};

// Two ends, connected.
class Connection {
public:
    explicit Connection(Host& host, const ConnectionOptions& options = {})
        : client(host, options, {}), server(host, options, options.client), host_(host) {
        client.ConnectTo(server);
        server.ConnectTo(client);
    }
    // Each side may hold objects of the other, so both have to be there while they release them.
    ~Connection() {
        server.Disconnect();
        client.Disconnect();
    }

    // Makes a proxy on the client's side for an object on the server's side. Null if the server disconnects meanwhile.
    // Throws std::runtime_error if the module doesn't serve the interface.
    template <class Interface>
    yva::intrusive_ptr<Interface> Connect(Interface* object) {
        RequireFactory(Interface::iid);
        std::uint64_t handle = 0;
        yva::intrusive_ptr<Interface> proxy;
        server.MarshalObject(Interface::iid, object, &handle);
        client.UnmarshalObject(handle, Interface::iid, proxy.Receive());
        return proxy;
    }

    Endpoint client;
    Endpoint server;

private:
    void RequireFactory(std::uint32_t iid) const;

    Host& host_;
};

}  // namespace host
