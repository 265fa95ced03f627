#include "tests/fuzz/nested_calls.h"

namespace test {

NestedCalls::NestedCalls(host::Host& host, Interfaces interfaces, const host::ConnectionOptions& options, Input& input)
    : host_(host),
      interfaces_(interfaces),
      options_(options),
      input_(input),
      recorder_(anyObject_),
      connection_(host, options) {
    recorder_.meanwhile = [this](std::uint64_t handle) { Serve(static_cast<std::uint32_t>(handle)); };
}

void NestedCalls::Run(const ProxyStubTableRow& interface, std::size_t method) {
    target_ = {&interface, MakeProxy(host_, recorder_, interface.iid, options_)};
    Connect();
    Call(proxy_, interface, method);
    Served nothing{.controller = Controller::None, .argument = {}};
    while (!input_.empty()) Act(nothing);

    kept_.clear();
    proxy_ = nullptr;
    connection_.server.Disconnect();
    EXPECT_TRUE(subscribed_.empty());
    connection_.client.Disconnect();
    recorder_.lastObject = {};
    target_ = {};
    clientsObjects_.clear();
    EXPECT_EQ(anyObject_.references(), 0u);
    EXPECT_EQ(recorder_.references(), 0u);
}

void NestedCalls::Connect() {
    const std::uint32_t iid = target_.interface->iid;
    std::uint64_t handle = 0;
    connection_.server.MarshalObject(iid, target_.object.get(), &handle);
    connection_.client.UnmarshalObject(handle, iid, proxy_.Receive());
}

const ProxyStubTableRow* NestedCalls::Find(std::uint32_t iid) const {
    const auto found = std::ranges::find(interfaces_, iid, &ProxyStubTableRow::iid);
    return found == interfaces_.end() ? nullptr : *found;
}

yva::IObject& NestedCalls::ClientsObject(std::uint32_t iid, std::size_t number) {
    if (!Find(iid)) return anyObject_;
    Object& object = clientsObjects_[{iid, number}];
    if (!object) object = MakeProxy(host_, recorder_, iid, options_);
    return *object;
}

void NestedCalls::Call(Object proxy, const ProxyStubTableRow& interface, std::size_t method) {
    if (!proxy || interface.methods.empty()) return;
    const MethodRow& row = interface.methods[method % interface.methods.size()];
    if (!row.signature) return;
    Arguments arguments(host_, *row.signature);
    arguments.Fill(row.signature->servedRequest);
    const std::size_t number = method / 16 % 2;
    for (std::size_t i = 0; i < row.signature->count; ++i) {
        const RemoteArgument3& argument = row.signature->arguments[i];
        if (argument.form == &forms::inObject) arguments.SetObject(i, ClientsObject(argument.id, number));
    }
    row.call(proxy.get(), arguments.slots());
}

void NestedCalls::Serve(std::uint32_t iid) {
    const MethodRow& method = Find(iid)->methods[recorder_.methodId & RemoteCallHeader::IndexMask];
    const auto [argumentId, argument] = std::exchange(recorder_.lastObject, {});
    Served call{.controller = method.controller, .argument = {Find(argumentId), argument}};
    if (++depth_ < 10) Act(call);
    --depth_;
    Do(call);

    Arguments answer(host_, *method.signature);
    answer.Fill(method.signature->servedReply);
    answer.result() = call.refuses ? yva::result::NotSupported : Ok;
    recorder_.reply = answer.Bytes(method.signature->servedReply) + std::string(options_.nulls ? 4 : 0, '\0');
}

// Does what the call asks for. This may happen before or after everything else that the target does.
void NestedCalls::Do(Served& call) {
    if (std::exchange(call.isDone, true) || !call.argument.object) return;
    if (call.controller == Controller::Subscribe) {
        if (!call.refuses) subscribed_.push_back(call.argument.object);
    } else if (call.controller == Controller::Unsubscribe) {
        const auto found = std::ranges::find(subscribed_, call.argument.object);
        if (found == subscribed_.end()) return;
        const Object gone = std::move(*found);
        subscribed_.erase(found);
    } else {
        kept_.push_back(call.argument);
    }
}

// Everything that happens until the call returns. The upper three bits of a byte say what, the lower five to whom.
void NestedCalls::Act(Served& call) {
    while (!input_.empty()) {
        const std::uint8_t deed = input_.Byte();
        const std::size_t number = deed & 31;
        Known last = {};
        switch (deed >> 5) {
            case 0:
                return;
            case 1:
                Call(proxy_, *target_.interface, number);
                break;
            case 2:
                if (const Known& other = call.argument; other.interface) Call(other.object, *other.interface, number);
                break;
            case 3:
                if (!kept_.empty()) last = kept_.back();
                if (last.interface) Call(last.object, *last.interface, number);
                break;
            case 4:
                if (kept_.empty()) break;
                last = std::move(kept_.back());
                kept_.pop_back();
                last = {};
                break;
            case 5:
                Do(call);
                break;
            case 6:
                call.refuses = !call.isDone;
                break;
            case 7:
                if (number % 4 == 0) connection_.server.Disconnect();
                if (number % 4 == 1) connection_.client.Disconnect();
                if (number % 4 == 2) proxy_ = nullptr;
                if (number % 4 == 3) Connect();
                break;
        }
    }
}

}  // namespace test
