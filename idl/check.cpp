/*
 * Checks a program for names, ids, table rows, bases, sizes and types that can't work in C++ or
 * for a host, and adds what it finds to the faults. A check throws at its first fault, and the
 * Collect around it lets the next one go on. The order in Run matters: circles are ruled out
 * first, the namespaces are gathered before names are compared with them, and the tables come
 * before the records, interfaces and policy types, which look for their rows in listed_. Tables
 * and definitions share ids_.
 */
#include "idl/check.h"

#include <algorithm>
#include <cctype>
#include <set>

#include "idl/layout.h"
#include "idl/order.h"
#include "idl/values.h"

namespace idl {
namespace {

// The words of C++, each between blanks.
const std::string cppWords =
    " alignas alignof and and_eq asm auto bitand bitor bool break case catch char char16_t char32_t char8_t class "
    "co_await co_return co_yield compl concept const const_cast consteval constexpr constinit continue decltype "
    "default delete do double dynamic_cast else enum explicit export extern false float for friend goto if inline "
    "int long mutable namespace new noexcept not not_eq nullptr operator or or_eq private protected public register "
    "reinterpret_cast requires return short signed sizeof static static_assert static_cast struct switch template "
    "this thread_local throw true try typedef typeid typename union unsigned using virtual void volatile wchar_t "
    "while xor xor_eq ";

// Serves for one Run: ids_ and listed_ fill up on the way, so a second one would find the ids
// taken.
class Checker {
public:
    Checker(const Program& program, Faults& faults) : program_(program), faults_(faults) {}

    void Run() {
        if (!CheckCircles(program_, faults_)) return;  // the rest would follow them for ever
        std::set<std::string> spaces = {"std", "yva"};
        for (const auto& file : program_.files()) {
            // Several files can belong to one component, so its name is checked only when it is
            // new. The fault points to the directory of the component and to no line.
            if (!spaces.insert(file->component).second) continue;
            faults_.Collect([&] { CheckName({program_.root() + "/" + file->component}, file->component); });
        }
        ForEachDefinition([&](const Definition& definition) {
            const std::string name = definition.cppName();
            // Goes through the outer namespaces of a full name: a::b::C gives a and then a::b, of
            // which only the last part, b, is checked. Without a colon rfind gives npos, and npos
            // + 1 is 0, so the whole name is taken.
            for (std::size_t at = 0; (at = name.find("::", at)) != name.npos; ++at) {
                const std::string space = name.substr(0, at);
                if (!spaces.insert(space).second) continue;
                faults_.Collect([&] { CheckName(definition.at, space.substr(space.rfind(':') + 1)); });
            }
        });
        // This needs a second pass, because a later file can still make a namespace out of the
        // name of an earlier definition.
        ForEachDefinition([&](const Definition& definition) {
            faults_.Collect([&] {
                CheckName(definition.at, definition.name);
                // Generated code names everything from its outermost namespace on, and would find this instead.
                for (const std::string& name : {definition.name, definition.cppName()}) {
                    if (spaces.contains(name)) throw Error(definition.at, "'" + name + "' is a namespace, too");
                }
            });
        });
        for (const auto& file : program_.files()) {
            for (const Table& table : file->tables) CheckTable(table);
        }
        for (const auto& file : program_.files()) {
            for (const Record& record : file->records) CheckRecord(record);
            for (const Interface& interface : file->interfaces) CheckInterface(interface);
            for (const PolicyType& type : file->policyTypes) CheckPolicyType(type);
        }
    }

private:
    template <class Visit>
    void ForEachDefinition(Visit visit) const {
        for (const auto& file : program_.files()) {
            std::ranges::for_each(file->enumerations, visit);
            std::ranges::for_each(file->handmadeTypes, visit);
            std::ranges::for_each(file->records, visit);
            std::ranges::for_each(file->interfaces, visit);
        }
    }

    static void CheckName(const Position& at, const std::string& name) {
        // The characters are taken as unsigned because isalnum and isdigit aren't defined for
        // negative values, which a char above 0x7f can have.
        const bool fits = std::ranges::all_of(name, [](unsigned char c) { return std::isalnum(c) || c == '_'; }) &&
                          !std::isdigit(static_cast<unsigned char>(name[0]));
        // The blanks around the name make only whole words match: 'in' passes although 'int' and
        // 'inline' contain it.
        if (!fits || cppWords.find(" " + name + " ") != cppWords.npos) {
            throw Error(at, "'" + name + "' cannot be a name in C++");
        }
    }

