#include "idl/parser.h"

#include <cctype>
#include <optional>
#include <string_view>
#include <utility>

namespace idl {
namespace {

struct Token {
    enum Kind { End, Word, Number, Text, Sign } kind = End;
    std::string text = {};
    Position at = {};
};

class Lexer {
public:
    Lexer(const std::string& file, std::string_view text) : text_(text), at_{file} {}

    Token Next() {
        SkipBlanks();
        Token token{.at = at_};
        if (rest().empty()) return token;
        const char first = rest().front();
        if (std::isalpha(static_cast<unsigned char>(first)) || first == '_') {
            token.kind = Token::Word;
            token.text = TakeWhile([](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; });
            while (rest().substr(0, 2) == "::") {
                token.text += Take(2);
                token.text += TakeWhile([](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; });
            }
        } else if (std::isdigit(static_cast<unsigned char>(first)) || first == '-') {
            token.kind = Token::Number;
            token.text = Take(1);
            token.text += TakeWhile([](char c) { return std::isalnum(static_cast<unsigned char>(c)) != 0; });
        } else if (first == '"') {
            token.kind = Token::Text;
            Take(1);
            token.text = TakeWhile([](char c) { return c != '"' && c != '\n'; });
            if (rest().substr(0, 1) != "\"") throw Error(token.at, "this text has no end");
            Take(1);
        } else {
            token.kind = Token::Sign;
            token.text = Take(1);
        }
        return token;
    }

private:
    std::string_view rest() const { return text_.substr(offset_); }

    std::string Take(std::size_t count) {
        const std::string taken(rest().substr(0, count));
        offset_ += taken.size();
        for (char c : taken) {
            if (c == '\n') {
                ++at_.line;
                at_.column = 1;
            } else {
                ++at_.column;
            }
        }
        return taken;
    }
    template <class Predicate>
    std::string TakeWhile(Predicate predicate) {
        std::size_t count = 0;
        while (count < rest().size() && predicate(rest()[count])) ++count;
        return Take(count);
    }
    void SkipBlanks() {
        for (;;) {
            TakeWhile([](char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; });
            if (rest().substr(0, 2) != "//") return;
            TakeWhile([](char c) { return c != '\n'; });
        }
    }

    std::string_view text_;
    std::size_t offset_ = 0;
    Position at_;
};

class Parser {
public:
    Parser(const std::string& file, const std::string& text) : lexer_(file, text) { Advance(); }

    File ParseFile() {
        ExpectWord("component");
        file_.path = file_.cppSpace = ExpectName("the component's name");
        Expect(";");
        while (token_.kind != Token::End) ParseStatement();
        return std::move(file_);
    }

private:
    void ParseStatement() {
        const Position at = token_.at;
        if (AcceptWord("namespace")) {
            file_.cppSpace = ExpectName("a namespace");
            Expect(";");
        } else if (AcceptWord("import")) {
            file_.imports.push_back({.at = token_.at, .name = ExpectName("a component")});
            Expect(";");
        } else if (AcceptWord("include")) {
            file_.includes.push_back(ExpectKind(Token::Text, "the path of a header"));
            Expect(";");
        } else if (AcceptWord("enum")) {
            file_.enums.push_back({.at = token_.at, .name = ExpectName("the name of an enumeration")});
            Expect(";");
        } else if (AcceptWord("type")) {
            file_.handmadeTypes.push_back({.at = token_.at, .name = ExpectName("the name of a type")});
            Expect(";");
        } else if (AcceptWord("registry")) {
            StartTable(file_.registries, registry_);
        } else if (AcceptWord("proxies")) {
            StartTable(file_.factories, factory_);
        } else if (AcceptWord("row")) {
            ParseRow(at);
        } else {
            ParseDefinition();
        }
    }

    // A table takes up every record or interface behind it, until the next one of its kind.
    void StartTable(std::vector<Table>& tables, std::optional<std::size_t>& current) {
        current = tables.size();
        const Position at = token_.at;
        tables.push_back({at, ExpectPositive("a class id"), {}});
        Expect(";");
    }

    void ParseRow(const Position& at) {
        const bool isInterface = AcceptWord("interface");
        const Type type = ParseType();
        Expect(";");
        auto& tables = isInterface ? file_.factories : file_.registries;
        const auto& current = isInterface ? factory_ : registry_;
        if (!current) throw Error(at, "there is no table for this row");
        tables[*current].rows.push_back(type);
    }

    void ParseDefinition() {
        bool unlisted = false;
        Record record;
        for (;;) {
            if (AcceptWord("unlisted")) {
                unlisted = true;
            } else if (AcceptWord("undescribed")) {
                unlisted = record.undescribed = true;
            } else if (AcceptWord("immovable")) {
                record.immovable = true;
            } else if (AcceptWord("handmade")) {
                record.handmade = true;
            } else if (AcceptWord("record")) {
                return ParseRecord(std::move(record), unlisted);
            } else if (!record.undescribed && !record.immovable && !record.handmade && AcceptWord("interface")) {
                return ParseInterface(unlisted);
            } else {
                Fail("a definition");
            }
        }
    }

