#pragma once

#include "idl/program.h"

namespace idl {

// An area is a C++ namespace in the list of a registry. It stands for the records in that namespace, and for the policy
// values of all types that their members have.

bool IsArea(const Program& program, const Table::Row& row);

// Replaces the areas of a table by their rows. The records of the whole table come first, then all policy values.
void ReplaceAreas(const Program& program, Table& table, Faults& faults);

}  // namespace idl
