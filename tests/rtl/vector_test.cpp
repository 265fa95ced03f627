#include "yva/rtl/vector.h"

#include <gtest/gtest.h>

#include "host/services.h"
#include "yva/rtl/string.h"

namespace {

using yva::abi_v1_allocator;
using yva::string16_t;
using yva::vector_t;

// Holds others of its own type, as records do.
struct Tree {
    std::uint32_t value = 1;
    vector_t<Tree> children;
};

// Copying and default construction fail after a certain number.
struct Fragile {
    static inline int left = 0, alive = 0;
    static void Count() {
        if (left-- == 0) throw std::runtime_error("limit");
        ++alive;
    }
    Fragile() { Count(); }
    Fragile(const Fragile&) { Count(); }
    Fragile(Fragile&&) noexcept { ++alive; }
    ~Fragile() { --alive; }
};
struct ImmovableFragile : Fragile {
    ImmovableFragile() = default;
    ImmovableFragile(const ImmovableFragile&) = default;
};

TEST(VectorTest, GrowsByTheRuleThatKeepsAppendingCheap) {
    vector_t<std::uint32_t> vector;
    for (const std::size_t expected : {4, 4, 4, 4, 8, 8, 8, 8, 16}) {
        vector.push_back(7);
        EXPECT_EQ(vector.capacity(), expected);
    }
    vector_t<std::uint32_t> copy({1, 2, 3});
    EXPECT_EQ(copy.capacity(), 3u);
    copy.push_back(4);
    EXPECT_EQ(copy.capacity(), 6u);
    vector_t<std::uint32_t> much({1, 2, 3});
    much.resize(13);
    EXPECT_EQ(much.capacity(), 13u);
    EXPECT_EQ(much, (vector_t<std::uint32_t>{1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    much.resize(1);
    EXPECT_EQ(much.capacity(), 13u);
    much.reserve(20);
    EXPECT_EQ(much.capacity(), 20u);
}

TEST(VectorTest, MovesElementsThatPointIntoThemselves) {
    vector_t<string16_t> texts;
    for (int i = 0; i < 20; ++i) {
        texts.emplace_back(i % 2 ? u"short" : u"too long to lie in the string itself");
        texts.push_back(texts[0]);  // from inside the vector, even when it grows
    }
    for (std::size_t i = 0; i < texts.size(); ++i) {
        EXPECT_EQ(texts[i], i % 4 == 2 ? u"short" : u"too long to lie in the string itself");
    }
}

TEST(VectorTest, MovesElementsThatOwnSomething) {
    host::Allocator allocator;
    {
        vector_t<yva::intrusive_ptr<yva::IAllocator>> objects;
        vector_t<vector_t<std::uint8_t>> vectors;
        vector_t<Tree> trees;
        for (std::size_t i = 1; i <= 20; ++i) {
            objects.emplace_back(&allocator);
            vectors.emplace_back(abi_v1_allocator(&allocator)).resize(i);
            trees.emplace_back().children.resize(i);
            EXPECT_EQ(allocator.references(), 2 * i);
        }
        const auto copy = trees;
        for (std::size_t i = 0; i < 20; ++i) {
            EXPECT_EQ(vectors[i].size(), i + 1);
            EXPECT_EQ(copy[i].children.size(), i + 1);
            EXPECT_EQ(copy[i].children[i].value, 1u);
        }
    }
    EXPECT_EQ(allocator.references(), 0u);
    EXPECT_EQ(allocator.blocks(), 0);
}

TEST(VectorTest, KeepsBlockAndAllocatorTogether) {
    host::Allocator allocator, other;
    {
        vector_t<string16_t> source{abi_v1_allocator(&allocator)};
        source.resize(3);
        vector_t<string16_t> target{abi_v1_allocator(&other)};
        target.resize(5);

        target = source;
        EXPECT_EQ(target.allocator().get(), &allocator);
        EXPECT_EQ(target.capacity(), 3u);
        EXPECT_EQ(other.blocks(), 0);

        // The source gets the old block of the destination, without elements.
        vector_t<string16_t> moved{abi_v1_allocator(&other)};
        moved.resize(2);
        moved = std::move(source);
        EXPECT_EQ(moved.size(), 3u);
        EXPECT_TRUE(source.empty());
        EXPECT_EQ(source.capacity(), 4u);
        EXPECT_EQ(source.allocator().get(), &other);

        vector_t<string16_t> constructed(std::move(moved));
        EXPECT_EQ(moved.data(), nullptr);
        EXPECT_EQ(moved.allocator().get(), &allocator);

        const auto& itself = constructed;
        constructed = itself;
        constructed = std::move(const_cast<vector_t<string16_t>&>(itself));
        EXPECT_EQ(constructed.size(), 3u);
        constructed.assign(itself.begin() + 1, itself.end());
        EXPECT_EQ(constructed.size(), 2u);
        EXPECT_EQ(constructed.allocator().get(), &allocator);

        const vector_t<string16_t> none{abi_v1_allocator(&other)};
        EXPECT_EQ(vector_t<string16_t>(none).data(), nullptr);
        EXPECT_EQ(vector_t<string16_t>(none).allocator().get(), &other);
    }
    EXPECT_EQ(allocator.blocks() + other.blocks(), 0);
    EXPECT_EQ(allocator.references() + other.references(), 0u);
}

// The number of copies and default constructions that it takes to go from three elements to seven.
template <class Element>
void ExpectToStayAsItWas(int needed) {
    host::Allocator allocator;
    {
        Fragile::left = 1000;
        vector_t<Element> vector{abi_v1_allocator(&allocator)};
        vector.resize(3);
        const auto unchanged = [&] {
            EXPECT_EQ(vector.size(), 3u);
            EXPECT_EQ(vector.capacity(), 4u);
            EXPECT_EQ(Fragile::alive, 3);
            EXPECT_EQ(allocator.blocks(), 1);
        };
        for (int limit = 0; limit < needed; ++limit) {
            Fragile::left = limit;
            EXPECT_THROW(vector.resize(7), std::runtime_error);
            unchanged();
        }
        for (const int limit : {0, 1, 2}) {
            Fragile::left = limit;
            EXPECT_THROW(vector.assign(vector.begin(), vector.end()), std::runtime_error);
            unchanged();
            Fragile::left = limit;
            EXPECT_THROW(vector_t<Element>{vector}, std::runtime_error);
            unchanged();
        }
        allocator.FailAfter(0);
        EXPECT_THROW(vector.resize(7), std::bad_alloc);
        EXPECT_THROW(vector.reserve(5), std::bad_alloc);
        EXPECT_THROW(vector_t<Element>{vector}, std::bad_alloc);
        allocator.FailAfter(-1);
        unchanged();

        Fragile::left = needed;
        vector.resize(7);
        EXPECT_EQ(Fragile::alive, 7);
    }
    EXPECT_EQ(Fragile::alive, 0);
    EXPECT_EQ(allocator.blocks(), 0);
}

TEST(VectorTest, StaysAsItWasWhenAnElementOrMemoryFails) {
    ExpectToStayAsItWas<Fragile>(4);
    ExpectToStayAsItWas<ImmovableFragile>(7);
}

TEST(VectorTest, RefusesImpossibleSizes) {
    vector_t<std::uint64_t> vector{1};
    const auto expect = [&](auto work, const char* message) {
        try {
            work();
            FAIL() << message;
        } catch (const std::length_error& error) {
            EXPECT_STREQ(error.what(), message);
        }
        EXPECT_EQ(vector.size(), 1u);
    };
    expect([&] { vector.resize(SIZE_MAX / 8 + 1); }, "vector::append");
    expect([&] { vector.reserve(SIZE_MAX / 8 + 1); }, "vector::reserve");
    expect([&] { vector_t<std::uint64_t>::WithRoom(SIZE_MAX / 8 + 1, {}); }, "construct");
}

TEST(VectorTest, TakesOverABlockOfItsAllocator) {
    host::Allocator allocator;
    auto* block = static_cast<std::uint8_t*>(allocator.Allocate(5));
    {
        const vector_t<std::uint8_t> bytes(block, 5, abi_v1_allocator(&allocator));
        EXPECT_EQ(bytes.data(), block);
        EXPECT_EQ(bytes.size(), 5u);
    }
    EXPECT_EQ(allocator.blocks(), 0);
}

}  // namespace
