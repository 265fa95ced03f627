#include <execinfo.h>
#include <gtest/gtest.h>

#include "components/performance_tools/performance_tools.h"
#include "components/unwanted_products/unwanted_products.h"
#include "tests/support/calls.h"

// Calls every method of every interface, through a proxy, a connection and a stub. The target is a second proxy, whose
// connection ends here: it shows which method was called with which arguments, and answers. So these tests only need
// the tables that describe the methods.
namespace {

using namespace test;

struct Variation {
    const char* name;
    host::ConnectionOptions options;
    bool nulls;  // passes null wherever it can
};

class ConnectionsTest : public testing::TestWithParam<Variation> {};

TEST_P(ConnectionsTest, CarryTheirArgumentsToTheTargetAndBack) {
    host::Host host(test::module);
    const auto interfaces = test::AllInterfaces(host);
    ASSERT_FALSE(interfaces.empty());
    const Variation& variation = GetParam();
    for (const ProxyStubTableRow* interface : interfaces) {
        Relay relay(host, *interface, variation.options);
        RecordingConnection& recorder = relay.recorder;
        for (std::size_t index = 0; index < interface->methods.size(); ++index) {
            char name[64];
            std::snprintf(name, sizeof(name), "interface %08x, method %zu", interface->iid, index);
            SCOPED_TRACE(name);
            const MethodRow& method = interface->methods[index];
            if (!method.signature) continue;
            const Signature& signature = *method.signature;

            Arguments sent(host, signature), answer(host, signature);
            sent.Fill(signature.servedRequest);
            answer.Fill(signature.servedReply);
            answer.result() = yva::result::False;
            int objects = 0;
            std::uint32_t nulls = 0;
            for (std::size_t i = 0; i < signature.count; ++i) {
                const ArgumentForm* form = signature.arguments[i].form;
                if (form == &forms::outObject) answer.slots()[i].handle = variation.nulls ? 0 : 9;
                if (form == &forms::inObject && !variation.nulls) {
                    sent.SetObject(i, relay.object);
                    ++objects;
                }
                if (!variation.nulls || !sent.SetNull(i)) continue;
                nulls |= 2u << i;
                answer.SetNull(i);
            }
            std::string request = sent.Bytes(signature.servedRequest);
            recorder.reply = answer.Bytes(signature.servedReply);
            if (variation.options.nulls) {
                request.append(reinterpret_cast<const char*>(&nulls), sizeof(nulls));
                recorder.reply.append(4, '\0');
            }
            recorder.calls = recorder.objects = 0;

            EXPECT_EQ(method.call(relay.proxy.get(), sent.slots()), yva::result::False);

            EXPECT_EQ(recorder.calls, 1);
            EXPECT_EQ(recorder.methodId, index);
            EXPECT_EQ(recorder.objects, objects);
            EXPECT_EQ(recorder.identity, method.controller == Controller::Impersonate ? "client" : "");
            if (objects == 0) {  // the connection chooses their handles
                EXPECT_EQ(recorder.request, request);
            }
            sent.result() = yva::result::False;
            for (std::size_t i = 0; i < signature.count; ++i) {
                if (signature.arguments[i].form != &forms::outObject) continue;
                void* place = sent.slots()[i].value;
                EXPECT_EQ(place && *static_cast<void**>(place), !variation.nulls);
                answer.slots()[i].handle = sent.slots()[i].handle = 0;
            }
            EXPECT_EQ(sent.Bytes(signature.servedReply), answer.Bytes(signature.servedReply));
        }
        relay.connection.server.Disconnect();
        relay.connection.client.Disconnect();
        EXPECT_EQ(relay.object.references(), 0u);
    }
    EXPECT_EQ(host.tracer.TakeLines(), std::vector<std::string>());
}

TEST(MethodsTest, AreNotCalledWithoutARecordThatTheyTakeByReference) {
    host::Host host(test::module);
    int tried = 0;
    for (const ProxyStubTableRow* interface : test::AllInterfaces(host)) {
        Relay relay(host, *interface, {});
        for (std::size_t index = 0; index < interface->methods.size(); ++index) {
            if (!interface->methods[index].signature) continue;
            const Signature& signature = *interface->methods[index].signature;
            if (signature.count != 1 || signature.arguments[0].form != &forms::record) continue;
            if (!Travels(signature.arguments[0].direction, In)) continue;
            ++tried;
            const auto request = yva::rope_v1::Node::Leaf("\0\0\0\0", 5);  // no record, no nulls
            yva::rope_v1::Writer reply;
            EXPECT_EQ(relay.connection.client.SendReceive(1, static_cast<std::uint32_t>(index), &request, &reply),
                      yva::result::CallFailed);
        }
        EXPECT_EQ(relay.recorder.calls, 0);
    }
    EXPECT_GT(tried, 0);
}

TEST(MethodsTest, GiveNoObjectWhenTheyFail) {
    using Registry = antimalware::unwanted_products::IIgnoredProductRegistry;
    host::Host host(test::module);
    Relay relay(host, Registry::remoting, {});
    relay.recorder.reply = std::string(
        "\x4c\0\0\x80"
        "\x9\0\0\0\0\0\0\0"
        "\0\0\0\0",
        16);  // a failure with an object
    // The caller's place had an object before.
    auto* collection = reinterpret_cast<antimalware::unwanted_products::IIgnoredProductCollection*>(&relay.object);
    EXPECT_EQ(static_cast<Registry*>(relay.proxy.get())->GetCollection(&collection), yva::result::NotFound);
    EXPECT_EQ(collection, nullptr);
    EXPECT_EQ(relay.object.references(), 0u);
}

// Reports of a crash in a target have to show who called it.
TEST(MethodsTest, LeaveTheirCallersInStackTraces) {
    using performance_tools::ILargeFilesRegistry;
    host::Host host(test::module);
    Relay relay(host, ILargeFilesRegistry::remoting, {});
    const void* caller = __builtin_return_address(0);
    bool isShown = false;
    relay.recorder.meanwhile = [&](std::uint64_t) {
        void* frames[100];
        isShown = std::count(frames, frames + backtrace(frames, 100), caller) != 0;
    };
    static_cast<ILargeFilesRegistry*>(relay.proxy.get())->Method2(7);
    EXPECT_TRUE(isShown);
}

INSTANTIATE_TEST_SUITE_P(Methods, ConnectionsTest,
                         testing::Values(Variation{"ropes", {.ropes = true, .nulls = true, .client = "client"}, false},
                                         Variation{"flat", {.ropes = false, .nulls = false, .client = "client"}, false},
                                         Variation{"nulls", {.ropes = true, .nulls = true, .client = "client"}, true}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
