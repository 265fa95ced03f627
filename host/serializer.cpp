/*
 * Writes described values as bytes and reads them back. Writer and Reader derive from the same
 * walker, which goes through a record's field table and calls the method that fits the kind of a
 * field; these methods call Record or Element again for nested values. What one writes, the method
 * of the same name in the other has to read with the same widths and in the same order. A failure
 * leaves the walk through Refuse, Check or an exception, and ResultOf at the entry points turns it
 * into a result code.
 */
#include "host/serializer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <utility>

#include "host/field_walker.h"

namespace host {
namespace {

using yva::FieldEntry;
using yva::TypeDescriptor;
using yva::TypeReference;

// Collects the bytes in one block from the allocator, which it owns until Detach. If a failure
// ends the walk earlier, the destructor frees the block.
class Writer : public FieldWalker<Writer, const std::uint8_t> {
public:
    Writer(yva::IMetaInfoProvider& provider, yva::IAllocator& allocator)
        : FieldWalker(provider), allocator_(allocator) {}
    ~Writer() {
        if (data_) allocator_.Free(data_);
    }
    // The caller owns the block from here on and frees it with the same allocator. If nothing was
    // written, it gets null and 0.
    void Detach(std::uint8_t** data, std::uint32_t* size) {
        *data = std::exchange(data_, nullptr);
        *size = size_;
    }

