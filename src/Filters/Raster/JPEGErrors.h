#pragma once
#include <csetjmp>
#include <cstdio>
#include <exception>

#include <jpeglib.h>

namespace flx::Filters {

// How libjpeg fails here: by a jump out of it. Afterwards the object may only be destroyed.
class JPEGErrors {
public:
  JPEGErrors() {
    jpeg_std_error(&m_manager);
    m_manager.error_exit = ErrorExit;
    m_manager.emit_message = [](j_common_ptr, int) {};
    m_manager.output_message = [](j_common_ptr) {};
  }

  jpeg_error_mgr* GetManager() { return &m_manager; }
  // The library's own text.
  const char* GetMessage() const { return m_message; }

  // Calls the library. False when it failed; throws what a callback threw. The jump skips destructors, so the
  // call must not need any.
  template <class Call>
  bool Run(Call&& call) {
    if (Try(call)) return true;
    if (m_failure) std::rethrow_exception(m_failure);
    return false;
  }

  // Calls a filter from within the library, which no exception can cross.
  template <class Call>
  static void CallFilter(j_common_ptr jpeg, Call&& call) {
    JPEGErrors& errors = Of(jpeg);
    try {
      call();
      return;
    } catch (...) {
      errors.m_failure = std::current_exception();
    }
    std::longjmp(errors.m_jump, 1);
  }

  [[noreturn]] static void Fail(j_common_ptr jpeg, const char* message) {
    JPEGErrors& errors = Of(jpeg);
    std::snprintf(errors.m_message, sizeof errors.m_message, "%s", message);
    std::longjmp(errors.m_jump, 1);
  }

private:
  // The manager is the first member.
  static JPEGErrors& Of(j_common_ptr jpeg) { return *reinterpret_cast<JPEGErrors*>(jpeg->err); }

  static void ErrorExit(j_common_ptr jpeg) {
    JPEGErrors& errors = Of(jpeg);
    jpeg->err->format_message(jpeg, errors.m_message);
    std::longjmp(errors.m_jump, 1);
  }

  template <class Call>
  bool Try(Call& call) {
    if (setjmp(m_jump)) return false;
    call();
    return true;
  }

  jpeg_error_mgr m_manager;
  std::jmp_buf m_jump;
  char m_message[JMSG_LENGTH_MAX] = "";
  std::exception_ptr m_failure;
};

}  // namespace flx::Filters
