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

// Where this module is, which is also where other libraries of the product are; empty for a program. And the file with
// the values that the product was configured with. Nothing outside the module can choose other places: both are weak
// symbols, so that tests can be linked with their own.
std::string ModuleDirectory();
std::string RegistryFile();

// As long as the state of a file is the same, so is its content. A file that isn't there has a state, too; one that was
// changed only now has none yet.
struct FileState {
    std::uint64_t device = 0, number = 0, size = 0;
    std::int64_t changed = 0;  // in nanoseconds since 1970
    friend bool operator==(const FileState&, const FileState&) = default;
};
std::optional<FileState> GetFileState(const std::string& path);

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

// A value from the registry file; empty if there is none that can be read.
std::u16string RegistryValue(std::u16string_view key, std::u16string_view name);

// The priorities of the calling thread. What the system does not know of reads as normal, and setting it does nothing.
enum class Priority { Scheduling, Io, Page };
std::int32_t GetPriority(Priority part);
void SetPriority(Priority part, std::int32_t value);
// The I/O priority of any thread, by its id in the system; 0 stands for the calling one. None without such a thread.
std::optional<std::int32_t> GetIoPriority(std::int32_t thread);

}  // namespace platform