    void Bytes(const void* bytes, std::size_t count) {
        if (count == 0) return;
        // size_ never exceeds capacity_, so this difference can't wrap.
        if (count > capacity_ - size_) Grow(count);
        // Not memcpy: GCC knows how few bytes these can be, and would choose an instruction that is slow to start.
        std::copy_n(static_cast<const std::uint8_t*>(bytes), count, data_ + size_);
        size_ += static_cast<std::uint32_t>(count);
    }
    // Copies the value as it lies in memory, so the type of the argument decides the width: a true
    // adds 01, a 32-bit 5 adds 05 00 00 00. The casts of sizes at the calls are there for that and
    // can't be dropped.
    template <class T>
    void Number(T value) {
        Bytes(&value, sizeof(value));
    }
    // The length counts units, not bytes, and no final zero is written: u"ab" gives 02 00 00 00 61
    // 00 62 00. The second parameter only selects the type of the string.
    template <class Unit>
    void Text(const std::uint8_t* value, Unit) {
        const auto& text = At<yva::types::basic_string_t<Unit>>(value);
        Number(static_cast<std::uint32_t>(text.size()));
        Bytes(text.data(), text.size() * sizeof(Unit));
    }
    void Optional(const std::uint8_t* value, const FieldEntry& field, const TypeReference& reference) {
        // The flag lies right behind the value, at the offset of its size.
        const bool present = value[reference.size] != 0;
        Number(present);
        if (present) OptionalValue(value, field, reference);
    }
    // A reference of a fixed kind needs one byte, as the reader knows the type from the field. One
    // of any kind needs the four bytes of its type id, where the reader takes 0 as null.
    void Reference(const std::uint8_t* place, std::uint32_t kind) {
        const auto& reference = At<yva::any_ref_t>(place);
        const auto* record = static_cast<const std::uint8_t*>(reference.record);
        if (kind == yva::kind::Any) {
            kind = reference.serid();
            Number(kind);
        } else {
            Number(record != nullptr);
        }
        if (record) Record(record, Find(kind));
    }
    // Writes the id 0 for an empty holder, else the id of the type that it holds and then the
    // record. That type may derive from the expected one, so its own id is needed.
    void Any(const std::uint8_t* value, std::uint32_t expected = yva::kind::Any) {
        const auto& held = At<yva::any_struct_t>(value);
        if (!held.object()) return Number(std::uint32_t{0});
        const TypeDescriptor* type = held.descriptor();
        if (!type && yva::IsRecord(expected)) type = Find(expected);  // an owner of a fixed type may leave it out
        if (!type) Refuse(yva::result::NotFound);
        Number(static_cast<std::uint32_t>(type->id));
        Record(static_cast<const std::uint8_t*>(held.object()), type);
    }
    void Variant(const std::uint8_t* value) {
        const auto& held = At<yva::VariantValue>(value);
        const auto* payload = &held.As<std::uint8_t>();
        Number(held.code());
        switch (held.code()) {
            case yva::VariantValue::String8:
                return Text(payload, char());
            case yva::VariantValue::String16:
                return Text(payload, char16_t());
            case yva::VariantValue::Struct:
                return Any(payload);
            case yva::VariantValue::Bytes: {
                const auto& bytes = held.As<yva::vector_t<std::uint8_t>>();
                Number(static_cast<std::uint32_t>(bytes.size()));
                return Bytes(bytes.data(), bytes.size());
            }
            default:
                // Objects and references mean nothing elsewhere.
                if (!yva::VariantValue::IsPlain(held.code())) Refuse(yva::result::NotSupported);
                // Plain values take all 16 bytes whatever their type, so the reader can copy them
                // back without a case for each code.
                return Bytes(payload, 16);
        }
    }
    void ByteRange(const std::uint8_t* value) {
        const auto& range = At<yva::range_t<const std::uint8_t>>(value);
        Number(static_cast<std::uint32_t>(range.end - range.begin));
        Bytes(range.begin, range.end - range.begin);
    }
    // Writes the count, then plain elements as one block, or others one by one with a byte before
    // each. Three plain elements of four bytes take 4 + 12 bytes.
    void Sequence(const std::uint8_t* container, const FieldEntry& entry, const yva::SerVectorHelper& helper) {
        std::uint32_t count = 0, elementSize = 0;
        Check(helper.GetSize(container, &count));
        helper.GetElementSize(&elementSize);
        Number(count);
        if (count == 0) return;
        void* first = nullptr;
        helper.GetElement(const_cast<std::uint8_t*>(container), 0, &first);
        const auto* element = static_cast<const std::uint8_t*>(first);
        if (PlainSize(entry.kind) != 0) return Bytes(element, std::size_t{count} * elementSize);
        const TypeDescriptor* type = nullptr;
        helper.GetElementDescriptor(&type);
        for (std::uint32_t i = 0; i < count; ++i, element += elementSize) {
            Number(std::uint8_t{1});  // so that every element takes at least a byte, whatever its type
            Element(element, entry, type);
        }
    }

private:
    void Grow(std::size_t count) {
        // At least doubles, so that many small writes don't copy the data each time: with 60 of 64
        // bytes used, 10 more ask for max(70, 128, 64) = 128.
        const std::size_t wanted = std::max<std::size_t>({size_ + count, 2 * std::size_t{capacity_}, 64});
        if (wanted > UINT32_MAX) Refuse(yva::result::InvalidSize);
        auto* grown = static_cast<std::uint8_t*>(allocator_.Allocate(wanted));
        // data_ still holds the old block, which the destructor frees as the exception passes.
        if (!grown) throw std::bad_alloc();
        if (data_) {
            std::memcpy(grown, data_, size_);
            allocator_.Free(data_);
        }
        data_ = grown;
        capacity_ = static_cast<std::uint32_t>(wanted);
    }

    yva::IAllocator& allocator_;
    std::uint8_t* data_ = nullptr;
    std::uint32_t size_ = 0;
    std::uint32_t capacity_ = 0;
};

// Fills objects that exist already from bytes that it doesn't own. Lengths are compared with what
// is left before at_ moves, so it doesn't pass end_.
class Reader : public FieldWalker<Reader, std::uint8_t> {
public:
    Reader(yva::IMetaInfoProvider& provider, yva::IAllocator& allocator, const yva::remoting::ByteRange& data)
        : FieldWalker(provider), allocator_(allocator), at_(data.begin), end_(data.end) {}

    const std::uint8_t* position() const { return at_; }

