#pragma once

#include <cstdint>

#include "yva/util/rtl_impl/remote/rope.h"

namespace yva::remoting {

// For components: information about a thread, given the system's id for it; 0 is the calling thread. The only class is
// the I/O priority, which is 2, or 0 if it is lowered. All others are NotSupported. A failure leaves the value alone.
inline constexpr std::uint32_t ThreadIoPriority = 22;
result_t QueryThreadInformation(std::int32_t thread, std::uint32_t informationClass, std::uint32_t& value);

// The lowered priority of a caller, as it travels with a call: one code for each part of a thread's priority.
struct CallPriority {
    // The parts, as flags. A method's static attributes select those that travel.
    static constexpr std::uint16_t Thread = 1, Io = 2, Page = 4, AllParts = 7;

    std::uint8_t codes[4] = {};

    // Reads the selected parts of the calling thread, and returns
    // those that are lowered. If none is, nothing changes here.
    std::uint16_t Capture(std::uint16_t parts);
    // Lowers those of the selected parts of the calling thread that are lowered here, and returns them.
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
