#include "yva/rtl/text.h"

#include <algorithm>
#include <cwchar>
#include <new>
#include <typeinfo>

#include "yva/rtl/exception.h"

namespace yva {
namespace {

constexpr char32_t surrogates = 0xd800, lowSurrogates = 0xdc00, endOfSurrogates = 0xe000, beyondUnits = 0x10000;
constexpr char32_t lastCharacter = 0x10ffff;

// Calls the function with every character of a multibyte text. False if the locale doesn't know one of them.
template <class Function>
bool ForEachCharacter(std::string_view text, Function function) {
    while (!text.empty()) {
        wchar_t character = 0;
        std::mbstate_t state = {};
        std::size_t length = std::mbrtowc(&character, text.data(), text.size(), &state);
        if (length > text.size()) return false;  // or one of the two values that mean an error
        if (static_cast<char32_t>(character) > lastCharacter) return false;  // some locales accept more
        length = std::max<std::size_t>(length, 1);
        function(static_cast<char32_t>(character));
        text.remove_prefix(length);
    }
    return true;
}

// Calls the function with the bytes of every character of a 16-bit text. False if the locale doesn't know one of them.
template <class Function>
bool ForEachMultibyte(std::u16string_view wide, Function function) {
    for (std::size_t i = 0; i < wide.size(); ++i) {
        char32_t character = wide[i];
        const char32_t next = i + 1 < wide.size() ? char32_t{wide[i + 1]} : 0;
        if (character >= surrogates && character < lowSurrogates && next >= lowSurrogates && next < endOfSurrogates) {
            character = beyondUnits + (character - surrogates) * 0x400 + (next - lowSurrogates);
            ++i;
        }
        char bytes[16] = {};
        std::mbstate_t state = {};
        const std::size_t length = character == 0 ? 1 : std::wcrtomb(bytes, static_cast<wchar_t>(character), &state);
        if (length == static_cast<std::size_t>(-1)) return false;
        function(std::string_view(bytes, length));
    }
    return true;
}

// Converts in two passes. The first measures the length, and finds out whether everything can be converted.
template <class Text, class ForEach, class Measure, class Write>
result_t Convert(Text& destination, ForEach forEach, Measure measure, Write write) {
    std::size_t size = 0;
    if (!forEach([&](auto piece) { size += measure(piece); })) return result::InvalidArgument;
    return ResultOfFilling([&] {
        destination.resize(size);
        auto* place = destination.data();
        forEach([&](auto piece) { place = write(place, piece); });
    });
}

template <class Text, class Source>
Text ConvertOrThrow(result_t (*convert)(Source, Text&), Source source) {
    Text text;
    const result_t code = convert(source, text);
    if (code == result::OutOfMemory) throw std::bad_alloc();
    if (Failed(code)) throw std::bad_cast();
    return text;
}

}  // namespace

result_t MultibyteToWide(std::string_view text, string16_t& wide) {
    return Convert(
        wide, [=](auto function) { return ForEachCharacter(text, function); },
        [](char32_t character) { return character < beyondUnits ? 1 : 2; },
        [](char16_t* place, char32_t character) {
            if (character >= beyondUnits) {
                character -= beyondUnits;
                *place++ = static_cast<char16_t>(surrogates + character / 0x400);
                character = lowSurrogates + character % 0x400;
            }
            *place++ = static_cast<char16_t>(character);
            return place;
        });
}

result_t WideToMultibyte(std::u16string_view wide, string8_t& text) {
    return Convert(
        text, [=](auto function) { return ForEachMultibyte(wide, function); },
        [](std::string_view bytes) { return bytes.size(); },
        [](char* place, std::string_view bytes) { return std::ranges::copy(bytes, place).out; });
}

string16_t Widen(std::string_view text) {
    return ConvertOrThrow(MultibyteToWide, text);
}
string8_t Narrow(std::u16string_view wide) {
    return ConvertOrThrow(WideToMultibyte, wide);
}

result_t CopyWideRange(std::u16string_view wide, string16_t& text) {
    return ResultOfFilling([&] { text.assign(wide); });
}
result_t CopyWideRange(std::u16string_view wide, std::wstring& text) {
    return ResultOfFilling([&] { text.assign(wide.begin(), wide.end()); });
}

std::size_t WriteUnsigned(string16_t& text, const FormatSpec& spec, std::uint32_t value, std::u16string_view prefix) {
    if (prefix.empty() && spec.showBase) prefix = spec.base == 16 ? u"0x" : spec.base == 8 ? u"0" : u"";
    char16_t digits[32];
    char16_t* first = std::end(digits);
    do {
        *--first = u"0123456789abcdefghijklmnopqrstuvwxyz"[value % spec.base];
        value /= spec.base;
    } while (value != 0);

    const std::size_t before = text.size();
    WriteWithFill(
        spec, prefix.size() + (std::end(digits) - first),
        [&](std::size_t count) { text.append_copies(count, spec.fill); }, [&] { text.append(prefix); },
        [&] {
            text.append({first, std::end(digits)});
        });
    return text.size() - before;
}

std::size_t WriteText(string16_t& text, const FormatSpec& spec, const char* added) {
    const std::size_t before = text.size();
    std::size_t length = 0;
    while (added && (spec.precision < 0 || length < static_cast<std::size_t>(spec.precision)) && added[length])
        ++length;
    WriteWithFill(
        spec, length, [&](std::size_t count) { text.append_copies(count, spec.fill); }, [] {},
        [&] {
            // Byte by byte: the text ends at the first byte that isn't a character by itself.
            const auto append = [&](char32_t character) { text.append_copies(1, character); };
            for (std::size_t i = 0; i < length; ++i) {
                if (!ForEachCharacter({added + i, 1}, append)) break;
            }
        });
    return text.size() - before;
}

std::size_t ReadHexPairs(std::string_view& text, std::span<std::uint8_t> bytes) {
    const auto readDigit = [&](std::uint8_t& digit) {
        if (text.empty()) return false;
        const char c = text.front();
        digit = static_cast<std::uint8_t>(c >= '0' && c <= '9'   ? c - '0'
                                          : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                          : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                                                 : 0xff);
        if (digit == 0xff) return false;
        text.remove_prefix(1);
        return true;
    };
    std::size_t count = 0;
    std::uint8_t high = 0, low = 0;
    while (count < bytes.size() && readDigit(high) && readDigit(low)) {
        bytes[count++] = static_cast<std::uint8_t>(high << 4 | low);
    }
    return count;
}

}  // namespace yva
