#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "yva/rtl/result.h"
#include "yva/rtl/string.h"

// Conversions between 8-bit and 16-bit text, in the locale of the process, and formatted output into 16-bit text.
namespace yva {

// Both replace the destination. If they fail, it stays as it was: with InvalidArgument if the locale can't express the
// text, with OutOfMemory if there is no memory.
result_t MultibyteToWide(std::string_view text, string16_t& wide);
result_t WideToMultibyte(std::u16string_view wide, string8_t& text);

// The same for those who can take an exception: std::bad_alloc or std::bad_cast.
string16_t Widen(std::string_view text);
string8_t Narrow(std::u16string_view wide);

// For components: copies 16-bit text unit by unit. A character beyond 16 bits stays two units, even in a wide string of
// the standard library. OutOfMemory if there is no memory.
result_t CopyWideRange(std::u16string_view wide, string16_t& text);
result_t CopyWideRange(std::u16string_view wide, std::wstring& text);

// The settings of one formatted write.
struct FormatSpec {
    std::int32_t width = 0;       // the least number of units; shorter output is filled up
    std::uint32_t base = 10;      // of a number
    std::int32_t precision = -1;  // the most units of a text to write; negative: all
    std::int32_t alignment = 1;   // fill before (1), between prefix and digits (0) or after (-1)
    std::uint32_t fill = ' ';
    bool showBase = false;
};

// Writes an item with as much fill as its width needs, where its alignment wants it. The functions write the fill and
// the two parts of the item, which together have the given length.
template <class Fill, class Prefix, class Rest>
void WriteWithFill(const FormatSpec& spec, std::size_t length, Fill fill, Prefix prefix, Rest rest) {
    const std::size_t missing = std::max<std::int64_t>(spec.width - static_cast<std::int64_t>(length), 0);
    if (spec.alignment > 0) fill(missing);
    prefix();
    if (spec.alignment == 0) fill(missing);
    rest();
    if (spec.alignment < 0) fill(missing);
}

// Writes a result code as 0x80000045 (Access denied), part by part. Without a text, only the digits.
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

// Both append to a text, and return the number of units that they appended.
std::size_t WriteUnsigned(string16_t& text, const FormatSpec& spec, std::uint32_t value,
                          std::u16string_view prefix = {});
std::size_t WriteText(string16_t& text, const FormatSpec& spec, const char* added);

// For components: reads pairs of hexadecimal digits, as long as there are pairs and room for their bytes. Removes what
// it has read from the text, and returns the number of bytes.
std::size_t ReadHexPairs(std::string_view& text, std::span<std::uint8_t> bytes);

}  // namespace yva
