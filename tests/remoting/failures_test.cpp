#include <gtest/gtest.h>

#include <functional>
#include <regex>

#include "components/performance_tools/performance_tools.h"
#include "components/unwanted_products/unwanted_products.h"
#include "host/connection.h"
#include "tests/support/module.h"

// What a call answers, and what the trace says, when one of the services behind it does not do its part.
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

struct Faults {
    result_t serialize = Ok, deserialize = Ok, send = Ok, marshal = Ok, unmarshal = Ok;
    std::uint32_t unread = 0;  // bytes that the serializer leaves
    std::string reply = {};    // of a connection
    std::uint32_t hidden = 0;  // an interface that is not offered
};

class FaultySerializer final : public host::Service<ISerializer> {
public:
    FaultySerializer(ISerializer& serializer, Faults& faults) : serializer_(serializer), faults_(faults) {}
    result_t Unused1() override { return Ok; }
    result_t Serialize(const void* object, const yva::TypeDescriptor* type, yva::IAllocator* allocator,
                       std::uint8_t** data, std::uint32_t* size) override {
        if (yva::Failed(faults_.serialize)) return faults_.serialize;
        return serializer_.Serialize(object, type, allocator, data, size);
    }
    result_t Deserialize(const ByteRange* data, Target* target, std::uint32_t* size, std::uint32_t flags) override {
        if (yva::Failed(faults_.deserialize)) return faults_.deserialize;
        const result_t code = serializer_.Deserialize(data, target, size, flags);
        *size -= faults_.unread;
        return code;
    }

private:
    ISerializer& serializer_;
    Faults& faults_;
};

// A connection and its marshaller, or the context of a call.
class FaultyConnection final : public host::Service<IConnection>, public IObjectMarshaller {
public:
    explicit FaultyConnection(Faults& faults) : faults_(faults) {}

    std::uint32_t AddRef() override { return Service::AddRef(); }
    std::uint32_t Release() override { return Service::Release(); }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        const bool offered = iid == IObjectMarshaller::iid || iid == queryContextId;
        *out = offered && iid != faults_.hidden ? static_cast<IObjectMarshaller*>(this) : nullptr;
        if (!*out) return yva::result::InterfaceNotSupported;
        AddRef();
        return Ok;
    }
    result_t SendReceive(std::uint64_t, std::uint16_t, std::uint64_t, const std::uint8_t*,
                         yva::vector_t<std::uint8_t>* reply) override {
        reply->resize(faults_.reply.size());
        std::ranges::copy(faults_.reply, reply->begin());
        return faults_.send;
    }
    result_t MarshalObject(std::uint32_t, void*, std::uint64_t*) override { return faults_.marshal; }
    result_t UnmarshalObject(std::uint64_t, std::uint32_t, void**) override { return faults_.unmarshal; }
    result_t CreateStubHandle(std::uint32_t, void*, std::uint64_t* handle) override {
        *handle = 9;
        return faults_.marshal;
    }
    result_t CreateProxy(std::uint64_t, std::uint32_t, void**) override { return faults_.unmarshal; }
    result_t OfferFinalRelease(std::uint64_t, DestroyProxy) override { return Ok; }
    result_t Unused1() override { return Ok; }
    result_t Unused2() override { return Ok; }
    result_t Unused3() override { return Ok; }

private:
    Faults& faults_;
};

class FailuresTest : public testing::Test {
protected:
    FailuresTest() {
        record_ = host_.services(true);
        serializer_.emplace(*record_.serializer, faults_);
        record_.serializer = &*serializer_;
        record_.connection = &connection_;
        record_.marshaller = &connection_;
        std::ignore = host_.tracer.TakeLines();
    }
    template <class Interface>
    yva::intrusive_ptr<Interface> Proxy() {
        const CreationContext context{&record_, CreationContext::Kind};
        yva::intrusive_ptr<Interface> proxy;
        host_.FindFactory(Interface::iid)->CreateProxy(Interface::iid, &context, handle, proxy.Receive());
        return proxy;
    }
    yva::intrusive_ptr<IObjectStub3> Stub(std::uint32_t iid, yva::IObject* target) {
        const CreationContext context{&record_, CreationContext::Kind};
        yva::intrusive_ptr<yva::IObject> stub;
        yva::intrusive_ptr<IObjectStub3> facet;
        host_.FindFactory(iid)->CreateStub(iid, &context, target, stub.Receive());
        stub->QueryInterface(IObjectStub3::iid, facet.Receive());
        return facet;
    }
    // The only line that was written, but for the place in the sources that it names.
    std::vector<std::string> Lines() {
        std::vector<std::string> lines = host_.tracer.TakeLines();
        for (std::string& line : lines) line = std::regex_replace(line, std::regex("^yva/[^:]*:[0-9]+"), "FILE");
        return lines;
    }

