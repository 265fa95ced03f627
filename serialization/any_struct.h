#pragma once

#include <new>
#include <utility>

#include "serialization/type_descriptor.h"
#include "yva/rtl/object.h"

namespace yva {

// Owns a record of any type, together with its descriptor. A copy has a copy of the record, from the same allocator.
class any_struct_t {
public:
    any_struct_t() = default;
    any_struct_t(const any_struct_t& other) : any_struct_t(other, other.descriptor_) {}
    any_struct_t(any_struct_t&& other) noexcept
        : object_(std::exchange(other.object_, nullptr)),
          descriptor_(std::exchange(other.descriptor_, nullptr)),
          allocator_(std::move(other.allocator_)) {}
    ~any_struct_t() { Reset(); }

    // Assigning an empty holder destroys the record, and keeps the descriptor and the allocator.
    any_struct_t& operator=(const any_struct_t& other) {
        if (this == &other) return *this;
        if (other.object_) return *this = any_struct_t(other);
        Reset();
        return *this;
    }
    any_struct_t& operator=(any_struct_t&& other) noexcept {
        any_struct_t taken(std::move(other));
        std::swap(object_, taken.object_);
        std::swap(descriptor_, taken.descriptor_);
        std::swap(allocator_, taken.allocator_);
        return *this;
    }

    // Makes a record of the described type: a copy of the source, or a default one if there is no source.
    static any_struct_t Create(const TypeDescriptor& descriptor, const void* source, IAllocator* allocator) {
        any_struct_t created;
        created.object_ = allocator ? descriptor.operations->Create(source, allocator) : nullptr;
        if (!created.object_) throw std::bad_alloc();
        created.descriptor_ = &descriptor;
        created.allocator_ = intrusive_ptr<IAllocator>(allocator);
        return created;
    }

    void* object() const { return object_; }
    const TypeDescriptor* descriptor() const { return descriptor_; }
    const intrusive_ptr<IAllocator>& allocator() const { return allocator_; }
    std::uint32_t serid() const { return object_ && descriptor_ ? static_cast<std::uint32_t>(descriptor_->id) : 0; }

    // Adds a descriptor that a host has left out.
    void Describe(const TypeDescriptor* descriptor) {
        if (object_ && !descriptor_) descriptor_ = descriptor;
    }
    // Destroys the record. Without an allocator it isn't owned, and only forgotten.
    void Reset() {
        void* object = std::exchange(object_, nullptr);
        if (!object || !allocator_) return;
        if (descriptor_) descriptor_->operations->Destroy(object);
        allocator_->Free(object);
    }

protected:
    any_struct_t(const any_struct_t& other, const TypeDescriptor* descriptor) {
        if (!other.object_) return;
        if (!descriptor) throw std::bad_alloc();
        *this = Create(*descriptor, other.object_, other.allocator_.get());
    }
    bool Owns() const { return object_ && allocator_; }

private:
    void* object_ = nullptr;
    const TypeDescriptor* descriptor_ = nullptr;
    intrusive_ptr<IAllocator> allocator_;
};
static_assert(sizeof(any_struct_t) == 24);

// Looks like an any_struct_t, but doesn't own the record: only the reference to the allocator.
struct borrowed_struct_t {
    borrowed_struct_t() = default;
    explicit borrowed_struct_t(const any_struct_t& owner)
        : object(owner.object()), descriptor(owner.descriptor()), allocator(owner.allocator()) {}
    borrowed_struct_t(const borrowed_struct_t&) = default;
    borrowed_struct_t(borrowed_struct_t&& other) noexcept
        : object(std::exchange(other.object, nullptr)),
          descriptor(std::exchange(other.descriptor, nullptr)),
          allocator(std::move(other.allocator)) {}
    borrowed_struct_t& operator=(borrowed_struct_t other) noexcept {
        std::swap(object, other.object);
        std::swap(descriptor, other.descriptor);
        std::swap(allocator, other.allocator);
        return *this;
    }

    void* object = nullptr;
    const TypeDescriptor* descriptor = nullptr;
    intrusive_ptr<IAllocator> allocator;
};
static_assert(sizeof(borrowed_struct_t) == sizeof(any_struct_t));

// A reference to a record of any type, as an argument. The owner, if there is one, keeps the record alive.
struct any_ref_t {
    void* record = nullptr;
    std::uint64_t typeId = 0;  // its upper half means nothing
    intrusive_ptr<IObject> owner;

    std::uint32_t serid() const { return record ? static_cast<std::uint32_t>(typeId) : 0; }
};
static_assert(sizeof(any_ref_t) == 24 && offsetof(any_ref_t, record) == 0);

// Owns a record of a fixed type, or of one that derives from it. If a host leaves out the descriptor, the record is of
// exactly this type. If then this type is described elsewhere, the record can be destroyed, but not copied.
template <class Record>
class owned_struct_t : public any_struct_t {
public:
    owned_struct_t() = default;
    owned_struct_t(const owned_struct_t& other)
        : any_struct_t(other, other.descriptor() ? other.descriptor() : descriptorSlot<Record>) {}
    owned_struct_t(owned_struct_t&&) noexcept = default;
    ~owned_struct_t() { Reset(); }
    owned_struct_t& operator=(any_struct_t other) noexcept {
        Reset();
        any_struct_t::operator=(std::move(other));
        return *this;
    }
    owned_struct_t& operator=(owned_struct_t&& other) noexcept { return *this = static_cast<any_struct_t&&>(other); }
    owned_struct_t& operator=(const owned_struct_t& other) {
        if (this == &other) return *this;
        if (other.object()) return *this = owned_struct_t(other);
        Reset();
        return *this;
    }

    Record* operator->() const { return static_cast<Record*>(object()); }
    void Describe() { any_struct_t::Describe(descriptorSlot<Record>); }
    void Reset() {
        if (!descriptor() && Owns()) static_cast<Record*>(object())->~Record();
        any_struct_t::Reset();
    }
};

}  // namespace yva
