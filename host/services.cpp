/*
 * Allocates counted blocks, keeps trace lines and finds services by id. A trace buffer belongs to
 * its record while Open makes it or lets it grow; Commit takes it over, stores the text and frees
 * it. Lines stay under the mutex until TakeLines empties the list.
 */
#include "host/services.h"

#include <cstdlib>
#include <memory>
#include <utility>

namespace host {

using yva::result::NotFound;
using yva::result::NotSupported;
using yva::result::Ok;

// A block may be freed by another thread than the one that made it, so a single count can be
// negative; only the sum means something.
long Allocator::blocks() const {
    long sum = 0;
    for (const Count& count : counts_) sum += count.blocks;
    return sum;
}

Allocator::Count& Allocator::OwnCount() {
    static std::atomic<std::size_t> threads = 0;
    thread_local const std::size_t thread = threads++;
    return counts_[thread % counts_.size()];
}

void* Allocator::Allocate(std::uint64_t size) {
    // After FailAfter(2) two calls pass and the third is refused. Storing 0 again keeps the count
    // from staying negative, which would lift the limit.
    if (left_ >= 0 && left_-- <= 0) {
        left_ = 0;
        return nullptr;
    }
    void* block = std::malloc(size ? size : 1);
    if (block) ++OwnCount().blocks;
    return block;
}

void Allocator::Free(void* block) {
    if (block) --OwnCount().blocks;
    std::free(block);
}

result_t Tracer::Open(std::uint32_t level, yva::TraceRecord* record, std::uint64_t size) {
    if (level > level_ && level != GrowRequest) return NotSupported;
    char* buffer = static_cast<char*>(std::realloc(record->buffer, size));
    if (!buffer) return yva::result::OutOfMemory;
    record->buffer = buffer;
    return Ok;
}

result_t Tracer::Commit(char* buffer, std::uint64_t size) {
    const std::unique_ptr<char, decltype(&std::free)> owned(buffer, std::free);
    const std::lock_guard lock(mutex_);
    lines_.emplace_back(buffer, size);
    return Ok;
}

std::vector<std::string> Tracer::TakeLines() {
    const std::lock_guard lock(mutex_);
    return std::exchange(lines_, {});
}

result_t Locator::GetService(std::uint32_t iid, std::uint32_t, void** out) {
    const auto found = services_.find(iid);
    *out = found == services_.end() ? nullptr : found->second;
    if (!*out) return NotFound;
    found->second->AddRef();
    return Ok;
}

}  // namespace host
