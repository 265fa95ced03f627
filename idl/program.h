#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "idl/faults.h"
#include "idl/model.h"

namespace idl {

// All definitions below a folder, with their names resolved. Each folder in it is a component.
class Program {
public:
    Program(const std::string& root, Faults& faults);

    const std::string& root() const { return root_; }
    // By component, and in each one by name, after the file that has the name of the component.
    const std::vector<std::unique_ptr<File>>& files() const { return files_; }
    // The definition with this full C++ name, or null.
    const Symbol* Find(const std::string& cppName) const;
    // The policy value of a type, or null.
    const Symbol* FindPolicy(const Type& value) const;

private:
    void Load(const std::string& component, const std::string& name, Faults& faults);
    void DefineAll(const File& file, Faults& faults);
    void DefinePolicies(File& file, Faults& faults);
    void ResolveAll(File& file, Faults& faults);
    void Resolve(const std::string& space, Type& type) const;
    const Symbol& Lookup(const std::string& space, const Type& type) const;
    std::string WhyUnknown(const std::string& name) const;

    std::string root_;
    std::vector<std::unique_ptr<File>> files_;
    std::map<std::string, Symbol> symbols_;  // by their full C++ name
};

}  // namespace idl
