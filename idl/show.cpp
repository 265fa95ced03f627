/*
 * Prints records, interfaces and policy types of a loaded program as readable text, picked by a
 * name or an id. The outer Show walks the files in the program's order, tests the definitions
 * against the wanted string and appends what matches, so no match gives an empty string. A fresh
 * Exhibition formats each matching record or interface: a heading with place, name and id, then
 * the members or methods, those of the bases first. Sizes and offsets come from its Layout, and
 * the overloads of Text turn types, values and methods back into short notation.
 */
#include "idl/show.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "idl/layout.h"

namespace idl {
namespace {

// The result is cut at 199 characters, so only numbers go through here. Names and other text of
// unknown length are joined with + by the callers.
std::string Format(const char* format, ...) {
    char text[200];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof(text), format, values);
    va_end(values);
    return text;
}

std::string Text(const Type& type) {
    std::string text = type.name;
    // Only the first argument is shown, by recursion. A type List of u32 with length 4 reads
    // List<u32>[4].
    if (!type.arguments.empty()) text += "<" + Text(type.arguments[0]) + ">";
    if (type.length != 0) text += "[" + std::to_string(type.length) + "]";
    return type.suffix ? text + type.suffix : text;
}

std::string Text(const Value& value) {
    if (value.kind == Value::Text) return "\"" + value.text + "\"";
    if (value.kind == Value::Word) return value.text;
    std::string text = "{ ";
    // Two characters mean that only the opening brace and its space are there, so the first
    // element gets no comma: 1 and 2 give { 1, 2 }.
    for (const Value& element : value.elements) text += (text.size() == 2 ? "" : ", ") + Text(element);
    return text + " }";
}

std::string Text(const Method& method) {
    std::string text = method.controller == Method::Impersonate ? "impersonated " : "";
    if (method.prioritized) text += "prioritized ";
    if (method.hasName()) text += method.name;  // its position is shown anyway
    if (method.uncarried) return text + "cannot be called";
    text += "(";
    for (const Argument& argument : method.arguments) {
        constexpr const char* directions[] = {"in ", "out ", "inout "};
        text += &argument == &method.arguments.front() ? "" : ", ";
        // The direction is used as an index, so the order of the words has to follow
        // Argument::Direction.
        text += directions[argument.direction] + std::string(argument.copied ? "copy " : "") + Text(argument.type);
    }
    return text + (method.isConst ? ") const;" : ");");
}

class Exhibition {
public:
    std::string Show(const Record& record) {
        // A record without a known layout still gets its heading, just without a size.
        const auto extent = layout_.Of(record);
        std::string text = Heading(record, "record", extent ? Format(" size %u", extent->size) : "", record.base);
        AddMembers(record, text);
        return text + "}\n";
    }

    std::string Show(const Interface& interface) {
        // The first method of the interface itself decides this. Methods of a base aren't looked
        // at.
        const bool subscription = !interface.methods.empty() && interface.methods[0].controller == Method::Subscribe;
        std::string text = Heading(interface, "interface", subscription ? " subscription" : "", interface.base);
        // Shared by reference through the whole recursion in AddMethods, so that counting goes on
        // from base to derived: after a base with 3 methods, the first own method is shown as 3.
        std::size_t position = 0;
        AddMethods(interface, position, text);
        return text + "}\n";
    }

    static std::string Show(const PolicyType& type) {
        return Place(type.at) + "policy " + Text(type.value) + Format(" 0x%08x;\n", type.id);
    }

private:
    static std::string Place(const Position& at) { return "// " + at.file + ":" + std::to_string(at.line) + "\n"; }

    static std::string Heading(const Definition& definition, const std::string& what, const std::string& words,
                               const std::optional<Type>& base) {
        return Place(definition.at) + what + " " + definition.cppName() + Format(" 0x%08x", definition.id) + words +
               (base ? " : " + base->name : "") + " {\n";
    }

    // The members of the base come first.
    void AddMembers(const Record& record, std::string& text) {
        if (const Record* base = BaseOf(record)) AddMembers(*base, text);
        const std::vector<std::uint32_t> offsets = layout_.Offsets(record);
        // The offsets set the number of lines, not the fields, so a record without offsets shows
        // no members. A field that has an offset must also have a layout, because its size is read
        // without a check.
        for (std::size_t i = 0; i < offsets.size(); ++i) {
            const Field& field = record.fields[i];
            text += Format("%6u %5u  ", offsets[i], layout_.Of(field.type)->size) + Text(field.type) + " " +
                    (field.name.empty() ? "_" : field.name) + (field.value ? " = " + Text(*field.value) : "") + ";\n";
        }
    }

    static void AddMethods(const Interface& interface, std::size_t& position, std::string& text) {
        if (const Interface* base = BaseOf(interface)) AddMethods(*base, position, text);
        for (const Method& method : interface.methods) text += Format("%6zu  ", position++) + Text(method) + "\n";
    }

    Layout layout_;
};

}  // namespace

std::string Show(const Program& program, const std::string& wanted) {
    // Eight digits can be either.
    const auto hexadecimal = std::strtoull(wanted.c_str(), nullptr, 16);
    // Both readings count: 10 finds the id 16 as well as the id 10. The numbers stay 64 bits wide,
    // so one that is too large for an id isn't cut down to a wrong match.
    const auto decimal = std::strtoull(wanted.c_str(), nullptr, 10);
    const auto isWantedId = [&](std::uint32_t id) { return id == hexadecimal || id == decimal; };
    const auto isWanted = [&](const Definition& definition) {
        // Where the id is a part of the name, the part before it is enough: Foo finds
        // Foo_12345678.
        return wanted == definition.name || wanted == definition.cppName() || isWantedId(definition.id) ||
               (definition.idInName && definition.name.starts_with(wanted + "_"));
    };
    std::string text;
    const auto add = [&](const auto& definitions) {
        for (const auto& definition : definitions) {
            if (isWanted(definition)) text += (text.empty() ? "" : "\n") + Exhibition().Show(definition);
        }
    };
    for (const auto& file : program.files()) {
        add(file->records);
        add(file->interfaces);
        for (const PolicyType& type : file->policyTypes) {
            // Policy types are found by id alone, as their values are types and not names of their
            // own.
            if (isWantedId(type.id)) text += Exhibition::Show(type);
        }
    }
    return text;
}

}  // namespace idl
