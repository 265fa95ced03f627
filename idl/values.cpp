/*
 * Turns the types and default values of definitions into C++ text and checks that each default
 * suits its type. Expression chooses by the literal kind of the type's symbol, calls itself for
 * list elements and wrapped contents, and leaves numbers to Number, which checks their range. A
 * default that doesn't suit ends in an Error with the place of the value. CppName and GoesByValue
 * say how a type is spelled and passed, and Find follows a path of member names to the type whose
 * default is replaced.
 */
#include "idl/values.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>

namespace idl {
namespace {

// Defaults that are taken when a record is made: the type that can have them, and their C++.
const std::map<std::string, std::pair<std::string, std::string>> namedValues = {
    {"now", {"datetime", "yva::CurrentTime()"}},
    {"connection_time_limit", {"u32", "yva::DefaultConnectionTimeLimit()"}},
};

// A number as a C++ literal, after a check that the type can hold it.
std::string Number(const Type& type, const Value& value) {
    const bool isSigned = type.symbol->literal == Symbol::Signed;
    const int bits = static_cast<int>(type.symbol->size) * 8;
    const bool isNegative = value.text[0] == '-';
    char* end = nullptr;
    errno = 0;
    // The sign is skipped, so that -5 is read as the magnitude 5 and checked against its own limit
    // below. Base 0 also takes hexadecimal with 0x.
    const unsigned long long magnitude = std::strtoull(value.text.c_str() + isNegative, &end, 0);
    // An end that hasn't moved means no digits at all, and one before the terminator means that
    // something follows the number. Both are refused.
    const bool isNumber = value.kind == Value::Word && end != value.text.c_str() + isNegative && *end == 0;
    if (!isNumber) {
        throw Error(value.at,
                    "expected a number, not " + (value.kind == Value::List ? "a list" : "'" + value.text + "'"));
    }
    // For 8 bits this gives 127 for a positive signed number, 128 for a negative one and 255 for
    // an unsigned one. The size must be 1 to 8 bytes, or the shifts are undefined.
    const unsigned long long limit = (isSigned ? 1ull << (bits - 1) : ~0ull >> (64 - bits)) - (isSigned && !isNegative);
    // Numbers beyond 64 bits show only in errno, as strtoull then returns its largest value.
    if (errno != 0 || magnitude > limit || (isNegative && !isSigned)) {
        throw Error(value.at, "'" + value.text + "' does not fit into " + type.name);
    }
    // After the check above, only the lowest value of a signed 64-bit type still gets here.
    if (isNegative && magnitude > INT64_MAX) return "INT64_MIN";  // C++ has no literal for it
    // A decimal literal from 2^63 on fits no signed type, so it needs the suffix.
    return value.text + (magnitude > INT64_MAX ? "u" : "");
}

const Field* FindField(const Record& record, const std::string& name) {
    // A record's own field hides one of the same name in its base. The result points into the
    // record and lives as long as that does.
    const auto field = std::ranges::find(record.fields, name, &Field::name);
    if (field != record.fields.end()) return &*field;
    const Record* base = BaseOf(record);
    return base ? FindField(*base, name) : nullptr;
}

}  // namespace

// The suffix of the type is left out here, because it only matters for parameters.
std::string CppName(const Type& type) {
    std::string name = type.symbol->cppName;
    if (!type.arguments.empty()) name += "<" + CppName(type.arguments[0]) + ">";
    return type.length == 0 ? name : "std::array<" + name + ", " + std::to_string(type.length) + ">";
}

bool GoesByValue(const Type& type) {
    return type.symbol->kind == Symbol::Borrowed || (type.symbol->kind == Symbol::Number && type.length == 0);
}

std::string Expression(const Type& type, const Value& value) {
    // This always throws, so the code after a call can count on the condition it checked.
    const auto refuse = [&](const std::string& wanted) {
        throw Error(value.at, "the default of '" + type.name + "' is " + wanted);
    };
    if (type.length != 0) refuse("always zero, where it is an array");
    // Names come before literals. For a type other than the listed one the name goes on as an
    // ordinary value: now for a u32 ends in Number, which finds no digits and throws.
    const auto named = namedValues.find(value.text);
    if (named != namedValues.end() && named->second.first == type.name) return named->second.second;

    const Symbol& symbol = *type.symbol;
    if (symbol.literal == Symbol::NoLiteral) refuse(symbol.record ? "given member by member" : "always zero or empty");
    switch (symbol.literal) {
        case Symbol::Truth:
            if (value.text != "true" && value.text != "false") refuse("true or false");
            return value.text;
        case Symbol::Text8:
        case Symbol::Text16:
            if (value.kind != Value::Text) refuse("a text in quotes");
            return (symbol.literal == Symbol::Text16 ? "u\"" : "\"") + value.text + "\"";
        case Symbol::List: {
            if (value.kind != Value::List) refuse("a list, { 1, 2 }");
            std::string list = "{";
            for (const Value& element : value.elements) {
                // Elements are checked against the type in the brackets, and an Error names the
                // place of the element and not of the list.
                list += (list.size() == 1 ? "" : ", ") + Expression(type.arguments[0], element);
            }
            return list + "}";
        }
        case Symbol::OfContent:
            return "{" + Expression(type.arguments[0], value) + "}";
        case Symbol::Constructed:
            return symbol.cppName + "{" + Number(type, value) + "}";
        default:
            return Number(type, value);
    }
}

// For the path a, b this finds a in the record or its bases, then b in the record that is the type
// of a. If a isn't a record, the search for b throws. The path needs at least one name, since the
// result is dereferenced at the end.
const Type& Find(const Record& record, const Override& other) {
    const Record* in = &record;
    const Type* type = nullptr;
    for (const std::string& name : other.path) {
        const Field* field = in ? FindField(*in, name) : nullptr;
        if (!field) throw Error(other.at, "there is no member '" + name + "' that could get another default");
        type = &field->type;
        in = type->symbol ? type->symbol->record : nullptr;
    }
    return *type;
}

}  // namespace idl
