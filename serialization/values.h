#pragma once

#include <cstdint>

#include "platform/product_info/product_info.h"

// Plain values that members can have, beside numbers.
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

// Defaults that are taken when a record is made.
datetime_t CurrentTime();
using platform::product_info::DefaultConnectionTimeLimit;

}  // namespace yva
