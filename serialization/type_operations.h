#pragma once

#include <new>
#include <utility>

#include "serialization/type_descriptor.h"

namespace yva {

// The operations of a type are those of the C++ type. One constant object per type; its size is all that Create needs.
template <class T>
struct SerObjDescriptorImpl final : SerObjDescriptorHelper {
    void Construct(void* memory, const void* source) const override {
        if (source) {
            new (memory) T(*static_cast<const T*>(source));
        } else {
            new (memory) T();
        }
    }
    void* Create(const void* source, IAllocator* allocator) const override {
        return CreateObject(*this, sizeof(T), source, allocator);
    }
    void Destroy(void* object) const override { static_cast<T*>(object)->~T(); }
    void Assign(const void* source, void* destination) const override {
        if (source != destination) *static_cast<T*>(destination) = *static_cast<const T*>(source);
    }
    bool Move(void* source, void* destination) const override {
        if constexpr (requires { T::immovable; }) {
            return false;
        } else {
            if (source != destination) *static_cast<T*>(destination) = std::move(*static_cast<T*>(source));
            return true;
        }
    }
};

template <class T>
inline constinit const SerObjDescriptorImpl<T> operationsOf;

// Constructs in a block from the allocator, and gives the block back when that fails.
void* CreateObject(const SerObjDescriptorHelper& operations, std::size_t size, const void* source,
                   IAllocator* allocator);

}  // namespace yva
