/*
 * Exercises the helpers that let code without the element type resize and read a container: one
 * kind each for vectors, fixed arrays and ranges. A test passes the container's address to a
 * helper, then compares the result code and the output with what the container itself says. Lack
 * of memory is provoked in two ways, through the vector's own allocator and through a limit on the
 * thread's memory, and a growth that fails has to leave size and elements as they were.
 */
#include "serialization/vector_helper.h"

#include <gtest/gtest.h>

#include <cstring>

#include "host/host.h"
#include "serialization/describe.h"
#include "tests/support/memory.h"

namespace {

using namespace yva::result;

// The text is too long for an inline buffer, so building an element takes a block of memory and
// can fail. The number defaults to 7, which tells a new element from one that a test has set to 1.
struct Element {
    static constexpr std::uint32_t serid = 0x1234;
    static const yva::TypeDescriptor typeDescriptor;
    std::uint32_t number = 7;
    yva::string16_t text = u"longer than the string itself";
};
// Defined after the class, because MakeDescriptor needs Element to be complete.
constinit const yva::TypeDescriptor Element::typeDescriptor =
    yva::MakeDescriptor<Element>("Element", &yva::endOfFields);

TEST(VectorHelperTest, ReachesAndResizesAVector) {
    // Declared outside the block so that it outlives the vector and can be asked for its blocks
    // afterwards.
    host::Allocator allocator;
    {
        yva::vector_t<Element> vector{yva::abi_v1_allocator(&allocator)};
        const yva::SerVectorHelper& helper = yva::vectorHelper<Element>;
        EXPECT_EQ(helper.Resize(&vector, 3), Ok);
        vector[0].number = 1;
        EXPECT_EQ(helper.Resize(&vector, 1), Ok);
        // Shrinking to 1 destroyed the elements behind the first, so element 1 has to be built
        // anew here, while element 0 keeps its 1.
        EXPECT_EQ(helper.Resize(&vector, 2), Ok);
        EXPECT_EQ(vector[0].number, 1u);
        EXPECT_EQ(vector[1].text, Element().text);

        std::uint32_t count = 0, size = 0;
        EXPECT_EQ(helper.GetSize(&vector, &count), Ok);
        EXPECT_EQ(count, 2u);
        EXPECT_EQ(helper.GetElementSize(&size), Ok);
        EXPECT_EQ(size, sizeof(Element));
        void* element = nullptr;
        EXPECT_EQ(helper.GetElement(&vector, 1, &element), Ok);
        EXPECT_EQ(element, &vector[1]);
        // With two elements, index 2 is the first that is out of range.
        EXPECT_EQ(helper.GetElement(&vector, 2, &element), InvalidArgument);
        const yva::TypeDescriptor* type = nullptr;
        EXPECT_EQ(helper.GetElementDescriptor(&type), Ok);
        EXPECT_EQ(type, &Element::typeDescriptor);

        // Here the allocator refuses the larger block for 99 elements, before any element can be
        // built in it.
        allocator.FailAfter(0);
        EXPECT_EQ(helper.Resize(&vector, 99), OutOfMemory);
        EXPECT_EQ(vector.size(), 2u);
        allocator.FailAfter(-1);
        // From size 2, a wish for 4 means two new texts and one for 99 means 97, but a single
        // block is granted. The failure thus comes after an element was built, which has to be
        // undone. The limit is made anew in each round, since the round before used it up.
        for (const std::uint32_t wanted : {4, 99}) {
            const test::MemoryLimit limit(1);  // for the text of one new element
            EXPECT_EQ(helper.Resize(&vector, wanted), OutOfMemory);
            EXPECT_EQ(vector.size(), 2u);
        }
        // Growth may move elements to a new block before it fails; these values show that nothing
        // was lost on the way.
        EXPECT_EQ(vector[0].number, 1u);
        EXPECT_EQ(vector[1].text, Element().text);
    }
    EXPECT_EQ(allocator.blocks(), 0);
}

// A host may send plain elements as bytes, with the gaps between their members.
TEST(VectorHelperTest, NewElementsHoldNoOldMemory) {
    // The number needs an alignment of 4, so bytes 1 to 3 lie between the members and belong to
    // neither.
    struct Gapped {
        std::uint8_t small = 1;
        std::uint32_t large = 2;
    };
    yva::vector_t<Gapped> vector;
    // With room for four reserved, the resize builds its elements right in the bytes filled with
    // 0xaa. Without this it would take a new block and the test would prove nothing.
    vector.reserve(4);
    std::memset(static_cast<void*>(vector.data()), 0xaa, 4 * sizeof(Gapped));
    EXPECT_EQ(yva::vectorHelper<Gapped>.Resize(&vector, 4), Ok);
    // Bytes that aren't listed are zero, so this demands zeros in the gap as well as the
    // little-endian 2 that starts at byte 4.
    const std::uint8_t expected[sizeof(Gapped)] = {1, 0, 0, 0, 2};
    for (const Gapped& each : vector) EXPECT_EQ(std::memcmp(&each, expected, sizeof(expected)), 0);
}

// Elements that cannot be moved are copied when a vector grows. If that fails, it stays as it was.
TEST(VectorHelperTest, GrowsByCopyingWhatCannotBeMoved) {
    // Declaring the copy operations suppresses the implicit moves, so moving to a larger block
    // copies each text and may run out of memory.
    struct Copied {
        Copied() = default;
        Copied(const Copied&) = default;
        Copied& operator=(const Copied&) = default;
        yva::string16_t text = Element().text;
    };
    yva::vector_t<Copied> vector;
    const yva::SerVectorHelper& helper = yva::vectorHelper<Copied>;
    EXPECT_EQ(helper.Resize(&vector, 4), Ok);
    // Growing from 4 to 6 needs seven blocks: one for the elements, four for copied texts and two
    // for new ones. Even 5 is too few.
    for (const int blocks : {0, 1, 3, 5}) {  // not enough for the new block, the copies or the new element
        const test::MemoryLimit limit(blocks);
        EXPECT_EQ(helper.Resize(&vector, 6), OutOfMemory);
        ASSERT_EQ(vector.size(), 4u);
    }
    // Compared after the loop, because Element() needs memory for its own text and would fail
    // under the limit.
    for (const Copied& each : vector) EXPECT_EQ(each.text, Element().text);
    EXPECT_EQ(helper.Resize(&vector, 6), Ok);
    EXPECT_EQ(vector[5].text, Element().text);
}

TEST(VectorHelperTest, ElementsThatAreNoRecordsHaveNoDescriptor) {
    // Starts out set, to show that the helper clears it when it answers NotFound.
    const yva::TypeDescriptor* type = &Element::typeDescriptor;
    EXPECT_EQ(yva::vectorHelper<std::uint8_t>.GetElementDescriptor(&type), NotFound);
    EXPECT_EQ(type, nullptr);
}

TEST(VectorHelperTest, ArraysAndRangesKeepTheirStorage) {
    std::array<std::uint8_t, 16> array = {1, 2, 3};
    const yva::SerVectorHelper& arrays = yva::arrayHelper<std::uint8_t, 16>;
    // An array accepts its own length as a new size and no other.
    EXPECT_EQ(arrays.Resize(&array, 16), Ok);
    EXPECT_EQ(arrays.Resize(&array, 15), Unexpected);
    std::uint32_t count = 0;
    EXPECT_EQ(arrays.GetSize(&array, &count), Ok);
    EXPECT_EQ(count, 16u);
    void* element = nullptr;
    EXPECT_EQ(arrays.GetElement(&array, 2, &element), Ok);
    EXPECT_EQ(element, &array[2]);
    EXPECT_EQ(arrays.GetElement(&array, 16, &element), InvalidArgument);

    yva::range_t<std::uint8_t> range{array.data(), array.data() + 5};
    const yva::SerVectorHelper& ranges = yva::rangeHelper<std::uint8_t>;
    // A range doesn't own its elements, so it can't grow from 5 to 6; shrinking to 3 just moves
    // its end.
    EXPECT_EQ(ranges.Resize(&range, 6), Unexpected);
    EXPECT_EQ(ranges.Resize(&range, 3), Ok);
    EXPECT_EQ(range.end, array.data() + 3);
}

TEST(VectorHelperTest, ACountThatIsTooLargeIsNeitherCutNorSent) {
    // The distance is 2^32 elements of one byte, one more than the largest 32-bit count. Cut to 32
    // bits it would pass for 0, an empty vector.
    const std::uintptr_t begin = 0x1000, end = begin + (std::uintptr_t{1} << 32);
    const std::uintptr_t vector[] = {begin, end, end, 0};  // nobody looks at the elements
    std::uint32_t count = 7;
    EXPECT_EQ(yva::vectorHelper<std::uint8_t>.GetSize(vector, &count), InvalidSize);
    EXPECT_EQ(count, 7u);

    constexpr yva::FieldEntry fields[] = {yva::Field<yva::vector_t<std::uint8_t>>("bytes", 0), yva::endOfFields};
    // The one field lies at offset 0, so the same words serve as a whole record, and the
    // serializer has to pass on the failure without handing out a buffer.
    const yva::TypeDescriptor type{.fields = fields};
    host::Allocator allocator;
    host::MetaInfoProvider provider;
    std::uint8_t* data = nullptr;
    EXPECT_EQ(host::Serializer(provider, allocator).Serialize(vector, &type, &allocator, &data, &count), InvalidSize);
    EXPECT_EQ(data, nullptr);
}

TEST(VectorHelperTest, RefusesNullPointers) {
    yva::vector_t<Element> vector;
    std::uint32_t number = 0;
    void* element = nullptr;
    const std::initializer_list<const yva::SerVectorHelper*> helpers = {
        &yva::vectorHelper<Element>, &yva::rangeHelper<Element>, &yva::arrayHelper<std::uint8_t, 2>};
    // One vector stands in for all three kinds of container, as it is passed just where the result
    // pointer is null. A null container is refused even for a resize to 0.
    for (const yva::SerVectorHelper* helper : helpers) {
        EXPECT_EQ(helper->Resize(nullptr, 0), InvalidArgument);
        EXPECT_EQ(helper->GetSize(nullptr, &number), InvalidArgument);
        EXPECT_EQ(helper->GetSize(&vector, nullptr), InvalidArgument);
        EXPECT_EQ(helper->GetElement(nullptr, 0, &element), InvalidArgument);
        EXPECT_EQ(helper->GetElement(&vector, 0, nullptr), InvalidArgument);
        EXPECT_EQ(helper->GetElementDescriptor(nullptr), InvalidArgument);
        EXPECT_EQ(helper->GetElementSize(nullptr), InvalidArgument);
    }
}

}  // namespace
