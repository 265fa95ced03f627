#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// The C++ of a definition file: a header for its users, and a source with its descriptors, proxies and stubs. The file
// that has the component's name also gets the tables of the component.
std::string WriteHeader(const Program& program, const File& file);
std::string WriteSource(const Program& program, const File& file);

// The list of all components: a header for hosts, with the class ids, and a source for the module.
std::string WriteComponentsHeader(const Program& program);
std::string WriteComponentsSource(const Program& program);

}  // namespace idl
