#pragma once

#include <array>
#include <concepts>
#include <type_traits>

#include "serialization/record.h"
#include "serialization/type_operations.h"
#include "serialization/vector_helper.h"

// How each C++ type is described to the host's serializer. Every kind code and flag word of a record's members stands
// here and nowhere else; all of it is constant data.
namespace yva {

// A record is a struct with a type id. One that is described in this module also has its descriptor as a member.
template <class T>
concept Record = requires {
    T::serid;
};

template <class T>
inline constinit const TypeDescriptor* const descriptorSlot = [] {
    if constexpr (requires { T::descriptor; }) {
        return &T::descriptor;
    } else {
        return static_cast<const TypeDescriptor*>(nullptr);
    }
}();

struct ValueKind {
    std::uint32_t code = 0;
    std::uint32_t flags = 0;
};

template <class T>
inline constexpr ValueKind kindOf = [] {
    static_assert(std::is_enum_v<T>, "this type cannot be described");
    return ValueKind{0x12};
}();
template <Record T>
inline constexpr ValueKind kindOf<T> = {T::serid, 0x10000};
template <class T, std::size_t N>
inline constexpr ValueKind kindOf<std::array<T, N>> = kindOf<T>;
template <class T>
inline constexpr ValueKind kindOf<owned_struct_t<T>> = {T::serid, 0x30000};
template <>
inline constexpr ValueKind kindOf<any_struct_t> = {0x01, 0x30000};
template <>
inline constexpr ValueKind kindOf<char> = {0x07};
template <>
inline constexpr ValueKind kindOf<std::uint8_t> = {0x0f};
template <>
inline constexpr ValueKind kindOf<std::uint16_t> = {0x11};
template <>
inline constexpr ValueKind kindOf<std::uint32_t> = {0x12};
template <>
inline constexpr ValueKind kindOf<std::uint64_t> = {0x13};
template <>
inline constexpr ValueKind kindOf<std::int32_t> = {0x12, 0x1000};
template <>
inline constexpr ValueKind kindOf<std::int64_t> = {0x13, 0x1000};
template <>
inline constexpr ValueKind kindOf<string8_t> = {0x21};
template <>
inline constexpr ValueKind kindOf<bool> = {0x26};
template <>
inline constexpr ValueKind kindOf<datetime_t> = {0x27};
template <std::derived_from<VariantValue> T>
inline constexpr ValueKind kindOf<T> = {0x28};
template <>
inline constexpr ValueKind kindOf<plain16_t> = {0x29};
template <>
inline constexpr ValueKind kindOf<string16_t> = {0x40};
template <>
inline constexpr ValueKind kindOf<plain4_t> = {0x44};

// Helpers and references, one per type, shared by all tables.
template <class T>
inline constinit const SerVectorHelperImpl<T> vectorHelper{sizeof(T), &descriptorSlot<T>};
template <class T>
inline constinit const RangeHelper rangeHelper{sizeof(T), &descriptorSlot<T>};
template <class T, std::size_t N>
inline constinit const FixedArrayHelper arrayHelper{sizeof(T), N};

template <class T, std::uint32_t flags>
inline constinit const TypeReference recordReference{.flags = flags, .size = sizeof(T), .slot = &descriptorSlot<T>};

// An optional of a record (0x10000) or of a fixed array (0x4000) says so; inside stands the reference of its value.
template <class T>
inline constexpr std::uint32_t optionalValueFlags = Record<T> ? 0x10000 : 0;
template <class T, std::size_t N>
inline constexpr std::uint32_t optionalValueFlags<std::array<T, N>> = 0x4000;
template <class T>
inline constinit const TypeReference optionalValueReference{
    .flags = 0x2000000 | optionalValueFlags<T>, .size = sizeof(T), .operations = &operationsOf<T>};
template <class T>
inline constinit const TypeReference optionalReference{.flags = 0x22000000 | optionalValueFlags<T>,
                                                       .size = sizeof(T),
                                                       .inner = &optionalValueReference<T>,
                                                       .slot = &descriptorSlot<T>,
                                                       .operations = &operationsOf<T>};

// The rest of a field entry: everything but its name and offset.
template <class T>
struct Describe {
    static_assert(kindOf<T>.code != 0, "this type has no description");
    static constexpr FieldEntry entry{.kind = kindOf<T>.code, .flags = kindOf<T>.flags, .size = sizeof(T)};
};
template <Record T>
struct Describe<T> {
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = 0x20010000, .reference = &recordReference<T, 0x20010000>};
};
template <class T>
struct Describe<vector_t<T>> {
    // A vector of signed integers is described as one of unsigned ones.
    static constexpr std::uint32_t elementFlags = kindOf<T>.flags & 0x30000;
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = 0x2000 | elementFlags,
                                      .size = sizeof(vector_t<T>),
                                      .reference = &vectorHelper<T>};
};
template <class T, std::size_t N>
struct Describe<std::array<T, N>> {
    static constexpr FieldEntry entry{
        .kind = kindOf<T>.code, .flags = 0x4000, .size = sizeof(T) * N, .reference = &arrayHelper<T, N>};
};
template <class T>
struct Describe<optional_t<T>> {
    static constexpr FieldEntry entry{
        .kind = kindOf<T>.code, .flags = 0x25, .size = sizeof(optional_t<T>), .reference = &optionalReference<T>};
};

template <class T>
inline constinit const TypeReference keptOptionalReference{.flags = 0x21010000, .size = sizeof(T)};
template <class T>
struct Describe<kept_optional_t<T>> {
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = 0x25,
                                      .size = sizeof(kept_optional_t<T>),
                                      .reference = &keptOptionalReference<T>};
};

template <class T>
constexpr FieldEntry Field(const char* name, std::size_t offset) {
    FieldEntry entry = Describe<T>::entry;
    entry.name = name;
    entry.offset = static_cast<std::uint32_t>(offset);
    return entry;
}

template <Record Base>
constexpr FieldEntry BaseField() {
    return {.kind = Base::serid, .flags = baseFlags, .reference = &recordReference<Base, baseFlags>};
}

template <Record T>
constexpr TypeDescriptor MakeDescriptor(const char* name, const FieldEntry* fields) {
    return {.id = T::serid, .name = name, .size = sizeof(T), .fields = fields, .operations = &operationsOf<T>};
}

}  // namespace yva