    void Bytes(void* bytes, std::size_t count) {
        if (count > left()) Refuse();
        std::copy_n(at_, count, static_cast<std::uint8_t*>(bytes));
        at_ += count;
    }
    template <class T>
    T Number() {
        T value;
        Bytes(&value, sizeof(value));
        return value;
    }
    template <class Unit>
    void Text(std::uint8_t* value, Unit) {
        // Counted before the resize, so a length of 1000 with ten bytes left fails without taking
        // memory.
        const std::size_t length = Count(sizeof(Unit));
        auto& text = At<yva::types::basic_string_t<Unit>>(value);
        text.resize(length);
        Bytes(text.data(), length * sizeof(Unit));
    }
    void Optional(std::uint8_t* value, const FieldEntry& field, const TypeReference& reference) {
        std::uint8_t& present = value[reference.size];
        const bool wanted = Flag();
        // The value is constructed or destroyed only when its presence changes; one that was there
        // already is read over in place.
        if (reference.operations && wanted != (present != 0)) {
            if (wanted) {
                reference.operations->Construct(value, nullptr);
            } else {
                reference.operations->Destroy(value);
            }
        }
        // Set after Construct, so a failure there doesn't leave a flag for a value that doesn't
        // exist.
        present = wanted;
        if (wanted) OptionalValue(value, field, reference);
    }
    // Reads into the record that the reference points to already, and makes none itself. A null
    // that arrives clears the reference.
    void Reference(std::uint8_t* place, std::uint32_t kind) {
        auto& reference = At<yva::any_ref_t>(place);
        // 0 stands for null in both forms: as the id that was read, or in place of a flag that
        // isn't set.
        const std::uint32_t received = kind == yva::kind::Any ? Number<std::uint32_t>() : Flag() ? kind : 0;
        if (received == 0) {
            reference = {};
            return;
        }
        if (!reference.record || reference.serid() != received) Refuse();  // there is no place for it
        Record(static_cast<std::uint8_t*>(reference.record), Find(received));
    }
    // Takes only records that are of the expected type or derive from it.
    void Any(std::uint8_t* value, std::uint32_t expected = yva::kind::Any) {
        auto& held = At<yva::any_struct_t>(value);
        const auto serid = Number<std::uint32_t>();
        if (serid == 0) return held.Reset();
        const TypeDescriptor* type = Find(serid);
        if (!type) Refuse(yva::result::NotFound);
        if (yva::IsRecord(expected) && !type->Is(expected)) Refuse();
        // The holder owns the record before its fields are read, so a failure in the middle
        // doesn't lose it.
        held = yva::any_struct_t::Create(*type, nullptr, &allocator_);
        Record(static_cast<std::uint8_t*>(held.object()), type);
    }
    void Variant(std::uint8_t* value) {
        const auto code = Number<std::uint32_t>();
        // The new value is complete before it is assigned. If reading it fails, the old one stays.
        At<yva::VariantValue>(value) = ReadVariant(code);
    }
    // It owns nothing, so nobody would free what is read into it.
    void ByteRange(std::uint8_t* value) {
        if (Count(1) != 0) Refuse(yva::result::Unexpected);
        At<yva::range_t<std::uint8_t>>(value) = {};
    }
    void Sequence(std::uint8_t* container, const FieldEntry& entry, const yva::SerVectorHelper& helper) {
        // A record doesn't own a vector that it refers to. Arguments
        // also refer to vectors; they are known by having no name.
        if ((entry.flags & yva::flags::ByPointer) != 0 && *entry.name != '\0') Refuse();
        const std::uint32_t plain = PlainSize(entry.kind);
        // An element takes at least its plain size, or the one byte that Writer puts before it.
        // That bounds the count by the bytes that are left.
        const std::uint32_t count = Count(plain ? plain : 1);
        // Nor does it own the elements of a range.
        if (entry.size == sizeof(yva::range_t<std::uint8_t>) && count != 0) Refuse(yva::result::Unexpected);
        std::uint32_t elementSize = 0;
        helper.GetElementSize(&elementSize);
        // Elements can be much larger than their bytes. Making room only
        // as they arrive keeps a short message from taking all memory.
        std::uint32_t room = plain ? count : std::min(count, 16u);
        std::uint8_t* element = MakeRoom(container, helper, room);
        if (plain) return Plain(element, std::size_t{count} * elementSize, entry.kind);
        const TypeDescriptor* type = nullptr;
        helper.GetElementDescriptor(&type);
        for (std::uint32_t i = 0; i < count; ++i, element += elementSize) {
            // The room doubles as elements arrive: a count of 100 makes room for 16, 32, 64 and
            // then 100.
            if (i == room) {
                room = std::min(count, 2 * room);
                // The resize may move the elements, so the pointer is worked out anew from the
                // first one.
                element = MakeRoom(container, helper, room) + std::size_t{i} * elementSize;
            }
            Number<std::uint8_t>();
            Element(element, entry, type);
        }
    }

private:
    std::size_t left() const { return end_ - at_; }
    bool Flag() { return Number<std::uint8_t>() != 0; }
    // The length of a sequence. It can't be more than there are bytes for.
    std::uint32_t Count(std::size_t elementSize) {
        const auto count = Number<std::uint32_t>();
        // Divides instead of multiplying, so a huge count can't overflow: 10 bytes left allow two
        // units of four.
        if (count > left() / elementSize) Refuse();
        return count;
    }
    static std::uint8_t* MakeRoom(void* container, const yva::SerVectorHelper& helper, std::uint32_t count) {
        Check(helper.Resize(container, count));
        void* first = nullptr;
        if (count != 0) helper.GetElement(container, 0, &first);
        return static_cast<std::uint8_t*>(first);
    }
    yva::VariantValue ReadVariant(std::uint32_t code) {
        const auto read = [&]<class T>(T value, auto fill) {
            fill(reinterpret_cast<std::uint8_t*>(&value));
            return yva::VariantValue(code, std::move(value));
        };
        switch (code) {
            case yva::VariantValue::String8:
                return read(yva::string8_t(), [&](auto* text) { Text(text, char()); });
            case yva::VariantValue::String16:
                return read(yva::string16_t(), [&](auto* text) { Text(text, char16_t()); });
            case yva::VariantValue::Struct:
                return read(yva::any_struct_t(), [&](auto* held) { Any(held); });
            case yva::VariantValue::Bytes: {
                yva::vector_t<std::uint8_t> bytes;
                bytes.resize(Count(1));
                Bytes(bytes.data(), bytes.size());
                return {code, std::move(bytes)};
            }
            default:
                if (!yva::VariantValue::IsPlain(code)) Refuse(yva::result::NotSupported);
                return {code, Number<std::array<std::uint64_t, 2>>()};
        }
    }

