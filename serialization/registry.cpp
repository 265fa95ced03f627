#include "serialization/registry.h"

namespace yva {

result_t TypeDescriptorStaticRegistry::EnumerateSerIds(vector_t<std::uint32_t>* ids) {
    if (!ids) return result::InvalidArgument;
    return ResultOf([&] {
        ids->reserve(rows_.size());
        for (const RegistryRow& row : rows_) ids->push_back(static_cast<std::uint32_t>(row.serid));
    });
}

result_t TypeDescriptorStaticRegistry::GetDescriptor(std::uint32_t serid, const TypeDescriptor** descriptor) {
    if (!descriptor) return result::InvalidArgument;
    for (const RegistryRow& row : rows_) {
        if (static_cast<std::uint32_t>(row.serid) != serid) continue;
        *descriptor = row.descriptor;
        return result::Ok;
    }
    return result::NotFound;
}

}  // namespace yva
