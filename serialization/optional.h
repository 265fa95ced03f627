#pragma once

#include <array>
#include <optional>
#include <utility>

namespace yva {

// A value that may be missing. The byte right after the value
// says whether it is there: hosts look for it at this place.
template <class T>
class optional_t : public std::optional<T> {
public:
    using std::optional<T>::optional;
    optional_t() = default;
    optional_t(const optional_t&) = default;
    optional_t(optional_t&&) = default;
    optional_t& operator=(const optional_t&) = default;
    // The source has no value afterwards.
    optional_t& operator=(optional_t&& other) noexcept {
        if (this == &other) return *this;
        std::optional<T>::operator=(std::move(other));
        other.reset();
        return *this;
    }
};
static_assert([] {
    const std::optional<std::array<char, 3>> value(std::array<char, 3>{});
    return sizeof(value) == 4 && static_cast<const void*>(&*value) == &value;
}());

// A value that is always there. The byte after it says whether it counts.
template <class T>
struct kept_optional_t {
    T value;
    bool present = true;
};

}  // namespace yva
