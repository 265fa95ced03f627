/*
 * Generates the C++ for definition files, and the two files that join all components. A Writer
 * makes one header or one source: its methods append to a shared stream, and Enter keeps track of
 * the namespace that is open there. The header declares names first and then defines policy types,
 * records and interfaces. The source checks layouts and defines descriptors, proxies and stubs,
 * and for the main file of a component also the tables over all its files. ClassIds feeds both
 * joined files, so they list the same components in the same order.
 */
#include "idl/writer.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <set>
#include <sstream>

#include "idl/layout.h"
#include "idl/order.h"
#include "idl/values.h"

namespace idl {
namespace {

// The names of Argument::Direction and Method::Controller in yva::remoting.
constexpr const char* directionNames[] = {"In", "Out", "InOut"};
// Both lists are indexed by the values of their enums, so a new or moved enumerator needs the same
// change here.
constexpr const char* controllerNames[] = {"None", "Impersonate", "Subscribe", "Unsubscribe"};

// The buffer fits exactly: two characters of prefix, eight digits and the terminator.
std::string Hex(std::uint32_t id) {
    char text[11];
    std::snprintf(text, sizeof(text), "0x%08x", id);
    return text;
}

// The name that hosts see.
std::string ShownName(const Record& record, bool withNamespaces) {
    // A name given in the definition wins over both derived forms. Without namespaces, an id in
    // the name is cut off with its underscore, nine characters: Foo_12345678 becomes Foo.
    if (record.shownName) return *record.shownName;
    if (!withNamespaces) return record.idInName ? record.name.substr(0, record.name.size() - 9) : record.name;
    std::string name = record.cppName();
    // With namespaces, a::b::Foo becomes a__b__Foo, and an id in the name stays. The loop ends
    // because the replacement has no colons.
    for (std::size_t at; (at = name.find("::")) != std::string::npos;) name.replace(at, 2, "__");
    return name;
}

// The name of a type as a part of the name of its policy value.
std::string ShownName(const Type& type) {
    const Symbol& symbol = *type.symbol;
    if (!type.arguments.empty()) {
        // The special name belongs to the element type, not to the type around it. Without one,
        // the name is put together with brackets.
        const std::string& vectorName = type.arguments[0].symbol->special.vectorName;
        return vectorName.empty() ? symbol.cppName + "<" + ShownName(type.arguments[0]) + ">" : vectorName;
    }
    if (!symbol.special.shownName.empty()) return symbol.special.shownName;
    const bool isPlain = symbol.kind == Symbol::Number && !symbol.file;
    // Plain numbers lose their namespace: std::uint32_t becomes uint32_t. Without a colon, rfind
    // gives npos, and adding 1 wraps to 0, which keeps the whole name. Numbers that come from a
    // definition file keep their full name.
    return isPlain ? symbol.cppName.substr(symbol.cppName.rfind(':') + 1) : symbol.cppName;
}

// The C++ parameter of an argument.
std::string Parameter(const Argument& argument) {
    // The order of the tests matters. Interfaces, texts and types with a * are settled before the
    // direction alone decides, and copied only counts for in arguments. Last, a type without a
    // suffix follows GoesByValue, and any other goes by const reference.
    const Type& type = argument.type;
    const Symbol& symbol = *type.symbol;
    const bool in = argument.direction == Argument::In;
    // Targets can't change what they only borrow.
    const std::string name =
        symbol.kind == Symbol::Borrowed ? symbol.cppName + "<const " + CppName(type.arguments[0]) + ">" : CppName(type);
    // An interface is already passed as a pointer, so handing one out takes a pointer to that
    // pointer.
    if (symbol.kind == Symbol::Interface) return name + (in ? "*" : "**");
    if (symbol.kind == Symbol::Text) return "const " + name + "*";
    if (type.suffix == '*') return (in ? "const " : "") + name + "*";
    if (!in) return name + "&";
    if (argument.copied) return symbol.special.copy.empty() ? name : symbol.special.copy;
    return type.suffix == 0 && GoesByValue(type) ? name : "const " + name + "&";
}

// Calls the function with a type and with the one in its brackets.
void ForEachSymbol(const Type& type, const std::function<void(const Symbol&)>& visit) {
    visit(*type.symbol);
    for (const Type& argument : type.arguments) ForEachSymbol(argument, visit);
}

// Make a new one for each output: Header and Source both append to the same stream, so a second
// call would repeat the first text.
class Writer {
public:
    Writer(const Program& program, const File& file) : program_(program), file_(file) {}

