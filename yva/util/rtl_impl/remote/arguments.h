#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "serialization/describe.h"
#include "yva/util/rtl_impl/remote/host_services.h"

// How the arguments of a call travel. Both sides hold every argument in a slot of the same
// layout, and constant tables tell the host's serializer what the slots contain. All of it
// follows from the C++ type and the direction of an argument. A new kind of argument is a
// new Transfer, with a form if it needs more on its way than being written and read.
namespace yva::remoting {

// One argument of a call. Where the call is made, the fields hold
//
//                             value                      word                         handle or owner
//     number, text, vector    the caller's variable      -                            -
//     value by T*             the same, or a stand-in    whether it is there          -
//     range, view, text8      the first element          the end, or the length       -
//     record, also by T*      the caller's record        its type id                  owner
//     any                     the caller's holder        the type id of its record    -
//     any_ref                 the caller's, or a copy    the type id of its record    -
//     owned<T>*               a new holder               the type id of its record    -
//     interface, in           the object                 -                            handle
//     interface, out          the caller's place         the object that came back    handle
//
// Where the call is served, every argument has a value of the type Transfer::Kept in the memory of the call:
//
//                             value                      word                         handle or owner
//     value by T*             the value                  whether the target gets it   -
//     out any, any_ref or
//     owned<T>*               the value                  the type id that is wanted   -
//     interface, in           the object                 -                            handle
//     interface, out          the value, or null if      -                            handle
//                             nobody wants the object
//     all others              the value                  -                            -
struct ArgumentSlot {
    void* value;
    std::uint64_t word;
    union {
        std::uint64_t handle;  // stands for an object on the way
        IObject* owner;        // null, or what keeps a record alive that the serializer has made
    };
};
// A record travels as a slot: its address, its type id and its owner.
static_assert(sizeof(ArgumentSlot) == 24);

struct ArgumentMarshalContext;
struct RemoteArgument3;

// What an argument needs in the course of a call, besides being written and read. Steps that it doesn't need are null.
struct ArgumentForm {
    using Step = result_t (*)(ArgumentMarshalContext& call, const RemoteArgument3& argument, ArgumentSlot& slot);
    using End = void (*)(ArgumentMarshalContext& call, const RemoteArgument3& argument, ArgumentSlot& slot);

