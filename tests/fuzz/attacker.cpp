#include "tests/fuzz/attacker.h"

#include "tests/fuzz/nested_calls.h"

namespace test {
namespace {

using yva::rope_v1::Node;

struct Piece {
    std::string data;
    std::uint32_t stream = Node::RequestData;
};

// Changes a message as the input says. Each step is a byte: the
// upper three bits say what to do, the lower five how often.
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

// If a record can be of several types, the number chooses one.
void Attacker::Fill(Arguments& arguments, const Signature& signature, const yva::TypeDescriptor* list,
                    std::size_t number) {
    arguments.Fill(list);
    for (std::size_t i = 0; i < signature.count; ++i) {
        if (signature.arguments[i].form != &forms::ownedRecord) continue;
        std::vector<const yva::TypeDescriptor*> possible;
        std::ranges::copy_if(types_, std::back_inserter(possible),
                             [&](const auto* type) { return type->Is(signature.arguments[i].id); });
        arguments.SetRecord(i, *possible[number % possible.size()]);
    }
}

void Attacker::Run(const std::uint8_t* data, std::size_t size) {
    Input input(data, size);
    const ProxyStubTableRow& interface = *interfaces_[input.Word() % interfaces_.size()];
    const std::uint16_t methodId = input.Word();
    const std::uint8_t options = input.Byte();
    const std::uint32_t nullFlags = input.Word() << ((options & 32) != 0 ? 16 : 0);
    const host::ConnectionOptions connection{.ropes = (options & 2) != 0, .nulls = (options & 1) != 0};
    host_.tracer.SetLevel((options & 8) != 0 ? 1000 : 0);

    if (interface.methods.empty()) return;
    const std::size_t index = (methodId & RemoteCallHeader::IndexMask) % interface.methods.size();
    const MethodRow& method = interface.methods[index];
    // Calls that are written by hand have method ids after the last one, and are attacked through these.
    if (!method.signature && (options & (4 | 16 | 128)) != 16) return;
    const auto message = [&](const yva::TypeDescriptor* Signature::*list, std::size_t record = 0) -> std::string {
        if (!method.signature) return {};
        Arguments arguments(host_, *method.signature);
        Fill(arguments, *method.signature, method.signature->*list, record);
        return arguments.Bytes(method.signature->*list);
    };
    // Changes the message, and adds the null flags from the input.
    const auto change = [&](const std::string& valid) {
        std::vector<Piece> pieces = Change(valid, input, types_);
        if (connection.nulls) pieces.back().data.append(reinterpret_cast<const char*>(&nullFlags), sizeof(nullFlags));
        return pieces;
    };

    const long blocks = host_.allocator.blocks();
    if ((options & 128) != 0) {
        NestedCalls(host_, interfaces_, connection, input).Run(interface, index);
    } else {
        Relay relay(host_, interface, connection);
        if ((options & 4) != 0) {
            // The reply may bring a record of another type than the caller's.
            const std::uint8_t records = (options & 64) != 0 ? input.Byte() : 0;
            const Signature& signature = *method.signature;
            Arguments arguments(host_, signature);
            Fill(arguments, signature, signature.servedRequest, records & 15);
            std::vector<std::uint32_t> held;
            for (std::size_t i = 0; i < signature.count; ++i) held.push_back(arguments.slots()[i].word);
            for (Piece& piece : change(message(&Signature::servedReply, records >> 4))) {
                relay.recorder.pieces.push_back(std::move(piece.data));
            }
            if (!connection.ropes) {
                for (const std::string& piece : std::exchange(relay.recorder.pieces, {})) relay.recorder.reply += piece;
            }
            method.call(relay.proxy.get(), arguments.slots());
            // Whatever came, the caller's variables are valid.
            arguments.Bytes(signature.servedReply);
            for (std::size_t i = 0; i < signature.count; ++i) {
                if (signature.arguments[i].form != &forms::ownedRecord) continue;
                const auto& record = *static_cast<yva::any_struct_t*>(arguments.slots()[i].value);
                EXPECT_TRUE(!record.object() || record.descriptor()->Is(held[i]));
            }
        } else {
            relay.recorder.reply = message(&Signature::servedReply) + std::string(connection.nulls ? 4 : 0, '\0');
            // Each piece has its own block, so that the sanitizer sees it if somebody reads beyond the end.
            std::vector<std::vector<char>> memory;
            std::vector<Node> nodes;
            for (const Piece& piece : change(message(&Signature::servedRequest))) {
                const auto& copy = memory.emplace_back(piece.data.begin(), piece.data.end());
                nodes.push_back(Node::Leaf(copy.data(), copy.size(), piece.stream));
            }
            const Node request = Node::Composite(nodes);
            yva::rope_v1::Writer reply;
            // Raw method ids are tried as they are, even beyond the last method.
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
