#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "components/app_core/services.h"
#include "components/performance_tools/performance_tools.h"
#include "tests/support/bytes.h"
#include "tests/support/module.h"
#include "tests/support/sampler.h"

namespace {

// A record of any type, in memory of its own.
class Held {
public:
    Held(const yva::TypeDescriptor& type, yva::IAllocator& allocator, const void* source = nullptr)
        : type_(type), allocator_(allocator), object_(type.operations->Create(source, &allocator)) {
        if (!object_) throw std::bad_alloc();
    }
    ~Held() {
        type_.operations->Destroy(object_);
        allocator_.Free(object_);
    }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    void* get() const { return object_; }

private:
    const yva::TypeDescriptor& type_;
    yva::IAllocator& allocator_;
    void* object_;
};

class RecordsTest : public testing::Test {
protected:
    // All types except one. Its records refer to memory that others own, so nobody can read them or free their content.
    std::vector<const yva::TypeDescriptor*> OwningTypes() {
        auto types = test::AllTypes(host_);
        EXPECT_EQ(std::erase(types, &app_core::PolicyData::typeDescriptor), 1u);
        return types;
    }
    // Records are equal if these bytes are equal.
    std::string BytesOf(const Held& record, const yva::TypeDescriptor& type) {
        host::Allocator allocator;
        std::string bytes;
        EXPECT_EQ(test::Write(*host_.services(true).serializer, allocator, record.get(), type, bytes), 0);
        return bytes;
    }
    yva::result_t Read(const std::string& bytes, const Held& record, const yva::TypeDescriptor& type) {
        return test::Read(*host_.services(true).serializer, bytes, record.get(), type);
    }

    host::Host host_{test::module};
};

TEST_F(RecordsTest, EveryTypeIsCopiedAssignedMovedAndDestroyedWithoutLoss) {
    const auto types = OwningTypes();
    ASSERT_GT(types.size(), 300u);
    const yva::TypeDescriptor* any = types[0];
    for (const yva::TypeDescriptor* type : types) {
        SCOPED_TRACE(std::string(type->name) + " " + std::to_string(type->id));
        host::Allocator allocator;
        {
            // Defaults may depend on the time, so all records are compared with the same default one.
            const Held empty(*type, allocator);
            const std::string defaults = BytesOf(empty, *type);
            Held original(*type, allocator, empty.get());
            test::Sampler(*host_.services(true).provider, allocator, any)
                .Record(static_cast<std::uint8_t*>(original.get()), type);
            const std::string filled = BytesOf(original, *type);

            Held read(*type, allocator);
            if (test::HasRanges(*type)) {
                EXPECT_EQ(Read(filled, read, *type), yva::result::Unexpected);  // nobody would own what is read
            } else {
                EXPECT_EQ(Read(filled, read, *type), 0);
                EXPECT_EQ(BytesOf(read, *type), filled);
            }

            const Held copy(*type, allocator, original.get());
            EXPECT_EQ(BytesOf(copy, *type), filled);

            Held assigned(*type, allocator);
            type->operations->Assign(original.get(), assigned.get());
            type->operations->Assign(assigned.get(), assigned.get());
            EXPECT_EQ(BytesOf(assigned, *type), filled);

            Held moved(*type, allocator, empty.get());
            const bool movable = type->operations->Move(original.get(), moved.get());
            EXPECT_EQ(BytesOf(movable ? moved : original, *type), filled);
            EXPECT_EQ(type->operations->Move(moved.get(), moved.get()), movable);
            EXPECT_EQ(BytesOf(moved, *type), movable ? filled : defaults);

            // Assigning a default record resets everything, except in
            // a record that keeps what a user has said about a device.
            const bool keeps = type->id == 0x0ba42e75 || type->id == 0x182b4e69;
            type->operations->Assign(empty.get(), assigned.get());
            EXPECT_EQ(BytesOf(assigned, *type) != defaults, keeps);
        }
        EXPECT_EQ(allocator.blocks(), 0);
        EXPECT_EQ(allocator.references(), 0u);
    }
}

// A host may send a plain record as bytes, and those between its members may not tell what was there before.
TEST_F(RecordsTest, ANewRecordHasNoOldMemory) {
    for (const yva::TypeDescriptor* type : test::AllTypes(host_)) {
        std::vector<bool> isOld(type->size, true);
        for (const int old : {0x00, 0x55, 0xff}) {
            const std::unique_ptr<void, decltype(&std::free)> memory(std::malloc(type->size), std::free);
            std::memset(memory.get(), old, type->size);
            type->operations->Construct(memory.get(), nullptr);
            for (std::size_t i = 0; i < type->size; ++i) {
                isOld[i] = isOld[i] && static_cast<std::uint8_t*>(memory.get())[i] == old;
            }
            type->operations->Destroy(memory.get());
        }
        EXPECT_EQ(std::ranges::count(isOld, true), 0) << type->name;
    }
}

TEST_F(RecordsTest, ARefusedAllocationLosesNothing) {
    const auto types = OwningTypes();
    for (const yva::TypeDescriptor* type : types) {
        SCOPED_TRACE(type->name);
        host::Allocator allocator;
        {
            Held original(*type, allocator);
            test::Sampler(*host_.services(true).provider, allocator, types[0])
                .Record(static_cast<std::uint8_t*>(original.get()), type);
            const std::string filled = BytesOf(original, *type);
            Held target(*type, allocator, original.get());
            const long before = allocator.blocks();

            const auto untilItSucceeds = [&](auto work) {
                for (long refused = 0;; ++refused) {
                    allocator.FailAfter(refused);
                    try {
                        work();
                        allocator.FailAfter(-1);
                        return;
                    } catch (const std::bad_alloc&) {
                        ASSERT_EQ(allocator.blocks(), before) << "at allocation " << refused;
                    }
                }
            };
            untilItSucceeds([&] { Held(*type, allocator, original.get()); });
            untilItSucceeds([&] { type->operations->Assign(original.get(), target.get()); });
            EXPECT_EQ(BytesOf(original, *type), filled);
        }
        EXPECT_EQ(allocator.blocks(), 0);
    }
}

TEST_F(RecordsTest, AnOwnedRecordIsMovedAsItIs) {
    using Record = performance_tools::LargeFileInfo;
    yva::owned_struct_t<Record> source, target;
    source = yva::any_struct_t::Create(Record::typeDescriptor, nullptr, &host_.allocator);
    const void* record = source.object();
    target = std::move(source);
    EXPECT_EQ(target.object(), record);
    EXPECT_EQ(source.object(), nullptr);
}

TEST_F(RecordsTest, AnOwnedRecordIsCopiedAlsoWhereItsTypeIsLeftOut) {
    using Record = performance_tools::LargeFileInfo;
    yva::owned_struct_t<Record> source, target;
    source = yva::any_struct_t::Create(Record::typeDescriptor, nullptr, &host_.allocator);
    std::memset(reinterpret_cast<char*>(&source) + sizeof(void*), 0, sizeof(void*));
    ASSERT_EQ(source.descriptor(), nullptr);
    const yva::owned_struct_t<Record> copy(source);
    target = source;
    for (const yva::any_struct_t* each : std::initializer_list<const yva::any_struct_t*>{&copy, &target}) {
        EXPECT_NE(each->object(), source.object());
        EXPECT_EQ(each->descriptor(), &Record::typeDescriptor);
    }
}

}  // namespace
