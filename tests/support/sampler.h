#pragma once

#include "host/field_walker.h"
#include "serialization/type_operations.h"

namespace test {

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
    void Any(std::uint8_t* value) {
        auto& held = host::At<yva::any_struct_t>(value);
        if (nested_ || !anyRecord_) return;
        nested_ = true;
        held = yva::any_struct_t::Create(*anyRecord_, nullptr, allocator_.get());
        Record(static_cast<std::uint8_t*>(held.object()), anyRecord_);
        nested_ = false;
    }
    void Variant(std::uint8_t* value) {
        yva::string16_t text(allocator_);
        Text(reinterpret_cast<std::uint8_t*>(&text), char16_t());
        host::At<yva::VariantValue>(value) = yva::VariantValue(yva::VariantValue::String16, std::move(text));
    }
    void ByteRange(std::uint8_t*) {}
    void Sequence(std::uint8_t* container, std::uint32_t kind, const yva::SerVectorHelper& helper) {
        if (depth_ > 2) return;  // a record may hold records of its own type
        ++depth_;
        // The vector is still empty: any other one with this allocator can stand in its place.
        host::At<yva::vector_t<std::uint8_t>>(container) = yva::vector_t<std::uint8_t>(allocator_);
        const bool text = kind == yva::kind::U16 || kind == yva::kind::Char;  // read back only when it ends with a zero
        helper.Resize(container, text ? 3 : 2);
        const yva::TypeDescriptor* type = nullptr;
        helper.GetElementDescriptor(&type);
        for (std::uint32_t i = 0; i < 2; ++i) {
            void* element = nullptr;
            helper.GetElement(container, i, &element);
            if (yva::IsRecord(kind)) {
                Record(static_cast<std::uint8_t*>(element), type);
            } else {
                Value(static_cast<std::uint8_t*>(element), kind);
            }
        }
        --depth_;
    }

private:
    yva::abi_v1_allocator allocator_;
    const yva::TypeDescriptor* anyRecord_;
    int next_ = 0;
    int depth_ = 0;
    bool nested_ = false;
};

}  // namespace test
