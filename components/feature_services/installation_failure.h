#pragma once

#include <cstdint>

#include "yva/rtl/string.h"

namespace feature_services {

// One reason why an update could not be installed. It has no type id, so that no definition can express it.
struct InstallationFailure {
    yva::string16_t first;
    yva::string16_t second;
    std::uint64_t third = 0;
};

}  // namespace feature_services
