#include "idl/layout.h"

#include <algorithm>

namespace idl {
namespace {

std::uint32_t RoundUp(std::uint32_t size, std::uint32_t align) {
    return (size + align - 1) / align * align;
}

// An empty record takes no room as a base.
bool IsEmpty(const Record& record) {
    return record.fields.empty() && !record.polymorphic &&
           (!record.base || !record.base->symbol || !record.base->symbol->record ||
            IsEmpty(*record.base->symbol->record));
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
    const auto [entry, isNew] = known_.try_emplace(&record);
    if (isNew) {
        // The record is unknown until this ends. So one that contains itself ends the search, too.
        Known computed = Compute(record);
        entry->second = std::move(computed);
    }
    return entry->second;
}

Layout::Known Layout::Compute(const Record& record) {
    Known known;
    if (record.idOnly || record.faulty) return known;
    Extent all;
    if (record.polymorphic) all = {8, 8};
    std::uint32_t ownAlign = 1;
    if (record.base) {
        const auto base = Of(*record.base);
        if (!base || !record.base->symbol->record) return known;
        if (!IsEmpty(*record.base->symbol->record)) all = *base;
        ownAlign = base->align;  // new members start after the whole base, never in its padding
    }
    for (const Field& field : record.fields) {
        const auto extent = Of(field.type);
        if (!extent) return known;
        ownAlign = std::max(ownAlign, extent->align);
        known.offsets.push_back(RoundUp(all.size, ownAlign));
        all.size = known.offsets.back() + extent->size;
        all.align = std::max(all.align, ownAlign);
        ownAlign = 1;
    }
    known.extent = Extent{std::max(1u, RoundUp(all.size, all.align)), all.align};
    return known;
}

}  // namespace idl
