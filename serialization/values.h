#pragma once

#include <cstdint>

namespace yva {

// Date and time in 100-nanosecond units.
struct datetime_t {
    std::uint64_t ticks = 0;
    friend bool operator==(const datetime_t&, const datetime_t&) = default;
};

}  // namespace yva
