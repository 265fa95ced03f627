/*
 * Calls methods through proxies that a host connection makes for targets in the same process, then
 * compares what the target saw with what the caller got back. One Target serves most tests: it
 * notes in `seen` what reached it, and its `change` function lets a test decide what happens to
 * records. Refusals show in the result code and in the first line that the host's tracer has
 * gathered since it was last emptied. Two later tests use the storage of arguments and the
 * serializer directly, and the last one asks for a method that no call carries.
 */
#include "tests/definitions/arguments/arguments.h"

#include <gtest/gtest.h>

#include <functional>

#include "components/cloud_reputation/requests.h"
#include "components/feature_services/vpn.h"
#include "host/connection.h"
#include "tests/support/module.h"

// Special rules for some forms of arguments: the meaning of null, and what one side must not do with the records of the
// other. methods_test.cpp shows that all forms arrive.
namespace {

using namespace arguments;
using yva::any_ref_t;
using yva::any_struct_t;
using yva::result_t;
using yva::result::CallFailed;
using yva::result::Ok;
using yva::result::ReplyFailed;
using Bytes16 = std::array<std::uint8_t, 16>;
using Bytes20 = std::array<std::uint8_t, 20>;
using Texts = yva::vector_t<yva::string16_t>;

// In the C++ ABI of this platform, a type with its own copy constructor or destructor is passed by
// address, even if it would fit into registers. Adding one here would change how the value
// travels, although the declarations of the methods stay the same.
static_assert(std::is_trivially_copy_constructible_v<yva::optional_t<std::int64_t>> &&
                  std::is_trivially_destructible_v<yva::optional_t<std::int64_t>>,
              "compiled hosts pass it in two registers");

// Remembers its arguments, and answers as the test wants.
struct Target final : host::Service<IArguments> {
    result_t TakeRecords(const any_struct_t&, const any_ref_t&, any_ref_t) override { return Ok; }
    // `change` must be set before a call arrives here, because an empty std::function throws when
    // it is called.
    result_t ChangeRecords(any_struct_t& record, any_ref_t& reference) override {
        return change(record, reference), Ok;
    }
    // The types are noted as they arrive, with 0 for an empty record. `other` is used without a
    // check: when the test passes nullptr for it, 0 is expected here too, so the target gets an
    // empty record in its place. A reference that leads to a record must lead to a Point.
    result_t FillRecords(any_struct_t& record, any_ref_t& reference, any_struct_t* other) override {
        seen = {record.serid(), static_cast<std::uint32_t>(reference.typeId), other->serid()};
        if (reference.record) static_cast<Point*>(reference.record)->x = 5;
        return Ok;
    }
    result_t TakeRanges(yva::range_t<const std::uint8_t>, const yva::range_t<const std::uint8_t>&,
                        yva::range_t<const std::uint16_t>, yva::range_t<const Point>,
                        yva::view_t<const char>) override {
        return Ok;
    }
    result_t PassArrays(const Bytes16&, const yva::optional_t<Bytes16>&, Bytes16&, Bytes16&) override { return Ok; }
    // The added text shows that changes travel back: the caller's empty list has one entry after
    // the call.
    result_t TakeValuesOrNull(const std::uint64_t* number, const Bytes20* bytes, Texts* texts) override {
        if (texts) texts->push_back(u"more");
        return seen = {number != nullptr, bytes != nullptr, texts != nullptr}, Ok;
    }
    result_t FillPlacesOrNull(std::uint32_t* number, yva::vector_t<any_struct_t>* records, Point* point) override {
        if (number) *number = 7;
        return seen = {number != nullptr, records != nullptr, point != nullptr}, Ok;
    }
    result_t TakeCopies(yva::string16_t, Point, yva::optional_t<std::int64_t>, const std::uint32_t&) override {
        return Ok;
    }
    result_t PassObjects(yva::IObject* object, yva::IObject** place) override {
        return seen = {object != nullptr, place != nullptr}, Ok;
    }
    // Since this answers Ok, the NotCarried and MethodNotFound of the last test can't come from
    // the target.
    result_t Method9() override { return Ok; }
    result_t Run() override { return Ok; }

