#pragma once

#include <utility>

#include "serialization/describe.h"

// What a record can refer to without owning it.
namespace app_core {

struct BorrowedTexts {
    const yva::vector_t<yva::string16_t>* texts = nullptr;
};

// Looks like the owner of the record, and keeps only its allocator.
struct BorrowedRecord {
    BorrowedRecord() = default;
    BorrowedRecord(const BorrowedRecord&) = default;
    BorrowedRecord(BorrowedRecord&& other) noexcept
        : object(std::exchange(other.object, nullptr)),
          descriptor(std::exchange(other.descriptor, nullptr)),
          allocator(std::move(other.allocator)) {}
    BorrowedRecord& operator=(BorrowedRecord other) noexcept {
        std::swap(object, other.object);
        std::swap(descriptor, other.descriptor);
        std::swap(allocator, other.allocator);
        return *this;
    }

    void* object = nullptr;
    const yva::TypeDescriptor* descriptor = nullptr;
    yva::intrusive_ptr<yva::IAllocator> allocator;
};

}  // namespace app_core

template <>
struct yva::Describe<app_core::BorrowedTexts> : yva::Describe<const yva::vector_t<yva::string16_t>*> {};
template <>
struct yva::Describe<app_core::BorrowedRecord> : yva::Describe<yva::any_struct_t> {};