    // No two things in a struct have the same name, nor that of the struct.
    static void TakeName(const Definition& definition, std::set<std::string>& names, const std::string& name,
                         const Position& at) {
        if (names.insert(name).second) return;
        throw Error(at, "the name '" + name + "' is taken in '" + definition.name + "'");
    }

    // Hosts know everything by its id alone, so no two definitions share one.
    void Claim(std::uint32_t id, const Position& at) {
        // 0 means that there is no id, so many definitions may have it.
        if (id == 0) return;
        // emplace keeps the first place if the id is there already, so the fault can point to it.
        const auto [taken, isNew] = ids_.emplace(id, at);
        if (isNew) return;
        throw Error(at, "this id is taken by " + taken->second.file + ":" + std::to_string(taken->second.line));
    }

    void CheckTable(const Table& table) {
        faults_.Collect([&] {
            Claim(table.classId, table.at);
            if (table.rows.empty()) throw Error(table.at, "this table is empty");
        });
        for (const Table::Row& row : table.rows) {
            if (row.type.symbol) faults_.Collect([&] { CheckRow(row.type, *row.type.symbol, table.ofRecords); });
        }
    }
    void CheckRow(const Type& type, const Symbol& symbol, bool ofRecords) {
        const bool isDescribed =
            symbol.kind == Symbol::Policy || (symbol.record && !symbol.record->idOnly && !symbol.record->undescribed);
        const bool isServed = symbol.interface && !symbol.interface->idOnly;
        // Stands before the general test, so that an interface gets the message that tells what to
        // write instead.
        if (ofRecords && symbol.interface)
            Refuse(type, "is an interface: list it after 'proxies', or write 'row interface'");
        if (ofRecords && !isDescribed) Refuse(type, "is not a record with a descriptor");
        if (!ofRecords && !isServed) Refuse(type, "is not an interface with methods");
        // Reached only if the row was accepted, so a refused row doesn't count as listed.
        listed_.insert(&symbol);
    }

    // Only a host would notice that a row was forgotten.
    void CheckListed(const Definition& definition, bool belongs) {
        const bool isListed = listed_.contains(program_.Find(definition.cppName()));
        if (definition.unlisted && isListed) {
            Refuse(definition, "is marked unlisted, but is in a table");
        }
        // belongs is false for a definition that is known only by its id, and for a record without
        // a descriptor. These may be missing from the tables without being marked.
        if (belongs && !definition.unlisted && !isListed) {
            Refuse(definition, "is in no table: add a row for it, or mark it unlisted if no host has to find it");
        }
    }

    static void CheckTypeId(std::uint32_t id, const Position& at) {
        // 0, for no id, passes; 0xff is the last one refused and 0x100 the first one allowed.
        if (id != 0 && id <= 0xff) throw Error(at, "type ids start at 0x100");
    }

    void CheckPolicyType(const PolicyType& type) {
        faults_.Collect([&] {
            Claim(type.id, type.at);
            CheckTypeId(type.id, type.at);
            if (!type.value.symbol) return;
            const Symbol* policy = program_.FindPolicy(type.value);
            // Checks the value as if a field had been declared as policy<T>, so the same limits
            // hold for T.
            CheckValue({.name = "policy", .arguments = {type.value}, .symbol = policy});
            // If FindPolicy gives null, this fails too, as null is never in listed_.
            if (!listed_.contains(policy))
                throw Error(type.at, "the policy value of '" + type.value.name +
                                         "' is in no registry: list it in one, or write 'row policy<T>;' after one "
                                         "without braces");
        });
    }

    // The pointer to member selects what the base has to be, a record or an interface. A missing
    // or unresolved base gives true. Faults are added and not thrown, so that the caller can
    // decide: CheckRecord goes on, CheckInterface stops.
    template <class Definition>
    bool CheckBase(const std::optional<Type>& base, const Definition* Symbol::*definition, const std::string& fault) {
        if (!base || !base->symbol) return true;
        const Definition* known = base->symbol->*definition;
        if (known && !known->idOnly) return true;
        faults_.Add(base->at, "'" + base->name + "' " + (known ? "is known only by its id" : fault));
        return false;
    }

