#pragma once

#include <map>
#include <vector>

#include "idl/program.h"

namespace idl {

// In C++, a definition has to come after everything that it contains or derives from.

// The other files that the definitions of a file need, each with one of the types that they need it for.
std::map<const File*, const Type*> FilesNeeded(const File& file);

// The records and interfaces of a file, each after those that it needs.
std::vector<const Record*> OrderedRecords(const File& file);
std::vector<const Interface*> OrderedInterfaces(const File& file);

// Finds definitions that contain themselves, and files that need each other.
void CheckCircles(const Program& program, Faults& faults);

}  // namespace idl
