/*
 * Visits the values of a record whose type is known only at run time, by following its field
 * table. Record steps through the entries, and Field uses the flags of each to locate the value
 * and hand it to Plain, Value, a nested Record or the derived coder. The coder deals with
 * optionals, sequences and references itself, and can come back through OptionalValue and Element
 * for what they contain. What can't be walked ends in an exception from Refuse.
 */
#pragma once

#include <algorithm>

#include "host/services.h"
#include "serialization/record.h"
#include "serialization/registry.h"
#include "yva/rtl/exception.h"

// Walks through field tables. For everything that works on records without knowing their types.
namespace host {

// The exception carries the line of this throw, whoever calls, so only the code tells the cases
// apart.
[[noreturn]] inline void Refuse(result_t code = yva::result::InvalidArgument) {
    throw yva::ResultCodeException("host/field_walker", __LINE__, code);
}

inline void Check(result_t code) {
    if (yva::Failed(code)) Refuse(code);
}

// The size of a value that is just its bytes, or 0 for all others.
constexpr std::uint32_t PlainSize(std::uint32_t kind) {
    switch (kind) {
        case yva::kind::Char:
        case yva::kind::U8:
        case yva::kind::Bool:
            return 1;
        case yva::kind::U16:
            return 2;
        case yva::kind::U32:
        case yva::kind::F32:
            return 4;
        case yva::kind::U64:
        case yva::kind::DateTime:
            return 8;
        // Not an error yet: Value goes on to records, texts, ranges and variants, and refuses what
        // is left.
        default:
            return 0;
    }
}

// Nothing checks the type here. The flags or the kind of the entry have to justify it.
template <class T>
T& At(void* place) {
    return *static_cast<T*>(place);
}
template <class T>
const T& At(const void* place) {
    return *static_cast<const T*>(place);
}

// Visits every value of a record. Coder is the derived class, which
// does something with the values. Byte is const if it only reads them.
template <class Coder, class Byte>
class FieldWalker {
public:
    explicit FieldWalker(yva::IMetaInfoProvider& provider) : provider_(provider) {}

    // Offsets count from the start of this record, also for a nested one with its own table. The
    // table has to finish with an End entry, as nothing else stops the loop.
    void Record(Byte* record, const yva::TypeDescriptor* type) {
        if (!type) Refuse(yva::result::NotFound);
        const Depth depth(*this);
        for (const yva::FieldEntry* entry = type->fields; entry->flags != yva::flags::End; ++entry) {
            Field(record + entry->offset, *entry);
        }
    }

private:
    // Only an attacker, who wants to exhaust the stack, nests records this deep.
    struct Depth {
        explicit Depth(FieldWalker& owner) : walker(owner) {
            // Levels 1 to 200 pass, and the 201st is refused. The count belongs to the walker, so
            // nesting through containers adds to it as well.
            if (++walker.depth_ > 200) Refuse();
        }
        ~Depth() { --walker.depth_; }
        FieldWalker& walker;
    };

    // Valid only if Coder derives from this very FieldWalker. Its methods are bound at compile
    // time and needn't be virtual.
    Coder& coder() { return static_cast<Coder&>(*this); }

