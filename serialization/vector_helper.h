#pragma once

#include "serialization/type_descriptor.h"
#include "serialization/type_operations.h"
#include "serialization/values.h"
#include "yva/rtl/vector.h"

namespace yva {

// For vectors and ranges. Both start with the addresses of their first element and of their end.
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

// For vectors of any type: it treats the elements as bytes.
class SerVectorHelperImpl final : public SequenceHelper {
public:
    // Elements without `operate` are numbers, which start as zero. Those without `moveOrCopy` are moved as bytes.
    constexpr SerVectorHelperImpl(std::uint32_t elementSize, const TypeDescriptor* const* slot,
                                  SerObjDescriptorImpl::Function operate, void (*moveOrCopy)(void*, void*))
        : SequenceHelper(elementSize, slot), operate_(operate), moveOrCopy_(moveOrCopy) {}

    result_t Resize(void* container, std::uint32_t count) const override;

private:
    // Unlike a plain byte it starts without a value, since an element is constructed there.
    struct Byte {
        Byte() {}
        std::byte value;
    };
    void Grow(vector_t<Byte>& bytes, std::size_t size) const;
    void Destroy(Byte* first, Byte* last) const;

    SerObjDescriptorImpl::Function operate_;
    void (*moveOrCopy_)(void* element, void* memory);
};

// Brings an element into another block. If it can't be moved, it is copied, which may fail.
template <class T>
void MoveOrCopy(void* element, void* memory) {
    new (memory) T(std::move_if_noexcept(*static_cast<T*>(element)));
}

// A range doesn't own its elements, so it can only be shortened.
class RangeHelper final : public SequenceHelper {
public:
    using SequenceHelper::SequenceHelper;

    result_t Resize(void* container, std::uint32_t count) const override;
};

// A fixed array can only be "resized" to the length that it has.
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
