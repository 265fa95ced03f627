/*
 * Turns the text of one definition file into the lists of a File, by recursive descent with a
 * single token of lookahead. Each statement is told by its first word and handed to a method that
 * consumes it up to its semicolon or closing brace. Faults are thrown as Error and collected
 * around each statement, both at the top level and within blocks, after which SkipStatement finds
 * the place to go on. Types are stored by name along with the namespace they were written in,
 * because they are resolved only after all files have been read. The namespace and the two open
 * tables carry over from one statement to the next.
 */
#include "idl/parser.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "idl/lexer.h"

namespace idl {
namespace {

// An id without 0x before it.
bool IsBareId(std::string_view text) {
    return text.size() == 8 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// The id at the end of a name, as in DeviceInformation_182b4e69; 0 when there is none.
std::uint32_t IdInName(const std::string& name) {
    // Ten characters are the least: one of the name proper, the underscore and eight digits. An id
    // of all zeros looks the same to the caller as no id.
    if (name.size() < 10 || name[name.size() - 9] != '_' || !IsBareId(name.substr(name.size() - 8))) return 0;
    return static_cast<std::uint32_t>(std::stoul(name.substr(name.size() - 8), nullptr, 16));
}

class Parser {
public:
    Parser(const std::string& path, const std::string& text, File& file, Faults& faults)
        : lexer_(path, text), file_(file), faults_(faults), space_(file.component) {
        // Loads the first token: from here on, token_ is the next one that nobody has consumed.
        Advance();
    }

    void ParseFile() {
        while (token_.kind != Token::End) {
            // SkipStatement stops in front of a closing brace. No block is open at this level, so
            // the brace is dropped here; otherwise the loop would meet it again and again.
            if (faults_.Collect([&] { ParseStatement(); })) continue;
            SkipStatement();
            Accept("}");
        }
    }

private:
    void ParseStatement() {
        if (Accept("namespace")) {
            // Replaces the namespace instead of nesting in it, and holds until the next such
            // statement. A file starts in the namespace named after its component.
            space_ = ExpectName("a namespace");
            Expect(";");
        } else if (Accept("include")) {
            file_.includes.push_back(ExpectKind(Token::Text, "the path of a header"));
            Expect(";");
        } else if (Accept("enum")) {
            const Enumeration& type = StartDefinition(file_.enumerations, "the name of an enumeration");
            ParsePolicies({.at = type.at, .name = type.name});
            Expect(";");
        } else if (Accept("policy")) {
            const Position at = token_.at;
            const Type value = ParseType();
            AddPolicy(at, value);
            Expect(";");
        } else if (Accept("type")) {
            ParseHandmadeType();
        } else if (Accept("registry")) {
            ParseTable(registry_, true);
        } else if (Accept("proxies")) {
            ParseTable(factory_, false);
        } else if (Accept("row")) {
            // A row with the word interface goes to the last proxies table without braces, any
            // other to the last such registry table.
            Table* table = Accept("interface") ? factory_ : registry_;
            if (!table) throw Error(token_.at, "there is no table without braces before this row");
            table->rows.push_back({space_, ParseType()});
            Expect(";");
        } else {
            ParseDefinition();
        }
    }

    // The flags are those from the words before the definition.
    template <class Definition>
    Definition& StartDefinition(std::deque<Definition>& definitions, const std::string& wanted,
                                const Definition& flags = {}) {
        const Position at = token_.at;
        const std::string name = ExpectName(wanted);
        // For ui::Button, the message asks for namespace ui; before the definition.
        if (name.find("::") != std::string::npos) {
            throw Error(at, "'" + name + "' is defined in its namespace: write namespace " +
                                name.substr(0, name.rfind("::")) + "; before it");
        }
        // The definition joins its list before the rest of it is read, so it exists for others
        // even if its body has a fault. Callers keep the reference while they parse on, which a
        // deque allows: adding at its end leaves the elements in place.
        Definition& definition = definitions.emplace_back(flags);
        definition.at = at;
        definition.space = space_;
        definition.name = name;
        return definition;
    }

    // After a new type T, the ids of policy<T> and policy<vector<T>>: policy 0x1234 policy vector 0x5678
    void ParsePolicies(const Type& type) {
        while (Accept("policy")) {
            const Position at = token_.at;
            AddPolicy(at, Accept("vector") ? Type{.at = type.at, .name = "vector", .arguments = {type}} : type);
        }
    }
    void AddPolicy(const Position& at, const Type& value) {
        // The namespace is stored too, as space_ may have changed by the time the type is
        // resolved.
        file_.policyTypes.push_back({at, space_, value, ExpectId("the type id of the policy value")});
    }

    void ParseHandmadeType() {
        HandmadeType& type = StartDefinition(file_.handmadeTypes, "the name of a type");
        Expect("size");
        type.size = ExpectPositive("a size in bytes");
        if (Accept("align")) type.align = ExpectPositive("an alignment in bytes");
        Expect(";");
    }

    // A table lists names in braces. Without braces, it gets every definition of its kind that follows.
    void ParseTable(Table*& current, bool ofRecords) {
        Table& table = file_.tables.emplace_back(Table{.at = token_.at, .ofRecords = ofRecords});
        table.classId = ExpectId("a class id");
        table.fullNames = Accept("full_names");
        if (Accept(";")) {
            // The table stays open until another one of its kind without braces replaces it;
            // tables with braces don't affect it. As a pointer is kept, the list of tables must
            // not move its elements when it grows.
            current = &table;
            return;
        }
        Expect("{");
        // The result isn't needed: a faulty name costs only its own row.
        ParseBlock([&] {
            table.rows.push_back({space_, ParseType()});
            Expect(";");
        });
    }

    void ParseDefinition() {
        Record record;
        // The flags are read in two rounds. These two fit both kinds of definition; the others are
        // accepted only once the word interface has been ruled out, so that "virtual interface" is
        // a fault. The second round repeats the first two, since they may also follow a flag that
        // only records have.
        AcceptFlags({{"unlisted", &record.unlisted}, {"handmade", &record.handmade}});
        if (Accept("interface")) return ParseInterface(record.unlisted, record.handmade);
        AcceptFlags({{"unlisted", &record.unlisted},
                     {"handmade", &record.handmade},
                     {"undescribed", &record.undescribed},
                     {"virtual", &record.polymorphic},
                     {"immovable", &record.immovable},
                     {"twin", &record.twin}});
        if (!Accept("record")) Fail("a definition");
        ParseRecord(record);
    }

    // The id follows the name, or ends it after an underscore.
    void ParseId(Definition& definition, const std::string& wanted) {
        definition.id = IdInName(definition.name);
        definition.idInName = definition.id != 0;
        if (!definition.idInName) {
            // ExpectId collects its own faults, so a wrong id leaves 0 here and parsing goes on
            // with the rest of the definition.
            definition.id = ExpectId(wanted);
        } else if (token_.kind == Token::Number) {
            throw Error(token_.at, "the name ends in the id already");
        }
    }

    // Adds a definition to the table without braces before it, if there is one.
    static void AddRow(Table* table, const Definition& definition) {
        if (!table || definition.unlisted) return;
        // The row holds just the name, to be resolved from the namespace of the definition like a
        // row that was written out.
        table->rows.push_back({definition.space, {.at = definition.at, .name = definition.name}});
    }

    void ParseRecord(const Record& flags) {
        Record& record = StartDefinition(file_.records, "the name of a record", flags);
        ParseId(record, "the type id");
        // With a semicolon right after the id, the record has no content and gets no row in a
        // table.
        record.idOnly = Accept(";");
        if (!record.idOnly) {
            // This comes before the body, so a record with a faulty member still has its row.
            if (!record.undescribed) AddRow(registry_, record);
            if (Accept("size")) record.size = ExpectPositive("a size in bytes");
            if (token_.kind == Token::Text) record.shownName = Advance().text;
            ParsePolicies({.at = record.at, .name = record.name});
            if (Accept(":")) record.base = ParseType();
            Expect("{");
            if (!ParseBlock([&] { ParseMember(record); })) return;
        }
        // Reached when no fault has cut the head short or spoiled a member. Faults in ids don't
        // count, as ExpectId collects them and returns.
        record.faulty = false;
    }

    void ParseMember(Record& record) {
        const Position at = token_.at;
        if (Accept("row")) {
            const std::string name = ExpectName("the name of a member");
            const auto field = std::ranges::find(record.fields, name, &Field::name);
            if (field == record.fields.end()) throw Error(at, "there is no member '" + name + "' before this row");
            // Rows are indices into the fields, in the order in which the rows were given. After
            // "unlisted u32 a; u32 b; row a;" they are 1, 0: b gets its row at once, a only when
            // it is named.
            record.rows.push_back(field - record.fields.begin());
            return Expect(";");
        }
        Field field;
        AcceptFlags({{"unlisted", &field.unlisted}, {"helperless", &field.helperless}});
        field.type = ParseType();
        // Only now does it show that this is no new member but a value for an existing one. What
        // was read as a type is then the first name of the path: "position.x = 3;" gives the path
        // position, x and the value 3.
        if (Is(".") || Is("=")) {
            Override other{.at = at, .path = {field.type.name}};
            while (Accept(".")) other.path.push_back(ExpectName("a member"));
            Expect("=");
            other.value = ParseValue();
            record.overrides.push_back(std::move(other));
            return Expect(";");
        }
        field.name = ExpectName("the name of a member, or _");
        // A nameless member stays in the list of fields but gets no row, and no row statement can
        // find it.
        if (field.name == "_") field.name.clear();
        if (Accept("=")) field.value = ParseValue();
        Expect(";");
        // The size is the index that the field is about to get, so this must come before the
        // push_back.
        if (!field.name.empty() && !field.unlisted) record.rows.push_back(record.fields.size());
        record.fields.push_back(std::move(field));
    }

    Value ParseValue() {
        Value value{.at = token_.at};
        if (Accept("{")) {
            value.kind = Value::List;
            while (!Accept("}")) {
                // A comma must be followed by another value: {1, {2, 3}} is a list of a value and
                // a list, {} is an empty list, and {1,} is a fault.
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
        // Numbers and words are kept as written; nothing here checks them against the type of the
        // member.
        value.text = Advance().text;
        return value;
    }

    void ParseInterface(bool unlisted, bool handmade) {
        Interface& interface = StartDefinition(file_.interfaces, "the name of an interface");
        interface.unlisted = unlisted;
        interface.handmade = handmade;
        ParseId(interface, "the interface id");
        // These words hold for every method.
        const Method::Controller shared = Accept("subscription")   ? Method::Subscribe
                                          : Accept("impersonated") ? Method::Impersonate
                                                                   : Method::None;
        if (Accept(":")) interface.base = ParseType();
        if (Accept("subscribes")) {
            const std::vector<Argument> arguments = {{.type = ParseType()}};
            const Position& at = arguments[0].type.at;
            // The short form "subscribes T" stands for two methods that take the same single
            // argument.
            interface.methods = {
                {.at = at, .name = "Subscribe", .arguments = arguments, .controller = Method::Subscribe},
                {.at = at, .name = "Unsubscribe", .arguments = arguments, .controller = Method::Unsubscribe},
            };
        }
        const bool ends = Accept(";");
        // An interface that ends in a semicolon still counts as complete if "subscribes" has given
        // it methods.
        interface.idOnly = ends && interface.methods.empty();
        if (!interface.idOnly) AddRow(factory_, interface);
        if (!ends) {
            Expect("{");
            const bool sound = ParseBlock([&] {
                Method method = ParseMethod();
                // At this point a method has a controller only if the word impersonated stood
                // before it.
                if (shared == Method::Subscribe && method.controller != Method::None) {
                    throw Error(method.at, "a subscription cannot be impersonated");
                }
                if (shared != Method::None) method.controller = shared;
                // In a subscription, the first method subscribes and any later one unsubscribes.
                // The test relies on the method not being in the list yet.
                if (shared == Method::Subscribe && !interface.methods.empty()) method.controller = Method::Unsubscribe;
                interface.methods.push_back(std::move(method));
            });
            if (!sound) return;
        }
        interface.faulty = false;
    }

    Method ParseMethod() {
        Method method;
        bool impersonated = false;
        AcceptFlags({{"impersonated", &impersonated}, {"prioritized", &method.prioritized}});
        if (impersonated) method.controller = Method::Impersonate;
        method.at = token_.at;
        if (token_.kind != Token::Number) {
            method.name = ExpectName("the name of a method, or its position");
        } else {
            method.name = Advance().text;
            // A number in place of a name has two forms: "3;" is a method that is not carried and
            // has no arguments, while "3(in u32);" goes on like a named one.
            method.uncarried = Accept(";");
            if (method.uncarried) return method;
        }
        Expect("(");
        while (!Accept(")")) {
            if (!method.arguments.empty()) Expect(",");
            Argument argument;
            if (Accept("out")) {
                argument.direction = Argument::Out;
            } else if (Accept("inout")) {
                argument.direction = Argument::InOut;
            } else if (!Accept("in")) {
                Fail("in, out or inout");
            }
            argument.copied = Accept("copy");
            argument.type = ParseType();
            if (Accept("*")) argument.type.suffix = '*';
            if (Accept("&")) argument.type.suffix = '&';
            // Without this check, "in u32 count" would be reported as a missing comma, which
            // doesn't tell what is wrong.
            if (token_.kind == Token::Word) throw Error(token_.at, "arguments have no names: '" + token_.text + "'");
            method.arguments.push_back(std::move(argument));
        }
        method.isConst = Accept("const");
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
            // ExpectPositive refuses 0, so a length of 0 can stand for a type that is no array.
            type.length = ExpectPositive("a length");
            Expect("]");
        }
        return type;
    }

    // Parses the statements up to the closing brace. Returns whether there was no fault in them.
    template <class Work>
    bool ParseBlock(Work parseStatement) {
        // The caller has consumed the opening brace already.
        bool sound = true;
        while (!Accept("}")) {
            // This is thrown outside of Collect and so gives up the whole block. Going on would
            // never end, since there is nothing left to skip.
            if (token_.kind == Token::End) Fail("'}'");
            if (faults_.Collect(parseStatement)) continue;
            sound = false;
            SkipStatement();
        }
        return sound;
    }

    // Skips to the next statement, or to the brace that closes the block.
    void SkipStatement() {
        for (int depth = 0; token_.kind != Token::End;) {
            // A brace at depth 0 closes the block around the statement, so it is left for the
            // caller.
            if (depth == 0 && Is("}")) return;
            const bool closes = Is("}");
            const bool ends = closes || Is(";");
            // Semicolons in nested braces don't end the statement. In "{ u32 a; } u32 b;" the
            // depth rises to 1, the first semicolon is passed over, and the closing brace brings
            // the depth back to 0 and ends the skipping.
            depth += Is("{") - closes;
            Advance();
            if (depth == 0 && ends) return;
        }
    }

    Token Advance() { return std::exchange(token_, lexer_.Next()); }
    [[noreturn]] void Fail(const std::string& wanted) {
        // The lexer delivers a broken text as a token of its own kind. No rule accepts these
        // kinds, so the precise message can be given here, whatever was wanted.
        if (token_.kind == Token::OpenText) throw Error(token_.at, "this text has no end");
        if (token_.kind == Token::BadText) {
            throw Error(token_.at, R"(this text has a backslash that isn't one of \\ \" \n \r \t)");
        }
        throw Error(token_.at,
                    "expected " + wanted +
                        (token_.kind == Token::End ? " before the end of the file" : ", not '" + token_.text + "'"));
    }
    // Whether this word or sign is next.
    bool Is(std::string_view text) const {
        // The kind is compared too, so that a quoted "}" isn't taken for a brace.
        return (token_.kind == Token::Word || token_.kind == Token::Sign) && token_.text == text;
    }
    bool Accept(std::string_view text) {
        if (!Is(text)) return false;
        Advance();
        return true;
    }
    // Sets the flags of the words that follow, in whatever order.
    void AcceptFlags(std::initializer_list<std::pair<const char*, bool*>> flags) {
        for (const auto& [word, flag] : flags) {
            if (!Accept(word)) continue;
            *flag = true;
            // Starts over with the whole list after each hit, which makes the order free. A
            // repeated word does no harm.
            return AcceptFlags(flags);
        }
    }
    void Expect(std::string_view text) {
        if (!Accept(text)) Fail("'" + std::string(text) + "'");
    }
    std::string ExpectKind(Token::Kind kind, const std::string& wanted) {
        if (token_.kind != kind) Fail(wanted);
        return Advance().text;
    }
    // Keywords aren't reserved: any word passes for a name where one is expected.
    std::string ExpectName(const std::string& wanted) { return ExpectKind(Token::Word, wanted); }
    // A number above 0.
    std::uint32_t ExpectPositive(const std::string& wanted) {
        char* end = nullptr;
        // Base 0 takes 0x10 as 16 and 010 as 8. The function would wrap a negative number around
        // to a large one, hence the look at the sign. On overflow it returns its largest value,
        // which the check for 32 bits catches.
        const unsigned long long value = std::strtoull(token_.text.c_str(), &end, 0);
        const bool isWhole = token_.kind == Token::Number && token_.text[0] != '-' && *end == 0;
        if (!isWhole || value == 0) Fail(wanted);
        if (value > UINT32_MAX) throw Error(token_.at, "'" + token_.text + "' has more than 32 bits");
        Advance();
        return static_cast<std::uint32_t>(value);
    }
    // Returns 0 after a fault, instead of giving up a definition that others need.
    std::uint32_t ExpectId(const std::string& wanted) {
        const bool isBare = IsBareId(token_.text);
        std::uint32_t id = 0;
        const bool found = faults_.Collect([&] {
            // Without this, an id such as 12345678 would pass as a decimal number and silently
            // become a different id.
            if (isBare) Fail(wanted + " with 0x before it");
            id = ExpectPositive(wanted);
        });
        // Steps over a token that was meant as the id. Anything else, such as an opening brace,
        // belongs to what follows and must stay.
        if (!found && (isBare || token_.kind == Token::Number)) Advance();
        return id;
    }

    Lexer lexer_;
    Token token_;
    File& file_;
    Faults& faults_;
    std::string space_;
    // The last tables without braces: they get the definitions that follow.
    Table* registry_ = nullptr;
    // Both are null until such a table appears, and definitions before it get no row. Records go
    // to registry_, interfaces to this one.
    Table* factory_ = nullptr;
};

}  // namespace

// The component of the file must be set before the call, since the first namespace is taken from
// it.
void Parse(const std::string& path, const std::string& text, File& file, Faults& faults) {
    Parser(path, text, file, faults).ParseFile();
}

}  // namespace idl