    // Where the call is made:
    Step send = nullptr;     // before the request is written
    Step receive = nullptr;  // after the reply was read
    End finish = nullptr;    // at the end, however the call went
    // Where it is served:
    Step prepare = nullptr;  // before the request is read
    Step accept = nullptr;   // after the request was read; refuses what the target couldn't take
    Step answer = nullptr;   // after the target has returned
};

// They are defined in forms.cpp.
namespace forms {
extern const ArgumentForm record, foreignRecord, nullableRecord, anyRecord, nullableAny, anyReference, ownedRecord,
    nullableValue, inObject, outObject, text;
}

// The entries of argument lists. Each describes a value to the serializer, and says where in the slot it is.
struct Void {  // does not travel in this direction
    static constexpr FieldEntry entry{.kind = kind::Nothing, .flags = flags::Nothing};
    static constexpr std::size_t offset = 0;
};
struct ThroughValue {  // `value` is the address of what the entry describes
    static constexpr std::size_t offset = offsetof(ArgumentSlot, value);
};
template <class T>
struct ByRef : ThroughValue {
    static constexpr FieldEntry entry{.kind = kindOf<T>.code, .flags = flags::ThroughPointer, .size = sizeof(void*)};
};
template <class T>
struct ByRef<vector_t<T>> : ThroughValue {
    static constexpr FieldEntry entry = Describe<const vector_t<T>*>::entry;
};
template <class T>
requires(Describe<T>::entry.flags == flags::FixedArray) struct ByRef<T> : ThroughValue {
    static constexpr FieldEntry entry{.kind = Describe<T>::entry.kind,
                                      .flags = flags::FixedArray | flags::ThroughPointer,
                                      .size = Describe<T>::entry.size};
};
template <class T>
struct ByRef<optional_t<T>> : ThroughValue {
    static constexpr std::uint32_t added = flags::ByPointer | optionalValueFlags<T>;
    static constexpr TypeReference reference{
        .flags = flags::OptionalValue | added, .size = sizeof(T), .operations = &operationsOf<T>};
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::OptionalReference | added,
                                      .size = sizeof(optional_t<T>),
                                      .reference = &reference};
};
template <std::derived_from<any_struct_t> T>
struct ByRef<T> : ThroughValue {
    static constexpr FieldEntry entry{
        .kind = kindOf<T>.code, .flags = flags::Owned | flags::ByPointer, .size = sizeof(any_struct_t)};
};
template <std::uint32_t serid>
struct StrPtr {  // a record on the calling side: the slot itself is its any_ref_t
    static constexpr FieldEntry entry{.kind = serid, .flags = flags::RecordHolder, .size = sizeof(any_ref_t)};
    static constexpr std::size_t offset = 0;
};
template <std::uint32_t serid>
struct StrRef : ThroughValue {  // a record on the serving side: `value` leads to its any_ref_t
    static constexpr FieldEntry entry{
        .kind = serid, .flags = flags::RecordHolder | flags::ByPointer, .size = sizeof(any_ref_t)};
};
template <class T>
struct Range {  // the caller's elements, from `value` to `word`
    static constexpr FieldEntry entry{.kind = kindOf<T>.code,
                                      .flags = flags::Sequence | (kindOf<T>.flags & flags::Record),
                                      .size = sizeof(range_t<T>),
                                      .reference = &rangeHelper<T>};
    static constexpr std::size_t offset = 0;
};
template <>
struct Range<std::uint8_t> {
    static constexpr FieldEntry entry{.kind = kind::ByteRange, .size = sizeof(range_t<std::uint8_t>)};
    static constexpr std::size_t offset = 0;
};
struct TextView {  // a text by its address and length
    static constexpr FieldEntry entry{.kind = kind::TextView, .size = sizeof(view_t<char>)};
    static constexpr std::size_t offset = 0;
};
struct ValHandle {  // an object, as its handle
    static constexpr FieldEntry entry{.kind = kind::U64, .size = sizeof(std::uint64_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, handle);
};
struct OptSerId {  // the type of record that the caller wants
    static constexpr FieldEntry entry{.kind = kind::U32, .size = sizeof(std::uint32_t)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, word);
};
struct Presence {  // whether the caller wants the value
    static constexpr FieldEntry entry{.kind = kind::Bool, .size = sizeof(bool)};
    static constexpr std::size_t offset = offsetof(ArgumentSlot, word);
};

enum class Direction : std::uint8_t { In = 1, Out = 2, InOut = 3 };
using enum Direction;

constexpr bool Travels(Direction direction, Direction way) {
    return (static_cast<int>(direction) & static_cast<int>(way)) != 0;
}

// Transfer<T> says all about a parameter of type T, T& or const T&: how the proxy
// puts it into a slot (Bind), how each side describes it to the serializer (Sent,
// Received), what the stub keeps for it (Kept), and how the target gets it (Take).
template <class T>
struct ValueTransfer {
    using Plain = std::conditional_t<std::is_enum_v<T>, std::uint32_t, T>;
    using Sent = ByRef<Plain>;
    using Received = ByRef<Plain>;
    using Requested = Void;  // what the request says about an out argument
    using Kept = T;
    static constexpr std::nullptr_t form = nullptr;  // it needs no steps
    static constexpr std::uint32_t id = 0;

    static void Bind(ArgumentSlot& slot, const T& value) { slot.value = const_cast<T*>(&value); }
    static T& Take(ArgumentSlot& slot) { return *static_cast<T*>(slot.value); }
};
template <class T>
struct Transfer : ValueTransfer<T> {};

// What the serving side keeps of a record. It starts with the reference: forms.cpp relies on that.
template <class T>
struct KeptRecord {
    any_ref_t reference{&record, T::serid, {}};
    T record;
};
template <class T>
struct RecordTransfer : ValueTransfer<T> {
    using Sent = StrPtr<T::serid>;
    using Received = StrRef<T::serid>;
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
// The module knows only the id of a record that is described elsewhere: the host has to make one.
struct KeptForeignRecord {
    any_ref_t reference;
    any_struct_t record;
};
template <Record T>
struct Transfer<T> : RecordTransfer<T> {
    static constexpr bool isForeign = !std::is_default_constructible_v<T>;
    using Kept = std::conditional_t<isForeign, KeptForeignRecord, KeptRecord<T>>;
    static constexpr const ArgumentForm* form = isForeign ? &forms::foreignRecord : &forms::record;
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

// Records of any type, in a holder or by reference.
template <>
struct Transfer<any_struct_t> : ValueTransfer<any_struct_t> {
    using Requested = OptSerId;
    static constexpr const ArgumentForm* form = &forms::anyRecord;
    static void Bind(ArgumentSlot& slot, const any_struct_t& record) {
        ValueTransfer::Bind(slot, record);
        slot.word = record.serid();
    }
};
// A record by value. The stub keeps owning it, whatever the target does with the value.
template <>
struct Transfer<borrowed_struct_t> : ValueTransfer<any_struct_t> {
    static constexpr const ArgumentForm* form = &forms::anyRecord;

