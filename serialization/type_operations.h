/*
 * Turns the operations of a C++ type into a constant object that can be used without knowing the
 * type. A call enters through a virtual method of SerObjDescriptorImpl, which passes an operation
 * code to the stored function pointer; that leads to the Operate instance, where the untyped
 * addresses get their type back.
 */
#pragma once

#include <new>
#include <utility>

#include "serialization/type_descriptor.h"

namespace yva {

// Does everything with the operations of the C++ type. As there
// are many types, each has only one function for all operations.
class SerObjDescriptorImpl final : public SerObjDescriptorHelper {
public:
    enum class Operation { Default, Copy, Destroy, Assign, Move };
    using Function = void (*)(Operation operation, void* object, void* source);

    constexpr SerObjDescriptorImpl(Function function, std::uint32_t size, bool movable)
        : function_(function), size_(size), movable_(movable) {}

    void Construct(void* memory, const void* source) const override;
    void* Create(const void* source, IAllocator* allocator) const override;
    void Destroy(void* object) const override;
    void Assign(const void* source, void* destination) const override;
    bool Move(void* source, void* destination) const override;

private:
    Function function_;
    std::uint32_t size_;
    bool movable_;
};

template <class T>
void Operate(SerObjDescriptorImpl::Operation operation, void* object, void* source) {
    // For Default and Copy this is still raw memory, so the pointer mustn't be followed there.
    T* const target = static_cast<T*>(object);
    T* const other = static_cast<T*>(source);
    switch (operation) {
        case SerObjDescriptorImpl::Operation::Default:
            // The parentheses matter: they make a type without a constructor of its own start with
            // zeros.
            new (object) T();
            break;
        case SerObjDescriptorImpl::Operation::Copy:
            // Const keeps the source intact by ruling out a constructor or an assignment that
            // takes a mutable reference.
            new (object) T(std::as_const(*other));
            break;
        case SerObjDescriptorImpl::Operation::Destroy:
            target->~T();
            break;
        case SerObjDescriptorImpl::Operation::Assign:
            *target = std::as_const(*other);
            break;
        case SerObjDescriptorImpl::Operation::Move:
            *target = std::move(*other);
            break;
    }
}

// Hosts can copy its values, but not move them.
template <class T>
concept Immovable = requires {
    T::immovable;
};

// One constant per type, ready before any code runs, so static descriptors can hold its address.
template <class T>
inline constinit const SerObjDescriptorImpl operationsOf{&Operate<T>, sizeof(T), !Immovable<T>};

}  // namespace yva
