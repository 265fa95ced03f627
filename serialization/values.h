#pragma once

#include <cstdint>

// The simple values that members can have besides numbers.
namespace yva {

// Date and time in 100-nanosecond units since the beginning of 1601, in UTC.
struct datetime_t {
    std::uint64_t ticks = 0;
    friend bool operator==(const datetime_t&, const datetime_t&) = default;
};

// Four bytes whose meaning nobody here knows.
struct plain4_t {
    std::uint32_t bits = 0;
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

// Defaults that are found out when a record is made. The time limit is in milliseconds.
datetime_t CurrentTime();
std::uint32_t DefaultConnectionTimeLimit();

}  // namespace yva
