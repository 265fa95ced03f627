#pragma once

#include <cstdint>

#include "yva/rtl/string.h"

namespace feature_services {

// A reason why an update couldn't be installed. It has no type id, so a definition can't express it.
struct InstallationFailure {
    yva::string16_t first;
    yva::string16_t second;
    std::uint64_t third = 0;
};

}  // namespace feature_services
