#pragma once

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "yva/rtl/services.h"

// The simple services of the small host.
namespace host {

using yva::result_t;

// The IObject part of a service that lives as long as the host.
// It counts its references, but doesn't end with the last one.
template <class Interface>
class Service : public Interface {
public:
    std::uint32_t AddRef() override { return ++references_; }
    std::uint32_t Release() override { return --references_; }
    result_t QueryInterface(std::uint32_t iid, void** out) override {
        *out = iid == Interface::iid || iid == yva::IObject::iid ? this : nullptr;
        if (!*out) return yva::result::InterfaceNotSupported;
        AddRef();
        return yva::result::Ok;
    }
    std::uint32_t references() const { return references_; }

private:
    std::atomic<std::uint32_t> references_ = 0;
};

// Counts the blocks that are in use, and can run out of memory on demand.
class Allocator final : public Service<yva::IAllocator> {
public:
    void* Allocate(std::uint64_t size) override;
    void* Unused() override { return nullptr; }
    void Free(void* block) override;

    long blocks() const;
    // After so many more allocations, all are refused. With a negative number none is.
    void FailAfter(long count) { left_ = count; }

private:
    // Threads count in different places. These are so far apart that no thread waits for another one's cache line.
    struct alignas(64) Count {
        std::atomic<long> blocks = 0;
    };
    Count& OwnCount();

    std::array<Count, 16> counts_;
    std::atomic<long> left_ = -1;
};

// Keeps all lines up to a certain level.
class Tracer final : public Service<yva::ITracer> {
public:
    result_t Open(std::uint32_t level, yva::TraceRecord* record, std::uint64_t size) override;
    result_t Commit(char* buffer, std::uint64_t size) override;

    void SetLevel(std::uint32_t level) { level_ = level; }
    std::vector<std::string> TakeLines();

private:
    std::atomic<std::uint32_t> level_ = 1000;
    std::mutex mutex_;
    std::vector<std::string> lines_;
};

class Locator final : public Service<yva::IServiceLocator> {
public:
    // Null takes a service away.
    void Offer(std::uint32_t iid, yva::IObject* service) { services_[iid] = service; }
    result_t GetService(std::uint32_t iid, std::uint32_t reserved, void** out) override;

private:
    std::map<std::uint32_t, yva::IObject*> services_;
};

}  // namespace host
