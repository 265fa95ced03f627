#include <gtest/gtest.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>

int main(int count, char** words) {
    testing::InitGoogleTest(&count, words);
    // Tests expect the usual priorities of their threads, which would otherwise have those of whoever starts the tests.
    const sched_param parameters = {};
    if (sched_setscheduler(0, SCHED_OTHER, &parameters) != 0) std::perror("Can't restore the scheduling policy");
    if (syscall(SYS_ioprio_set, 1, 0, 0) != 0) std::perror("Can't restore the I/O priority");
    return RUN_ALL_TESTS();
}
