#include "idl/lexer.h"

#include <cctype>
#include <cstring>

namespace idl {
namespace {

bool IsWordPart(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}
bool IsBlank(char c) {
    return std::isspace(static_cast<unsigned char>(c)) != 0;
}

}  // namespace

std::string Lexer::Take(std::size_t count) {
    const std::string taken(rest().substr(0, count));
    offset_ += taken.size();
    for (const char c : taken) {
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
std::string Lexer::TakeWhile(Predicate predicate) {
    std::size_t count = 0;
    while (count < rest().size() && predicate(rest()[count])) ++count;
    return Take(count);
}

Token Lexer::Next() {
    while (TakeWhile(IsBlank), rest().starts_with("//")) TakeWhile([](char c) { return c != '\n'; });

    Token token{.at = at_};
    if (rest().empty()) return token;
    const char first = rest().front();
    if (std::isdigit(static_cast<unsigned char>(first)) || first == '-') {
        token.kind = Token::Number;
        token.text = Take(1);
        token.text += TakeWhile(IsWordPart);
    } else if (IsWordPart(first)) {
        token.kind = Token::Word;
        token.text = TakeWhile(IsWordPart);
        while (rest().starts_with("::") && rest().size() > 2 && IsWordPart(rest()[2])) {
            token.text += Take(2);
            token.text += TakeWhile(IsWordPart);
        }
    } else if (first == '"') {
        Take(1);
        const Lexer start = *this;
        bool escaped = false, isSound = true;
        token.text = TakeWhile([&](char c) {
            const bool goesOn = c != '\n' && (c != '"' || escaped);
            if (escaped && !std::strchr("\\\"nrt", c)) isSound = false;
            escaped = c == '\\' && !escaped;
            return goesOn;
        });
        token.kind = Take(1) != "\"" ? Token::OpenText : isSound ? Token::Text : Token::BadText;
        if (token.kind == Token::OpenText) *this = start;  // the statement may still end on this line
    } else {
        token.kind = Token::Sign;
        token.text = Take(1);
        token.text += TakeWhile([](char c) { return (c & 0xc0) == 0x80; });  // the rest of a character in UTF-8
    }
    return token;
}

}  // namespace idl
