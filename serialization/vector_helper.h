#pragma once

#include "serialization/type_descriptor.h"
#include "serialization/type_operations.h"
#include "serialization/values.h"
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

// Handles the elements of a vector as bytes in its block, whatever they are.
class SerVectorHelperImpl final : public SequenceHelper {
public:
    // Elements without operations are numbers, which start as zero. Those without a way to move are moved as bytes.
    constexpr SerVectorHelperImpl(std::uint32_t elementSize, const TypeDescriptor* const* slot,
                                  SerObjDescriptorImpl::Function operate, void (*moveOrCopy)(void*, void*))
        : SequenceHelper(elementSize, slot), operate_(operate), moveOrCopy_(moveOrCopy) {}

    result_t Resize(void* container, std::uint32_t count) const override;

private:
    // Unlike a plain byte it has no value at first: an element is constructed there.
    struct Byte {
        Byte() {}
        std::byte value;
    };
    void Grow(vector_t<Byte>& bytes, std::size_t size) const;
    void Destroy(Byte* first, Byte* last) const;

    SerObjDescriptorImpl::Function operate_;
    void (*moveOrCopy_)(void* element, void* memory);
};

// How an element gets into another block. One that cannot be moved is copied, which may fail.
template <class T>
void MoveOrCopy(void* element, void* memory) {
    new (memory) T(std::move_if_noexcept(*static_cast<T*>(element)));
}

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