    void CheckRecord(const Record& record) {
        faults_.Collect([&] {
            // A twin shares its id with something before it, so it claims nothing, but the id must
            // be taken by then. That makes the order of files and records matter.
            if (!record.twin) Claim(record.id, record.at);
            if (record.twin && !ids_.contains(record.id)) throw Error(record.at, "no record before it has this id");
            CheckTypeId(record.id, record.at);
        });
        faults_.Collect([&] { CheckListed(record, !record.idOnly && !record.undescribed); });
        CheckBase(record.base, &Symbol::record, "is not a record");
        if (record.polymorphic && record.base) faults_.Add(record.at, "only a record without a base can be virtual");
        std::set<std::string> names = {"serid", "immovable", "typeDescriptor"};  // what every struct has
        faults_.Collect([&] { TakeName(record, names, record.name, record.at); });
        for (const Field& field : record.fields) {
            faults_.Collect([&] {
                CheckName(field.type.at, field.name);
                TakeName(record, names, record.memberName(field), field.type.at);
                CheckValue(field.type);
                if (field.helperless && field.type.length == 0)
                    Refuse(field.type, "is no array, so it can't be helperless");
                // The result isn't used: the call is here for the faults that it finds.
                if (field.value && field.type.symbol) Expression(field.type, *field.value);
            });
        }
        for (const Override& other : record.overrides) {
            faults_.Collect([&] {
                const Type& type = Find(record, other);
                if (type.symbol) Expression(type, other.value);
                if (record.handmade) throw Error(other.at, "a handmade record sets this in its own constructor");
            });
        }
        // Sizes are compared only if the record states one and the layout gives one.
        const auto extent = layout_.Of(record);
        if (record.size && extent && extent->size != *record.size) {
            faults_.Add(record.at, "'" + record.name + "' takes " + std::to_string(extent->size) + " bytes, not " +
                                       std::to_string(*record.size));
        }
    }

    void CheckInterface(const Interface& interface) {
        faults_.Collect([&] { Claim(interface.id, interface.at); });
        faults_.Collect([&] { CheckListed(interface, !interface.idOnly); });
        // Stops here because the loop below follows the bases and counts their methods, which a
        // base known only by its id doesn't tell.
        if (!CheckBase(interface.base, &Symbol::interface, "is not an interface")) return;
        std::set<std::string> names = {"iid",  "remoting", "AddRef", "Release", "QueryInterface",
                                       "Call", "Uncarried"};  // proxies have the last two
        // Methods are numbered from 0 through all bases: with three inherited ones, the second
        // method here is 3 + 1 = 4.
        std::size_t inherited = 0;
        for (const Interface* base = BaseOf(interface); base; base = BaseOf(*base)) {
            // Inherited names are taken as well, so a method can't hide one of a base.
            for (const Method& method : base->methods) names.insert(method.cppName());
            inherited += base->methods.size();
        }
        faults_.Collect([&] { TakeName(interface, names, interface.name, interface.at); });
        for (std::size_t i = 0; i < interface.methods.size(); ++i) {
            const Method& method = interface.methods[i];
            faults_.Collect([&] { CheckMethod(interface, method, inherited + i, names); });
            for (const Argument& argument : method.arguments) faults_.Collect([&] { CheckArgument(argument); });
        }
    }

    void CheckMethod(const Interface& interface, const Method& method, std::size_t position,
                     std::set<std::string>& names) {
        if (method.hasName()) CheckName(method.at, method.name);
        // A method without a name has its number instead, which has to match its place. In an
        // interface marked faulty the numbers aren't compared.
        if (!method.hasName() && method.name != std::to_string(position) && !interface.faulty) {
            throw Error(method.at, "this is method " + std::to_string(position) + ", not " + method.name);
        }
        TakeName(interface, names, method.cppName(), method.at);
        if (method.arguments.size() > 9) throw Error(method.at, "a method has nine arguments at most");
        if (method.controller != Method::Subscribe && method.controller != Method::Unsubscribe) return;
        const bool takesSubscriber = method.arguments.size() == 1 && method.arguments[0].direction == Argument::In;
        if (interface.methods.size() < 2 || !takesSubscriber) {
            throw Error(method.at, "a subscription has at least two methods, each with the subscriber as its argument");
        }
        const Type& subscriber = method.arguments[0].type;
        if (subscriber.symbol && subscriber.symbol->kind != Symbol::Interface) {
            Refuse(subscriber, "is not an interface");
        }
    }