    static void Bind(ArgumentSlot& slot, const borrowed_struct_t& record) {
        slot.value = const_cast<borrowed_struct_t*>(&record);
    }
    static borrowed_struct_t Take(ArgumentSlot& slot) {
        return borrowed_struct_t(*static_cast<any_struct_t*>(slot.value));
    }
};
struct KeptReference {
    any_struct_t record;
    any_ref_t reference;
};
template <>
struct Transfer<any_ref_t> : ValueTransfer<any_struct_t> {
    using Sent = StrRef<kind::Any>;
    using Requested = OptSerId;
    using Kept = KeptReference;
    static constexpr const ArgumentForm* form = &forms::anyReference;

    static void Bind(ArgumentSlot& slot, const any_ref_t& reference) {
        slot.value = const_cast<any_ref_t*>(&reference);
        slot.word = reference.serid();
    }
    static any_ref_t& Take(ArgumentSlot& slot) { return static_cast<KeptReference*>(slot.value)->reference; }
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

// All other values by a pointer that may be null.
template <class T>
struct Transfer<T*> : ValueTransfer<std::remove_const_t<T>> {
    using Requested = Presence;
    static constexpr const ArgumentForm* form = &forms::nullableValue;

    static void Bind(ArgumentSlot& slot, const T* value) {
        slot.value = const_cast<std::remove_const_t<T>*>(value);
        slot.word = value != nullptr;
    }
    static T* Take(ArgumentSlot& slot) { return slot.word != 0 ? static_cast<T*>(slot.value) : nullptr; }
};
// The target always gets a holder. Only the null flags say whether the caller wants the record.
template <>
struct Transfer<any_struct_t*> : ValueTransfer<any_struct_t> {
    static constexpr const ArgumentForm* form = &forms::nullableAny;
    static void Bind(ArgumentSlot& slot, any_struct_t* record) { slot.value = record; }
    static any_struct_t* Take(ArgumentSlot& slot) { return static_cast<any_struct_t*>(slot.value); }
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

// The caller lends elements. The serving side keeps a copy of them, and the target gets a view of that copy.
template <class T>
struct Transfer<range_t<const T>> : ValueTransfer<vector_t<T>> {
    using Sent = Range<T>;

    static void Bind(ArgumentSlot& slot, const range_t<const T>& range) {
        slot.value = const_cast<T*>(range.begin);
        slot.word = reinterpret_cast<std::uint64_t>(range.end);
    }
    static range_t<const T> Take(ArgumentSlot& slot) {
        const auto& elements = *static_cast<vector_t<T>*>(slot.value);
        return {elements.begin(), elements.end()};
    }
};
template <>
struct Transfer<view_t<const char>> : ValueTransfer<string8_t> {
    using Sent = TextView;

    static void Bind(ArgumentSlot& slot, const view_t<const char>& text) {
        slot.value = const_cast<char*>(text.data);
        slot.word = text.size;
    }
    static view_t<const char> Take(ArgumentSlot& slot) {
        const auto& text = *static_cast<string8_t*>(slot.value);
        return {text.data(), text.size()};
    }
};

// Texts travel with their terminating zero, those of 16-bit units as numbers.
template <class Character>
using TextUnits = Transfer<range_t<const std::conditional_t<sizeof(Character) == 1, char, std::uint16_t>>>;
template <class Character>
requires std::is_same_v<Character, char> || std::is_same_v<Character, char16_t>
struct Transfer<const Character*> : TextUnits<Character> {
    static constexpr const ArgumentForm* form = &forms::text;
    static constexpr std::uint32_t id = sizeof(Character);

