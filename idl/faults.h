#pragma once

#include <set>
#include <stdexcept>
#include <string>

#include "idl/model.h"

namespace idl {

// A fault in a definition. It ends the work on the statement that it is in.
class Error : public std::runtime_error {
public:
    Error(Position where, const std::string& what) : std::runtime_error(what), at(std::move(where)) {}
    Position at;
};

// All faults of a run. The work goes on after each one, so that a single run reports them all.
class Faults {
public:
    void Add(const Position& at, const std::string& what) { faults_.emplace(at, what); }
    // Does something that may find a fault. True if it found none.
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
    // One line for each fault, as C++ compilers write them, sorted by file and line.
    std::string Text() const;

private:
    std::set<std::pair<Position, std::string>> faults_;  // a set: a fault may be found twice
};

}  // namespace idl
