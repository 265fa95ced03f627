#include "yva/util/rtl_impl/remote/priority.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/platform.h"

namespace {

using platform::GetPriority;
using platform::Priority;
using yva::remoting::CallPriority;
using yva::remoting::ScopedCallPriority;

// On a thread of its own: a test that fails leaves nobody lowered.
void OnNewThread(void (*work)()) {
    std::thread(work).join();
}

TEST(PriorityTest, OnlyWhatIsLoweredIsCaptured) {
    OnNewThread([] {
        CallPriority priority;
        EXPECT_EQ(priority.Capture(CallPriority::AllParts), 0);
        EXPECT_EQ(priority.codes[0], 0);
        platform::SetPriority(Priority::Io, 0);
        EXPECT_EQ(priority.Capture(CallPriority::Thread), 0);
        EXPECT_EQ(priority.Capture(CallPriority::AllParts), CallPriority::Io);
        EXPECT_EQ(std::vector(std::begin(priority.codes), std::end(priority.codes)),
                  (std::vector<std::uint8_t>{0x40, 0x3e, 0x40, 0}));
    });
}

TEST(PriorityTest, TheServingThreadIsLoweredForTheCallAlone) {
    OnNewThread([] {
        const CallPriority lowered{{0x3f, 0x3e, 0x3f, 0}}, normal{{0x40, 0x40, 0x40, 0}};
        {
            const ScopedCallPriority scope(lowered, CallPriority::Thread | CallPriority::Io);
            EXPECT_EQ(GetPriority(Priority::Scheduling), -1);
            EXPECT_EQ(GetPriority(Priority::Io), 0);
            const ScopedCallPriority within(normal, CallPriority::AllParts);  // changes nothing
            EXPECT_EQ(GetPriority(Priority::Io), 0);
        }
        EXPECT_EQ(GetPriority(Priority::Scheduling), 0);
        EXPECT_EQ(GetPriority(Priority::Io), 2);
        const ScopedCallPriority none(lowered, 0);
        EXPECT_EQ(GetPriority(Priority::Io), 2);
    });
}

}  // namespace
