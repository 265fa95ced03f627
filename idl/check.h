#pragma once

#include "idl/program.h"

namespace idl {

// Finds the faults that the C++ compiler would miss, or report in generated code only.
void Check(const Program& program, Faults& faults);

}  // namespace idl
