#pragma once
#include <exception>

namespace flx::PDF {

// The display cache can't hold something. No Common::Exception, so that nobody takes it for a fault of the
// content. The texts must be static.
class CacheException : public std::exception {
public:
  CacheException(const char* condition, int line, const char* file, const char* function, const char* message)
      : m_condition(condition), m_file(file), m_function(function), m_message(message), m_line(line) {}

  const char* what() const noexcept override { return m_message; }
  const char* GetCondition() const noexcept { return m_condition; }
  const char* GetSourceFile() const noexcept { return m_file; }
  const char* GetFunction() const noexcept { return m_function; }
  int GetLine() const noexcept { return m_line; }

private:
  const char* m_condition;
  const char* m_file;
  const char* m_function;
  const char* m_message;
  int m_line;
};

// Ends the recording of a build that was cancelled.
class InterruptedException : public std::exception {};

}  // namespace flx::PDF
