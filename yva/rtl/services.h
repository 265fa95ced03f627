#pragma once

#include <cstdint>

#include "yva/rtl/object.h"

// The services that a host offers to the module, which calls them from any thread.
namespace yva {

struct IServiceLocator : IObject {
    virtual result_t GetService(std::uint32_t iid, std::uint32_t reserved, void** out) = 0;
};

struct IAllocator : IObject {
    static constexpr std::uint32_t iid = 0x9cca5603;

    virtual void* Allocate(std::uint64_t size) = 0;
    virtual void* Unused() = 0;
    virtual void Free(void* block) = 0;
};

struct ITracer;

// A line on its way to the tracer. The tracer lends the buffer until the line is committed.
struct TraceRecord {
    static constexpr std::uint64_t firstSize = 512;

    char* buffer = nullptr;
    ITracer* tracer = nullptr;

    // Asks the tracer for a line at this level. False when there is no tracer or the level is off.
    bool Open(ITracer* tracer, std::uint32_t level);
};

struct ITracer : IObject {
    static constexpr std::uint32_t iid = 0x6ef3329b;

    // The levels of the module's lines. The tracer decides which of them it takes.
    static constexpr std::uint32_t Errors = 300;  // what failed: a service, an object or an argument
    static constexpr std::uint32_t Calls = 800;   // the call that failed because of it

    // Lends a buffer of at least `size` bytes. If it is called again with the level GrowRequest, it gives a larger
    // buffer with what was written so far.
    virtual result_t Open(std::uint32_t level, TraceRecord* record, std::uint64_t size) = 0;
    virtual result_t Commit(char* buffer, std::uint64_t size) = 0;

    static constexpr std::uint32_t GrowRequest = 1000;
};

// Asks the locator for a service by its interface.
template <class Service>
result_t GetService(IServiceLocator* locator, intrusive_ptr<Service>& service, std::uint32_t iid = Service::iid) {
    if (!locator) return result::NotFound;
    return service.ReceiveFrom([&](void** out) { return locator->GetService(iid, 0, out); });
}

}  // namespace yva