    std::string Header() {
        const auto needed = FilesNeeded(file_);
        out_ << OriginLine(file_.path + ".idl") << "#pragma once\n\n";
        if (IsMain()) out_ << "#include <span>\n\n";
        out_ << "#include \"serialization/record.h\"\n";
        for (const std::string& include : file_.includes) out_ << "#include \"" << include << "\"\n";
        // The set drops repeats and sorts, so the includes don't depend on the order in which the
        // needed files were found.
        std::set<std::string> headers;
        for (const auto& [file, type] : needed) headers.insert(file->path + ".h");
        for (const std::string& header : headers) out_ << "#include \"" << header << "\"\n";

        Enter("yva::remoting");
        // A declaration is enough for the static member remoting in the interfaces below. Its full
        // definition is only needed by the source.
        out_ << "struct ProxyStubTableRow;\n";
        if (IsMain()) {
            Enter("yva");
            out_ << "struct ObjectClass;\n";
            Enter(file_.component);
            out_ << "extern const std::span<const yva::ObjectClass> classes;\n";
        }
        WriteDeclarations();
        WritePolicyTypes();
        // C++ needs a base, and a member held by value, to be complete before its use. Records and
        // interfaces therefore go out in the order that idl/order.h gives.
        for (const Record* record : OrderedRecords(file_)) WriteStruct(*record);
        for (const Interface* interface : OrderedInterfaces(file_)) WriteInterface(*interface);
        // Closes the last namespace, so it has to come before the text is taken.
        Enter("");
        return out_.str();
    }

    std::string Source() {
        out_ << OriginLine(file_.path + ".idl") << "#include \"" << file_.path << ".h\"\n\n#include <cstddef>\n\n";
        std::set<std::string> headers = {"serialization/describe.h", "serialization/registry.h",
                                         "yva/util/rtl_impl/remote/priority.h",
                                         "yva/util/rtl_impl/remote/proxy_stub_factory.h"};
        // The file's own header is left out, as it is already the first include. Types without a
        // file are built in and have no header here.
        const auto include = [&](const Symbol& symbol) {
            if (symbol.file && symbol.file != &file_) headers.insert(symbol.file->path + ".h");
        };
        for (const Interface& interface : file_.interfaces) {
            // Methods of the bases count too, because the proxy overrides them as well and names
            // the types of their arguments.
            for (const Method* method : Methods(interface)) {
                for (const Argument& argument : method->arguments) ForEachSymbol(argument.type, include);
            }
        }
        if (IsMain()) {
            // The tables can hold types from every file of the component, so the main source needs
            // the headers of those types too.
            ForEachTable([&](const Table& table) {
                for (const Table::Row& row : table.rows) ForEachSymbol(row.type, include);
            });
        }
        for (const std::string& header : headers) out_ << "#include \"" << header << "\"\n";

        for (const HandmadeType& type : file_.handmadeTypes) {
            Enter(type.space);
            // Size and alignment come from the definition here. If the type written by hand
            // differs, the generated source doesn't compile.
            ConfirmLayout(type, {type.size, type.align});
        }
        for (const Record& record : file_.records) WriteDescriptor(record);
        for (const Interface& interface : file_.interfaces) {
            // An interface with only an id has no remoting to define. A handmade one has it
            // declared in the header, but its definition isn't generated.
            if (!interface.idOnly && !interface.handmade) WriteProxyAndStub(interface);
        }
        if (IsMain()) WriteClasses();
        Enter("");
        return out_.str();
    }

private:
    // Just the file named like its component carries the tables. A component with tables needs
    // such a file, because WriteComponentsSource refers to its classes.
    bool IsMain() const { return file_.name == file_.component; }

    // Every table of the component.
    void ForEachTable(const std::function<void(const Table&)>& visit) const {
        // Tables come in the order of the program's files. WriteClasses numbers them in that
        // order, and ClassIds lists their ids in the same one.
        for (const auto& file : program_.files()) {
            if (file->component == file_.component) std::ranges::for_each(file->tables, visit);
        }
    }

