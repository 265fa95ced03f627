#include "host/services.h"

#include <gtest/gtest.h>

#include "tests/support/memory.h"
#include "yva/rtl/trace.h"

namespace {

// The leak sanitizer finds out whether its buffer is lost.
TEST(TracerTest, LosesALineForWhichThereIsNoMemory) {
    host::Tracer tracer;
    const auto write = [](yva::TraceStream& line) { line << "a line that is too long for a short string"; };
    {
        const test::MemoryLimit limit(0);
        yva::Trace(&tracer, 300, write);
    }
    EXPECT_EQ(tracer.TakeLines().size(), 0u);
    yva::Trace(&tracer, 300, write);
    EXPECT_EQ(tracer.TakeLines().size(), 1u);
}

}  // namespace
