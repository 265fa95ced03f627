#include "yva/rtl/trace.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace yva {

bool TraceRecord::Open(ITracer* to, std::uint32_t level) {
    buffer = nullptr;
    if (!to || to->Open(level, this, firstSize) != result::Ok || !buffer) return false;
    tracer = to;
    return true;
}

char* TraceStream::Reserve(std::size_t count) {
    const std::size_t needed = size_ + count;
    if (needed < size_) return nullptr;
    if (needed > capacity_) {
        capacity_ = std::max(needed, 2 * capacity_);
        const result_t code = tracer_->Open(ITracer::GrowRequest, &record_, capacity_);
        if (code != result::Ok || !record_.buffer) size_ = capacity_ = 0;  // what was written so far is lost
        if (size_ + count > capacity_) return nullptr;
    }
    return record_.buffer + std::exchange(size_, size_ + count);
}

void TraceStream::Append(std::string_view text) {
    if (char* place = Reserve(text.size())) text.copy(place, text.size());
}

void TraceStream::AppendFill(std::size_t count) {
    if (count == 0) return;
    const auto unit = static_cast<char16_t>(format_.fill);
    string8_t fill;
    // A character of more than one byte would make the item too wide.
    if (Failed(WideToMultibyte({&unit, 1}, fill)) || fill.size() != 1) return;
    for (; count != 0; --count) Append(fill);
}

TraceStream& TraceStream::Write(std::string_view prefix, std::string_view text) {
    WriteWithFill(
        format_, prefix.size() + text.size(), [&](std::size_t count) { AppendFill(count); }, [&] { Append(prefix); },
        [&] { Append(text); });
    format_.width = 0;
    return *this;
}

TraceStream& TraceStream::WriteInteger(std::string_view sign, std::uint64_t value) {
    const auto base = static_cast<int>(format_.base);
    if (format_.showBase && sign.empty()) sign = base == 16 ? "0x" : base == 8 ? "0" : "";
    char digits[64];
    return Write(sign, {digits, std::to_chars(digits, std::end(digits), value, base).ptr});
}

TraceStream& TraceStream::operator<<(std::string_view text) {
    return Write({}, text);
}

TraceStream& TraceStream::operator<<(std::uint64_t value) {
    return WriteInteger({}, value);
}

TraceStream& TraceStream::operator<<(std::int32_t value) {
    // Only decimal numbers have a sign.
    if (value >= 0 || format_.base != 10) return *this << static_cast<std::uint32_t>(value);
    return WriteInteger("-", -std::int64_t{value});
}

TraceStream& TraceStream::operator<<(double value) {
    constexpr int precision = 6;
    char digits[std::numeric_limits<double>::max_exponent10 + 2 + precision];
    const char* end = std::to_chars(digits, std::end(digits), std::abs(value), format_.notation, precision).ptr;
    return Write(std::signbit(value) ? "-" : "", {digits, end});
}

void TraceStream::Commit() {
    if (char* buffer = std::exchange(record_.buffer, nullptr)) tracer_->Commit(buffer, size_);
}

TraceStream& operator<<(TraceStream& line, ResultNotation notation) {
    const std::string_view text = notation.text ? notation.text(notation.code) : "";
    WriteResultCode(notation.code, text, [&](std::string_view part) { line << part; });
    return line;
}

TraceStream& operator<<(TraceStream& line, const CheckLocation& location) {
    return line << location.file << ":" << location.line << "(" << location.expression << "),(" << location.condition
                << ") failed: ";
}

}  // namespace yva
