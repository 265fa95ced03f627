#include "yva/util/rtl_impl/remote/priority.h"

#include "platform/platform.h"

namespace yva::remoting {
namespace {

// Only lowered priorities travel. Any other value or code counts as normal.
struct Part {
    std::uint16_t flag;
    platform::Priority priority;
    std::int32_t loweredValue;
    std::uint8_t loweredCode;
};
constexpr Part parts[] = {
    {CallPriority::Thread, platform::Priority::Scheduling, -1, 0x3f},
    {CallPriority::Io, platform::Priority::Io, 0, 0x3e},
    {CallPriority::Page, platform::Priority::Page, 2, 0x3f},
};
constexpr std::uint8_t normalCode = 0x40;

}  // namespace

result_t QueryThreadInformation(std::int32_t thread, std::uint32_t informationClass, std::uint32_t& value) {
    if (informationClass != ThreadIoPriority) return result::NotSupported;
    const std::optional<std::int32_t> priority = platform::GetIoPriority(thread);
    if (!priority) return result::InvalidHandle;
    value = static_cast<std::uint32_t>(*priority);
    return result::Ok;
}

std::uint16_t CallPriority::Capture(std::uint16_t selected) {
    std::uint16_t lowered = 0;
    CallPriority captured{{normalCode, normalCode, normalCode, 0}};
    for (std::size_t i = 0; i < std::size(parts); ++i) {
        if ((selected & parts[i].flag) == 0 || platform::GetPriority(parts[i].priority) != parts[i].loweredValue)
            continue;
        lowered |= parts[i].flag;
        captured.codes[i] = parts[i].loweredCode;
    }
    if (lowered != 0) *this = captured;
    return lowered;
}

std::uint16_t CallPriority::Apply(std::uint16_t selected) const {
    std::uint16_t applied = 0;
    for (std::size_t i = 0; i < std::size(parts); ++i) {
        if ((selected & parts[i].flag) == 0 || codes[i] != parts[i].loweredCode) continue;
        applied |= parts[i].flag;
        platform::SetPriority(parts[i].priority, parts[i].loweredValue);
    }
    return applied;
}

ScopedCallPriority::ScopedCallPriority(const CallPriority& priority, std::uint16_t selected) {
    for (std::size_t i = 0; i < std::size(parts); ++i) {
        if ((selected & parts[i].flag) != 0) saved_[i] = platform::GetPriority(parts[i].priority);
    }
    applied_ = priority.Apply(selected);
}

ScopedCallPriority::~ScopedCallPriority() {
    for (std::size_t i = 0; i < std::size(parts); ++i) {
        if ((applied_ & parts[i].flag) != 0) platform::SetPriority(parts[i].priority, saved_[i]);
    }
}

}  // namespace yva::remoting
