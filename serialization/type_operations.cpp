#include "serialization/type_operations.h"

namespace yva {

void* CreateObject(const SerObjDescriptorHelper& operations, std::size_t size, const void* source,
                   IAllocator* allocator) {
    void* memory = allocator->Allocate(size);
    if (!memory) return nullptr;
    try {
        operations.Construct(memory, source);
        return memory;
    } catch (...) {
        allocator->Free(memory);
        throw;
    }
}

}  // namespace yva
