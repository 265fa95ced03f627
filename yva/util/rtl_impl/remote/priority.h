#pragma once

#include <cstdint>

#include "yva/util/rtl_impl/remote/rope.h"

namespace yva::remoting {

// For components: what the system knows of a thread, by the thread's id in the system; 0 stands for the calling one.
// That is the I/O priority alone, 2 or, lowered, 0: every other class of information is NotSupported. What fails
// changes no value.
inline constexpr std::uint32_t ThreadIoPriority = 22;
result_t QueryThreadInformation(std::int32_t thread, std::uint32_t informationClass, std::uint32_t& value);

// The lowered priority of a caller, as it travels with a call: one code for each part of a thread's priority.
struct CallPriority {
    // The parts, as flags. A method's static attributes select those that travel.
    static constexpr std::uint16_t Thread = 1, Io = 2, Page = 4, AllParts = 7;

    std::uint8_t codes[4] = {};

    // Reads the selected parts of the calling thread. Gives the lowered ones; with none, this priority stays as it was.
    std::uint16_t Capture(std::uint16_t parts);
    // Lowers the selected parts of the calling thread that are lowered here, and gives them.
    std::uint16_t Apply(std::uint16_t parts) const;
};

// Applies a received priority while it exists.
class ScopedCallPriority {
public:
    ScopedCallPriority(const CallPriority& priority, std::uint16_t parts);
    ~ScopedCallPriority();
    ScopedCallPriority(const ScopedCallPriority&) = delete;
    ScopedCallPriority& operator=(const ScopedCallPriority&) = delete;

private:
    std::uint16_t applied_;
    std::int32_t saved_[3] = {};
};

}  // namespace yva::remoting
