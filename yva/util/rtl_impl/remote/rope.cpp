/*
 * Builds ropes of memory chunks and reads them back as one sequence of bytes. Writer collects
 * nodes that point at buffers it owns or at constant data, and keeps a root over them.
 * SequentialRopeStreamReader visits a rope and notes its chunks without copying; it joins them
 * into one block only if they are too many, or if a caller needs bytes together that lie apart.
 * ScopedRopeStream offers the same reader as a stream interface.
 */
#include "yva/util/rtl_impl/remote/rope.h"

#include <algorithm>
#include <cstring>

#include "platform/platform.h"
#include "yva/rtl/exception.h"

namespace yva::rope_v1 {

void Node::VisitLeaf(IChunkVisitor* visitor, const Node* node, const std::uint32_t* streamWord) {
    visitor->Visit(static_cast<const std::uint8_t*>(node->begin), static_cast<const std::uint8_t*>(node->end),
                   *streamWord);
}

void Node::VisitChildren(IChunkVisitor* visitor, const Node* node, const std::uint32_t*) {
    const auto* end = static_cast<const Node*>(node->end);
    for (const auto* child = static_cast<const Node*>(node->begin); child != end; ++child) child->Accept(*visitor);
}

std::uint8_t* Writer::Append(std::size_t size) {
    auto* block = static_cast<std::uint8_t*>(platform::HeapAllocate(size));
    return block && Succeeded(AppendBlock(block, size, nullptr)) ? block : nullptr;
}

// Append returns a buffer that is already part of the rope, so the bytes can be filled in
// afterwards.
result_t Writer::AppendCopy(std::span<const std::uint8_t> data) {
    if (data.empty()) return result::Ok;
    std::uint8_t* buffer = Append(data.size());
    if (!buffer) return result::OutOfMemory;
    std::memcpy(buffer, data.data(), data.size());
    return result::Ok;
}

result_t Writer::AppendMove(vector_t<std::uint8_t>&& data) {
    if (data.empty()) return result::Ok;
    return ResultOf([&] {
        vector_t<std::uint8_t>& buffer = buffers_.emplace_back();
        // The swap hands over the memory without copying it, and buffers_ keeps it for the node
        // that points at it.
        buffer.swap(data);
        return AppendConstant({buffer.data(), buffer.size()});
    });
}

result_t Writer::AppendConstant(std::span<const std::uint8_t> data) {
    if (data.empty()) return result::Ok;
    return ResultOf([&] {
        nodes_.push_back(Node::Leaf(data.data(), data.size()));
        // The root holds the addresses of the nodes, and push_back may move them, so it is made
        // anew each time. The data itself isn't copied and must outlive the rope.
        root_ = Node::Composite({nodes_.begin(), nodes_.end()});
    });
}

result_t Writer::AppendBlock(std::uint8_t* block, std::size_t size, IAllocator* allocator) {
    return AppendMove(vector_t<std::uint8_t>(block, size, abi_v1_allocator(allocator)));
}

}  // namespace yva::rope_v1

