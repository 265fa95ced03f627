#pragma once

#include <map>
#include <span>

#include "tests/fuzz/input.h"
#include "tests/support/calls.h"

namespace test {

// A client and a target that are busy while a call runs: they call each other, subscribe, keep and release objects, and
// lose their connection. Each byte of the input says what they do next.
class NestedCalls {
public:
    using Interfaces = std::span<const ProxyStubTableRow* const>;

    NestedCalls(host::Host& host, Interfaces interfaces, const host::ConnectionOptions& options, Input& input);

    // Starts with a call of this method. At the end, both sides have released everything.
    void Run(const ProxyStubTableRow& interface, std::size_t method);

private:
    using Object = yva::intrusive_ptr<yva::IObject>;
    struct Known {
        const ProxyStubTableRow* interface;  // null: nobody here can call it
        Object object;
    };
    // A call that the target is working on.
    struct Served {
        Controller controller;
        Known argument;
        bool refuses = false;
        bool isDone = false;
    };

    void Act(Served& call);
    void Call(Object proxy, const ProxyStubTableRow& interface, std::size_t method);
    void Serve(std::uint32_t iid);
    void Do(Served& call);
    void Connect();
    const ProxyStubTableRow* Find(std::uint32_t iid) const;
    yva::IObject& ClientsObject(std::uint32_t iid, std::size_t number);

    host::Host& host_;
    const Interfaces interfaces_;
    const host::ConnectionOptions options_;
    Input& input_;

    AnyObject anyObject_;
    RecordingConnection recorder_;  // answers for the target and for the client's objects
    std::map<std::pair<std::uint32_t, std::size_t>, Object> clientsObjects_;
    Known target_;
    std::vector<Object> subscribed_;
    std::vector<Known> kept_;
    host::Connection connection_;
    Object proxy_;
    int depth_ = 0;
};

}  // namespace test
