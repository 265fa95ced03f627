#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

// What the definition files say. The parser fills it, and Program finds out what the names of the types stand for.
namespace idl {

struct Position {
    std::string file = {};
    int line = 1;
    int column = 1;
    friend auto operator<=>(const Position&, const Position&) = default;
};

struct Symbol;

// A type as it is written: its name, the type in its brackets, and what follows them.
struct Type {
    Position at = {};
    std::string name = {};
    std::vector<Type> arguments = {};  // vector<T>
    std::uint32_t length = 0;          // T[16]
    char suffix = 0;                   // T* or T&, in arguments only
    const Symbol* symbol = nullptr;    // what the name stands for; null if that isn't known
};

// A value as it is written: a number or a word, a text, or a list.
struct Value {
    enum Kind { Word, Text, List } kind = Word;
    Position at = {};
    std::string text = {};
    std::vector<Value> elements = {};
};

// What all definitions share.
struct Definition {
    Position at = {};
    std::string space = {};  // the C++ namespace that it is in
    std::string name = {};
    std::uint32_t id = 0;
    bool idInName = false;
    bool unlisted = false;  // is in no table

    std::string cppName() const { return space + "::" + name; }
};

struct Field {
    Type type = {};
    std::string name = {};            // empty: takes room, but isn't described
    std::optional<Value> value = {};  // its default; without one, zero or empty
    bool unlisted = false;            // has no row here; it may have one elsewhere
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
    // The rows of its field table, as indexes of the fields. A field can have several.
    std::vector<std::size_t> rows = {};
    std::vector<Override> overrides = {};
    bool idOnly = false;       // only its id is known
    bool undescribed = false;  // has no descriptor in this module
    bool polymorphic = false;  // has a virtual destructor
    bool immovable = false;
    bool handmade = false;  // how it is copied, moved and destroyed is written by hand
    bool twin = false;      // shares its id with a record before it
    bool faulty = true;     // until all of it is read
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
    bool uncarried = false;  // only its position is known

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

// The id of policy<T>, from the definition of T or from a statement of its own.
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

// A registry or factory, which hosts get by its class id, with the names of its rows.
struct Table {
    struct Row {
        std::string space;  // where the search for its name starts
        Type type;
    };
    Position at = {};
    bool ofRecords = false;  // a registry; otherwise a factory, of interfaces
    std::uint32_t classId = 0;
    bool fullNames = false;
    std::vector<Row> rows = {};  // as written, until areas.cpp replaces those that stand for several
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
    // How it behaves as an argument.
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
    // How its default is written.
    enum Literal { NoLiteral, Unsigned, Signed, Truth, Text8, Text16, List, OfContent, Constructed /* T{1} */ };
    // What can stand in its brackets. Elements are neither arrays nor vectors, for instance.
    enum Content { NoContent, Records, Elements, ElementsOrArrays, Members };

    struct Special {
        Content content = NoContent;
        std::uint32_t flags = 0;      // the number of flags that follow the content, a byte each
        std::string copy = {};        // the C++ type of an `in copy` argument, if it differs
        std::string shownName = {};   // its name in those of policy values, if it differs
        std::string vectorName = {};  // the same for a vector of it
    };

    Kind kind;
    std::string cppName;
    std::uint32_t size = 0;  // 0: it can only be an argument, or layout.cpp computes it
    std::uint32_t align = 0;
    Literal literal = NoLiteral;
    Special special = {};
    const idl::Record* record = nullptr;
    const idl::Interface* interface = nullptr;
    const File* file = nullptr;  // where it is defined; null for a built-in type

    bool canBeMember() const { return size != 0 || special.flags != 0 || record; }
};

}  // namespace idl
