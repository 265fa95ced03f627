#pragma once

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "host/serializer.h"
#include "host/services.h"
#include "yva/rtl/module.h"
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

namespace host {

// The two exports of the module.
struct Module {
    decltype(&yvaGetObjectFactory) getObjectFactory;
    decltype(&yvaCanUnloadModule) canUnload;
    std::span<const std::uint32_t> otherClasses = {};  // those that belong to no component

    // Makes an object of a class, and gets one of its interfaces.
    template <class Interface>
    result_t Create(yva::IServiceLocator& locator, std::uint32_t classId, yva::intrusive_ptr<Interface>& object) const {
        yva::intrusive_ptr<yva::IObjectFactory> factory;
        const result_t code = getObjectFactory(&locator, classId, factory.Receive());
        return yva::Failed(code) ? code : factory->CreateInstance(&locator, Interface::iid, object.Receive());
    }
};

// Finds the exports of a loaded library. Those that it lacks are null.
Module FindExports(void* library);

// What a host gets for the class ids of a component.
struct Component {
    std::string name;
    struct Registry {
        std::uint32_t classId;
        std::vector<const yva::TypeDescriptor*> types;
    };
    struct Factory {
        std::uint32_t classId;
        yva::intrusive_ptr<yva::remoting::IProxyStubFactory> factory;
        std::vector<std::uint32_t> iids;
    };
    std::vector<Registry> registries;
    std::vector<Factory> factories;
};

// Finds descriptors among those of all components.
class MetaInfoProvider final : public Service<yva::IMetaInfoProvider> {
public:
    void Add(const yva::TypeDescriptor* type) { types_.emplace(static_cast<std::uint32_t>(type->id), type); }

    result_t GetDescriptor(std::uint32_t serid, const yva::TypeDescriptor** descriptor) override;
    result_t Reserved1() override { return yva::result::NotImplemented; }
    result_t Reserved2() override { return yva::result::NotImplemented; }

private:
    std::unordered_map<std::uint32_t, const yva::TypeDescriptor*> types_;
};

// A small host. It has the services that the module asks for, and knows everything that the module offers.
class Host {
public:
    explicit Host(const Module& module);

    const Module& module() const { return module_; }
    const std::vector<Component>& components() const { return components_; }
    const yva::TypeDescriptor* FindType(std::uint32_t serid);
    // The factory for the proxies and stubs of an interface. Null if the module doesn't serve it.
    yva::remoting::IProxyStubFactory* FindFactory(std::uint32_t iid) const;

    // The services for a new proxy or stub.
    yva::remoting::CreationRecord services(bool nullsSupported);

    Allocator allocator;
    Tracer tracer;
    Locator locator;

private:
    void Add(const char* name, std::span<const std::uint32_t> classIds);

    struct ThirdService : yva::IObject {};

    Module module_;
    MetaInfoProvider provider_;
    Serializer serializer_{provider_, allocator};
    Service<ThirdService> thirdService_;
    std::vector<Component> components_;
    std::unordered_map<std::uint32_t, yva::remoting::IProxyStubFactory*> factories_;
};

}  // namespace host
