#include "idl/values.h"

#include <cerrno>
#include <cstdlib>

namespace idl {
namespace {

// A whole number in the range that the type has, as a C++ literal.
std::string Number(const Type& type, const Value& value) {
    const std::string& name = type.name;
    const bool isSigned = name == "i32" || name == "i64";
    const int bits = static_cast<int>(type.symbol->size) * 8;
    const bool isNegative = value.text[0] == '-';
    char* end = nullptr;
    errno = 0;
    const unsigned long long magnitude = std::strtoull(value.text.c_str() + isNegative, &end, 0);
    const bool isNumber = value.kind == Value::Word && end != value.text.c_str() + isNegative && *end == 0;
    if (!isNumber) throw Error(value.at, "expected a number, not '" + value.text + "'");
    const unsigned long long limit = (isSigned ? 1ull << (bits - 1) : ~0ull >> (64 - bits)) - (isSigned && !isNegative);
    if (errno != 0 || magnitude > limit || (isNegative && !isSigned)) {
        throw Error(value.at, "'" + value.text + "' does not fit into " + name);
    }
    return value.text + (magnitude > INT64_MAX ? "u" : "");
}

const Field* FindField(const Record& record, const std::string& name) {
    for (const Field& field : record.fields) {
        if (field.name == name) return &field;
    }
    const bool hasBase = record.base && record.base->symbol && record.base->symbol->record;
    return hasBase ? FindField(*record.base->symbol->record, name) : nullptr;
}

}  // namespace

std::string CppName(const Type& type) {
    std::string name = type.symbol->cppName;
    if (!type.arguments.empty()) name += "<" + CppName(type.arguments[0]) + ">";
    return type.length == 0 ? name : "std::array<" + name + ", " + std::to_string(type.length) + ">";
}

std::string Expression(const Type& type, const Value& value) {
    const std::string& name = type.name;
    const auto refuse = [&](const std::string& wanted) {
        throw Error(value.at, "the default of '" + name + "' is " + wanted);
    };
    if (type.length != 0) refuse("always zero, where it is an array");
    if (name == "optional") return Expression(type.arguments[0], value);
    if (name == "policy") return "{" + Expression(type.arguments[0], value) + "}";
    if (name == "vector") {
        if (value.kind != Value::List) refuse("a list, { 1, 2 }");
        std::string list = "{";
        for (const Value& element : value.elements) {
            list += (list.size() == 1 ? "" : ", ") + Expression(type.arguments[0], element);
        }
        return list + "}";
    }
    if (name == "string8" || name == "string16") {
        if (value.kind != Value::Text) refuse("a text in quotes");
        return (name == "string16" ? "u\"" : "\"") + value.text + "\"";
    }
    if (type.symbol->kind != Symbol::Number || value.kind == Value::List) refuse("given member by member");
    if (name == "bool") {
        if (value.text != "true" && value.text != "false") refuse("true or false");
        return value.text;
    }
    if (name == "datetime" && value.text == "now") return "yva::CurrentTime()";
    if (name == "u32" && value.text == "connection_time_limit") return "yva::DefaultConnectionTimeLimit()";
    const std::string number = Number(type, value);
    const bool isClass = type.symbol->file || name == "datetime";
    return isClass ? type.symbol->cppName + "{" + number + "}" : number;
}

const Type& Find(const Record& record, const Override& other) {
    const Record* in = &record;
    const Type* type = nullptr;
    for (const std::string& name : other.path) {
        const Field* field = in ? FindField(*in, name) : nullptr;
        if (!field) throw Error(other.at, "there is no member '" + name + "' to give another default");
        type = &field->type;
        in = type->symbol ? type->symbol->record : nullptr;
    }
    return *type;
}

}  // namespace idl
