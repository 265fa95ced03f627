#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// Shows every record and interface with this name or id, as it is defined, but with the offsets and sizes of members
// and the positions of methods. The id may be hexadecimal, as in definitions, or decimal, as in traces.
std::string Show(const Program& program, const std::string& wanted);

}  // namespace idl
