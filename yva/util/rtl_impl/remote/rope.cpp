#include "yva/util/rtl_impl/remote/rope.h"

#include <algorithm>
#include <cstring>

#include "yva/rtl/exception.h"

namespace yva::rope_v1 {
namespace {

void VisitNothing(IChunkVisitor*, const Node*, const std::uint32_t*) {}

void VisitLeaf(IChunkVisitor* visitor, const Node* node, const std::uint32_t* streamWord) {
    visitor->Visit(static_cast<const std::uint8_t*>(node->begin), static_cast<const std::uint8_t*>(node->end),
                   *streamWord);
}

void VisitChildren(IChunkVisitor* visitor, const Node* node, const std::uint32_t*) {
    const auto* end = static_cast<const Node*>(node->end);
    for (const auto* child = static_cast<const Node*>(node->begin); child != end; ++child) child->Accept(*visitor);
}

}  // namespace

Node::Node() : visit(VisitNothing) {}

Node Node::Leaf(const void* data, std::size_t size, std::uint32_t streamWord) {
    Node node;
    node.begin = data;
    node.end = static_cast<const std::uint8_t*>(data) + size;
    node.visit = VisitLeaf;
    node.streamWord = streamWord;
    return node;
}

Node Node::Composite(std::span<const Node> children) {
    Node node;
    node.begin = children.data();
    node.end = children.data() + children.size();
    node.visit = VisitChildren;
    return node;
}

result_t Writer::AddLeaf(vector_t<std::uint8_t>&& buffer) {
    return ResultOf([&] {
        // Until its data is in place, the new node contributes nothing.
        nodes_.emplace_back();
        root_ = Node::Composite({nodes_.data(), nodes_.size()});
        buffers_.push_back(std::move(buffer));
        nodes_.back() = Node::Leaf(buffers_.back().data(), buffers_.back().size());
    });
}

std::uint8_t* Writer::Append(std::size_t size) {
    const result_t code = ResultOf([&] {
        vector_t<std::uint8_t> buffer;
        buffer.reserve(size);
        buffer.resize(size);
        if (Failed(AddLeaf(std::move(buffer)))) throw std::bad_alloc();
    });
    return Failed(code) ? nullptr : buffers_.back().data();
}

result_t Writer::AppendCopy(std::span<const std::uint8_t> data) {
    if (data.empty()) return result::Ok;
    std::uint8_t* buffer = Append(data.size());
    if (!buffer) return result::OutOfMemory;
    std::memcpy(buffer, data.data(), data.size());
    return result::Ok;
}

result_t Writer::AppendMove(vector_t<std::uint8_t>& data) {
    return data.empty() ? result::Ok : AddLeaf(std::move(data));
}

}  // namespace yva::rope_v1

namespace yva::remoting {
namespace {

using rope_v1::Node;

// Calls the function with every piece of the request data, without the bytes that skip nodes take away.
template <class Function>
class RequestDataVisitor final : public rope_v1::IChunkVisitor {
public:
    explicit RequestDataVisitor(Function function) : function_(std::move(function)) {}

    void Visit(const std::uint8_t* begin, const std::uint8_t* end, std::uint32_t streamWord) override {
        const std::uint64_t size = end - begin;
        if (streamWord == (Node::RequestData | Node::SkipMark)) {
            skip_ += size;
        } else if (streamWord == Node::RequestData) {
            const std::uint64_t skipped = std::min(skip_, size);
            skip_ -= skipped;
            if (skipped < size) function_(std::span(begin + skipped, end));
        }
    }

private:
    Function function_;
    std::uint64_t skip_ = 0;
};

}  // namespace

result_t SequentialRopeStreamReader::Assign(const Node& rope) {
    return ResultOf([&] {
        std::size_t count = 0;
        RequestDataVisitor collect([&](Chunk chunk) {
            total_ += chunk.size();
            if (count == few_.size()) {
                for (const Chunk& earlier : few_) many_.push_back(earlier);
            }
            if (count < few_.size()) {
                few_[count] = chunk;
            } else {
                many_.push_back(chunk);
            }
            ++count;
        });
        rope.Accept(collect);
        chunks_ = {count <= few_.size() ? few_.data() : many_.data(), count};
        remaining_ = total_;
    });
}

std::size_t SequentialRopeStreamReader::Read(void* destination, std::size_t size) {
    const std::size_t wanted = std::min<std::uint64_t>(size, remaining_);
    auto* target = static_cast<std::uint8_t*>(destination);
    for (std::size_t left = wanted; left != 0;) {
        const Chunk rest = chunks_[chunk_].subspan(offset_);
        const std::size_t count = std::min(left, rest.size());
        std::memcpy(target, rest.data(), count);
        target += count;
        left -= count;
        offset_ += count;
        if (offset_ == chunks_[chunk_].size()) {
            ++chunk_;
            offset_ = 0;
        }
    }
    remaining_ -= wanted;
    return wanted;
}

result_t SequentialRopeStreamReader::Seek(std::uint64_t position) {
    if (position > total_) return result::InvalidArgument;
    chunk_ = 0;
    remaining_ = total_ - position;
    while (position != 0 && position >= chunks_[chunk_].size()) position -= chunks_[chunk_++].size();
    offset_ = position;
    return result::Ok;
}

result_t SequentialRopeStreamReader::ReadTrailingWord(std::uint32_t& word) {
    if (remaining_ < sizeof(word)) return result::InvalidSize;
    const std::uint64_t position = total_ - remaining_;
    Seek(total_ - sizeof(word));
    Read(&word, sizeof(word));
    Cut(sizeof(word));
    return Seek(position);
}

void SequentialRopeStreamReader::Cut(std::uint64_t size) {
    total_ -= size;
    while (size != 0) {
        Chunk& last = chunks_.back();
        const std::size_t cut = std::min<std::uint64_t>(size, last.size());
        last = last.first(last.size() - cut);
        size -= cut;
        if (last.empty()) chunks_ = chunks_.first(chunks_.size() - 1);
    }
}

result_t SequentialRopeStreamReader::ReadRest(vector_t<std::uint8_t>& buffer, std::span<const std::uint8_t>& rest) {
    if (chunk_ + 1 == chunks_.size()) {
        rest = chunks_[chunk_].subspan(offset_);
        return result::Ok;
    }
    const std::uint64_t position = total_ - remaining_;
    const result_t code = ResultOf([&] { buffer.resize(remaining_); });
    if (Failed(code)) return code;
    Read(buffer.data(), buffer.size());
    rest = {buffer.data(), buffer.size()};
    return Seek(position);
}

result_t ReadStreamToVector(const Node& rope, vector_t<std::uint8_t>& data) {
    SequentialRopeStreamReader reader;
    const result_t code = reader.Assign(rope);
    if (Failed(code)) return code;
    return ResultOf([&] {
        data.resize(reader.total());
        reader.Read(data.data(), data.size());
    });
}

}  // namespace yva::remoting
