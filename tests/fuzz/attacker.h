#pragma once

#include <map>

#include "tests/support/calls.h"

namespace test {

// Sends whatever a hostile peer could send: requests to the stub of any interface, replies to its proxy. An input says
// how the message differs from a valid one, so that the interesting faults are never many changes away. It begins with
// the interface, the method, the options and the null flags: two bytes each, but one for the options.
class Attacker {
public:
    void Run(const std::uint8_t* data, std::size_t size);

    const std::vector<const ProxyStubTableRow*>& interfaces() const { return interfaces_; }

private:
    struct Messages {
        std::string request, reply;
    };
    // Valid messages of a method, without the null flags.
    const Messages& ValidMessages(const MethodRow& method);

    host::Host host_{test::module};
    const std::vector<const ProxyStubTableRow*> interfaces_ = AllInterfaces(host_);
    const std::vector<const yva::TypeDescriptor*> types_ = AllTypes(host_);
    std::map<const MethodRow*, Messages> known_;
};

}  // namespace test
