#include "idl/writer.h"

#include <algorithm>
#include <functional>
#include <set>
#include <sstream>

namespace idl {
namespace {

std::string HeaderOf(const File& file) {
    return "components/" + file.path + "/" + file.path + ".h";
}

// A name as one word, for what stands beside a definition.
std::string Flat(std::string name) {
    for (std::size_t at; (at = name.find("::")) != std::string::npos;) name.replace(at, 2, "_");
    return name;
}

// The namespace and the last part of a name.
std::pair<std::string, std::string> Split(const std::string& name) {
    const auto at = name.rfind("::");
    if (at == std::string::npos) return {"", name};
    return {name.substr(0, at), name.substr(at + 2)};
}

bool HasClasses(const File& file) {
    return !file.registries.empty() || !file.factories.empty();
}

class Writer {
public:
    explicit Writer(const Program& program) : program_(program), file_(program.main()) {}

    std::string Header() {
        out_ << "#pragma once\n\n#include <span>\n\n#include \"serialization/record.h\"\n";
        for (const std::string& include : file_.includes) out_ << "#include \"" << include << "\"\n";
        for (const auto& [path, file] : program_.files()) {
            if (&file != &file_) out_ << "#include \"" << HeaderOf(file) << "\"\n";
        }
        out_ << "\nnamespace yva {\nstruct ObjectClass;\n}\n"
             << "namespace yva::remoting {\nstruct ProxyStubTableRow;\n}\n\n"
             << "namespace " << file_.cppSpace << " {\n\n";
        if (HasClasses(file_)) out_ << "extern const std::span<const yva::ObjectClass> classes;\n\n";
        for (const Type& type : file_.enums) {
            InSpace(type.name,
                    [&](const std::string& last) { out_ << "enum class " << last << " : std::uint32_t {};\n"; });
        }
        for (const Interface& interface : file_.interfaces) {
            InSpace(interface.name, [&](const std::string& last) { out_ << "struct " << last << ";\n"; });
        }
        for (const Record* record : ByDependence()) WriteStruct(*record);
        for (const Interface& interface : file_.interfaces) WriteInterface(interface);
        out_ << "\n}  // namespace " << file_.cppSpace << "\n";
        return out_.str();
    }

    // The definitions, spread evenly; the first source also holds the tables of the component.
    std::vector<std::string> Sources(std::size_t count) {
        std::vector<std::function<void()>> pieces;
        for (const Record& record : file_.records) {
            if (!record.undescribed) pieces.push_back([&] { WriteDescriptor(record); });
        }
        for (const Interface& interface : file_.interfaces) {
            if (!interface.declaredOnly) pieces.push_back([&] { WriteProxyAndStub(interface); });
        }
        std::vector<std::string> sources;
        for (std::size_t i = 0; i < count; ++i) {
            out_.str("");
            out_ << "#include \"" << HeaderOf(file_) << "\"\n\n#include <cstddef>\n\n"
                 << "#include \"serialization/describe.h\"\n#include \"serialization/registry.h\"\n"
                 << "#include \"yva/util/rtl_impl/remote/proxy_stub_factory.h\"\n\n"
                 << "namespace " << file_.cppSpace << " {\n";
            for (std::size_t piece = pieces.size() * i / count; piece < pieces.size() * (i + 1) / count; ++piece) {
                pieces[piece]();
            }
            if (i == 0 && HasClasses(file_)) WriteClasses();
            out_ << "\n}  // namespace " << file_.cppSpace << "\n";
            sources.push_back(out_.str());
        }
        return sources;
    }

private:
    // Writes something into the namespace that its name has within the file's own.
    template <class Write>
    void InSpace(const std::string& name, Write write) {
        const auto [space, last] = Split(name);
        if (!space.empty()) out_ << "namespace " << space << " {\n";
        write(last);
        if (!space.empty()) out_ << "}\n";
    }

    // A type as C++ names it.
    std::string Name(const File& file, const Type& type) const {
        const Symbol& symbol = program_.Resolve(file, type);
        std::string name = symbol.cppName;
        if (!type.arguments.empty()) name += "<" + Name(file, type.arguments[0]) + ">";
        return type.length.empty() ? name : "std::array<" + name + ", " + type.length + ">";
    }

