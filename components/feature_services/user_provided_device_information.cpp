/*
 * Defines the special members of a device record whose copy assignment merges: a value that the
 * other record lacks leaves the known one in place.
 */
#include "components/feature_services/home_network.h"

namespace feature_services {

using Information = UserProvidedDeviceInformation_0ba42e75;

Information::UserProvidedDeviceInformation_0ba42e75() = default;
Information::UserProvidedDeviceInformation_0ba42e75(const Information&) = default;
Information::~UserProvidedDeviceInformation_0ba42e75() = default;

// Keeps the values that the other one doesn't have.
Information& Information::operator=(const Information& other) {
    const auto merge = [](auto& known, const auto& news) {
        if (news) known = news;
    };
    merge(name, other.name);
    merge(deviceType, other.deviceType);
    merge(deviceModel, other.deviceModel);
    merge(isNewDevice, other.isNewDevice);
    // Taken over without a test, so here the other record decides even if its value is empty.
    isSentToCloud = other.isSentToCloud;
    return *this;
}

}  // namespace feature_services