    void Field(Byte* place, const yva::FieldEntry& entry) {
        namespace flags = yva::flags;
        // Just a cast so far: only the cases below that use it have a TypeReference there. For an
        // ordinary sequence, the same member points to a SerVectorHelper.
        const auto* reference = static_cast<const yva::TypeReference*>(entry.reference);
        switch (entry.flags) {
            case flags::Nothing:
                return;
            case flags::ThroughPointer:
                // The field holds the address of the value, not the value. It's followed without a
                // test for null, here and in the other cases with a pointer.
                return Value(At<Byte*>(place), entry.kind);
            case flags::Inline:
            case flags::Base:
                // The slot is read at the time of the walk. If it's still empty, the kind serves
                // as the id to look up.
                return Record(place, TypeOf(*reference->slot, entry.kind));
            case flags::Optional:
                return coder().Optional(place, entry, *reference);
            case flags::OptionalReference | flags::ByPointer:
            case flags::OptionalReference | flags::ByPointer | flags::FixedArray:
                return coder().Optional(At<Byte*>(place), entry, *reference);
            case flags::RecordHolder:
                return coder().Reference(place, entry.kind);
            case flags::RecordHolder | flags::ByPointer:
                return coder().Reference(At<Byte*>(place), entry.kind);
            case flags::Owned:
                return coder().Any(place, entry.kind);
            case flags::Owned | flags::ByPointer:
                return coder().Any(At<Byte*>(place), yva::kind::Any);  // the module itself looks at its arguments
            case flags::FixedArray:
                return Plain(place, entry.size, entry.kind);
            case flags::FixedArray | flags::ThroughPointer:
                return Plain(At<Byte*>(place), entry.size, entry.kind);
            case flags::RecordRange:
                return coder().Sequence(place, entry, *static_cast<const yva::SerVectorHelper*>(reference->inner));
            default:
                break;
        }
        // The switch compares whole combinations of flags. The remaining ones are told apart by
        // single bits, and a sequence behind a pointer has to be resolved before the coder gets
        // it.
        if ((entry.flags & flags::Sequence) == 0) return Value(place, entry.kind);
        if ((entry.flags & flags::ByPointer) != 0) place = At<Byte*>(place);
        coder().Sequence(place, entry, *static_cast<const yva::SerVectorHelper*>(entry.reference));
    }

protected:
    // Any number of values that are just their bytes.
    void Plain(Byte* values, std::size_t size, std::uint32_t kind) {
        // The coder goes first, because it may be what fills in the bytes. Only then can a
        // writable bool be normalized: a 2 becomes 1, since a bool with another representation is
        // undefined behavior. For bools, the size is also their number.
        coder().Bytes(values, size);
        if constexpr (!std::is_const_v<Byte>) {
            if (kind == yva::kind::Bool) std::transform(values, values + size, values, [](Byte b) { return b != 0; });
        }
    }

    void Value(Byte* value, std::uint32_t kind) {
        // A size of 0 counts as false and leads on to the other kinds.
        if (const std::uint32_t size = PlainSize(kind)) return Plain(value, size, kind);
        if (yva::IsRecord(kind)) return Record(value, Find(kind));
        switch (kind) {
            case yva::kind::String8:
                return coder().Text(value, char());
            case yva::kind::String16:
                return coder().Text(value, char16_t());
            case yva::kind::ByteRange:
                return coder().ByteRange(value);
            case yva::kind::TextView: {
                // Turns pointer and size into begin and end, so that coders need just one method
                // for both: 5 bytes at p become the range from p to p + 5. The range is a local,
                // so a coder mustn't keep its address.
                const auto& text = At<yva::view_t<const std::uint8_t>>(value);
                yva::range_t<const std::uint8_t> bytes{text.data, text.data + text.size};
                return coder().ByteRange(reinterpret_cast<Byte*>(&bytes));
            }
            case yva::kind::Variant:
                return coder().Variant(value);
            default:
                Refuse();
        }
    }

    // The value in an optional.
    void OptionalValue(Byte* value, const yva::FieldEntry& entry, const yva::TypeReference& reference) {
        // In an optional, the size of a fixed array is in the reference, whereas Field takes it
        // from the entry.
        if ((reference.flags & yva::flags::FixedArray) != 0) return Plain(value, reference.size, entry.kind);
        Value(value, entry.kind);
    }

    // One element of a sequence. The type is only for records.
    void Element(Byte* element, const yva::FieldEntry& sequence, const yva::TypeDescriptor* type) {
        // Compares with the whole mask, so that sharing some of its bits isn't enough.
        if ((sequence.flags & yva::flags::Owned) == yva::flags::Owned) return coder().Any(element, sequence.kind);
        if (yva::IsRecord(sequence.kind)) return Record(element, TypeOf(type, sequence.kind));
        Value(element, sequence.kind);
    }

    // Some records are described by the host alone: the module knows only their ids.
    const yva::TypeDescriptor* TypeOf(const yva::TypeDescriptor* described, std::uint32_t serid) {
        return described ? described : Find(serid);
    }
    // The result can be ignored: the type stays null if the provider doesn't know the id, and
    // Record then refuses with NotFound.
    const yva::TypeDescriptor* Find(std::uint32_t serid) {
        const yva::TypeDescriptor* type = nullptr;
        provider_.GetDescriptor(serid, &type);
        return type;
    }

private:
    yva::IMetaInfoProvider& provider_;
    int depth_ = 0;
};

}  // namespace host
