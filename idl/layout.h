#pragma once

#include <map>
#include <optional>

#include "idl/model.h"

namespace idl {

struct Extent {
    std::uint32_t size = 0;
    std::uint32_t align = 1;
};

// Computes how the C++ compiler lays out records. Assertions in the generated code confirm every size.
class Layout {
public:
    // The size of a member of this type; nothing if a fault makes it unknown.
    std::optional<Extent> Of(const Type& type);
    std::optional<Extent> Of(const Record& record);
    // The offsets of a record's members, in their order.
    std::vector<std::uint32_t> Offsets(const Record& record);

private:
    struct Known {
        std::optional<Extent> extent;
        std::vector<std::uint32_t> offsets;
    };
    const Known& Find(const Record& record);
    Known Compute(const Record& record);

    std::map<const Record*, Known> known_;
};

}  // namespace idl
