#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

namespace test {

// The bytes that say what happens. After the last one there are only zeros.
class Input {
public:
    Input(const std::uint8_t* data, std::size_t size) : at_(data), end_(data + size) {}

    bool empty() const { return at_ == end_; }
    std::uint8_t Byte() { return empty() ? 0 : *at_++; }
    std::uint16_t Word() {
        const std::uint8_t low = Byte();
        return static_cast<std::uint16_t>(low | Byte() << 8);
    }
    std::string Text(std::size_t size) {
        const auto* begin = at_;
        at_ += std::min<std::size_t>(size, end_ - at_);
        return {begin, at_};
    }

private:
    const std::uint8_t* at_;
    const std::uint8_t* end_;
};

}  // namespace test
