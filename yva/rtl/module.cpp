/*
 * Gives a host its class factories by class id and tells it whether the module is still in use. A
 * factory passes each request to the create function of its table entry. Factories and the objects
 * built by CreateObject hold the module lock that yvaCanUnloadModule reads.
 */
#include "yva/rtl/module.h"

namespace yva {

result_t TraceObjectConstructionException(IServiceLocator* locator) {
    intrusive_ptr<ITracer> tracer;
    // An exception caught in here ends here, so the construction exception is the current one
    // again for the next line.
    ResultOf([&] { GetService(locator, tracer); });  // it may be the locator that throws
    return TraceCurrentException({tracer.get(), "Exception during object construction: "});
}

namespace {

// Makes the objects of one class. It holds no services: its objects ask the locator themselves.
class GenericObjectFactory : public Facets<IObjectFactory> {
public:
    explicit GenericObjectFactory(const ObjectClass& objectClass) : class_(objectClass) {}

    result_t CreateInstance(IServiceLocator* locator, std::uint32_t iid, void** out) override {
        if (!out) return result::InvalidArgument;
        *out = nullptr;
        if (!locator) return result::InvalidArgument;
        return class_.create(locator, class_.table, iid, out);
    }

private:
    const ObjectClass& class_;
};

// If an id is there twice, the first component's entry counts.
const ObjectClass* FindClass(std::uint32_t id) {
    for (const auto* component : components) {
        for (const ObjectClass& candidate : *component) {
            if (candidate.id == id) return &candidate;
        }
    }
    return nullptr;
}

}  // namespace
}  // namespace yva

yva::result_t yvaGetObjectFactory(yva::IServiceLocator* locator, std::uint32_t classId, void** out) {
    if (!out) return yva::result::InvalidArgument;
    *out = nullptr;
    const yva::ObjectClass* found = yva::FindClass(classId);
    if (!found) return yva::result::NotImplemented;
    try {
        // The new object starts with one reference, which passes to the caller.
        yva::IObjectFactory* factory = new yva::Object<yva::GenericObjectFactory, yva::SimpleObjectFactory>(*found);
        *out = factory;
        return yva::result::Ok;
    } catch (...) {
        return yva::TraceObjectConstructionException(locator);
    }
}

yva::result_t yvaCanUnloadModule() {
    // False is a success code too, so compare with Ok.
    return yva::ObjectModuleAutoLock::Held() ? yva::result::False : yva::result::Ok;
}
