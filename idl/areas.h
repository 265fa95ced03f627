#pragma once

#include "idl/program.h"

namespace idl {

// An area is a C++ namespace that stands in the list of a registry: for the records in it, and for the policy values of
// all types that their members have.

bool IsArea(const Program& program, const Table::Row& row);

// Puts the rows in the place of the areas that they stand for: records first, then all policy values.
void ReplaceAreas(const Program& program, Table& table, Faults& faults);

}  // namespace idl
