#pragma once

#include <cstdint>

// The simple values that members can have besides numbers.
namespace yva {

// Date and time in UTC, in units of 100 nanoseconds since the beginning of 1601.
struct datetime_t {
    std::uint64_t ticks = 0;
    friend bool operator==(const datetime_t&, const datetime_t&) = default;
};

// Elements in memory that somebody else owns, by the addresses of the first one and of the end.
template <class T>
struct range_t {
    T* begin = nullptr;
    T* end = nullptr;
};

// The same by their address and number.
template <class T>
struct view_t {
    T* data = nullptr;
    std::uint64_t size = 0;
};

// Defaults that are found out when a record is made. The time limit is in milliseconds.
datetime_t CurrentTime();
std::uint32_t DefaultConnectionTimeLimit();

}  // namespace yva
