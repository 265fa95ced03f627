#include "idl/faults.h"

#include <algorithm>
#include <tuple>

namespace idl {

std::string Faults::Text() const {
    std::vector<const Error*> ordered;
    for (const Error& fault : faults_) ordered.push_back(&fault);
    std::ranges::stable_sort(
        ordered, {}, [](const Error* fault) { return std::tie(fault->at.file, fault->at.line, fault->at.column); });
    std::string text;
    for (const Error* fault : ordered) {
        text += fault->at.file + ":" + std::to_string(fault->at.line) + ":" + std::to_string(fault->at.column) +
                ": error: " + fault->what() + "\n";
    }
    return text;
}

}  // namespace idl