    // What holds for members and arguments; arguments have some types of their own.
    static void CheckValue(const Type& type, bool isArgument = false) {
        if (!type.symbol) return;
        const Symbol& symbol = *type.symbol;
        if (!isArgument && !symbol.canBeMember()) {
            Refuse(type, symbol.record ? "is known only by its id" : "can only be an argument");
        }
        if (type.arguments.empty()) return;
        const Type& inner = type.arguments[0];
        // Checked as a member even inside an argument, so a type that can only be an argument
        // can't stand in brackets.
        CheckValue(inner);
        const Symbol::Content content = symbol.special.content;
        // An element has no brackets of its own, apart from policy values, and owned<T> where the
        // content is Elements.
        const bool isElement = inner.arguments.empty() || inner.symbol->kind == Symbol::Policy ||
                               (inner.symbol->kind == Symbol::Owned && content == Symbol::Elements);
        // An array has a length other than 0, so char[4] fails for Characters, while
        // ElementsOrArrays lets it through. Content of another kind only rules out arrays.
        const bool fits = content == Symbol::Records            ? inner.symbol->record != nullptr
                          : content == Symbol::Characters       ? inner.name == "char" && inner.length == 0
                          : content == Symbol::ElementsOrArrays ? isElement
                          : content == Symbol::Elements         ? isElement && inner.length == 0
                                                                : inner.length == 0;
        if (!fits) Refuse(inner, "cannot stand in the brackets of '" + type.name + "'");
    }

    // Hosts find the record of an argument by its id, in a registry. Only vectors and ranges lead to the type of their
    // records.
    static void CheckFound(const Type& type) {
        // Looks through optional and owned, as the record inside is the one that a host has to
        // find.
        const Type& record = type.name == "optional" || type.name == "owned" ? type.arguments[0] : type;
        if (!record.symbol || !record.symbol->record || !record.symbol->record->unlisted) return;
        Refuse(record, "is unlisted, so hosts can't find it for an argument: list it in a registry");
    }

    static void CheckArgument(const Argument& argument) {
        const Type& type = argument.type;
        if (!type.symbol) return;
        const Symbol& symbol = *type.symbol;
        const bool in = argument.direction == Argument::In;
        CheckValue(type, true);
        CheckFound(type);
        if (!in && (symbol.kind == Symbol::Text || symbol.kind == Symbol::Borrowed)) {
            Refuse(type, "can only be an in argument");
        }
        if (symbol.kind == Symbol::Interface || symbol.kind == Symbol::Text) {
            if (type.suffix != 0 || argument.copied) Refuse(type, "is always a pointer");
            if (argument.direction == Argument::InOut) Refuse(type, "can be in or out, not both");
            return;
        }
        if (symbol.kind == Symbol::MemberOnly) Refuse(type, "cannot be an argument");
        // An owned value is handed out by the method, so it has just one form: an out argument
        // with a *.
        if (symbol.kind == Symbol::Owned && (argument.direction != Argument::Out || type.suffix != '*')) {
            Refuse(type, "can only be out owned<T>*");
        }
        const bool goesByValue = GoesByValue(type);
        // An & is allowed only on an in argument that would go by value without it.
        if (type.suffix == '&' && (!goesByValue || !in)) Refuse(type, "can't have an &");
        const bool canBeNull = symbol.canBeMember() && symbol.kind != Symbol::Borrowed;
        if (type.suffix == '*' && !canBeNull) Refuse(type, "can't have a *");
        // Only an in argument that doesn't go by value and has no suffix can be marked as copied.
        if (argument.copied && (goesByValue || !in || type.suffix != 0)) Refuse(type, "cannot be copied");
    }

    const Program& program_;
    Faults& faults_;
    Layout layout_;
    // Where each id was first claimed, over tables, records, interfaces and policy types.
    std::map<std::uint32_t, Position> ids_;
    std::set<const Symbol*> listed_;
};

}  // namespace

void Check(const Program& program, Faults& faults) {
    Checker(program, faults).Run();
}

}  // namespace idl
