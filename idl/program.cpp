/*
 * Reads all definition files below a root folder and links each type name in them to its Symbol.
 * The constructor does everything in passes over all files: load, enter definitions, enter policy
 * values, resolve types, replace areas. Each pass relies on the ones before it being finished for
 * every file, because files may refer to each other in any direction. Symbols of definitions live
 * in symbols_ under their full C++ name, built-in ones in a constant table. Faults are collected
 * along the way, so one run reports as many as it can.
 */
#include "idl/program.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "idl/areas.h"
#include "idl/parser.h"
#include "idl/values.h"

namespace idl {
namespace {

// The built-in types. Whoever adds one adds a row here; docs/definitions.md says what C++ needs.
const std::map<std::string, Symbol> builtin = [] {
    using enum Symbol::Kind;
    using enum Symbol::Literal;
    using enum Symbol::Content;
    // A row gives the kind, the C++ name, size and alignment in bytes, the kind of literal and
    // special traits. A type takes another one in brackets exactly if its row sets content, which
    // Resolve checks.
    return std::map<std::string, Symbol>{
        {"u8", {Number, "std::uint8_t", 1, 1, Unsigned, {.vectorName = "yva::blob_t"}}},
        {"u16", {Number, "std::uint16_t", 2, 2, Unsigned}},
        {"u32", {Number, "std::uint32_t", 4, 4, Unsigned}},
        {"u64", {Number, "std::uint64_t", 8, 8, Unsigned}},
        {"i32", {Number, "std::int32_t", 4, 4, Signed}},
        {"i64", {Number, "std::int64_t", 8, 8, Signed}},
        {"f32", {Number, "float", 4, 4}},
        {"bool", {Number, "bool", 1, 1, Truth, {.shownName = "bool_t"}}},
        {"char", {Number, "char", 1, 1, Signed}},
        {"datetime", {Number, "yva::datetime_t", 8, 8, Constructed}},
        {"string8", {Value, "yva::string8_t", 48, 8, Text8}},
        {"string16", {Value, "yva::string16_t", 48, 8, Text16}},
        {"variant", {Value, "yva::VariantValue", 56, 8}},
        {"any", {Any, "yva::any_struct_t", 24, 8, NoLiteral, {.copy = "yva::borrowed_struct_t"}}},
        {"owned", {Owned, "yva::owned_struct_t", 24, 8, NoLiteral, {.content = Records}}},
        {"vector", {Value, "yva::vector_t", 32, 8, List, {.content = Elements}}},
        {"range", {Borrowed, "yva::range_t", 16, 8, NoLiteral, {.content = Elements}}},
        {"optional", {Value, "yva::optional_t", 0, 0, OfContent, {.content = ElementsOrArrays, .flags = 1}}},
        {"kept_optional", {MemberOnly, "yva::kept_optional_t", 0, 0, NoLiteral, {.content = Records, .flags = 1}}},
        {"any_ref", {Value, "yva::any_ref_t"}},
        {"view", {Borrowed, "yva::view_t", 0, 0, NoLiteral, {.content = Characters}}},
        {"text8", {Text, "char"}},
        {"text16", {Text, "char16_t"}},
        {"IObject", {Interface, "yva::IObject"}},
    };
}();

// Policy values have no names of their own.
std::string PolicyName(const Type& value) {
    // This serves as the key in symbols_. DefinePolicies and Lookup both come here with a value
    // that has been resolved before.
    return "policy<" + CppName(value) + ">";
}

std::string LastPart(const std::string& name) {
    const auto at = name.rfind("::");
    return at == std::string::npos ? name : name.substr(at + 2);
}

}  // namespace

Program::Program(const std::string& root, Faults& faults) : root_(root) {
    // Sorted containers make the order of the files independent of the order in which the file
    // system lists them.
    std::map<std::string, std::set<std::string>> components;  // the names of their files
    for (auto entry = std::filesystem::recursive_directory_iterator(root); entry != end(entry); ++entry) {
        const std::filesystem::path& path = entry->path();
        if (path.extension() != ".idl") continue;
        // Entries directly in the root have depth 0, so depth 1 is root/component/name.idl.
        if (entry.depth() == 1) {
            components[path.parent_path().filename()].insert(path.stem());
        } else {
            faults.Add({path}, "definitions belong directly into the folder of a component");
        }
    }
    for (auto& [component, names] : components) {
        // Taking the main file out of the set lets it be loaded first, and keeps the loop below
        // from loading it again.
        if (names.erase(component) == 0) {
            faults.Add({root + "/" + component}, "this component has no file " + component + ".idl");
        } else {
            Load(component, component, faults);
        }
        for (const std::string& name : names) Load(component, name, faults);
    }
    for (const auto& file : files_) DefineAll(*file, faults);
    // Policy values may be of types from any file, and members may use policy<T>, so this pass has
    // its place between the other two.
    for (const auto& file : files_) DefinePolicies(*file, faults);
    for (const auto& file : files_) ResolveAll(*file, faults);
    for (const auto& file : files_) {
        for (Table& table : file->tables) ReplaceAreas(*this, table, faults);
    }
}

void Program::Load(const std::string& component, const std::string& name, Faults& faults) {
    // Each file is allocated by itself, so its address holds while the vector grows; symbols point
    // to it.
    File& file = *files_.emplace_back(std::make_unique<File>());
    file.component = component;
    file.name = name;
    file.path = root_ + "/" + component + "/" + name;
    const std::string path = file.path + ".idl";
    std::ifstream stream(path);
    // An unreadable file stays in the list without definitions, and loading goes on with the next
    // one.
    if (!stream) return faults.Add({path}, "this file cannot be read");
    Parse(path, std::string(std::istreambuf_iterator<char>(stream), {}), file, faults);
}

void Program::DefineAll(const File& file, Faults& faults) {
    const auto define = [&](const Definition& definition, Symbol symbol) {
        faults.Collect([&] {
            // Only the short name is compared, whatever the namespace: Lookup tries built-in types
            // first, so such a definition could never be reached by that name.
            if (builtin.contains(definition.name)) Refuse(definition, "is a built-in type");
            symbol.cppName = definition.cppName();
            symbol.file = &file;
            // The first definition keeps its place, as emplace doesn't overwrite.
            if (!symbols_.emplace(symbol.cppName, symbol).second) Refuse(definition, "is defined twice");
        });
    };
    for (const Enumeration& type : file.enumerations) define(type, {Symbol::Number, {}, 4, 4, Symbol::Constructed});
    for (const HandmadeType& type : file.handmadeTypes) define(type, {Symbol::Value, {}, type.size, type.align});
    for (const Record& record : file.records)
        define(record, {.kind = Symbol::Record, .cppName = {}, .record = &record});
    for (const Interface& interface : file.interfaces) {
        define(interface, {.kind = Symbol::Interface, .cppName = {}, .interface = &interface});
    }
}

void Program::DefinePolicies(File& file, Faults& faults) {
    for (PolicyType& type : file.policyTypes) {
        faults.Collect([&] {
            Resolve(type.space, type.value);
            const Symbol symbol{.kind = Symbol::Policy,
                                .cppName = "yva::PolicyValue",
                                .literal = Symbol::OfContent,
                                .special = {.content = Symbol::Members, .flags = 2},
                                .file = &file};
            const bool isNew = symbols_.emplace(PolicyName(type.value), symbol).second;
            if (!isNew) Refuse(type.value, "has a policy value already");
        });
    }
}

void Program::ResolveAll(File& file, Faults& faults) {
    // Each type is collected separately, so an unknown name in one member doesn't hide faults in
    // the next.
    const auto resolve = [&](const std::string& space, Type& type) { faults.Collect([&] { Resolve(space, type); }); };
    for (Record& record : file.records) {
        if (record.base) resolve(record.space, *record.base);
        for (Field& field : record.fields) resolve(record.space, field.type);
    }
    for (Interface& interface : file.interfaces) {
        if (interface.base) resolve(interface.space, *interface.base);
        for (Method& method : interface.methods) {
            for (Argument& argument : method.arguments) resolve(interface.space, argument.type);
        }
    }
    for (Table& table : file.tables) {
        for (Table::Row& row : table.rows) {
            // A row that names an area has no type to resolve; ReplaceAreas deals with it in the
            // last pass.
            if (!IsArea(*this, row)) resolve(row.space, row.type);
        }
    }
}

void Program::Resolve(const std::string& space, Type& type) const {
    // Inner types come first, because the lookup of policy<T> needs T to be resolved.
    for (Type& argument : type.arguments) Resolve(space, argument);
    const Symbol& symbol = Lookup(space, type);
    const bool takesType = symbol.special.content != Symbol::NoContent;
    // Refuses both mismatches at once: a bare vector (true, true) and u32<u8> (false, false). With
    // vector<u8> the two sides differ, and it passes.
    if (takesType == type.arguments.empty()) {
        Refuse(type, takesType ? "needs a type in brackets" : "takes no type in brackets");
    }
    if (type.length != 0 && symbol.kind != Symbol::Number) Refuse(type, "cannot be in an array");
    // The pointer stays valid although DefinePolicies goes on adding symbols, since a map doesn't
    // move its elements.
    type.symbol = &symbol;
}

const Symbol& Program::Lookup(const std::string& space, const Type& type) const {
    if (const auto found = builtin.find(type.name); found != builtin.end()) return found->second;
    if (type.name == "policy" && !type.arguments.empty()) {
        const Type& value = type.arguments[0];
        if (const Symbol* policy = FindPolicy(value)) return *policy;
        Refuse(value, "has no policy value");
    }
    // From the definition's own namespace outwards, as in C++.
    for (std::string prefix = space + "::";;) {
        if (const Symbol* symbol = Find(prefix + type.name)) return *symbol;
        if (prefix.empty()) throw Error(type.at, WhyUnknown(type.name));
        // Cuts off the last part of the prefix; the 3 steps back over the "::" at its end. From
        // a::b, the name T is tried as a::b::T, then a::T, then T, and only after that is it
        // unknown.
        const auto outer = prefix.rfind("::", prefix.size() - 3);
        prefix.erase(outer == std::string::npos ? 0 : outer + 2);
    }
}

// Built-in types aren't in this map, so they give null here.
const Symbol* Program::Find(const std::string& cppName) const {
    const auto found = symbols_.find(cppName);
    return found == symbols_.end() ? nullptr : &found->second;
}

const Symbol* Program::FindPolicy(const Type& value) const {
    return Find(PolicyName(value));
}

std::string Program::WhyUnknown(const std::string& name) const {
    for (const auto& [cppName, symbol] : symbols_) {
        // For Button used outside of ui, this suggests ui::Button. If several names end alike, the
        // first in the order of the map is suggested.
        if (LastPart(cppName) == LastPart(name)) return "'" + name + "' isn't known here; is it '" + cppName + "'?";
    }
    return "'" + name + "' is not defined";
}

}  // namespace idl
