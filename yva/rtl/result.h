#pragma once

#include <cstdint>
#include <string_view>

namespace yva {

// Every operation answers with a result code. Negative ones are failures. Bits 16 to 30 are the facility.
using result_t = std::int32_t;

constexpr bool Succeeded(result_t code) {
    return code >= 0;
}
constexpr bool Failed(result_t code) {
    return code < 0;
}
constexpr std::uint32_t FacilityOf(result_t code) {
    return (static_cast<std::uint32_t>(code) >> 16) & 0x7fff;
}

// The codes that the module itself uses. ResultCodeText knows many more, but not those of remoting.
namespace result {

constexpr result_t Code(std::uint32_t value) {
    return static_cast<result_t>(value);
}

inline constexpr result_t Ok = 0;
inline constexpr result_t False = 1;
inline constexpr result_t InterfaceNotSupported = Code(0x80000001);
inline constexpr result_t Unexpected = Code(0x80000040);
inline constexpr result_t OutOfMemory = Code(0x80000041);
inline constexpr result_t NotSupported = Code(0x80000042);
inline constexpr result_t NotImplemented = Code(0x80000043);
inline constexpr result_t BufferTooSmall = Code(0x80000044);
inline constexpr result_t InvalidArgument = Code(0x80000046);
inline constexpr result_t UnspecifiedError = Code(0x8000004b);
inline constexpr result_t NotFound = Code(0x8000004c);
inline constexpr result_t MethodNotFound = Code(0x80000057);
inline constexpr result_t InvalidVersion = Code(0x8000005b);
inline constexpr result_t InvalidSize = Code(0x8000005c);
inline constexpr result_t InvalidResult = Code(0x80000071);
inline constexpr result_t UnknownException = Code(0x80000072);
inline constexpr result_t NotCarried = Code(0x800000c2);
inline constexpr result_t UnspecifiedPlatformError = Code(0x80010100);
inline constexpr result_t InvalidHandle = Code(0x80010101);

// Failures of remoting itself. Neither of them says whether the target has run.
inline constexpr std::uint32_t RemotingFacility = 2;
inline constexpr result_t CallFailed = Code(0x80020224);
inline constexpr result_t ReplyFailed = Code(0x80020226);

}  // namespace result

// The text of a code, or "Unknown result code". It is constant: nobody frees it.
std::string_view ResultCodeText(result_t code);

// Converts a Win32 error number, or an HRESULT made from one.
result_t Win32ErrorToResultCode(std::uint32_t error);

}  // namespace yva
