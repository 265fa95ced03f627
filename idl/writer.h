#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// The first line of all C++ that is made from a definition file.
std::string OriginLine(const std::string& definition);

// The C++ of a definition file: a header for its users, and a source with its descriptors, proxies and stubs. The
// source of the file with the component's name also has the component's tables.
std::string WriteHeader(const Program& program, const File& file);
std::string WriteSource(const Program& program, const File& file);

// All components together: a header with their class ids, for hosts, and a source with the list that the module
// searches.
std::string WriteComponentsHeader(const Program& program);
std::string WriteComponentsSource(const Program& program);

}  // namespace idl
