#pragma once

#include <map>
#include <vector>

#include "idl/program.h"

namespace idl {

// Whatever a definition contains or derives from has to stand before it in C++.

// The files whose definitions a file's own ones contain or derive from, each with a type for which it is needed.
std::map<const File*, const Type*> FilesNeeded(const File& file);

// The records and interfaces of a file, in an order in which each one knows what it needs.
std::vector<const Record*> OrderedRecords(const File& file);
std::vector<const Interface*> OrderedInterfaces(const File& file);

// Finds definitions that contain themselves, and files that need each other.
void CheckCircles(const Program& program, Faults& faults);

}  // namespace idl
