#include "idl/parser.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "idl/lexer.h"

namespace idl {
namespace {

// The id at the end of a name, as in DeviceInformation_182b4e69, or 0.
std::uint32_t IdInName(std::string_view name) {
    if (name.size() < 10 || name[name.size() - 9] != '_') return 0;
    const std::string digits(name.substr(name.size() - 8));
    if (digits.find_first_not_of("0123456789abcdef") != std::string::npos) return 0;
    return static_cast<std::uint32_t>(std::strtoul(digits.c_str(), nullptr, 16));
}

class Parser {
public:
    Parser(const std::string& path, const std::string& text, File& file, Faults& faults)
        : lexer_(path, text, faults), file_(file), faults_(faults), space_(file.component) {
        Advance();
    }

    void ParseFile() {
        while (token_.kind != Token::End) {
            if (faults_.Collect([&] { ParseStatement(); })) continue;
            SkipStatement();
            Accept("}");
        }
    }

private:
    void ParseStatement() {
        if (AcceptWord("namespace")) {
            space_ = ExpectName("a namespace");
            Expect(";");
        } else if (AcceptWord("include")) {
            file_.includes.push_back(ExpectKind(Token::Text, "the path of a header"));
            Expect(";");
        } else if (AcceptWord("enum")) {
            const Enumeration& type = StartDefinition(file_.enumerations, "the name of an enumeration");
            ParsePolicies({.at = type.at, .name = type.name});
            Expect(";");
        } else if (AcceptWord("policy")) {
            const Position at = token_.at;
            const Type value = ParseType();
            AddPolicy(at, value);
            Expect(";");
        } else if (AcceptWord("type")) {
            ParseHandmadeType();
        } else if (AcceptWord("registry")) {
            ParseTable(file_.registries, registry_, true);
        } else if (AcceptWord("proxies")) {
            ParseTable(file_.factories, factory_, false);
        } else if (AcceptWord("row")) {
            Table* table = AcceptWord("interface") ? factory_ : registry_;
            if (!table) Fail("a row only behind the table that it is for");
            table->rows.push_back({space_, ParseType()});
            Expect(";");
        } else {
            ParseDefinition();
        }
    }

    // `words` has what the words before the definition say.
    template <class Definition>
    Definition& StartDefinition(std::deque<Definition>& definitions, const std::string& wanted,
                                const Definition& words = {}) {
        const Position at = token_.at;
        const std::string name = ExpectName(wanted);
        if (name.find("::") != std::string::npos) {
            throw Error(at, "'" + name + "' is defined in its namespace: namespace " +
                                name.substr(0, name.rfind("::")) + "; before it");
        }
        Definition& definition = definitions.emplace_back(words);
        definition.at = at;
        definition.space = space_;
        definition.name = name;
        return definition;
    }

    // The ids of the policy values of a new type and of a vector of it: policy 0x1234 policy vector 0x5678
    void ParsePolicies(const Type& type) {
        while (AcceptWord("policy")) {
            const Position at = token_.at;
            AddPolicy(at, AcceptWord("vector") ? Type{.at = type.at, .name = "vector", .arguments = {type}} : type);
        }
    }
    void AddPolicy(const Position& at, const Type& value) {
        file_.policyTypes.push_back({at, space_, value, ExpectId("the type id of the policy value")});
    }

    void ParseHandmadeType() {
        HandmadeType& type = StartDefinition(file_.handmadeTypes, "the name of a type");
        ExpectWord("size");
        type.size = ExpectPositive("a size in bytes");
        if (AcceptWord("align")) type.align = ExpectPositive("an alignment in bytes");
        Expect(";");
    }

    // A table lists names in braces, or gets a row for every definition of its kind that follows.
    void ParseTable(std::deque<Table>& tables, Table*& current, bool ofRecords) {
        Table& table = tables.emplace_back(Table{.at = token_.at, .ofRecords = ofRecords});
        table.classId = ExpectId("a class id");
        table.fullNames = AcceptWord("full_names");
        if (Accept(";")) {
            current = &table;
            return;
        }
        Expect("{");
        ParseBlock([&] {
            table.rows.push_back({space_, ParseType()});
            Expect(";");
        });
    }

    void ParseDefinition() {
        Record record;
        Interface interface;
        // Some words can only stand before records.
        for (bool forRecords = false;;) {
            if (AcceptWord("unlisted")) {
                record.unlisted = interface.unlisted = true;
            } else if (AcceptWord("handmade")) {
                record.handmade = interface.handmade = true;
            } else if (AcceptWord("undescribed")) {
                record.undescribed = forRecords = true;
            } else if (AcceptWord("virtual")) {
                record.polymorphic = forRecords = true;
            } else if (AcceptWord("immovable")) {
                record.immovable = forRecords = true;
            } else if (AcceptWord("twin")) {
                record.twin = forRecords = true;
            } else if (AcceptWord("record")) {
                return ParseRecord(record);
            } else if (!forRecords && AcceptWord("interface")) {
                return ParseInterface(interface);
            } else {
                Fail("a definition");
            }
        }
    }

