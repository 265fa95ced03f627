#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

#include "idl/model.h"

namespace idl {

// What a name stands for.
struct Symbol {
    enum Kind { Scalar, Value, Text, Record, Interface } kind;
    std::string cppName;
    const idl::Record* record = nullptr;
    const idl::Interface* interface = nullptr;
    const File* file = nullptr;  // where it is defined; null for what every file knows
};

// A definition file with everything that it imports.
class Program {
public:
    // The definition of a component lies below the root as NAME/NAME.idl.
    Program(std::string root, const std::string& name);

    const File& main() const { return *main_; }
    const std::map<std::string, File>& files() const { return files_; }  // by their path on the disk

    // What a type's name stands for in a file. Throws Error for an unknown one.
    const Symbol& Resolve(const File& file, const Type& type) const;

private:
    const File& Load(const Type& component);
    void Define(const File& file, const std::string& name, const Position& at, Symbol symbol);

    std::string root_;
    std::map<std::string, File> files_;
    std::set<const File*> open_;             // whose imports are being read
    std::map<std::string, Symbol> symbols_;  // by their full C++ name
    const File* main_ = nullptr;
};

}  // namespace idl
