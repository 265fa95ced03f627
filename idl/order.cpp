#include "idl/order.h"

#include <functional>
#include <set>

namespace idl {
namespace {

using Visitor = std::function<void(const Type&)>;

// Calls the function with every type that has to be complete before the record is. A record can have a vector of its
// own type.
void VisitNeeds(const Record& record, const Visitor& visit) {
    const Visitor visitType = [&](const Type& type) {
        const bool isApart = type.symbol && type.symbol->size != 0;  // its size doesn't depend on what it holds
        for (const Type& argument : type.arguments) {
            if (!isApart || !argument.symbol || argument.symbol->record != &record) visitType(argument);
        }
        if (type.symbol && type.symbol->file) visit(type);
    };
    if (record.base) visitType(*record.base);
    for (const Field& field : record.fields) visitType(field.type);
}
// Arguments and policy values only need declarations. A type made by hand has none, so they need its definition.
void VisitHandmade(const Type& type, const Visitor& visit) {
    for (const Type& argument : type.arguments) VisitHandmade(argument, visit);
    if (type.symbol && type.symbol->kind == Symbol::Value && type.symbol->file) visit(type);
}
void VisitNeeds(const Interface& interface, const Visitor& visit) {
    if (interface.base && interface.base->symbol && interface.base->symbol->file) visit(*interface.base);
    for (const Method& method : interface.methods) {
        for (const Argument& argument : method.arguments) VisitHandmade(argument.type, visit);
    }
}

template <class Definition>
std::vector<const Definition*> Ordered(const File& file, const std::deque<Definition>& definitions,
                                       const Definition* Symbol::*definitionOf, const Visitor& onCircle) {
    std::vector<const Definition*> ordered;
    std::set<const Definition*> begun, done;
    const std::function<void(const Definition&)> visit = [&](const Definition& definition) {
        begun.insert(&definition);
        VisitNeeds(definition, [&](const Type& type) {
            const Definition* needed = type.symbol->*definitionOf;
            if (!needed || type.symbol->file != &file || done.contains(needed)) return;
            if (begun.contains(needed)) return onCircle(type);
            visit(*needed);
        });
        done.insert(&definition);
        ordered.push_back(&definition);
    };
    for (const Definition& definition : definitions) {
        if (!done.contains(&definition)) visit(definition);
    }
    return ordered;
}

void Ignore(const Type&) {}

}  // namespace

std::map<const File*, const Type*> FilesNeeded(const File& file) {
    std::map<const File*, const Type*> needed;
    const Visitor visit = [&](const Type& type) {
        // Enumerations are declared where they are used.
        const bool isWhole = type.symbol->kind != Symbol::Number;
        if (isWhole && type.symbol->file != &file) needed.emplace(type.symbol->file, &type);
    };
    for (const Record& record : file.records) VisitNeeds(record, visit);
    for (const Interface& interface : file.interfaces) VisitNeeds(interface, visit);
    for (const PolicyType& type : file.policyTypes) VisitHandmade(type.value, visit);
    return needed;
}

std::vector<const Record*> OrderedRecords(const File& file) {
    return Ordered(file, file.records, &Symbol::record, Ignore);
}
std::vector<const Interface*> OrderedInterfaces(const File& file) {
    return Ordered(file, file.interfaces, &Symbol::interface, Ignore);
}

bool CheckCircles(const Program& program, Faults& faults) {
    bool sound = true;
    const auto report = [&](const Type& type, const std::string& why) {
        faults.Add(type.at, "'" + type.name + "' " + why);
        sound = false;
    };
    const auto onCircle = [&](const Type& type) { report(type, "contains itself"); };
    for (const auto& file : program.files()) {
        Ordered(*file, file->records, &Symbol::record, onCircle);
        Ordered(*file, file->interfaces, &Symbol::interface, onCircle);
    }
    std::set<const File*> begun, done;
    const std::function<void(const File&)> visit = [&](const File& file) {
        begun.insert(&file);
        for (const auto& [needed, type] : FilesNeeded(file)) {
            if (done.contains(needed)) continue;
            if (begun.contains(needed)) {
                report(*type, "makes two files need each other: " + needed->path + ".idl needs this one, too");
            } else {
                visit(*needed);
            }
        }
        done.insert(&file);
    };
    for (const auto& file : program.files()) {
        if (!done.contains(file.get())) visit(*file);
    }
    return sound;
}

}  // namespace idl
