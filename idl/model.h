#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

// What the definition files say: as the parser leaves it, with every type led to what it stands for.
namespace idl {

struct Position {
    std::string file = {};
    int line = 1;
    int column = 1;
    friend auto operator<=>(const Position&, const Position&) = default;
};

struct Symbol;

// A type as it is written: a name, what stands between its brackets, and what follows it.
struct Type {
    Position at = {};
    std::string name = {};
    std::vector<Type> arguments = {};  // vector<T>
    std::uint32_t length = 0;          // T[16]
    char suffix = 0;                   // T* or T&, in arguments only
    const Symbol* symbol = nullptr;    // what the name stands for; null when that is a fault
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
    std::string space = {};  // the C++ namespace that it stands in
    std::string name = {};
    std::uint32_t id = 0;
    bool idInName = false;
    bool unlisted = false;  // is in no table

    std::string cppName() const { return space + "::" + name; }
};

struct Field {
    Type type = {};
    std::string name = {};            // empty: takes room, but is not described
    std::optional<Value> value = {};  // its default; without one, zero or empty
    bool unlisted = false;            // is described elsewhere in the table, or not at all
    bool helperless = false;
};

// Another default for something within a member or the base.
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
    bool idOnly = false;       // nothing else is known of it here
    bool undescribed = false;  // exists, but has no descriptor in this module
    bool polymorphic = false;  // has a virtual destructor
    bool immovable = false;
    bool handmade = false;  // how it is copied, moved and destroyed is written by hand
    bool twin = false;      // shares its id with a record before it
    bool faulty = true;     // until all of it was read
};

struct Argument {
    enum Direction { In, Out, InOut } direction = In;
    bool copied = false;  // goes by value, where a reference is usual
    Type type = {};
};

struct Method {
    Position at = {};
    std::string name = {};  // a number: its position
    std::vector<Argument> arguments = {};
    enum Controller { None, Impersonate, Subscribe, Unsubscribe } controller = None;
    bool prioritized = false;
    bool isConst = false;
    bool uncarried = false;  // only its place is known

    bool hasName() const { return name[0] < '0' || name[0] > '9'; }
};

struct Interface : Definition {
    std::optional<Type> base = {};
    std::vector<Method> methods = {};
    bool idOnly = false;    // served elsewhere
    bool handmade = false;  // how it is called is written by hand
    bool faulty = true;
};

struct Enumeration : Definition {};

// The id of policy<T>, as it stands at the definition of T or in a line of its own.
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
    std::vector<Row> rows = {};  // as written: what stands for several is replaced in areas.cpp
};

struct File {
    std::string component = {};              // the folder that it is in
    std::string name = {};                   // without the ending
    std::vector<std::string> includes = {};  // headers written by hand
    std::deque<Enumeration> enumerations = {};
    std::deque<HandmadeType> handmadeTypes = {};
    std::deque<PolicyType> policyTypes = {};
    std::deque<Record> records = {};
    std::deque<Interface> interfaces = {};
    std::deque<Table> registries = {};
    std::deque<Table> factories = {};
};

// What a type's name stands for, and all that the compiler knows about the type.
struct Symbol {
    // What it is as an argument.
    enum Kind {
        Number,      // goes by value
        Value,       // goes by reference
        Any,         // the same: a record of any type
        Owned,       // only out T*
        Borrowed,    // only in, by value: the elements stay with the caller
        Text,        // only in, as a pointer to the first character
        MemberOnly,  // no argument
        Policy,
        Record,
        Interface,
    };
    // What its default is.
    enum Literal { NoLiteral, Unsigned, Signed, Truth, Text8, Text16, List, OfContent, Constructed /* T{1} */ };
    // What its brackets hold: for vectors neither arrays nor other vectors, for instance.
    enum Content { NoContent, Records, Elements, ElementsOrArrays, Members };

    struct Special {
        Content content = NoContent;
        std::uint32_t flags = 0;      // bytes that follow the content, where that is a part of the value
        std::string copy = {};        // the C++ type of a copied argument, if that is another one
        std::string shownName = {};   // in the names of policy values, if that isn't the C++ name
        std::string vectorName = {};  // the same for a vector of it
    };

    Kind kind;
    std::string cppName;
    std::uint32_t size =
        0;  // without one it can only be an argument; layout.cpp computes that of records and optionals
    std::uint32_t align = 0;
    Literal literal = NoLiteral;
    Special special = {};
    const idl::Record* record = nullptr;
    const idl::Interface* interface = nullptr;
    const File* file = nullptr;  // where it is defined; null for what every file knows

    bool canBeMember() const { return size != 0 || special.flags != 0 || record; }
};

}  // namespace idl
