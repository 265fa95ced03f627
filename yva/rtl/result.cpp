/*
 * Explains result codes in words and converts system error numbers into result codes. Both
 * functions search a constant table from its start and fall back on a general answer for what
 * isn't listed. They allocate nothing, so they still work when memory has run out.
 */
#include "yva/rtl/result.h"

#include <algorithm>
#include <iterator>

namespace yva {
namespace {

// The code is unsigned because failures such as 0x80000001 don't fit a result_t without a cast.
struct Text {
    std::uint32_t code;
    std::string_view text;
};

// The search doesn't depend on the order of the rows, but a code must be there only once: a second
// row would never be found. Codes without a row, such as NotCarried and CallFailed, read "Unknown
// result code".
constexpr Text texts[] = {
    {0x00000000, "No error"},
    {0x00000001, "False"},
    {0x80000001, "Interface not supported"},
    {0x80000040, "Unexpected"},
    {0x80000041, "Out of memory"},
    {0x80000042, "Not supported"},
    {0x80000043, "Not implemented"},
    {0x80000044, "Buffer too small"},
    {0x80000045, "Access denied"},
    {0x80000046, "Invalid argument"},
    {0x8000004a, "Not matched"},
    {0x8000004b, "Unspecified error"},
    {0x8000004c, "Not found"},
    {0x8000004d, "Found"},
    {0x8000004f, "Locked"},
    {0x80000050, "Not locked"},
    {0x80000051, "Operation cancelled"},
    {0x80000057, "Method not found"},
    {0x80000058, "Stack is empty"},
    {0x80000059, "Media error"},
    {0x8000005a, "Invalid signature"},
    {0x8000005b, "Invalid version"},
    {0x8000005c, "Invalid size"},
    {0x8000005d, "Invalid type"},
    {0x8000005e, "Invalid index"},
    {0x80000062, "Out of space"},
    {0x80000063, "Not ready"},
    {0x80000064, "Less than"},
    {0x80000065, "More than"},
    {0x80000066, "Prohibited"},
    {0x80000067, "Already done"},
    {0x80000068, "Need reboot"},
    {0x80000069, "Bases corrupted"},
    {0x8000006a, "Invalid state"},
    {0x8000006b, "Not initialized"},
    {0x8000006c, "Insufficient resources"},
    {0x80000071, "Invalid result"},
    {0x80000072, "Unknown exception"},
    {0x80000076, "Meta information not found"},
    {0x80000077, "Numerical type overflow"},
    {0x80000100, "Class not found"},
    {0x80000101, "Settings are required"},
    {0x80000102, "Unexpected settings"},
    {0x80000103, "Wrong settings type"},
    {0x80000104, "Wrong settings revision"},
    {0x80000105, "Settings not found"},
    {0x80000106, "Object is untrusted"},
    {0x80000180, "Property not found"},
    {0x80000221, "Operation timeout"},
    // Failures of the operating system.
    {0x80010100, "Unspecified platform error"},
    {0x80010101, "Invalid handle"},
    {0x80010102, "File not found"},
    {0x80010103, "Path not found"},
    {0x80010104, "Sharing violation"},
    {0x80010105, "Already exists"},
    {0x80010106, "Wait abandoned"},
    {0x80010107, "Symbol not found"},
    {0x80010108, "Sxs is incorrect"},
    {0x80010109, "Invalid path name"},
    {0x80010110, "Cannot open an anonymous level security token"},
    {0x80010111, "Password is invalid"},
    {0x80010112, "Module not found"},
    {0x80010113, "System image bad signature"},
    {0x80010114, "Cloud file request aborted"},
    {0x80010115, "Memory mapping failed"},
};

struct Conversion {
    std::uint32_t error;
    std::uint32_t code;
};

// Different errors may share a code, so the way back is ambiguous: 111, 122 and 234 all become
// 0x80000044, BufferTooSmall.
constexpr Conversion conversions[] = {
    {0, 0x00000000},     {1, 0x80000042},    {2, 0x80010102},    {3, 0x80010103},    {5, 0x80000045},
    {6, 0x80010101},     {8, 0x80000041},    {21, 0x80000063},   {24, 0x8000005c},   {31, 0x8000004b},
    {32, 0x80010104},    {33, 0x80010104},   {50, 0x80000042},   {53, 0x80010103},   {80, 0x80010105},
    {87, 0x80000046},    {111, 0x80000044},  {112, 0x80000062},  {122, 0x80000044},  {123, 0x80010109},
    {126, 0x80010112},   {127, 0x80010107},  {160, 0x80000046},  {183, 0x80010105},  {234, 0x80000044},
    {267, 0x80010103},   {393, 0x80010114},  {637, 0x80010113},  {995, 0x80000051},  {1168, 0x8000004c},
    {1347, 0x80010110},  {1413, 0x8000005e}, {1450, 0x8000006c}, {1460, 0x80000221}, {1630, 0x8000005d},
    {14001, 0x80010108},
};

}  // namespace

std::string_view ResultCodeText(result_t code) {
    // A failure is negative as a result_t; the cast gives back the bit pattern that the table
    // lists.
    const auto found = std::ranges::find(texts, static_cast<std::uint32_t>(code), &Text::code);
    return found == std::end(texts) ? "Unknown result code" : found->text;
}

// The table comes first, then the ranges. For 0x80070005 there is no row, but its facility is 7,
// so the function calls itself with 5 and gives 0x80000045. It does so at most once, because the
// masked value is below 0x10000.
result_t Win32ErrorToResultCode(std::uint32_t error) {
    const auto found = std::ranges::find(conversions, error, &Conversion::error);
    if (found != std::end(conversions)) return result::Code(found->code);
    // Keeps an unlisted error number readable in the low 16 bits: 1000 is 0x3e8 and becomes
    // 0x800703e8.
    if (error < 0x10000) return result::Code(0x80070000 | error);
    // From here on the value is read as an HRESULT, and a clear top bit means success. Small
    // values never get this far: 1 has already been converted as an error number.
    if ((error & 0x80000000) == 0) return result::Ok;
    // An HRESULT may carry an error number.
    if ((error >> 16 & 0xfff) == 7) return Win32ErrorToResultCode(error & 0xffff);
    // A failure of another facility loses its details: 0x80004005 has facility 0 and ends here.
    return result::UnspecifiedPlatformError;
}

}  // namespace yva
