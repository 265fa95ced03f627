#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

// What a definition file says, as the parser leaves it and the writer needs it.
namespace idl {

struct Position {
    std::string file = {};
    int line = 1;
    int column = 1;
};

// A fault in a definition, reported as a C++ compiler reports one.
class Error : public std::runtime_error {
public:
    Error(const Position& at, const std::string& what)
        : std::runtime_error(at.file + ":" + std::to_string(at.line) + ":" + std::to_string(at.column) +
                             ": error: " + what) {}
};

// A type as it is written: a name, what stands between its brackets, and what follows it.
struct Type {
    Position at = {};
    std::string name = {};
    std::vector<Type> arguments = {};  // vector<T>
    std::string length = {};           // T[16]
    char suffix = 0;                   // T* or T&, in arguments only
};

struct Field {
    Type type = {};
    std::string name = {};   // empty: takes room, but is not described
    std::string value = {};  // its default, in C++; empty: zero or empty
};

struct Record {
    Position at = {};
    std::string name = {};  // in the file's namespace; may have namespaces of its own
    std::string id = {};
    std::string size = {};
    std::string shownName = {};  // in its descriptor, where that is not the last part of its name
    Type base = {};              // without a name: none
    std::vector<Field> fields = {};
    bool undescribed = false;  // exists, but has no descriptor in this module
    bool immovable = false;
    bool handmade = false;  // how it is copied, moved and destroyed is written by hand
};

struct Argument {
    std::string direction = {};  // In, Out, InOut
    Type type = {};
};

struct Method {
    Position at = {};
    std::string name = {};
    std::vector<Argument> arguments = {};
    std::string controller = {};  // a name of yva::remoting::Controller
    bool isConst = false;
};

struct Interface {
    Position at = {};
    std::string name = {};
    std::string id = {};
    Type base = {};
    std::vector<Method> methods = {};
    bool declaredOnly = false;  // served elsewhere
};

// A table that a host asks for by class id, and the names in it.
struct Table {
    Position at = {};
    std::string classId = {};
    std::vector<Type> rows = {};
};

struct File {
    std::string path = {};      // as it is imported: "performance_tools"
    std::string cppSpace = {};  // the C++ namespace of everything in it
    std::vector<Type> imports = {};
    std::vector<std::string> includes = {};  // headers written by hand
    std::vector<Type> enums = {};
    std::vector<Type> handmadeTypes = {};
    std::vector<Record> records = {};
    std::vector<Interface> interfaces = {};
    std::vector<Table> registries = {};
    std::vector<Table> factories = {};
};

}  // namespace idl
