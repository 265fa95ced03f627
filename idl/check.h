#pragma once

#include <map>

#include "idl/program.h"

namespace idl {

// The ids that are taken, and where. Hosts know everything by its id alone, so they are the same for all components.
using Ids = std::map<unsigned long, Position>;

// Refuses what the C++ compiler would take, or refuse without naming the definition, but no host could read. Throws
// Error at the first fault.
void Check(const Program& program, Ids& ids);

}  // namespace idl