    static constexpr std::uint64_t handle = std::uint64_t{3} << 62 | 42;
    static constexpr const char* tail = ". methodId = 0, interface = 1598976331, staticAttr = 0, handle = Cr-Wh-42";

    host::Host host_{test::module};
    Faults faults_;
    FaultyConnection connection_{faults_};
    std::optional<FaultySerializer> serializer_;
    CreationRecord record_;
};

TEST_F(FailuresTest, OfTheCallingSide) {
    struct Case {
        Faults faults;
        std::uint32_t code;
        std::string line;
    };
    const std::string good = std::string(
        "\0\0\0\0"
        "\1"
        "\0\0\0\0"
        "\0\0\0\0"
        "\0\0\0\0",
        17);  // a result, a record, no nulls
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
    };
    const auto proxy = Proxy<IShellLinkResolver>();
    for (const Case& each : cases) {
        faults_ = each.faults;
        performance_tools::ShellLinkInfo info;
        EXPECT_EQ(proxy->ResolveShellLink(u"link", info), Code(each.code)) << each.line;
        EXPECT_EQ(Lines(), each.line.empty() ? std::vector<std::string>() : std::vector{each.line});
    }
}

// Answers as it is told to, for every interface.
struct Resolver final : host::Service<IShellLinkResolver> {
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        return iid == 0x99 ? (*out = nullptr, Code(0x80000045)) : Service::QueryInterface(0, out);
    }
    result_t ResolveShellLink(const yva::string16_t&, performance_tools::ShellLinkInfo&) override {
        ++calls;
        if (throws) throw 5;
        return Ok;
    }
    int calls = 0;
    bool throws = false;
};

