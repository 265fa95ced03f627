#pragma once

#include "host/field_walker.h"
#include "serialization/type_operations.h"

namespace test {

// Whether a member is the place of elements that somebody else holds.
inline bool IsRange(const yva::FieldEntry& entry) {
    return entry.kind == yva::kind::ByteRange ||
           ((entry.flags & yva::flags::Sequence) != 0 && entry.size == sizeof(yva::range_t<char>));
}
inline bool HasRanges(const yva::TypeDescriptor& type) {
    const yva::FieldEntry* entry = type.fields;
    while (entry->flags != yva::flags::End && !IsRange(*entry)) ++entry;
    return entry->flags != yva::flags::End;
}

// Fills default values of any type with something to lose: texts too long for their inline buffers, vectors of two
// elements, records where any record may be. All of its memory comes from one allocator.
class Sampler : public host::FieldWalker<Sampler, std::uint8_t> {
public:
    Sampler(yva::IMetaInfoProvider& provider, yva::IAllocator& allocator, const yva::TypeDescriptor* anyRecord)
        : FieldWalker(provider), allocator_(&allocator), anyRecord_(anyRecord) {}

    void Bytes(void* bytes, std::size_t size) {
        for (std::size_t i = 0; i < size; ++i) {
            // Whatever the value is, 1 is legal in each of its bytes: it may be a bool.
            static_cast<std::uint8_t*>(bytes)[i] = 1;
        }
    }
    template <class Unit>
    void Text(std::uint8_t* value, Unit) {
        auto& text = host::At<yva::types::basic_string_t<Unit>>(value);
        text = yva::types::basic_string_t<Unit>(allocator_);
        for (int i = 0; i < 20; ++i) {
            const Unit unit = static_cast<Unit>('a' + (next_++ % 26));
            text.append(&unit, 1);
        }
    }
    void Optional(std::uint8_t* value, const yva::FieldEntry& entry, const yva::TypeReference& reference) {
        std::uint8_t& present = value[reference.size];
        if (!present && reference.operations) reference.operations->Construct(value, nullptr);
        present = 1;
        OptionalValue(value, entry, reference);
    }
    void Reference(std::uint8_t* reference, std::uint32_t kind) {
        if (auto* record = host::At<std::uint8_t*>(reference)) Record(record, Find(kind));
    }
    void Any(std::uint8_t* value, std::uint32_t expected = yva::kind::Any) {
        auto& held = host::At<yva::any_struct_t>(value);
        const yva::TypeDescriptor* type = yva::IsRecord(expected) ? Find(expected) : anyRecord_;
        if (nested_ || !type) return;
        nested_ = true;
        held = yva::any_struct_t::Create(*type, nullptr, allocator_.get());
        Record(static_cast<std::uint8_t*>(held.object()), type);
        nested_ = false;
    }
    void Variant(std::uint8_t* value) {
        yva::string16_t text(allocator_);
        Text(reinterpret_cast<std::uint8_t*>(&text), char16_t());
        host::At<yva::VariantValue>(value) = yva::VariantValue(yva::VariantValue::String16, std::move(text));
    }
    void ByteRange(std::uint8_t* value) { Lend(value, 1); }
    void Sequence(std::uint8_t* container, const yva::FieldEntry& entry, const yva::SerVectorHelper& helper) {
        if (IsRange(entry)) {
            std::uint32_t elementSize = 0;
            helper.GetElementSize(&elementSize);
            return Lend(container, elementSize);
        }
        if (depth_ > 2) return;  // a record may hold records of its own type
        ++depth_;
        // The vector is still empty: any other one with this allocator can stand in its place.
        host::At<yva::vector_t<std::uint8_t>>(container) = yva::vector_t<std::uint8_t>(allocator_);
        // Texts are read back only when they end with a zero.
        const bool text = entry.kind == yva::kind::U16 || entry.kind == yva::kind::Char;
        helper.Resize(container, text ? 3 : 2);
        const yva::TypeDescriptor* type = nullptr;
        helper.GetElementDescriptor(&type);
        for (std::uint32_t i = 0; i < 2; ++i) {
            void* element = nullptr;
            helper.GetElement(container, i, &element);
            Element(static_cast<std::uint8_t*>(element), entry, type);
        }
        --depth_;
    }

private:
    // Lets a range lead to two elements that nobody owns. Of whatever type they are, zero is a value.
    static void Lend(std::uint8_t* range, std::uint32_t elementSize) {
        alignas(std::max_align_t) static std::uint8_t elements[1024];
        host::At<yva::range_t<std::uint8_t>>(range) = {elements, elements + 2 * elementSize};
    }

    yva::abi_v1_allocator allocator_;
    const yva::TypeDescriptor* anyRecord_;
    int next_ = 0;
    int depth_ = 0;
    bool nested_ = false;
};

}  // namespace test
