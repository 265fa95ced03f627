#pragma once

#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "serialization/describe.h"
#include "yva/util/rtl_impl/remote/host_services.h"

// How the arguments of a call travel. Both sides hold every argument in a slot of the same form; constant tables tell
// the host's serializer what lies in the slots. What an argument needs follows from its C++ type and its direction.
namespace yva::remoting {

// A record travels as the first 24 bytes: its address, its type id and its owner. The calling side describes them in
// place, the serving side through the reference, which leads back to the slot.
//
// A proxy method fills only what says which argument it is; the call itself does the rest.
struct ArgumentSlot {
    void* value;         // the address of a value or record; an object; the place for an object
    std::uint64_t word;  // the type id of a record; the end of a text
    union {
        std::uint64_t handle;  // stands for an object on the way
        IObject* owner;        // may keep a record alive
    };
    void* reference;  // the slot itself, where the serving side's records are found; an object that has come back
};
static_assert(sizeof(ArgumentSlot) == 32);

// Entry by entry, what an argument list tells the serializer: the entry, and the place in the slot that it speaks of.
struct Void {  // does not travel in this direction
    static constexpr FieldEntry entry{.kind = kind::Nothing, .flags = flags::Nothing};
    static constexpr std::size_t offset = 0;
};
template <class T>
struct ByRef {  // through its address
    static constexpr FieldEntry entry{.kind = kindOf<T>.code, .flags = flags::ThroughPointer, .size = sizeof(void*)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct ByRef<vector_t<T>> {
    static constexpr FieldEntry entry = [] {
        FieldEntry described = Describe<vector_t<T>>::entry;
        described.flags |= flags::ByPointer;
        return described;
    }();
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct ByRef<optional_t<T>> {
    static constexpr TypeReference reference{
        .flags = flags::OptionalValue | flags::ByPointer, .size = sizeof(T), .operations = &operationsOf<T>};
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::OptionalReference | flags::ByPointer,
                                      .size = sizeof(optional_t<T>),
                                      .reference = &reference};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct StrPtr {  // a record, as the calling side holds it
    static constexpr FieldEntry entry{.kind = T::serid, .flags = flags::RecordHolder, .size = 24};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct StrRef {  // a record, as the serving side holds it
    static constexpr FieldEntry entry{.kind = T::serid, .flags = flags::RecordHolder | flags::ByPointer, .size = 24};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, reference);
};
struct ValHandle {  // an object, as its handle
    static constexpr FieldEntry entry{.kind = kind::U64, .size = sizeof(std::uint64_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, handle);
};
template <class T>
struct AnyRef {  // a record of a type that only its owner knows
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = flags::Owned | flags::ByPointer, .size = sizeof(any_struct_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
struct OptSerId {  // the type of record that the caller wants
    static constexpr FieldEntry entry{.kind = kindOf<std::uint32_t>.code, .size = sizeof(std::uint32_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, word);
};
template <class Unit>
struct TextRange {  // a text with its terminating zero, where the caller has it
    static constexpr FieldEntry entry{
        .kind = kindOf<Unit>.code, .flags = flags::Sequence, .size = 16, .reference = &rangeHelper<Unit>};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};

enum class ArgumentForm : std::uint8_t {
    Value,
    Record,          // the target takes it by reference: it has to be there
    NullableRecord,  // the target takes a pointer
    InObject,
    OutObject,
    Text,
    RequestedRecord,  // the caller names the type of record that the target fills
};

enum class Direction : std::uint8_t { In = 1, Out = 2, InOut = 3 };
using enum Direction;

// How the serving side keeps a value between request and reply.
struct Storage {
    std::uint32_t size = 0;                     // 0: there is nothing to keep
    void (*construct)(void* memory) = nullptr;  // null: a number, which starts as zero
    void (*destroy)(void* value) = nullptr;
};

template <class T>
inline constexpr Storage storageOf = [] {
    Storage storage{.size = sizeof(T)};
    if constexpr (!std::is_scalar_v<T>) {
        storage.construct = [](void* memory) { new (memory) T(); };
    } else {
        static_assert(sizeof(T) <= sizeof(std::uint64_t));
    }
    if constexpr (!std::is_trivially_destructible_v<T>) {
        storage.destroy = [](void* value) { static_cast<T*>(value)->~T(); };
    }
    return storage;
}();

inline constexpr Storage noStorage;

// Transfer<P> is all that a parameter of type P needs: how the proxy puts it into a slot, how it is described on the
// way, how the stub keeps it and how the target gets it.
template <class P>
struct ValueTransfer {
    using Value = std::remove_cvref_t<P>;
    using Plain = std::conditional_t<std::is_enum_v<Value>, std::uint32_t, Value>;
    using Sent = ByRef<Plain>;
    using Received = ByRef<Plain>;
    static constexpr ArgumentForm form = ArgumentForm::Value;
    static constexpr std::uint32_t id = 0;
    static constexpr const Storage* storage = &storageOf<Value>;

    static void Bind(ArgumentSlot& slot, const Value& value) { slot.value = const_cast<Value*>(&value); }
    static P Take(ArgumentSlot& slot) { return *static_cast<Value*>(slot.value); }
};

template <class T, ArgumentForm formOfRecord>
struct RecordTransfer {
    using Sent = StrPtr<T>;
    using Received = StrRef<T>;
    static constexpr ArgumentForm form = formOfRecord;
    static constexpr std::uint32_t id = T::serid;
    static constexpr const Storage* storage = &storageOf<T>;

    static void Bind(ArgumentSlot& slot, const T* record) {
        slot.value = const_cast<T*>(record);
        slot.word = record ? T::serid : 0;
    }
};

template <class P>
struct Transfer : ValueTransfer<P> {};

template <class P>
requires Record<std::remove_cvref_t<P>>
struct Transfer<P> : RecordTransfer<std::remove_cvref_t<P>, ArgumentForm::Record> {
    using T = std::remove_cvref_t<P>;
    static void Bind(ArgumentSlot& slot, const T& record) { Transfer::RecordTransfer::Bind(slot, &record); }
    static P Take(ArgumentSlot& slot) { return *static_cast<T*>(slot.value); }
};
template <class T>
requires Record<std::remove_const_t<T>>
struct Transfer<T*> : RecordTransfer<std::remove_const_t<T>, ArgumentForm::NullableRecord> {
    static T* Take(ArgumentSlot& slot) { return static_cast<T*>(slot.value); }
};

template <class Interface>
requires std::is_base_of_v<IObject, Interface>
struct Transfer<Interface*> {
    using Sent = ValHandle;
    using Received = ValHandle;
    static constexpr ArgumentForm form = ArgumentForm::InObject;
    static constexpr std::uint32_t id = Interface::iid;
    static constexpr const Storage* storage = &noStorage;

    static void Bind(ArgumentSlot& slot, Interface* object) { slot.value = object; }
    static Interface* Take(ArgumentSlot& slot) { return static_cast<Interface*>(slot.value); }
};
template <class Interface>
requires std::is_base_of_v<IObject, Interface>
struct Transfer<Interface**> {
    using Sent = ValHandle;
    using Received = ValHandle;
    static constexpr ArgumentForm form = ArgumentForm::OutObject;
    static constexpr std::uint32_t id = Interface::iid;
    static constexpr const Storage* storage = &storageOf<void*>;

    static void Bind(ArgumentSlot& slot, Interface** place) { slot.value = place; }
    static Interface** Take(ArgumentSlot& slot) { return static_cast<Interface**>(slot.value); }
};

// Texts travel as sequences of units; 16-bit ones count as numbers on the way.
template <class Character>
requires std::is_same_v<Character, char> || std::is_same_v<Character, char16_t>
struct Transfer<const Character*> {
    using Unit = std::conditional_t<sizeof(Character) == 1, char, std::uint16_t>;
    using Sent = TextRange<Unit>;
    using Received = ByRef<vector_t<Unit>>;
    static constexpr ArgumentForm form = ArgumentForm::Text;
    static constexpr std::uint32_t id = sizeof(Unit);
    static constexpr const Storage* storage = &storageOf<vector_t<Unit>>;

    static void Bind(ArgumentSlot& slot, const Character* text) {
        const Character* end = text ? text + std::char_traits<Character>::length(text) + 1 : nullptr;
        slot.value = const_cast<Character*>(text);
        slot.word = reinterpret_cast<std::uint64_t>(end);
    }
    static const Character* Take(ArgumentSlot& slot) {
        const auto& units = *static_cast<vector_t<Unit>*>(slot.value);
        return units.empty() ? nullptr : reinterpret_cast<const Character*>(units.data());
    }
};

template <class T>
struct Transfer<owned_struct_t<T>*> {
    using Sent = AnyRef<T>;
    using Received = AnyRef<T>;
    using Requested = OptSerId;
    static constexpr ArgumentForm form = ArgumentForm::RequestedRecord;
    static constexpr std::uint32_t id = T::serid;
    static constexpr const Storage* storage = &storageOf<owned_struct_t<T>>;

    static void Bind(ArgumentSlot& slot, owned_struct_t<T>* record) {
        if (record) record->Describe();
        slot.value = static_cast<any_struct_t*>(record);
        slot.word = record ? record->serid() : 0;
    }
    static owned_struct_t<T>* Take(ArgumentSlot& slot) {
        return static_cast<owned_struct_t<T>*>(static_cast<any_struct_t*>(slot.value));
    }
};

// One parameter of a method, as the code that serves all methods sees it.
struct RemoteArgument3 {
    ArgumentForm form;
    Direction direction;
    std::uint32_t id;  // of the interface or the record; of a text the size of a unit
    const Storage* storage;
};

// What methods with the same parameters share.
struct Signature {
    std::uint32_t count;  // of the parameters; the result is argument 0 and stands before them
    std::uint32_t storageSize;
    bool plain;  // nothing but values: they travel as they are
    const RemoteArgument3* arguments;
    // The argument lists of each side, as types that the serializer can walk.
    const TypeDescriptor* sentRequest;
    const TypeDescriptor* sentReply;
    const TypeDescriptor* servedRequest;
    const TypeDescriptor* servedReply;
};

inline constexpr std::size_t maximumArguments = 9;
inline constexpr std::size_t storageAlignment = 16;

template <class... Entries>
inline constinit const auto argumentFields = []<std::size_t... Index>(std::index_sequence<Index...>) {
    return std::array{[] {
                          FieldEntry entry = Entries::entry;
                          entry.name = "";
                          entry.offset = sizeof(ArgumentSlot) * Index + Entries::offset;
                          return entry;
                      }()...,
                      endOfFields};
}
(std::index_sequence_for<Entries...>());

template <class... Entries>
inline constinit const TypeDescriptor argumentList{.fields = argumentFields<Entries...>.data()};

constexpr bool Travels(Direction direction, Direction way) {
    return (static_cast<int>(direction) & static_cast<int>(way)) != 0;
}

template <class P, Direction way>
struct Parameter {
    using Transfer = remoting::Transfer<P>;
    static constexpr RemoteArgument3 argument{Transfer::form, way, Transfer::id, Transfer::storage};
    // The entry of the parameter in a list of that direction.
    template <Direction wanted, class Entry>
    static constexpr auto Choose() {
        if constexpr (Travels(way, wanted)) {
            return std::type_identity<Entry>();
        } else if constexpr (requires { typename Transfer::Requested; }) {
            return std::type_identity<typename Transfer::Requested>();
        } else {
            return std::type_identity<Void>();
        }
    }
    template <Direction wanted, class Entry>
    using On = typename decltype(Choose<wanted, Entry>())::type;
};

template <class... Parameters>
inline constinit const std::array<RemoteArgument3, sizeof...(Parameters)> argumentsOf = {Parameters::argument...};

constexpr std::uint32_t StorageSize(std::uint32_t size) {
    return (size + storageAlignment - 1) / storageAlignment * storageAlignment;
}

template <class... Parameters>
inline constinit const Signature signatureOf = {
    sizeof...(Parameters),
    (0u + ... + StorageSize(Parameters::argument.storage->size)),
    (... && (Parameters::argument.form == ArgumentForm::Value)),
    argumentsOf<Parameters...>.data(),
    &argumentList<Void, typename Parameters::template On<In, typename Parameters::Transfer::Sent>...>,
    &argumentList<ByRef<result_t>, typename Parameters::template On<Out, typename Parameters::Transfer::Sent>...>,
    &argumentList<Void, typename Parameters::template On<In, typename Parameters::Transfer::Received>...>,
    &argumentList<ByRef<result_t>, typename Parameters::template On<Out, typename Parameters::Transfer::Received>...>,
};

}  // namespace yva::remoting
