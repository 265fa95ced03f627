#include "serialization/vector_helper.h"

namespace yva {
namespace {

using Sequence = range_t<std::byte>;

}  // namespace

std::size_t SequenceHelper::Count(const void* container) const {
    const auto* sequence = static_cast<const Sequence*>(container);
    return static_cast<std::size_t>(sequence->end - sequence->begin) / elementSize_;
}

result_t SequenceHelper::GetSize(const void* container, std::uint32_t* count) const {
    if (!container || !count) return result::InvalidArgument;
    const std::size_t size = Count(container);
    if (size > UINT32_MAX) return result::InvalidSize;
    *count = static_cast<std::uint32_t>(size);
    return result::Ok;
}

result_t SequenceHelper::GetElement(void* container, std::uint32_t index, void** element) const {
    if (!container || !element || index >= Count(container)) return result::InvalidArgument;
    *element = static_cast<Sequence*>(container)->begin + std::size_t{index} * elementSize_;
    return result::Ok;
}

result_t SequenceHelper::GetElementDescriptor(const TypeDescriptor** descriptor) const {
    if (!descriptor) return result::InvalidArgument;
    *descriptor = slot_ ? *slot_ : nullptr;
    return *descriptor ? result::Ok : result::NotFound;
}

result_t SequenceHelper::GetElementSize(std::uint32_t* size) const {
    if (!size) return result::InvalidArgument;
    *size = elementSize_;
    return result::Ok;
}

result_t RangeHelper::Resize(void* container, std::uint32_t count) const {
    if (!container) return result::InvalidArgument;
    if (count > Count(container)) return result::Unexpected;
    auto* range = static_cast<Sequence*>(container);
    range->end = range->begin + std::size_t{count} * elementSize_;
    return result::Ok;
}

result_t FixedArrayHelper::Resize(void* container, std::uint32_t count) const {
    if (!container) return result::InvalidArgument;
    return count == length_ ? result::Ok : result::Unexpected;
}

result_t FixedArrayHelper::GetSize(const void* container, std::uint32_t* count) const {
    if (!container || !count) return result::InvalidArgument;
    *count = length_;
    return result::Ok;
}

result_t FixedArrayHelper::GetElement(void* container, std::uint32_t index, void** element) const {
    if (!container || !element || index >= length_) return result::InvalidArgument;
    *element = static_cast<std::byte*>(container) + std::size_t{index} * elementSize_;
    return result::Ok;
}

}  // namespace yva
