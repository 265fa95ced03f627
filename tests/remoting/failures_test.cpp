/*
 * Runs the stubs and proxies of the remoting module with services that fail on demand, and checks
 * the result code and trace lines of each failure. The fixture wraps the host's real serializer
 * and replaces its connection and marshaller with one fake. All of them read the same Faults, so a
 * test assigns faults_, makes a call and compares. Stubs and proxies take their services from
 * record_, so changes to record_ have to come before they are created. Requests and replies are
 * written out byte by byte, lowest byte first, with a word of null flags at the end. Later tests
 * make full round trips through host::Connection, or replace the allocator, the tracer or the
 * target.
 */
#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "components/application_control/application_control.h"
#include "components/authentication/authentication.h"
#include "components/performance_tools/performance_tools.h"
#include "components/unwanted_products/unwanted_products.h"
#include "host/connection.h"
#include "tests/definitions/arguments/arguments.h"
#include "tests/support/module.h"
#include "yva/rtl/text.h"

// What a call answers, and what the trace says, if one of the host's services fails.
namespace {

using namespace yva::remoting;
using antimalware::unwanted_products::IUnwantedProductRegistry;
using antimalware::unwanted_products::IUnwantedProductRegistryEventsSubscription;
using performance_tools::IShellLinkResolver;
using yva::result_t;
using yva::result::CallFailed;
using yva::result::Code;
using yva::result::Ok;
using yva::result::OutOfMemory;
using yva::result::ReplyFailed;

// Gives the four bytes of the number as they lie in memory. On a little-endian machine
// Word(0x80000045) is 45 00 00 80, which is the order that the requests and replies written out by
// hand use as well.
std::string Word(std::uint32_t word) {
    return {reinterpret_cast<const char*>(&word), sizeof(word)};
}

// The defaults mean that nothing fails. Tests assign a whole new value with designated
// initializers, so a fault that isn't named goes back to its default and nothing is left over from
// the step before.
struct Faults {
    // The last two have a second use: marshal is also the result of beginning an impersonation and
    // of creating a stub handle, and unmarshal that of ending an impersonation and of creating a
    // proxy.
    result_t serialize = Ok, deserialize = Ok, send = Ok, marshal = Ok, unmarshal = Ok;
    std::uint32_t unread = 0;                               // how many bytes the serializer leaves over
    std::string reply = {};                                 // of a connection
    // Zero stands for nothing hidden. Any other value also makes CreateProxy succeed without
    // giving a proxy.
    std::uint32_t hidden = 0;                               // an interface that is not offered
    result_t refusal = yva::result::InterfaceNotSupported;  // what a query for it answers
    bool throws = false;                          // instead of writing a reply, and at the end of an impersonation
    const yva::any_ref_t* replacement = nullptr;  // a record that the serializer makes for the second argument
    yva::IObject* owner = nullptr;                // of what the serializer has read when it throws
};

// Passes calls on to the real serializer unless Faults says otherwise. It keeps a reference to
// Faults, not a copy, so an assignment to the fixture's faults_ takes effect with the next call,
// even for stubs that exist already.
class FaultySerializer final : public host::Service<ISerializer> {
public:
    FaultySerializer(ISerializer& serializer, Faults& faults) : serializer_(serializer), faults_(faults) {}
    result_t SerializeInto(const Target*, std::uint32_t, std::uint8_t**, std::uint32_t*, std::uint32_t) override {
        return yva::result::NotImplemented;
    }
    // The outputs get garbage and a size of 5000 before anything can fail, so code that reads or
    // frees them after an error or an exception would stumble over them. The allocator is noted
    // first, so that calls that fail count too.
    result_t Serialize(const void* object, const yva::TypeDescriptor* type, yva::IAllocator* allocator,
                       std::uint8_t** data, std::uint32_t* size) override {
        allocators.insert(allocator);
        *data = static_cast<std::uint8_t*>(test::garbage);
        *size = 5000;
        if (faults_.throws) throw std::bad_alloc();
        if (yva::Failed(faults_.serialize)) return faults_.serialize;
        *data = nullptr;
        // A code such as False is neither a failure nor Ok. It leaves no data but still the size
        // of 5000, which the caller has to ignore.
        if (faults_.serialize != Ok) return faults_.serialize;
        return serializer_.Serialize(object, type, allocator, data, size);
    }
    // The faults are tried in a fixed order: a plain error comes before anything is read, and the
    // exception comes after an owner has been stored. Only after a real read are the size and the
    // record tampered with.
    result_t Deserialize(const ByteRange* data, Target* target, std::uint32_t* size, std::uint32_t flags) override {
        if (yva::Failed(faults_.deserialize)) return faults_.deserialize;
        if (faults_.owner) {
            // The target now holds a counted reference although the call ends in an exception.
            // Whoever provided the target has to release it, and the tests see that in the owner's
            // count.
            target->owner = faults_.owner;
            faults_.owner->AddRef();
            throw std::bad_alloc();
        }
        const result_t code = serializer_.Deserialize(data, target, size, flags);
        *size -= faults_.unread;
        if (faults_.replacement) {
            // Index 2 is the second argument, as the arguments count from 1 here. Bits in the word
            // of null flags follow the same numbering: 2 marks the first argument and 4 the
            // second.
            ArgumentSlot& slot = static_cast<ArgumentSlot*>(target->object)[2];
            // A field with the flag RecordHolder keeps the reference in the slot itself. For other
            // fields the slot's value points to it, so writing to the wrong one of the two would
            // overwrite something else.
            const bool isSlot = target->type->fields[2].flags == yva::flags::RecordHolder;
            *static_cast<yva::any_ref_t*>(isSlot ? &slot : slot.value) = *faults_.replacement;
        }
        return code;
    }
    std::set<yva::IAllocator*> allocators;  // that it was called with

private:
    ISerializer& serializer_;
    Faults& faults_;
};

// A connection and its marshaller, or the context of a call.
class FaultyConnection final : public host::ConnectionBase, public IImpersonation {
public:
    explicit FaultyConnection(Faults& faults) : faults_(faults) {}

