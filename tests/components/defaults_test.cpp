/*
 * Checks the values that records hold right after they are made, where the enclosing record sets
 * them or where they are more than a plain number. Named members are read directly, while the
 * scanning settings are read as raw bytes at fixed offsets. One test goes further and follows a
 * variant through an assignment and a move.
 */
#include "tests/definitions/defaults/defaults.h"

#include <gtest/gtest.h>

#include <cstring>

#include "components/amsi/amsi.h"
#include "components/app_core/task_profiles.h"
#include "components/authentication/authentication.h"
#include "components/browser_protection/browsers.h"
#include "components/report_service/queries.h"

// Defaults that are more than a number in a definition.
namespace {

TEST(DefaultsTest, ANestedRecordCanHaveOtherDefaultsThanItsType) {
    const report_service::ReportServiceSettings settings;
    EXPECT_EQ(settings.databasePath, u"%Data%\\reports.db");
    EXPECT_TRUE(settings.sizeLimit.isOn);
    EXPECT_EQ(settings.sizeLimit.limit, 1024u);
    EXPECT_TRUE(settings.storeLimit.isOn);
    EXPECT_EQ(settings.storeLimit.limit, 30u);
    // On its own the type starts switched off, so the two limits above are switched on by the
    // record around them.
    EXPECT_FALSE(report_service::LimitCheck().isOn);
}

TEST(DefaultsTest, AMemberOfAnyTypeCanGetAnotherDefault) {
    const defaults::Defaults first;
    EXPECT_EQ(*first.text, u"a");
    EXPECT_EQ(first.setting->ZQPRSS_Val, INT64_MIN);
    EXPECT_EQ(*first.textSetting.ZQPRSS_Val, u"a");
    EXPECT_EQ(first.texts, (yva::vector_t<yva::string16_t>{u"a", u"b"}));
    EXPECT_EQ(first.numbers, yva::vector_t<std::int64_t>{INT64_MIN});
    EXPECT_EQ(first.time->ticks, 1u);
    EXPECT_EQ(first.letter, -1);

    // Reads the same member names with other values, which a default tied to the type of a member
    // could not satisfy for both records.
    const defaults::OtherDefaults other;
    EXPECT_EQ(*other.text, u"c");
    EXPECT_EQ(other.setting->ZQPRSS_Val, 1);
    EXPECT_EQ(*other.textSetting.ZQPRSS_Val, u"c");
    EXPECT_EQ(other.texts, yva::vector_t<yva::string16_t>{u"c"});
    EXPECT_TRUE(other.numbers.empty());
    EXPECT_EQ(other.time->ticks, 2u);
    EXPECT_EQ(other.letter, 'c');
}

TEST(DefaultsTest, AConditionComparesWithANumberUntilItIsMovedFrom) {
    using yva::VariantValue;
    browser_protection::PropertyCondition condition, target;
    EXPECT_EQ(condition.value.code(), VariantValue::Value32);
    EXPECT_EQ(condition.value.As<std::uint32_t>(), 0u);
    // The qualified name selects the assignment of VariantValue itself, which replaces the type
    // code together with the value.
    condition.value.VariantValue::operator=(VariantValue(VariantValue::String16, yva::string16_t(u"text")));
    target = std::move(condition);
    EXPECT_EQ(target.value.As<yva::string16_t>(), u"text");
    // Moving leaves Empty behind, not the Value32 zero that a new condition starts with.
    EXPECT_EQ(condition.value.code(), VariantValue::Empty);
}

TEST(DefaultsTest, CredentialsOfATaskAreThereFromTheStart) {
    const app_core::TaskConfiguration configuration;
    EXPECT_TRUE(configuration.credentials.present);
    EXPECT_TRUE(configuration.credentials.value.login.empty());
}

// The settings of scanning tasks have no names here. Hosts find them by their offsets.
TEST(DefaultsTest, SettingsOfScanningTasksStandWhereHostsLookForThem) {
    const amsi::AmsiTaskSettings settings;
    struct Case {
        std::size_t offset;
        std::uint32_t value;
    };
    for (const Case& each : {Case{4, 4095}, Case{12, 4}, Case{16, 150576}, Case{36, 0xffffffff}, Case{44, 4095},
                             Case{55, 100}, Case{60, 1}, Case{125, 0}, Case{132, 1}, Case{212, 1}, Case{312, 1}}) {
        std::uint32_t value = 0;
        // Copied, because offset 55 is not a multiple of four and a 32-bit read through a cast
        // pointer needs alignment.
        std::memcpy(&value, reinterpret_cast<const char*>(&settings) + each.offset, sizeof(value));
        EXPECT_EQ(value, each.value) << "at " << each.offset;
    }
}

}  // namespace
