#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <utility>

#include "serialization/any_struct.h"
#include "yva/rtl/string.h"
#include "yva/rtl/vector.h"

namespace yva {

// A value whose type its code names. Codes 0 to 12 and 16 are plain values of up to 16 bytes; only the component that
// fills them knows what they mean. With 0x4000 added, a code stands for a pointer to a value that is held elsewhere.
class VariantValue {
public:
    enum Code : std::uint32_t {
        Empty = 0,
        Value32 = 5,
        Object = 13,
        String8 = 14,
        String16 = 15,
        Struct = 17,
        Bytes = 0x1007,
    };

    VariantValue() = default;
    // The value has to be of the type that the code stands for.
    template <class T>
    VariantValue(std::uint32_t code, T value) {
        static_assert(sizeof(T) <= sizeof(payload_));
        new (payload_) T(std::move(value));
        code_ = code;
    }
    VariantValue(const VariantValue& other) { Construct(other); }
    VariantValue(VariantValue&& other) noexcept { Construct(std::move(other)); }
    ~VariantValue() { Destroy(); }
    VariantValue& operator=(const VariantValue& other) { return Assign(other); }
    // The source is empty afterwards.
    VariantValue& operator=(VariantValue&& other) noexcept {
        VariantValue taken(std::move(other));
        other.Destroy();
        return Assign(std::move(taken));
    }

    static constexpr bool IsPlain(std::uint32_t code) { return code < Object || code == 16; }

    std::uint32_t code() const { return code_; }
    template <class T>
    T& As() {
        return *std::launder(reinterpret_cast<T*>(payload_));
    }
    template <class T>
    const T& As() const {
        return *std::launder(reinterpret_cast<const T*>(payload_));
    }

private:
    struct Plain {
        std::uint64_t words[2];
    };

    // Calls the function with the type of the payload for this code.
    template <class Function>
    static void WithType(std::uint32_t code, Function&& function) {
        switch (code) {
            case Object:
                return function(std::type_identity<intrusive_ptr<IObject>>());
            case String8:
                return function(std::type_identity<string8_t>());
            case String16:
                return function(std::type_identity<string16_t>());
            case Struct:
                return function(std::type_identity<any_struct_t>());
            case Bytes:
                return function(std::type_identity<vector_t<std::uint8_t>>());
            default:
                return function(std::type_identity<Plain>());
        }
    }

    // The source is another variant, to be copied or moved. This one is empty until it has the payload.
    template <class Source>
    void Construct(Source&& source) {
        WithType(source.code_,
                 [&]<class T>(std::type_identity<T>) { new (payload_) T(Payload<T>(std::forward<Source>(source))); });
        code_ = source.code_;
    }
    template <class Source>
    VariantValue& Assign(Source&& source) {
        if (this == &source) return *this;
        if (code_ == source.code_) {
            WithType(code_,
                     [&]<class T>(std::type_identity<T>) { As<T>() = Payload<T>(std::forward<Source>(source)); });
        } else {
            const VariantValue old(std::move(*this));  // the source may be a part of this
            Destroy();
            Construct(VariantValue(std::forward<Source>(source)));  // a copy that fails leaves nothing here
        }
        return *this;
    }
    void Destroy() {
        WithType(code_, [&]<class T>(std::type_identity<T>) { As<T>().~T(); });
        code_ = Empty;
        // Hosts send the bytes of an empty value: no address may be left there.
        std::memset(payload_, 0, sizeof(payload_));
    }
    // The payload of a source, to be copied or moved.
    template <class T>
    static const T& Payload(const VariantValue& source) {
        return source.As<T>();
    }
    template <class T>
    static T&& Payload(VariantValue&& source) {
        return std::move(source.As<T>());
    }

    std::uint32_t code_ = Empty;
    alignas(8) std::byte payload_[48] = {};
};
static_assert(sizeof(VariantValue) == 56);

}  // namespace yva
