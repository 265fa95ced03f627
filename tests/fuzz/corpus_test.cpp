#include <filesystem>
#include <fstream>

#include "tests/fuzz/attacker.h"

namespace {

// Runs every saved input against every method.
TEST(CorpusTest, HarmsNoMethod) {
    test::Attacker attacker;
    const auto& interfaces = attacker.interfaces();
    int inputs = 0;
    for (const auto& file : std::filesystem::directory_iterator(FUZZER_CORPUS)) {
        SCOPED_TRACE(file.path().filename());
        ++inputs;
        std::ifstream stream(file.path(), std::ios::binary);
        std::vector<char> input{std::istreambuf_iterator<char>(stream), {}};
        ASSERT_GE(input.size(), 4u);
        for (std::size_t interface = 0; interface < interfaces.size(); ++interface) {
            for (std::size_t method = 0; method < interfaces[interface]->methods.size(); ++method) {
                input[0] = static_cast<char>(interface);
                input[1] = static_cast<char>(interface >> 8);
                input[2] = static_cast<char>(method);
                attacker.Run(reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
                ASSERT_FALSE(HasFailure())
                    << "interface " << std::hex << interfaces[interface]->iid << ", method " << method;
            }
        }
    }
    EXPECT_GT(inputs, 0);
}

}  // namespace
