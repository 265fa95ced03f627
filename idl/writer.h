#pragma once

#include <string>
#include <vector>

#include "idl/program.h"

namespace idl {

// The C++ of a definition file: a header for its users, and sources with its tables, proxies and stubs.
std::string WriteHeader(const Program& program);
std::vector<std::string> WriteSources(const Program& program, std::size_t count);

// What the module is made of: a header that tells a host all class ids, and the source with the list that the module
// itself goes through.
std::string WriteComponentsHeader(const std::vector<const File*>& files);
std::string WriteComponentsSource(const std::vector<const File*>& files);

}  // namespace idl