    // The id follows the name, or ends it after an underscore.
    void ParseId(Definition& definition, const std::string& wanted) {
        definition.id = IdInName(definition.name);
        definition.idInName = definition.id != 0;
        if (!definition.idInName) {
            definition.id = ExpectId(wanted);
        } else if (token_.kind == Token::Number) {
            throw Error(token_.at, "the id stands in the name already");
        }
    }

    // Adds a definition to the table before it that gets a row for each.
    static void AddRow(Table* table, const Definition& definition) {
        if (!table || definition.unlisted) return;
        table->rows.push_back({definition.space, {.at = definition.at, .name = definition.name}});
    }

    void ParseRecord(const Record& words) {
        Record& record = StartDefinition(file_.records, "the name of a record", words);
        ParseId(record, "the type id");
        record.idOnly = Accept(";");
        if (!record.idOnly) {
            if (!record.undescribed) AddRow(registry_, record);
            if (AcceptWord("size")) record.size = ExpectPositive("a size in bytes");
            if (token_.kind == Token::Text) record.shownName = Advance().text;
            ParsePolicies({.at = record.at, .name = record.name});
            if (Accept(":")) record.base = ParseType();
            Expect("{");
            if (!ParseBlock([&] { ParseMember(record); })) return;
        }
        record.faulty = false;
    }

    void ParseMember(Record& record) {
        const Position at = token_.at;
        if (AcceptWord("row")) {
            const std::string name = ExpectName("the name of a member");
            const auto field = std::ranges::find(record.fields, name, &Field::name);
            if (field == record.fields.end()) throw Error(at, "there is no member '" + name + "' before this row");
            record.rows.push_back(field - record.fields.begin());
            return Expect(";");
        }
        Field field;
        for (;;) {
            if (AcceptWord("unlisted")) {
                field.unlisted = true;
            } else if (AcceptWord("helperless")) {
                field.helperless = true;
            } else {
                break;
            }
        }
        field.type = ParseType();
        if (IsSign(".") || IsSign("=")) {
            Override other{.at = at, .path = {field.type.name}};
            while (Accept(".")) other.path.push_back(ExpectName("a member"));
            Expect("=");
            other.value = ParseValue();
            record.overrides.push_back(std::move(other));
            return Expect(";");
        }
        field.name = ExpectName("the name of a member, or _");
        if (field.name == "_") field.name.clear();
        if (Accept("=")) field.value = ParseValue();
        Expect(";");
        if (!field.name.empty() && !field.unlisted) record.rows.push_back(record.fields.size());
        record.fields.push_back(std::move(field));
    }

    Value ParseValue() {
        Value value{.at = token_.at};
        if (Accept("{")) {
            value.kind = Value::List;
            while (!Accept("}")) {
                if (!value.elements.empty()) Expect(",");
                value.elements.push_back(ParseValue());
            }
            return value;
        }
        if (token_.kind == Token::Text) {
            value.kind = Value::Text;
        } else if (token_.kind != Token::Number && token_.kind != Token::Word) {
            Fail("a value");
        }
        value.text = Advance().text;
        return value;
    }

    void ParseInterface(const Interface& words) {
        Interface& interface = StartDefinition(file_.interfaces, "the name of an interface", words);
        ParseId(interface, "the interface id");
        // Words that hold for all methods come before them.
        const bool subscription = AcceptWord("subscription");
        const bool impersonated = !subscription && AcceptWord("impersonated");
        if (Accept(":")) interface.base = ParseType();
        const bool subscribes = AcceptWord("subscribes");
        if (subscribes) {
            const std::vector<Argument> arguments = {{.type = ParseType()}};
            const Position& at = arguments[0].type.at;
            interface.methods = {
                {.at = at, .name = "Subscribe", .arguments = arguments, .controller = Method::Subscribe},
                {.at = at, .name = "Unsubscribe", .arguments = arguments, .controller = Method::Unsubscribe},
            };
        }
        const bool ends = Accept(";");
        interface.idOnly = ends && !subscribes;
        if (!interface.idOnly) AddRow(factory_, interface);
        if (!ends) {
            Expect("{");
            const bool sound = ParseBlock([&] {
                Method method = ParseMethod();
                if (impersonated) method.controller = Method::Impersonate;
                if (subscription) {
                    if (method.controller != Method::None) {
                        throw Error(method.at, "a subscription cannot be impersonated");
                    }
                    method.controller = interface.methods.empty() ? Method::Subscribe : Method::Unsubscribe;
                }
                interface.methods.push_back(std::move(method));
            });
            if (!sound) return;
        }
        interface.faulty = false;
    }

