#pragma once

#include <string>

#include "idl/model.h"

namespace idl {

// Reads one definition file. Throws Error at the first fault.
File Parse(const std::string& file, const std::string& text);

}  // namespace idl
