#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "yva/rtl/result.h"

namespace yva {

// The base of every interface. Hosts and other processes know an interface by its 32-bit id and by the order of its
// methods. There is no virtual destructor: an object ends by itself when its last reference is released.
struct IObject {
    static constexpr std::uint32_t iid = 0;

    virtual std::uint32_t AddRef() = 0;
    virtual std::uint32_t Release() = 0;
    // Gives the part of the object that implements the interface, with a new reference. If there is none, it gives null
    // and answers InterfaceNotSupported.
    virtual result_t QueryInterface(std::uint32_t iid, void** out) = 0;

protected:
    ~IObject() = default;
};

// Holds a reference to an object, or null.
template <class T>
class intrusive_ptr {
public:
    constexpr intrusive_ptr() = default;
    constexpr intrusive_ptr(std::nullptr_t) {}
    explicit intrusive_ptr(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    intrusive_ptr(const intrusive_ptr& other) : intrusive_ptr(other.object_) {}
    intrusive_ptr(intrusive_ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~intrusive_ptr() {
        if (object_) object_->Release();
    }
    intrusive_ptr& operator=(intrusive_ptr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that is already counted.
    static intrusive_ptr Adopt(T* object) {
        intrusive_ptr adopted;
        adopted.object_ = object;
        return adopted;
    }

    // A place for functions that give out an object with a reference: some take a T** for it, others a void**.
    struct Place {
        operator T**() const { return object; }
        operator void**() const { return reinterpret_cast<void**>(object); }
        T** object;
    };
    // Releases what was there.
    Place Receive() {
        *this = nullptr;
        return {&object_};
    }
    // Calls such a function. What it leaves in its place when it fails doesn't count: a service of the host may leave
    // anything there.
    template <class Function>
    result_t ReceiveFrom(const Function& give) {
        *this = nullptr;
        void* object = nullptr;
        const result_t code = give(&object);
        if (Succeeded(code)) object_ = static_cast<T*>(object);
        return code;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const intrusive_ptr& a, const intrusive_ptr& b) { return a.object_ == b.object_; }

private:
    T* object_ = nullptr;
};

// Asks an object for one of its interfaces.
template <class Interface>
result_t GetInterface(IObject& object, intrusive_ptr<Interface>& facet, std::uint32_t iid = Interface::iid) {
    return facet.ReceiveFrom([&](void** out) { return object.QueryInterface(iid, out); });
}

}  // namespace yva
