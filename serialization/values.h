#pragma once

#include <cstdint>

namespace yva {

// Date and time in 100-nanosecond units.
struct datetime_t {
    std::uint64_t ticks = 0;
    friend bool operator==(const datetime_t&, const datetime_t&) = default;
};

// Two addresses into memory that somebody else owns.
template <class T>
struct range_t {
    T* begin = nullptr;
    T* end = nullptr;
};

// The same by address and length.
template <class T>
struct view_t {
    T* data = nullptr;
    std::uint64_t size = 0;
};

}  // namespace yva
