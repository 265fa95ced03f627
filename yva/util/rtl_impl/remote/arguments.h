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

// On the calling side a slot leads to the caller's own variable, on the serving side to a value that lives as long as
// the call. A proxy method fills only what says which argument it is; the call itself does the rest.
struct ArgumentSlot {
    void* value;         // the address of a value or record; an object; the place for an object
    std::uint64_t word;  // the type id of a record; the end of a text; an object that has come back
    union {
        std::uint64_t handle;  // stands for an object on the way
        IObject* owner;        // may keep a record alive
        void* place;           // where the caller wants what comes back
    };
};
// A record travels as a slot: its address, its type id and its owner.
static_assert(sizeof(ArgumentSlot) == 24);

struct ArgumentMarshalContext;
struct RemoteArgument3;

// What is to be done about an argument in the course of a call, besides writing and reading it. What a form does not
// say is nothing.
struct ArgumentForm {
    using Step = result_t (*)(ArgumentMarshalContext& call, const RemoteArgument3& argument, ArgumentSlot& slot);
    using End = void (*)(ArgumentMarshalContext& call, const RemoteArgument3& argument, ArgumentSlot& slot);

    // Where the call is made:
    Step send = nullptr;     // before the request is written
    Step receive = nullptr;  // after the reply was read
    End finish = nullptr;    // at the end, however the call went
    // Where it is served:
    Step accept = nullptr;  // after the request was read; what cannot be given to the target is refused
    Step answer = nullptr;  // after the target has returned
};