    // Both bases declare the counting methods, so they are overridden here to lead to the one
    // count of ConnectionBase, whichever base a caller holds.
    std::uint32_t AddRef() override { return ConnectionBase::AddRef(); }
    std::uint32_t Release() override { return ConnectionBase::Release(); }
    // The hidden interface is compared first, so it wins over those that the class does have. If
    // the refusal is Ok, the answer is success with a null pointer and no reference is added. If
    // it is a failure, the pointer is garbage, so that nobody can rely on it being null.
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        *out = iid == faults_.hidden                                    ? nullptr
               : iid == IImpersonation::iid                             ? static_cast<IImpersonation*>(this)
               : iid == IObjectMarshaller::iid || iid == queryContextId ? static_cast<IObjectMarshaller*>(this)
                                                                        : static_cast<void*>(nullptr);
        if (!*out) {
            const result_t code = iid == faults_.hidden ? faults_.refusal : yva::result::InterfaceNotSupported;
            if (yva::Failed(code)) *out = test::garbage;
            return code;
        }
        AddRef();
        return Ok;
    }
    // The reply is filled in even if the send fails, so a test of a failing send chooses an empty
    // one itself. What was sent is ignored.
    result_t SendReceive(std::uint64_t, std::uint16_t, std::uint64_t, const std::uint8_t*,
                         yva::vector_t<std::uint8_t>* reply) override {
        reply->resize(faults_.reply.size());
        std::ranges::copy(faults_.reply, reply->begin());
        return faults_.send;
    }
    result_t MarshalObject(std::uint32_t, void*, std::uint64_t*) override { return faults_.marshal; }
    result_t UnmarshalObject(std::uint64_t, std::uint32_t, void** object) override {
        *object = test::garbage;
        return faults_.unmarshal;
    }
    // The handle 9 reappears in the replies that the tests on queries expect.
    result_t CreateStubHandle(std::uint32_t, void*, std::uint64_t* handle) override {
        *handle = 9;
        return faults_.marshal;
    }
    // There are three outcomes: garbage with an error, this object with success, or null with
    // success if an interface is hidden. The caller has to tell the last one from a proxy that was
    // really made.
    result_t CreateProxy(std::uint64_t, std::uint32_t, void** proxy) override {
        *proxy = yva::Failed(faults_.unmarshal) ? test::garbage : faults_.hidden == 0 ? this : nullptr;
        return faults_.unmarshal;
    }
    result_t Begin() override { return faults_.marshal; }
    result_t End() override { return faults_.throws ? throw std::bad_alloc() : faults_.unmarshal; }

private:
    Faults& faults_;
};

// The members are declared in the order in which they need each other: connection_ and serializer_
// refer to faults_, so it is created before them and destroyed after them.
class FailuresTest : public testing::Test {
protected:
    FailuresTest() {
        record_ = host_.services(true);
        // The wrapper has to take the real serializer before the record is pointed at the wrapper.
        // In the other order it would pass its calls on to itself.
        serializer_.emplace(*record_.serializer, faults_);
        record_.serializer = &*serializer_;
        record_.connection = &connection_;
        record_.marshaller = &connection_;
        // Drops what the trace has gathered so far, so that the first Lines() of a test shows only
        // what the test caused.
        std::ignore = host_.tracer.TakeLines();
    }
    // The context points at record_ as it is at this moment. A test that takes a service away does
    // so first and then asks for a new proxy. Its calls go to connection_, where faults_.reply is
    // the answer.
    template <class Interface>
    yva::intrusive_ptr<Interface> Proxy() {
        const CreationContext context{&record_, CreationContext::Kind};
        yva::intrusive_ptr<Interface> proxy;
        host_.FindFactory(Interface::iid)->CreateProxy(Interface::iid, &context, handle, proxy.Receive());
        return proxy;
    }
    // The factory gives a plain IObject, which is then asked for the facet with Dispatch. The stub
    // holds a reference to the target, so a test that counts references has to take its starting
    // value after this call.
    yva::intrusive_ptr<IObjectStub3> Stub(std::uint32_t iid, yva::IObject* target) {
        const CreationContext context{&record_, CreationContext::Kind};
        yva::intrusive_ptr<yva::IObject> stub;
        yva::intrusive_ptr<IObjectStub3> facet;
        host_.FindFactory(iid)->CreateStub(iid, &context, target, stub.Receive());
        stub->QueryInterface(IObjectStub3::iid, facet.Receive());
        return facet;
    }
    // The trace, without the places in the sources.
    std::vector<std::string> Lines() {
        std::vector<std::string> lines = host_.tracer.TakeLines();
        // Only a path with a line number at the very start is replaced, so the expected lines
        // don't change whenever a source file does.
        for (std::string& line : lines) line = std::regex_replace(line, std::regex("^yva/[^:]*:[0-9]+"), "FILE");
        return lines;
    }

    // The two highest bits are set and the rest is 42, which the trace shows as Cr-Wh-42. A handle
    // without those bits looks different there: 7 is shown as Lc-If-7.
    static constexpr std::uint64_t handle = std::uint64_t{3} << 62 | 42;
    // Fits method 0 of IShellLinkResolver only, because the method and the interface are part of
    // the text.
    static constexpr const char* tail = ". methodId = 0, interface = 1598976331, staticAttr = 0, handle = Cr-Wh-42";

    host::Host host_{test::module};
    Faults faults_;
    FaultyConnection connection_{faults_};
    std::optional<FaultySerializer> serializer_;
    CreationRecord record_;
};

// Goes through the steps of a call in a proxy and breaks one at a time. Trouble before a reply is
// there gives 0x80020224, and a reply that can't be used gives 0x80020226. Null flags that can't
// be read are the exception, as they give 0x80020224 too. A send that itself reports ReplyFailed
// keeps that code.
TEST_F(FailuresTest, OfTheCallingSide) {
    struct Case {
        Faults faults;
        std::uint32_t code;
        std::string line;
    };
    // The 17 bytes are a result of 4, a record of 9 and null flags of 4. The proxy deserializes
    // what follows the result, 13 bytes, so with two unread the trace says 11 of 13. The length is
    // passed explicitly because the text begins with a zero.
    const std::string good = std::string(
        "\0\0\0\0"
        "\1"
        "\0\0\0\0"
        "\0\0\0\0"
        "\0\0\0\0",
        17);  // a result, a record, no nulls
    // One byte says that there is no record, and four are the null flags. After a result of 0 this
    // is an error, while after 0x80000045 the proxy just returns that code and traces nothing.
    const std::string noRecord(5, '\0');
    const std::string text = "YVA remoting, SyncMethodProxy5: ";
    const Case cases[] = {
        {{.reply = good}, 0, ""},
        {{.serialize = OutOfMemory},
         0x80020224,
         text + "Serialization of input arguments failed, errCode = 0x80000041 (Out of memory)" + tail},
        {{.send = Code(0x80000045), .reply = ""},
         0x80020224,
         text + "SendReceive failed, errCode = 0x80000045 (Access denied)" + tail},
        {{.send = ReplyFailed, .reply = ""},
         0x80020226,
         text + "SendReceive failed, errCode = 0x80020226 (Unknown result code)" + tail},
        {{.reply = ""}, 0x80020226, text + "Illegal reply size = 0" + tail},
        {{.reply = "abc"},
         0x80020224,
         text +
             "Cannot append a collection of null flags to the serialized arguments. errCode = 0x8000005c (Invalid "
             "size)" +
             tail},
        {{.reply = good.substr(0, 13) + std::string("\0\0\0\x80", 4)},
         0x80020224,
         text +
             "Cannot append a collection of null flags to the serialized arguments. errCode = 0x8000005b (Invalid "
             "version)" +
             tail},
        {{.deserialize = Code(0x80000046), .reply = good},
         0x80020226,
         text + "Failed to deserialize output arguments, errCode = 0x80000046 (Invalid argument)" + tail},
        {{.unread = 2, .reply = good},
         0x80020226,
         text + "Deserialization of output arguments consumed 11 bytes, while reply size is 13 bytes" + tail},
        // A method that succeeds has a record for the caller. One that fails may leave it out.
        {{.reply = Word(0) + noRecord},
         0x80020226,
         text + "Failed to demarshal output arguments, errCode = 0x80000071 (Invalid result)" + tail},
        {{.reply = Word(0x80000045) + noRecord}, 0x80000045, ""},
    };
    const auto proxy = Proxy<IShellLinkResolver>();
    for (const Case& each : cases) {
        // The same proxy serves all cases, so a failed call must not spoil the next one.
        faults_ = each.faults;
        performance_tools::ShellLinkInfo info;
        EXPECT_EQ(proxy->ResolveShellLink(u"link", info), Code(each.code)) << each.line;
        EXPECT_EQ(Lines(), each.line.empty() ? std::vector<std::string>() : std::vector{each.line});
    }
}

