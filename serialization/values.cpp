/*
 * Finds the defaults that depend on the moment or the product.
 */
#include "serialization/values.h"

#include <chrono>

#include "platform/product_info/product_info.h"

namespace yva {

datetime_t CurrentTime() {
    using namespace std::chrono;
    using Ticks = duration<std::int64_t, std::ratio<1, 10'000'000>>;
    const auto now = floor<Ticks>(system_clock::now());
    // Counts from 1601 instead of 1970: the start of 1970 gives 116444736000000000 ticks.
    return {static_cast<std::uint64_t>((now - sys_days(1601y / January / 1)).count())};
}

std::uint32_t DefaultConnectionTimeLimit() {
    return platform::product_info::DefaultConnectionTimeLimit();
}

}  // namespace yva
