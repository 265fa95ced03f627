#pragma once

namespace test {

enum class Refusal { OfOne, OfAll };

// Limits the memory of the calling thread as long as it exists:
// after so many more blocks, the next one is refused, or all are.
class MemoryLimit {
public:
    explicit MemoryLimit(long blocks, Refusal refusal = Refusal::OfAll);
    ~MemoryLimit();
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

    bool reached() const;
};

}  // namespace test
