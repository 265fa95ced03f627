#pragma once

#include <optional>

#include "yva/rtl/trace.h"
#include "yva/util/rtl_impl/remote/call.h"

// How the trace lines of the remoting core show handles, calls and queries. People and tools search for the texts of
// these lines, so they never change, not even those that are misleading.
namespace yva::remoting {

struct HandleNotation {
    std::uint64_t handle;
};
inline TraceStream& operator<<(TraceStream& line, HandleNotation notation) {
    constexpr std::uint64_t created = std::uint64_t{1} << 63, whole = std::uint64_t{1} << 62;
    constexpr std::uint64_t number = (std::uint64_t{1} << 60) - 1;
    return line << ((notation.handle & created) != 0 ? "Cr-" : "Lc-")
                << ((notation.handle & whole) != 0 ? "Wh-" : "If-") << (notation.handle & number);
}

// The call that a line is about. Only the calling side knows a handle. Most lines show the index of the method; a few
// show the id as it came, which includes the flag for a priority.
struct CallNotation {
    const RemoteCallHeader& header;
    std::uint16_t methodId = header.index();
    std::optional<std::uint64_t> handle = {};
};
inline TraceStream& operator<<(TraceStream& line, const CallNotation& call) {
    line << ". methodId = " << std::uint32_t{call.methodId} << ", interface = " << call.header.iid
         << ", staticAttr = " << std::uint32_t{call.header.staticAttributes};
    if (call.handle) line << ", handle = " << HandleNotation{*call.handle};
    return line;
}

// The query for an interface that a line is about.
struct QueryNotation {
    std::uint64_t handle;
    std::uint32_t iid;
};
inline TraceStream& operator<<(TraceStream& line, QueryNotation query) {
    return line << ", handle = " << HandleNotation{query.handle} << ", queried interface = " << query.iid;
}

// Writes that a check has failed: the expression that was checked, its result, and a text.
inline void TraceFailedCheck(ITracer* tracer, const char* expression, result_t code, const char* text,
                             const char* file = __builtin_FILE(), std::int32_t lineNumber = __builtin_LINE()) {
    Trace(tracer, ITracer::Errors, [&](TraceStream& line) {
        line << CheckLocation{file, lineNumber, expression, "YVA_SUCCEEDED(_result)"}
             << "result = " << ResultNotation{code} << text;
    });
}

}  // namespace yva::remoting
