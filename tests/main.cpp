#include <gtest/gtest.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>

int main(int count, char** words) {
    testing::InitGoogleTest(&count, words);
    // Threads inherit the priorities of whoever starts the tests, but the tests expect the usual ones.
    const sched_param parameters = {};
    if (sched_setscheduler(0, SCHED_OTHER, &parameters) != 0) std::perror("Can't restore the scheduling policy");
    constexpr int ofThread = 1, thisThread = 0, noClass = 0;
    if (syscall(SYS_ioprio_set, ofThread, thisThread, noClass) != 0) std::perror("Can't restore the I/O priority");
    return RUN_ALL_TESTS();
}
