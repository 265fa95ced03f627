#pragma once

#include "serialization/describe.h"

// Types for members that refer to something without owning it.
namespace app_core {

struct BorrowedTexts {
    const yva::vector_t<yva::string16_t>* texts = nullptr;
};

using BorrowedRecord = yva::borrowed_struct_t;

}  // namespace app_core

template <>
struct yva::Describe<app_core::BorrowedTexts> : yva::Describe<const yva::vector_t<yva::string16_t>*> {};