    // Puts what follows into this namespace.
    void Enter(const std::string& space) {
        // Staying in the same namespace writes nothing, so definitions that follow each other
        // share one block. An empty name means the global namespace.
        if (space == space_) return;
        if (!space_.empty()) out_ << "\n}  // namespace " << space_ << "\n";
        if (!space.empty()) out_ << "\nnamespace " << space << " {\n\n";
        space_ = space;
    }

    // Declares everything that is used here by its name alone, and all that is defined here.
    void WriteDeclarations() {
        // Sorted by namespace and then by line: each namespace is opened once here, and a type
        // used by many methods is declared once.
        std::map<std::string, std::set<std::string>> declarations;
        const auto declare = [&](const Symbol& symbol) {
            if (!symbol.file) return;
            // a::b::Foo is split into a::b and Foo. A type from a definition file must have a
            // namespace, or there is nothing to split at.
            const auto at = symbol.cppName.rfind("::");
            const std::string name = symbol.cppName.substr(at + 2);
            if (symbol.kind == Symbol::Number) {
                // The fixed underlying type makes the enumeration complete without its
                // enumerators, so it can be used by value from here on.
                declarations[symbol.cppName.substr(0, at)].insert("enum class " + name + " : std::uint32_t;");
            } else if (symbol.record || symbol.interface) {
                declarations[symbol.cppName.substr(0, at)].insert("struct " + name + ";");
            }
        };
        for (const Enumeration& type : file_.enumerations) declare(*program_.Find(type.cppName()));
        for (const PolicyType& type : file_.policyTypes) ForEachSymbol(type.value, declare);
        for (const Record& record : file_.records) {
            for (const Field& field : record.fields) ForEachSymbol(field.type, declare);
        }
        for (const Interface& interface : file_.interfaces) {
            declare(*program_.Find(interface.cppName()));
            for (const Method& method : interface.methods) {
                for (const Argument& argument : method.arguments) ForEachSymbol(argument.type, declare);
            }
        }
        for (const auto& [space, lines] : declarations) {
            Enter(space);
            for (const std::string& line : lines) out_ << line << "\n";
        }
    }

    void WritePolicyTypes() {
        // A specialization that is named with yva:: has to stand in a namespace around yva, so the
        // open one is closed first.
        Enter("");
        for (const PolicyType& type : file_.policyTypes) {
            // Only the outermost namespace goes into the name: a::b gives a. Without a separator,
            // find gives npos and the whole name stays.
            const std::string space = type.space.substr(0, type.space.find("::"));
            out_ << "template <>\ninline constexpr yva::PolicyType yva::policyType<" << CppName(type.value) << ">{"
                 << Hex(type.id) << ", \"" << space << "::PolicyValue<" << ShownName(type.value) << ">\"};\n";
        }
    }

    void WriteStruct(const Record& record) {
        Enter(record.space);
        const std::string base = record.base ? CppName(*record.base) : "";
        out_ << "\nstruct " << record.name << (base.empty() ? "" : " : " + base) << " {\n"
             << "    static constexpr std::uint32_t serid = " << Hex(record.id) << ";\n";
        // Only the id is of use here, and the deleted constructor keeps anyone from making such a
        // record.
        if (record.idOnly) {
            out_ << "    " << record.name << "() = delete;\n};\n";
            return;
        }
        // This condition has to match the one in WriteDescriptor, which defines the member.
        if (!record.undescribed) out_ << "    static const yva::TypeDescriptor typeDescriptor;\n";
        if (record.immovable) out_ << "    static constexpr bool immovable = true;\n";
        if (record.polymorphic && !record.handmade) out_ << "    virtual ~" << record.name << "() = default;\n";
        for (const Field& field : record.fields) {
            const std::string type = CppName(field.type);
            out_ << "    ";
            // The members of a derived record start after the whole base, never in its padding.
            if (!base.empty() && &field == &record.fields.front()) {
                // A compiler may put a derived member into the tail padding of its base. With a
                // base of 16 bytes that uses 12, a u32 could land at 12, and the alignment of the
                // base moves it to 16. The member's own type is named too, because alignas may not
                // weaken its natural alignment; the stricter of the two counts.
                out_ << "alignas(" << base << ") alignas(" << type << ") ";
            }
            out_ << type << " " << record.memberName(field) << Default(field) << ";\n";
        }
        const std::string& name = record.name;
        // These functions are only declared, and their bodies are written by hand. So are any
        // other defaults: the overrides of a handmade record are not written here. An immovable
        // one gets no move functions, and C++ adds none, since the copy functions and the
        // destructor are declared.
        if (record.handmade) {
            const auto write = [&](const std::string& function) { out_ << "    " << function << ";\n"; };
            out_ << "\n";
            write(name + "()");
            write(name + "(const " + name + "&)");
            if (!record.immovable) write(name + "(" + name + "&&) noexcept");
            write((record.polymorphic ? "virtual ~" : "~") + name + "()");
            write(name + "& operator=(const " + name + "&)");
            if (!record.immovable) write(name + "& operator=(" + name + "&&) noexcept");
        } else if (!record.overrides.empty()) {
            // The members that get another default can sit in a base or inside another member,
            // where this struct can't give them an initializer, so the constructor assigns them.
            // The path a, b with the value 5 gives a.b = 5.
            out_ << "\n    " << name << "() {\n";
            for (const Override& other : record.overrides) {
                out_ << "        ";
                for (const std::string& part : other.path) out_ << (&part == &other.path[0] ? "" : ".") << part;
                out_ << " = " << Expression(Find(record, other), other.value) << ";\n";
            }
            out_ << "    }\n";
        }
        out_ << "};\n";
    }

