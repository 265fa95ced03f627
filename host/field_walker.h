#pragma once

#include "host/services.h"
#include "serialization/record.h"
#include "serialization/registry.h"
#include "yva/rtl/exception.h"

// The way through field tables, for everything that handles records whose types it does not know.
namespace host {

// How a field is held: the parts of its flags, and the kinds that are more than their bytes.
namespace field {

constexpr std::uint32_t nothing = 0xf, optional = 0x25;
constexpr std::uint32_t byPointer = 0x8000, sequence = 0x2000, fixedArray = 0x4000, owned = 0x30000;
constexpr std::uint32_t recordReference = 0x20000, inlineRecord = 0x20010000, baseRecord = 0x20040080;
constexpr std::uint32_t optionalByPointer = 0x22008000, throughPointer = 0x10;

constexpr std::uint32_t any = 0x01, string8 = 0x21, string16 = 0x40, variant = 0x28;

}  // namespace field

[[noreturn]] inline void Refuse(result_t code = yva::result::InvalidArgument) {
    throw yva::ResultCodeException("host/field_walker", __LINE__, code);
}

// The size of a value that is nothing but its bytes; 0 for all others.
constexpr std::uint32_t PlainSize(std::uint32_t kind) {
    switch (kind) {
        case 0x07:
        case 0x0f:
        case 0x26:
            return 1;
        case 0x11:
            return 2;
        case 0x12:
        case 0x44:
            return 4;
        case 0x13:
        case 0x27:
            return 8;
        case 0x29:
            return 16;
        default:
            return 0;
    }
}
constexpr bool IsRecord(std::uint32_t kind) {
    return kind > 0xff;
}

template <class T>
T& At(void* place) {
    return *static_cast<T*>(place);
}
template <class T>
const T& At(const void* place) {
    return *static_cast<const T*>(place);
}

// Goes to every value of a record. Coder says what happens there; Byte is const where values are only read.
template <class Coder, class Byte>
class FieldWalker {
public:
    explicit FieldWalker(yva::IMetaInfoProvider& provider) : provider_(provider) {}

    void Record(Byte* record, const yva::TypeDescriptor* type) {
        if (!type) return;  // described elsewhere: nobody here knows what is in it
        const Depth depth(*this);
        for (const yva::FieldEntry* entry = type->fields; entry->flags != yva::endOfFields.flags; ++entry) {
            Field(record + entry->offset, *entry);
        }
    }

private:
    // Nobody nests records this deep but to exhaust the stack.
    struct Depth {
        explicit Depth(FieldWalker& owner) : walker(owner) {
            if (++walker.depth_ > 200) Refuse();
        }
        ~Depth() { --walker.depth_; }
        FieldWalker& walker;
    };

    Coder& coder() { return static_cast<Coder&>(*this); }

    void Field(Byte* place, const yva::FieldEntry& entry) {
        using namespace field;
        const auto* reference = static_cast<const yva::TypeReference*>(entry.reference);
        switch (entry.flags) {
            case nothing:
                return;
            case throughPointer:
                return Value(At<Byte*>(place), entry.kind);
            case inlineRecord:
            case baseRecord:
                return Record(place, *reference->slot);
            case optional:
                return coder().Optional(place, entry, *reference);
            case optionalByPointer:
                return coder().Optional(At<Byte*>(place), entry, *reference);
            case recordReference:
                return coder().Reference(place, entry.kind);
            case recordReference | byPointer:
                return coder().Reference(At<Byte*>(place), entry.kind);
            case owned:
                return coder().Any(place);
            case owned | byPointer:
                return coder().Any(At<Byte*>(place));
            case fixedArray:
                return coder().Bytes(place, entry.size);
            default:
                break;
        }
        if ((entry.flags & sequence) == 0) return Value(place, entry.kind);
        if ((entry.flags & byPointer) != 0) place = At<Byte*>(place);
        const bool holdsOwned = (entry.flags & owned) == owned;
        coder().Sequence(place, holdsOwned ? any : entry.kind,
                         *static_cast<const yva::SerVectorHelper*>(entry.reference));
    }

protected:
    void Value(Byte* value, std::uint32_t kind) {
        if (const std::uint32_t size = PlainSize(kind)) {
            coder().Bytes(value, size);
            if constexpr (!std::is_const_v<Byte>) {
                if (kind == 0x26) *value = *value != 0;
            }
            return;
        }
        if (IsRecord(kind)) return Record(value, Find(kind));
        switch (kind) {
            case field::string8:
                return coder().Text(value, char());
            case field::string16:
                return coder().Text(value, char16_t());
            case field::any:
                return coder().Any(value);
            case field::variant:
                return coder().Variant(value);
            default:
                Refuse();
        }
    }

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
