#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sched.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string_view>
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

struct File {
    explicit File(const std::string& path) : number(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    ~File() { close(number); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    const int number;
};

// The rest of the first line that starts like this; empty if there is no such line or no such file.
std::string FindInFile(const std::string& path, const std::string& start) {
    const File file(path);
    const auto fail = [&] { throw std::system_error(errno, std::generic_category(), path); };
    if (file.number < 0) {
        if (errno == ENOENT) return {};
        fail();
    }
    std::string text = "\n";
    char part[4096];
    while (const ssize_t size = read(file.number, part, sizeof(part))) {
        if (size < 0) fail();
        text.append(part, size);
    }
    const std::size_t at = text.find("\n" + start);
    if (at == text.npos) return {};
    text.erase(0, at + 1 + start.size());
    return text.substr(0, text.find('\n'));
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
    dl_find_object module;  // unlike dladdr, this doesn't wait for the loader
    if (_dl_find_object(reinterpret_cast<void*>(&HeapAllocate), &module) != 0) return {};
    std::string path = module.dlfo_link_map->l_name;  // the program itself has none
    if (!path.empty() && path[0] != '/') {
        // The host has named it from a folder that may be another one now. The kernel knows the full path.
        char address[20];
        std::snprintf(address, sizeof(address), "%08lx-", reinterpret_cast<unsigned long>(module.dlfo_map_start));
        path = FindInFile("/proc/thread-self/maps", address);
        path.erase(0, path.find('/'));
    }
    return path.substr(0, path.rfind('/') + 1);
}

[[gnu::weak]] std::string RegistryFile() {
    return "/etc/metainfo/registry";
}

std::optional<std::uint32_t> GetFileState(const std::string& path, std::chrono::milliseconds time) {
    using namespace std::chrono;
    struct stat file;
    if (stat(path.c_str(), &file) != 0) return errno == ENOENT ? std::optional(0u) : std::nullopt;
    const nanoseconds changed = seconds(file.st_ctim.tv_sec) + nanoseconds(file.st_ctim.tv_nsec);
    if (abs(system_clock::now().time_since_epoch() - changed) < time) return {};
    const std::uint64_t state[] = {file.st_dev, file.st_ino, static_cast<std::uint64_t>(file.st_size),
                                   static_cast<std::uint64_t>(changed.count())};
    const auto hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(state), sizeof(state)});
    return static_cast<std::uint32_t>(hash) | 1;  // never that of a missing file
}

bool IsCutShort(const std::string& library) {
    const File file(library);
    struct stat state;
    if (fstat(file.number, &state) != 0) return false;
    // An installer may give the file its full size first, and fill it afterwards: then it ends in zeros. A whole
    // library has other data there, usually its table of sections.
    constexpr char zeros[512] = {};
    char last[sizeof(zeros)] = {};
    const off_t start = std::max<off_t>(state.st_size, sizeof(last)) - sizeof(last);
    if (pread(file.number, last, sizeof(last), start) >= 0 && std::memcmp(last, zeros, sizeof(last)) == 0) return true;
    ElfW(Ehdr) header = {};
    const ssize_t size = read(file.number, &header, sizeof(header));
    if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return false;
    if (size != sizeof(header)) return true;
    for (std::size_t i = 0; i < header.e_phnum; ++i) {
        ElfW(Phdr) part;
        if (pread(file.number, &part, sizeof(part), header.e_phoff + i * sizeof(part)) != sizeof(part)) return true;
        // The loader maps these parts, whether they are there or not.
        const std::uint64_t end = part.p_type == PT_LOAD ? part.p_offset + part.p_filesz : 0;
        if (end > static_cast<std::uint64_t>(state.st_size)) return true;
    }
    return false;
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
    using std::filesystem::path;  // its conversions don't depend on the locale
    try {
        return path(FindInFile(RegistryFile(), path(key).string() + "\\" + path(name).string() + "=")).u16string();
    } catch (const std::filesystem::filesystem_error&) {
        return {};  // the text isn't UTF-8
    }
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