    static std::string Default(const Field& field) {
        if (field.value) return " = " + Expression(field.type, *field.value);
        // Numbers, and arrays of them, would otherwise start with whatever is in memory.
        return field.type.symbol->kind == Symbol::Number ? "{}" : "";
    }

    // The name is written without its namespace, so the caller has to Enter that first.
    void ConfirmLayout(const Definition& definition, const Extent& extent) {
        out_ << "static_assert(sizeof(" << definition.name << ") == " << extent.size << " && alignof("
             << definition.name << ") == " << extent.align << ");\n";
    }

    void WriteDescriptor(const Record& record) {
        if (record.idOnly) return;
        Enter(record.space);
        out_ << "\n";
        // Every record that isn't only an id must have a layout by now, as the result is used
        // without a check. Records without a descriptor are checked as well, hence the order of
        // the steps.
        ConfirmLayout(record, *layout_.Of(record));
        if (record.undescribed) return;
        const std::string fields = record.name + "_fields";
        out_ << "namespace {\nconstinit const yva::FieldEntry " << fields << "[] = {\n";
        if (record.base) out_ << "    yva::BaseField<" << CppName(*record.base) << ">(),\n";
        // The rows are indexes into the fields and set the order of the entries, while the struct
        // keeps the order of the fields. A field without a name can't be a row, because offsetof
        // is written with its name.
        for (const std::size_t row : record.rows) {
            const Field& field = record.fields[row];
            std::string entry = "yva::Field<" + CppName(field.type) + ">(\"" + field.name + "\", offsetof(" +
                                record.name + ", " + field.name + "))";
            if (field.helperless) entry = "yva::WithoutHelper(" + entry + ")";
            out_ << "    " << entry << ",\n";
        }
        // The end marker also keeps the array from being empty, which C++ doesn't allow, if a
        // record has neither a base nor rows.
        out_ << "    yva::endOfFields,\n};\n}\n"
             << "constinit const yva::TypeDescriptor " << record.name << "::typeDescriptor =\n    yva::MakeDescriptor<"
             << record.name << ">(\"" << ShownName(record, HasFullName(record)) << "\", " << fields << ");\n";
    }

    bool HasFullName(const Record& record) const {
        bool full = false;
        ForEachTable([&](const Table& table) {
            // One table with full names that holds the record is enough, in whichever file of the
            // component it stands. The results are combined, as ForEachTable can't stop early.
            full |= table.fullNames && std::ranges::any_of(table.rows, [&](const Table::Row& row) {
                        return row.type.symbol->record == &record;
                    });
        });
        return full;
    }

    // The methods of an interface, those of its bases first.
    static std::vector<const Method*> Methods(const Interface& interface) {
        // The index in this list is the position of a method in a call. After a base with 3
        // methods, the first own method has position 3, as idl/show.cpp prints it. The pointers
        // lead into the program, which has to outlive the list.
        std::vector<const Method*> methods;
        if (const Interface* base = BaseOf(interface)) methods = Methods(*base);
        for (const Method& method : interface.methods) methods.push_back(&method);
        return methods;
    }

