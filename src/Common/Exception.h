#pragma once
#include <exception>
#include <string>
#include <string_view>
#include <utility>

namespace flx::Common {

// For failures whose message tells users too little, who know neither objects nor authorization.
struct FailureText {
  FailureText(std::string message, std::string cause)
      : message(std::move(message)), cause(std::move(cause)) {}

  std::string message;
  std::string cause;
};

// The one error type of the core. Thrown by value, mostly through FLX_CHECK.
class Exception : public std::exception {
public:
  Exception() = default;
  // Keeps only the base name of the file.
  Exception(const char* condition, int line, const char* file, const char* function, const char* message,
            unsigned code = 0);

  const char* what() const noexcept override { return m_message.c_str(); }
  // The kind of failure, for callers that tell subclasses apart by text.
  virtual const char* GetTypeName() const noexcept { return "unspecified"; }

  const std::string& GetMessage() const noexcept { return m_message; }
  // Why it failed, in a sentence for users: the message, where nothing else was set.
  const std::string& GetCause() const noexcept { return m_cause.empty() ? m_message : m_cause; }
  void SetCause(std::string cause) { m_cause = std::move(cause); }

  const std::string& GetCondition() const noexcept { return m_condition; }
  const std::string& GetSourceFile() const noexcept { return m_file; }
  const std::string& GetFunction() const noexcept { return m_function; }
  int GetLine() const noexcept { return m_line; }
  unsigned GetCode() const noexcept { return m_code; }

  // The full description. The code isn't part of it.
  std::string ToString() const;

private:
  std::string m_message;
  std::string m_cause;
  std::string m_condition;
  std::string m_file;
  std::string m_function;
  int m_line = 0;
  unsigned m_code = 0;
};

// Raised when a buffer can't be had; the code holds the number of bytes asked for.
class BadAllocException : public Exception {
public:
  using Exception::Exception;
  const char* GetTypeName() const noexcept override { return "BadAllocException"; }
};

// Cuts a compiler's function signature to the qualified name: "void a::B::C(int)" to "a::B::C".
std::string QualifiedName(std::string_view signature);

template <class ExceptionType>
[[noreturn, gnu::noinline, gnu::cold]] void ThrowFailedCheck(const char* condition, int line,
                                                             const char* file, const char* signature,
                                                             const std::string& message) {
  throw ExceptionType(condition, line, file, QualifiedName(signature).c_str(), message.c_str());
}

template <class ExceptionType>
[[noreturn, gnu::noinline, gnu::cold]] void ThrowFailedCheck(const char* condition, int line,
                                                             const char* file, const char* signature,
                                                             const char* message) {
  throw ExceptionType(condition, line, file, QualifiedName(signature).c_str(), message);
}

template <class ExceptionType>
[[noreturn, gnu::noinline, gnu::cold]] void ThrowFailedCheck(const char* condition, int line,
                                                             const char* file, const char* signature,
                                                             const FailureText& text) {
  ExceptionType failure(condition, line, file, QualifiedName(signature).c_str(), text.message.c_str());
  failure.SetCause(text.cause);
  throw failure;
}

}  // namespace flx::Common

// Throws unless the condition holds. The condition's text becomes part of the exception, which apps see.
#define FLX_CHECK(condition, message) \
  FLX_CHECK_WITH_TEXT(::flx::Common::Exception, condition, #condition, message)
#define FLX_CHECK_AS(exception_type, condition, message) \
  FLX_CHECK_WITH_TEXT(exception_type, condition, #condition, message)
// For the two above, which take the text before macros such as NULL are replaced in it.
#define FLX_CHECK_WITH_TEXT(exception_type, condition, text, message)                                \
  do {                                                                                               \
    if (!(condition)) [[unlikely]]                                                                   \
      ::flx::Common::ThrowFailedCheck<exception_type>(text, __LINE__, __FILE__, __PRETTY_FUNCTION__, \
                                                      message);                                      \
  } while (false)