// Answers as the test wants, for every interface.
struct Resolver final : host::Service<IShellLinkResolver> {
    // Refuses 0x99 with Access denied. Any other iid is replaced by 0 before the base sees it, so
    // the tests can ask for a number such as 0x98 that belongs to no interface of this class.
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        return iid == 0x99 ? (*out = nullptr, Code(0x80000045)) : Service::QueryInterface(0, out);
    }
    result_t ResolveShellLink(const yva::string16_t&, performance_tools::ShellLinkInfo&) override {
        ++calls;
        // An int isn't derived from std::exception, so the stub needs a handler that catches
        // everything.
        if (throws) throw 5;
        return Ok;
    }
    int calls = 0;
    bool throws = false;
};

// Does the same for a stub, and counts the calls of the target to show where it stopped. Input
// that can't be read gives 0x80020224 without a call. Once the method has returned, trouble with
// the output gives 0x80020226 with one call. If the method itself throws, the code is 0x80020224
// although it was called.
TEST_F(FailuresTest, OfTheServingSide) {
    struct Case {
        Faults faults;
        std::uint32_t methodId;
        std::string request;
        std::uint32_t code;
        int calls;  // that reach the target
        std::vector<std::string> lines;
        bool throws = false;
    };
    using namespace std::literals;
    const std::string text = "YVA remoting, InvokeAbstractedMethod6: ";
    const std::string call = ", interface = 1598976331, staticAttr = 0";
    const std::string here = ". methodId = 0" + call;
    // With an s at the end the literal keeps its zeros, 8 bytes in all. Without the null flags 4
    // are left to deserialize, which is why one unread byte gives 3 of 4 in the trace.
    const std::string good =
        "\0\0\0\0"
        "\0\0\0\0"s;  // an empty text, no nulls
    const std::string priority = "YVA_SUCCEEDED(_result)) failed: result = 0x8000005c (Invalid size)";
    // Bit 0x8000 of the method id announces four more bytes at the end, the priority. They are
    // read before anything else, so with it "abc" fails with another code and another trace than
    // without it. The bits of 0x7000 make no difference: the call still reaches method 0. The null
    // flags 80 00 00 00, lowest byte last, are refused for their highest bit, and the flags 4
    // claim that the second argument, the record, is null.
    const Case cases[] = {
        {{}, 0, good, 0, 1, {}},
        {{}, 0x7000, good, 0, 1, {}},
        {{.hidden = IObjectMarshaller::iid}, 0, good, 0x80020224, 0, {}},
        {{.hidden = IObjectMarshaller::iid, .refusal = Ok}, 0, good, 0x80020224, 0, {}},
        {{}, 1, good, 0x80000057, 0, {}},
        {{},
         0x8000,
         "abc",
         0x8000005c,
         0,
         {"FILE(priority.DeserializeFromRope(reader)),(" + priority +
          "YVA remoting, InvokeAbstractedMethod6: cannot deserialize priority"}},
        {{},
         0x8000,
         good + "\x40\x3e\x40\0"s,
         0,
         1,
         {text + "priority flag detected in method.. methodId = 32768" + call}},
        {{},
         0,
         "abc",
         0x80020224,
         0,
         {text + "Failed to read the array of null argument flags, errCode = 0x8000005c (Invalid size)" + here}},
        {{},
         0,
         "\0\0\0\0\0\0\0\x80"s,
         0x80020224,
         0,
         {text + "Failed to read the array of null argument flags, errCode = 0x8000005b (Invalid version)" + here}},
        {{.deserialize = OutOfMemory},
         0,
         good,
         0x80020224,
         0,
         {text + "Failed to deserialize input arguments, errCode = 0x80000041 (Out of memory)" + here}},
        {{},
         0,
         "xx" + good,
         0x80020224,
         0,
         {text + "Failed to deserialize input arguments, errCode = 0x80000046 (Invalid argument)" + here}},
        {{.unread = 1},
         0,
         good,
         0x80020226,
         0,
         {text + "Deserialization of input arguments consumed 3 bytes, while data size is 4 bytes" + here}},
        // The target takes its record by reference, so it can't be null.
        {{},
         0,
         "\0\0\0\0"
         "\4\0\0\0"s,
         0x80020224,
         0,
         {text + "Failed to demarshal input arguments, errCode = 0x80000046 (Invalid argument)" + here}},
        {{}, 0, good, 0x80020224, 1, {text + "Invoked method has thrown an exception" + here}, true},
        {{.throws = true}, 0, good, 0x80020226, 1, {}},
        {{.serialize = OutOfMemory},
         0,
         good,
         0x80020226,
         1,
         {text + "Failed to serialize output arguments, errCode = 0x80000041 (Out of memory)" + here}},
    };
    Resolver resolver;
    const auto stub = Stub(IShellLinkResolver::iid, &resolver);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.lines.empty() ? "" : each.lines[0]);
        faults_ = each.faults;
        resolver.throws = each.throws;
        // Set back for each case, since one resolver and one stub serve them all.
        resolver.calls = 0;
        yva::rope_v1::Writer reply;
        const auto request = yva::rope_v1::Node::Leaf(each.request.data(), each.request.size());
        EXPECT_EQ(stub->Dispatch(static_cast<std::uint16_t>(each.methodId), &request, &reply,
                                 static_cast<IConnection*>(&connection_)),
                  Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
        EXPECT_EQ(resolver.calls, each.calls);
    }
    yva::rope_v1::Writer reply;
    const auto request = yva::rope_v1::Node::Leaf(good.data(), good.size());
    // Without a context there is nothing to ask for a marshaller, so even a good request fails.
    EXPECT_EQ(stub->Dispatch(0, &request, &reply, nullptr), CallFailed);
}

