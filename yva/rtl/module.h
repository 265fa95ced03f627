#pragma once

#include <atomic>
#include <span>

#include "yva/rtl/allocator.h"
#include "yva/rtl/exception.h"
#include "yva/rtl/object.h"
#include "yva/rtl/services.h"

// The objects that the module gives to a host. They count their references, and class factories make them. A host finds
// the factories by class id.
namespace yva {

// Keeps the module loaded as long as it exists.
class ObjectModuleAutoLock {
public:
    ObjectModuleAutoLock() { ++count; }
    ~ObjectModuleAutoLock() { --count; }
    ObjectModuleAutoLock(const ObjectModuleAutoLock&) = delete;
    ObjectModuleAutoLock& operator=(const ObjectModuleAutoLock&) = delete;

    static bool Held() { return count != 0; }

private:
    static inline constinit std::atomic<std::uint32_t> count = 0;
};

// The interfaces of an object. The first one is also its IObject.
template <class Primary, class... Others>
struct Facets : Primary, Others... {
    using PrimaryFacet = Primary;

    void* Find(std::uint32_t iid) {
        if (iid == IObject::iid) return static_cast<Primary*>(this);
        void* found = nullptr;
        (Match<Primary>(iid, found) || ... || Match<Others>(iid, found));
        return found;
    }

private:
    // An interface that derives from another one answers for both.
    template <class Interface>
    bool Match(std::uint32_t iid, void*& found) {
        if constexpr (requires { typename Interface::Base; }) {
            if (iid == Interface::Base::iid) found = static_cast<Interface*>(this);
        }
        if (iid == Interface::iid) found = static_cast<Interface*>(this);
        return found != nullptr;
    }
};

// A complete object. Implementation is its Facets and what they do; Memory knows how to free it.
template <class Implementation, class Memory>
class Object final : private ObjectModuleAutoLock, public Implementation {
public:
    using Implementation::Implementation;

    std::uint32_t AddRef() override { return ++references_; }
    std::uint32_t Release() override {
        const std::uint32_t left = --references_;
        if (left == 0) Memory::Destroy(this);
        return left;
    }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        if (!out) return result::InvalidArgument;
        *out = this->Find(iid);
        if (!*out) return result::InterfaceNotSupported;
        ++references_;
        return result::Ok;
    }

private:
    std::atomic<std::uint32_t> references_ = 1;
};

// For objects in the module's own memory: the class factories.
struct SimpleObjectFactory {
    template <class T>
    static void Destroy(T* object) {
        delete object;
    }
};

// For objects in the host's memory: everything that a class factory makes.
// They hold a reference to the allocator that their block came from.
struct LocatorObjectFactory {
    template <class T, class... Arguments>
    static T* Create(const abi_v1_allocator& allocator, Arguments&&... arguments) {
        void* block = allocator.Allocate(sizeof(T));
        try {
            return new (block) T(std::forward<Arguments>(arguments)...);
        } catch (...) {
            allocator.Free(block);
            throw;
        }
    }
    template <class T>
    static void Destroy(T* object) {
        const abi_v1_allocator allocator(object->allocator());
        object->~T();
        allocator.Free(object);
    }
};

// Gets a service from the locator, or throws if that fails. Some locators report success but return nothing.
template <class Service>
intrusive_ptr<Service> FindService(IServiceLocator* locator) {
    intrusive_ptr<Service> service;
    const result_t code = GetService(locator, service);
    if (Failed(code)) throw GetInterfaceException(Service::iid, "yva/rtl/objclient", code);
    return service;
}

// Gets an interface from an object, or throws.
template <class Interface>
intrusive_ptr<Interface> RequireInterface(IObject& object) {
    intrusive_ptr<Interface> facet;
    if (Failed(GetInterface(object, facet)) || !facet)
        throw BadQueryInterfaceException(Interface::iid, "yva/rtl/objclient");
    return facet;
}

// Gives the result code of the exception that is being handled, and writes it into the trace if the host has a tracer.
result_t TraceObjectConstructionException(IServiceLocator* locator);

struct IObjectFactory : IObject {
    static constexpr std::uint32_t iid = 0x80077a33;
    virtual result_t CreateInstance(IServiceLocator* locator, std::uint32_t iid, void** out) = 0;
};

// Builds an object in memory from the locator's allocator.
template <class Implementation, class... Arguments>
result_t CreateObject(IServiceLocator* locator, intrusive_ptr<typename Implementation::PrimaryFacet>& object,
                      const Arguments&... arguments) {
    try {
        intrusive_ptr<IAllocator> allocator;
        if (const result_t code = GetService(locator, allocator); Failed(code)) return code;
        using Complete = Object<Implementation, LocatorObjectFactory>;
        auto* created =
            LocatorObjectFactory::Create<Complete>(abi_v1_allocator(allocator.get()), locator, arguments...);
        object = std::remove_reference_t<decltype(object)>::Adopt(created);
        return result::Ok;
    } catch (...) {
        return TraceObjectConstructionException(locator);
    }
}

// What a host can ask for by class id: an object that works from a constant table.
struct ObjectClass {
    std::uint32_t id;
    result_t (*create)(IServiceLocator* locator, const void* table, std::uint32_t iid, void** out);
    const void* table;
};

template <class Implementation>
constexpr ObjectClass MakeObjectClass(std::uint32_t id, const typename Implementation::Table& table) {
    const auto create = [](IServiceLocator* locator, const void* source, std::uint32_t iid, void** out) {
        intrusive_ptr<typename Implementation::PrimaryFacet> object;
        const auto& rows = *static_cast<const typename Implementation::Table*>(source);
        const result_t code = CreateObject<Implementation>(locator, object, rows);
        return Failed(code) ? code : object->QueryInterface(iid, out);
    };
    return {id, create, &table};
}

// The classes of every component, in the order in which they are asked. Defined beside the components.
extern const std::span<const std::span<const ObjectClass>* const> components;

}  // namespace yva

// The exports of the module.
extern "C" {

[[gnu::visibility("default")]] yva::result_t yvaGetObjectFactory(yva::IServiceLocator* locator, std::uint32_t classId,
                                                                 void** out);
// Ok if no factory, registry or proxy is left; False as long as there is one.
[[gnu::visibility("default")]] yva::result_t yvaCanUnloadModule();

}  // extern "C"
