/*
 * Loads what a module has to offer and makes it searchable. The constructor offers the host's
 * services through the locator, then Add creates an object for every class id and files it as a
 * registry of types or a factory of proxies and stubs. Later lookups use the provider for types
 * and factories_ for interfaces, while components_ keeps the grouping and the references.
 */
#include "host/host.h"

#include <dlfcn.h>

#include "components/components.h"

namespace host {

using yva::vector_t;

// A missing symbol gives a null pointer, so test before calling. The pointers are valid only while
// the library stays loaded.
Module FindExports(void* library) {
    return {reinterpret_cast<decltype(Module::getObjectFactory)>(dlsym(library, "yvaGetObjectFactory")),
            reinterpret_cast<decltype(Module::canUnload)>(dlsym(library, "yvaCanUnloadModule"))};
}

// Leaves the descriptor untouched if the id is unknown, so callers set it to null beforehand.
result_t MetaInfoProvider::GetDescriptor(std::uint32_t serid, const yva::TypeDescriptor** descriptor) {
    const auto found = types_.find(serid);
    if (found == types_.end()) return yva::result::NotFound;
    *descriptor = found->second;
    return yva::result::Ok;
}

Host::Host(const Module& module) : module_(module) {
    // The services come before the components, because Create passes the locator to the module,
    // whose classes may ask for them at once.
    locator.Offer(yva::IAllocator::iid, &allocator);
    locator.Offer(yva::ITracer::iid, &tracer);
    locator.Offer(yva::remoting::ISerializer::iid, &serializer_);
    locator.Offer(yva::remoting::thirdServiceId, &thirdService_);
    locator.Offer(yva::IMetaInfoProvider::iid, &provider_);

    for (const auto& known : components::known) Add(known.name, known.classIds);
    if (!module.otherClasses.empty()) Add("others", module.otherClasses);
}

void Host::Add(const char* name, std::span<const std::uint32_t> classIds) {
    Component component{.name = name, .registries = {}, .factories = {}};
    for (const std::uint32_t classId : classIds) {
        // The interfaces of an object show whether the class id is that of a registry or of a factory.
        yva::intrusive_ptr<yva::IStructMetaInfoRegistry> registry;
        yva::intrusive_ptr<yva::remoting::IPSFactoryRegistry2> interfaces;
        vector_t<std::uint32_t> ids;
        // A class id that is neither a registry nor a factory is skipped without an error.
        if (yva::Succeeded(module_.Create(locator, classId, registry))) {
            registry->EnumerateSerIds(&ids);
            component.registries.push_back({classId, {}});
            for (const std::uint32_t serid : ids) {
                const yva::TypeDescriptor* type = nullptr;
                registry->GetDescriptor(serid, &type);
                component.registries.back().types.push_back(type);
                provider_.Add(type);
            }
        } else if (yva::Succeeded(module_.Create(locator, classId, interfaces))) {
            Component::Factory factory{classId, {}, {}};
            interfaces->QueryInterface(yva::remoting::IProxyStubFactory::iid, factory.factory.Receive());
            interfaces->EnumerateInterfaces(&ids);
            factory.iids.assign(ids.begin(), ids.end());
            // The map gets a bare pointer. The component holds the reference, and moving it
            // doesn't move the factory object.
            for (const std::uint32_t iid : ids) factories_.emplace(iid, factory.factory.get());
            component.factories.push_back(std::move(factory));
        }
    }
    components_.push_back(std::move(component));
}

const yva::TypeDescriptor* Host::FindType(std::uint32_t serid) {
    const yva::TypeDescriptor* type = nullptr;
    provider_.GetDescriptor(serid, &type);
    return type;
}

// Adds no reference. Null isn't a failure for AddExport, which then shares the object without a
// stub.
yva::remoting::IProxyStubFactory* Host::FindFactory(std::uint32_t iid) const {
    const auto found = factories_.find(iid);
    return found == factories_.end() ? nullptr : found->second;
}

// The record points to members of the host and mustn't outlive it. Connection and marshaller
// aren't set here; FindProxy adds them for proxies.
yva::remoting::CreationRecord Host::services(bool nullsSupported) {
    return {.locator = &locator,
            .allocator = &allocator,
            .tracer = &tracer,
            .serializer = &serializer_,
            .thirdService = &thirdService_,
            .provider = &provider_,
            .attributes = nullsSupported ? yva::remoting::CreationRecord::NullsSupported : 0};
}

}  // namespace host
