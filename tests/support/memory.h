#pragma once

namespace test {

// While it exists, the calling thread gets so many more blocks of memory and then no other, wherever it asks for them.
class MemoryLimit {
public:
    explicit MemoryLimit(long blocks);
    ~MemoryLimit();
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

    bool reached() const;
};

}  // namespace test