    // Keeps the values of the latest call that noted something. A test that expects a call not to
    // arrive has to empty it first, or it would find the values of the call before.
    std::vector<std::uint32_t> seen;
    std::function<void(any_struct_t&, any_ref_t&)> change;
};

class ArgumentsTest : public testing::Test {
protected:
    using Seen = std::vector<std::uint32_t>;

    // The connection is built from the host, and the proxy from the connection and the target, so
    // they have to be declared in this order. They are destroyed the other way round, the proxy
    // first and the host last.
    host::Host host_{test::module};
    Target target_;
    host::Connection connection_{host_};
    yva::intrusive_ptr<IArguments> proxy_ = connection_.Connect<IArguments>(&target_);
};

TEST_F(ArgumentsTest, AreNullAtTheTargetIfTheCallerLeavesThemOut) {
    const std::uint64_t number = 1;
    const Bytes20 bytes{};
    Texts texts;
    std::uint32_t answer = 0;
    EXPECT_EQ(proxy_->TakeValuesOrNull(&number, &bytes, &texts), Ok);
    EXPECT_EQ(target_.seen, (Seen{1, 1, 1}));
    EXPECT_EQ(texts.size(), 1u);
    // Null is told for each argument on its own: with only the middle one given, the target notes
    // 0, 1, 0.
    EXPECT_EQ(proxy_->TakeValuesOrNull(nullptr, &bytes, nullptr), Ok);
    EXPECT_EQ(target_.seen, (Seen{0, 1, 0}));
    EXPECT_EQ(proxy_->FillPlacesOrNull(&answer, nullptr, nullptr), Ok);
    EXPECT_EQ(target_.seen, (Seen{1, 0, 0}));
    EXPECT_EQ(answer, 7u);
    EXPECT_EQ(proxy_->FillPlacesOrNull(nullptr, nullptr, nullptr), Ok);
    EXPECT_EQ(proxy_->PassObjects(nullptr, nullptr), Ok);
    EXPECT_EQ(target_.seen, (Seen{0, 0}));

    // An empty range isn't null.
    std::uint32_t nulls = 1;
    // Reads the word at the end of the request, which must be 0 if no argument is null. `nulls`
    // starts at 1, so the check also fails if no request passes here.
    connection_.client.Watch([&](std::uint32_t, const yva::rope_v1::Node& request, const yva::rope_v1::Node&) {
        yva::remoting::SequentialRopeStreamReader reader;
        reader.Assign(request);
        reader.ReadTrailingWord(nulls);
    });
    EXPECT_EQ(proxy_->TakeRanges({}, {}, {}, {}, {}), Ok);
    EXPECT_EQ(nulls, 0u);
}

TEST_F(ArgumentsTest, AreRefusedWhereNullIsNeededButNotSupported) {
    host::Connection connection(host_, {.nulls = false});
    const auto proxy = connection.Connect<IArguments>(&target_);
    const std::string refusal = " a nullptr pointer is not supported on the given connection.";
    const std::uint64_t number = 1;
    std::uint32_t answer = 0;
    yva::vector_t<any_struct_t> records;
    Point point;
    // What the tracer has gathered so far must go, because `expect` looks at the first line only.
    std::ignore = host_.tracer.TakeLines();
    // Takes the lines and empties `seen`, so that the next case starts afresh. An empty `seen`
    // means that the call was refused before the target ran.
    const auto expect = [&](const std::string& line, const Seen& seen) {
        EXPECT_EQ(host_.tracer.TakeLines().at(0), "YVA remoting: " + line + refusal);
        EXPECT_EQ(std::exchange(target_.seen, {}), seen);
    };
    EXPECT_EQ(proxy->TakeValuesOrNull(&number, nullptr, nullptr), CallFailed);
    expect("Passing", {});
    // A record that only comes back is read and dropped.
    EXPECT_EQ(proxy->FillPlacesOrNull(&answer, &records, nullptr), Ok);
    // The third 1 is the point that the caller left out: the target still gets a place to fill.
    EXPECT_EQ(std::exchange(target_.seen, {}), (Seen{1, 1, 1}));
    // The target is no IPoints behind this cast, so the call must not reach it. It is refused on
    // the caller's side, while the arguments are passed.
    EXPECT_EQ(connection.Connect(reinterpret_cast<IPoints*>(&target_))->ChangeOrNull(1, nullptr), CallFailed);
    expect("Passing", {});
    // Only the target's side notices that there is no place for it.
    EXPECT_EQ(proxy->FillPlacesOrNull(&answer, nullptr, &point), ReplyFailed);
    // Unlike after "Passing", the target has run here: it saw a number and a point but no records.
    // So ReplyFailed doesn't mean that the method had no effect.
    expect("Returning", {1, 0, 1});
    EXPECT_EQ(proxy->FillPlacesOrNull(&answer, &records, &point), Ok);
}

TEST_F(ArgumentsTest, AreNewRecordsOfTheTypeThatTheCallerHas) {
    Point point;
    any_struct_t record = any_struct_t::Create(NamedPoint::typeDescriptor, nullptr, &host_.allocator);
    any_ref_t reference{&point, Point::serid, {}};
    EXPECT_EQ(proxy_->FillRecords(record, reference, nullptr), Ok);
    // The target sees the types that the caller's records have, although their contents are its
    // own to fill. The last 0 is the place that the caller left out.
    EXPECT_EQ(target_.seen, (Seen{NamedPoint::serid, Point::serid, 0}));
    EXPECT_EQ(reference.record, &point);
    // The 5 that the target wrote arrives in the caller's own point, and the reference still leads
    // there.
    EXPECT_EQ(point.x, 5u);
    record.Reset();
    reference = {};
    // The same empty record serves as the first and the last argument, and an empty reference
    // stands between them, so the target notes 0 three times.
    EXPECT_EQ(proxy_->FillRecords(record, reference, &record), Ok);
    EXPECT_EQ(target_.seen, (Seen{0, 0, 0}));
}

TEST_F(ArgumentsTest, ReferToTheCallersRecordOrToNone) {
    Point point, other;
    NamedPoint named;
    any_struct_t record;
    any_ref_t reference;
    // Sets the reference and empties the tracer before each call, so that no case depends on the
    // one before. `work` gets the reference that the target received, not the caller's.
    const auto change = [&](auto work) {
        reference = {&point, Point::serid, {}};
        target_.change = [=](any_struct_t&, any_ref_t& received) { work(received); };
        std::ignore = host_.tracer.TakeLines();
        return proxy_->ChangeRecords(record, reference);
    };
    EXPECT_EQ(change([](any_ref_t& received) { static_cast<Point*>(received.record)->x = 3; }), Ok);
    EXPECT_EQ(point.x, 3u);
    EXPECT_EQ(reference.record, &point);
    // Setting the reference to null is the one change of where it leads that is accepted, and the
    // caller's reference becomes null too.
    EXPECT_EQ(change([](any_ref_t& received) { received.record = nullptr; }), Ok);
    EXPECT_EQ(reference.record, nullptr);

    const auto expectRefusal = [&](result_t code) {
        EXPECT_EQ(code, ReplyFailed);
        EXPECT_EQ(host_.tracer.TakeLines().at(0),
                  "YVA remoting: An in-out parameter of the pointer type must not be modified to point to another "
                  "object.");
        EXPECT_EQ(reference.record, &point);
    };
    expectRefusal(change([&](any_ref_t& received) { received.record = &other; }));
    // The record stays the same here and only its type changes, which is refused as well.
    expectRefusal(change([](any_ref_t& received) { received.typeId = NamedPoint::serid; }));
    reference = {};
    // A reference that was empty may not lead to a record afterwards either, and the caller's
    // stays empty.
    target_.change = [&](any_struct_t&, any_ref_t& received) { received = {&other, Point::serid, {}}; };
    EXPECT_EQ(proxy_->ChangeRecords(record, reference), ReplyFailed);
    EXPECT_EQ(reference.record, nullptr);
}

// The value shares the record with the call. Whatever the target does with it, the record is destroyed once.
TEST_F(ArgumentsTest, CanBeARecordByValue) {
    struct Target final : host::Service<cloud_reputation::IObjectSender> {
        result_t Send(yva::borrowed_struct_t record) override {
            seen = static_cast<NamedPoint*>(record.object)->name;
            // The two ways in which a target can give up its value: moving it to a place that
            // outlives the call, or overwriting it with another one.
            if (moves) {
                kept = std::move(record);
            } else {
                record = yva::borrowed_struct_t(other);
            }
            return Ok;
        }
        yva::string16_t seen;
        bool moves = true;
        any_struct_t other;
        yva::borrowed_struct_t kept;
    } target;
    const auto proxy = connection_.Connect<cloud_reputation::IObjectSender>(&target);
    const any_struct_t record = any_struct_t::Create(NamedPoint::typeDescriptor, nullptr, &host_.allocator);
    target.other = record;
    static_cast<NamedPoint*>(record.object())->name = u"a text that needs memory";
    // Counted after the text has been set, since that takes memory too. Each call must then leave
    // as many blocks as it found: more would be a leak, fewer would mean that something of the
    // caller's was freed.
    const long blocks = host_.allocator.blocks();
    for (const bool moves : {true, false}) {
        target.moves = moves;
        EXPECT_EQ(proxy->Send(yva::borrowed_struct_t(record)), Ok);
        EXPECT_EQ(target.seen, u"a text that needs memory");
        EXPECT_NE(target.kept.object, record.object());
        EXPECT_EQ(host_.allocator.blocks(), blocks);
    }
}

TEST_F(ArgumentsTest, CanBeRecordsThatOnlyTheHostDescribes) {
    using Interface = feature_services::IFeature_e9f712df;
    using Record = feature_services::Record_ad772f25;
    struct Target final : host::Service<Interface> {
        result_t Method0(Record& record, bool& flag) override {
            // Record is only a name for the module, while Connection_ad772f25 has the members.
            // Both sides of the call need this cast to reach the text.
            reinterpret_cast<Connection_ad772f25&>(record).text = yva::string16_t(u"a text that needs memory");
            return flag = true, Ok;
        }
    } target;
    Connection_ad772f25 record;
    auto& unknown = *static_cast<Record*>(static_cast<void*>(&record));
    bool flag = false;
    EXPECT_EQ(connection_.Connect<Interface>(&target)->Method0(unknown, flag), Ok);
    EXPECT_EQ(record.text, u"a text that needs memory");

    // This host gets its functions directly and not from test::module, and it has no description
    // of the record. The call therefore fails before the target can set the flag, which is false
    // again for that reason.
    host::Host other({yvaGetObjectFactory, yvaCanUnloadModule});
    host::Connection connection(other);
    const auto proxy = connection.Connect<Interface>(&target);
    flag = false;
    std::ignore = other.tracer.TakeLines();
    EXPECT_EQ(proxy->Method0(unknown, flag), CallFailed);
    EXPECT_FALSE(flag);
    EXPECT_EQ(other.tracer.TakeLines().at(0), "YVA remoting: no metainfo for serid ad772f25");
}

TEST_F(ArgumentsTest, AreReleasedLastToFirstAfterACall) {
    using namespace yva::remoting;
    struct : host::Service<yva::IAllocator> {
        void* Allocate(std::uint64_t size) override { return std::malloc(size); }
        void* Unused() override { return nullptr; }
        void Free(void* block) override {
            freed.push_back(block);
            std::free(block);
        }
        std::vector<void*> freed;
    } allocator;
    using Numbers = yva::vector_t<std::uint32_t>;
    // Two parameters that only go to the target. Their vectors lie in `memory`, which has room for
    // just these two, and are reached through slots 1 and 2.
    const Signature& signature = signatureOf<Parameter<const Numbers&, In>, Parameter<const Numbers&, In>>;
    ArgumentsAbstractionSupplies supplies;
    ArgumentSlot slots[3];
    alignas(storageAlignment) std::byte memory[2 * sizeof(Numbers)];
    std::vector<void*> expected;
    {
        CallAbstraction6 call(supplies, nullptr, signature, slots, memory);
        // Filled from the last to the first, so that `expected` has the order in which the end of
        // `call` must free the blocks: slot 2, then slot 1. Both blocks exist at the same time, so
        // their addresses differ.
        for (const std::size_t position : {2, 1}) {
            auto& numbers = *static_cast<Numbers*>(slots[position].value);
            numbers = Numbers::WithRoom(1, yva::abi_v1_allocator(&allocator));
            expected.push_back(numbers.data());
        }
    }
    EXPECT_EQ(allocator.freed, expected);
}

// For calls that are written by hand.
TEST_F(ArgumentsTest, CanBeWrittenAndReadAsBytes) {
    using namespace yva::remoting;
    ArgumentsAbstractionSupplies supplies;
    supplies.Init(host_.services(true));
    // Describes the slots in their order, a text and then a number. The arrays of slots below must
    // follow it, as a slot holds just an address.
    const yva::TypeDescriptor* list = &argumentList<ByRef<yva::string16_t>, ByRef<std::uint32_t>>;
    yva::string16_t text(u"a text that needs memory");
    std::uint32_t number = 7;
    const ArgumentSlot sent[] = {{&text, 0, {}}, {&number, 0, {}}};
    SerializedArguments written(supplies);
    ASSERT_EQ(written.Write(sent, list), Ok);
    const std::size_t size = written.bytes().size();

    struct Case {
        const char* name;
        std::size_t size;
        result_t code;
        std::size_t left;
    };
    // Reading moves the start of the data past what it has used, so 3 added bytes are left over.
    // If it fails, the data stays as it was: all size - 1 bytes are still there.
    const Case cases[] = {
        {"all of them", size, Ok, 0},
        {"followed by something else", size + 3, Ok, 3},
        {"cut short", size - 1, yva::result::InvalidArgument, size - 1},
        {"nothing", 0, yva::result::InvalidArgument, 0},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        std::vector<std::uint8_t> bytes(written.bytes().begin(), written.bytes().end());
        bytes.resize(each.size);
        yva::string16_t readText;
        std::uint32_t readNumber = 0;
        ArgumentSlot received[] = {{&readText, 0, {}}, {&readNumber, 0, {}}};
        std::span<const std::uint8_t> data(bytes);
        EXPECT_EQ(Deserialize(supplies.serializer.get(), received, list, data, ISerializer::ReadArguments), each.code);
        EXPECT_EQ(data.size(), each.left);
        if (each.code != Ok) continue;
        EXPECT_EQ(readText, text);
        EXPECT_EQ(readNumber, number);
    }
    // This comes last because the cases above need the serializer. Without one, writing is refused
    // with a code.
    supplies.serializer = nullptr;
    EXPECT_EQ(SerializedArguments(supplies).Write(sent, list), yva::result::NotSupported);
}

TEST_F(ArgumentsTest, OfAMethodWithoutACallGoNowhere) {
    EXPECT_EQ(proxy_->Method9(), yva::result::NotCarried);
    yva::rope_v1::Writer reply;
    const yva::rope_v1::Node nothing;
    // This request goes past the proxy with the number 9, and the other side refuses it too.
    EXPECT_EQ(connection_.client.SendReceive(1, 9, &nothing, &reply), yva::result::MethodNotFound);
}

}  // namespace