// Interface pointers cross as handles, and either direction can fail. An object that can't go out
// gives CallFailed, as nothing was sent. A handle that can't be turned into an object gives
// ReplyFailed, as the other side has already done its work.
TEST_F(FailuresTest, OfObjectsOnTheirWay) {
    using namespace std::literals;
    Resolver object;
    // A subscriber goes out, a collection comes back.
    faults_ = {.marshal = Code(0x80000045)};
    // Only its address and its reference count matter here. Marshalling fails before anybody could
    // call a method of the interface that it is said to have.
    auto* subscriber = reinterpret_cast<antimalware::unwanted_products::IUnwantedProductRegistryEvents*>(&object);
    EXPECT_EQ(Proxy<IUnwantedProductRegistryEventsSubscription>()->Subscribe(subscriber), CallFailed);
    char line[160];
    std::snprintf(line, sizeof(line), "YVA_remoting: Unable to marshal an object @%p with iid 98b7bb55 by value",
                  static_cast<void*>(&object));
    EXPECT_EQ(Lines(),
              (std::vector<std::string>{
                  line,
                  "YVA remoting, SyncMethodProxy5: Cannot marshal input arguments. errCode = 0x80000045 "
                  "(Access denied). methodId = 0, interface = 2128747414, staticAttr = 0, handle = Cr-Wh-42"}));

    // A result of 0, the handle 7 in eight bytes and no nulls. UnmarshalObject leaves garbage in
    // its output when it fails, and the proxy must not take that for a collection.
    faults_ = {.unmarshal = Code(0x80000045),
               .reply =
                   "\0\0\0\0"
                   "\7\0\0\0\0\0\0\0"
                   "\0\0\0\0"s};
    antimalware::unwanted_products::IUnwantedProductCollection* collection = nullptr;
    EXPECT_EQ(Proxy<IUnwantedProductRegistry>()->GetCollection(&collection), ReplyFailed);
    EXPECT_EQ(Lines(),
              (std::vector<std::string>{
                  "YVA remoting: Unable to re-create an object with iid 1848856980 for handle Lc-If-7 by value",
                  "YVA remoting, SyncMethodProxy5: Failed to demarshal output arguments, errCode = 0x80000045 "
                  "(Access denied). methodId = 0, interface = 3412889889, staticAttr = 0, handle = Cr-Wh-42"}));
}

struct Authentication final : host::Service<authentication::IAuthenticationRequest> {
    result_t Method0(std::uint32_t, bool, const char16_t*, std::uint32_t&, std::uint64_t&) override { return Ok; }
    result_t Method1(std::uint32_t, bool, const char16_t*,
                     yva::owned_struct_t<authentication::AuthenticationInfo>* info, std::uint32_t&,
                     std::uint64_t&) override {
        if (!info) return Ok;
        // Noted before the answer is written, so the list shows what came in and not what goes
        // out.
        asked.push_back(info->serid());
        if (answer) *info = *answer;
        return Ok;
    }
    const yva::owned_struct_t<authentication::AuthenticationInfo>* answer = nullptr;
    result_t Method2() override { return Ok; }
    std::vector<std::uint32_t> asked;
};

// Both sides treat the record as one of the type that the method names, so they check what the other side says.
TEST_F(FailuresTest, OfARecordOfAnotherType) {
    using namespace std::literals;
    using authentication::AuthenticationInfo;
    using authentication::LoginAuthenticationInfo;
    const std::uint32_t foreign = performance_tools::LargeFileInfo::serid, unknown = 0x99;

    Authentication target;
    const auto stub = Stub(authentication::IAuthenticationRequest::iid, &target);
    const std::string text = "Failed to demarshal input arguments, errCode = ";
    // The serid decides: 0 stands for no record, the named type and LoginAuthenticationInfo are
    // accepted, and a known type that doesn't fit gives another error than an unknown one. The
    // request is a number, a bool, a text of one UTF-16 unit that is zero, the serid and the null
    // flags.
    for (const auto& [serid, code, line] : std::initializer_list<std::tuple<std::uint32_t, std::uint32_t, std::string>>{
             {0, 0, ""},
             {AuthenticationInfo::serid, 0, ""},
             {LoginAuthenticationInfo::serid, 0, ""},
             {foreign, 0x80020224, text + "0x80000046 (Invalid argument)"},
             {unknown, 0x80020224, text + "0x8000004c (Not found)"}}) {
        const std::string request =
            "\1\0\0\0"
            "\1"
            "\1\0\0\0"
            "\0\0"s +
            Word(serid) + "\0\0\0\0"s;
        const auto node = yva::rope_v1::Node::Leaf(request.data(), request.size());
        yva::rope_v1::Writer reply;
        EXPECT_EQ(stub->Dispatch(1, &node, &reply, static_cast<IConnection*>(&connection_)), Code(code));
        const auto lines = Lines();
        // Ends the test if it fails, because the lines below take the first and last element and
        // those don't exist in an empty list.
        ASSERT_EQ(lines.empty(), line.empty());
        if (line.empty()) continue;
        EXPECT_NE(lines.back().find(line), std::string::npos) << lines.back();
        // This message shows the serid in hexadecimal, so 99 is 0x99. Messages on interfaces show
        // the same number as 153.
        EXPECT_EQ(lines.front() == "YVA remoting: no metainfo for serid 99", serid == unknown);
    }
    // Only the three accepted records reached the target. The other two were stopped before the
    // method was called.
    EXPECT_EQ(target.asked, (std::vector<std::uint32_t>{0, AuthenticationInfo::serid, LoginAuthenticationInfo::serid}));

    const auto proxy = Proxy<authentication::IAuthenticationRequest>();
    std::uint32_t none = 0;
    std::uint64_t never = 0;
    EXPECT_EQ(proxy->Method1(1, true, u"", nullptr, none, never), CallFailed);
    for (const std::uint32_t serid : {AuthenticationInfo::serid, LoginAuthenticationInfo::serid, foreign}) {
        for (const std::size_t size : {4, 8, 200}) {  // cut short in the record, or too long
            // The result is 0 and a serid follows, but what comes after it never fits the record
            // and the two numbers. Even then the caller must not be left with a record that
            // carries the foreign serid.
            faults_ = {.reply = "\0\0\0\0"s + Word(serid) + std::string(size, '\0')};
            yva::owned_struct_t<AuthenticationInfo> info;
            std::uint32_t number = 0;
            std::uint64_t time = 0;
            EXPECT_EQ(proxy->Method1(1, true, u"", &info, number, time), ReplyFailed);
            EXPECT_NE(info.serid(), foreign);
        }
    }
    // The caller treats what comes back as a record of the type that it had there. It doesn't get any other.
    yva::owned_struct_t<AuthenticationInfo> info;
    // Makes a full round trip through a real connection, with a target that answers with an empty
    // record of the given type. For 0 no type is found, so the answer is no record at all. The
    // target only borrows the record, which lives as long as this call.
    const auto ask = [&](std::uint32_t answered) {
        yva::owned_struct_t<AuthenticationInfo> record;
        if (const auto* type = host_.FindType(answered)) {
            record = yva::any_struct_t::Create(*type, nullptr, &host_.allocator);
        }
        target.answer = &record;
        host::Connection connection(host_);
        std::uint32_t number = 0;
        std::uint64_t time = 0;
        return connection.Connect<authentication::IAuthenticationRequest>(&target)->Method1(1, true, u"", &info, number,
                                                                                            time);
    };
    EXPECT_EQ(ask(AuthenticationInfo::serid), Ok);
    EXPECT_EQ(info.serid(), AuthenticationInfo::serid);
    EXPECT_EQ(ask(LoginAuthenticationInfo::serid), Ok);
    // The record goes from none to AuthenticationInfo and on to LoginAuthenticationInfo. The way
    // back to AuthenticationInfo is refused, since the caller may still use the fields of the
    // larger type. The address taken here shows that the refusal leaves the old record in place
    // instead of replacing it with an equal one.
    const void* own = info.object();
    EXPECT_EQ(info.serid(), LoginAuthenticationInfo::serid);
    EXPECT_EQ(ask(AuthenticationInfo::serid), ReplyFailed);
    EXPECT_EQ(info.serid(), LoginAuthenticationInfo::serid);
    EXPECT_EQ(info.object(), own);
    // No record fits every type, so the caller's is given up and the call succeeds.
    EXPECT_EQ(ask(0), Ok);
    EXPECT_EQ(info.object(), nullptr);
}

