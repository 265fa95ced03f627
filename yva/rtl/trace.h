#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <string_view>

#include "yva/rtl/result.h"
#include "yva/rtl/services.h"
#include "yva/rtl/text.h"

namespace yva {

// Writes one line into a buffer that the tracer lends. Writing
// never fails: if there is no room, it leaves something out.
class TraceStream {
public:
    struct Format : FormatSpec {
        std::chars_format notation = std::chars_format::general;  // of floating-point numbers
    };

    explicit TraceStream(TraceRecord& record) : record_(record), tracer_(record.tracer) {}
    TraceStream(const TraceStream&) = delete;
    TraceStream& operator=(const TraceStream&) = delete;

    TraceStream& operator<<(std::string_view text);
    TraceStream& operator<<(const char* text) { return *this << std::string_view(text ? text : "(null)"); }
    TraceStream& operator<<(std::int32_t value);
    TraceStream& operator<<(std::uint32_t value) { return *this << std::uint64_t{value}; }
    TraceStream& operator<<(std::uint64_t value);
    TraceStream& operator<<(double value);
    // A manipulator changes how all following items are written. Only a width counts for just the next item.
    template <std::invocable<Format&> Manipulator>
    TraceStream& operator<<(Manipulator change) {
        change(format_);
        return *this;
    }
    // Hands the line to the tracer.
    void Commit();

private:
    char* Reserve(std::size_t count);
    void Append(std::string_view text);
    void AppendFill(std::size_t count);
    TraceStream& Write(std::string_view prefix, std::string_view text);
    TraceStream& WriteInteger(std::string_view sign, std::uint64_t value);

    TraceRecord& record_;
    ITracer* const tracer_;  // a tracer that fails may leave anything in the record
    std::size_t capacity_ = TraceRecord::firstSize;
    std::size_t size_ = 0;
    Format format_;
};

// They work like those of the standard library.
inline constexpr auto dec = [](TraceStream::Format& format) { format.base = 10; };
inline constexpr auto oct = [](TraceStream::Format& format) { format.base = 8; };
inline constexpr auto hex = [](TraceStream::Format& format) { format.base = 16; };
inline constexpr auto showbase = [](TraceStream::Format& format) { format.showBase = true; };
inline constexpr auto left = [](TraceStream::Format& format) { format.alignment = -1; };
inline constexpr auto internal = [](TraceStream::Format& format) { format.alignment = 0; };
inline constexpr auto right = [](TraceStream::Format& format) { format.alignment = 1; };
inline constexpr auto fixed = [](TraceStream::Format& format) { format.notation = std::chars_format::fixed; };
inline constexpr auto scientific = [](TraceStream::Format& format) { format.notation = std::chars_format::scientific; };
constexpr auto setw(std::int32_t width) {
    return [=](TraceStream::Format& format) { format.width = width; };
}
constexpr auto setfill(char16_t fill) {
    return [=](TraceStream::Format& format) { format.fill = fill; };
}

// Shows a result code with its text. Without the function for texts, shows only the digits.
struct ResultNotation {
    result_t code;
    std::string_view (*text)(result_t code) = ResultCodeText;
};
TraceStream& operator<<(TraceStream& line, ResultNotation result);

// Where a check failed, and what it was.
struct CheckLocation {
    const char* file;
    std::int32_t line;
    const char* expression;
    const char* condition;
};
TraceStream& operator<<(TraceStream& line, const CheckLocation& location);

// Writes a line. Calls the function only if the tracer wants a line of this level. Tracing never makes a call fail.
template <class Function>
[[gnu::cold, gnu::noinline]] void Trace(ITracer* tracer, std::uint32_t level, Function write) noexcept {
    try {
        TraceRecord record;
        if (!record.Open(tracer, level)) return;
        TraceStream line(record);
        try {
            write(line);
        } catch (...) {
            // The line ends here.
        }
        line.Commit();
    } catch (...) {
    }
}

}  // namespace yva