    Method ParseMethod() {
        Method method;
        for (;;) {
            if (AcceptWord("impersonated")) {
                method.controller = Method::Impersonate;
            } else if (AcceptWord("prioritized")) {
                method.prioritized = true;
            } else {
                break;
            }
        }
        method.at = token_.at;
        if (token_.kind != Token::Number) {
            method.name = ExpectName("the name of a method, or its position");
        } else {
            method.name = Advance().text;
            method.uncarried = Accept(";");
            if (method.uncarried) return method;
        }
        Expect("(");
        while (!Accept(")")) {
            if (!method.arguments.empty()) Expect(",");
            Argument argument;
            if (AcceptWord("out")) {
                argument.direction = Argument::Out;
            } else if (AcceptWord("inout")) {
                argument.direction = Argument::InOut;
            } else if (!AcceptWord("in")) {
                Fail("in, out or inout");
            }
            argument.copied = AcceptWord("copy");
            argument.type = ParseType();
            if (Accept("*")) argument.type.suffix = '*';
            if (Accept("&")) argument.type.suffix = '&';
            if (token_.kind == Token::Word) throw Error(token_.at, "arguments have no names: '" + token_.text + "'");
            method.arguments.push_back(std::move(argument));
        }
        method.isConst = AcceptWord("const");
        Expect(";");
        return method;
    }

    Type ParseType() {
        Type type{.at = token_.at, .name = ExpectName("a type")};
        if (Accept("<")) {
            type.arguments.push_back(ParseType());
            Expect(">");
        }
        if (Accept("[")) {
            type.length = ExpectPositive("a length");
            Expect("]");
        }
        return type;
    }

    // Reads statements up to the closing brace. True if there was no fault in them.
    template <class Work>
    bool ParseBlock(Work parseStatement) {
        bool sound = true;
        while (!Accept("}")) {
            if (token_.kind == Token::End) Fail("'}'");
            if (faults_.Collect(parseStatement)) continue;
            sound = false;
            SkipStatement();
        }
        return sound;
    }

    // Goes on after the end of a statement, or to the brace that closes the block around it.
    void SkipStatement() {
        for (int depth = 0; token_.kind != Token::End;) {
            if (depth == 0 && IsSign("}")) return;
            const std::string sign = token_.kind == Token::Sign ? token_.text : "";
            Advance();
            if (sign == "{") ++depth;
            if (sign == "}") --depth;
            if (depth == 0 && (sign == ";" || sign == "}")) return;
        }
    }

    Token Advance() { return std::exchange(token_, lexer_.Next()); }
    [[noreturn]] void Fail(const std::string& wanted) {
        throw Error(token_.at,
                    "expected " + wanted +
                        (token_.kind == Token::End ? " before the end of the file" : ", not '" + token_.text + "'"));
    }
    bool IsSign(std::string_view sign) const { return token_.kind == Token::Sign && token_.text == sign; }
    bool Accept(std::string_view sign) {
        if (!IsSign(sign)) return false;
        Advance();
        return true;
    }
    bool AcceptWord(std::string_view word) {
        if (token_.kind != Token::Word || token_.text != word) return false;
        Advance();
        return true;
    }
    void Expect(std::string_view sign) {
        if (!Accept(sign)) Fail("'" + std::string(sign) + "'");
    }
    void ExpectWord(std::string_view word) {
        if (!AcceptWord(word)) Fail("'" + std::string(word) + "'");
    }
    std::string ExpectKind(Token::Kind kind, const std::string& wanted) {
        if (token_.kind != kind) Fail(wanted);
        return Advance().text;
    }
    std::string ExpectName(const std::string& wanted) { return ExpectKind(Token::Word, wanted); }
    // A number from 1 to 0xffffffff.
    std::uint32_t ExpectPositive(const std::string& wanted) {
        char* end = nullptr;
        const unsigned long long value = std::strtoull(token_.text.c_str(), &end, 0);
        const bool isWhole = token_.kind == Token::Number && token_.text[0] != '-' && *end == 0;
        if (!isWhole || value == 0) Fail(wanted);
        if (value > UINT32_MAX) throw Error(token_.at, "'" + token_.text + "' has more than 32 bits");
        Advance();
        return static_cast<std::uint32_t>(value);
    }
    std::uint32_t ExpectId(const std::string& wanted) {
        if (!token_.text.starts_with("0x") && IdInName("name_" + token_.text) != 0) {
            Fail(wanted + " with 0x before it");
        }
        return ExpectPositive(wanted);
    }

    Lexer lexer_;
    Token token_;
    File& file_;
    Faults& faults_;
    std::string space_;
    // The tables that get a row for each definition that follows.
    Table* registry_ = nullptr;
    Table* factory_ = nullptr;
};

}  // namespace

void Parse(const std::string& path, const std::string& text, File& file, Faults& faults) {
    Parser(path, text, file, faults).ParseFile();
}

}  // namespace idl
