#pragma once

#include <set>
#include <stdexcept>
#include <string>

#include "idl/model.h"

namespace idl {

// A fault in a definition. It ends the work on the statement or the definition that has it.
class Error : public std::runtime_error {
public:
    Error(Position where, const std::string& what) : std::runtime_error(what), at(std::move(where)) {}
    Position at;
};

// Throws an error about something with a name: "'NAME' WHY".
template <class Named>
[[noreturn]] void Refuse(const Named& what, const std::string& why) {
    throw Error(what.at, "'" + what.name + "' " + why);
}

// All faults of a run. Work goes on after each one, so that one run reports them all.
class Faults {
public:
    void Add(const Position& at, const std::string& what) { faults_.emplace(at, what); }
    // Does some work and keeps the fault that it throws. Returns whether there was none.
    template <class Work>
    bool Collect(Work work) {
        try {
            work();
            return true;
        } catch (const Error& error) {
            Add(error.at, error.what());
            return false;
        }
    }
    bool empty() const { return faults_.empty(); }
    // One line for each, as a C++ compiler reports them, in the order of the files.
    std::string Text() const {
        std::string text;
        for (const auto& [at, what] : faults_) {
            text +=
                at.file + ":" + std::to_string(at.line) + ":" + std::to_string(at.column) + ": error: " + what + "\n";
        }
        return text;
    }

private:
    std::set<std::pair<Position, std::string>> faults_;  // in order, and each once even if it is found twice
};

}  // namespace idl
