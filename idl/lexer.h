#pragma once

#include <string>
#include <string_view>

#include "idl/faults.h"

namespace idl {

struct Token {
    enum Kind { End, Word, Number, Text, Sign } kind = End;
    std::string text = {};
    Position at = {};
};

class Lexer {
public:
    Lexer(const std::string& path, std::string_view text, Faults& faults) : text_(text), at_{path}, faults_(faults) {}

    // The next word, number, text or sign. A name with "::" is one word.
    Token Next();

private:
    std::string_view rest() const { return text_.substr(offset_); }
    std::string Take(std::size_t count);
    template <class Predicate>
    std::string TakeWhile(Predicate predicate);

    std::string_view text_;
    std::size_t offset_ = 0;
    Position at_;
    Faults& faults_;
};

}  // namespace idl