// The serializer may put what it reads into a record of its own, which isn't the one that the caller refers to.
TEST_F(FailuresTest, OfAReferenceThatLeadsElsewhere) {
    arguments::Point point, other;
    Resolver owner;
    // It has the right type and differs only in its address, so a check of the serid alone
    // wouldn't notice it.
    const yva::any_ref_t replacement{&other, arguments::Point::serid, yva::intrusive_ptr<yva::IObject>(&owner)};
    faults_ = {.reply = std::string(16, '\0'), .replacement = &replacement};
    yva::any_struct_t record;
    yva::any_ref_t reference{&point, arguments::Point::serid, {}};
    EXPECT_EQ(Proxy<arguments::IArguments>()->ChangeRecords(record, reference), ReplyFailed);
    EXPECT_EQ(reference.record, &point);
    // The one reference left is that of replacement itself. The copy that the serializer put into
    // the slot has been released, although the call failed.
    EXPECT_EQ(owner.references(), 1u);
}

struct Points final : host::Service<arguments::IPoints> {
    result_t Take(std::uint32_t, const arguments::Point& point) override { return Note(&point); }
    result_t TakeOrNull(std::uint32_t, const arguments::Point* point) override { return Note(point); }
    result_t Fill(std::uint32_t, arguments::Point& point) override { return Note(&point); }
    result_t FillOrNull(std::uint32_t, arguments::Point* point) override { return Note(point); }
    result_t ChangeOrNull(std::uint32_t, arguments::Point* point) override { return Note(point); }
    // Keeps just the address, so a test can tell whether the target got the very record that the
    // serializer made.
    result_t Note(const void* point) { return taken = point, Ok; }
    const void* taken = nullptr;
};

// The target gets it only if it is of the type that the method
// names. The caller only gets what is read into its own record.
TEST_F(FailuresTest, OfARecordThatTheSerializerMade) {
    using namespace std::literals;
    using arguments::NamedPoint;
    using arguments::Point;
    // The type is given by the lower 32 bits. With 7 in the upper half the serid of Point has to
    // be accepted all the same.
    constexpr std::uint64_t upperHalf = std::uint64_t{7} << 32;  // means nothing
    Resolver owner;
    NamedPoint made;
    Points target;
    const auto stub = Stub(arguments::IPoints::iid, &target);
    const std::string request = "\0\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0\0"s;  // a number, a point, no nulls
    const auto node = yva::rope_v1::Node::Leaf(request.data(), request.size());
    // The first pair sets the element type, a 64-bit serid and a bool. NamedPoint is accepted
    // where Point is named, and 0 is refused even though there is a record.
    for (const auto& [serid, isTaken] : {std::pair(upperHalf | Point::serid, true),
                                         {NamedPoint::serid, true},
                                         {performance_tools::LargeFileInfo::serid, false},
                                         {0x99, false},
                                         {0, false}}) {
        const yva::any_ref_t replacement{&made, serid, yva::intrusive_ptr<yva::IObject>(&owner)};
        faults_ = {.replacement = &replacement};
        // Method 0 takes a reference and method 1 a pointer that may be null. A record of the
        // wrong type must not turn into a null for the second one: the call fails and the target
        // isn't reached.
        for (const std::uint16_t method : {0, 1}) {
            target.taken = nullptr;
            yva::rope_v1::Writer reply;
            EXPECT_EQ(stub->Dispatch(method, &node, &reply, static_cast<IConnection*>(&connection_)),
                      isTaken ? Ok : CallFailed);
            EXPECT_EQ(target.taken, isTaken ? &made : nullptr);
        }
    }
    const yva::any_ref_t replacement{&made, Point::serid, yva::intrusive_ptr<yva::IObject>(&owner)};
    faults_ = {.reply = "\0\0\0\0\1\0\0\0\0\0\0\0\0\0\0\0\0"s, .replacement = &replacement};
    Point point;
    // The type is right this time, but the result would lie in made while the caller looks at
    // point. Success would hide that point was never filled.
    EXPECT_EQ(Proxy<arguments::IPoints>()->Fill(1, point), ReplyFailed);
    EXPECT_EQ(Proxy<arguments::IPoints>()->FillOrNull(1, &point), ReplyFailed);
    EXPECT_EQ(owner.references(), 1u);
}

// A text that doesn't end with a zero would lead the target beyond its end.
TEST_F(FailuresTest, OfATextWithoutAnEnd) {
    using namespace std::literals;
    struct : host::Service<arguments::ITexts> {
        result_t Take(const char* narrow, const char16_t* wide) override {
            taken = std::string(narrow ? narrow : "nothing") + (wide ? " and more" : " else");
            return Ok;
        }
        std::string taken;
    } target;
    const auto stub = Stub(arguments::ITexts::iid, &target);
    struct Case {
        std::string narrow, wide, taken;
    };
    // Lengths count units, so the wide one is the number of bytes divided by 2. A length of 0
    // gives the target a null pointer. In the last case the bytes 61 00 00 62 end with the unit
    // 0x6200: one of its bytes is zero, but the unit isn't, so the text has no end.
    for (const Case& each : {Case{"ab\0"s, "a\0\0\0"s, "ab and more"}, Case{"", "", "nothing else"},
                             Case{"ab", "a\0\0\0"s, ""}, Case{"ab\0"s, "a\0b\0"s, ""}, Case{"ab\0"s, "a\0\0b"s, ""}}) {
        const std::string request =
            Word(each.narrow.size()) + each.narrow + Word(each.wide.size() / 2) + each.wide + Word(0);
        const auto node = yva::rope_v1::Node::Leaf(request.data(), request.size());
        yva::rope_v1::Writer reply;
        target.taken.clear();
        EXPECT_EQ(stub->Dispatch(0, &node, &reply, static_cast<IConnection*>(&connection_)),
                  each.taken.empty() ? CallFailed : Ok);
        EXPECT_EQ(target.taken, each.taken);
    }
}

