#pragma once

#include "tests/support/calls.h"

namespace test {

// Sends whatever a hostile peer could send: requests to the stub of any interface, and replies to its proxy. The input
// says how the message differs from a valid one, so that interesting faults are only a few changes away. It starts with
// the interface, the method, the options and the null flags: two bytes each, except for the options, which are one.
// With some options the messages are valid, and there are calls within calls instead.
class Attacker {
public:
    void Run(const std::uint8_t* data, std::size_t size);

    const std::vector<const ProxyStubTableRow*>& interfaces() const { return interfaces_; }

private:
    void Fill(Arguments& arguments, const Signature& signature, const yva::TypeDescriptor* list, std::size_t number);

    host::Host host_{test::module};
    const std::vector<const ProxyStubTableRow*> interfaces_ = AllInterfaces(host_);
    const std::vector<const yva::TypeDescriptor*> types_ = AllTypes(host_);
};

}  // namespace test
