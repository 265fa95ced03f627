#pragma once

#include "idl/program.h"

namespace idl {

// Finds the faults that the C++ compiler would let pass, or would report without naming the definition.
void Check(const Program& program, Faults& faults);

}  // namespace idl
