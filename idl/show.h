#pragma once

#include <string>

#include "idl/program.h"

namespace idl {

// Every record and interface with this name or id, as its definition says it, with what that leaves to be counted: the
// offsets and sizes of members, the positions of methods. An id may be written as definitions or as traces have it.
std::string Show(const Program& program, const std::string& wanted);

}  // namespace idl
