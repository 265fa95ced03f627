/*
 * Exceptions are turned into result codes and trace lines, and the tests pin down both. Each
 * exception is raised twice, once for the bare code and once inside a handler that also traces it,
 * and the two codes must agree. Further tests cover resizing a text under memory failure and an
 * exception that carries another as its cause.
 */
#include "yva/rtl/exception.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "host/services.h"
#include "yva/rtl/trace.h"

namespace {

using yva::result::Code;

TEST(ExceptionTest, BecomesACodeAndALine) {
    struct Case {
        std::function<void()> raise;
        std::uint32_t code;
        std::vector<std::string> lines;
    };
    // Throwing a success code still has to end in a failure: 0 and 1 both become 0x80000040, while
    // the line keeps the value that was thrown. Exceptions of foreign types fall back to
    // 0x80000072, except for those about memory or length, which give 0x80000041. An int has no
    // message, so it leaves no line.
    const Case cases[] = {
        {[] { throw yva::GetInterfaceException(0x6ef3329b, "some/file", Code(0x80000043)); },
         0x80000043,
         {"> GetInterfaceException - 0x80000043 (Not implemented): iid:6ef3329b. At some/file(113) "}},
        {[] { throw yva::ResultCodeException("file", 7, Code(0x80000045), u"open"); },
         0x80000045,
         {"> ResultCodeException - open: 0x80000045 (Access denied). At file(7) "}},
        {[] { throw yva::ResultCodeException("file", 7, 0); },
         0x80000040,
         {"> ResultCodeException - 0x00000000 (No error). At file(7) "}},
        {[] { throw yva::ResultCodeException("file", 7, yva::result::False); },
         0x80000040,
         {"> ResultCodeException - 0x00000001 (False). At file(7) "}},
        {[] { throw yva::CheckResultFailedException::OfSystem("file", 1, 127); },
         0x80010107,
         {"> CheckResultFailedException - system result code: 127: 0x80010107 (Symbol not found). At file(1) "}},
        {[] { throw yva::CheckFailedException("file", 2, u"check"); },
         0x80000072,
         {"> CheckFailedException - check. At file(2) "}},
        {[] { throw yva::BadQueryInterfaceException(0xab, "file"); },
         0x80000072,
         {"> BadQueryInterfaceException - iid:000000ab. At file(149) "}},
        {[] { throw std::bad_alloc(); }, 0x80000041, {"> std::bad_alloc"}},
        {[] { throw std::length_error("construct"); }, 0x80000041, {"> construct"}},
        {[] { throw std::runtime_error("other"); }, 0x80000072, {"> other"}},
        {[] { throw 5; }, 0x80000072, {}},
    };
    host::Tracer tracer;
    for (const Case& each : cases) {
        EXPECT_EQ(yva::ResultOf(each.raise), Code(each.code));
        try {
            each.raise();
        } catch (...) {
            EXPECT_EQ(yva::TraceCurrentException({&tracer, "> ", 300}), Code(each.code));
        }
        // Taking the lines must also empty the tracer, or the next case would see this one's line
        // as well.
        EXPECT_EQ(tracer.TakeLines(), each.lines);
    }
}

TEST(ExceptionTest, ResizingATextHasACodeOfItsOwnOnlyForExhaustedMemory) {
    host::Allocator allocator;
    yva::string16_t text(u"text", yva::abi_v1_allocator(&allocator));
    // Shrinking needs no memory. From here on the text is "te", which both failures below must
    // preserve.
    EXPECT_EQ(yva::TryResizeString(text, 2), yva::result::Ok);
    allocator.FailAfter(0);
    EXPECT_EQ(yva::TryResizeString(text, 100), yva::result::OutOfMemory);
    // The allocator still fails here, yet the code differs: this length is refused for its size
    // and not for lack of memory.
    EXPECT_EQ(yva::TryResizeString(text, SIZE_MAX), Code(0x8000004b));
    EXPECT_EQ(text, u"te");
}

TEST(ExceptionTest, CarriesItsCause) {
    host::Tracer tracer;
    try {
        yva::CheckFailedException failed("outer", 1, u"because");
        failed.SetCause(std::make_unique<yva::ResultCodeException>("inner", 2, Code(0x8000004c)));
        // Throws a copy, so the cause has to survive cloning and the handler below has to see the
        // original type.
        failed.Clone()->Rethrow();
    } catch (const yva::CheckFailedException& caught) {
        yva::Trace(&tracer, 300, [&](yva::TraceStream& line) { yva::WriteExceptionChain(line, caught); });
    }
    EXPECT_EQ(tracer.TakeLines(),
              std::vector<std::string>{"CheckFailedException - because. At outer(1) ;"
                                       "ResultCodeException - 0x8000004c (Not found). At inner(2) "});
}

}  // namespace
