#pragma once

#include "idl/program.h"

namespace idl {

// Refuses what the C++ compiler would take, or refuse without naming the definition, but no host could read.
void Check(const Program& program, Faults& faults);

}  // namespace idl
