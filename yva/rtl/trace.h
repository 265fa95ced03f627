#pragma once

#include <cstdint>
#include <string_view>

#include "yva/rtl/result.h"
#include "yva/rtl/services.h"

namespace yva {

// Writes one line into the buffer that the tracer lends for it. No write fails: what finds no room is left out.
class TraceStream {
public:
    enum Flags : std::uint32_t { ShowBase = 0x8, Decimal = 0x200, Octal = 0x400, Hexadecimal = 0x800 };
    // Changes how everything behind it is written.
    struct Manipulator {
        std::uint32_t clears, sets;
    };

    explicit TraceStream(TraceRecord& record) : record_(record) {}
    TraceStream(const TraceStream&) = delete;
    TraceStream& operator=(const TraceStream&) = delete;

    TraceStream& operator<<(std::string_view text);
    TraceStream& operator<<(const char* text) { return *this << std::string_view(text ? text : "(null)"); }
    TraceStream& operator<<(std::int32_t value);
    TraceStream& operator<<(std::uint32_t value) { return *this << std::uint64_t{value}; }
    TraceStream& operator<<(std::uint64_t value);
    TraceStream& operator<<(Manipulator change) {
        flags_ = (flags_ & ~change.clears) | change.sets;
        return *this;
    }
    // Hands the line to the tracer.
    void Commit();

private:
    char* Reserve(std::size_t count);

    TraceRecord& record_;
    std::size_t capacity_ = TraceRecord::firstSize;
    std::size_t size_ = 0;
    std::uint32_t flags_ = Decimal;
};

inline constexpr TraceStream::Manipulator hex{TraceStream::Decimal | TraceStream::Octal, TraceStream::Hexadecimal};
inline constexpr TraceStream::Manipulator oct{TraceStream::Decimal | TraceStream::Hexadecimal, TraceStream::Octal};
inline constexpr TraceStream::Manipulator dec{TraceStream::Octal | TraceStream::Hexadecimal, TraceStream::Decimal};
inline constexpr TraceStream::Manipulator showbase{0, TraceStream::ShowBase};

// A result code as traces show it: eight digits, and its text.
struct ResultNotation {
    result_t code;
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

// Writes a line, if the tracer wants one of this level: only then is the function called. Tracing never fails a call.
template <class Function>
[[gnu::cold, gnu::noinline]] void Trace(ITracer* tracer, std::uint32_t level, Function write) noexcept {
    try {
        TraceRecord record;
        if (!record.Open(tracer, level)) return;
        TraceStream line(record);
        try {
            write(line);
        } catch (...) {
            // A line that cannot be completed ends where it is.
        }
        line.Commit();
    } catch (...) {
    }
}

}  // namespace yva
