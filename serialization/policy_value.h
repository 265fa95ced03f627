#pragma once

#include "serialization/type_descriptor.h"

namespace yva {

// The id and the name by which hosts know the policy value of a type. They come with the definition of the type:
//     template <>
//     inline constexpr yva::PolicyType yva::policyType<T>{0x46b58663, "PolicyValue<T>"};
struct PolicyType {
    std::uint32_t id = 0;
    const char* name = nullptr;
};
template <class T>
inline constexpr PolicyType policyType;

// A setting with two flags of an administrator: whether it is mandatory, and whether it is locked.
template <class T>
struct PolicyValue {
    static_assert(policyType<T>.id != 0, "the type has no policy value");
    static constexpr std::uint32_t serid = policyType<T>.id;
    static const TypeDescriptor typeDescriptor;

    T ZQPRSS_Val{};
    bool ZQPRSS_Mnd = false;
    bool ZQPRSS_ValLck = false;
};

}  // namespace yva
