#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "yva/rtl/allocator.h"

namespace yva {

// Whether an element can be moved by copying its bytes. A string can't: it may point into itself.
template <class T>
inline constexpr bool isRelocatable = std::is_trivially_copyable_v<T>;
template <class T>
inline constexpr bool isRelocatable<intrusive_ptr<T>> = true;

}  // namespace yva

namespace yva::types {

// The framework's dynamic array. Records hold it, and hosts read and write it in place: its layout is shared with them.
// The elements lie in one block from its allocator.
template <class T>
class vector_t {
public:
    vector_t() = default;
    explicit vector_t(const abi_v1_allocator& allocator) : allocator_(allocator) {}
    vector_t(std::initializer_list<T> elements) : vector_t() { Fill(elements.begin(), elements.end()); }
    // Takes over a block from the allocator that is full of elements.
    vector_t(T* block, std::size_t size, abi_v1_allocator allocator)
        : block_{block, block + size, block + size}, allocator_(std::move(allocator)) {}
    // A copy has the same allocator, and only as much room as it needs.
    vector_t(const vector_t& other) : vector_t(other.allocator_) { Fill(other.begin(), other.end()); }
    // The source loses its block and keeps its allocator.
    vector_t(vector_t&& other) noexcept : block_(std::exchange(other.block_, {})), allocator_(other.allocator_) {}
    ~vector_t() {
        std::destroy(begin(), end());
        if (block_.begin) allocator_.Free(block_.begin);
    }

    // An empty vector with room for so many elements.
    static vector_t WithRoom(std::size_t capacity, const abi_v1_allocator& allocator) {
        if (capacity > maximum) throw std::length_error("construct");
        vector_t made(allocator);
        made.reserve(capacity);
        return made;
    }

    vector_t& operator=(const vector_t& other) {
        vector_t(other).swap(*this);
        return *this;
    }
    // The source gets the block that was here, without elements.
    vector_t& operator=(vector_t&& other) noexcept {
        if (this == &other) return *this;
        clear();
        swap(other);
        return *this;
    }
    void swap(vector_t& other) noexcept {
        std::swap(block_, other.block_);
        std::swap(allocator_, other.allocator_);
    }

    T* data() { return block_.begin; }
    const T* data() const { return block_.begin; }
    std::size_t size() const { return end() - begin(); }
    std::size_t capacity() const { return block_.capacityEnd - begin(); }
    bool empty() const { return begin() == end(); }
    T* begin() { return block_.begin; }
    T* end() { return block_.end; }
    const T* begin() const { return block_.begin; }
    const T* end() const { return block_.end; }
    T& operator[](std::size_t index) { return begin()[index]; }
    const T& operator[](std::size_t index) const { return begin()[index]; }
    T& back() { return end()[-1]; }
    const T& back() const { return end()[-1]; }
    const abi_v1_allocator& allocator() const { return allocator_; }

    friend bool operator==(const vector_t& a, const vector_t& b) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end());
    }

    // The elements that these functions take may be the vector's own. A failure leaves the vector as it was.
    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments) {
        Extend(1, [&](T* place) { new (place) T(std::forward<Arguments>(arguments)...); });
        return back();
    }
    void push_back(const T& element) { emplace_back(element); }
    void push_back(T&& element) { emplace_back(std::move(element)); }
    void assign(const T* first, const T* last) {
        vector_t copy(allocator_);
        copy.Fill(first, last);
        swap(copy);
    }
    // New elements have their default value.
    void resize(std::size_t size) {
        if (size <= this->size()) return Truncate(begin() + size);
        const std::size_t extra = size - this->size();
        Extend(extra, [=](T* place) { std::uninitialized_value_construct_n(place, extra); });
    }
    void reserve(std::size_t capacity) {
        if (capacity <= this->capacity()) return;
        if (capacity > maximum) throw std::length_error("vector::reserve");
        MoveTo(capacity, [](T*) {});
    }
    void pop_back() { Truncate(end() - 1); }
    void clear() { Truncate(begin()); }

private:
    static constexpr std::size_t maximum = SIZE_MAX / sizeof(T);

    T* Allocate(std::size_t capacity) const { return static_cast<T*>(allocator_.Allocate(capacity * sizeof(T))); }
    void SetBlock(T* block, std::size_t size, std::size_t capacity) {
        block_ = {block, block + size, block + capacity};
    }
    // Copies elements into a vector that has no block yet.
    void Fill(const T* first, const T* last) {
        if (first == last) return;
        SetBlock(Allocate(last - first), 0, last - first);
        block_.end = std::uninitialized_copy(first, last, begin());
    }
    void Truncate(T* end) {
        std::destroy(end, block_.end);
        block_.end = end;
    }

    // Adds elements. The function constructs them at the given place.
    template <class Construct>
    void Extend(std::size_t extra, Construct construct) {
        if (extra <= static_cast<std::size_t>(block_.capacityEnd - end())) {
            construct(end());
        } else {
            const std::size_t size = this->size();
            if (extra > maximum - size) throw std::length_error("vector::append");
            const std::size_t capacity = size < extra ? size + extra : std::min(2 * size, maximum);
            MoveTo(std::max<std::size_t>(capacity, 4), construct);
        }
        block_.end += extra;
    }
    // Moves to a larger block. The new elements are constructed first: that may fail, and may need the old ones where
    // they are. Elements that can't be moved are copied, which may fail, too.
    template <class Construct>
    void MoveTo(std::size_t capacity, Construct construct) {
        constexpr bool isMovable = isRelocatable<T> || std::is_nothrow_move_constructible_v<T>;
        const std::size_t size = this->size();
        T* block = Allocate(capacity);
        T* copied = block;
        try {
            if constexpr (!isMovable) copied = std::uninitialized_copy(begin(), end(), block);
            construct(block + size);
        } catch (...) {
            std::destroy(block, copied);
            allocator_.Free(block);
            throw;
        }
        if constexpr (isRelocatable<T>) {
            if (size != 0) std::memcpy(static_cast<void*>(block), block_.begin, size * sizeof(T));
        } else {
            if constexpr (isMovable) std::uninitialized_move(begin(), end(), block);
            std::destroy(begin(), end());
        }
        if (block_.begin) allocator_.Free(block_.begin);
        SetBlock(block, size, capacity);
    }

    struct Block {
        T* begin = nullptr;
        T* end = nullptr;
        T* capacityEnd = nullptr;
    };

    Block block_;
    abi_v1_allocator allocator_;
};

}  // namespace yva::types

namespace yva {

using types::vector_t;
static_assert(sizeof(vector_t<std::uint8_t>) == 32);

template <class T>
inline constexpr bool isRelocatable<vector_t<T>> = true;

}  // namespace yva
