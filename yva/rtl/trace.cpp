#include "yva/rtl/trace.h"

#include <algorithm>
#include <charconv>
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
        const result_t code = record_.tracer->Open(ITracer::GrowRequest, &record_, capacity_);
        if (code != result::Ok || !record_.buffer) size_ = capacity_ = 0;  // the line so far is lost
        if (size_ + count > capacity_) return nullptr;
    }
    return record_.buffer + std::exchange(size_, size_ + count);
}

TraceStream& TraceStream::operator<<(std::string_view text) {
    if (char* place = Reserve(text.size())) text.copy(place, text.size());
    return *this;
}

TraceStream& TraceStream::operator<<(std::int32_t value) {
    // Only decimal numbers have a sign.
    if (value >= 0 || (flags_ & (Octal | Hexadecimal)) != 0) return *this << static_cast<std::uint32_t>(value);
    return *this << "-" << static_cast<std::uint64_t>(-std::int64_t{value});
}

TraceStream& TraceStream::operator<<(std::uint64_t value) {
    const int base = (flags_ & Hexadecimal) != 0 ? 16 : (flags_ & Octal) != 0 ? 8 : 10;
    if ((flags_ & ShowBase) != 0) *this << (base == 16 ? "0x" : base == 8 ? "0" : "");
    char digits[22];
    return *this << std::string_view(digits, std::to_chars(digits, std::end(digits), value, base).ptr);
}

void TraceStream::Commit() {
    if (char* buffer = std::exchange(record_.buffer, nullptr)) record_.tracer->Commit(buffer, size_);
}

TraceStream& operator<<(TraceStream& line, ResultNotation notation) {
    constexpr char digits[] = "0123456789abcdef";
    char code[] = "0x00000000";
    for (int i = 0; i < 8; ++i) code[9 - i] = digits[static_cast<std::uint32_t>(notation.code) >> 4 * i & 0xf];
    return line << code << " (" << ResultCodeText(notation.code) << ")";
}

TraceStream& operator<<(TraceStream& line, const CheckLocation& location) {
    return line << location.file << ":" << location.line << "(" << location.expression << "),(" << location.condition
                << ") failed: ";
}

}  // namespace yva
