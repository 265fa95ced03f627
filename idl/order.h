#pragma once

#include <map>
#include <vector>

#include "idl/program.h"

namespace idl {

// In C++, a definition comes after everything that it contains or derives from.

// The files that a file's definitions need for this, each with a type that needs it.
std::map<const File*, const Type*> FilesNeeded(const File& file);

// The records and interfaces of a file, each after those that it needs.
std::vector<const Record*> OrderedRecords(const File& file);
std::vector<const Interface*> OrderedInterfaces(const File& file);

// Finds definitions that contain themselves, and files that need each other. Returns whether there are none.
bool CheckCircles(const Program& program, Faults& faults);

}  // namespace idl