    void WriteInterface(const Interface& interface) {
        Enter(interface.space);
        out_ << "\nstruct " << interface.name << " : " << (interface.base ? CppName(*interface.base) : "yva::IObject")
             << " {\n"
             << "    static constexpr std::uint32_t iid = " << Hex(interface.id) << ";\n";
        if (!interface.idOnly) out_ << "    static const yva::remoting::ProxyStubTableRow remoting;\n";
        // Only the interface's own methods are declared, since those of the base are inherited.
        // Their order is the order of the virtual functions and must not be changed here.
        for (const Method& method : interface.methods) {
            out_ << "    virtual yva::result_t " << method.cppName() << "(";
            for (const Argument& argument : method.arguments) {
                out_ << (&argument == &method.arguments.front() ? "" : ", ") << Parameter(argument);
            }
            out_ << ")" << (method.isConst ? " const" : "") << " = 0;\n";
        }
        out_ << "};\n";
    }

    void WriteProxyAndStub(const Interface& interface) {
        Enter(interface.space);
        const std::vector<const Method*> methods = Methods(interface);
        const std::string proxy = interface.name + "_Proxy";
        const std::string table = interface.name + "_methods";
        out_ << "\nnamespace {\nclass " << proxy << " final : public yva::remoting::ProxyObject3<" << interface.name
             << "> {\n";
        for (std::size_t index = 0; index < methods.size(); ++index) {
            const Method& method = *methods[index];
            std::string parameters, arguments;
            for (const Argument& argument : method.arguments) {
                // Arguments are named by their place, so that the parameter list and the call
                // agree without the names from the definition. A method at position 3 with two
                // arguments returns Call(3, a0, a1).
                const std::string name = "a" + std::to_string(&argument - method.arguments.data());
                parameters += (parameters.empty() ? "" : ", ") + Parameter(argument) + " " + name;
                arguments += ", " + name;
            }
            out_ << "    yva::result_t " << method.cppName() << "(" << parameters << ")"
                 << (method.isConst ? " const" : "") << " override { return "
                 << (method.uncarried ? "Uncarried()" : "Call(" + std::to_string(index) + arguments + ")") << "; }\n";
        }
        out_ << "};\nconstexpr auto " << table << " = yva::remoting::MethodTable(";
        // The rows follow the same list as the indexes in the proxy. If one order changed without
        // the other, a call would reach the wrong method.
        for (const Method* method : methods) {
            out_ << (method == methods.front() ? "\n" : ",\n");
            WriteRow(interface, *method);
        }
        out_ << ");\n}\nconstinit const yva::remoting::ProxyStubTableRow " << interface.name
             << "::remoting =\n    yva::remoting::MakeProxyStubRow<" << interface.name << ", " << proxy << ">(" << table
             << ");\n";
    }

    void WriteRow(const Interface& interface, const Method& method) {
        // An uncarried method still takes a row, which keeps the positions of the methods after
        // it.
        if (method.uncarried) {
            out_ << "    yva::remoting::uncarriedMethod";
            return;
        }
        out_ << "    yva::remoting::Method<&" << interface.name << "::" << method.cppName();
        for (const Argument& argument : method.arguments) {
            out_ << ", yva::remoting::" << directionNames[argument.direction];
        }
        out_ << ">(";
        // The arguments go by place, so a method that is only prioritized has to spell out
        // Controller::None before its priority.
        if (method.controller != Method::None || method.prioritized) {
            out_ << "yva::remoting::Controller::" << controllerNames[method.controller];
        }
        if (method.prioritized) out_ << ", yva::remoting::CallPriority::AllParts";
        out_ << ")";
    }

