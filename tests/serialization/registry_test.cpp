#include "serialization/registry.h"

#include <gtest/gtest.h>

#include "components/performance_tools/performance_tools.h"
#include "tests/support/module.h"

namespace {

TEST(RegistryTest, FindsTypesByIdAndListsThemInOrder) {
    host::Allocator allocator;
    host::Locator locator;
    locator.Offer(yva::IAllocator::iid, &allocator);
    yva::intrusive_ptr<yva::IStructMetaInfoRegistry> registry;
    ASSERT_EQ(test::module.Create(locator, 0x27c1bd28, registry), 0);

    yva::vector_t<std::uint32_t> ids{1, 2, 3};
    EXPECT_EQ(registry->EnumerateSerIds(&ids), 0);
    ASSERT_EQ(ids.size(), 27u);
    EXPECT_EQ(ids[0], 1u);
    EXPECT_EQ(ids[3], 0x1bf7a229u);
    EXPECT_EQ(ids[26], 0x8f90d511u);

    const yva::TypeDescriptor* type = nullptr;
    EXPECT_EQ(registry->GetDescriptor(0x8f90d511, &type), 0);
    EXPECT_EQ(type, &performance_tools::ShellLinkInfo::typeDescriptor);
    // A type without a row is not found, and a miss leaves the place alone.
    EXPECT_EQ(registry->GetDescriptor(performance_tools::ProcessData::serid, &type), yva::result::NotFound);
    EXPECT_EQ(type, &performance_tools::ShellLinkInfo::typeDescriptor);
    EXPECT_EQ(registry->GetDescriptor(0x8f90d511, nullptr), yva::result::InvalidArgument);
    EXPECT_EQ(registry->Reserved1(), yva::result::NotImplemented);

    yva::vector_t<std::uint32_t> full{yva::abi_v1_allocator(&allocator)};
    allocator.FailAfter(0);
    EXPECT_EQ(registry->EnumerateSerIds(&full), yva::result::OutOfMemory);
    allocator.FailAfter(-1);
}

}  // namespace
