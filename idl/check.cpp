#include "idl/check.h"

#include <set>

namespace idl {
namespace {

class Checker {
public:
    Checker(const Program& program, Ids& ids) : program_(program), file_(program.main()), ids_(ids) {}

    void Run() {
        for (const Record& record : file_.records) CheckRecord(record);
        for (const Interface& interface : file_.interfaces) CheckInterface(interface);
        CheckTables(file_.registries, "record with a descriptor",
                    [](const Symbol& row) { return row.record && !row.record->undescribed; });
        CheckTables(file_.factories, "interface with methods",
                    [](const Symbol& row) { return row.interface && !row.interface->declaredOnly; });
    }

private:
    const Symbol& Resolve(const Type& type) const { return program_.Resolve(file_, type); }

    void Claim(const std::string& id, const Position& at) {
        const auto [taken, isNew] = ids_.emplace(std::stoul(id, nullptr, 0), at);
        if (isNew) return;
        throw Error(at, "this id is taken by " + taken->second.file + ":" + std::to_string(taken->second.line));
    }

    void CheckRecord(const Record& record) {
        Claim(record.id, record.at);
        std::set<std::string> names = {"serid", "immovable", "typeDescriptor"};  // what the struct says of itself
        for (const Field& field : record.fields) {
            if (!field.name.empty() && !names.insert(field.name).second) {
                throw Error(field.type.at, "'" + record.name + "' has a member '" + field.name + "' already");
            }
            CheckValue(field.type);
        }
        if (std::stoul(record.id, nullptr, 0) <= 0xff) throw Error(record.at, "a type id is above 0xff");
    }

    void CheckInterface(const Interface& interface) {
        Claim(interface.id, interface.at);
        for (const Method& method : interface.methods) {
            if (method.arguments.size() > 9) throw Error(method.at, "a method has nine arguments at most");
            for (const Argument& argument : method.arguments) CheckArgument(argument);
            if (!method.controller.ends_with("ubscribe")) continue;
            const bool takesSubscriber = method.arguments.size() == 1 && method.arguments[0].direction == "In" &&
                                         Resolve(method.arguments[0].type).kind == Symbol::Interface;
            if (interface.methods.size() < 2 || !takesSubscriber) {
                throw Error(method.at,
                            "a subscription has at least two methods, each with the subscriber as its argument");
            }
        }
    }

    void CheckTables(const std::vector<Table>& tables, const std::string& what, bool (*isListed)(const Symbol&)) {
        for (const Table& table : tables) {
            Claim(table.classId, table.at);
            if (table.rows.empty()) throw Error(table.at, "there is no " + what + " for this table");
            for (const Type& row : table.rows) {
                if (!isListed(Resolve(row))) throw Error(row.at, "'" + row.name + "' is no " + what);
            }
        }
    }

    [[noreturn]] static void Refuse(const Type& type, const std::string& why) {
        throw Error(type.at, "'" + type.name + "' " + why);
    }

    // A member of a record, or an argument that is sent like one.
    void CheckValue(const Type& type, bool inBrackets = false) const {
        const Symbol& symbol = Resolve(type);
        const bool isOptional = type.name == "optional" || type.name == "kept_optional";
        const bool holdsRecord = type.name == "owned" || type.name == "kept_optional";
        const bool takesType = isOptional || type.name == "vector" || type.name == "owned";
        if (takesType && type.arguments.empty()) Refuse(type, "needs a type in brackets");
        if (!takesType && !type.arguments.empty()) Refuse(type, "takes no type in brackets");
        if (symbol.kind == Symbol::Interface || symbol.kind == Symbol::Text) Refuse(type, "can only be an argument");
        if (inBrackets && (isOptional || type.name == "vector")) Refuse(type, "cannot stand in brackets");
        if (!type.length.empty() && symbol.kind != Symbol::Scalar) Refuse(type, "cannot be in an array");
        if (!takesType) return;
        const Type& inner = type.arguments[0];
        CheckValue(inner, true);
        if (!inner.length.empty() && type.name != "optional") Refuse(type, "cannot hold arrays");
        if (holdsRecord && !Resolve(inner).record) Refuse(type, "holds a record");
        if (isOptional && inner.name == "owned") Refuse(type, "cannot hold what is owned");
    }

    void CheckArgument(const Argument& argument) const {
        const Type& type = argument.type;
        const Symbol& symbol = Resolve(type);
        const bool in = argument.direction == "In";
        const bool isOwned = type.name == "owned";
        if (symbol.kind == Symbol::Text && !in) Refuse(type, "can only be an in argument");
        if (symbol.kind == Symbol::Interface && argument.direction == "InOut")
            Refuse(type, "can be in or out, not both");
        if (isOwned && (argument.direction != "Out" || type.suffix != '*')) Refuse(type, "can only be out owned<T>*");
        if (type.suffix == '*' && !symbol.record && !isOwned) Refuse(type, "cannot be passed by pointer");
        if (type.suffix == '&' && (symbol.kind != Symbol::Scalar || !in)) Refuse(type, "needs no &");
        const bool holdsArray = !type.arguments.empty() && !type.arguments[0].length.empty();
        if (type.name == "any" || type.name == "kept_optional" || !type.length.empty() || holdsArray) {
            Refuse(type, "cannot be an argument");
        }
        if (symbol.kind != Symbol::Text && symbol.kind != Symbol::Interface) CheckValue(type);
    }

    const Program& program_;
    const File& file_;
    Ids& ids_;
};

}  // namespace

void Check(const Program& program, Ids& ids) {
    Checker(program, ids).Run();
}

}  // namespace idl
