#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <type_traits>
#include <utility>

#include "yva/rtl/allocator.h"

namespace yva::types {

// The framework's string. Records hold it, and hosts read and write it in place: its layout is shared with them.
// Short texts lie in the string itself, longer ones in a block from its allocator. A zero follows every text.
//
// A string that is copied or moved from another one also takes
// over its allocator. All other operations keep the allocator.
template <class Unit>
class basic_string_t {
    using view = std::basic_string_view<Unit>;
    using traits = std::char_traits<Unit>;

    // The block that a string had before it grew. It lives as long as this object, so that units can be taken from it.
    struct Free {
        const abi_v1_allocator& allocator;
        void operator()(Unit* block) const { allocator.Free(block); }
    };
    using OldBlock = std::unique_ptr<Unit, Free>;

public:
    basic_string_t() = default;
    explicit basic_string_t(const abi_v1_allocator& allocator) : allocator_(allocator) {}
    // Without a text the string is empty.
    basic_string_t(const Unit* text, const abi_v1_allocator& allocator = {}) : allocator_(allocator) {
        if (text) append(text);
    }
    // Takes no more room than the text needs.
    explicit basic_string_t(view text, const abi_v1_allocator& allocator = {}) : allocator_(allocator) {
        if (text.size() >= limit) throw std::length_error("yva::basic_string_t constructor");
        if (text.size() > inlineCapacity) {
            data_ = Allocate(text.size());
            capacity_ = text.size();
        }
        append(text);
    }
    basic_string_t(const basic_string_t& other) : allocator_(other.allocator_) {
        if (other.OwnsBlock()) {
            append(other);
        } else {
            CopyInline(other);
        }
    }
    // The source is left empty.
    basic_string_t(basic_string_t&& other) noexcept : allocator_(other.allocator_) {
        if (other.OwnsBlock()) {
            data_ = other.data_;
            size_ = other.size_;
            capacity_ = other.capacity_;
        } else {
            CopyInline(other);
        }
        other.data_ = other.inline_;
        other.capacity_ = inlineCapacity;
        other.SetSize(0);
    }
    ~basic_string_t() {
        if (OwnsBlock()) allocator_.Free(data_);
    }

    basic_string_t& operator=(const basic_string_t& other) {
        return allocator_ == other.allocator_ ? assign(other) : *this = basic_string_t(other);
    }
    basic_string_t& operator=(basic_string_t&& other) noexcept {
        if (this == &other) return *this;
        std::destroy_at(this);
        return *std::construct_at(this, std::move(other));
    }
    void swap(basic_string_t& other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
        std::swap(allocator_, other.allocator_);
        std::swap(inline_, other.inline_);
        if (data_ == other.inline_) data_ = inline_;
        if (other.data_ == inline_) other.data_ = other.inline_;
    }

    operator view() const { return {data_, size_}; }
    Unit* data() { return data_; }
    const Unit* data() const { return data_; }
    std::size_t size() const { return size_; }
    std::size_t capacity() const { return capacity_; }
    bool empty() const { return size_ == 0; }
    Unit* begin() { return data_; }
    Unit* end() { return data_ + size_; }
    const Unit* begin() const { return data_; }
    const Unit* end() const { return data_ + size_; }
    Unit& operator[](std::size_t index) { return data_[index]; }
    const Unit& operator[](std::size_t index) const { return data_[index]; }
    const abi_v1_allocator& allocator() const { return allocator_; }

    friend bool operator==(view a, view b) { return a == b; }