TEST_F(FailuresTest, OfASerializerThatThrowsLoseNoOwner) {
    Resolver owner;
    const auto stub = Stub(IShellLinkResolver::iid, &owner);
    // Taken once the stub exists, as the stub holds a reference of its own to the target.
    const std::uint32_t before = owner.references();
    faults_ = {.reply = std::string(17, '\0'), .owner = &owner};
    // Seven zeros and the one that ends the literal make the 8 bytes of an empty text and no
    // nulls.
    const auto node = yva::rope_v1::Node::Leaf("\0\0\0\0\0\0\0", 8);
    yva::rope_v1::Writer reply;
    EXPECT_EQ(stub->Dispatch(0, &node, &reply, static_cast<IConnection*>(&connection_)), OutOfMemory);
    performance_tools::ShellLinkInfo info;
    EXPECT_EQ(Proxy<IShellLinkResolver>()->ResolveShellLink(u"link", info), OutOfMemory);
    EXPECT_EQ(owner.references(), before);
}

// The size that it gives doesn't count then.
TEST_F(FailuresTest, OfASerializerThatMakesNoBlockAreNone) {
    Resolver resolver;
    yva::intrusive_ptr<IObjectStub2> stub;
    Stub(IShellLinkResolver::iid, &resolver)->QueryInterface(IObjectStub2::iid, stub.Receive());
    // Succeeds without being Ok: the serializer leaves a null block and a size of 5000. A stub
    // that trusted the size would copy 5000 bytes from null.
    faults_ = {.serialize = yva::result::False};
    const std::uint8_t request[8] = {};
    yva::vector_t<std::uint8_t> reply;
    EXPECT_EQ(stub->Invoke(0, request, sizeof(request), &reply, static_cast<IConnection*>(&connection_)), Ok);
    EXPECT_EQ(reply, yva::vector_t<std::uint8_t>({0, 0, 0, 0}));  // the word for nulls
}

// Whatever the host's allocator throws, there is no memory.
TEST_F(FailuresTest, OfAnAllocatorThatThrowsAreThoseOfMemory) {
    struct : host::Service<yva::IAllocator> {
        // Again not a std::exception, so a handler for std::bad_alloc alone would let it through.
        void* Allocate(std::uint64_t) override { throw 5; }
        void* Unused() override { return nullptr; }
        void Free(void*) override {}
    } allocator;
    yva::vector_t<std::uint32_t> ids{yva::abi_v1_allocator(&allocator)};
    yva::intrusive_ptr<yva::IStructMetaInfoRegistry> registry;
    ASSERT_EQ(test::module.Create(host_.locator, host_.components()[0].registries[0].classId, registry), Ok);
    EXPECT_EQ(registry->EnumerateSerIds(&ids), OutOfMemory);
    // An empty string can be made with this allocator without an exception, so the failure comes
    // from the growth during the conversion.
    yva::string8_t text("", yva::abi_v1_allocator(&allocator));
    EXPECT_EQ(yva::WideToMultibyte(u"a text that needs memory", text), OutOfMemory);

    Resolver resolver;
    yva::intrusive_ptr<IObjectStub2> stub;
    Stub(IShellLinkResolver::iid, &resolver)->QueryInterface(IObjectStub2::iid, stub.Receive());
    const std::uint8_t request[8] = {};
    // Only the caller's vector uses the failing allocator. The target can run, and the memory is
    // missing when the reply is written.
    yva::vector_t<std::uint8_t> reply{yva::abi_v1_allocator(&allocator)};
    EXPECT_EQ(stub->Invoke(0, request, sizeof(request), &reply, static_cast<IConnection*>(&connection_)), OutOfMemory);
}

// Without a service, everything that doesn't need it still works.
TEST_F(FailuresTest, OfAServiceThatIsNotThere) {
    using namespace std::literals;
    Authentication target;
    const CreationRecord complete = record_;
    // Creates a new stub and a new proxy each time, because they have to see the record_ that the
    // test has just changed. The proxy calls Method2, which has no arguments, with a reply of a
    // result and null flags. That needs a serializer but neither a provider nor an allocator.
    const auto call = [&](std::uint16_t method, const std::string& request, std::uint32_t code) {
        const auto stub = Stub(authentication::IAuthenticationRequest::iid, &target);
        const auto node = yva::rope_v1::Node::Leaf(request.data(), request.size());
        yva::rope_v1::Writer reply;
        EXPECT_EQ(stub->Dispatch(method, &node, &reply, static_cast<IConnection*>(&connection_)), Code(code));
        faults_ = {.reply = "\0\0\0\0\0\0\0\0"s};
        EXPECT_EQ(Proxy<authentication::IAuthenticationRequest>()->Method2(), record_.serializer ? Ok : CallFailed);
    };
    const std::string wantsARecord =
        "\1\0\0\0"
        "\1"
        "\1\0\0\0"
        "\0\0"s +
        Word(authentication::AuthenticationInfo::serid) + "\0\0\0\0"s;
    call(1, wantsARecord, 0);
    // The serializer was given the host's allocator in every call so far. A null or any other
    // allocator would be a second element of the set.
    EXPECT_EQ(serializer_->allocators, std::set<yva::IAllocator*>{&host_.allocator});

    // Without the provider a record that came in can't be accepted, but a method without records
    // still works. Without the serializer, even that one fails. Without the allocator both work.
    record_.provider = nullptr;
    call(1, wantsARecord, 0x80020224);
    call(2, "\0\0\0\0"s, 0);
    record_ = complete;
    record_.serializer = nullptr;
    call(2, "\0\0\0\0"s, 0x80020224);
    record_ = complete;
    record_.allocator = nullptr;
    call(1, wantsARecord, 0);
    // Method1 ran with the complete record and without the allocator, but not without the
    // provider.
    EXPECT_EQ(target.asked.size(), 2u);
}

TEST_F(FailuresTest, OfAHostThatLeavesADescriptorOutLoseNothing) {
    using authentication::AuthenticationInfo;
    Authentication target;
    {
        host::Connection connection(host_);
        const auto proxy = connection.Connect<authentication::IAuthenticationRequest>(&target);
        yva::owned_struct_t<AuthenticationInfo> info;
        info = yva::any_struct_t::Create(AuthenticationInfo::typeDescriptor, nullptr, &host_.allocator);
        // Clears the second pointer inside the holder and leaves the record itself alone. The
        // proxy has to find out the type in another way, or the record would be sent as none and
        // never be freed.
        reinterpret_cast<void**>(&info)[1] = nullptr;
        std::uint32_t number = 0;
        std::uint64_t time = 0;
        EXPECT_EQ(proxy->Method1(1, true, u"", &info, number, time), Ok);
        EXPECT_NE(info.object(), nullptr);
    }
    // Checked after the block, so the proxy, the record and the connection are gone by then.
    EXPECT_EQ(target.asked, std::vector{AuthenticationInfo::serid});
}

