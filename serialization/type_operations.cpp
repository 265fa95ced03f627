/*
 * Carries out the type-erased operations by passing an operation code to the single function of
 * the type. Create adds a block from the allocator to what Construct does; the others work on
 * memory that the caller already has.
 */
#include "serialization/type_operations.h"

#include <cstring>

namespace yva {

void SerObjDescriptorImpl::Construct(void* memory, const void* source) const {
    // This clears the gaps between members, too: a host may send a plain record as bytes.
    if (!source) std::memset(memory, 0, size_);
    // The cast only fits the shared signature: Operate reads the source of a copy as const.
    function_(source ? Operation::Copy : Operation::Default, memory, const_cast<void*>(source));
}

void* SerObjDescriptorImpl::Create(const void* source, IAllocator* allocator) const {
    void* memory = allocator->Allocate(size_);
    if (!memory) return nullptr;
    try {
        Construct(memory, source);
        return memory;
    } catch (...) {
        // The constructor threw, so there is no value to destroy, only the block to give back.
        allocator->Free(memory);
        throw;
    }
}

void SerObjDescriptorImpl::Destroy(void* object) const {
    function_(Operation::Destroy, object, nullptr);
}

void SerObjDescriptorImpl::Assign(const void* source, void* destination) const {
    if (source != destination) function_(Operation::Assign, destination, const_cast<void*>(source));
}

bool SerObjDescriptorImpl::Move(void* source, void* destination) const {
    // A move onto itself is skipped but still reported as done.
    if (movable_ && source != destination) function_(Operation::Move, destination, source);
    return movable_;
}

}  // namespace yva
