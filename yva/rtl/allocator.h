#pragma once

#include <new>

#include "platform/platform.h"
#include "yva/rtl/services.h"

namespace yva {

// The allocator in every string and vector: a reference to an IAllocator, or null for the process heap.
class abi_v1_allocator {
public:
    constexpr abi_v1_allocator() = default;
    explicit abi_v1_allocator(IAllocator* allocator) : allocator_(allocator) {}

    // Throws std::bad_alloc if there is no memory.
    void* Allocate(std::size_t size) const {
        void* block = allocator_ ? allocator_->Allocate(size) : platform::HeapAllocate(size);
        if (!block) throw std::bad_alloc();
        return block;
    }
    void Free(void* block) const { allocator_ ? allocator_->Free(block) : platform::HeapFree(block); }

    IAllocator* get() const { return allocator_.get(); }
    friend bool operator==(const abi_v1_allocator&, const abi_v1_allocator&) = default;

private:
    intrusive_ptr<IAllocator> allocator_;
};
static_assert(sizeof(abi_v1_allocator) == 8);

}  // namespace yva
