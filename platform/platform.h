#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

// All that the module needs of the operating system. No other code in it depends on that.
namespace platform {

// The process heap. The module and the host share it: either side can free what the other has allocated.
void* HeapAllocate(std::size_t size);
void HeapFree(void* block);

// The folder of this module with a slash at its end, where other libraries of the product are, too; empty for a
// program. And the file with the values that the product was configured with. Nothing outside the module can choose
// other places: both are weak symbols, so that tests can be linked with their own.
std::string ModuleDirectory();
std::string RegistryFile();

// The state of a file, as a number: as long as that is the same, so is the content. 0 stands for a missing file. There
// is no state if the file has changed within the given time, or if this thread can't see it.
std::optional<std::uint32_t> GetFileState(const std::string& path, std::chrono::milliseconds time);

// Whether a library ends before the last part that the loader needs, or in zeros, because somebody is still copying it.
// Loading it would end the process.
bool IsCutShort(const std::string& library);

// Keeps a library loaded as long as it exists. False if the library can't be loaded.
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

// A value from the registry file, or an empty text if there is none.
// Throws std::system_error if the file is there, but can't be read.
std::u16string RegistryValue(std::u16string_view key, std::u16string_view name);

// The priorities of the calling thread. Those that the system doesn't have are always normal, and can't be set.
enum class Priority { Scheduling, Io, Page };
std::int32_t GetPriority(Priority part);
void SetPriority(Priority part, std::int32_t value);
// The I/O priority of a thread, given the system's id for it;
// 0 is the calling thread. Nothing if there is no such thread.
std::optional<std::int32_t> GetIoPriority(std::int32_t thread);

}  // namespace platform