    static void Bind(ArgumentSlot& slot, const Character* text) {
        const Character* end = text ? text + std::char_traits<Character>::length(text) + 1 : nullptr;
        slot.value = const_cast<Character*>(text);
        slot.word = reinterpret_cast<std::uint64_t>(end);
    }
    static const Character* Take(ArgumentSlot& slot) {
        const auto units = TextUnits<Character>::Take(slot);
        return units.begin == units.end ? nullptr : reinterpret_cast<const Character*>(units.begin);
    }
};

// How a value for an argument is built in the memory of a call.
struct Storage {
    std::uint32_t size;
    void (*construct)(void* memory);  // null: a number, which starts as zero
    void (*destroy)(void* value);     // null: not needed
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

// One parameter of a method, for the code that handles all of them.
struct RemoteArgument3 {
    const ArgumentForm* form;
    const Storage* storage;
    std::uint32_t id;       // of the interface or the record; for a text, the size of its units
    std::uint16_t offset;   // of its value, in the memory of a call
    std::uint8_t position;  // the result is argument 0
    Direction direction;
};

// All methods with the same parameters share one of these.
struct Signature {
    std::uint32_t count;  // of the parameters
    std::uint32_t storageSize;
    std::uint32_t formed;  // bit i: the i-th of them has a form
    const RemoteArgument3* arguments;
    // Calls the method at this position of the target's interface.
    result_t (*call)(IObject* target, std::size_t position, ArgumentSlot* arguments);
    // The argument lists of both sides, described like records.
    const TypeDescriptor* sentRequest;
    const TypeDescriptor* sentReply;
    const TypeDescriptor* servedRequest;
    const TypeDescriptor* servedReply;
};

inline constexpr std::size_t maximumArguments = 9;
inline constexpr std::size_t storageAlignment = 16;

// Where the next value starts, after one of this size.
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

// A parameter of a method with its direction.
template <class P, Direction way>
struct Parameter {
    using Type = P;
    using Transfer = remoting::Transfer<std::remove_cvref_t<P>>;
    static constexpr RemoteArgument3 argument{
        Transfer::form, &storageOf<typename Transfer::Kept>, Transfer::id, 0, 0, way};
    static constexpr bool hasForm = !std::is_null_pointer_v<decltype(Transfer::form)>;

    // Its entries in the four argument lists.
    using SentRequest = std::conditional_t<Travels(way, In), typename Transfer::Sent, typename Transfer::Requested>;
    using SentReply = std::conditional_t<Travels(way, Out), typename Transfer::Sent, Void>;
    using ServedRequest =
        std::conditional_t<Travels(way, In), typename Transfer::Received, typename Transfer::Requested>;
    using ServedReply = std::conditional_t<Travels(way, Out), typename Transfer::Received, Void>;
};

template <class... Parameters>
inline constexpr std::array<RemoteArgument3, sizeof...(Parameters)> argumentsOf = [] {
    static_assert(sizeof...(Parameters) <= maximumArguments);
    static_assert((0u + ... + Behind(0, Parameters::argument.storage->size)) <= UINT16_MAX);
    std::array<RemoteArgument3, sizeof...(Parameters)> arguments{Parameters::argument...};
    std::uint32_t offset = 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        arguments[i].offset = static_cast<std::uint16_t>(offset);
        arguments[i].position = static_cast<std::uint8_t>(i + 1);
        offset = Behind(offset, arguments[i].storage->size);
    }
    return arguments;
}();

// One function calls all methods with the same parameters. It makes the pointer to the method from its position. In the
// C++ ABI of this platform, a pointer to a virtual method is its offset in the virtual table plus 1. The three methods
// of IObject come first there.
template <class... Parameters>
result_t CallMethod(IObject* target, std::size_t position, ArgumentSlot* arguments) {
    struct {
        std::size_t place, adjustment;
    } const pointer{1 + (3 + position) * sizeof(void*), 0};
    const auto method = std::bit_cast<result_t (IObject::*)(typename Parameters::Type...)>(pointer);
    return [&]<std::size_t... index>(std::index_sequence<index...>) {
        return (target->*method)(Parameters::Transfer::Take(arguments[index])...);
    }
    (std::index_sequence_for<Parameters...>());
}

template <class... Parameters>
inline constexpr Signature signatureOf = [] {
    Signature signature{
        .count = sizeof...(Parameters),
        .storageSize = 0,
        .formed = 0,
        .arguments = argumentsOf<Parameters...>.data(),
        .call = &CallMethod<Parameters...>,
        .sentRequest = &argumentList<Void, typename Parameters::SentRequest...>,
        .sentReply = &argumentList<ByRef<result_t>, typename Parameters::SentReply...>,
        .servedRequest = &argumentList<Void, typename Parameters::ServedRequest...>,
        .servedReply = &argumentList<ByRef<result_t>, typename Parameters::ServedReply...>,
    };
    for (const RemoteArgument3& argument : argumentsOf<Parameters...>) {
        signature.storageSize = Behind(argument.offset, argument.storage->size);
    }
    [[maybe_unused]] int bit = 0;
    ((signature.formed |= Parameters::hasForm << bit++), ...);
    return signature;
}();

}  // namespace yva::remoting
