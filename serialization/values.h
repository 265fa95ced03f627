#pragma once

#include <cstdint>

namespace yva {

// Date and time in 100-nanosecond units.
struct datetime_t {
    std::uint64_t ticks = 0;
    friend bool operator==(const datetime_t&, const datetime_t&) = default;
};

// Values whose meaning is their component's; they own nothing.
struct plain4_t {
    std::uint32_t value = 0;
};
struct plain16_t {
    std::uint64_t words[2] = {};
};

}  // namespace yva
