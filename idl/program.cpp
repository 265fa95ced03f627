#include "idl/program.h"

#include <fstream>
#include <iterator>

#include "idl/parser.h"

namespace idl {
namespace {

// The types that every definition knows, by the names that they have there and in C++.
const std::map<std::string, Symbol> builtin = {
    {"u8", {Symbol::Scalar, "std::uint8_t"}},
    {"u16", {Symbol::Scalar, "std::uint16_t"}},
    {"u32", {Symbol::Scalar, "std::uint32_t"}},
    {"u64", {Symbol::Scalar, "std::uint64_t"}},
    {"i32", {Symbol::Scalar, "std::int32_t"}},
    {"i64", {Symbol::Scalar, "std::int64_t"}},
    {"bool", {Symbol::Scalar, "bool"}},
    {"char", {Symbol::Scalar, "char"}},
    {"datetime", {Symbol::Scalar, "yva::datetime_t"}},
    {"string8", {Symbol::Value, "yva::string8_t"}},
    {"string16", {Symbol::Value, "yva::string16_t"}},
    {"any", {Symbol::Value, "yva::any_struct_t"}},
    {"variant", {Symbol::Value, "yva::VariantValue"}},
    {"vector", {Symbol::Value, "yva::vector_t"}},
    {"optional", {Symbol::Value, "yva::optional_t"}},
    {"kept_optional", {Symbol::Value, "yva::kept_optional_t"}},
    {"owned", {Symbol::Value, "yva::owned_struct_t"}},
    // Zero-terminated texts, as arguments only.
    {"text8", {Symbol::Text, "char"}},
    {"text16", {Symbol::Text, "char16_t"}},
};

}  // namespace

Program::Program(std::string root, const std::string& name) : root_(std::move(root)) {
    Type component;
    component.name = component.at.file = name;
    main_ = &Load(component);
}

const File& Program::Load(const Type& component) {
    const std::string path = root_ + "/" + component.name + "/" + component.name + ".idl";
    if (const auto known = files_.find(path); known != files_.end()) {
        if (open_.contains(&known->second)) throw Error(component.at, "'" + component.name + "' imports this file");
        return known->second;
    }
    std::ifstream stream(path);
    if (!stream)
        throw Error(component.at, "there is no component '" + component.name + "': " + path + " cannot be read");
    File& file = files_[path];
    file = Parse(path, std::string(std::istreambuf_iterator<char>(stream), {}));
    if (file.path != component.name)
        throw Error({path}, "this has to be component '" + component.name + "', not '" + file.path + "'");

    for (const Type& type : file.enums) {
        Define(file, type.name, type.at, {Symbol::Scalar, {}});
    }
    for (const Type& type : file.handmadeTypes) {
        Define(file, type.name, type.at, {Symbol::Value, {}});
    }
    for (const Record& record : file.records) {
        Define(file, record.name, record.at, {.kind = Symbol::Record, .cppName = {}, .record = &record});
    }
    for (const Interface& interface : file.interfaces) {
        Define(file, interface.name, interface.at, {.kind = Symbol::Interface, .cppName = {}, .interface = &interface});
    }
    open_.insert(&file);
    for (const Type& import : file.imports) Load(import);
    open_.erase(&file);
    return file;
}

void Program::Define(const File& file, const std::string& name, const Position& at, Symbol symbol) {
    if (builtin.contains(name)) throw Error(at, "'" + name + "' is a type that every definition knows");
    symbol.cppName = file.cppSpace + "::" + name;
    symbol.file = &file;
    const std::string full = symbol.cppName;
    if (!symbols_.emplace(full, std::move(symbol)).second) throw Error(at, "'" + full + "' is defined twice");
}

const Symbol& Program::Resolve(const File& file, const Type& type) const {
    if (const auto found = builtin.find(type.name); found != builtin.end()) return found->second;
    // From the file's own namespace outwards, as in C++.
    for (std::string space = file.cppSpace + "::";;) {
        if (const auto found = symbols_.find(space + type.name); found != symbols_.end()) return found->second;
        if (space.empty()) throw Error(type.at, "'" + type.name + "' is not defined here or in an import");
        const auto outer = space.rfind("::", space.size() - 3);
        space.erase(outer == std::string::npos ? 0 : outer + 2);
    }
}

}  // namespace idl
