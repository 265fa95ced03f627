#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// The C++ of a definition file: a header for its users, and a source with its descriptors, proxies and stubs. That of a
// component's own file also has the tables of the component.
std::string WriteHeader(const Program& program, const File& file);
std::string WriteSource(const Program& program, const File& file);

// What the module is made of: a header that tells a host all class ids, and the source with the list that the module
// itself goes through.
std::string WriteComponentsHeader(const Program& program);
std::string WriteComponentsSource(const Program& program);

}  // namespace idl
