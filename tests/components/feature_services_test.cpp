/*
 * Checks what hosts can observe of feature service records: the protocol version in new messages,
 * the order of a default list, and the places of known members in the type descriptors. The last
 * tests call Assign and Move through the descriptor's operations, as generic code does that has
 * only a descriptor. They show that assigning device information merges it, while copying does
 * not.
 */
#include <gtest/gtest.h>

#include "components/feature_services/error_reports.h"
#include "components/feature_services/home_network.h"
#include "components/feature_services/portal_messages.h"
#include "components/feature_services/vpn.h"
#include "host/services.h"

namespace feature_services {
namespace {

// Makes one message of each type in the pack and compares its version. A single fold runs them
// all, so the name from the descriptor is what tells a failing type from the others.
template <class... Messages>
void ExpectVersion(const char* version) {
    const auto expect = [&](const auto& message, const char* name) {
        EXPECT_EQ(message.protocolVersion, version) << name;
    };
    (expect(Messages(), Messages::typeDescriptor.name), ...);
}

TEST(FeatureServicesTest, MessagesStartWithTheVersionOfTheirProtocol) {
    ExpectVersion<XmppMessageBase, TimestampedXmppMessage, ChildDetected, GetChildDetectionState, ChildDetectionState,
                  DisableChildDetection, HddStatusWarningReport, CanISendNHDPData, NHDPDataSendVerdict,
                  NHDPDataSendVerdictChanged, NHDPDataSendVerdictChangedAck>("1.0.0.0");
    ExpectVersion<SetNetworkStatus, GetNetworkStatus, NetworkInfo, SetDevicesStatuses, GetDevicesStatuses,
                  GetAllDevicesStatuses, DevicesStatuses, RegisterDevice, GetFamily, Family, SetParameterAliases,
                  GetDeviceDetails, DeviceDetails, InstalledServiceLastSeen, IosDiscovered>("2.0.0.0");
}

TEST(FeatureServicesTest, VpnSettingsStartWithAllInsecureAttributesInOrder) {
    // Comparing vectors also compares the order, so a sorted 0, 1, 2, 3, 4 would fail.
    EXPECT_EQ(VpnClientSettings_f205167b().insecureAttributes, (yva::vector_t<std::uint32_t>{0, 3, 1, 2, 4}));
}

// Some members of these are unknown. The others have to stay where hosts look for them.
TEST(FeatureServicesTest, KnownMembersOfPartlyKnownRecordsAreInPlace) {
    struct Case {
        const yva::TypeDescriptor& type;
        const char* name;
        std::uint32_t kind, offset;
    };
    using namespace yva::kind;
    const auto &installation = InstallEventBase::typeDescriptor, &error = ProductErrorInfo::typeDescriptor;
    for (const Case& each : {
             Case{installation, "errorCategory", U32, 0},
             {installation, "errorCode", U32, 4},
             {installation, "machineId", String8, 8},
             {installation, "applicationId", U32, 56},
             {installation, "ppcsId", U32, 60},
             {installation, "localization", String8, 64},
             {error, "version", U16, 0},
             {error, "common_info", CommonInfo::serid, 8},
             {error, "error_info", ErrorInfo::serid, 192},
             {error, "https_error", HttpsError::serid, 408},
         }) {
        // The table has no count and ends with an entry flagged End. The flag is tested before the
        // name, and a name that isn't found stops the loop there, where the assertion reports it.
        const yva::FieldEntry* field = each.type.fields;
        while (field->flags != yva::flags::End && std::string_view(field->name) != each.name) ++field;
        ASSERT_NE(field->flags, yva::flags::End) << each.name;
        EXPECT_EQ(field->kind, each.kind) << each.name;
        EXPECT_EQ(field->offset, each.offset) << each.name;
        EXPECT_EQ(each.type.size, 544u);
    }
    EXPECT_EQ(ProductErrorInfo().version, 5);
}

// The two records overlap only in deviceType, 7 against 8. The name is only in known_ and the id
// only in news_, so each member shows where a result came from.
class DeviceInformationTest : public testing::Test {
protected:
    DeviceInformationTest() {
        known_.userProvidedInformation.name = yva::string16_t(u"printer");
        known_.userProvidedInformation.deviceType = 7u;
        news_.userProvidedInformation.deviceType = 8u;
        news_.deviceId = yva::string16_t(u"device");
    }

    DeviceInformation_182b4e69 known_, news_;
    const yva::SerObjDescriptorHelper& operations_ = *DeviceInformation_182b4e69::typeDescriptor.operations;
};

TEST_F(DeviceInformationTest, KeepsWhatTheUserSaidUnlessTheNewsReplacesIt) {
    // The source comes first. The type 7 becomes 8 and the id arrives, but the name that news_
    // lacks doesn't erase "printer".
    operations_.Assign(&news_, &known_);
    EXPECT_EQ(known_.deviceId, u"device");
    ASSERT_TRUE(known_.userProvidedInformation.name);
    EXPECT_EQ(*known_.userProvidedInformation.name, u"printer");
    EXPECT_EQ(*known_.userProvidedInformation.deviceType, 8u);
    EXPECT_FALSE(known_.userProvidedInformation.isNewDevice);

    // A copy has no earlier state to keep, so the missing name stays missing.
    const DeviceInformation_182b4e69 copy(news_);
    EXPECT_FALSE(copy.userProvidedInformation.name);
}

TEST_F(DeviceInformationTest, IsNotMoved) {
    // Move has to refuse and leave both sides alone: known_ keeps its name, and news_ keeps its id
    // without gaining a name.
    EXPECT_FALSE(operations_.Move(&known_, &news_));
    EXPECT_EQ(news_.deviceId, u"device");
    EXPECT_TRUE(known_.userProvidedInformation.name);
    EXPECT_FALSE(news_.userProvidedInformation.name);
}

}  // namespace
}  // namespace feature_services
