#pragma once

#include <cstddef>
#include <cstdint>

#include "yva/rtl/result.h"
#include "yva/rtl/services.h"

// The constant data by which the host's serializer knows a record: it walks these tables and never sees the C++ type.
// Layouts and values are shared with every host.
namespace yva {

// What can be done with a value of a type that is known only by its descriptor. The source comes first.
struct SerObjDescriptorHelper {
    // Builds a value in raw memory: a copy of the source, or the default without one.
    virtual void Construct(void* memory, const void* source) const = 0;
    // The same in a block from the allocator; null when there is none.
    virtual void* Create(const void* source, IAllocator* allocator) const = 0;
    virtual void Destroy(void* object) const = 0;
    virtual void Assign(const void* source, void* destination) const = 0;
    // False, and nothing changed, for a type that cannot be moved.
    virtual bool Move(void* source, void* destination) const = 0;

protected:
    ~SerObjDescriptorHelper() = default;
};

struct FieldEntry {
    std::uint32_t kind = 0;  // a kind code, or the type id of a record
    std::uint32_t unused4 = 0;
    const char* name = nullptr;
    std::uint32_t flags = 0;
    std::uint32_t offset = 0;
    std::uint32_t size = 0;
    std::uint32_t unused28 = 0;
    std::uint64_t unused32 = 0;
    std::uint64_t unused40 = 0;
    const void* reference = nullptr;  // a SerVectorHelper, a TypeReference or nothing, as the flags say
    std::uint64_t unused56 = 0;
};
static_assert(sizeof(FieldEntry) == 64 && offsetof(FieldEntry, flags) == 16 && offsetof(FieldEntry, reference) == 48);

inline constexpr FieldEntry endOfFields{.flags = 0xffffffff};
// Of the unnamed first entry of a derived record, which stands for all members of its base.
inline constexpr std::uint32_t baseFlags = 0x20040080;

struct TypeDescriptor {
    std::uint64_t id = 0;
    const char* name = nullptr;
    std::uint64_t size = 0;
    const FieldEntry* fields = nullptr;
    const SerObjDescriptorHelper* operations = nullptr;
};
static_assert(sizeof(TypeDescriptor) == 40);

// Names the type behind a member that needs more than a kind code. It reaches the descriptor through a slot, so that
// one component's table can name another one's type; the slot of a type that is described elsewhere stays null.
struct TypeReference {
    std::uint64_t kind = 2;
    std::uint64_t flags = 0;
    std::uint64_t size = 0;
    const void* inner = nullptr;  // of an optional: the reference of its value; of a range: its vector helper
    const TypeDescriptor* const* slot = nullptr;
    const SerObjDescriptorHelper* operations = nullptr;  // of an optional's value
};
static_assert(sizeof(TypeReference) == 48);

// Reaches the elements of a vector, a fixed array or a range.
struct SerVectorHelper {
    virtual result_t Resize(void* container, std::uint32_t count) const = 0;
    virtual result_t GetSize(const void* container, std::uint32_t* count) const = 0;
    virtual result_t GetElement(void* container, std::uint32_t index, void** element) const = 0;
    virtual result_t GetElementDescriptor(const TypeDescriptor** descriptor) const = 0;
    virtual result_t GetElementSize(std::uint32_t* size) const = 0;

protected:
    ~SerVectorHelper() = default;
};

}  // namespace yva
