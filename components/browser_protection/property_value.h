#pragma once

#include "serialization/variant_value.h"

namespace browser_protection {

// The value of a condition: the number 0 until it's set, and empty after it has been moved from.
struct PropertyValue : yva::VariantValue {
    PropertyValue() : VariantValue(Value32, std::uint32_t{0}) {}
    PropertyValue(const PropertyValue&) = default;
    PropertyValue(PropertyValue&& other) noexcept : VariantValue(std::move(other)) {
        other.VariantValue::operator=(VariantValue());
    }
    PropertyValue& operator=(const PropertyValue&) = default;
    PropertyValue& operator=(PropertyValue&&) noexcept = default;
};

}  // namespace browser_protection
