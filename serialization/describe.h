#pragma once

#include <array>
#include <concepts>
#include <type_traits>

#include "serialization/record.h"
#include "serialization/type_operations.h"
#include "serialization/vector_helper.h"

// How each C++ type is described to the host's serializer. All of it is constant data.
namespace yva {

// A record is a struct with a type id. If this module describes it, the descriptor is a member of the struct.
template <class T>
concept Record = requires {
    T::serid;
};

struct ValueKind {
    std::uint32_t code = 0;
    std::uint32_t flags = 0;
};

template <class T>
inline constexpr ValueKind kindOf = [] {
    static_assert(std::is_enum_v<T>, "this type needs a kindOf, by which hosts know it");
    return ValueKind{kind::U32};
}();
template <>
inline constexpr ValueKind kindOf<bool> = {kind::Bool};
template <>
inline constexpr ValueKind kindOf<char> = {kind::Char};
template <>
inline constexpr ValueKind kindOf<std::uint8_t> = {kind::U8};
template <>
inline constexpr ValueKind kindOf<std::uint16_t> = {kind::U16};
template <>
inline constexpr ValueKind kindOf<std::uint32_t> = {kind::U32};
template <>
inline constexpr ValueKind kindOf<std::uint64_t> = {kind::U64};
template <>
inline constexpr ValueKind kindOf<std::int32_t> = {kind::U32, flags::Signed};
template <>
inline constexpr ValueKind kindOf<std::int64_t> = {kind::U64, flags::Signed};
template <>
inline constexpr ValueKind kindOf<datetime_t> = {kind::DateTime};
template <>
inline constexpr ValueKind kindOf<float> = {kind::F32};
template <>
inline constexpr ValueKind kindOf<string8_t> = {kind::String8};
template <>
inline constexpr ValueKind kindOf<string16_t> = {kind::String16};
template <std::derived_from<VariantValue> T>
inline constexpr ValueKind kindOf<T> = {kind::Variant};
template <Record T>
inline constexpr ValueKind kindOf<T> = {T::serid, flags::Record};
template <class T>
inline constexpr ValueKind kindOf<owned_struct_t<T>> = {T::serid, flags::Owned};
template <>
inline constexpr ValueKind kindOf<any_struct_t> = {kind::Any, flags::Owned};
template <>
inline constexpr ValueKind kindOf<borrowed_struct_t> = kindOf<any_struct_t>;
template <class T, std::size_t N>
inline constexpr ValueKind kindOf<std::array<T, N>> = kindOf<T>;

// Helpers and references. All tables share the one of a type.
template <class T>
inline constinit const SerVectorHelperImpl vectorHelper{sizeof(T), &descriptorSlot<T>,
                                                        std::is_scalar_v<T> ? nullptr : &Operate<T>,
                                                        isRelocatable<T> ? nullptr : &MoveOrCopy<T>};
template <class T>
inline constinit const RangeHelper rangeHelper{sizeof(T), &descriptorSlot<T>};
template <class T, std::size_t N>
inline constinit const FixedArrayHelper arrayHelper{sizeof(T), N};

template <class T, std::uint32_t how>
inline constinit const TypeReference recordReference{.flags = how, .size = sizeof(T), .slot = &descriptorSlot<T>};

// An optional of a record or of a fixed array has another flag for that.
template <class T>
inline constexpr std::uint32_t optionalValueFlags = Record<T> ? flags::Record : 0;
template <class T, std::size_t N>
inline constexpr std::uint32_t optionalValueFlags<std::array<T, N>> = flags::FixedArray;
template <class T>
inline constinit const TypeReference optionalValueReference{
    .flags = flags::OptionalValue | optionalValueFlags<T>, .size = sizeof(T), .operations = &operationsOf<T>};
template <class T>
inline constinit const TypeReference optionalReference{.flags = flags::OptionalReference | optionalValueFlags<T>,
                                                       .size = sizeof(T),
                                                       .inner = &optionalValueReference<T>,
                                                       .slot = &descriptorSlot<T>,
                                                       .operations = &operationsOf<T>};

// A field entry without its name and offset. A type that is written by hand is followed by what it is described as:
//     template <>
//     struct yva::Describe<Mine> : yva::Describe<yva::optional_t<std::uint32_t>> {};
template <class T>
struct Describe {
    static constexpr FieldEntry entry{.kind = kindOf<T>.code, .flags = kindOf<T>.flags, .size = sizeof(T)};
};
template <Record T>
struct Describe<T> {
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = flags::Inline, .reference = &recordReference<T, flags::Inline>};
};
template <class T>
struct Describe<vector_t<T>> {
    // A vector of signed integers is described as one of unsigned ones.
    static constexpr std::uint32_t elementFlags = kindOf<T>.flags & flags::Owned;
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::Sequence | elementFlags,
                                      .size = sizeof(vector_t<T>),
                                      .reference = &vectorHelper<T>};
};
// A pointer to a vector.
template <class T>
struct Describe<const vector_t<T>*> {
    static constexpr FieldEntry entry = [] {
        FieldEntry described = Describe<vector_t<T>>::entry;
        described.flags |= flags::ByPointer;
        return described;
    }();
};
template <class T>
struct Describe<range_t<T>> {
    static constexpr FieldEntry entry{
        .kind = kindOf<T>.code, .flags = flags::Sequence, .size = sizeof(range_t<T>), .reference = &rangeHelper<T>};
};
template <Record T>
struct Describe<range_t<T>> {
    // Only the helper knows the descriptor of the elements. The
    // slot is that of the range itself, which has no descriptor.
    static constexpr TypeReference reference{.flags = flags::RecordRange,
                                             .size = sizeof(range_t<T>),
                                             .inner = &rangeHelper<T>,
                                             .slot = &descriptorSlot<range_t<T>>};
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = flags::RecordRange, .size = sizeof(range_t<T>), .reference = &reference};
};
template <>
struct Describe<range_t<std::uint8_t>> {
    static constexpr FieldEntry entry{.kind = kind::ByteRange, .size = sizeof(range_t<std::uint8_t>)};
};
template <class T, std::size_t N>
struct Describe<std::array<T, N>> {
    static constexpr FieldEntry entry{
        .kind = kindOf<T>.code, .flags = flags::FixedArray, .size = sizeof(T) * N, .reference = &arrayHelper<T, N>};
};
template <class T>
struct Describe<optional_t<T>> {
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::Optional,
                                      .size = sizeof(optional_t<T>),
                                      .reference = &optionalReference<T>};
};

