#pragma once

namespace test {

enum class Refusal { OfOne, OfAll };

// While it exists, the calling thread gets so many more blocks of memory and then one is refused, or all are, wherever
// it asks for them.
class MemoryLimit {
public:
    explicit MemoryLimit(long blocks, Refusal refusal = Refusal::OfAll);
    ~MemoryLimit();
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

    bool reached() const;
};

}  // namespace test
