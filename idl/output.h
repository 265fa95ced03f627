#pragma once

#include <filesystem>

#include "idl/program.h"

namespace idl {

// Writes the C++ of all definitions into a folder, and removes that of definitions which are gone. Files that are up to
// date aren't touched, nor are those that somebody else has put there.
void WriteFiles(const Program& program, const std::filesystem::path& output);

}  // namespace idl