    void WriteClasses() {
        Enter(file_.component);
        // Collected during the walk and written after it, because each entry refers to a table
        // that must be defined before it.
        std::string classes;
        int number = 0;
        out_ << "\nnamespace {\n";
        ForEachTable([&](const Table& table) {
            const std::string row = table.ofRecords ? "yva::TypeDescriptor" : "yva::remoting::ProxyStubTableRow";
            const std::string member = table.ofRecords ? "typeDescriptor" : "remoting";
            const std::string id = table.ofRecords ? "serid" : "iid";
            const std::string implementation =
                table.ofRecords ? "yva::TypeDescriptorStaticRegistry" : "yva::remoting::ProxyStubStaticFactoryImpl";
            const std::string name = "table" + std::to_string(number++);
            out_ << "constinit const " << row << "* const " << name << "Rows[] = {\n";
            for (const Table::Row& each : table.rows) out_ << "    &" << CppName(each.type) << "::" << member << ",\n";
            // GCC 12 puts the index into writable memory if its size isn't spelled out.
            const std::string size = std::to_string(table.rows.size());
            out_ << "};\nconstinit const yva::IdIndex<" << size << "> " << name << "Ids(std::array<std::uint32_t, "
                 << size << ">{\n";
            // The ids are in the same order as the rows above, so that one index fits both lists.
            for (const Table::Row& each : table.rows) {
                out_ << "    " << CppName(each.type) << "::" << id << (&each == &table.rows.back() ? "" : ",") << "\n";
            }
            out_ << "});\nconstinit const " << implementation << "::Table " << name << "{" << name << "Rows, " << name
                 << "Ids};\n";
            classes += "    yva::MakeObjectClass<" + implementation + ">(" + Hex(table.classId) + ", " + name + "),\n";
        });
        // Without tables there would be an empty array, which C++ doesn't allow. It is left out
        // then, and classes is an empty span.
        if (!classes.empty()) out_ << "constinit const yva::ObjectClass classRows[] = {\n" << classes << "};\n";
        // The brace ends the unnamed namespace, so classes is visible to other sources. A const
        // variable would normally be local to its source, but the header declares this one extern.
        out_ << "}\nconstinit const std::span<const yva::ObjectClass> classes"
             << (classes.empty() ? ";\n" : " = classRows;\n");
    }

    // Both are only referred to and have to outlive the Writer.
    const Program& program_;
    const File& file_;
    Layout layout_;
    std::ostringstream out_;
    // The namespace that is open in out_, empty for the global one. Only Enter may change it, or
    // the braces no longer match.
    std::string space_;
};

// The class ids of each component, separated by commas.
std::map<std::string, std::string> ClassIds(const Program& program) {
    // Sorted by component. A component without tables has no entry and so appears in neither of
    // the joined files.
    std::map<std::string, std::string> ids;
    for (const auto& file : program.files()) {
        for (const Table& table : file->tables) {
            std::string& list = ids[file->component];
            list += (list.empty() ? "" : ", ") + Hex(table.classId);
        }
    }
    return ids;
}

}  // namespace

std::string OriginLine(const std::string& definition) {
    return "// Generated from " + definition + ": change that, not this.\n";
}
std::string WriteHeader(const Program& program, const File& file) {
    return Writer(program, file).Header();
}
std::string WriteSource(const Program& program, const File& file) {
    return Writer(program, file).Source();
}

std::string WriteComponentsHeader(const Program& program) {
    std::string ids, rows;
    for (const auto& [component, list] : ClassIds(program)) {
        // Each component gets an array of its own name, which its row in known then refers to. The
        // arrays must therefore come first in the text.
        ids += "inline constexpr std::uint32_t " + component + "[] = {" + list + "};\n";
        rows += "    {\"" + component + "\", " + component + "},\n";
    }
    return OriginLine(program.root() + "/*/*.idl") +
           "#pragma once\n\n#include <cstdint>\n#include <span>\n\n"
           "// The class ids that the module answers, by component.\nnamespace components {\n\n" +
           ids +
           "\nstruct Component {\n    const char* name;\n    std::span<const std::uint32_t> classIds;\n};\n"
           "inline constexpr Component known[] = {\n" +
           rows + "};\n\n}  // namespace components\n";
}

std::string WriteComponentsSource(const Program& program) {
    std::string declarations, rows;
    for (const auto& [component, list] : ClassIds(program)) {
        // This repeats the declaration from the component's header, so its type has to stay the
        // same as in Header and WriteClasses.
        declarations += "namespace " + component + " {\nextern const std::span<const yva::ObjectClass> classes;\n}\n";
        // The rows hold addresses of the spans and not the spans themselves. The address of a
        // variable from another source is a constant, as constinit demands, but its value can't be
        // read at compile time.
        rows += "    &" + component + "::classes,\n";
    }
    return OriginLine(program.root() + "/*/*.idl") + "#include \"yva/rtl/module.h\"\n\n" + declarations +
           "\nnamespace {\nconstinit const std::span<const yva::ObjectClass>* const rows[] = {\n" + rows +
           "};\n}\n\nconstinit const std::span<const std::span<const yva::ObjectClass>* const> yva::components = "
           "rows;\n";
}

}  // namespace idl
