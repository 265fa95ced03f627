#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// Every record and interface with this name or id, as it is defined, with the offsets and sizes of its members or the
// positions of its methods. Ids can be in hexadecimal, as in definitions, or in decimal, as in traces.
std::string Show(const Program& program, const std::string& wanted);

}  // namespace idl
