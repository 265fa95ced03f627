#pragma once

#include "serialization/variant_value.h"

namespace browser_protection {

// The value of a condition: the number 0 until it is set, and empty once it was moved away.
struct PropertyValue : yva::VariantValue {
    PropertyValue() : VariantValue(Value32, std::uint32_t{0}) {}
    PropertyValue(const PropertyValue&) = default;
    PropertyValue(PropertyValue&& other) noexcept : VariantValue(std::move(other)) { other.Clear(); }
    PropertyValue& operator=(const PropertyValue&) = default;
    PropertyValue& operator=(PropertyValue&& other) noexcept {
        VariantValue::operator=(std::move(other));
        if (this != &other) other.Clear();
        return *this;
    }

private:
    void Clear() { VariantValue::operator=(VariantValue()); }
};

}  // namespace browser_protection