TEST_F(FailuresTest, OfANullRecordWhereNullsAreNotSupported) {
    struct : host::Service<application_control::IApplicationControlSettings> {
        // Adds 1 for a null and 0 for a record, so the count shows nulls that got through and not
        // calls in general.
        result_t SetSettings(const application_control::Settings* settings) override { return calls += !settings, Ok; }
        result_t GetSettings(application_control::Settings* settings) override { return calls += !settings, Ok; }
        int calls = 0;
    } target;
    for (const bool nullsSupported : {true, false}) {
        record_.attributes = nullsSupported ? CreationRecord::NullsSupported : 0;
        const auto stub = Stub(application_control::IApplicationControlSettings::iid, &target);
        // The literal is five bytes long with its final zero: one byte for the missing record,
        // then the flags 2, which mark the first argument as null. Without support for nulls there
        // is no such word at the end, so just the first byte is sent.
        const auto missing = yva::rope_v1::Node::Leaf("\0\2\0\0", nullsSupported ? 5 : 1);
        for (const std::uint16_t method : {0, 1}) {
            yva::rope_v1::Writer reply;
            EXPECT_EQ(stub->Dispatch(method, &missing, &reply, static_cast<IConnection*>(&connection_)),
                      nullsSupported ? Ok : CallFailed);
        }
        // Still 2 after the second round, in which neither method was given a null.
        EXPECT_EQ(target.calls, 2);
    }
}

TEST_F(FailuresTest, OfAnImpersonation) {
    struct Host final : host::Service<authentication::IAuthenticationRequestHost> {
        result_t Method0(authentication::IAuthenticationRequest*) override { return Ok; }
        result_t Method1() override { return ++calls, Ok; }
        result_t Method2() override { return Ok; }
        int calls = 0;
    } target;
    const auto stub = Stub(authentication::IAuthenticationRequestHost::iid, &target);
    // Dispatch itself succeeds in all these calls. Whether the method ran well is told by the
    // first word of the reply, so that word is what this returns. The request is nothing but null
    // flags.
    const auto call = [&] {
        const auto node = yva::rope_v1::Node::Leaf("\0\0\0", 4);
        yva::rope_v1::Writer reply;
        yva::vector_t<std::uint8_t> answer;
        EXPECT_EQ(stub->Dispatch(1, &node, &reply, static_cast<IConnection*>(&connection_)), Ok);
        ReadStreamToVector(reply.root(), answer);
        return std::string(answer.begin(), answer.end()).substr(0, 4);
    };
    EXPECT_EQ(call(), Word(0));
    // If the host has no identity to offer, the method runs without one. If it fails to say so, the method doesn't run.
    for (const std::uint32_t refusal : {0u, 0x80000001, 0x80000042, 0x80000043, 0x8000004c, 0x80000041, 0x80000045}) {
        faults_ = {.hidden = IImpersonation::iid, .refusal = Code(refusal)};
        const bool runs = refusal != 0x80000041 && refusal != 0x80000045;
        target.calls = 0;
        EXPECT_EQ(call(), Word(runs ? 0 : refusal));
        EXPECT_EQ(target.calls, runs);
    }
    // Now the identity is there but taking it on fails. The method doesn't run, the caller gets
    // the code and nothing is traced.
    faults_ = {.marshal = Code(0x80000045)};
    target.calls = 0;
    EXPECT_EQ(call(), Word(0x80000045));
    EXPECT_EQ(target.calls, 0);
    EXPECT_TRUE(Lines().empty());
    // Ending it fails when the method has already run. Its result stands, so the trace is the only
    // place where this shows.
    faults_ = {.unmarshal = Code(0x80000045)};
    EXPECT_EQ(call(), Word(0));
    EXPECT_EQ(Lines(), std::vector<std::string>{
                           "YVA remoting, InvokeAbstractedMethod6: Cannot end the impersonation of the caller, errCode "
                           "= 0x80000045 (Access denied). methodId = 1, interface = " +
                           std::to_string(authentication::IAuthenticationRequestHost::iid) + ", staticAttr = 0"});
}

TEST_F(FailuresTest, OfATracerPreventNothing) {
    struct : host::Service<yva::ITracer> {
        result_t Open(std::uint32_t, yva::TraceRecord*, std::uint64_t) override { throw std::bad_alloc(); }
        result_t Commit(char*, std::uint64_t) override { return Ok; }
    } tracer;
    record_.tracer = &tracer;
    Resolver resolver;
    const auto stub = Stub(IShellLinkResolver::iid, &resolver);
    // An empty text, no nulls and a priority, whose last byte is the zero that ends the literal. A
    // call with a priority writes a trace line even when it succeeds, so the tracer is certain to
    // be asked and to throw.
    const auto node = yva::rope_v1::Node::Leaf("\0\0\0\0\0\0\0\0\x40\x3e\x40", 12);
    yva::rope_v1::Writer reply;
    EXPECT_EQ(stub->Dispatch(0x8000, &node, &reply, static_cast<IConnection*>(&connection_)), Ok);
    EXPECT_EQ(resolver.calls, 1);
}

