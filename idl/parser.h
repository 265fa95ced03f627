#pragma once

#include <string>

#include "idl/faults.h"
#include "idl/model.h"

namespace idl {

// Reads a definition file of a component. After a fault it goes on with the next statement.
void Parse(const std::string& path, const std::string& text, File& file, Faults& faults);

}  // namespace idl
