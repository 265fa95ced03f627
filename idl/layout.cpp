#include "idl/layout.h"

#include <algorithm>

namespace idl {
namespace {

std::uint32_t RoundUp(std::uint32_t size, std::uint32_t align) {
    return (size + align - 1) / align * align;
}

// An empty record takes no room as a base.
bool IsEmpty(const Record& record) {
    const Record* base = BaseOf(record);
    return record.fields.empty() && !record.polymorphic && (!base || IsEmpty(*base));
}

}  // namespace

std::optional<Extent> Layout::Of(const Type& type) {
    if (!type.symbol) return {};
    std::optional<Extent> extent = Extent{type.symbol->size, type.symbol->align};
    if (type.symbol->record) {
        extent = Of(*type.symbol->record);
    } else if (type.symbol->special.flags != 0) {
        if (type.arguments.empty()) return {};
        extent = Of(type.arguments[0]);
        if (extent) extent->size = RoundUp(extent->size + type.symbol->special.flags, extent->align);
    } else if (extent->size == 0) {
        return {};
    }
    if (extent && type.length != 0) extent->size *= type.length;
    return extent;
}

std::optional<Extent> Layout::Of(const Record& record) {
    return Find(record).extent;
}

std::vector<std::uint32_t> Layout::Offsets(const Record& record) {
    return Find(record).offsets;
}

const Layout::Known& Layout::Find(const Record& record) {
    const auto known = known_.find(&record);
    return known != known_.end() ? known->second : known_.emplace(&record, Compute(record)).first->second;
}

Layout::Known Layout::Compute(const Record& record) {
    Known known;
    if (record.idOnly || record.faulty) return known;
    Extent all;
    if (record.polymorphic) all = {8, 8};
    if (record.base) {
        const auto base = Of(*record.base);
        if (!base || !record.base->symbol->record) return known;
        // The members of a derived record start after the whole base, never in its padding.
        if (!IsEmpty(*record.base->symbol->record)) all = *base;
    }
    for (const Field& field : record.fields) {
        const auto extent = Of(field.type);
        if (!extent) return known;
        known.offsets.push_back(RoundUp(all.size, extent->align));
        all.size = known.offsets.back() + extent->size;
        all.align = std::max(all.align, extent->align);
    }
    known.extent = Extent{std::max(1u, RoundUp(all.size, all.align)), all.align};
    return known;
}

}  // namespace idl
