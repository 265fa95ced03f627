#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <type_traits>

#include "yva/rtl/result.h"
#include "yva/rtl/services.h"
#include "yva/rtl/string.h"

namespace yva {

class TraceStream;

// The framework's exceptions. They stay inside the module: every interface boundary turns them into result codes.
//
// People recognise a fault by what the trace shows of it, so that is fixed.
// Even the file and the line are: they are no places in these sources.
class Exception : public std::exception {
public:
    Exception(const char* file, std::uint32_t line, string16_t message = {})
        : file_(file), line_(line), message_(std::move(message)) {}

    const char* file() const { return file_; }  // where it was raised
    std::uint32_t line() const { return line_; }
    const Exception* cause() const { return cause_.get(); }
    void SetCause(std::unique_ptr<Exception> cause) { cause_ = std::move(cause); }

    // For people: the message, and what else the exception knows.
    virtual string16_t DisplayText() const { return message_; }
    // Throws or copies the exception as the class that it is.
    [[noreturn]] virtual void Rethrow() const = 0;
    virtual std::unique_ptr<Exception> Clone() const = 0;

protected:
    Exception(const Exception& other)
        : std::exception(other),
          file_(other.file_),
          line_(other.line_),
          message_(other.message_),
          cause_(other.cause_ ? other.cause_->Clone() : nullptr) {}

private:
    const char* file_;
    std::uint32_t line_;
    string16_t message_;
    std::unique_ptr<Exception> cause_;
};

// Implements what depends on the class of the exception.
template <class Derived, class Base>
class ExceptionBase : public Base {
public:
    using Base::Base;

    const char* what() const noexcept override { return Derived::name; }
    [[noreturn]] void Rethrow() const override { throw static_cast<const Derived&>(*this); }
    std::unique_ptr<Exception> Clone() const override {
        return std::make_unique<Derived>(static_cast<const Derived&>(*this));
    }
};

class ResultCodeException : public ExceptionBase<ResultCodeException, Exception> {
public:
    static constexpr char name[] = "ResultCodeException";

    ResultCodeException(const char* file, std::uint32_t line, result_t code, string16_t message = {})
        : ExceptionBase(file, line, std::move(message)), code_(code) {}

    result_t code() const { return code_; }
    string16_t DisplayText() const override;

private:
    result_t code_;
};

// A service was refused.
class GetInterfaceException : public ExceptionBase<GetInterfaceException, ResultCodeException> {
public:
    static constexpr char name[] = "GetInterfaceException";

    GetInterfaceException(std::uint32_t iid, const char* file, result_t code)
        : ExceptionBase(file, 113, code), iid_(iid) {}

    string16_t DisplayText() const override;

private:
    std::uint32_t iid_;
};

// A call failed that had to succeed.
class CheckResultFailedException : public ExceptionBase<CheckResultFailedException, ResultCodeException> {
public:
    static constexpr char name[] = "CheckResultFailedException";
    using ExceptionBase::ExceptionBase;

    // For a failure that comes with an error number of the operating system.
    static CheckResultFailedException OfSystem(const char* file, std::uint32_t line, std::uint32_t error);
};

class CheckFailedException : public ExceptionBase<CheckFailedException, Exception> {
public:
    static constexpr char name[] = "CheckFailedException";
    using ExceptionBase::ExceptionBase;
};

class BadQueryInterfaceException : public ExceptionBase<BadQueryInterfaceException, Exception> {
public:
    static constexpr char name[] = "BadQueryInterfaceException";

    BadQueryInterfaceException(std::uint32_t iid, const char* file) : ExceptionBase(file, 149), iid_(iid) {}

    string16_t DisplayText() const override;

private:
    std::uint32_t iid_;
};

// The result code of the exception that is being handled: always a failure.
result_t CurrentExceptionToResultCode();

struct TraceContext {
    ITracer* tracer = nullptr;
    const char* prefix = nullptr;
    std::uint32_t level = ITracer::Errors;
};
// The same, and writes the exception into the trace.
result_t TraceCurrentException(const TraceContext& context);

// For components: resizes a text without throwing. The result is OutOfMemory if memory runs out, and UnspecifiedError
// for any other failure.
result_t TryResizeString(string16_t& text, std::size_t size) noexcept;

// Writes an exception and its causes.
void WriteExceptionChain(TraceStream& line, const Exception& exception);

// Runs what may throw, and gives its result code or that of what it threw.
template <class Function>
result_t ResultOf(const Function& function) noexcept {
    try {
        if constexpr (std::is_same_v<std::invoke_result_t<const Function&>, result_t>) {
            return function();
        } else {
            static_assert(std::is_void_v<std::invoke_result_t<const Function&>>, "its result would be lost");
            function();
            return result::Ok;
        }
    } catch (...) {
        return CurrentExceptionToResultCode();
    }
}

// For operations that hosts know to answer OutOfMemory, whatever their allocator throws. All others use ResultOf.
template <class Function>
result_t ResultOfFilling(const Function& fill) noexcept {
    try {
        fill();
        return result::Ok;
    } catch (...) {
        return result::OutOfMemory;
    }
}

}  // namespace yva
