// Finding a descriptor, copying a record by its descriptor, and loading the module.
#include <dlfcn.h>

#include <optional>
#include <string>
#include <vector>

#include "benchmarks/benchmarks.h"
#include "components/unwanted_products/unwanted_products.h"
#include "host/host.h"

namespace {

using antimalware::unwanted_products::UnwantedProductInformation;
using yva::IStructMetaInfoRegistry;

// The largest registry of all, the one for settings.
yva::intrusive_ptr<IStructMetaInfoRegistry> Registry(host::Locator& locator, const host::Module& module) {
    yva::intrusive_ptr<IStructMetaInfoRegistry> registry;
    module.Create(locator, 0xeaa49df6, registry);
    return registry;
}

// Making the host, listing the ids and choosing one are done before the loop, so the time is that
// of GetDescriptor alone. Its result isn't checked, because an id that is missing is one of the
// cases.
void Find(benchmark::State& state, auto choose) {
    host::Host host({yvaGetObjectFactory, yvaCanUnloadModule});
    const auto registry = Registry(host.locator, host.module());
    yva::vector_t<std::uint32_t> ids;
    registry->EnumerateSerIds(&ids);
    const std::uint32_t wanted = choose(ids);
    for (auto _ : state) {
        // Reset in each round, so that a descriptor from the round before can't pass for a result.
        const yva::TypeDescriptor* type = nullptr;
        registry->GetDescriptor(wanted, &type);
        benchmark::DoNotOptimize(type);
    }
}

// UnwantedProductInformation as a plain struct.
struct PlainInformation {
    std::u16string vendorName, productName, productVersion, iconFilePath, userSid;
    std::uint32_t productIdentifier = 0;
    std::vector<std::uint32_t> categories;
    std::optional<std::uint64_t> lastUsageDate;
    std::optional<std::u16string> vulnerabilityNumber;
    std::optional<std::uint32_t> highRankCategory, highRankValue;
    bool canBeDetected = true;
};

// The vendor's name is passed separately because it is a direct member of the plain struct, but
// belongs to productInformation in the other. The remaining members have the same names in both,
// so both sources get equal contents.
template <class Information>
void Fill(Information& information, auto& vendorName) {
    vendorName = u"A company with a long name";
    information.iconFilePath = u"C:\\Programs\\Product\\icon.ico";
    information.userSid = u"S-1-5-21";
    information.categories.resize(3);
}

void CopyPlain(benchmark::State& state) {
    PlainInformation source;
    Fill(source, source.vendorName);
    for (auto _ : state) {
        PlainInformation copy(source);
        benchmark::DoNotOptimize(copy);
    }
}

void CopyThroughDescriptor(benchmark::State& state) {
    UnwantedProductInformation source;
    Fill(source, source.productInformation.vendorName);
    const yva::SerObjDescriptorHelper& operations = *UnwantedProductInformation::typeDescriptor.operations;
    // Raw memory for one record. Construct makes the copy in place, so the buffer needs the size
    // and alignment of the real type.
    alignas(UnwantedProductInformation) std::byte memory[sizeof(UnwantedProductInformation)];
    for (auto _ : state) {
        operations.Construct(memory, &source);
        benchmark::DoNotOptimize(memory);
        // Has to follow each Construct before the memory is used again, or the strings and the
        // list of the copy would leak. The plain copy is destroyed within its round too, so both
        // times include it.
        operations.Destroy(memory);
    }
}

// All that it takes to get the first descriptor, except reading the file.
void Load(benchmark::State& state) {
    host::Allocator allocator;
    host::Locator locator;
    // The locator gets a pointer to the allocator, which is declared first and so is destroyed
    // last.
    locator.Offer(yva::IAllocator::iid, &allocator);
    for (auto _ : state) {
        // RTLD_NOW resolves the symbols here instead of at their first use, so that this work is
        // in the time.
        void* library = dlopen(METAINFO_MODULE, RTLD_NOW | RTLD_LOCAL);
        if (!library) Fail(dlerror());
        const yva::TypeDescriptor* type = nullptr;
        // The registry is a temporary and is released at the end of this statement. That has to
        // happen before dlclose, because its code is in the library.
        Registry(locator, host::FindExports(library))->GetDescriptor(0, &type);
        // Gives up the handle in each round; otherwise the next dlopen would just find the library
        // still loaded.
        dlclose(library);
    }
}

[[maybe_unused]] const bool registered = [] {
    const auto find = [](const char* name, auto choose) {
        AddBenchmark(name, [=](benchmark::State& state) { Find(state, choose); });
    };
    using Ids = yva::vector_t<std::uint32_t>;
    // The first row is the measure for the other two cases. The names hold if the ids are listed
    // in the order of the rows.
    find("find a descriptor/in the first row", [](const Ids& ids) { return ids[0]; });
    find("find a descriptor/in the last row", [](const Ids& ids) { return ids.back(); });
    find("find a descriptor/that is not there", [](const Ids&) { return 0; });
    AddBenchmark("copy a record of ten members/a plain struct", CopyPlain);
    AddBenchmark("copy a record of ten members/by its descriptor", CopyThroughDescriptor);
    AddBenchmark("load the module/to the first descriptor", Load);
    return true;
}();

}  // namespace
