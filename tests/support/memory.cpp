/*
 * Makes memory run out on demand: malloc and operator new first ask one shared counter whether the
 * calling thread may have another block. The counter is thread-local, so other threads go on
 * undisturbed.
 */
#include "tests/support/memory.h"

#include <cstddef>
#include <cstdlib>
#include <new>

namespace {

constexpr long unlimited = -1;
thread_local long left = unlimited;
thread_local bool refused = false;
thread_local bool refusesOnce = false;

bool Refuse() {
    if (left == unlimited) return false;
    if (left > 0) {
        --left;
        return false;
    }
    // With a limit of 1, the first block lowers the counter to 0 and the second request ends up
    // here.
    refused = true;
    if (refusesOnce) left = unlimited;
    return true;
}

}  // namespace

// The linker makes every call of malloc in the module and the host end up here.
extern "C" void* __real_malloc(std::size_t size);
extern "C" void* __wrap_malloc(std::size_t size) {
    return Refuse() ? nullptr : __real_malloc(size);
}

void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    // Goes past the wrapped malloc, which would count the block a second time.
    return Refuse() ? nullptr : __real_malloc(size ? size : 1);
}
void* operator new(std::size_t size) {
    void* block = operator new(size, std::nothrow);
    if (!block) throw std::bad_alloc();
    return block;
}
void operator delete(void* block) noexcept {
    std::free(block);
}
void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}

namespace test {

MemoryLimit::MemoryLimit(long blocks, Refusal refusal) {
    refused = false;
    refusesOnce = refusal == Refusal::OfOne;
    left = blocks;
}
MemoryLimit::~MemoryLimit() {
    // Lifts the limit altogether instead of restoring an earlier one, so limits can't be nested.
    left = unlimited;
}
bool MemoryLimit::reached() const {
    return refused;
}

}  // namespace test
