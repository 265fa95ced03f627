/*
 * Tests reading a rope, a tree of nodes whose leaves point to pieces of bytes, as one sequence,
 * and building one with a writer. Assign visits the rope and gathers the pieces of request data;
 * Read, Seek, Rest and ReadTrailingWord then work on one shared position and total length. The
 * ropes are spread over nodes, carry skip marks, mix in other streams or change between visits.
 * The last tests read through a stream interface and check what a writer does with the bytes it is
 * given.
 */
#include "yva/util/rtl_impl/remote/rope.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/support/memory.h"

namespace {

using yva::remoting::SequentialRopeStreamReader;
using yva::rope_v1::Node;
using namespace yva::result;

std::string ReadAll(SequentialRopeStreamReader& reader) {
    // Asks for five bytes more than are left, so a Read that went past the end would show up in
    // the text.
    std::string text(reader.remaining() + 5, '?');
    text.resize(reader.Read(text.data(), text.size()));
    return text;
}

Node Leaf(std::string_view text, std::uint32_t streamWord = Node::RequestData) {
    return Node::Leaf(text.data(), text.size(), streamWord);
}

TEST(RopeTest, ReadsTheRequestDataOfAnyRopeAsOne) {
    // A marked leaf adds no bytes of its own; its length says how many of the request bytes after
    // it are dropped. So xxx before abcde leaves de, and xxxxx before ab, cd and ef uses up two
    // leaves and the e, which leaves f.
    constexpr std::uint32_t skip = Node::RequestData | Node::SkipMark;
    // The empty node and the leaf of stream 999 add nothing, so this reads as cdef.
    const Node inner[] = {Leaf("cd"), Node(), Leaf("other", 999), Leaf("ef")};
    struct Case {
        const char* name;
        std::vector<Node> nodes;
        std::string_view text;
    };
    const Case cases[] = {
        {"nothing", {}, ""},
        {"one leaf", {Leaf("abc")}, "abc"},
        {"leaves within leaves", {Leaf("ab"), Node::Composite(inner), Leaf("g")}, "abcdefg"},
        {"more leaves than usual", {Leaf("a"), Leaf("b"), Leaf("c"), Leaf("d"), Leaf("e"), Leaf("f")}, "abcdef"},
        {"a skip within a leaf", {Leaf("xxx", skip), Leaf("abcde")}, "de"},
        {"a skip over leaves", {Leaf("xxxxx", skip), Leaf("ab"), Leaf("cd"), Leaf("ef")}, "f"},
        {"a skip of just one leaf", {Leaf("xx", skip), Leaf("ab"), Leaf("cd")}, "cd"},
        {"a skip of another stream", {Leaf("xx", 999 | Node::SkipMark), Leaf("ab")}, "ab"},
        {"a skip with nothing after it", {Leaf("ab"), Leaf("xx", skip)}, "ab"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        SequentialRopeStreamReader reader;
        ASSERT_EQ(reader.Assign(Node::Composite(each.nodes)), Ok);
        EXPECT_EQ(reader.total(), each.text.size());
        EXPECT_EQ(ReadAll(reader), each.text);
        // The end counts as a position too: Seek succeeds there and Rest is empty.
        for (std::size_t position = 0; position <= each.text.size(); ++position) {
            // The reader can go to any position, and shows the rest without moving.
            EXPECT_EQ(reader.Seek(position), Ok);
            EXPECT_EQ(reader.position(), position);
            std::span<const std::uint8_t> rest;
            EXPECT_EQ(reader.Rest(rest), Ok);
            EXPECT_EQ(std::string(rest.begin(), rest.end()), each.text.substr(position));
            EXPECT_EQ(reader.remaining(), each.text.size() - position);
            EXPECT_EQ(ReadAll(reader), each.text.substr(position));
        }
        // One past the end is refused, and the position stays where the last ReadAll left it.
        EXPECT_EQ(reader.Seek(each.text.size() + 1), InvalidArgument);
        EXPECT_EQ(reader.position(), each.text.size());
        yva::vector_t<std::uint8_t> flat{1, 2, 3};
        EXPECT_EQ(yva::remoting::ReadStreamToVector(Node::Composite(each.nodes), flat), Ok);
        EXPECT_EQ(std::string(flat.begin(), flat.end()), each.text);
    }
}

// Exceptions may not pass through the host's functions.
void VisitManyPieces(yva::rope_v1::IChunkVisitor* visitor, const Node*, const std::uint32_t*) noexcept {
    static constexpr std::uint8_t piece = 0;
    // Nine pieces are more than the reader can hold without allocating, and with a limit of zero
    // that fails. The visitor has to note the failure for Assign to report, because an exception
    // leaving this noexcept function would end the program.
    for (int i = 0; i < 9; ++i) visitor->Visit(&piece, &piece + 1, Node::RequestData);
}

TEST(RopeTest, RunsOutOfMemoryWithoutAnException) {
    Node rope;
    rope.visit = VisitManyPieces;
    SequentialRopeStreamReader reader;
    const test::MemoryLimit none(0);
    EXPECT_EQ(reader.Assign(rope), OutOfMemory);
}

// A host makes the pieces as they are visited, and may make others each time.
TEST(RopeTest, HoldsNoMoreThanItHasRoomFor) {
    // Static, so that the visiting lambda can use it without a capture. A visit takes the front
    // entry and removes it: the first pass over the rope sees ab, the second the other text.
    static std::vector<std::string_view> visits;
    Node rope;
    rope.visit = [](yva::rope_v1::IChunkVisitor* visitor, const Node*, const std::uint32_t*) {
        for (int i = 0; i < 6; ++i) Leaf(visits.front()).Accept(*visitor);
        visits.erase(visits.begin());
    };
    for (const std::string_view second : {"ab", "a", "abcdef", ""}) {
        visits = {"ab", second};
        SequentialRopeStreamReader reader;
        ASSERT_EQ(reader.Assign(rope), Ok);
        std::string all;
        for (int i = 0; i < 6; ++i) all += second;
        // The first visit finds 6 * 2 = 12 bytes and sets the room, and the second delivers the
        // data. Six times abcdef would be 36 bytes and is cut to 12, while six times a gives just
        // 6.
        EXPECT_EQ(ReadAll(reader), all.substr(0, 12));
    }
}

TEST(RopeTest, CutsTheTrailingWordOff) {
    const Node spread[] = {Leaf("ab12"), Leaf("3"), Leaf("4")};
    SequentialRopeStreamReader reader;
    ASSERT_EQ(reader.Assign(Node::Composite(spread)), Ok);
    char first = 0;
    reader.Read(&first, 1);
    std::uint32_t word = 0;
    // The last four bytes, 1234, come from three leaves and are read as a little-endian word,
    // 0x34333231. The total drops from 6 to 2 and the position stays at 1, so b is still to be
    // read.
    EXPECT_EQ(reader.ReadTrailingWord(word), Ok);
    EXPECT_EQ(word, 0x34333231u);
    EXPECT_EQ(reader.total(), 2u);
    EXPECT_EQ(ReadAll(reader), "b");
    EXPECT_EQ(reader.ReadTrailingWord(word), InvalidSize);

    const Node whole[] = {Leaf("12"), Leaf("34")};
    SequentialRopeStreamReader other;
    ASSERT_EQ(other.Assign(Node::Composite(whole)), Ok);
    EXPECT_EQ(other.ReadTrailingWord(word), Ok);
    EXPECT_EQ(other.total(), 0u);
}

TEST(RopeTest, LeavesContiguousDataInPlace) {
    const Node parts[] = {Leaf("abc"), Leaf("def1234")};
    SequentialRopeStreamReader reader;
    ASSERT_EQ(reader.Assign(Node::Composite(parts)), Ok);
    char first[3];
    std::uint32_t word = 0;
    reader.Read(first, sizeof(first));
    reader.ReadTrailingWord(word);
    std::span<const std::uint8_t> rest;
    ASSERT_EQ(reader.Rest(rest), Ok);
    // With abc read and 1234 cut off, the rest is def, which lies within one leaf. Rest then
    // points into that leaf instead of joining pieces in a copy.
    EXPECT_EQ(rest.data(), parts[1].begin);
    EXPECT_EQ(rest.size(), 3u);
}

TEST(RopeTest, CanBeReadAsAStream) {
    const Node parts[] = {Leaf("abc"), Leaf("def")};
    yva::remoting::ScopedRopeStream stream;
    ASSERT_EQ(stream.Assign(Node::Composite(parts)), Ok);

    void* found = &stream;
    EXPECT_EQ(stream.QueryInterface(7, &found), InterfaceNotSupported);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(stream.QueryInterface(0, &found), Ok);
    EXPECT_EQ(stream.QueryInterface(0xa, &found), Ok);
    auto& taken = *static_cast<yva::remoting::IIO*>(found);
    // The stream isn't reference counted: both calls return 0, and its scope decides how long it
    // lives.
    EXPECT_EQ(taken.AddRef() + taken.Release(), 0u);

    std::uint8_t bytes[10] = {};
    std::uint32_t count = 0;
    std::uint64_t position = 0, size = 0;
    EXPECT_EQ(taken.Read(bytes, 4, &count), Ok);
    EXPECT_EQ(count, 4u);
    EXPECT_EQ(taken.GetPosition(&position), Ok);
    EXPECT_EQ(position, 4u);
    EXPECT_EQ(taken.GetSize(&size), Ok);
    EXPECT_EQ(size, 6u);
    // Seek on the object moves the position that the interface reads from, so the next Read starts
    // at c.
    EXPECT_EQ(stream.Seek(2), Ok);
    EXPECT_EQ(taken.Read(bytes, sizeof(bytes), &count), Ok);
    EXPECT_EQ(std::string(bytes, bytes + count), "cdef");
    // Reading at the end is no error; the count of 0 tells the caller.
    EXPECT_EQ(taken.Read(bytes, sizeof(bytes), &count), Ok);
    EXPECT_EQ(count, 0u);
    for (const auto refused : {taken.Unsupported1(), taken.Unsupported2(), taken.Unsupported3()}) {
        EXPECT_EQ(refused, NotSupported);
    }
    EXPECT_EQ(taken.NoOperation(), Ok);
}

TEST(RopeTest, AWriterOwnsWhatItIsGiven) {
    yva::rope_v1::Writer writer;
    // An empty append adds no piece, which is why three pieces are found below and not four.
    EXPECT_EQ(writer.AppendCopy({}), Ok);
    yva::vector_t<std::uint8_t> bytes{'b', 'c'};
    const std::uint8_t* block = bytes.data();
    EXPECT_EQ(writer.AppendCopy(std::span(reinterpret_cast<const std::uint8_t*>("a"), 1)), Ok);
    EXPECT_EQ(writer.AppendMove(std::move(bytes)), Ok);
    EXPECT_TRUE(bytes.empty());
    *writer.Append(1) = 'd';
    struct : yva::rope_v1::IChunkVisitor {
        void Visit(const std::uint8_t* begin, const std::uint8_t*, std::uint32_t) override { begins.push_back(begin); }
        std::vector<const std::uint8_t*> begins;
    } visitor;
    writer.root().Accept(visitor);
    ASSERT_EQ(visitor.begins.size(), 3u);
    // The rope holds the very block of the vector, so AppendMove took it over without copying.
    EXPECT_EQ(visitor.begins[1], block);
    SequentialRopeStreamReader reader;
    ASSERT_EQ(reader.Assign(writer.root()), Ok);
    EXPECT_EQ(ReadAll(reader), "abcd");
}

}  // namespace
