#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace yva {

// How an optional is copied and destroyed. An optional of plain
// data is plain data itself, so methods get it in registers.
template <class T, bool isPlain = std::is_trivially_copyable_v<T>>
class OptionalStorage {
protected:
    OptionalStorage() {}

    union {
        T value_;
    };
    bool present_ = false;
};
template <class T>
class OptionalStorage<T, false> {
protected:
    OptionalStorage() {}
    OptionalStorage(const OptionalStorage& other) : present_(other.present_) {
        if (present_) std::construct_at(&value_, other.value_);
    }
    OptionalStorage(OptionalStorage&& other) noexcept : present_(other.present_) {
        if (present_) std::construct_at(&value_, std::move(other.value_));
    }
    ~OptionalStorage() {
        if (present_) std::destroy_at(&value_);
    }

    union {
        T value_;
    };
    bool present_ = false;
};

// A value that may be missing. The byte right after the value
// says whether it is there: hosts look for it at this place.
template <class T>
class optional_t : OptionalStorage<T> {
    using OptionalStorage<T>::value_;
    using OptionalStorage<T>::present_;

public:
    optional_t() = default;
    optional_t(const T& value) { Emplace(value); }
    optional_t(T&& value) { Emplace(std::move(value)); }
    optional_t(const optional_t&) = default;
    optional_t(optional_t&&) = default;

    optional_t& operator=(const optional_t& other) {
        if (this == &other) return *this;
        if (!other.present_) {
            reset();
        } else if (present_) {
            value_ = other.value_;
        } else {
            Emplace(other.value_);
        }
        return *this;
    }
    // The source has no value afterwards.
    optional_t& operator=(optional_t&& other) noexcept {
        if (this == &other) return *this;
        if (!other.present_) {
            reset();
        } else if (present_) {
            value_ = std::move(other.value_);
        } else {
            Emplace(std::move(other.value_));
        }
        other.reset();
        return *this;
    }

    explicit operator bool() const { return present_; }
    T& operator*() { return value_; }
    const T& operator*() const { return value_; }
    T* operator->() { return &value_; }
    const T* operator->() const { return &value_; }
    void reset() {
        if (std::exchange(present_, false)) std::destroy_at(&value_);
    }

private:
    template <class Source>
    void Emplace(Source&& source) {
        std::construct_at(&value_, std::forward<Source>(source));
        present_ = true;
    }
};

// A value that is always there. The byte after it says whether it counts.
template <class T>
struct kept_optional_t {
    T value;
    bool present = true;
};

}  // namespace yva
