#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "yva/rtl/string.h"

// What the module knows about the installed product and the environment that it was configured with.
namespace platform::product_info {

// The product's own library fills this record, so its layout is shared with it.
struct ProductInformation {
    // The text that the module uses. All others are names and paths that only the product itself needs.
    static constexpr std::size_t registryKey = 4;

    std::uint32_t size = sizeof(ProductInformation);
    std::array<yva::string16_t, 30> texts;
    // The same as the 28th text.
    std::array<std::uint8_t, 16> guid = {0xa4, 0xd7, 0xe9, 0x13, 0x58, 0xc2, 0x4b, 0x6f,
                                         0x8e, 0x05, 0x7c, 0x1f, 0x39, 0xb2, 0xd6, 0xa8};
    std::uint32_t version[3] = {21, 3, 18};
    std::uint32_t reserved = 0;

    ProductInformation();
};
static_assert(sizeof(ProductInformation) == 1480 && offsetof(ProductInformation, guid) == 1448);

// Gets the record from "product_info.dll", which lies beside the module. If that library isn't there or can't be
// loaded, the built-in values hold. If it refuses, throws CheckResultFailedException. Nothing if the library has just
// changed or lacks its end: an installer may still be copying it, and loading half of it would end the process.
std::optional<ProductInformation> LoadProductInformation();

// A value of the environment. If the name has placeholders, %NAME%, the value is the name with their values in it.
// Throws std::system_error if the registry can't be read.
yva::string16_t GetEnvironmentValue(const std::u16string& registryKey, std::string_view name);

// How long connecting may take by default, in milliseconds.
// There is an answer even if the product's library is of no use.
std::uint32_t DefaultConnectionTimeLimit();

}  // namespace platform::product_info