// Each form stands once, in forms.cpp.
namespace forms {
extern const ArgumentForm record, nullableRecord, ownedRecord, inObject, outObject, text;
}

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
struct ByRef<owned_struct_t<T>> {
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = flags::Owned | flags::ByPointer, .size = sizeof(any_struct_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct StrPtr {  // a record, as the calling side holds it: the slot says all of it
    static constexpr FieldEntry entry{.kind = T::serid, .flags = flags::RecordHolder, .size = sizeof(any_ref_t)};
    static constexpr std::size_t offset = 0;
};
template <class T>
struct StrRef {  // a record, as the serving side holds it
    static constexpr FieldEntry entry{
        .kind = T::serid, .flags = flags::RecordHolder | flags::ByPointer, .size = sizeof(any_ref_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
struct ValHandle {  // an object, as its handle
    static constexpr FieldEntry entry{.kind = kind::U64, .size = sizeof(std::uint64_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, handle);
};
struct OptSerId {  // the type of record that the caller wants
    static constexpr FieldEntry entry{.kind = kind::U32, .size = sizeof(std::uint32_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, word);
};
template <class Unit>
struct TextRange {  // a text with its terminating zero, where the caller has it
    static constexpr FieldEntry entry{
        .kind = kindOf<Unit>.code, .flags = flags::Sequence, .size = 16, .reference = &rangeHelper<Unit>};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};

enum class Direction : std::uint8_t { In = 1, Out = 2, InOut = 3 };
using enum Direction;

constexpr bool Travels(Direction direction, Direction way) {
    return (static_cast<int>(direction) & static_cast<int>(way)) != 0;
}

// Transfer<T> is all that a parameter needs whose type is T, or a reference to it: how the proxy puts it into a slot,
// how it is described on the way, what the stub keeps between request and reply, and how the target gets it.
template <class T>
struct ValueTransfer {
    using Plain = std::conditional_t<std::is_enum_v<T>, std::uint32_t, T>;
    using Sent = ByRef<Plain>;
    using Received = ByRef<Plain>;
    using Requested = Void;  // what a request carries of an argument that only comes back
    using Kept = T;
    static constexpr const ArgumentForm* form = nullptr;  // it travels as it is
    static constexpr std::uint32_t id = 0;

    static void Bind(ArgumentSlot& slot, const T& value) { slot.value = const_cast<T*>(&value); }
    static T& Take(ArgumentSlot& slot) { return *static_cast<T*>(slot.value); }
};
template <class T>
struct Transfer : ValueTransfer<T> {};

// What the serving side keeps of a record.
template <class T>
struct KeptRecord {
    any_ref_t reference{&record, T::serid, {}};
    T record;
};
template <class T>
struct RecordTransfer : ValueTransfer<T> {
    using Sent = StrPtr<T>;
    using Received = StrRef<T>;
    using Kept = KeptRecord<T>;
    static constexpr std::uint32_t id = T::serid;

    static void BindAddress(ArgumentSlot& slot, const T* record) {
        slot.value = const_cast<T*>(record);
        slot.word = record ? T::serid : 0;
        slot.owner = nullptr;
    }
    static T* TakeAddress(ArgumentSlot& slot) {
        return static_cast<T*>(static_cast<const any_ref_t*>(slot.value)->record);
    }
};
template <Record T>
struct Transfer<T> : RecordTransfer<T> {
    static constexpr const ArgumentForm* form = &forms::record;
    static void Bind(ArgumentSlot& slot, const T& record) { Transfer::BindAddress(slot, &record); }
    static T& Take(ArgumentSlot& slot) { return *Transfer::TakeAddress(slot); }
};
template <class T>
requires Record<std::remove_const_t<T>>
struct Transfer<T*> : RecordTransfer<std::remove_const_t<T>> {
    static constexpr const ArgumentForm* form = &forms::nullableRecord;
    static void Bind(ArgumentSlot& slot, const T* record) { Transfer::BindAddress(slot, record); }
    static T* Take(ArgumentSlot& slot) { return Transfer::TakeAddress(slot); }
};
template <class T>
struct Transfer<owned_struct_t<T>*> : ValueTransfer<owned_struct_t<T>> {
    using Requested = OptSerId;
    static constexpr const ArgumentForm* form = &forms::ownedRecord;
    static constexpr std::uint32_t id = T::serid;

    static void Bind(ArgumentSlot& slot, owned_struct_t<T>* record) {
        if (record) record->Describe();
        slot.value = static_cast<any_struct_t*>(record);
        slot.word = record ? record->serid() : 0;
    }
    static owned_struct_t<T>* Take(ArgumentSlot& slot) {
        return static_cast<owned_struct_t<T>*>(static_cast<any_struct_t*>(slot.value));
    }
};

struct ObjectTransfer {
    using Sent = ValHandle;
    using Received = ValHandle;
    using Requested = Void;
    using Kept = intrusive_ptr<IObject>;
};
template <class Interface>
requires std::is_base_of_v<IObject, Interface>
struct Transfer<Interface*> : ObjectTransfer {
    static constexpr const ArgumentForm* form = &forms::inObject;
    static constexpr std::uint32_t id = Interface::iid;

    static void Bind(ArgumentSlot& slot, Interface* object) { slot.value = object; }
    static Interface* Take(ArgumentSlot& slot) { return static_cast<Interface*>(slot.value); }
};
template <class Interface>
requires std::is_base_of_v<IObject, Interface>
struct Transfer<Interface**> : ObjectTransfer {
    static constexpr const ArgumentForm* form = &forms::outObject;
    static constexpr std::uint32_t id = Interface::iid;

    static void Bind(ArgumentSlot& slot, Interface** place) {
        slot.value = place;
        slot.word = 0;
    }
    static Interface** Take(ArgumentSlot& slot) { return static_cast<Interface**>(slot.value); }
};

// Texts travel as sequences of units; 16-bit ones count as numbers on the way.
template <class Character>
requires std::is_same_v<Character, char> || std::is_same_v<Character, char16_t>
struct Transfer<const Character*> {
    using Unit = std::conditional_t<sizeof(Character) == 1, char, std::uint16_t>;
    using Sent = TextRange<Unit>;
    using Received = ByRef<vector_t<Unit>>;
    using Requested = Void;
    using Kept = vector_t<Unit>;
    static constexpr const ArgumentForm* form = &forms::text;
    static constexpr std::uint32_t id = sizeof(Unit);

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

// How the value of an argument is built, in memory that a call has for it.
struct Storage {
    std::uint32_t size;
    void (*construct)(void* memory);  // null: a number, which starts as zero
    void (*destroy)(void* value);     // null: there is nothing to do
};
template <class T>
inline constexpr Storage storageOf = [] {
    Storage storage{sizeof(T), nullptr, nullptr};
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

// One parameter of a method, as the code that serves all methods sees it.
struct RemoteArgument3 {
    const ArgumentForm* form;
    const Storage* storage;
    std::uint32_t id;       // of the interface or the record; of a text the size of a unit
    std::uint16_t offset;   // of its value, in the memory that a call has for all of them
    std::uint8_t position;  // the result is argument 0
    Direction direction;
};

// What methods with the same parameters share.
struct Signature {
    std::uint32_t count;  // of the parameters
    std::uint32_t storageSize;
    std::uint32_t formed;  // bit i: the i-th of them has a form
    const RemoteArgument3* arguments;
    // The argument lists of each side, as types that the serializer can walk.
    const TypeDescriptor* sentRequest;
    const TypeDescriptor* sentReply;
    const TypeDescriptor* servedRequest;
    const TypeDescriptor* servedReply;
};

inline constexpr std::size_t maximumArguments = 9;
inline constexpr std::size_t storageAlignment = 16;

// Where the value behind one of this size starts.
constexpr std::uint32_t Behind(std::uint32_t offset, std::uint32_t size) {
    return offset + (size + storageAlignment - 1) / storageAlignment * storageAlignment;
}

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

// A parameter of a method, and the way that it takes.
template <class P, Direction way>
struct Parameter {
    using Transfer = remoting::Transfer<std::remove_cvref_t<P>>;
    static constexpr RemoteArgument3 argument{
        Transfer::form, &storageOf<typename Transfer::Kept>, Transfer::id, 0, 0, way};

    template <class Entry>
    using InRequest = std::conditional_t<Travels(way, In), Entry, typename Transfer::Requested>;
    template <class Entry>
    using InReply = std::conditional_t<Travels(way, Out), Entry, Void>;
};

template <class... Parameters>
inline constexpr std::array<RemoteArgument3, sizeof...(Parameters)> argumentsOf = [] {
    std::array<RemoteArgument3, sizeof...(Parameters)> arguments{Parameters::argument...};
    std::uint32_t offset = 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        arguments[i].offset = static_cast<std::uint16_t>(offset);
        arguments[i].position = static_cast<std::uint8_t>(i + 1);
        offset = Behind(offset, arguments[i].storage->size);
    }
    return arguments;
}();

template <class... Parameters>
inline constexpr Signature signatureOf = [] {
    Signature signature{
        .count = sizeof...(Parameters),
        .storageSize = 0,
        .formed = 0,
        .arguments = argumentsOf<Parameters...>.data(),
        .sentRequest =
            &argumentList<Void, typename Parameters::template InRequest<typename Parameters::Transfer::Sent>...>,
        .sentReply = &argumentList<ByRef<result_t>,
                                   typename Parameters::template InReply<typename Parameters::Transfer::Sent>...>,
        .servedRequest =
            &argumentList<Void, typename Parameters::template InRequest<typename Parameters::Transfer::Received>...>,
        .servedReply = &argumentList<ByRef<result_t>,
                                     typename Parameters::template InReply<typename Parameters::Transfer::Received>...>,
    };
    for (const RemoteArgument3& argument : argumentsOf<Parameters...>) {
        signature.storageSize = Behind(argument.offset, argument.storage->size);
        if (argument.form) signature.formed |= 1u << (argument.position - 1);
    }
    static_assert(sizeof...(Parameters) <= maximumArguments);
    return signature;
}();

}  // namespace yva::remoting