    yva::IAllocator& allocator_;
    const std::uint8_t* at_;
    const std::uint8_t* end_;
};

}  // namespace

// size goes in as the room in the buffer and comes out as the bytes needed, also when they don't
// fit, so a caller can come back with a larger buffer.
result_t Serializer::SerializeInto(const Target* source, std::uint32_t, std::uint8_t** buffer, std::uint32_t* size,
                                   std::uint32_t flags) {
    std::uint8_t* data = nullptr;
    std::uint32_t needed = 0;
    const result_t code = Serialize(source->object, source->type, &allocator_, &data, &needed);
    if (yva::Failed(code)) return code;
    // Compared before size is overwritten. With MeasureOnly the result is BufferTooSmall even if
    // the bytes would fit.
    const bool fits = (flags & MeasureOnly) == 0 && needed <= *size;
    if (fits) std::copy_n(data, needed, *buffer);
    *size = needed;
    allocator_.Free(data);
    return fits ? yva::result::Ok : yva::result::BufferTooSmall;
}

result_t Serializer::Serialize(const void* object, const TypeDescriptor* type, yva::IAllocator* allocator,
                               std::uint8_t** data, std::uint32_t* size) {
    return yva::ResultOf([&] {
        Writer writer(provider_, *allocator);
        writer.Record(static_cast<const std::uint8_t*>(object), type);
        // This is the last step, so after a failure data and size are as the caller left them.
        writer.Detach(data, size);
    });
}

// size becomes the number of bytes used; bytes after the record are no failure. If reading fails,
// size is unchanged, but the target may be partly filled.
result_t Serializer::Deserialize(const yva::remoting::ByteRange* data, Target* target, std::uint32_t* size,
                                 std::uint32_t) {
    return yva::ResultOf([&] {
        Reader reader(provider_, allocator_, *data);
        reader.Record(static_cast<std::uint8_t*>(target->object), target->type);
        *size = static_cast<std::uint32_t>(reader.position() - data->begin);
    });
}

}  // namespace host