    // Records in an order in which each one knows the types of its members.
    std::vector<const Record*> ByDependence() const {
        std::vector<const Record*> ordered;
        std::set<const Record*> open, done;
        const std::function<void(const Record&)> visitRecord = [&](const Record& record) {
            if (done.contains(&record)) return;
            open.insert(&record);
            const std::function<void(const Type&)> visitType = [&](const Type& type) {
                for (const Type& argument : type.arguments) {
                    // A vector may hold records of the type that it is a member of.
                    const bool isApart = type.name == "vector" || type.name == "owned";
                    if (!isApart || program_.Resolve(file_, argument).record != &record) visitType(argument);
                }
                const Symbol& symbol = program_.Resolve(file_, type);
                if (!symbol.record || symbol.file != &file_) return;
                if (open.contains(symbol.record)) throw Error(type.at, "'" + type.name + "' contains itself");
                visitRecord(*symbol.record);
            };
            if (!record.base.name.empty()) {
                if (!program_.Resolve(file_, record.base).record) {
                    throw Error(record.base.at, "'" + record.base.name + "' is no record");
                }
                visitType(record.base);
            }
            for (const Field& field : record.fields) visitType(field.type);
            open.erase(&record);
            done.insert(&record);
            ordered.push_back(&record);
        };
        for (const Record& record : file_.records) visitRecord(record);
        return ordered;
    }

    static std::string FieldName(const Record& record, const Field& field) {
        return field.name.empty() ? "member" + std::to_string(&field - record.fields.data()) : field.name;
    }

    // What the C++ compiler finds in the lines behind this, it reports at the definition.
    void WriteLine(const Position& at) { out_ << "#line " << at.line << " \"" << at.file << "\"\n"; }

    void WriteStruct(const Record& record) {
        out_ << "\n";
        WriteLine(record.at);
        InSpace(record.name, [&](const std::string& last) {
            const std::string base = record.base.name.empty() ? "" : Name(file_, record.base);
            out_ << "struct " << last << (base.empty() ? "" : " : " + base) << " {\n"
                 << "    static constexpr std::uint32_t serid = " << record.id << ";\n";
            if (!record.undescribed) out_ << "    static const yva::TypeDescriptor typeDescriptor;\n";
            if (record.immovable) out_ << "    static constexpr bool immovable = true;\n";
            for (const Field& field : record.fields) {
                const std::string type = Name(file_, field.type);
                WriteLine(field.type.at);
                out_ << "    ";
                // The members of a derived record start behind the whole base, never in its padding.
                if (!base.empty() && &field == &record.fields.front()) {
                    out_ << "alignas(" << base << ") alignas(" << type << ") ";
                }
                out_ << type << " " << FieldName(record, field) << Default(field) << ";\n";
            }
            if (record.handmade) {
                out_ << "\n    " << last << "();\n    " << last << "(const " << last << "&);\n    " << last << "("
                     << last << "&&) noexcept;\n    ~" << last << "();\n    " << last << "& operator=(const " << last
                     << "&);\n    " << last << "& operator=(" << last << "&&) noexcept;\n";
            }
            out_ << "};\n";
            if (record.size.empty()) return;
            WriteLine(record.at);
            out_ << "static_assert(sizeof(" << last << ") == " << record.size << ", \"its size is another one\");\n";
        });
    }

    std::string Default(const Field& field) const {
        const Symbol& symbol = program_.Resolve(file_, field.type);
        const bool isEnum = symbol.kind == Symbol::Scalar && symbol.file;
        if (field.value.empty()) return symbol.kind == Symbol::Scalar ? "{}" : "";
        return isEnum ? "{" + field.value + "}" : " = " + field.value;
    }

    void WriteDescriptor(const Record& record) {
        const std::string fields = Flat(record.name) + "_fields";
        out_ << "\nnamespace {\nconstinit const yva::FieldEntry " << fields << "[] = {\n";
        if (!record.base.name.empty()) out_ << "    yva::BaseField<" << Name(file_, record.base) << ">(),\n";
        for (const Field& field : record.fields) {
            if (field.name.empty()) continue;
            out_ << "    yva::Field<decltype(" << record.name << "::" << field.name << ")>(\"" << field.name
                 << "\", offsetof(" << record.name << ", " << field.name << ")),\n";
        }
        out_ << "    yva::endOfFields,\n};\n}\n"
             << "constinit const yva::TypeDescriptor " << record.name << "::typeDescriptor =\n    yva::MakeDescriptor<"
             << record.name << ">(\"" << (record.shownName.empty() ? Split(record.name).second : record.shownName)
             << "\", " << fields << ");\n";
    }

