/*
 * Puts a few classes of the tests' own in front of the linked module, and collects the interfaces
 * and types that tests can go through. A request for a factory is answered here if the class id is
 * one of the tests' own, and otherwise goes on to the module. The list of types builds on the list
 * of interfaces: it starts from the registries and the method signatures, then follows the fields
 * of what it has found until nothing new turns up.
 */
#include "tests/support/module.h"

#include <set>

#include "components/amsi/amsi.h"
#include "components/app_core/schedules.h"
#include "components/application_control/application_control.h"
#include "components/feature_services/integration.h"
#include "components/feature_services/updates.h"
#include "components/ui_services/host_records.h"
#include "host/field_walker.h"
#include "serialization/describe.h"
#include "tests/definitions/arguments/arguments.h"

namespace test {
namespace {

// Records that the module holds but doesn't describe. Here the host describes them, as records without members.
template <class... Types>
struct HostTypes {
    template <class T>
    static constexpr yva::TypeDescriptor descriptor = yva::MakeDescriptor<T>("", &yva::endOfFields);
    // Rows and ids come from the same pack in the same order, so a position means the same type in
    // both.
    static constexpr const yva::TypeDescriptor* rows[] = {&descriptor<Types>...};
    static constexpr yva::IdIndex<sizeof...(Types)> ids{std::array{Types::serid...}};
    static constexpr yva::TypeDescriptorStaticRegistry::Table table{rows, ids};
};
constexpr yva::ObjectClass hostTypes = yva::MakeObjectClass<yva::TypeDescriptorStaticRegistry>(
    0x10000007,
    HostTypes<amsi::AmsiTaskSettingsBase, app_core::ScheduleBase, application_control::ApplicationExclusionsBase,
              application_control::LookupRecord, application_control::LookupStatistics,
              application_control::ApplicationTrafficAddress, feature_services::PerUserSettings_4cee09a8,
              feature_services::InstallationError_8696cfde, feature_services::DownloadError_3f1ed12f,
              ui_services::Record_b8bc26a9, ui_services::Record_75628ad5, ui_services::Record_2a6b7134,
              ui_services::AcceptanceFact, ui_services::Record_8b9439fd, ui_services::Record_3668404e,
              ui_services::Record_1e71b0d5>::table);

// Keeps a reference to its class, which therefore has to outlive it; the classes used below are
// static.
class OwnFactory final : public host::Service<yva::IObjectFactory> {
public:
    explicit OwnFactory(const yva::ObjectClass& objectClass) : class_(objectClass) {}
    std::uint32_t classId() const { return class_.id; }
    yva::result_t CreateInstance(yva::IServiceLocator* locator, std::uint32_t iid, void** out) override {
        return class_.create(locator, class_.table, iid, out);
    }

private:
    const yva::ObjectClass& class_;
};

yva::result_t GetObjectFactory(yva::IServiceLocator* locator, std::uint32_t classId, void** out) {
    // Static, so that the pointers handed out stay valid after the return.
    static OwnFactory factories[] = {OwnFactory(arguments::classes[0]), OwnFactory(arguments::classes[1]),
                                     OwnFactory(hostTypes)};
    for (OwnFactory& factory : factories) {
        if (factory.classId() == classId) return factory.QueryInterface(0, out);
    }
    return yvaGetObjectFactory(locator, classId, out);
}

// These ids travel in the module next to the function that finds the factories, so a class added
// to one has to be added to the other.
constexpr std::uint32_t ownClasses[] = {0x10000005, 0x10000006, hostTypes.id};

}  // namespace

// Initialised before any code runs, so static objects in other files can use it whatever their
// order.
constinit const host::Module module{GetObjectFactory, yvaCanUnloadModule, ownClasses};

std::vector<const yva::remoting::ProxyStubTableRow*> AllInterfaces(host::Host& host) {
    std::vector<const yva::remoting::ProxyStubTableRow*> interfaces;
    // Holds interface ids, not rows: if two components have a row for the same interface, the
    // first one found stays. The tests' own component comes first.
    std::set<std::uint32_t> seen;
    std::vector<std::span<const yva::ObjectClass>> components{arguments::classes};
    for (const auto* component : yva::components) components.push_back(*component);
    for (const auto& component : components) {
        for (const yva::ObjectClass& each : component) {
            yva::intrusive_ptr<yva::IObject> factory;
            module.Create(host.locator, each.id, factory);
            void* facet = nullptr;
            // This answer decides whether the cast below is valid: a class whose factory has this
            // interface keeps a ProxyStubTable behind its untyped table pointer. Other classes are
            // skipped.
            if (yva::Failed(factory->QueryInterface(yva::remoting::IPSFactoryRegistry2::iid, &facet))) continue;
            // Gives back the reference that QueryInterface added, as no smart pointer holds the
            // facet.
            factory->Release();
            for (const auto* row : static_cast<const yva::remoting::ProxyStubTable*>(each.table)->rows) {
                if (seen.insert(row->iid).second) interfaces.push_back(row);
            }
        }
    }
    return interfaces;
}

std::vector<const yva::TypeDescriptor*> AllTypes(host::Host& host) {
    std::vector<const yva::TypeDescriptor*> types;
    std::set<const yva::TypeDescriptor*> seen;
    // Drops null and repeated types, so callers needn't check what a lookup gave them.
    const auto add = [&](const yva::TypeDescriptor* type) {
        if (type && seen.insert(type).second) types.push_back(type);
    };
    const auto addFrom = [&](const yva::FieldEntry* entry) {
        for (; entry->flags != yva::flags::End; ++entry) {
            if (!yva::IsRecord(entry->kind) || !entry->reference) continue;
            const yva::TypeDescriptor* type = nullptr;
            // The flags tell what the untyped reference points to: a vector helper for a sequence
            // of records, a TypeReference otherwise. ByPointer is masked out first, because it
            // doesn't change that: Sequence, Record and ByPointer together still mean a helper.
            if ((entry->flags & ~yva::flags::ByPointer) == (yva::flags::Sequence | yva::flags::Record)) {
                static_cast<const yva::SerVectorHelper*>(entry->reference)->GetElementDescriptor(&type);
            } else if (const auto* slot = static_cast<const yva::TypeReference*>(entry->reference)->slot) {
                // The slot holds the address of a descriptor and may be empty, which add ignores.
                type = *slot;
            }
            add(type);
        }
    };
    for (const host::Component& component : host.components()) {
        for (const auto& registry : component.registries) {
            for (const yva::TypeDescriptor* type : registry.types) add(type);
        }
    }
    // Finds types that occur in calls but in no registry. The lists of arguments aren't added
    // themselves, just the types of their fields.
    for (const auto* interface : AllInterfaces(host)) {
        for (const auto& method : interface->methods) {
            if (!method.signature) continue;
            addFrom(method.signature->sentRequest->fields);
            addFrom(method.signature->sentReply->fields);
        }
    }
    // The vector grows during this loop, so it goes by index and asks for the size each time; an
    // iterator could dangle after a push_back. If A holds B and B holds A, visiting A appends B,
    // and visiting B adds nothing, so the loop ends.
    for (std::size_t i = 0; i < types.size(); ++i) addFrom(types[i]->fields);
    return types;
}

}  // namespace test
