#include "platform/platform.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

namespace {

using platform::GetPriority;
using platform::Priority;
using platform::SetPriority;

// What the system itself says of the calling thread.
struct State {
    int policy = sched_getscheduler(0);
    long io = syscall(SYS_ioprio_get, 1, 0);
    friend bool operator==(const State&, const State&) = default;
};

// Gives the scheduling priority that the thread had in between.
std::int32_t LowerAndRestore() {
    const std::int32_t scheduling = GetPriority(Priority::Scheduling), io = GetPriority(Priority::Io);
    SetPriority(Priority::Scheduling, -1);
    SetPriority(Priority::Io, 0);
    const std::int32_t lowered = GetPriority(Priority::Scheduling);
    SetPriority(Priority::Scheduling, scheduling);
    SetPriority(Priority::Io, io);
    return lowered;
}

TEST(PlatformTest, FindsItsDirectoryWhereverTheProcessIsNow) {
    const std::filesystem::path start = std::filesystem::current_path();
    // Even the folder from which the library is loaded has no name any more.
    const std::filesystem::path gone = PRODUCT_INFO_DIRECTORY "/gone";
    std::filesystem::create_directory(gone);
    std::filesystem::current_path(gone);
    std::filesystem::remove(gone);
    const platform::Library library("../product_info.dll");
    std::filesystem::current_path(start);
    ASSERT_TRUE(library);
    std::string directory;
    reinterpret_cast<void (*)(std::string*)>(library.Find("GetModuleDirectory"))(&directory);
    EXPECT_TRUE(std::filesystem::path(directory).is_absolute()) << directory;
    EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(directory) / "product_info.dll")) << directory;
}

TEST(PlatformTest, GivesAThreadBackAsItWas) {
    std::thread([] {
        const State normal;
        EXPECT_EQ(LowerAndRestore(), -1);
        EXPECT_EQ(State(), normal);

        // With a policy and a class that the host chose for it, a thread is left alone.
        const sched_param parameters = {};
        sched_setscheduler(0, SCHED_IDLE, &parameters);
        syscall(SYS_ioprio_set, 1, 0, 2 << 13 | 7);
        const State chosen;
        EXPECT_EQ(LowerAndRestore(), 0);
        EXPECT_EQ(State(), chosen);
    }).join();
}

}  // namespace
