/*
 * Result codes are mapped to texts, and system error numbers to result codes. Samples fix single
 * values, and a sweep over whole ranges counts the known texts.
 */
#include "yva/rtl/result.h"

#include <gtest/gtest.h>

namespace {

using yva::result::Code;

TEST(ResultTest, EveryCodeHasItsTextAndNoOtherHasOne) {
    struct Case {
        std::uint32_t code;
        std::string_view text;
    };
    constexpr std::string_view unknown = "Unknown result code";
    for (const Case& each :
         {Case{0, "No error"}, Case{0x80000043, "Not implemented"}, Case{0x80000221, "Operation timeout"},
          Case{0x80010102, "File not found"}, Case{0x80000047, unknown}, Case{0x80010116, unknown},
          Case{0x00010000, unknown}, Case{0x80020224, unknown}}) {
        EXPECT_EQ(yva::ResultCodeText(Code(each.code)), each.text) << std::hex << each.code;
    }
    // The first counter covers low values both with and without the failure bit. A new text in
    // these ranges changes a total, which then has to be adapted here.
    int general = 0, platform = 0;
    for (std::uint32_t low = 0; low < 0x1000; ++low) {
        general += yva::ResultCodeText(Code(0x80000000 | low)) != unknown;
        general += yva::ResultCodeText(Code(low)) != unknown;
        platform += yva::ResultCodeText(Code(0x80010000 | low)) != unknown;
    }
    EXPECT_EQ(general, 49);
    EXPECT_EQ(platform, 16);
}

TEST(ResultTest, ErrorNumbersOfTheSystemBecomeResultCodes) {
    struct Case {
        std::uint32_t error, code;
    };
    // A wrapped error gives the same as the plain one: 5 and 0x80070005 both become 0x80000045. An
    // error without a code of its own gets wrapped, so 1000, which is 0x3e8, becomes 0x800703e8.
    for (const Case& each : {Case{0, 0}, Case{5, 0x80000045}, Case{0x80070005, 0x80000045}, Case{1000, 0x800703e8},
                             Case{0x800703e8, 0x800703e8}, Case{32, 0x80010104}, Case{33, 0x80010104},
                             Case{14001, 0x80010108}, Case{0x80004005, 0x80010100}, Case{0x00040000, 0}}) {
        EXPECT_EQ(yva::Win32ErrorToResultCode(each.error), Code(each.code)) << std::hex << each.error;
    }
}

}  // namespace
