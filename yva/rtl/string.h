#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string_view>

#include "yva/rtl/allocator.h"

namespace yva::types {

// The framework's string. Records hold it, and hosts read and write it in place: its layout is shared with them.
// Short texts lie in the string itself. A block is always freed through the allocator that the string holds.
template <class Unit>
class basic_string_t {
    using view = std::basic_string_view<Unit>;
    using traits = std::char_traits<Unit>;

    static constexpr std::size_t inlineCapacity = 16 / sizeof(Unit) - 1;
    static constexpr std::size_t limit = sizeof(Unit) == 1 ? SIZE_MAX - 1 : SIZE_MAX / 2;

public:
    // The block that a string has grown out of. It is freed only when the new text is in place: that may come from the
    // old one.
    class OldBlock {
    public:
        OldBlock() = default;
        OldBlock(Unit* block, const abi_v1_allocator& allocator) : block_(block), allocator_(&allocator) {}
        OldBlock(const OldBlock&) = delete;
        OldBlock& operator=(const OldBlock&) = delete;
        ~OldBlock() {
            if (block_) allocator_->Free(block_);
        }

    private:
        Unit* block_ = nullptr;
        const abi_v1_allocator* allocator_ = nullptr;
    };

    basic_string_t() = default;
    explicit basic_string_t(const abi_v1_allocator& allocator) : allocator_(allocator) {}
    basic_string_t(const Unit* text, const abi_v1_allocator& allocator = {}) : allocator_(allocator) {
        if (text) append(text, traits::length(text));
    }
    // Takes no more room than the text needs.
    explicit basic_string_t(view text, const abi_v1_allocator& allocator = {}) : allocator_(allocator) {
        if (text.size() > limit) throw std::length_error("yva::basic_string_t constructor");
        if (text.size() > inlineCapacity) {
            data_ = Allocate(text.size());
            capacity_ = text.size();
        }
        Write(0, text);
        SetSize(text.size());
    }
    basic_string_t(const basic_string_t& other) : allocator_(other.allocator_) { append(other.data_, other.size_); }
    // The source is left empty, with its allocator.
    basic_string_t(basic_string_t&& other) noexcept : allocator_(other.allocator_) { Take(other); }
    ~basic_string_t() { FreeBlock(); }

    basic_string_t& operator=(const basic_string_t& other) {
        if (this == &other) return *this;
        if (allocator_ == other.allocator_) return assign(other);
        basic_string_t copy(other);
        swap(copy);
        return *this;
    }
    basic_string_t& operator=(basic_string_t&& other) noexcept {
        if (this == &other) return *this;
        FreeBlock();
        allocator_ = other.allocator_;
        Take(other);
        return *this;
    }
    void swap(basic_string_t& other) noexcept {
        basic_string_t taken(std::move(other));
        other = std::move(*this);
        *this = std::move(taken);
    }
    friend void swap(basic_string_t& a, basic_string_t& b) noexcept { a.swap(b); }

    operator view() const { return {data_, size_}; }
    const Unit* data() const { return data_; }
    Unit* data() { return data_; }
    std::size_t size() const { return size_; }
    std::size_t capacity() const { return capacity_; }
    bool empty() const { return size_ == 0; }
    const Unit* begin() const { return data_; }
    const Unit* end() const { return data_ + size_; }
    Unit* begin() { return data_; }
    Unit* end() { return data_ + size_; }
    Unit operator[](std::size_t index) const { return data_[index]; }
    Unit& operator[](std::size_t index) { return data_[index]; }
    const abi_v1_allocator& allocator() const { return allocator_; }

    friend bool operator==(const basic_string_t& a, view b) { return view(a) == b; }
    friend bool operator==(const basic_string_t& a, const Unit* b) { return view(a) == b; }
    friend bool operator==(const basic_string_t& a, const basic_string_t& b) { return view(a) == view(b); }

    // Makes room for more units behind the text, which stays as it is.
    OldBlock reserve_extra(std::size_t extra) {
        if (extra <= capacity_ - size_) return {};
        return Grow(extra, size_, size_, size_, "yva::basic_string_t::reserve_extra()");
    }
    // Makes the string longer by a gap behind [position, position + count). The caller fills it, and may overwrite that
    // range as well.
    OldBlock resize_extra_at(std::size_t extra, std::size_t position, std::size_t count) {
        const std::size_t size = size_ + extra;
        const std::size_t tail = position + count;
        if (extra <= capacity_ - size_) {
            traits::move(data_ + tail + extra, data_ + tail, size_ - tail);
            SetSize(size);
            return {};
        }
        return Grow(extra, size, position, tail, "yva::basic_string_t::resize_extra_at");
    }

