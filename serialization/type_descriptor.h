#pragma once

#include <cstddef>
#include <cstdint>

#include "yva/rtl/result.h"
#include "yva/rtl/services.h"

// Constant tables that describe records to the host's serializer, which
// never sees their C++ types. Hosts share all layouts and values here.
namespace yva {

// The operations on a value whose type is known only by its descriptor. The source comes first.
struct SerObjDescriptorHelper {
    // Builds a value in raw memory: a copy of the source, or a default value if there is no source.
    virtual void Construct(void* memory, const void* source) const = 0;
    // The same in a block from the allocator, or null if there is no memory for it. If the value itself finds none,
    // throws std::bad_alloc.
    virtual void* Create(const void* source, IAllocator* allocator) const = 0;
    // Destroys the value only. The block from Create goes back to the allocator by a call of its own.
    virtual void Destroy(void* object) const = 0;
    virtual void Assign(const void* source, void* destination) const = 0;
    // False, without doing anything, if values of this type can't be moved.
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
    const void* reference = nullptr;  // the flags say whether it is a SerVectorHelper, a TypeReference or null
    std::uint64_t unused56 = 0;
};
static_assert(sizeof(FieldEntry) == 64 && offsetof(FieldEntry, flags) == 16 && offsetof(FieldEntry, reference) == 48);

// The kind of a member: one of these codes, or the type id of a record.
namespace kind {
inline constexpr std::uint32_t Any = 0x01, Char = 0x07, U8 = 0x0f, U16 = 0x11, U32 = 0x12, U64 = 0x13, String8 = 0x21,
                               Nothing = 0x25, Bool = 0x26, DateTime = 0x27, Variant = 0x28, ByteRange = 0x29,
                               String16 = 0x40, TextView = 0x42, F32 = 0x44;
}
constexpr bool IsRecord(std::uint32_t kind) {
    return kind > 0xff;
}

// How a member or an argument is stored. Compare whole values: the same bit means different things in different ones.
namespace flags {
inline constexpr std::uint32_t Nothing = 0xf;           // an argument that doesn't travel in this direction
inline constexpr std::uint32_t ThroughPointer = 0x10;   // an argument by its address: a number, a text or a record
inline constexpr std::uint32_t Optional = 0x25;         // with a type reference
inline constexpr std::uint32_t Signed = 0x1000;         // an integer
inline constexpr std::uint32_t Sequence = 0x2000;       // a vector or a range, with a vector helper
inline constexpr std::uint32_t FixedArray = 0x4000;     // with a vector helper, or null
inline constexpr std::uint32_t ByPointer = 0x8000;      // added to others: an argument by its address
inline constexpr std::uint32_t Record = 0x10000;        // added to Sequence: its elements are records
inline constexpr std::uint32_t RecordHolder = 0x20000;  // the address of a record, its type id and its owner
inline constexpr std::uint32_t Owned = 0x30000;         // an any_struct_t
inline constexpr std::uint32_t Inline = 0x20010000;     // a record, with a type reference
inline constexpr std::uint32_t Base = 0x20040080;       // the unnamed first entry: all members of the base
inline constexpr std::uint32_t End = 0xffffffff;        // after the last entry
// A range of records, with a type reference whose inner part is a vector helper.
inline constexpr std::uint32_t RecordRange = 0x20012000;
// Only in type references: an optional, one that keeps its value, and the value in either of them.
inline constexpr std::uint32_t OptionalReference = 0x22000000, KeptOptional = 0x21010000, OptionalValue = 0x2000000;
}  // namespace flags

inline constexpr FieldEntry endOfFields{.flags = flags::End};

struct TypeDescriptor {
    std::uint64_t id = 0;
    const char* name = nullptr;
    std::uint64_t size = 0;
    const FieldEntry* fields = nullptr;
    const SerObjDescriptorHelper* operations = nullptr;

    // Whether this is the type with that id, or derives from it.
    bool Is(std::uint32_t serid) const;
};
static_assert(sizeof(TypeDescriptor) == 40);

// The address of a type's descriptor, or null if the type is described elsewhere.
template <class T>
inline constinit const TypeDescriptor* const descriptorSlot = [] {
    if constexpr (requires { T::typeDescriptor; }) {
        return &T::typeDescriptor;
    } else {
        return static_cast<const TypeDescriptor*>(nullptr);
    }
}();

// The type of a member for which a kind code isn't enough. It leads to the descriptor through a slot, because the type
// may belong to another component. The slot of a type that is described elsewhere is null.
struct TypeReference {
    std::uint64_t kind = 2;
    std::uint64_t flags = 0;
    std::uint64_t size = 0;
    const void* inner = nullptr;  // of an optional: the reference of its value; of a range: its vector helper
    const TypeDescriptor* const* slot = nullptr;
    const SerObjDescriptorHelper* operations = nullptr;  // of an optional's value
};
static_assert(sizeof(TypeReference) == 48);

inline bool TypeDescriptor::Is(std::uint32_t serid) const {
    if (id == serid) return true;
    const FieldEntry& base = fields[0];
    if (base.flags != flags::Base) return false;
    if (base.kind == serid) return true;  // even if the base is described elsewhere
    const TypeDescriptor* type = *static_cast<const TypeReference*>(base.reference)->slot;
    return type && type->Is(serid);
}

// Gives access to the elements of a vector, a fixed array or a range.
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
