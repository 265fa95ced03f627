#pragma once

#include <cstdint>

#include "yva/rtl/string.h"

// Parts of the settings that a definition can't express: they have members at odd offsets, or no type id.
namespace amsi {

#pragma pack(push, 1)
struct alignas(4) SizeLimits {
    std::uint8_t first = 0;
    std::uint8_t second = 0;
    std::uint8_t third = 1;
    std::uint32_t limit = 100;
    std::uint8_t fourth = 0;
};
struct alignas(4) TimeLimits {
    std::uint8_t first = 0;
    std::uint32_t limit = 0;
    std::uint8_t second = 0;
    std::uint8_t third = 1;
    std::uint8_t fourth = 0;
};
#pragma pack(pop)
static_assert(sizeof(SizeLimits) == 8 && sizeof(TimeLimits) == 8);

struct ScanEntry {
    yva::string16_t text;
    std::uint8_t flag = 0;
};

}  // namespace amsi
