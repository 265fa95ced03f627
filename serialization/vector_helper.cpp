/*
 * Lets a caller count, reach and resize elements of which it knows only the size. Vectors and
 * ranges are read as a pair of addresses, fixed arrays as the elements themselves. Resizing a
 * vector is the hard part: it holds bytes, so growing, constructing and destroying the real
 * elements is done here by function pointers.
 */
#include "serialization/vector_helper.h"

#include <algorithm>
#include <cstring>

#include "yva/rtl/exception.h"

namespace yva {
namespace {

using Sequence = range_t<std::byte>;
using Operation = SerObjDescriptorImpl::Operation;

}  // namespace

// With elements of 24 bytes, addresses that are 72 bytes apart give 3. Two null addresses give 0.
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
    // Not found covers both cases: elements that have no slot, and a slot that is null because the
    // type is described elsewhere.
    return *descriptor ? result::Ok : result::NotFound;
}

result_t SequenceHelper::GetElementSize(std::uint32_t* size) const {
    if (!size) return result::InvalidArgument;
    *size = elementSize_;
    return result::Ok;
}

result_t SerVectorHelperImpl::Resize(void* container, std::uint32_t count) const {
    if (!container) return result::InvalidArgument;
    return ResultOf([&] {
        auto& bytes = *static_cast<vector_t<Byte>*>(container);
        // Both sizes are in bytes. The count is widened first, since 268435456 elements of 24
        // bytes need 6442450944 bytes, more than 32 bits can hold.
        const std::size_t old = bytes.size(), size = std::size_t{count} * elementSize_;
        // Growing has to come before the resize below, which would otherwise get a new block
        // itself and carry the elements over as mere bytes.
        if (size > bytes.capacity()) Grow(bytes, size);
        // The vector sees only bytes, so the elements that are cut off must be destroyed while
        // they still belong to it.
        if (size < old) Destroy(bytes.begin() + size, bytes.end());
        bytes.resize(size);
        if (size <= old) return;
        Byte* element = bytes.begin() + old;
        // This clears the gaps between members, too: a host may send plain elements as bytes.
        std::memset(static_cast<void*>(element), 0, size - old);
        if (!operate_) return;
        try {
            for (; element != bytes.end(); element += elementSize_) operate_(Operation::Default, element, nullptr);
        } catch (...) {
            // The element that threw was never finished, so only the new ones before it are
            // destroyed. The vector is back at its old size, though it may keep the larger block.
            Destroy(bytes.begin() + old, element);
            bytes.resize(old);
            throw;
        }
    });
}

// Grows by the same rule as vector_t itself.
void SerVectorHelperImpl::Grow(vector_t<Byte>& bytes, std::size_t size) const {
    // With 4 elements of 24 bytes and room for no more, asking for a fifth gives max(120, 192, 96)
    // = 192 bytes, room for 8.
    const std::size_t capacity = std::max({size, 2 * bytes.size(), std::size_t{4} * elementSize_});
    if (!moveOrCopy_) return bytes.reserve(capacity);
    auto grown = vector_t<Byte>::WithRoom(capacity, bytes.allocator());
    grown.resize(bytes.size());
    std::size_t made = 0;
    try {
        for (; made < bytes.size(); made += elementSize_) moveOrCopy_(&bytes[made], &grown[made]);
    } catch (...) {
        // The old block is still in place here; only what was made in the new one has to go.
        Destroy(grown.begin(), grown.begin() + made);
        throw;
    }
    // Elements that were moved from still need their destructors. After the swap the old block
    // leaves with the local vector as plain bytes.
    Destroy(bytes.begin(), bytes.end());
    bytes.swap(grown);
}

void SerVectorHelperImpl::Destroy(Byte* first, Byte* last) const {
    if (!operate_) return;
    for (; first != last; first += elementSize_) operate_(Operation::Destroy, first, nullptr);
}

result_t RangeHelper::Resize(void* container, std::uint32_t count) const {
    if (!container) return result::InvalidArgument;
    // Shortening only moves the end; the elements behind it are neither destroyed nor freed.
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

// The container is the first element itself, not an address of it, so the inherited version
// wouldn't work.
result_t FixedArrayHelper::GetElement(void* container, std::uint32_t index, void** element) const {
    if (!container || !element || index >= length_) return result::InvalidArgument;
    *element = static_cast<std::byte*>(container) + std::size_t{index} * elementSize_;
    return result::Ok;
}

}  // namespace yva