    // All of these may be given a part of the string itself.
    basic_string_t& append(view text) { return append(text.data(), text.size()); }
    basic_string_t& append(const Unit* text, std::size_t count) {
        if (count == 0) return *this;
        const OldBlock old = reserve_extra(count);
        Write(size_, {text, count});
        SetSize(size_ + count);
        return *this;
    }
    basic_string_t& append(const basic_string_t& other, std::size_t position, std::size_t count) {
        if (position > other.size_) throw std::out_of_range("yva::basic_string_t::append()");
        return append(other.data_ + position, std::min(count, other.size_ - position));
    }
    basic_string_t& insert(std::size_t position, view text) { return Put(position, 0, text); }
    basic_string_t& replace(std::size_t position, std::size_t count, view text) {
        if (position > size_) throw std::out_of_range("yva::basic_string_t::replace");
        return Put(position, std::min(count, size_ - position), text);
    }
    basic_string_t& assign(view text) { return Put(0, size_, text); }

    // Gives the place of what followed the erased units.
    Unit* erase(Unit* first, Unit* last) {
        traits::move(first, last, end() - last);
        SetSize(size_ - (last - first));
        return first;
    }
    // New units are 0.
    void resize(std::size_t size) {
        if (size > size_) {
            reserve_extra(size - size_);
            traits::assign(data_ + size_, size - size_, Unit());
        }
        SetSize(size);
    }
    // Appends copies of one unit and gives their number: none for a value that no unit can have.
    std::size_t append_copies(std::size_t count, std::uint32_t unit) {
        if (unit != static_cast<std::make_unsigned_t<Unit>>(unit)) return 0;
        reserve_extra(count);
        traits::assign(data_ + size_, count, static_cast<Unit>(unit));
        SetSize(size_ + count);
        return count;
    }

private:
    Unit* Allocate(std::size_t capacity) const {
        return static_cast<Unit*>(allocator_.Allocate((capacity + 1) * sizeof(Unit)));
    }
    bool OwnsBlock() const { return capacity_ != 0 && data_ != inline_; }
    void FreeBlock() {
        if (OwnsBlock()) allocator_.Free(data_);
    }
    void SetSize(std::size_t size) {
        size_ = size;
        data_[size] = Unit();
    }
    void Write(std::size_t position, view text) { traits::copy(data_ + position, text.data(), text.size()); }

    // Moves to a larger block. A string that gets longer keeps what lies before `head`, and what follows `tail` at its
    // new end.
    OldBlock Grow(std::size_t extra, std::size_t size, std::size_t head, std::size_t tail, const char* operation) {
        if (extra >= limit - size_) throw std::length_error(operation);
        const std::size_t capacity = std::max(size_ + extra, 2 * capacity_);
        Unit* block = Allocate(capacity);
        traits::copy(block, data_, head);
        traits::copy(block + size - (size_ - tail), data_ + tail, size_ - tail);
        Unit* old = OwnsBlock() ? data_ : nullptr;
        data_ = block;
        capacity_ = capacity;
        SetSize(size);
        return {old, allocator_};
    }
    // Puts a text in the place of [position, position + count).
    basic_string_t& Put(std::size_t position, std::size_t count, view text) {
        if (text.data() < end() && text.data() + text.size() > begin()) {
            return Put(position, count, basic_string_t(text, allocator_));
        }
        if (text.size() > count) {
            const OldBlock old = resize_extra_at(text.size() - count, position, count);
            Write(position, text);
        } else {
            Write(position, text);
            erase(data_ + position + text.size(), data_ + position + count);
        }
        return *this;
    }
    // This string owns no block, or no longer.
    void Take(basic_string_t& other) {
        if (other.OwnsBlock()) {
            data_ = other.data_;
            capacity_ = other.capacity_;
        } else {
            data_ = inline_;
            capacity_ = inlineCapacity;
            std::memcpy(inline_, other.inline_, sizeof(inline_));
        }
        size_ = other.size_;
        other.data_ = other.inline_;
        other.capacity_ = inlineCapacity;
        other.SetSize(0);
    }

    Unit* data_ = inline_;
    std::size_t size_ = 0;
    std::size_t capacity_ = inlineCapacity;
    abi_v1_allocator allocator_;
    Unit inline_[inlineCapacity + 1] = {};
};

}  // namespace yva::types

namespace yva {

using string8_t = types::basic_string_t<char>;
using string16_t = types::basic_string_t<char16_t>;
static_assert(sizeof(string8_t) == 48 && sizeof(string16_t) == 48);

}  // namespace yva
