#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "yva/rtl/string.h"

// What the module knows of the installed product, and of the environment that the product was configured with.
namespace platform::product_info {

// The product's own library fills this record, so its layout is shared with it.
struct ProductInformation {
    // The texts that have a meaning here; all others are names and paths that only the product itself needs.
    static constexpr std::size_t registryKey = 4, guidText = 27;

    std::uint32_t size = sizeof(ProductInformation);
    std::array<yva::string16_t, 30> texts;
    std::array<std::uint8_t, 16> guid = {};
    std::uint32_t version[3] = {21, 3, 18};
    std::uint32_t reserved = 0;

    ProductInformation();
};
static_assert(sizeof(ProductInformation) == 1480 && offsetof(ProductInformation, guid) == 1448);

// Asks "product_info.dll" for the record. Without that library the built-in values hold; with one that is of no use it
// throws.
ProductInformation LoadProductInformation();

// A value of the environment. A name with placeholders (%NAME%) stands for the text that they expand to.
yva::string16_t GetEnvironmentValue(const ProductInformation& product, std::string_view name);

// How long a connection may take to come about, in milliseconds, unless it is told otherwise. There is an answer even
// when the product's library is of no use.
std::uint32_t DefaultConnectionTimeLimit();

}  // namespace platform::product_info
