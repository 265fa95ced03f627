#include <gtest/gtest.h>

#include "components/settings_compatibility/anti_virus.h"
#include "components/settings_compatibility/exchange.h"
#include "host/connection.h"
#include "serialization/describe.h"
#include "tests/support/module.h"

namespace {

using namespace xeb_settings_compatibility;
using yva::result_t;
using yva::result::Ok;

// Returns the record that it was given.
struct Exchange final : host::Service<ISettingsRecordExchange> {
    result_t GetRecord(std::uint32_t, yva::any_struct_t& out) override {
        out = record;
        return Ok;
    }
    result_t PutRecord(const yva::any_struct_t& in) override {
        record = in;
        return Ok;
    }
    result_t GetRecordForPair(std::uint32_t, std::uint32_t, yva::any_struct_t&) override { return Ok; }
    result_t GetValueForRecord(const yva::any_struct_t&, std::uint32_t&) override { return Ok; }
    yva::any_struct_t record;
};

TEST(SettingsTest, ArriveWithAllTheirParts) {
    host::Host host(test::module);
    Exchange exchange;
    {
        host::Connection connection(host);
        const auto proxy = connection.Connect<ISettingsRecordExchange>(&exchange);
        const auto make = [&] {
            return yva::any_struct_t::Create(FileAv::Settings::typeDescriptor, nullptr, &host.allocator);
        };
        yva::any_struct_t sent = make(), received = make();
        auto& settings = *static_cast<FileAv::Settings*>(sent.object());
        settings.scanAction = {FileAv::ScanAction{3}, true, false};
        settings.useTorvane = {true, false, true};
        settings.sleepMode.schedule.from.ZQPRSS_Val = -5;
        settings.sleepMode.apps.apps.ZQPRSS_Val.resize(2);
        settings.sleepMode.apps.apps.ZQPRSS_Val[1].path = u"a path that needs memory";
        ASSERT_EQ(proxy->PutRecord(sent), Ok);
        ASSERT_EQ(proxy->GetRecord(1, received), Ok);

        ASSERT_EQ(received.descriptor(), &FileAv::Settings::typeDescriptor);
        const auto& read = *static_cast<FileAv::Settings*>(received.object());
        EXPECT_EQ(read.scanAction.ZQPRSS_Val, FileAv::ScanAction{3});
        EXPECT_TRUE(read.scanAction.ZQPRSS_Mnd);
        EXPECT_FALSE(read.scanAction.ZQPRSS_ValLck);
        EXPECT_TRUE(read.useTorvane.ZQPRSS_Val);
        EXPECT_FALSE(read.useTorvane.ZQPRSS_Mnd);
        EXPECT_TRUE(read.useTorvane.ZQPRSS_ValLck);
        EXPECT_EQ(read.detectBehavior.ZQPRSS_Val, FileAv::DetectBehavior{4});  // its default
        EXPECT_EQ(read.sleepMode.schedule.from.ZQPRSS_Val, -5);
        ASSERT_EQ(read.sleepMode.apps.apps.ZQPRSS_Val.size(), 2u);
        EXPECT_EQ(read.sleepMode.apps.apps.ZQPRSS_Val[1].path, u"a path that needs memory");
    }
    exchange.record.Reset();
}

TEST(SettingsTest, HostsKnowPolicyValuesByTheFullNamesOfTheirTypes) {
    struct Case {
        const yva::TypeDescriptor& type;
        std::string value;
    };
    for (const Case& each :
         {Case{yva::PolicyValue<bool>::typeDescriptor, "bool_t"},
          Case{yva::PolicyValue<std::uint8_t>::typeDescriptor, "uint8_t"},
          Case{yva::PolicyValue<yva::datetime_t>::typeDescriptor, "datetime_t"},
          Case{yva::PolicyValue<yva::vector_t<std::uint8_t>>::typeDescriptor, "yva::blob_t"},
          Case{yva::PolicyValue<yva::vector_t<yva::string16_t>>::typeDescriptor, "yva::vector_t<yva::string16_t>"},
          Case{yva::PolicyValue<yva::vector_t<WebAv::Rule>>::typeDescriptor,
               "yva::vector_t<xeb_settings_compatibility::WebAv::Rule>"},
          Case{yva::PolicyValue<Wyr::UserAgreement>::typeDescriptor,
               "xeb_settings_compatibility::Wyr::UserAgreement"}}) {
        EXPECT_EQ(each.type.name, "xeb_settings_compatibility::PolicyValue<" + each.value + ">");
    }
}

// It isn't a subscription, although it looks like one.
TEST(SettingsTest, WhoGetsEventsIsForTheTargetToForget) {
    struct Sink final : host::Service<ISettingsEvents> {
        result_t OnEvent(std::uint32_t) override { return Ok; }
    } sink;
    struct Publisher final : host::Service<ISettingsEventsSubscription> {
        result_t Subscribe(ISettingsEvents* subscriber) override {
            subscribed = yva::intrusive_ptr<ISettingsEvents>(subscriber);
            return Ok;
        }
        result_t Unsubscribe(ISettingsEvents*) override {
            subscribed = nullptr;
            return Ok;
        }
        yva::intrusive_ptr<ISettingsEvents> subscribed;
    } publisher;
    host::Host host(test::module);
    host::Connection connection(host);
    const auto proxy = connection.Connect<ISettingsEventsSubscription>(&publisher);
    ASSERT_EQ(proxy->Subscribe(&sink), Ok);
    connection.server.Disconnect();
    EXPECT_NE(publisher.subscribed, nullptr);
    publisher.subscribed = nullptr;
}

}  // namespace
