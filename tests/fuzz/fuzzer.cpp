#include <csignal>
#include <cstdlib>

#include "tests/fuzz/attacker.h"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    testing::GTEST_FLAG(break_on_failure) = true;
    // A failed expectation stops with a trap, but the fuzzer saves its input only when the program aborts.
    std::signal(SIGTRAP, [](int) { std::abort(); });
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static test::Attacker attacker;
    attacker.Run(data, size);
    return 0;
}
