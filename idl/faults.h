#pragma once

#include <set>
#include <stdexcept>
#include <string>

#include "idl/model.h"

namespace idl {

// A fault in a definition: ends the work on what it is in.
class Error : public std::runtime_error {
public:
    Error(Position where, const std::string& what) : std::runtime_error(what), at(std::move(where)) {}
    Position at;
};

// All faults of a run. Work goes on behind each one, so that one run tells of all.
class Faults {
public:
    void Add(const Position& at, const std::string& what) { faults_.emplace(at, what); }
    // Does something that may find a fault, and tells whether it found none.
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
    std::string Text() const;

private:
    std::set<std::pair<Position, std::string>> faults_;  // what is wrong in one place may be found twice
};

}  // namespace idl
