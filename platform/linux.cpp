#include <dlfcn.h>
#include <limits.h>
#include <link.h>
#include <sched.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <system_error>

#include "platform/platform.h"

namespace platform {
namespace {

// The values that the module uses for normal and lowered priorities.
constexpr std::int32_t normalScheduling = 0, loweredScheduling = -1;
constexpr std::int32_t normalIo = 2, loweredIo = 0;
constexpr std::int32_t normalPage = 5;

// The kernel has the class of an I/O priority in the upper bits
// of its value. The 1 means that the id is that of a thread.
constexpr int ioClassShift = 13, ioNoClass = 0, ioIdle = 3, ioThread = 1;

std::string FindModuleDirectory() {
    // The loader knows the full path of the module, however the host has named it. For the program itself it has none.
    Dl_info info;
    link_map* module = nullptr;
    dladdr1(reinterpret_cast<void*>(&FindModuleDirectory), &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP);
    if (!module || *module->l_name == 0) return {};
    char directory[PATH_MAX];
    return dlinfo(module, RTLD_DI_ORIGIN, directory) == 0 ? directory : "";
}

long IoClass(std::int32_t thread = 0) {
    return syscall(SYS_ioprio_get, ioThread, thread) >> ioClassShift;
}

}  // namespace

void* HeapAllocate(std::size_t size) {
    return malloc(size);
}
void HeapFree(void* block) {
    free(block);
}

[[gnu::weak]] std::string ModuleDirectory() {
    // Found out once, because it takes the loader's lock: a thread that loads a library may wait for a thread that
    // asks.
    static const std::string found = FindModuleDirectory();
    return found;
}

[[gnu::weak]] std::string RegistryFile() {
    return "/etc/metainfo/registry";
}

std::optional<FileState> GetFileState(const std::string& path) {
    // The file system's clock ticks every few milliseconds: within a tick, a file can change twice at the same time.
    constexpr std::int64_t second = 1'000'000'000, doubtful = second / 10;
    const auto inNanoseconds = [](const timespec& time) { return time.tv_sec * second + time.tv_nsec; };
    struct stat file;
    if (stat(path.c_str(), &file) != 0) return FileState();
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    const std::int64_t changed = inNanoseconds(file.st_ctim);
    if (std::abs(inNanoseconds(now) - changed) < doubtful) return {};
    return FileState{file.st_dev, file.st_ino, static_cast<std::uint64_t>(file.st_size), changed};
}

Library::Library(const std::string& path) : handle_(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL)) {}
Library::~Library() {
    if (handle_) dlclose(handle_);
}
void* Library::Find(const char* symbol) const {
    return dlsym(handle_, symbol);
}

// The registry is a plain file in UTF-8 with one KEY\NAME=VALUE on each line.
std::u16string RegistryValue(std::u16string_view key, std::u16string_view name) {
    const std::string file = RegistryFile();
    errno = 0;
    std::ifstream stream(file);
    if (!stream && errno != ENOENT) throw std::system_error(errno, std::generic_category(), file);
    stream.exceptions(std::ios::badbit);  // or else a line for which there is no memory would look like the end
    try {
        using std::filesystem::path;  // its conversions don't depend on the locale
        const std::string wanted = path(key).string() + "\\" + path(name).string() + "=";
        for (std::string line; std::getline(stream, line);) {
            if (line.compare(0, wanted.size(), wanted) == 0) return path(line.substr(wanted.size())).u16string();
        }
    } catch (const std::filesystem::filesystem_error&) {
        // The text isn't UTF-8.
    }
    return {};
}

std::int32_t GetPriority(Priority part) {
    switch (part) {
        case Priority::Scheduling:
            return sched_getscheduler(0) == SCHED_BATCH ? loweredScheduling : normalScheduling;
        case Priority::Io:
            return GetIoPriority(0).value_or(normalIo);
        case Priority::Page:
            break;
    }
    return normalPage;
}

std::optional<std::int32_t> GetIoPriority(std::int32_t thread) {
    const long ioClass = IoClass(thread);
    if (ioClass < 0 && errno == ESRCH) return {};
    return ioClass == ioIdle ? loweredIo : normalIo;
}

// Lowers only a normal priority, and only so far that any thread may raise it again. A thread with a policy or class of
// its own keeps that, because nobody could restore it.
void SetPriority(Priority part, std::int32_t value) {
    if (part == Priority::Scheduling) {
        const bool lower = value < normalScheduling;
        const sched_param parameters = {};
        if (sched_getscheduler(0) == (lower ? SCHED_OTHER : SCHED_BATCH)) {
            sched_setscheduler(0, lower ? SCHED_BATCH : SCHED_OTHER, &parameters);
        }
    } else if (part == Priority::Io) {
        const bool lower = value == loweredIo;
        if (IoClass() == (lower ? ioNoClass : ioIdle)) {
            syscall(SYS_ioprio_set, ioThread, 0, (lower ? ioIdle : ioNoClass) << ioClassShift);
        }
    }
}

}  // namespace platform
