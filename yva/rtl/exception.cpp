/*
 * Turns exceptions into trace text and result codes. A catch block calls
 * CurrentExceptionToResultCode or TraceCurrentException; the first relies on the second, which
 * throws the current exception again to learn its class. The text grows in layers: each
 * DisplayText override extends that of its base, Describe adds the class name and the place, and
 * WriteExceptionChain does this for the exception and its causes.
 */
#include "yva/rtl/exception.h"

#include <new>
#include <stdexcept>

#include "yva/rtl/text.h"
#include "yva/rtl/trace.h"

namespace yva {
namespace {

void AppendInterface(string16_t& text, std::uint32_t iid) {
    if (!text.empty()) text.append(u": ");
    text.append(u"iid:");
    WriteUnsigned(text, {.width = 8, .base = 16, .fill = '0'}, iid);
}

// All about an exception, as the trace shows it. Empty if memory runs out.
string16_t Describe(const Exception& exception) try {
    // what() is the class name, so a line reads like "CheckFailedException - text. At file(12) ".
    string16_t text = Widen(exception.what());
    text.append(u" - ").append(exception.DisplayText()).append(u". At ").append(Widen(exception.file())).append(u"(");
    WriteUnsigned(text, {}, exception.line());
    return text.append(u") ");
} catch (...) {
    return {};
}

}  // namespace

string16_t ResultCodeException::DisplayText() const {
    string16_t text = Exception::DisplayText();
    if (!text.empty()) text.append(u": ");
    WriteResultCode(code_, ResultCodeText(code_), [&](std::string_view part) { text.append(Widen(part)); });
    return text;
}

string16_t GetInterfaceException::DisplayText() const {
    string16_t text = ResultCodeException::DisplayText();
    AppendInterface(text, iid_);
    return text;
}

string16_t BadQueryInterfaceException::DisplayText() const {
    string16_t text = Exception::DisplayText();
    AppendInterface(text, iid_);
    return text;
}

CheckResultFailedException CheckResultFailedException::OfSystem(const char* file, std::uint32_t line,
                                                                std::uint32_t error) {
    // Several system errors share one result code, such as 32 and 33, so the message keeps the
    // number itself.
    string16_t message = u"system result code: ";
    WriteUnsigned(message, {}, error);
    return {file, line, Win32ErrorToResultCode(error), std::move(message)};
}

result_t CurrentExceptionToResultCode() {
    return TraceCurrentException({});
}

result_t TraceCurrentException(const TraceContext& context) {
    const auto trace = [&](const auto& write) {
        Trace(context.tracer, context.level, [&](TraceStream& line) {
            line << (context.prefix ? context.prefix : "");
            write(line);
        });
    };
    try {
        // Ends the process if no exception is being handled. The handlers below go from derived to
        // base, because the first one that fits is taken.
        throw;
    } catch (const ResultCodeException& exception) {
        trace([&](TraceStream& line) { WriteExceptionChain(line, exception); });
        // A success code such as False would let the caller take the failure for a success.
        return Succeeded(exception.code()) ? result::Unexpected : exception.code();
    } catch (const Exception& exception) {
        trace([&](TraceStream& line) { WriteExceptionChain(line, exception); });
        return result::UnknownException;
    } catch (const std::exception& exception) {
        trace([&](TraceStream& line) { line << exception.what(); });
        const bool outOfMemory =
            dynamic_cast<const std::bad_alloc*>(&exception) || dynamic_cast<const std::length_error*>(&exception);
        return outOfMemory ? result::OutOfMemory : result::UnknownException;
    } catch (...) {
        return result::UnknownException;
    }
}

// A std::length_error gives UnspecifiedError here, but OutOfMemory in TraceCurrentException.
result_t TryResizeString(string16_t& text, std::size_t size) noexcept try {
    text.resize(size);
    return result::Ok;
} catch (const std::bad_alloc&) {
    return result::OutOfMemory;
} catch (...) {
    return result::UnspecifiedError;
}

void WriteExceptionChain(TraceStream& line, const Exception& exception) {
    string8_t text;
    const bool converted = Succeeded(WideToMultibyte(Describe(exception), text));
    line << (converted ? text.data() : "<Exception display text conversion error>");
    if (!exception.cause()) return;
    line << ";";
    // Goes from the outermost exception to the deepest cause, with a semicolon before each cause.
    WriteExceptionChain(line, *exception.cause());
}

}  // namespace yva