    // The parameter of an argument: scalars in by value, all else in by const reference, objects as pointers.
    std::string Parameter(const File& file, const Argument& argument) const {
        const Symbol& symbol = program_.Resolve(file, argument.type);
        const std::string name = Name(file, argument.type);
        const bool in = argument.direction == "In";
        if (symbol.kind == Symbol::Interface) return name + (in ? "*" : "**");
        if (symbol.kind == Symbol::Text) return "const " + name + "*";
        if (argument.type.suffix == '*') return (in ? "const " : "") + name + "*";
        if (!in) return name + "&";
        const bool byValue = symbol.kind == Symbol::Scalar && argument.type.suffix == 0 && argument.type.length.empty();
        return byValue ? name : "const " + name + "&";
    }

    // The methods of an interface, those of its bases first, each with the file whose names it uses.
    struct KnownMethod {
        const File* file;
        const Method* method;
        std::string name;
    };
    std::vector<KnownMethod> Methods(const File& file, const Interface& interface) const {
        std::vector<KnownMethod> methods;
        if (!interface.base.name.empty()) {
            const Symbol& base = program_.Resolve(file, interface.base);
            if (!base.interface) throw Error(interface.base.at, "'" + interface.base.name + "' is no interface");
            if (base.file == &file && base.interface >= &interface) {
                throw Error(interface.base.at,
                            "'" + interface.base.name + "' has to stand before what derives from it");
            }
            methods = Methods(*base.file, *base.interface);
        }
        for (const Method& method : interface.methods) {
            const std::string name = method.name == "_" ? "Method" + std::to_string(methods.size()) : method.name;
            if (std::ranges::find(methods, name, &KnownMethod::name) != methods.end()) {
                throw Error(method.at, "'" + interface.name + "' has a method '" + name + "' already");
            }
            methods.push_back({&file, &method, name});
        }
        return methods;
    }

    void WriteInterface(const Interface& interface) {
        out_ << "\n";
        WriteLine(interface.at);
        InSpace(interface.name, [&](const std::string& last) { WriteInterface(interface, last); });
    }

    void WriteInterface(const Interface& interface, const std::string& name) {
        out_ << "struct " << name << " : "
             << (interface.base.name.empty() ? "yva::IObject" : Name(file_, interface.base)) << " {\n"
             << "    static constexpr std::uint32_t iid = " << interface.id << ";\n";
        if (!interface.declaredOnly) out_ << "    static const yva::remoting::ProxyStubTableRow remoting;\n";
        for (const KnownMethod& known : Methods(file_, interface)) {
            if (std::ranges::none_of(interface.methods, [&](const Method& own) { return &own == known.method; })) {
                continue;
            }
            WriteLine(known.method->at);
            out_ << "    virtual yva::result_t " << known.name << "(";
            for (const Argument& argument : known.method->arguments) {
                out_ << (&argument == &known.method->arguments.front() ? "" : ", ") << Parameter(file_, argument);
            }
            out_ << ")" << (known.method->isConst ? " const" : "") << " = 0;\n";
        }
        out_ << "};\n";
    }

