#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

// The operating system, as far as the module needs it. Nothing else in the module knows that there is one.
namespace platform {

// The process heap, shared with the host: either side may free what the other allocated.
void* HeapAllocate(std::size_t size);
void HeapFree(void* block);

// Where further libraries of the product may lie: beside this module, and where the process was told to look. A place
// that is not known is empty.
std::string ModuleDirectory();
std::string LibraryDirectory();

// A loaded library, until it ends. Without the file there is none.
class Library {
public:
    explicit Library(const std::string& path);
    ~Library();
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    explicit operator bool() const { return handle_ != nullptr; }
    void* Find(const char* symbol) const;

private:
    void* handle_;
};

// A value that the product was configured with; empty when there is none that can be read.
std::u16string RegistryValue(std::u16string_view key, std::u16string_view name);

// The priorities of the calling thread. What the system does not know of reads as normal, and setting it does nothing.
enum class Priority { Scheduling, Io, Page };
std::int32_t GetPriority(Priority part);
void SetPriority(Priority part, std::int32_t value);
// The I/O priority of any thread, by its id in the system; 0 stands for the calling one. None without such a thread.
std::optional<std::int32_t> GetIoPriority(std::int32_t thread);

}  // namespace platform