TEST_F(FailuresTest, OfTheServingSide) {
    struct Case {
        Faults faults;
        std::uint32_t methodId;
        std::string request;
        std::uint32_t code;
        std::vector<std::string> lines;
        bool throws = false;
    };
    using namespace std::literals;
    const std::string text = "YVA remoting, InvokeAbstractedMethod6: ";
    const std::string call = ", interface = 1598976331, staticAttr = 0";
    const std::string here = ". methodId = 0" + call;
    const std::string good =
        "\0\0\0\0"
        "\0\0\0\0"s;  // an empty text, no nulls
    const std::string priority = "YVA_SUCCEEDED(_result)) failed: result = 0x8000005c (Invalid size)";
    const Case cases[] = {
        {{}, 0, good, 0, {}},
        {{}, 0x7000, good, 0, {}},
        {{.hidden = IObjectMarshaller::iid}, 0, good, 0x80020224, {}},
        {{}, 1, good, 0x80000057, {}},
        {{},
         0x8000,
         "abc",
         0x8000005c,
         {"FILE(priority.DeserializeFromRope(reader)),(" + priority +
          "YVA remoting, InvokeAbstractedMethod6: cannot deserialize priority"}},
        {{},
         0x8000,
         good + "\x40\x3e\x40\0"s,
         0,
         {text + "priority flag detected in method.. methodId = 32768" + call}},
        {{},
         0,
         "abc",
         0x80020224,
         {text + "Failed to read the array of null argument flags, errCode = 0x8000005c (Invalid size)" + here}},
        {{},
         0,
         "\0\0\0\0\0\0\0\x80"s,
         0x80020224,
         {text + "Failed to read the array of null argument flags, errCode = 0x8000005b (Invalid version)" + here}},
        {{.deserialize = OutOfMemory},
         0,
         good,
         0x80020224,
         {text + "Failed to deserialize input arguments, errCode = 0x80000041 (Out of memory)" + here}},
        {{},
         0,
         "xx" + good,
         0x80020224,
         {text + "Failed to deserialize input arguments, errCode = 0x80000046 (Invalid argument)" + here}},
        {{.unread = 1},
         0,
         good,
         0x80020226,
         {text + "Deserialization of input arguments consumed 3 bytes, while data size is 4 bytes" + here}},
        // The target takes its record by reference: there is no null for it.
        {{},
         0,
         "\0\0\0\0"
         "\4\0\0\0"s,
         0x80020224,
         {text + "Failed to demarshal input arguments, errCode = 0x80000046 (Invalid argument)" + here}},
        {{}, 0, good, 0x80020224, {text + "Invoked method has thrown an exception" + here}, true},
        {{.serialize = OutOfMemory},
         0,
         good,
         0x80020226,
         {text + "Failed to serialize output arguments, errCode = 0x80000041 (Out of memory)" + here}},
    };
    Resolver resolver;
    const auto stub = Stub(IShellLinkResolver::iid, &resolver);
    for (const Case& each : cases) {
        SCOPED_TRACE(each.lines.empty() ? "" : each.lines[0]);
        faults_ = each.faults;
        resolver.throws = each.throws;
        resolver.calls = 0;
        yva::rope_v1::Writer reply;
        const auto request = yva::rope_v1::Node::Leaf(each.request.data(), each.request.size());
        EXPECT_EQ(stub->Dispatch(static_cast<std::uint16_t>(each.methodId), &request, &reply,
                                 static_cast<IConnection*>(&connection_)),
                  Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
        EXPECT_EQ(resolver.calls, each.code == 0 || each.throws || yva::Failed(each.faults.serialize));
    }
    yva::rope_v1::Writer reply;
    const auto request = yva::rope_v1::Node::Leaf(good.data(), good.size());
    EXPECT_EQ(stub->Dispatch(0, &request, &reply, nullptr), CallFailed);
}

TEST_F(FailuresTest, OfObjectsOnTheirWay) {
    using namespace std::literals;
    Resolver object;
    // A subscriber goes out, a collection comes back.
    faults_ = {.marshal = Code(0x80000045)};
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

TEST_F(FailuresTest, OfAQueryForAnInterface) {
    using namespace std::literals;
    const std::string text = "YVA remoting, InternalQueryInterface: ";
    const std::string here = ", handle = Cr-Wh-42, queried interface = 153";
    struct Case {
        Faults faults;
        std::uint32_t code;
        std::vector<std::string> lines;
    };
    const std::string good =
        "\0\0\0\0"
        "\x9\0\0\0\0\0\0\0"s;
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
    void* out = nullptr;
    for (const Case& each : cases) {
        faults_ = each.faults;
        EXPECT_EQ(proxy->QueryInterface(0x99, &out), Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
    }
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
    const Case cases[] = {
        {{}, 1000, "\x98\0\0\0more"s, 0, {}},
        {{},
         1000 | 0x8000,
         "\x98\0\0\0"s,
         0x80000057,
         {text + "Unknown method id. methodId = 33768, interface = 1598976331"}},
        {{}, 1000, "abc", 0x80020224, {text + "invalid size of request data = 3" + here}},
        {{.hidden = queryContextId}, 1000, "\x98\0\0\0"s, 0x80000001, {}},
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
    Resolver resolver;
    const auto stub = Stub(IShellLinkResolver::iid, &resolver);
    for (const Case& each : cases) {
        faults_ = each.faults;
        yva::rope_v1::Writer reply;
        const auto request = yva::rope_v1::Node::Leaf(each.request.data(), each.request.size());
        EXPECT_EQ(stub->Dispatch(each.methodId, &request, &reply, static_cast<IConnection*>(&connection_)),
                  Code(each.code));
        EXPECT_EQ(Lines(), each.lines);
        // Whatever happened, there is an answer in the reply.
        yva::vector_t<std::uint8_t> bytes;
        ReadStreamToVector(reply.root(), bytes);
        const std::string answer(bytes.begin(), bytes.end());
        if (each.methodId == 1000) {
            EXPECT_EQ(answer, each.code == 0 ? "\0\0\0\0"
                                               "\x9\0\0\0\0\0\0\0"s
                                             : "\x24\2\2\x80"
                                               "\0\0\0\0\0\0\0\0"s);
        }
    }
}

}  // namespace
