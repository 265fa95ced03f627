#pragma once

#include <cstdint>

#include "yva/rtl/string.h"
#include "yva/rtl/vector.h"

// The parts of a record that only hosts describe. They have no type ids, so no definition can express them.
namespace ui_services {

// A copy gets the entries but not the numbers. Lists can't be moved either, so they lose their numbers when a vector of
// records that hold them grows. Hosts can see that.
template <class Entry>
struct ListWithNumbers {
    yva::vector_t<Entry> entries;
    yva::vector_t<std::uint64_t> numbers;

    ListWithNumbers() = default;
    ListWithNumbers(const ListWithNumbers& other) : entries(other.entries) {}
    ListWithNumbers& operator=(const ListWithNumbers& other) {
        entries = other.entries;
        numbers.clear();
        return *this;
    }
};

struct OneText {
    std::uint32_t number = 0;
    yva::string8_t text;
};
struct TwoTexts {
    std::uint32_t number = 0;
    yva::string8_t texts[2];
    std::uint32_t secondNumber = 0;
};
struct SixTexts {
    std::uint32_t number = 0;
    yva::string8_t texts[6];
};
static_assert(sizeof(OneText) == 56 && sizeof(TwoTexts) == 112 && sizeof(SixTexts) == 296);

using NumberList = ListWithNumbers<std::uint64_t>;
using OneTextList = ListWithNumbers<OneText>;
using TwoTextsList = ListWithNumbers<TwoTexts>;
using SixTextsList = ListWithNumbers<SixTexts>;

}  // namespace ui_services
