#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "yva/rtl/object.h"
#include "yva/rtl/result.h"
#include "yva/rtl/vector.h"

// Requests and replies travel as ropes: ranges of bytes that stay where they are, linked together and each marked with
// its stream. Hosts share the layouts of nodes and writers.
namespace yva::rope_v1 {

struct IChunkVisitor {
    virtual void Visit(const std::uint8_t* begin, const std::uint8_t* end, std::uint32_t streamWord) = 0;

protected:
    ~IChunkVisitor() = default;
};

struct Node {
    using VisitFunction = void (*)(IChunkVisitor* visitor, const Node* node, const std::uint32_t* streamWord);

    // The stream that the module writes and reads.
    static constexpr std::uint32_t RequestData = 1;
    // Added to a stream: the reader skips as many bytes of the following data as this node holds.
    static constexpr std::uint32_t SkipMark = 0x80000000;

    const void* begin = nullptr;
    const void* end = nullptr;
    VisitFunction visit = VisitNothing;
    std::uint64_t context = 0;
    std::uint32_t streamWord = 0;
    std::uint32_t padding = 0;

    static Node Leaf(const void* data, std::size_t size, std::uint32_t streamWord = RequestData) {
        return {data, static_cast<const std::uint8_t*>(data) + size, VisitLeaf, 0, streamWord, 0};
    }
    static Node Composite(std::span<const Node> children) {
        return {children.data(), children.data() + children.size(), VisitChildren, 0, 0, 0};
    }

    void Accept(IChunkVisitor& visitor) const { visit(&visitor, this, &streamWord); }

private:
    static void VisitNothing(IChunkVisitor*, const Node*, const std::uint32_t*) {}
    static void VisitLeaf(IChunkVisitor* visitor, const Node* node, const std::uint32_t* streamWord);
    static void VisitChildren(IChunkVisitor* visitor, const Node* node, const std::uint32_t* streamWord);
};
static_assert(sizeof(Node) == 40);

// A rope that owns its data. If memory runs out, it says so in its result and keeps what it has.
class Writer {
public:
    Writer() {}  // not constexpr: GCC would clear the whole object with a slow instruction
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    const Node& root() const { return root_; }

    // Room for so many bytes at the end of the rope, to be filled by the caller; null when there is no memory.
    std::uint8_t* Append(std::size_t size);
    result_t AppendCopy(std::span<const std::uint8_t> data);
    result_t AppendMove(vector_t<std::uint8_t>&& data);
    // For data that lives as long as the module: it isn't copied.
    result_t AppendConstant(std::span<const std::uint8_t> data);
    // Takes over a block that came from the allocator, even if this fails.
    result_t AppendBlock(std::uint8_t* block, std::size_t size, IAllocator* allocator);

private:
    Node root_;
    vector_t<Node> nodes_;
    vector_t<vector_t<std::uint8_t>> buffers_;
};
static_assert(sizeof(Writer) == 104);

}  // namespace yva::rope_v1

namespace yva::remoting {

// Reads the data of a rope as one sequence, in place.
class SequentialRopeStreamReader : private rope_v1::IChunkVisitor {
public:
    SequentialRopeStreamReader() = default;
    SequentialRopeStreamReader(const SequentialRopeStreamReader&) = delete;
    SequentialRopeStreamReader& operator=(const SequentialRopeStreamReader&) = delete;

    // Call it once, on a new reader. Only a rope of many pieces takes memory, and can end in OutOfMemory.
    result_t Assign(const rope_v1::Node& rope);

    std::uint64_t total() const { return total_; }
    std::uint64_t position() const { return position_; }
    std::uint64_t remaining() const { return total_ - position_; }

    std::size_t Read(void* destination, std::size_t size);
    // Goes to any position; InvalidArgument if that is beyond the end.
    result_t Seek(std::uint64_t position);
    // Reads the last word of the stream and cuts it off. Only a word in several pieces takes memory, and can end in
    // OutOfMemory.
    result_t ReadTrailingWord(std::uint32_t& word);

    // Shows the rest as one piece, without moving. It is copied only if it lies in several pieces.
    result_t Rest(std::span<const std::uint8_t>& rest);

private:
    struct Chunk {
        const std::uint8_t* begin;
        const std::uint8_t* end;
        std::size_t size() const { return end - begin; }
    };

    void Visit(const std::uint8_t* begin, const std::uint8_t* end, std::uint32_t streamWord) final;
    // Few messages need these. They stay functions of their own, because inline they would slow down all others.
    [[gnu::cold, gnu::noinline]] result_t Join(const rope_v1::Node& rope);  // makes one chunk of all data
    [[gnu::cold, gnu::noinline]] result_t JoinChunks();
    [[gnu::cold, gnu::noinline]] void VisitMore(const std::uint8_t* begin, const std::uint8_t* end);
    void Skip(std::size_t size);

    // Most messages are one or two chunks. Where there are more than four, a second visit joins them.
    static constexpr std::size_t maximumChunks = 4, tooManyChunks = maximumChunks + 1;
    Chunk chunks_[maximumChunks];
    std::size_t count_ = 0;
    vector_t<std::uint8_t> joined_;
    std::uint64_t position_ = 0;
    std::size_t current_ = 0;  // the chunk where the reader is, and how much of it is read
    std::size_t offset_ = 0;
    std::uint64_t total_ = 0;
    std::uint64_t skipped_ = 0;  // during a visit: how many bytes are still to be skipped
};

// A stream of bytes, as the rest of the product knows it.
struct IIO : IObject {
    static constexpr std::uint32_t iid = 0xa;
    virtual result_t Read(std::uint8_t* buffer, std::uint32_t size, std::uint32_t* read) = 0;
    virtual result_t Unsupported1() = 0;
    virtual result_t Unsupported2() = 0;
    virtual result_t GetPosition(std::uint64_t* position) = 0;
    virtual result_t GetSize(std::uint64_t* size) = 0;
    virtual result_t Unsupported3() = 0;
    virtual result_t NoOperation() = 0;
};

// A reader for calls that are written by hand and pass their data on as a stream. It ends with its scope, even if
// somebody still holds a reference.
class ScopedRopeStream final : public IIO, public SequentialRopeStreamReader {
public:
    using SequentialRopeStreamReader::Read;

    std::uint32_t AddRef() override { return 0; }
    std::uint32_t Release() override { return 0; }
    result_t QueryInterface(std::uint32_t iid, void** out) override;
    result_t Read(std::uint8_t* buffer, std::uint32_t size, std::uint32_t* read) override;
    result_t Unsupported1() override { return result::NotSupported; }
    result_t Unsupported2() override { return result::NotSupported; }
    result_t GetPosition(std::uint64_t* position) override;
    result_t GetSize(std::uint64_t* size) override;
    result_t Unsupported3() override { return result::NotSupported; }
    result_t NoOperation() override { return result::Ok; }
};

// Copies the data of a rope into one vector.
result_t ReadStreamToVector(const rope_v1::Node& rope, vector_t<std::uint8_t>& data);

}  // namespace yva::remoting
