#include "yva/rtl/trace.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "host/services.h"

namespace {

using yva::Trace;
using yva::TraceStream;

TEST(TraceTest, WritesNumbersInEveryBase) {
    host::Tracer tracer;
    Trace(&tracer, 300, [](TraceStream& line) {
        line << -5 << " " << 8u << " " << yva::hex << -5 << " " << yva::showbase << -5 << " " << yva::oct << 8u << " "
             << yva::dec << ~std::uint64_t{0} << " " << static_cast<const char*>(nullptr) << std::string_view();
    });
    Trace(&tracer, 300, [](TraceStream& line) {
        const auto noText = [](yva::result_t) { return std::string_view(); };
        line << yva::ResultNotation{1} << " " << yva::ResultNotation{yva::result::CallFailed} << " "
             << yva::ResultNotation{1, nullptr} << " " << yva::ResultNotation{1, noText} << " "
             << yva::CheckLocation{"file", 7, nullptr, "condition"};
    });
    EXPECT_EQ(tracer.TakeLines(), (std::vector<std::string>{"-5 8 fffffffb 0xfffffffb 010 18446744073709551615 (null)",
                                                            "0x00000001 (False) 0x80020224 (Unknown result code) "
                                                            "0x00000001 0x00000001 "
                                                            "file:7((null)),(condition) failed: "}));
}

TEST(TraceTest, FillsItemsAndWritesFloatingPointNumbers) {
    using namespace yva;
    struct Case {
        std::function<void(TraceStream&)> write;
        std::string text;
    };
    const Case cases[] = {
        {[](auto& line) { line << setw(5) << -42 << 7; }, "  -427"},
        {[](auto& line) { line << left << setw(5) << -42 << 7; }, "-42  7"},
        {[](auto& line) { line << internal << setfill('0') << setw(5) << -42 << right << setw(4) << -7; }, "-004200-7"},
        {[](auto& line) { line << internal << showbase << hex << setw(8) << setfill('0') << 31; }, "0x00001f"},
        {[](auto& line) { line << setw(4) << "ab" << internal << setw(4) << "cd" << setw(1) << "ef"; }, "  ab  cdef"},
        {[](auto& line) { line << setfill(u'\u20ac') << setw(5) << 1 << setw(-5) << 2; }, "12"},
        {[](auto& line) { line << 0.1 << " " << 1e-9 << " " << 2.0 << " " << -0.0; }, "0.1 1e-09 2 -0"},
        {[](auto& line) { line << fixed << 0.1 << " " << scientific << -1234.5; }, "0.100000 -1.234500e+03"},
        {[](auto& line) { line << internal << fixed << setw(11) << -1.5; }, "-  1.500000"},
        {[](auto& line) { line << fixed << std::numeric_limits<double>::lowest(); },
         std::to_string(std::numeric_limits<double>::lowest())},
    };
    host::Tracer tracer;
    for (const Case& each : cases) {
        Trace(&tracer, 300, each.write);
        EXPECT_EQ(tracer.TakeLines(), std::vector<std::string>{each.text});
    }
}

// A tracer that remembers how much room was asked for, and gives only as much as the test allows.
struct Narrow final : host::Service<yva::ITracer> {
    yva::result_t Open(std::uint32_t, yva::TraceRecord* record, std::uint64_t size) override {
        asked.push_back(size);
        if (size > sizeof(buffer)) return record->tracer = nullptr, yva::result::OutOfMemory;
        record->buffer = buffer;
        return yva::result::Ok;
    }
    yva::result_t Commit(char* text, std::uint64_t size) override {
        lines.emplace_back(text, size);
        return yva::result::Ok;
    }
    char buffer[1024];
    std::vector<std::uint64_t> asked;
    std::vector<std::string> lines;
};

TEST(TraceTest, DoublesTheRoomForALineAndLeavesOutWhatDoesNotFit) {
    Narrow tracer;
    Trace(&tracer, 300, [](TraceStream& line) { line << std::string(600, 'x') << std::string(1000, 'y') << "end"; });
    EXPECT_EQ(tracer.asked, (std::vector<std::uint64_t>{512, 1024, 2048, 3}));
    EXPECT_EQ(tracer.lines, std::vector<std::string>{"end"});
}

TEST(TraceTest, WritesNothingThatNobodyWants) {
    host::Tracer tracer;
    tracer.SetLevel(300);
    int written = 0;
    Trace(&tracer, 800, [&](TraceStream&) { ++written; });
    Trace(nullptr, 300, [&](TraceStream&) { ++written; });
    EXPECT_EQ(written, 0);
    EXPECT_TRUE(tracer.TakeLines().empty());
}

}  // namespace
