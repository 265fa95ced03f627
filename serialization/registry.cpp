/*
 * Serves a component's descriptor table to hosts: one method lists the ids of its rows, the other
 * turns an id into a row number through the index and hands out the pointer stored there.
 */
#include "serialization/registry.h"

namespace yva {

result_t TypeDescriptorStaticRegistry::EnumerateSerIds(vector_t<std::uint32_t>* ids) {
    if (!ids) return result::InvalidArgument;
    return ResultOfFilling([&] {
        ids->reserve(table_.rows.size());
        for (const TypeDescriptor* row : table_.rows) ids->push_back(static_cast<std::uint32_t>(row->id));
    });
}

result_t TypeDescriptorStaticRegistry::GetDescriptor(std::uint32_t serid, const TypeDescriptor** descriptor) {
    if (!descriptor) return result::InvalidArgument;
    const std::size_t row = table_.ids.Find(serid);
    if (row == IdLookup::none) return result::NotFound;
    *descriptor = table_.rows[row];
    return result::Ok;
}

}  // namespace yva
