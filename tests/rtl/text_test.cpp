/*
 * Texts are converted between multibyte and 16-bit form, copied, formatted and parsed. The
 * conversions replace their destination and leave it alone on failure, while the writers append
 * and return how much they added. The fixture selects a UTF-8 locale for the duration of each
 * test.
 */
#include "yva/rtl/text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <clocale>
#include <string>

namespace {

using yva::FormatSpec;
using yva::string16_t;
using yva::string8_t;

class TextTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(std::setlocale(LC_CTYPE, "C.UTF-8")); }
    // The locale belongs to the whole process, so it is put back for the tests that follow.
    void TearDown() override { std::setlocale(LC_CTYPE, "C"); }
};

TEST_F(TextTest, ConvertsBetweenTheWidths) {
    struct Case {
        std::string_view narrow;
        std::u16string_view wide;
    };
    using namespace std::literals;
    // The sv suffix keeps the length, so the zero in the middle is converted too. The last
    // character takes four bytes on one side and two units on the other.
    for (const Case& each :
         {Case{"", u""}, Case{"plain", u"plain"}, Case{"a\0b"sv, u"a\0b"sv},
          Case{"gr\xc3\xbc\xc3\x9f", u"gr\u00fc\u00df"},
          Case{"a character beyond \xf0\x9f\x98\x80 16 bits", u"a character beyond \U0001f600 16 bits"}}) {
        string16_t wide = u"replaced";
        EXPECT_EQ(yva::MultibyteToWide(each.narrow, wide), yva::result::Ok);
        EXPECT_EQ(wide, each.wide) << each.narrow;
        string8_t narrow = "replaced";
        EXPECT_EQ(yva::WideToMultibyte(each.wide, narrow), yva::result::Ok);
        EXPECT_EQ(narrow, each.narrow) << each.narrow;
    }
}

TEST_F(TextTest, LeavesTheDestinationAloneIfTheTextCannotBeConverted) {
    // The cut-off texts begin well, yet none of it may reach the destination. The last sequence
    // encodes 0x110000, one past the highest code point.
    for (const char* broken : {"\xff", "cut off \xc3", "cut off \xf0\x9f\x98", "beyond the last \xf4\x90\x80\x80"}) {
        string16_t wide = u"kept";
        EXPECT_EQ(yva::MultibyteToWide(broken, wide), yva::result::InvalidArgument);
        EXPECT_EQ(wide, u"kept");
        EXPECT_THROW(yva::Widen(broken), std::bad_cast);
    }
    // The first half of a surrogate pair without its second half. The length of 2 leaves out the
    // final zero.
    const char16_t alone[] = {'a', 0xd83d, 0};
    string8_t narrow = "kept";
    EXPECT_EQ(yva::WideToMultibyte({alone, 2}, narrow), yva::result::InvalidArgument);
    EXPECT_EQ(narrow, "kept");
}

TEST_F(TextTest, CopiesUnitsAsTheyAre) {
    string16_t text = u"replaced";
    std::wstring standard = L"replaced";
    // The pair for the last character must stay two elements, even in a wstring whose elements
    // could hold it in one.
    for (const std::u16string_view wide : {u"", u"more than was there", u"\U0001f600"}) {
        EXPECT_EQ(yva::CopyWideRange(wide, text), yva::result::Ok);
        EXPECT_EQ(text, wide);
        EXPECT_EQ(yva::CopyWideRange(wide, standard), yva::result::Ok);
        EXPECT_TRUE(std::ranges::equal(standard, wide));
    }
}

TEST_F(TextTest, WritesNumbersAndTextsWithFill) {
    struct Number {
        FormatSpec spec;
        std::uint32_t value;
        std::u16string_view text;
    };
    // The width includes the prefix: "0x" and six digits make 8. Alignment 0 puts the fill between
    // prefix and digits, and -1 puts it behind. A fill of 0x10000 is no 16-bit unit, so the width
    // has no effect.
    for (const Number& each : {
             Number{{.width = 8, .base = 16, .fill = '0'}, 0x1f, u"0000001f"},
             Number{{.width = 8, .base = 16, .alignment = 0, .fill = '0', .showBase = true}, 0x1f, u"0x00001f"},
             Number{{.width = 8, .base = 16, .alignment = -1}, 0x1f, u"1f      "},
             Number{{.width = 3, .fill = 0x10000}, 7, u"7"},
             Number{{.base = 8, .showBase = true}, 0, u"00"},
             Number{{.base = 2}, 0xffffffff, u"11111111111111111111111111111111"},
         }) {
        string16_t text = u"> ";
        EXPECT_EQ(yva::WriteUnsigned(text, each.spec, each.value), each.text.size());
        EXPECT_EQ(text, std::u16string(u"> ").append(each.text)) << each.value;
    }
    string16_t text;
    // The precision cuts the text to "0123" before the width adds two spaces in front. The null
    // text after it counts as empty and gives only the fill.
    EXPECT_EQ(yva::WriteText(text, {.width = 6, .precision = 4}, "0123456789"), 6u);
    EXPECT_EQ(yva::WriteText(text, {.width = 2}, nullptr), 2u);
    EXPECT_EQ(text, u"  0123  ");
}

TEST_F(TextTest, ReadsPairsOfHexadecimalDigits) {
    struct Case {
        std::string_view text, rest;
        std::size_t room, count;
    };
    // Reading stops when the room is used up or a pair is invalid, and what remains is left in the
    // view. A single digit at the end is consumed without being counted, so "123" gives one byte
    // and an empty rest.
    for (const Case& each : {Case{"0aFf", "", 4, 2}, Case{"0aFf", "Ff", 1, 1}, Case{"1g2", "g2", 4, 0},
                             Case{"123", "", 4, 1}, Case{"-1", "-1", 4, 0}}) {
        std::uint8_t bytes[4] = {};
        // A copy, because reading advances the view and the original is needed for the comparison
        // below.
        std::string_view text = each.text;
        EXPECT_EQ(yva::ReadHexPairs(text, std::span(bytes, each.room)), each.count) << each.text;
        EXPECT_EQ(text, each.rest);
        if (each.count > 0) {
            EXPECT_EQ(bytes[0], std::stoi(std::string(each.text.substr(0, 2)), nullptr, 16));
        }
    }
}

}  // namespace
