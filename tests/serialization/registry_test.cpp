#include "serialization/registry.h"

#include <gtest/gtest.h>

#include "host/services.h"
#include "tests/definitions/books/books.h"
#include "tests/definitions/shelves/shelves.h"

namespace {

TEST(RegistryTest, FindsTypesByIdAndListsThemInOrder) {
    host::Allocator allocator;
    host::Locator locator;
    locator.Offer(yva::IAllocator::iid, &allocator);
    yva::intrusive_ptr<yva::IStructMetaInfoRegistry> registry;
    const yva::ObjectClass& registryClass = shelves::classes[0];
    ASSERT_EQ(registryClass.create(&locator, registryClass.table, registry->iid, registry.Receive()), 0);

    yva::vector_t<std::uint32_t> ids{1};
    EXPECT_EQ(registry->EnumerateSerIds(&ids), 0);
    EXPECT_EQ(ids, (yva::vector_t<std::uint32_t>{1, 0x10000010, 0x10000030, 0x10000011, 0x10000010}));

    const yva::TypeDescriptor* type = nullptr;
    EXPECT_EQ(registry->GetDescriptor(0x10000030, &type), 0);
    EXPECT_EQ(type, &books::Book::typeDescriptor);
    // A type without a row isn't found, and the caller's variable stays as it was.
    for (const std::uint32_t id : {books::Paper::serid, 0u, 0x10000012u, 0xffffffffu}) {
        EXPECT_EQ(registry->GetDescriptor(id, &type), yva::result::NotFound);
        EXPECT_EQ(type, &books::Book::typeDescriptor);
    }
    EXPECT_EQ(registry->GetDescriptor(0x10000030, nullptr), yva::result::InvalidArgument);
    EXPECT_EQ(registry->Reserved1(), yva::result::NotImplemented);

    yva::vector_t<std::uint32_t> full{yva::abi_v1_allocator(&allocator)};
    allocator.FailAfter(0);
    EXPECT_EQ(registry->EnumerateSerIds(&full), yva::result::OutOfMemory);
    allocator.FailAfter(-1);
}

TEST(RegistryTest, FindsEveryRowOfATableOfAnySize) {
    constexpr auto table = [] {
        std::array<std::uint32_t, 1000> ids = {};
        for (std::uint32_t i = 0; i < ids.size(); ++i) ids[i] = i * 0x9e3779b9;
        ids[700] = ids[3];
        ids[999] = 0xffffffff;
        return ids;
    }();
    static constexpr yva::IdIndex index(table);
    const yva::IdLookup ids = index;
    for (std::size_t i = 0; i < table.size(); ++i) EXPECT_EQ(ids.Find(table[i]), i == 700 ? 3 : i);
    EXPECT_EQ(ids.Find(5), yva::IdLookup::none);
}

}  // namespace
