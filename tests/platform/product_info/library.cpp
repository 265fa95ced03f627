// Stands for the product's own library in the tests: it answers what the environment tells it to.
#include <cstdlib>

#include "platform/platform.h"
#include "platform/product_info/product_info.h"

namespace {

// The library may take memory for its texts where it likes.
struct : yva::IAllocator {
    std::uint32_t AddRef() override { return 1; }
    std::uint32_t Release() override { return 1; }
    yva::result_t QueryInterface(std::uint32_t, void**) override { return yva::result::InterfaceNotSupported; }
    void* Allocate(std::uint64_t size) override { return std::malloc(size); }
    void* Unused() override { return nullptr; }
    void Free(void* block) override { std::free(block); }
} allocator;

}  // namespace

extern "C" __attribute__((visibility("default"))) yva::result_t GetProductVersionInfo2(
    platform::product_info::ProductInformation* product) {
    using Information = platform::product_info::ProductInformation;
    if (product->size != sizeof(Information)) return yva::result::InvalidSize;
    product->texts[Information::registryKey] =
        yva::string16_t(u"Software\\Another product", yva::abi_v1_allocator(&allocator));
    const char* answer = std::getenv("TEST_PRODUCT_INFO");
    return answer ? static_cast<yva::result_t>(std::strtoul(answer, nullptr, 16)) : yva::result::Ok;
}

// Tells where the platform layer finds the library that it is part of.
extern "C" __attribute__((visibility("default"))) void GetModuleDirectory(std::string* directory) {
    *directory = platform::ModuleDirectory();
}
