#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace yva {

// Finds the row of an id in a table with an index. This takes the same short time for every row, however many there
// are: ids are random, so the upper bits of an id say almost exactly where it is among the sorted ones.
class IdLookup {
public:
    static constexpr std::size_t none = SIZE_MAX;

    constexpr IdLookup(const std::uint32_t* ids, const std::uint16_t* rows, const std::uint16_t* starts, int shift)
        : ids_(ids), rows_(rows), starts_(starts), shift_(shift) {}

    // If an id is there twice, the first row counts.
    std::size_t Find(std::uint32_t id) const {
        const std::uint16_t* start = starts_ + (std::uint64_t{id} >> shift_);
        for (std::size_t i = start[0]; i < start[1]; ++i) {
            if (ids_[i] == id) return rows_[i];
        }
        return none;
    }

private:
    const std::uint32_t* ids_;     // sorted
    const std::uint16_t* rows_;    // the row of each of them in the table
    const std::uint16_t* starts_;  // for the upper bits of an id: where to start among the sorted ones
    int shift_;
};

// The index of a table. It is constant data without addresses, so processes share it.
template <std::size_t N>
class IdIndex {
public:
    constexpr explicit IdIndex(const std::array<std::uint32_t, N>& table) {
        for (std::size_t i = 0; i < N; ++i) rows_[i] = static_cast<std::uint16_t>(i);
        std::sort(rows_.begin(), rows_.end(),
                  [&](std::uint16_t a, std::uint16_t b) { return table[a] != table[b] ? table[a] < table[b] : a < b; });
        for (std::size_t i = 0; i < N; ++i) {
            ids_[i] = table[rows_[i]];
            ++starts_[(std::uint64_t{ids_[i]} >> shift) + 1];
        }
        for (std::size_t i = 1; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
    }
    constexpr operator IdLookup() const { return {ids_.data(), rows_.data(), starts_.data(), shift}; }

private:
    static_assert(N <= UINT16_MAX);
    static constexpr int bits = std::bit_width(N);
    static constexpr int shift = 32 - bits;

    std::array<std::uint32_t, N> ids_ = {};
    std::array<std::uint16_t, N> rows_ = {};
    std::array<std::uint16_t, (std::size_t{1} << bits) + 1> starts_ = {};
};

}  // namespace yva
