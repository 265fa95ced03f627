#pragma once

#include <array>

#include "serialization/type_descriptor.h"
#include "serialization/values.h"
#include "yva/rtl/exception.h"
#include "yva/rtl/vector.h"

namespace yva {

// What vectors and ranges have in common: both start with the addresses of their first element and of their end.
class SequenceHelper : public SerVectorHelper {
public:
    constexpr SequenceHelper(std::uint32_t elementSize, const TypeDescriptor* const* slot)
        : elementSize_(elementSize), slot_(slot) {}

    result_t GetSize(const void* container, std::uint32_t* count) const override;
    result_t GetElement(void* container, std::uint32_t index, void** element) const override;
    result_t GetElementDescriptor(const TypeDescriptor** descriptor) const override;
    result_t GetElementSize(std::uint32_t* size) const override;

protected:
    std::size_t Count(const void* container) const;

    std::uint32_t elementSize_;
    const TypeDescriptor* const* slot_;
};

template <class T>
class SerVectorHelperImpl final : public SequenceHelper {
public:
    using SequenceHelper::SequenceHelper;

    result_t Resize(void* container, std::uint32_t count) const override {
        if (!container) return result::InvalidArgument;
        return ResultOf([&] { static_cast<vector_t<T>*>(container)->resize(count); });
    }
};

// A range owns nothing: it can only be shortened.
class RangeHelper final : public SequenceHelper {
public:
    using SequenceHelper::SequenceHelper;

    result_t Resize(void* container, std::uint32_t count) const override;
};

// A fixed array accepts only the length that it has.
class FixedArrayHelper final : public SequenceHelper {
public:
    constexpr FixedArrayHelper(std::uint32_t elementSize, std::uint32_t length)
        : SequenceHelper(elementSize, nullptr), length_(length) {}

    result_t Resize(void* container, std::uint32_t count) const override;
    result_t GetSize(const void* container, std::uint32_t* count) const override;
    result_t GetElement(void* container, std::uint32_t index, void** element) const override;

private:
    std::uint32_t length_;
};

}  // namespace yva
