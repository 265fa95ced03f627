#include <gtest/gtest.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <regex>
#include <string>

#include "yva/rtl/text.h"

namespace {

// The test library shows result codes as negative numbers. This adds what they are.
class ResultCodes final : public testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& part) override {
        if (part.passed()) return;
        const std::string message = part.message();
        const std::regex failure("-2147[0-9]{6}");
        for (std::sregex_iterator found(message.begin(), message.end(), failure), end; found != end; ++found) {
            const auto code = static_cast<yva::result_t>(std::stol(found->str()));
            std::printf("%s is ", found->str().c_str());
            yva::WriteResultCode(code, yva::ResultCodeText(code),
                                 [](std::string_view text) { std::printf("%.*s", int(text.size()), text.data()); });
            std::printf("\n");
        }
    }
};

}  // namespace

int main(int count, char** words) {
    testing::InitGoogleTest(&count, words);
    testing::UnitTest::GetInstance()->listeners().Append(new ResultCodes);
    // Threads inherit the priorities of whoever starts the tests, but the tests expect the usual ones.
    const sched_param parameters = {};
    if (sched_setscheduler(0, SCHED_OTHER, &parameters) != 0) std::perror("Can't restore the scheduling policy");
    constexpr int ofThread = 1, thisThread = 0, noClass = 0;
    if (syscall(SYS_ioprio_set, ofThread, thisThread, noClass) != 0) std::perror("Can't restore the I/O priority");
    return RUN_ALL_TESTS();
}
