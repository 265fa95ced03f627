#pragma once

#include <string>
#include <string_view>

#include "idl/model.h"

namespace idl {

struct Token {
    enum Kind { End, Word, Number, Text, OpenText, BadText, Sign } kind = End;
    std::string text = {};
    Position at = {};
};

class Lexer {
public:
    Lexer(const std::string& path, std::string_view text) : text_(text), at_{path} {}

    // The next word, number, text or sign. A word includes its namespaces, as in a::b.
    Token Next();

private:
    std::string_view rest() const { return text_.substr(offset_); }
    std::string Take(std::size_t count);
    template <class Predicate>
    std::string TakeWhile(Predicate predicate);

    std::string_view text_;
    std::size_t offset_ = 0;
    Position at_;
};

}  // namespace idl