    void WriteProxyAndStub(const Interface& interface) {
        const std::vector<KnownMethod> methods = Methods(file_, interface);
        const std::string proxy = Flat(interface.name) + "_Proxy";
        const std::string table = Flat(interface.name) + "_methods";
        out_ << "\nnamespace {\nclass " << proxy << " final : public yva::remoting::ProxyObject3<" << interface.name
             << "> {\n";
        for (std::size_t index = 0; index < methods.size(); ++index) {
            const KnownMethod& known = methods[index];
            std::string parameters;
            std::string arguments = std::to_string(index);
            for (const Argument& argument : known.method->arguments) {
                const std::string name = "a" + std::to_string(&argument - known.method->arguments.data());
                parameters += (parameters.empty() ? "" : ", ") + Parameter(*known.file, argument) + " " + name;
                arguments += ", " + name;
            }
            out_ << "    yva::result_t " << known.name << "(" << parameters << ")"
                 << (known.method->isConst ? " const" : "") << " override { return Call(" << arguments << "); }\n";
        }
        out_ << "};\nconstexpr std::array<yva::remoting::MethodRow, " << methods.size() << "> " << table << " = {\n";
        for (const KnownMethod& known : methods) {
            out_ << "    yva::remoting::Method<&" << interface.name << "::" << known.name;
            for (const Argument& argument : known.method->arguments) {
                out_ << ", yva::remoting::" << argument.direction;
            }
            out_ << ">(";
            if (!known.method->controller.empty()) out_ << "yva::remoting::Controller::" << known.method->controller;
            out_ << "),\n";
        }
        out_ << "};\n}\nconstinit const yva::remoting::ProxyStubTableRow " << interface.name
             << "::remoting =\n    yva::remoting::MakeProxyStubRow<" << interface.name << ", " << proxy << ">(" << table
             << ");\n";
    }

    void WriteClasses() {
        std::string classes;
        const auto write = [&](const std::vector<Table>& tables, const std::string& name, const std::string& row,
                               const std::string& implementation, const auto& entry) {
            for (std::size_t i = 0; i < tables.size(); ++i) {
                const std::string rows = name + std::to_string(i);
                out_ << "constinit const " << row << " " << rows << "Rows[] = {\n";
                for (const Type& type : tables[i].rows) out_ << "    " << entry(Name(file_, type)) << ",\n";
                out_ << "};\nconstinit const " << implementation << "::Table " << rows << " = " << rows << "Rows;\n";
                classes +=
                    "    yva::MakeObjectClass<" + implementation + ">(" + tables[i].classId + ", " + rows + "),\n";
            }
        };
        out_ << "\nnamespace {\n";
        write(file_.registries, "registry", "yva::RegistryRow", "yva::TypeDescriptorStaticRegistry",
              [](const std::string& type) { return "yva::MakeRegistryRow<" + type + ">()"; });
        write(file_.factories, "factory", "yva::remoting::ProxyStubTableRow* const",
              "yva::remoting::ProxyStubStaticFactoryImpl",
              [](const std::string& type) { return "&" + type + "::remoting"; });
        out_ << "constinit const yva::ObjectClass classRows[] = {\n"
             << classes << "};\n}\n"
             << "constinit const std::span<const yva::ObjectClass> classes = classRows;\n";
    }

    const Program& program_;
    const File& file_;
    std::ostringstream out_;
};

}  // namespace

std::string WriteComponentsHeader(const std::vector<const File*>& files) {
    std::ostringstream ids, rows;
    for (const File* file : files) {
        if (!HasClasses(*file)) continue;
        ids << "inline constexpr std::uint32_t " << file->path << "[] = {";
        for (const auto* tables : {&file->registries, &file->factories}) {
            for (const Table& table : *tables) ids << table.classId << ", ";
        }
        ids << "};\n";
        rows << "    {\"" << file->path << "\", " << file->path << "},\n";
    }
    return "#pragma once\n\n#include <cstdint>\n#include <span>\n\n"
           "// The class ids that the module answers, by component.\nnamespace components {\n\n" +
           ids.str() +
           "\nstruct Component {\n    const char* name;\n    std::span<const std::uint32_t> classIds;\n};\n"
           "inline constexpr Component known[] = {\n" +
           rows.str() + "};\n\n}  // namespace components\n";
}

std::string WriteComponentsSource(const std::vector<const File*>& files) {
    std::ostringstream includes, rows;
    for (const File* file : files) {
        if (!HasClasses(*file)) continue;
        includes << "#include \"" << HeaderOf(*file) << "\"\n";
        rows << "    &" << file->cppSpace << "::classes,\n";
    }
    return includes.str() + "#include \"yva/rtl/module.h\"\n\nnamespace {\n\n" +
           "constinit const std::span<const yva::ObjectClass>* const rows[] = {\n" + rows.str() +
           "};\n\n}  // namespace\n\n"
           "constinit const std::span<const std::span<const yva::ObjectClass>* const> yva::components = rows;\n";
}

std::string WriteHeader(const Program& program) {
    return Writer(program).Header();
}
std::vector<std::string> WriteSources(const Program& program, std::size_t count) {
    return Writer(program).Sources(count);
}

}  // namespace idl