    void ParseRecord(Record record, bool unlisted) {
        record.at = token_.at;
        record.name = ExpectName("the name of a record");
        record.id = ExpectPositive("the type id");
        if (AcceptWord("size")) record.size = ExpectPositive("a size in bytes");
        if (token_.kind == Token::Text) record.shownName = Advance().text;
        if (Accept(":")) record.base = ParseType();
        Expect("{");
        while (!Accept("}")) {
            Field field;
            field.type = ParseType();
            field.name = ExpectName("the name of a field, or _");
            if (field.name == "_") field.name.clear();
            if (Accept("=")) field.value = ParseValue(field.type);
            Expect(";");
            record.fields.push_back(std::move(field));
        }
        if (!unlisted && registry_) file_.registries[*registry_].rows.push_back({.at = record.at, .name = record.name});
        file_.records.push_back(std::move(record));
    }

    // A default: a number, a word, a text, or { member = value, ... } for a record.
    std::string ParseValue(const Type& type) {
        if (Accept("{")) {
            std::string value = "{";
            do {
                value += (value.size() > 1 ? ", ." : ".") + ExpectName("a member") + " = ";
                Expect("=");
                value += ParseValue({});
            } while (Accept(","));
            Expect("}");
            return value + "}";
        }
        if (token_.kind == Token::Text) return (type.name == "string16" ? "u\"" : "\"") + Advance().text + "\"";
        if (token_.kind != Token::Number && token_.kind != Token::Word) Fail("a value");
        return Advance().text;
    }

    void ParseInterface(bool unlisted) {
        Interface interface { .at = token_.at };
        interface.name = ExpectName("the name of an interface");
        interface.id = ExpectPositive("the interface id");
        // What holds for every method stands before the methods.
        const bool subscription = AcceptWord("subscription");
        const bool impersonated = !subscription && AcceptWord("impersonated");
        if (Accept(":")) interface.base = ParseType();
        interface.declaredOnly = Accept(";");
        if (!interface.declaredOnly) {
            Expect("{");
            while (!Accept("}")) {
                Method method = ParseMethod();
                if (impersonated) method.controller = "Impersonate";
                if (subscription) {
                    if (!method.controller.empty()) throw Error(method.at, "a subscription cannot be impersonated");
                    method.controller = interface.methods.empty() ? "Subscribe" : "Unsubscribe";
                }
                interface.methods.push_back(std::move(method));
            }
            if (!unlisted && factory_) {
                file_.factories[*factory_].rows.push_back({.at = interface.at, .name = interface.name});
            }
        }
        file_.interfaces.push_back(std::move(interface));
    }

    Method ParseMethod() {
        Method method;
        if (AcceptWord("impersonated")) method.controller = "Impersonate";
        method.at = token_.at;
        method.name = ExpectName("the name of a method, or _");
        Expect("(");
        while (!Accept(")")) {
            if (!method.arguments.empty()) Expect(",");
            Argument argument;
            argument.direction = AcceptWord("in")      ? "In"
                                 : AcceptWord("out")   ? "Out"
                                 : AcceptWord("inout") ? "InOut"
                                                       : Fail("in, out or inout");
            argument.type = ParseType();
            if (Accept("*")) argument.type.suffix = '*';
            if (Accept("&")) argument.type.suffix = '&';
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

    Token Advance() { return std::exchange(token_, lexer_.Next()); }
    [[noreturn]] std::string Fail(const std::string& wanted) {
        throw Error(token_.at,
                    "expected " + wanted +
                        (token_.kind == Token::End ? " before the end of the file" : ", not '" + token_.text + "'"));
    }
    bool Accept(std::string_view sign) {
        if (token_.kind != Token::Sign || token_.text != sign) return false;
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
    // A number that is more than 0 and has 32 bits at most.
    std::string ExpectPositive(const std::string& wanted) {
        char* end = nullptr;
        const unsigned long long value = std::strtoull(token_.text.c_str(), &end, 0);
        const bool isWhole = token_.kind == Token::Number && token_.text[0] != '-' && *end == 0;
        if (!isWhole || value == 0 || value > UINT32_MAX) Fail(wanted);
        return Advance().text;
    }
    std::string ExpectName(const std::string& wanted) { return ExpectKind(Token::Word, wanted); }

    Lexer lexer_;
    Token token_;
    File file_;
    std::optional<std::size_t> registry_;
    std::optional<std::size_t> factory_;
};

}  // namespace

File Parse(const std::string& file, const std::string& text) {
    return Parser(file, text).ParseFile();
}

}  // namespace idl