template <class T>
inline constinit const TypeReference keptOptionalReference{.flags = flags::KeptOptional, .size = sizeof(T)};
// Hosts know its size without the padding at the end.
template <class T>
struct Describe<kept_optional_t<T>> {
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::Optional,
                                      .size = sizeof(T) + 1,
                                      .reference = &keptOptionalReference<T>};
};

template <class T>
constexpr FieldEntry Field(const char* name, std::size_t offset) {
    FieldEntry entry = Describe<T>::entry;
    entry.name = name;
    entry.offset = static_cast<std::uint32_t>(offset);
    return entry;
}

// An array whose elements hosts can't access one by one.
constexpr FieldEntry WithoutHelper(FieldEntry array) {
    array.reference = nullptr;
    return array;
}

template <Record Base>
constexpr FieldEntry BaseField() {
    return {.kind = Base::serid, .flags = flags::Base, .reference = &recordReference<Base, flags::Base>};
}

template <Record T>
constexpr TypeDescriptor MakeDescriptor(const char* name, const FieldEntry* fields) {
    return {.id = T::serid, .name = name, .size = sizeof(T), .fields = fields, .operations = &operationsOf<T>};
}

// Policy values are records without definitions. Those of all enumerations share their fields.
template <class T>
inline constinit const FieldEntry policyFields[] = {
    Field<T>("ZQPRSS_Val", 0),
    Field<bool>("ZQPRSS_Mnd", sizeof(T)),
    Field<bool>("ZQPRSS_ValLck", sizeof(T) + 1),
    endOfFields,
};
template <class T>
constinit const TypeDescriptor PolicyValue<T>::typeDescriptor = MakeDescriptor<PolicyValue<T>>(
    policyType<T>.name, policyFields<std::conditional_t<std::is_enum_v<T>, std::uint32_t, T>>);

}  // namespace yva
