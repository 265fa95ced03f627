#include "tests/fuzz/attacker.h"

namespace test {
namespace {

using yva::rope_v1::Node;

class Input {
public:
    Input(const std::uint8_t* data, std::size_t size) : at_(data), end_(data + size) {}

    bool empty() const { return at_ == end_; }
    std::uint8_t Byte() { return empty() ? 0 : *at_++; }
    std::uint16_t Word() {
        const std::uint8_t low = Byte();
        return static_cast<std::uint16_t>(low | Byte() << 8);
    }
    std::string Text(std::size_t size) {
        const auto* begin = at_;
        at_ += std::min<std::size_t>(size, end_ - at_);
        return {begin, at_};
    }

private:
    const std::uint8_t* at_;
    const std::uint8_t* end_;
};

struct Piece {
    std::string data;
    std::uint32_t stream = Node::RequestData;
};

// The message as the input changes it: each step is a byte, its upper three bits the kind, its lower ones a count.
std::vector<Piece> Change(std::string_view valid, Input& input, const std::vector<const yva::TypeDescriptor*>& types) {
    std::vector<Piece> pieces(1);
    const auto take = [&](std::size_t count) {
        const std::string_view taken = valid.substr(0, count);
        valid.remove_prefix(taken.size());
        return taken;
    };
    const auto add = [&](std::uint32_t word) {
        pieces.back().data.append(reinterpret_cast<const char*>(&word), sizeof(word));
    };
    while (!input.empty()) {
        const std::uint8_t step = input.Byte();
        const std::size_t count = (step & 31) == 31 ? std::string::npos : step & 31;
        switch (step >> 5) {
            case 0:
                pieces.back().data += take(count);
                break;
            case 1:
                take(count);
                break;
            case 2:
                pieces.back().data += input.Text(count);
                break;
            case 3:
                add(static_cast<std::uint32_t>(types[input.Word() % types.size()]->id));
                break;
            case 4:
                add(std::uint32_t{input.Word()} << (count & 16));
                break;
            case 5:
                pieces.emplace_back();
                break;
            case 6:
                pieces.push_back({input.Text(count), Node::RequestData | Node::SkipMark});
                pieces.emplace_back();
                break;
            case 7:
                pieces.push_back({input.Text(count), input.Byte()});
                pieces.emplace_back();
                break;
        }
    }
    pieces.back().data += valid;
    return pieces;
}

}  // namespace

const Attacker::Messages& Attacker::ValidMessages(const MethodRow& method) {
    const auto [entry, isNew] = known_.try_emplace(&method);
    if (isNew && method.signature) {
        const auto sample = [&](const yva::TypeDescriptor* list) {
            Arguments arguments(host_, *method.signature);
            arguments.Fill(list);
            return arguments.Bytes(list);
        };
        entry->second = {sample(method.signature->servedRequest), sample(method.signature->servedReply)};
    }
    return entry->second;
}

void Attacker::Run(const std::uint8_t* data, std::size_t size) {
    Input input(data, size);
    const ProxyStubTableRow& interface = *interfaces_[input.Word() % interfaces_.size()];
    const std::uint16_t methodId = input.Word();
    const std::uint8_t options = input.Byte();
    const std::uint32_t nullFlags = input.Word() << ((options & 32) != 0 ? 16 : 0);
    const bool nulls = (options & 1) != 0;
    const bool ropes = (options & 2) != 0;
    const bool attacksProxy = (options & 4) != 0;
    host_.tracer.SetLevel((options & 8) != 0 ? 1000 : 0);

    if (interface.methods.empty()) return;
    const std::size_t index = (methodId & RemoteCallHeader::IndexMask) % interface.methods.size();
    const MethodRow& method = interface.methods[index];
    // An interface whose calls are made by hand is attacked by ids beyond its last one.
    if (!method.signature && (attacksProxy || (options & 16) == 0)) return;
    const Messages& valid = ValidMessages(method);
    // The message as the input wants it. What is sound around it has no nulls.
    const auto change = [&](const std::string& message) {
        std::vector<Piece> pieces = Change(message, input, types_);
        if (nulls) pieces.back().data.append(reinterpret_cast<const char*>(&nullFlags), sizeof(nullFlags));
        return pieces;
    };

    const long blocks = host_.allocator.blocks();
    {
        Relay relay(host_, interface, {.ropes = ropes, .nulls = nulls});
        relay.recorder.reply = valid.reply + std::string(nulls ? 4 : 0, '\0');
        if (attacksProxy) {
            Arguments arguments(host_, *method.signature);
            arguments.Fill(method.signature->servedRequest);
            for (Piece& piece : change(valid.reply)) {
                relay.recorder.pieces.push_back(std::move(piece.data));
            }
            if (!ropes) {
                relay.recorder.reply.clear();
                for (const std::string& piece : std::exchange(relay.recorder.pieces, {})) relay.recorder.reply += piece;
            }
            method.call(relay.proxy.get(), arguments.slots());
            // Whatever came, the caller can use what it has.
            arguments.Bytes(method.signature->servedReply);
        } else {
            // Each piece has its own block, so that reading behind its end shows.
            std::vector<std::vector<char>> memory;
            std::vector<Node> nodes;
            for (const Piece& piece : change(valid.request)) {
                const auto& copy = memory.emplace_back(piece.data.begin(), piece.data.end());
                nodes.push_back(Node::Leaf(copy.data(), copy.size(), piece.stream));
            }
            const Node request = Node::Composite(nodes);
            yva::rope_v1::Writer reply;
            // Method ids beyond the last are tried as they are.
            const std::uint16_t id = (options & 16) != 0 ? methodId : index | (methodId & 0xf000);
            relay.connection.client.SendReceive(1, id, &request, &reply);
        }
        relay.connection.server.Disconnect();
        relay.connection.client.Disconnect();
        relay.proxy = nullptr;
        EXPECT_EQ(relay.object.references(), 0u);
    }
    EXPECT_EQ(host_.allocator.blocks(), blocks);
    if ((options & 8) != 0) host_.tracer.TakeLines();
}

}  // namespace test