    // The texts that these functions take may be parts of the string itself. A failure leaves the string as it was.
    basic_string_t& append(view text) {
        const std::size_t size = size_ + text.size();
        const OldBlock old = reserve_extra(text.size());
        traits::copy(end(), text.data(), text.size());
        SetSize(size);
        return *this;
    }
    basic_string_t& append(const Unit* text, std::size_t count) { return append(view(text, count)); }
    basic_string_t& append(view text, std::size_t position, std::size_t count) {
        if (position > text.size()) throw std::out_of_range("yva::basic_string_t::append()");
        return append(text.substr(position, count));
    }
    // Appends copies of a unit and returns their number, which is 0 if the value doesn't fit into a unit.
    std::size_t append_copies(std::size_t count, std::uint32_t unit) {
        if (static_cast<std::make_unsigned_t<Unit>>(unit) != unit) return 0;
        reserve_extra(count);
        traits::assign(end(), count, static_cast<Unit>(unit));
        SetSize(size_ + count);
        return count;
    }
    basic_string_t& assign(view text) {
        if (text.size() > size_) Reserve(text.size() - size_, 0, "yva::basic_string_t::resize_extra_at");
        traits::move(data_, text.data(), text.size());
        SetSize(text.size());
        return *this;
    }
    basic_string_t& insert(std::size_t position, view text) { return replace(position, 0, text); }
    basic_string_t& replace(std::size_t position, std::size_t count, view text) {
        if (position > size_) throw std::out_of_range("yva::basic_string_t::replace");
        const bool isOwn = text.data() < end() && text.data() + text.size() > begin();
        if (isOwn) return replace(position, count, basic_string_t(text, allocator_));
        count = std::min(count, size_ - position);
        if (text.size() > count) {
            resize_extra_at(text.size() - count, position, count);
        } else {
            erase(begin() + position + text.size(), begin() + position + count);
        }
        traits::copy(begin() + position, text.data(), text.size());
        return *this;
    }
    // Returns the place after the erased units.
    Unit* erase(Unit* first, Unit* last) {
        traits::move(first, last, end() - last);
        SetSize(size_ - (last - first));
        return first;
    }
    // New units are 0.
    void resize(std::size_t size) {
        if (size > size_) {
            append_copies(size - size_, 0);
        } else {
            SetSize(size);
        }
    }

    // Makes room for more units after the text.
    OldBlock reserve_extra(std::size_t extra) { return Reserve(extra, size_, "yva::basic_string_t::reserve_extra()"); }
    // Makes the string longer by a gap after [position, position + count). The caller fills both.
    void resize_extra_at(std::size_t extra, std::size_t position, std::size_t count) {
        const std::size_t tail = position + count;
        const Unit* text = data_;
        const OldBlock old = Reserve(extra, position, "yva::basic_string_t::resize_extra_at");
        traits::move(data_ + tail + extra, text + tail, size_ - tail);
        SetSize(size_ + extra);
    }

private:
    static constexpr std::size_t inlineCapacity = 16 / sizeof(Unit) - 1;
    // No string gets as long as this.
    static constexpr std::size_t limit = std::min(SIZE_MAX - 1, SIZE_MAX / sizeof(Unit));

    // Hosts may also destroy a string that is nothing but zeros.
    bool OwnsBlock() const { return capacity_ != 0 && data_ != inline_; }
    Unit* Allocate(std::size_t capacity) const {
        return static_cast<Unit*>(allocator_.Allocate((capacity + 1) * sizeof(Unit)));
    }
    void SetSize(std::size_t size) {
        size_ = size;
        data_[size] = Unit();
    }
    // Copies the whole buffer, which is faster than copying only the units in use.
    void CopyInline(const basic_string_t& other) {
        size_ = other.size_;
        std::memcpy(inline_, other.inline_, sizeof(inline_));
    }
    // Makes room for more units. If that takes a new block, only the first `kept` units of the text move there.
    OldBlock Reserve(std::size_t extra, std::size_t kept, const char* operation) {
        const bool fits = extra <= capacity_ - size_;
        return {fits ? nullptr : Grow(extra, kept, operation), Free{allocator_}};
    }
    // Not inlined, so that the code which writes into strings stays small.
    [[gnu::noinline]] Unit* Grow(std::size_t extra, std::size_t kept, const char* operation) {
        if (extra >= limit - size_) throw std::length_error(operation);
        const std::size_t capacity = std::max(size_ + extra, 2 * capacity_);
        Unit* block = Allocate(capacity);
        traits::copy(block, data_, kept);
        block[kept] = Unit();
        Unit* old = OwnsBlock() ? data_ : nullptr;
        data_ = block;
        capacity_ = capacity;
        return old;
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
