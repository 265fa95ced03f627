#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

// The content of the definition files, as the parser reads it. Program finds the symbol of every type.
namespace idl {

struct Position {
    std::string file = {};
    int line = 1;
    int column = 1;
    friend auto operator<=>(const Position&, const Position&) = default;
};

struct Symbol;

// A type as it is written: a name, the type in its brackets, and what follows.
struct Type {
    Position at = {};
    std::string name = {};
    std::vector<Type> arguments = {};  // vector<T>
    std::uint32_t length = 0;          // T[16]
    char suffix = 0;                   // T* or T&, in arguments only
    const Symbol* symbol = nullptr;    // what the name stands for; null after a fault
};

// A value as it is written: a number or a word, a text, or a list.
struct Value {
    enum Kind { Word, Text, List } kind = Word;
    Position at = {};
    std::string text = {};
    std::vector<Value> elements = {};
};

// What all definitions have in common.
struct Definition {
    Position at = {};
    std::string space = {};  // its C++ namespace
    std::string name = {};
    std::uint32_t id = 0;
    bool idInName = false;
    bool unlisted = false;  // is in no table

    std::string cppName() const { return space + "::" + name; }
};

struct Field {
    Type type = {};
    std::string name = {};            // empty for _: takes room, but is not described
    std::optional<Value> value = {};  // its default; without one, zero or empty
    bool unlisted = false;            // is described elsewhere in the table, or not at all
    bool helperless = false;
};

// Another default for a member of a member, or of the base.
struct Override {
    Position at = {};
    std::vector<std::string> path = {};
    Value value = {};
};

struct Record : Definition {
    std::optional<std::uint32_t> size = {};  // as stated
    std::optional<std::string> shownName = {};
    std::optional<Type> base = {};
    std::vector<Field> fields = {};
    // The rows of its table, by the number of the field; a field can have several.
    std::vector<std::size_t> rows = {};
    std::vector<Override> overrides = {};
    bool idOnly = false;       // nothing else is known about it here
    bool undescribed = false;  // exists, but has no descriptor in this module
    bool polymorphic = false;  // has a virtual destructor
    bool immovable = false;
    bool handmade = false;  // its constructors, assignments and destructor are written by hand
    bool twin = false;      // shares its id with a record before it
    bool faulty = true;     // until it has been read to its end

    std::string memberName(const Field& field) const {
        return field.name.empty() ? "member" + std::to_string(&field - fields.data()) : field.name;
    }
};

struct Argument {
    enum Direction { In, Out, InOut } direction = In;
    bool copied = false;  // goes by value, where a reference is usual
    Type type = {};
};

struct Method {
    Position at = {};
    std::string name = {};  // or its position, when it has none
    std::vector<Argument> arguments = {};
    enum Controller { None, Impersonate, Subscribe, Unsubscribe } controller = None;
    bool prioritized = false;
    bool isConst = false;
    bool uncarried = false;  // only its position is known

    bool hasName() const { return name[0] < '0' || name[0] > '9'; }
    std::string cppName() const { return hasName() ? name : "Method" + name; }
};

struct Interface : Definition {
    std::optional<Type> base = {};
    std::vector<Method> methods = {};
    bool idOnly = false;    // served elsewhere
    bool handmade = false;  // its calls are written by hand
    bool faulty = true;
};

struct Enumeration : Definition {};

// The id of policy<T>, given with the definition of T or in a statement of its own.
struct PolicyType {
    Position at = {};
    std::string space = {};
    Type value = {};
    std::uint32_t id = 0;
};

// A type whose C++ is written by hand.
struct HandmadeType : Definition {
    std::uint32_t size = 0;
    std::uint32_t align = 8;
};

// A table that a host asks for by class id, and the names in it.
struct Table {
    struct Row {
        std::string space;  // where its name is looked up
        Type type;
    };
    Position at = {};
    bool ofRecords = false;  // a registry; otherwise a factory, of interfaces
    std::uint32_t classId = 0;
    bool fullNames = false;
    std::vector<Row> rows = {};  // as written, until areas.cpp replaces the namespaces among them
};

struct File {
    std::string component = {};              // the folder that it is in
    std::string name = {};                   // of the file, without .idl
    std::string path = {};                   // from the root folder on, without .idl
    std::vector<std::string> includes = {};  // headers written by hand
    std::deque<Enumeration> enumerations = {};
    std::deque<HandmadeType> handmadeTypes = {};
    std::deque<PolicyType> policyTypes = {};
    std::deque<Record> records = {};
    std::deque<Interface> interfaces = {};
    std::deque<Table> tables = {};
};

// What a type's name stands for, and all that the compiler knows about the type.
struct Symbol {
    // How it is passed as an argument.
    enum Kind {
        Number,      // goes by value, and starts as zero
        Value,       // goes by reference; its C++ type initializes itself
        Any,         // the same: a record of any type
        Owned,       // only out T*
        Borrowed,    // only in, by value: the elements stay with the caller
        Text,        // only in, as a pointer to the first character
        MemberOnly,  // never
        Policy,
        Record,
        Interface,
    };
    // How its default is written.
    enum Literal { NoLiteral, Unsigned, Signed, Truth, Text8, Text16, List, OfContent, Constructed /* T{1} */ };
    // What can stand in its brackets.
    enum Content { NoContent, Records, Characters, Elements, ElementsOrArrays, Members };

    struct Special {
        Content content = NoContent;
        std::uint32_t flags = 0;      // bytes that follow the content, where that is a part of the value
        std::string copy = {};        // the C++ type of an "in copy" argument, if it is another one
        std::string shownName = {};   // in the names of policy values, if it isn't the C++ name
        std::string vectorName = {};  // the same for a vector of it
    };

    Kind kind;
    std::string cppName;
    // Without a size it can only be an argument. Those of records and optionals are computed in layout.cpp.
    std::uint32_t size = 0;
    std::uint32_t align = 0;
    Literal literal = NoLiteral;
    Special special = {};
    const idl::Record* record = nullptr;
    const idl::Interface* interface = nullptr;
    const File* file = nullptr;  // where it is defined; null for a built-in type

    bool canBeMember() const { return size != 0 || special.flags != 0 || (record && !record->idOnly); }
};

// What a definition derives from; null if that is nothing, or a fault.
inline const Record* BaseOf(const Record& record) {
    return record.base && record.base->symbol ? record.base->symbol->record : nullptr;
}
inline const Interface* BaseOf(const Interface& interface) {
    return interface.base && interface.base->symbol ? interface.base->symbol->interface : nullptr;
}

}  // namespace idl