namespace yva::remoting {

using rope_v1::Node;

result_t SequentialRopeStreamReader::Assign(const Node& rope) {
    rope.Accept(*this);
    return count_ != tooManyChunks ? result::Ok : Join(rope);
}

// A marked chunk isn't read; its length tells how much of the data after it to drop. After a mark
// of 6 bytes, a chunk of 4 vanishes, and the next one, of 10, loses 2 and adds 8 to the total.
void SequentialRopeStreamReader::Visit(const std::uint8_t* begin, const std::uint8_t* end, std::uint32_t streamWord) {
    if (streamWord == (Node::RequestData | Node::SkipMark)) skipped_ += end - begin;
    if (streamWord != Node::RequestData) return;
    if (skipped_ != 0) {
        const std::uint64_t skipped = std::min<std::uint64_t>(skipped_, end - begin);
        skipped_ -= skipped;
        begin += skipped;
    }
    if (begin == end) return;
    if (count_ >= maximumChunks) return VisitMore(begin, end);
    chunks_[count_++] = {begin, end};
    total_ += end - begin;
}

// The first visit only measures what the chunks have no room for, and the second one copies everything. If the host
// shows more data the second time, the rest is left out.
void SequentialRopeStreamReader::VisitMore(const std::uint8_t* begin, const std::uint8_t* end) {
    std::size_t size = end - begin;
    if (!joined_.empty()) {
        // With room for 100 bytes and 90 filled, a chunk of 30 is cut to 10.
        size = std::min(size, joined_.size() - total_);
        std::memcpy(joined_.begin() + total_, begin, size);
    }
    total_ += size;
    count_ = tooManyChunks;
}

result_t SequentialRopeStreamReader::Join(const Node& rope) {
    const std::uint64_t position = position_;
    auto* block = static_cast<std::uint8_t*>(platform::HeapAllocate(total_));
    if (block) joined_ = vector_t<std::uint8_t>(block, total_, {});
    // The second visit counts from zero. The special count sends even the first chunks to
    // VisitMore, so that all of them are copied.
    total_ = skipped_ = 0;
    count_ = tooManyChunks;
    if (block) rope.Accept(*this);
    chunks_[0] = {joined_.begin(), joined_.begin() + total_};
    count_ = 1;
    // The reader goes on where it was. If the allocation failed, it is empty and stands at 0.
    Seek(std::min(position, total_));
    return block ? result::Ok : result::OutOfMemory;
}

result_t SequentialRopeStreamReader::JoinChunks() {
    Node leaves[maximumChunks];
    for (std::size_t i = 0; i < count_; ++i) leaves[i] = Node::Leaf(chunks_[i].begin, chunks_[i].size());
    return Join(Node::Composite({leaves, count_}));
}

std::size_t SequentialRopeStreamReader::Read(void* destination, std::size_t size) {
    const std::size_t wanted = std::min<std::uint64_t>(size, remaining());
    auto* target = static_cast<std::uint8_t*>(destination);
    for (std::size_t left = wanted; left != 0;) {
        const Chunk& chunk = chunks_[current_];
        const std::size_t count = std::min(left, chunk.size() - offset_);
        std::memcpy(target, chunk.begin + offset_, count);
        target += count;
        left -= count;
        Skip(count);
    }
    return wanted;
}

// Leaves current_ at a chunk with unread bytes, or at count_ when none remain. Read relies on this
// to advance in each round. The size isn't checked, so callers must keep it within what remains.
void SequentialRopeStreamReader::Skip(std::size_t size) {
    position_ += size;
    offset_ += size;
    while (current_ < count_ && offset_ >= chunks_[current_].size()) offset_ -= chunks_[current_++].size();
}

result_t SequentialRopeStreamReader::Seek(std::uint64_t position) {
    if (position > total_) return result::InvalidArgument;
    current_ = offset_ = position_ = 0;
    Skip(position);
    return result::Ok;
}

result_t SequentialRopeStreamReader::ReadTrailingWord(std::uint32_t& word) {
    if (remaining() < sizeof(word)) return result::InvalidSize;
    // The word must lie in one piece. With chunks of 10 and 2 bytes, the last is too short, so all
    // 12 are joined; the word is then the last 4, and the total falls to 8.
    if (chunks_[count_ - 1].size() < sizeof(word)) {
        if (const result_t code = JoinChunks(); Failed(code)) return code;
    }
    Chunk& last = chunks_[count_ - 1];
    last.end -= sizeof(word);
    std::memcpy(&word, last.end, sizeof(word));
    if (last.size() == 0) --count_;
    total_ -= sizeof(word);
    return result::Ok;
}

result_t SequentialRopeStreamReader::Rest(std::span<const std::uint8_t>& rest) {
    rest = {};
    if (remaining() == 0) return result::Ok;
    // With chunks of 4 and 6 bytes, position 4 needs no copy, but position 1 has 9 bytes left and
    // only 3 of them here, so the chunks are joined. The position doesn't move, and the span is
    // valid only while the reader and the rope's memory are.
    if (remaining() > chunks_[current_].size() - offset_) {
        if (const result_t code = JoinChunks(); Failed(code)) return code;
    }
    rest = {chunks_[current_].begin + offset_, remaining()};
    return result::Ok;
}

result_t ScopedRopeStream::QueryInterface(std::uint32_t iid, void** out) {
    *out = iid == IObject::iid || iid == IIO::iid ? static_cast<IIO*>(this) : nullptr;
    return *out ? result::Ok : result::InterfaceNotSupported;
}

// A short read at the end is still Ok; the count tells how much arrived.
result_t ScopedRopeStream::Read(std::uint8_t* buffer, std::uint32_t size, std::uint32_t* read) {
    *read = static_cast<std::uint32_t>(Read(buffer, std::size_t{size}));
    return result::Ok;
}

result_t ScopedRopeStream::GetPosition(std::uint64_t* position) {
    *position = this->position();
    return result::Ok;
}

result_t ScopedRopeStream::GetSize(std::uint64_t* size) {
    *size = total();
    return result::Ok;
}

result_t ReadStreamToVector(const Node& rope, vector_t<std::uint8_t>& data) {
    SequentialRopeStreamReader reader;
    const result_t code = reader.Assign(rope);
    if (Failed(code)) return code;
    return ResultOfFilling([&] {
        data.resize(reader.total());
        reader.Read(data.data(), data.size());
    });
}

}  // namespace yva::remoting
