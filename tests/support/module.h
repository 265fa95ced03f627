#pragma once

#include <span>
#include <vector>

#include "host/host.h"
#include "yva/rtl/module.h"
#include "yva/util/rtl_impl/remote/proxy_stub_factory.h"

// The module that the tests are linked with. It also has a component from tests/definitions, with arguments of every
// form, and the host's own descriptions of records.
namespace test {

extern const host::Module module;

// What a service leaves in its out parameters when it fails. Whoever uses it ends the process.
inline void* const garbage = reinterpret_cast<void*>(8);

// The interfaces of all components, each once.
std::vector<const yva::remoting::ProxyStubTableRow*> AllInterfaces(host::Host& host);
// All types that the registries and the arguments of methods lead to, by themselves or through other types.
std::vector<const yva::TypeDescriptor*> AllTypes(host::Host& host);

}  // namespace test
