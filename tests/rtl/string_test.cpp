/*
 * The string type is checked in its one-byte and two-byte forms against the memory layout, growth
 * rule and error behaviour that its users rely on. Edits are compared with std::basic_string as
 * the model. Counting allocators reveal leaked blocks and references, and can be told to fail.
 * Lengths are chosen on both sides of the inline capacity, since short texts live inside the
 * object and longer ones in an allocated block.
 */
#include "yva/rtl/string.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>

#include "host/services.h"

namespace {

using yva::abi_v1_allocator;
using yva::string16_t;
using yva::string8_t;

template <class Text>
class StringTest : public testing::Test {
protected:
    using Unit = std::remove_cvref_t<decltype(Text()[0])>;
    using Model = std::basic_string<Unit>;

    // A text of this length without equal neighbours.
    static Model Sample(std::size_t length) {
        Model text;
        for (std::size_t i = 0; i < length; ++i) text += static_cast<Unit>('a' + i % 26);
        return text;
    }
    // The buffer has 16 bytes and one unit is kept for the terminator, which leaves 15 one-byte or
    // 7 two-byte units.
    static constexpr std::size_t inlineCapacity = 16 / sizeof(Unit) - 1;

    host::Allocator allocator_;
};
using Texts = testing::Types<string8_t, string16_t>;
TYPED_TEST_SUITE(StringTest, Texts);

TYPED_TEST(StringTest, IsLaidOutAsHostsExpect) {
    // Mirrors the order of the fields in memory. The assertion on the size below stops the build
    // if a field is added or grows.
    struct Seen {
        const void* data;
        std::size_t size, capacity;
        const void* allocator;
        char inlined[16];
    } seen;
    static_assert(sizeof(seen) == sizeof(TypeParam));
    // In both widths 3 units fit inline and 30 do not.
    for (const std::size_t length : {3, 30}) {
        const TypeParam text(this->Sample(length), abi_v1_allocator(&this->allocator_));
        std::memcpy(&seen, &text, sizeof(seen));
        // Computed from the text and not from the copied bytes, because the copied pointer still
        // points into the original object.
        const auto* inlined = reinterpret_cast<const char*>(&text) + offsetof(Seen, inlined);
        EXPECT_EQ(seen.data, length == 3 ? inlined : static_cast<const void*>(text.data()));
        EXPECT_EQ(seen.size, length);
        EXPECT_EQ(seen.capacity, length == 3 ? this->inlineCapacity : length);
        EXPECT_EQ(seen.allocator, &this->allocator_);
    }
}

TYPED_TEST(StringTest, GrowsByTheRuleThatKeepsAppendingCheap) {
    const auto inlined = this->inlineCapacity;
    TypeParam text;
    EXPECT_EQ(text.capacity(), inlined);
    text.append(this->Sample(inlined));
    EXPECT_EQ(text.capacity(), inlined);
    // One unit too many doubles the capacity: 15 becomes 30, and 7 becomes 14.
    text.append(this->Sample(1));
    EXPECT_EQ(text.capacity(), 2 * inlined);
    // Doubling again would give 60 or 28, less than the 116 or 108 units needed, so the capacity
    // is exactly what is needed.
    text.append(this->Sample(100));
    EXPECT_EQ(text.capacity(), inlined + 101);
    EXPECT_EQ(text[text.size()], 0);

    // A copy follows the same rule; a text of known length takes no more than it needs.
    EXPECT_EQ(TypeParam(TypeParam(this->Sample(inlined + 3))).capacity(), inlined + 3);
    // Here a real copy is made, whereas the nested temporaries above are a single construction.
    // With 18 one-byte units the copy has room for 30, and with 10 two-byte units for 14.
    const TypeParam source(this->Sample(inlined + 3));
    EXPECT_EQ(TypeParam(source).capacity(), 2 * inlined);
}

TYPED_TEST(StringTest, EditsLikeAStandardStringEvenWithItsOwnText) {
    using Model = typename TestFixture::Model;
    // The same change for the text and for its model. The model copies itself first where its own
    // text is the source, so it shows the result that overlapping memory must not disturb.
    struct Edit {
        const char* name;
        std::function<void(TypeParam&)> edit;
        std::function<void(Model&)> model;
    };
    const Edit edits[] = {
        {"append itself", [](auto& t) { t.append(t); }, [](auto& m) { m.append(Model(m)); }},
        {"append its end", [](auto& t) { t.append(t, 2, 99); }, [](auto& m) { m.append(Model(m), 2, 99); }},
        {"insert its end at the front",
         [](auto& t) {
             // The source lies in the very units that the insertion shifts or moves to a new
             // block. From "abc" comes "bcabc".
             t.insert(0, {t.data() + 1, t.size() - 1});
         },
         [](auto& m) { m.insert(0, Model(m).substr(1)); }},
        {"insert itself into its middle", [](auto& t) { t.insert(2, t); }, [](auto& m) { m.insert(2, Model(m)); }},
        {"replace by something longer", [](auto& t) { t.replace(1, 2, t); },
         [](auto& m) { m.replace(1, 2, Model(m)); }},
        {"replace by something shorter",
         [](auto& t) {
             // The source is part of the range being replaced: "abcde" becomes "ade".
             t.replace(0, 3, {t.data(), 1});
         },
         [](auto& m) { m.replace(0, 3, Model(m), 0, 1); }},
        {"assign a part of itself",
         [](auto& t) {
             // Source and destination overlap by one unit, and "abc" becomes "bc".
             t.assign({t.data() + 1, 2});
         },
         [](auto& m) { m = m.substr(1, 2); }},
        {"erase from the middle", [](auto& t) { t.erase(t.begin() + 1, t.begin() + 3); },
         [](auto& m) { m.erase(1, 2); }},
        {"resize up", [](auto& t) { t.resize(t.size() + 9); }, [](auto& m) { m.resize(m.size() + 9); }},
        {"resize down", [](auto& t) { t.resize(2); }, [](auto& m) { m.resize(2); }},
        {"append copies", [](auto& t) { t.append_copies(9, 'x'); }, [](auto& m) { m.append(9, 'x'); }},
    };
    for (const Edit& each : edits) {
        // 7 and 15 fill the inline buffers exactly, 16 is just beyond the larger one, and 40 is in
        // a block from the start.
        for (const std::size_t length : {3, 5, 7, 15, 16, 40}) {
            SCOPED_TRACE(std::string(each.name) + ", length " + std::to_string(length));
            Model expected = this->Sample(length);
            TypeParam text(expected, abi_v1_allocator(&this->allocator_));
            each.edit(text);
            each.model(expected);
            EXPECT_EQ(text, expected);
            // Comparing the texts does not cover the terminator, so it is checked apart.
            EXPECT_EQ(text.data()[text.size()], 0);
        }
    }
    EXPECT_EQ(this->allocator_.blocks(), 0);
}

TYPED_TEST(StringTest, KeepsBlockAndAllocatorTogether) {
    host::Allocator other;
    for (const std::size_t length : {2, 30}) {
        const auto content = this->Sample(length);
        TypeParam source(content, abi_v1_allocator(&this->allocator_));
        // Long enough to own a block from the other allocator, which the assignment then has to
        // give back there.
        TypeParam target(this->Sample(50), abi_v1_allocator(&other));

        // Assignment takes over the allocator of the source together with its text. Freeing the
        // old block through the new allocator would upset the counts below.
        target = source;
        EXPECT_EQ(target.allocator().get(), &this->allocator_);
        EXPECT_EQ(other.blocks(), 0);
        EXPECT_EQ(other.references(), 0u);

        // With the same allocator, the block stays if it is large enough.
        target.append(this->Sample(90));
        const auto* block = target.data();
        target = source;
        EXPECT_EQ(target.data(), block);
        EXPECT_EQ(target, source);

        // Assigning a text to itself, by copy or by move, must not free or empty it first.
        TypeParam& itself = source;
        source = itself;
        source = std::move(itself);
        EXPECT_EQ(source, content);

        TypeParam moved(std::move(source));
        // Compared with target, which still has the content, because source has just been emptied.
        EXPECT_EQ(moved, target);
        EXPECT_TRUE(source.empty());
        EXPECT_EQ(source.capacity(), this->inlineCapacity);
        // A text that was moved from keeps its allocator.
        EXPECT_EQ(source.allocator().get(), &this->allocator_);

        // The allocators differ, so swapping must exchange them along with the contents. At length
        // 30 this pairs an inline text with one in a block.
        TypeParam swapped(this->Sample(3), abi_v1_allocator(&other));
        swapped.swap(moved);
        EXPECT_EQ(swapped, content);
        EXPECT_EQ(moved, this->Sample(3));
        EXPECT_EQ(moved.allocator().get(), &other);
    }
    EXPECT_EQ(this->allocator_.blocks() + other.blocks(), 0);
    EXPECT_EQ(this->allocator_.references() + other.references(), 0u);
}

TYPED_TEST(StringTest, KeepsItsTextWhenMemoryRunsOut) {
    const auto content = this->Sample(20), longer = this->Sample(50);
    // The text has 20 units and no spare room, so each of these steps needs new memory.
    const std::function<void(TypeParam&)> growing[] = {
        [&](auto& text) { text.append(text); },        [&](auto& text) { text.insert(1, text); },
        [&](auto& text) { text.replace(0, 1, text); }, [&](auto& text) { text.assign(longer); },
        [&](auto& text) { text.resize(99); },          [&](auto& text) { TypeParam copy(text); },
    };
    for (const auto& grow : growing) {
        for (const long allowed : {0, 1, 2}) {
            TypeParam text(content, abi_v1_allocator(&this->allocator_));
            // Set after the text is built, so its own block does not use up an allowed allocation.
            this->allocator_.FailAfter(allowed);
            try {
                grow(text);
                // With none allowed, each step must fail, and with two, each must succeed. With
                // one, either outcome is accepted, but a failure has to leave the text as it was.
                EXPECT_GT(allowed, 0);
            } catch (const std::bad_alloc&) {
                EXPECT_LT(allowed, 2);
                EXPECT_EQ(text, content);
                EXPECT_EQ(text.data()[text.size()], 0);
            }
            this->allocator_.FailAfter(-1);
            // Only the block of the text itself may remain, whether the step succeeded or not.
            EXPECT_EQ(this->allocator_.blocks(), 1);
        }
    }
}

TYPED_TEST(StringTest, RefusesImpossibleArguments) {
    const auto content = this->Sample(5);
    TypeParam text(content);
    // The message tells which method refused, and the text has to be unchanged afterwards.
    const auto expect = [&](auto work, const char* message) {
        try {
            work();
            FAIL() << message;
        } catch (const std::logic_error& error) {
            EXPECT_STREQ(error.what(), message);
        }
        EXPECT_EQ(text, content);
    };
    // Added to the 5 units present, this wraps round to 0, so an unchecked sum would seem to fit.
    expect([&] { text.reserve_extra(SIZE_MAX - 4); }, "yva::basic_string_t::reserve_extra()");
    expect([&] { text.resize_extra_at(SIZE_MAX - 4, 0, 0); }, "yva::basic_string_t::resize_extra_at");
    // Position 5 would be the end of the text, and 6 is the first one outside.
    expect([&] { text.append(text, 6, 1); }, "yva::basic_string_t::append()");
    expect([&] { text.replace(6, 0, text); }, "yva::basic_string_t::replace");
    // This value does not fit into a unit of either width, so the count of appended units is 0.
    EXPECT_EQ(text.append_copies(3, 0x10000), 0u);
}

}  // namespace
