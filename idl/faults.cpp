#include "idl/faults.h"

namespace idl {

std::string Faults::Text() const {
    std::string text;
    for (const auto& [at, what] : faults_) {
        text += at.file + ":" + std::to_string(at.line) + ":" + std::to_string(at.column) + ": error: " + what + "\n";
    }
    return text;
}

}  // namespace idl