TEST_F(FailuresTest, OfAQueryForAnInterface) {
    using namespace std::literals;
    const std::string text = "YVA remoting, InternalQueryInterface: ";
    const std::string here = ", handle = Cr-Wh-42, queried interface = 153";
    struct Case {
        Faults faults;
        std::uint32_t code;
        std::vector<std::string> lines;
    };
    // The answer to a query has 12 bytes, a result and the handle of the new facet. A reply that
    // lacks one byte is reported as 11 of 12.
    const std::string good =
        "\0\0\0\0"
        "\x9\0\0\0\0\0\0\0"s;
    // A failure of the other side is passed on with its own code, while one of the transport is
    // replaced by a general code. Of the refusals, 0x8000004c leaves no trace and 0x80000001 does.
    const Case cases[] = {
        {{.reply = good}, 0, {}},
        {{.send = Code(0x80000045), .reply = ""},
         0x80020224,
         {text + "Cannot send a request to remote party, errCode = 0x80000045 (Access denied)" + here}},
        {{.reply = good.substr(1)},
         0x80020226,
         {text + "QueryInterface reply is too short: 11 of 12 expected bytes." + here}},
        {{.reply = "\x4c\0\0\x80"s + good}, 0x8000004c, {}},
        {{.reply = "\1\0\0\x80"s + good},
         0x80000001,
         {text + "QueryInterface failed on remote side, errCode = 0x80000001 (Interface not supported)" + here}},
        {{.unmarshal = Code(0x80000045), .reply = good},
         0x80020226,
         {text + "Cannot create a proxy for a queried interface, errCode = 0x80000045 (Access denied)" + here +
          ", facet handle = 9"}},
    };
    const auto proxy = Proxy<IShellLinkResolver>();
    // Not set back between the cases. The first one leaves a pointer in it, so the next shows that
    // a failed query clears it. In the last one the marshaller leaves garbage, which must not get
    // through either.
    void* out = nullptr;
    for (const Case& each : cases) {
        faults_ = each.faults;
        EXPECT_EQ(proxy->QueryInterface(0x99, &out), Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
        EXPECT_EQ(out != nullptr, each.code == 0);
    }
    // The connection would refuse, so a query that was sent would give another code and a line in
    // the trace.
    faults_ = {.send = Code(0x80000045)};
    EXPECT_EQ(proxy->QueryInterface(yva::IAllocator::iid, &out), yva::result::NotSupported);  // never leaves this side
    EXPECT_TRUE(Lines().empty());
}

TEST_F(FailuresTest, OfAnsweringAQueryForAnInterface) {
    using namespace std::literals;
    const std::string text = "YVA remoting, InvokeSpecialMethod4: ";
    const std::string here = ". methodId = 1000, interface = 1598976331";
    struct Case {
        Faults faults;
        std::uint16_t methodId;
        std::string request;
        std::uint32_t code;
        std::vector<std::string> lines;
    };
    // Method 1000 is the query, and its request starts with the iid; bytes after that are ignored.
    // It can't carry a priority: 1000 with the bit 0x8000 is 33768, an unknown method. The
    // marshaller is needed as well as the interface queryContextId, and without either of them the
    // answer is 0x80000001.
    const Case cases[] = {
        {{}, 1000, "\x98\0\0\0more"s, 0, {}},
        {{},
         1000 | 0x8000,
         "\x98\0\0\0"s,
         0x80000057,
         {text + "Unknown method id. methodId = 33768, interface = 1598976331"}},
        {{}, 1000, "abc", 0x80020224, {text + "invalid size of request data = 3" + here}},
        {{.hidden = queryContextId}, 1000, "\x98\0\0\0"s, 0x80000001, {}},
        {{.hidden = IObjectMarshaller::iid, .refusal = Ok}, 1000, "\x98\0\0\0"s, 0x80000001, {}},
        // The target has an allocator, but it belongs to this side.
        {{},
         1000,
         Word(yva::IAllocator::iid),
         0x80000042,
         {text + "QueryInterface(2630505987) failed with errCode = 0x80000042 (Not supported)" + here}},
        {{},
         1000,
         "\x99\0\0\0"s,
         0x80000045,
         {text + "QueryInterface(153) failed with errCode = 0x80000045 (Access denied)" + here}},
        {{.marshal = OutOfMemory},
         1000,
         "\x98\0\0\0"s,
         0x80000041,
         {text + "Cannot create stub handle for the requested interface 152, errCode = 0x80000041 (Out of memory)" +
          here}},
    };
    // It refuses 0x99 by itself and agrees to 0x98, which separates a refusal of the target from a
    // failure to create the handle.
    Resolver resolver;
    const auto stub = Stub(IShellLinkResolver::iid, &resolver);
    for (const Case& each : cases) {
        faults_ = each.faults;
        yva::rope_v1::Writer reply;
        const auto request = yva::rope_v1::Node::Leaf(each.request.data(), each.request.size());
        EXPECT_EQ(stub->Dispatch(each.methodId, &request, &reply, static_cast<IConnection*>(&connection_)),
                  Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
        // The reply always has an answer.
        yva::vector_t<std::uint8_t> bytes;
        ReadStreamToVector(reply.root(), bytes);
        const std::string answer(bytes.begin(), bytes.end());
        // Dispatch returns the exact reason, but the reply says 0x80020224 with a handle of 0 for
        // all failures. Both kinds of answer are 12 bytes long, the length that a proxy expects.
        if (each.methodId == 1000) {
            EXPECT_EQ(answer, each.code == 0 ? "\0\0\0\0"
                                               "\x9\0\0\0\0\0\0\0"s
                                             : "\x24\2\2\x80"
                                               "\0\0\0\0\0\0\0\0"s);
        }
    }
}

TEST_F(FailuresTest, OfAnInterfaceThatIsGrantedButNotGiven) {
    struct : host::Service<IShellLinkResolver> {
        // Breaks the usual rule that success comes with a pointer. The stub must not create a
        // handle for nothing.
        result_t QueryInterface(std::uint32_t, void** out) override { return *out = nullptr, Ok; }
        result_t ResolveShellLink(const yva::string16_t&, performance_tools::ShellLinkInfo&) override { return Ok; }
    } target;
    const auto stub = Stub(IShellLinkResolver::iid, &target);
    const auto request = yva::rope_v1::Node::Leaf("\x98\0\0", 4);
    yva::rope_v1::Writer reply;
    EXPECT_TRUE(yva::Failed(stub->Dispatch(1000, &request, &reply, static_cast<IConnection*>(&connection_))));

    // The same where the call is made: the marshaller creates no proxy.
    faults_ = {.reply = std::string("\0\0\0\0\x9\0\0\0\0\0\0\0", 12), .hidden = 0x98};
    void* out = nullptr;
    EXPECT_EQ(Proxy<IShellLinkResolver>()->QueryInterface(0x98, &out), ReplyFailed);
}

TEST_F(FailuresTest, OfATargetThatLeavesADescriptorOutLoseNothing) {
    using authentication::AuthenticationInfo;
    yva::owned_struct_t<AuthenticationInfo> info;
    struct : host::Service<authentication::IAuthenticationRequest> {
        result_t Method0(std::uint32_t, bool, const char16_t*, std::uint32_t&, std::uint64_t&) override { return Ok; }
        result_t Method1(std::uint32_t, bool, const char16_t*, yva::owned_struct_t<AuthenticationInfo>* answer,
                         std::uint32_t&, std::uint64_t&) override {
            *answer = yva::any_struct_t::Create(AuthenticationInfo::typeDescriptor, nullptr, allocator);
            // The same as on the calling side, but now it is the target's answer that lacks the
            // pointer. The record still has to arrive at the caller.
            reinterpret_cast<void**>(answer)[1] = nullptr;
            return Ok;
        }
        result_t Method2() override { return Ok; }
        yva::IAllocator* allocator = nullptr;
    } target;
    // The record has to come from the host's allocator, because it is handed over and others will
    // free it.
    target.allocator = &host_.allocator;
    host::Connection connection(host_);
    std::uint32_t number = 0;
    std::uint64_t time = 0;
    const auto proxy = connection.Connect<authentication::IAuthenticationRequest>(&target);
    EXPECT_EQ(proxy->Method1(1, true, u"", &info, number, time), Ok);
    EXPECT_NE(info.object(), nullptr);
}

TEST_F(FailuresTest, OfAProxyWithoutAConnectionLeaveNoPlaceAsItWas) {
    record_.connection = nullptr;
    // An address that isn't null and must not be touched. It shows that the proxy clears the
    // output before it gives up, without calling Release on what was there.
    auto* collection = reinterpret_cast<antimalware::unwanted_products::IUnwantedProductCollection*>(8);
    EXPECT_EQ(Proxy<IUnwantedProductRegistry>()->GetCollection(&collection), CallFailed);
    EXPECT_EQ(collection, nullptr);
}

}  // namespace
