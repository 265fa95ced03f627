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

// Whether an element may move to another block as its bytes. A string may not: it can point into itself.
template <class T>
inline constexpr bool isRelocatable = std::is_trivially_copyable_v<T>;
template <class T>
inline constexpr bool isRelocatable<intrusive_ptr<T>> = true;

}  // namespace yva

namespace yva::types {

// The framework's dynamic array. Records hold it, and hosts read and write it in place: its layout is shared with them.
// A block is always freed through the allocator that the vector holds.
template <class T>
class vector_t {
public:
    vector_t() = default;
    explicit vector_t(const abi_v1_allocator& allocator) : allocator_(allocator) {}
    vector_t(std::initializer_list<T> elements) : vector_t() {
        reserve(elements.size());
        for (const T& element : elements) push_back(element);
    }
    // Takes no more room than the elements need.
    vector_t(const vector_t& other) : vector_t(WithRoom(other.size(), other.allocator_)) {
        std::uninitialized_copy(other.begin(), other.end(), begin_);
        end_ = begin_ + other.size();
    }
    // The source is left without a block, with its allocator.
    vector_t(vector_t&& other) noexcept
        : begin_(std::exchange(other.begin_, nullptr)),
          end_(std::exchange(other.end_, nullptr)),
          room_(std::exchange(other.room_, nullptr)),
          allocator_(other.allocator_) {}
    ~vector_t() {
        clear();
        FreeBlock();
    }

    static vector_t WithRoom(std::size_t capacity, const abi_v1_allocator& allocator) {
        vector_t made(allocator);
        if (capacity > maximum) throw std::length_error("construct");
        if (capacity != 0) made.SetBlock(made.Allocate(capacity), 0, capacity);
        return made;
    }
    // Takes over a block that the allocator has given out.
    static vector_t Adopt(T* block, std::size_t size, const abi_v1_allocator& allocator) {
        vector_t adopted(allocator);
        adopted.SetBlock(block, size, size);
        return adopted;
    }

    vector_t& operator=(const vector_t& other) {
        vector_t copy(other);
        swap(copy);
        return *this;
    }
    // The source keeps the block that was here, emptied.
    vector_t& operator=(vector_t&& other) noexcept {
        if (this == &other) return *this;
        clear();
        swap(other);
        return *this;
    }
    void swap(vector_t& other) noexcept {
        std::swap(begin_, other.begin_);
        std::swap(end_, other.end_);
        std::swap(room_, other.room_);
        std::swap(allocator_, other.allocator_);
    }
    friend void swap(vector_t& a, vector_t& b) noexcept { a.swap(b); }

    T* begin() { return begin_; }
    T* end() { return end_; }
    const T* begin() const { return begin_; }
    const T* end() const { return end_; }
    T* data() { return begin_; }
    const T* data() const { return begin_; }
    std::size_t size() const { return end_ - begin_; }
    std::size_t capacity() const { return room_ - begin_; }
    bool empty() const { return begin_ == end_; }
    T& operator[](std::size_t index) { return begin_[index]; }
    const T& operator[](std::size_t index) const { return begin_[index]; }
    T& back() { return end_[-1]; }
    const T& back() const { return end_[-1]; }
    const abi_v1_allocator& allocator() const { return allocator_; }

    friend bool operator==(const vector_t& a, const vector_t& b) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end());
    }

    void clear() { Shrink(0); }
    void reserve(std::size_t capacity) {
        if (capacity <= this->capacity()) return;
        if (capacity > maximum) throw std::length_error("vector::reserve");
        MoveTo(Allocate(capacity), size(), capacity);
    }
    // New elements have their default values. Without memory for them the vector stays as it is.
    void resize(std::size_t size) {
        if (size <= this->size()) return Shrink(size);
        const std::size_t extra = size - this->size();
        Extend(extra, [=](T* place) { std::uninitialized_value_construct_n(place, extra); });
    }
    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments) {
        Extend(1, [&](T* place) { new (place) T(std::forward<Arguments>(arguments)...); });
        return back();
    }
    void push_back(const T& element) { emplace_back(element); }
    void push_back(T&& element) { emplace_back(std::move(element)); }
    void pop_back() { Shrink(size() - 1); }

private:
    static constexpr std::size_t maximum = SIZE_MAX / sizeof(T);

    T* Allocate(std::size_t capacity) const { return static_cast<T*>(allocator_.Allocate(capacity * sizeof(T))); }
    void FreeBlock() {
        if (begin_) allocator_.Free(begin_);
    }
    void SetBlock(T* block, std::size_t size, std::size_t capacity) {
        begin_ = block;
        end_ = block + size;
        room_ = block + capacity;
    }
    void Shrink(std::size_t size) {
        T* end = std::exchange(end_, begin_ + size);
        std::destroy(end_, end);
    }

    // Adds elements, which the function constructs at the place that it is given. They stand complete, in a new block
    // if need be, before anything that was there is touched: so they may also be made from what was there.
    template <class Construct>
    void Extend(std::size_t extra, Construct construct) {
        if (extra <= static_cast<std::size_t>(room_ - end_)) {
            construct(end_);
            end_ += extra;
            return;
        }
        const std::size_t size = this->size();
        if (extra > maximum - size) throw std::length_error("vector::append");
        const std::size_t doubled = size < extra ? size + extra : std::min(2 * size, maximum);
        const std::size_t capacity = std::max<std::size_t>(doubled, 4);
        T* block = Allocate(capacity);
        try {
            construct(block + size);
        } catch (...) {
            allocator_.Free(block);
            throw;
        }
        MoveTo(block, size + extra, capacity);
    }
    // Moves the elements to the front of another block, which becomes that of the vector.
    void MoveTo(T* block, std::size_t size, std::size_t capacity) {
        if constexpr (isRelocatable<T>) {
            if (begin_) std::memcpy(static_cast<void*>(block), begin_, this->size() * sizeof(T));
        } else {
            std::uninitialized_move(begin_, end_, block);
            std::destroy(begin_, end_);
        }
        FreeBlock();
        SetBlock(block, size, capacity);
    }

    T* begin_ = nullptr;
    T* end_ = nullptr;
    T* room_ = nullptr;
    abi_v1_allocator allocator_;
};

}  // namespace yva::types

namespace yva {

using types::vector_t;
static_assert(sizeof(vector_t<std::uint8_t>) == 32);

template <class T>
inline constexpr bool isRelocatable<vector_t<T>> = true;

}  // namespace yva
