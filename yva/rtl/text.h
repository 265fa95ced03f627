#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "yva/rtl/result.h"
#include "yva/rtl/string.h"

// Text between the widths, and numbers in 16-bit text. Conversions follow the locale of the process.
namespace yva {

// Both replace the text of the destination, and leave it as it was when they fail: with InvalidArgument for what the
// locale cannot express, with OutOfMemory without room.
result_t MultibyteToWide(std::string_view text, string16_t& wide);
result_t WideToMultibyte(std::u16string_view wide, string8_t& text);

// The same as a value. Throws std::bad_alloc or std::bad_cast.
string16_t Widen(std::string_view text);
string8_t Narrow(std::u16string_view wide);

// Copies 16-bit text as it is, unit by unit: a wide string of the standard library gets no characters beyond 16 bits,
// but their two halves. OutOfMemory without room.
result_t CopyWideRange(std::u16string_view wide, string16_t& text);
result_t CopyWideRange(std::u16string_view wide, std::wstring& text);

// The settings of one formatted write.
struct FormatSpec {
    std::int32_t width = 0;       // the least number of units; shorter output is filled
    std::uint32_t base = 10;      // of a number
    std::int32_t precision = -1;  // how much of a text is written; negative: all of it
    std::int32_t alignment = 1;   // fill before (positive), between prefix and digits (0) or behind (negative)
    std::uint32_t fill = ' ';
    bool showBase = false;
};

// Fills an item up to its width where the alignment wants it. The functions write the fill and the item's two parts,
// which have that length together.
template <class Fill, class Prefix, class Rest>
void WriteWithFill(const FormatSpec& spec, std::size_t length, Fill fill, Prefix prefix, Rest rest) {
    const std::size_t missing = std::max<std::int64_t>(spec.width - static_cast<std::int64_t>(length), 0);
    if (spec.alignment > 0) fill(missing);
    prefix();
    if (spec.alignment == 0) fill(missing);
    rest();
    if (spec.alignment < 0) fill(missing);
}

// Shows a result code in parts, one after the other: eight digits, followed by its text if there is one.
template <class Write>
void WriteResultCode(result_t code, std::string_view text, Write write) {
    char digits[] = "0x00000000";
    for (int i = 0; i < 8; ++i) digits[9 - i] = "0123456789abcdef"[static_cast<std::uint32_t>(code) >> 4 * i & 0xf];
    write(digits);
    if (text.empty()) return;
    write(" (");
    write(text);
    write(")");
}

// Both append to a text, and give the number of units that they appended.
std::size_t WriteUnsigned(string16_t& text, const FormatSpec& spec, std::uint32_t value,
                          std::u16string_view prefix = {});
std::size_t WriteText(string16_t& text, const FormatSpec& spec, const char* added);

// Reads pairs of hexadecimal digits for as long as there are pairs and room. The text is advanced behind what was read;
// gives the number of bytes.
std::size_t ReadHexPairs(std::string_view& text, std::span<std::uint8_t> bytes);

}  // namespace yva
